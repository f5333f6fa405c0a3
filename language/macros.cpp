/*
 * Replaces macros by cutting a line into pieces and copying all but the names of macros. Each name
 * goes to replace_name, which replaces within the arguments, puts them into the macro's text and
 * searches that text again through replace, so the two call each other. They share one expansion,
 * which holds the macros now being replaced and the limits on depth and size. Once sound is false
 * the loops stop, and the result is thrown away at the end. define_macro splits parameters with
 * the same code as calls.
 */
#include "language/macros.h"

#include <algorithm>

#include "language/scanner_state.h"

constexpr std::size_t most_growth = 1 << 20;  // of one line by its macros
constexpr int deepest_call = 200;

// Stands before a macro's name that was met within its own text, and stays a name wherever that text goes, as
// into the argument of another macro.
constexpr char kept_name = '\x7F';

static bool starts_name(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_';
}
// total-1 is therefore one name, in which a macro total isn't replaced.
static bool continues_name(char c) {
    return starts_name(c) || is_digit(c) || c == '-' || c == '$' || c == '%';
}

static std::size_t name_length(std::string_view text) {
    return static_cast<std::size_t>(std::find_if_not(text.begin(), text.end(), continues_name) -
                                    text.begin());
}

// The arguments behind a macro's name, split at the commas outside brackets. Takes them off the line, which
// begins with the opening bracket.
static bool take_arguments(std::string_view& line, std::vector<std::string>& arguments) {
    // (a, f(b, c), 'x,y') gives three arguments, since brackets are counted and a quoted text is a
    // single piece. Empty brackets give one empty argument, which the callers drop. A line that
    // ends before the closing bracket gives false.
    int depth = 0;
    char before = ' ';
    while (!line.empty()) {
        const line_piece piece = take_piece(line, before);
        before = piece.text.back();
        const char c = piece.kind == piece_kind::other ? piece.text[0] : '\0';
        if (c == ')' && --depth == 0) return true;
        if (c == '(' && ++depth == 1) {
            arguments.emplace_back();
        } else if (c == ',' && depth == 1) {
            arguments.emplace_back();
        } else {
            arguments.back() += piece.text;
        }
    }
    return false;
}

namespace {

struct expansion {
    const macro_table& macros;
    const std::size_t longest_result;
    std::vector<std::string_view> active;  // those whose texts are being replaced
    // Counts the pieces read on all levels, so that work which leaves no text behind is bounded as
    // well.
    std::size_t written = 0;
    int depth = 0;
    bool sound = true;

    std::string replace(std::string_view line);
    std::string_view name_to_call(std::string_view replaced, std::string_view rest) const;
    void replace_name(std::string_view name, std::string_view& rest, std::string& result);
};

}  // namespace

// Makes one pass over the text, so an argument isn't searched for parameters again: with b for a
// and 2 for b, the text a + b becomes b + 2.
static std::string put_arguments(const macro& which, const std::vector<std::string>& arguments) {
    std::string result;
    std::string_view text = which.text;
    for (char before = ' '; !text.empty(); before = result.empty() ? ' ' : result.back()) {
        const line_piece piece = take_piece(text, before);
        const auto parameter = std::find(which.parameters.begin(), which.parameters.end(), piece.text);
        if (piece.kind == piece_kind::name && parameter != which.parameters.end())
            result += arguments[static_cast<std::size_t>(parameter - which.parameters.begin())];
        else
            result += piece.text;
    }
    return result;
}

void expansion::replace_name(std::string_view name, std::string_view& rest, std::string& result) {
    const auto found = macros.find(name);
    const bool is_within_own = std::find(active.begin(), active.end(), name) != active.end();
    if (is_within_own) result += kept_name;
    if (is_within_own || found == macros.end()) {
        result += name;
        return;
    }
    std::string text = found->second.text;
    if (found->second.takes_arguments) {
        // Without a bracket behind it the name of such a macro is plain text.
        if (!trimmed(rest).starts_with('(')) {
            result += name;
            return;
        }
        rest.remove_prefix(rest.find('('));
        std::vector<std::string> arguments;
        sound = take_arguments(rest, arguments) && sound;
        // The macro doesn't count as active yet, so in f(f(1)) both calls are replaced.
        for (std::string& argument : arguments) argument = replace(trimmed(argument));
        if (found->second.parameters.empty() && arguments.size() == 1 && arguments[0].empty())
            arguments.clear();
        if (!sound || arguments.size() != found->second.parameters.size()) {
            sound = false;
            return;
        }
        text = put_arguments(found->second, arguments);
    }
    // Active just while its own text is searched: with N defined as N + 1, N becomes N + 1 and the
    // search ends.
    active.push_back(found->first);
    result += replace(text);
    active.pop_back();
}

