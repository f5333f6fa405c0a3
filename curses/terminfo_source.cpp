// Terminal descriptions as source text: the reader and the writer.
#include "curses/terminfo_source.h"

#include <algorithm>
#include <charconv>
#include <cstdio>

// The position in the list, which is also the index into the entry's array, or -1 for an unknown
// name.
template <class Names>
static int index_of(const Names& names, std::string_view name) {
    auto at = std::find(names.begin(), names.end(), name);
    return at == names.end() ? -1 : static_cast<int>(at - names.begin());
}

// Removes leading blanks and control characters, line ends included, but nothing at the end. The
// cast keeps bytes above 0x7F from counting as negative and so as blanks.
static std::string_view trim(std::string_view text) {
    while (!text.empty() && static_cast<unsigned char>(text.front()) <= ' ') text.remove_prefix(1);
    return text;
}

// A character after '\', or 0 when it stands for itself.
constexpr std::string_view escape_letters = "EenlrtbfsN", escape_values = "\033\033\n\n\r\t\b\f \x80";

// Turns the notation of a string value into its bytes; encode is the way back. A '^' or '\' at the
// very end has nothing to act on and stands for itself.
static std::string decode(std::string_view text) {
    std::string result;
    for (std::size_t i = 0; i < text.size(); i++) {
        char next = i + 1 < text.size() ? text[i + 1] : '\0';
        if (text[i] == '^' && next) {
            // The low five bits give the control character: ^H is 0x48 & 0x1F = 8. ^@ would be a
            // NUL, which ends a string in the compiled file, so it becomes 0x80.
            result += next == '?' ? '\x7F' : next == '@' ? '\x80' : static_cast<char>(next & 0x1F);
            i++;
        } else if (text[i] != '\\' || !next) {
            result += text[i];
        } else if (next >= '0' && next <= '7') {
            int value = 0;
            // Takes at most three octal digits and leaves i on the last one, for the outer loop to
            // step past. So \200 gives 128, and \0 as well as \400 end up as 0x80.
            for (int digits = 0;
                 digits < 3 && i + 1 < text.size() && text[i + 1] >= '0' && text[i + 1] <= '7'; digits++)
                value = value * 8 + text[++i] - '0';
            result += value % 256 ? static_cast<char>(value) : '\x80';  // the format can't hold a NUL
        } else {
            std::size_t letter = escape_letters.find(next);
            result += letter == std::string_view::npos ? next : escape_values[letter];
            i++;
        }
    }
    return result;
}

// Chooses forms that decode turns back into the same bytes. Blanks can stay as they are, since a
// field is trimmed only in front of its name.
static std::string encode(std::string_view text) {
    std::string result;
    for (unsigned char byte : text) {
        if (byte == 0x1B) {
            result += "\\E";
        } else if (byte == 0x7F) {
            result += "^?";
        } else if (byte < ' ') {
            // The reverse of the mask in decode: 13 + 64 is 'M', so a carriage return becomes ^M.
            result += {'^', static_cast<char>(byte + '@')};
        } else if (byte > 0x7F) {
            char octal[8];
            // Always three digits, so that a digit following in the text isn't taken for part of
            // the number: 0x80 and '1' give \2001.
            std::snprintf(octal, sizeof octal, "\\%03o", static_cast<unsigned>(byte));
            result += octal;
        } else {
            // An unescaped comma would end the field, and the other two would start an escape.
            if (byte == ',' || byte == '\\' || byte == '^') result += '\\';
            result += static_cast<char>(byte);
        }
    }
    return result;
}

namespace {

// Works through the text from front to back, cutting off what it has read. Finished entries
// collect in `entries`, where later ones look up their bases. The source text and the list of
// complaints belong to the caller and must outlive the parser.
class parser {
  public:
    parser(std::string_view text, std::vector<std::string>& list) : source(text), complaints(list) {}

    // Skips blank lines and comments between entries and lets entry() consume the rest. The result
    // is moved out, so a parser is good for one run.
    std::vector<terminfo_file> run() {
        while (!source.empty()) {
            std::string_view line = source.substr(0, source.find('\n'));
            bool skipped = trim(line).empty() || line[0] == '#';
            if (skipped) {
                // The last line may lack its line end, hence the limit.
                source.remove_prefix(std::min(line.size() + 1, source.size()));
            } else {
                entry();
            }
        }
        return std::move(entries);
    }

  private:
    std::string_view source;
    std::vector<std::string>& complaints;
    std::vector<terminfo_file> entries;
    std::vector<std::string> cancelled;  // NAME@: what the entry doesn't take from others

    // Takes the text up to the next ',' that isn't escaped.
    std::string_view field() {
        // An escape counts as two characters, which keeps the comma in a\,b inside the field. A
        // lone '\' at the end of the text steps one too far, so the position is limited
        // afterwards.
        std::size_t end = 0;
        while (end < source.size() && source[end] != ',')
            end += source[end] == '\\' || source[end] == '^' ? 2 : 1;
        end = std::min(end, source.size());
        std::string_view result = source.substr(0, end);
        source.remove_prefix(std::min(end + 1, source.size()));
        return trim(result);
    }

    // Whether the entry goes on: comments and lines that start with a blank belong to it.
    bool goes_on() {
        // Called just after a comma. Anything but a comment on the rest of the line continues the
        // entry; otherwise the line is dropped, and the first character of the next one decides.
        while (!source.empty()) {
            std::size_t line_end = source.find('\n');
            std::string_view rest = trim(source.substr(0, line_end));
            if (!rest.empty() && rest[0] != '#') return true;
            if (line_end == std::string_view::npos) source = {};
            if (source.empty()) return false;
            source.remove_prefix(line_end + 1);
            if (!source.empty() && source[0] != ' ' && source[0] != '\t' && source[0] != '#' &&
                source[0] != '\n')
                return false;
        }
        return false;
    }