// A text may end in the name of a macro whose arguments stand behind the name that it has replaced.
std::string_view expansion::name_to_call(std::string_view replaced, std::string_view rest) const {
    if (!trimmed(rest).starts_with('(')) return {};
    const auto start = std::find_if_not(replaced.rbegin(), replaced.rend(), continues_name).base();
    if (start != replaced.begin() && start[-1] == kept_name) return {};
    std::string_view last;
    for (std::string_view pieces(start, replaced.end()); !pieces.empty();)
        last = take_piece(pieces, ' ').text;
    // The key of the table is returned, not the view into the replaced text, which the caller
    // shortens before it uses the name.
    const auto found = macros.find(last);
    return found != macros.end() && found->second.takes_arguments ? found->first : std::string_view();
}

std::string expansion::replace(std::string_view line) {
    std::string result;
    if (++depth > deepest_call) sound = false;
    for (char before = ' '; !line.empty() && sound;) {
        const line_piece piece = take_piece(line, before);
        before = piece.text.back();
        if (piece.kind == piece_kind::name)
            replace_name(piece.text, line, result);
        else
            result += piece.text;
        // With g defined as f and f(x) as x+1, g(2) first gives f; here f is taken off the result
        // again and called with (2), which gives 2+1.
        while (sound && piece.kind == piece_kind::name) {
            const std::string_view name = name_to_call(result, line);
            if (name.empty()) break;
            result.resize(result.size() - name.size());
            replace_name(name, line, result);
        }
        // Behind a mark the name is copied without a look into the table.
        if (piece.text[0] == kept_name && !line.empty()) result += take_piece(line, before).text;
        written += piece.text.size();
        if (written > longest_result || result.size() > longest_result) sound = false;
    }
    --depth;
    return result;
}

// The line must not be empty. At least one character is taken, which ends the callers' loops. A
// quote without its partner takes the rest of the line, and 2nd is one piece, in which no name is
// found.
line_piece take_piece(std::string_view& line, char before) {
    const char first = line[0];
    line_piece piece{piece_kind::other, line.substr(0, 1)};
    if (is_quote(first)) {
        const std::size_t end = line.find(first, 1);
        piece = {piece_kind::quoted, line.substr(0, end == std::string_view::npos ? end : end + 1)};
    } else if (line.starts_with("//") && (is_separator(before) || is_delimiter(before))) {
        piece = {piece_kind::comment, line};  // within a word two slashes are part of it
    } else if (starts_name(first)) {
        piece = {piece_kind::name, line.substr(0, name_length(line))};
    } else if (is_digit(first)) {
        piece.text = line.substr(0, name_length(line));
    }
    line.remove_prefix(piece.text.size());
    return piece;
}

bool define_macro(macro_table& macros, std::string_view definition) {
    if (definition.empty() || !starts_name(definition[0])) return false;
    const std::string name(definition.substr(0, name_length(definition)));
    definition.remove_prefix(name.size());
    macro defined;
    // The bracket must touch the name: A (b) defines A without arguments and with the text (b).
    if (definition.starts_with('(')) {
        defined.takes_arguments = true;
        if (!take_arguments(definition, defined.parameters)) return false;
        for (std::string& parameter : defined.parameters) parameter = trimmed(parameter);
        if (defined.parameters.size() == 1 && defined.parameters[0].empty()) defined.parameters.clear();
        for (const std::string& parameter : defined.parameters)
            if (parameter.empty() || name_length(parameter) != parameter.size()) return false;
    }
    defined.text = trimmed(definition);
    macros.insert_or_assign(name, std::move(defined));
    return true;
}

std::string replace_macros(const macro_table& macros, std::string_view line, bool& sound) {
    expansion work{macros, line.size() + most_growth, {}};
    std::string result = work.replace(line);
    sound = work.sound;
    // The marks have done their work. An unchanged line keeps such characters of its own.
    if (result != line) std::erase(result, kept_name);
    return sound ? result : std::string();
}