    // Bases are only noted while the fields are read and applied at the end. So the entry's own
    // values and its cancellations win wherever use= stands.
    void entry() {
        terminfo_file result{.names = std::string(field()), .entry = {}};
        // A missing comma lets the names run on into the next line. The entry is kept all the
        // same, since a complaint doesn't stop the reading.
        if (result.names.find('\n') != std::string::npos) complain(result, "names without a comma");
        std::vector<std::string> bases;
        cancelled.clear();
        while (goes_on()) capability_field(field(), result, bases);
        for (auto& base : bases) inherit(result, base);
        entries.push_back(std::move(result));
    }

    void complain(const terminfo_file& entry, std::string_view what) {
        complaints.push_back(terminal_names(entry).front() + ": " + std::string(what));
    }

    void capability_field(std::string_view text, terminfo_file& result, std::vector<std::string>& bases) {
        if (text.empty()) return;
        // The first of the three marks splits the field, so later ones belong to the value:
        // cols#132 gives the name cols, the kind '#' and the value 132.
        std::size_t name_end = std::min(text.find_first_of("=#@"), text.size());
        std::string_view name = text.substr(0, name_end),
                         value = text.substr(std::min(name_end + 1, text.size()));
        char kind = name_end < text.size() ? text[name_end] : '\0';
        terminfo_entry& entry = result.entry;
        if (name == "use" && kind == '=') return bases.emplace_back(value), void();
        if (kind == '@') return cancelled.emplace_back(name), void();
        // Name and kind must fit together; am=1 finds no boolean and ends up as an unknown
        // capability. A capability given twice keeps its last value.
        if (int at = index_of(boolean_names, name); at >= 0 && kind == '\0') {
            entry.booleans[at] = 1;
        } else if (at = index_of(number_names, name); at >= 0 && kind == '#') {
            int number = -1;
            auto [end, error] = std::from_chars(value.data(), value.data() + value.size(), number);
            // The whole value must be a number, so 80x is refused. Negative numbers are refused
            // because -1 means absent.
            bool whole = error == std::errc() && end == value.data() + value.size();
            if (!whole || number < 0 || number > INT16_MAX) return complain(result, text);
            entry.numbers[at] = static_cast<std::int16_t>(number);
        } else if (at = index_of(string_names, name); at >= 0 && kind == '=') {
            entry.strings[at] = decode(value);
        } else {
            complain(result, "unknown capability " + std::string(text));
        }
    }

    // Cancelling affects only what is inherited; a value the entry gives itself stays.
    bool wants(std::string_view name) const {
        return std::find(cancelled.begin(), cancelled.end(), name) == cancelled.end();
    }

    // Searches only finished entries, which already hold what they inherited themselves. Booleans
    // are added, while numbers and strings fill gaps, so with several bases the first one that has
    // a value wins.
    void inherit(terminfo_file& result, const std::string& name) {
        for (auto& other : entries) {
            auto names = terminal_names(other);
            if (std::find(names.begin(), names.end(), name) == names.end()) continue;
            terminfo_entry& to = result.entry;
            for (std::size_t i = 0; i < to.booleans.size(); i++)
                if (wants(boolean_names[i])) to.booleans[i] |= other.entry.booleans[i];
            for (std::size_t i = 0; i < to.numbers.size(); i++)
                if (to.numbers[i] < 0 && wants(number_names[i])) to.numbers[i] = other.entry.numbers[i];
            for (std::size_t i = 0; i < to.strings.size(); i++)
                if (!to.strings[i] && wants(string_names[i])) to.strings[i] = other.entry.strings[i];
            return;
        }
        complain(result, "no earlier entry " + name);
    }
};

}  // namespace

std::vector<terminfo_file> parse_terminfo(std::string_view source, std::vector<std::string>& complaints) {
    return parser(source, complaints).run();
}

// Writes the capabilities in the order of the lists, each on a line starting with a tab, by which
// the parser knows that it belongs to the entry. A number of 0 is present and is written; only
// negative ones are left out.
std::string terminfo_source(const terminfo_file& description) {
    std::string result = description.names + ",\n";
    auto add = [&result](std::string_view name, const std::string& value) {
        result.append("\t").append(name).append(value).append(",\n");
    };
    const terminfo_entry& entry = description.entry;
    for (std::size_t i = 0; i < boolean_names.size(); i++)
        if (entry.booleans[i]) add(boolean_names[i], "");
    for (std::size_t i = 0; i < number_names.size(); i++)
        if (entry.numbers[i] >= 0) add(number_names[i], "#" + std::to_string(entry.numbers[i]));
    for (std::size_t i = 0; i < string_names.size(); i++)
        if (entry.strings[i]) add(string_names[i], "=" + encode(*entry.strings[i]));
    return result;
}

// For test|other|A test terminal the result is test and other. Without a '|' the whole text is the
// name, so the result is never empty and complain can take its first element.
std::vector<std::string> terminal_names(const terminfo_file& description) {
    std::vector<std::string> names;
    std::string_view rest = description.names;
    for (std::size_t bar; (bar = rest.find('|')) != std::string_view::npos; rest.remove_prefix(bar + 1))
        names.emplace_back(rest.substr(0, bar));
    if (names.empty()) names.emplace_back(rest);
    return names;
}
