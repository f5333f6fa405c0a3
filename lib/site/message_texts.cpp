// The libraries' own texts, and translations of these and the program's. Translations stand in the
// installation, a file for each thousand numbers: nls/LANGUAGE/5999.txt holds lines such as: 5022 "Inconnu"
#include "lib/site/message_texts.h"

#include <algorithm>
#include <fstream>
#include <map>
#include <set>
#include <span>
#include <string>

#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/text.h"

constexpr message_text sys_lang[] = {
#define TEXT(name, number, text) {number, text},
#include "lib/site/library_texts.inc"
#undef TEXT
};

// The folder of the user's translations, taken from the environment once; empty without a language.
static const std::string& translation_folder() {
    static const std::string folder = [] {
        const std::string language = environment_text("ZORLANGUAGE");
        if (language.empty() || language[0] == '.' || language.find('/') != std::string::npos)
            return std::string();
        if (nettalvendir.empty()) get_talven();
        return nettalvendir + "nls/" + language + "/";
    }();
    return folder;
}

// The arguments that a printf format takes, one conversion after the other.
static std::string format_arguments(std::string_view format) {
    std::string arguments;
    for (std::size_t at = format.find('%'); at < format.size(); at = format.find('%', at)) {
        ++at;
        while (at < format.size() &&
               std::string_view(" +-#0123456789.").find(format[at]) != std::string_view::npos)
            ++at;
        while (at < format.size() && std::string_view("hlLjzt*").find(format[at]) != std::string_view::npos)
            arguments += format[at++];
        if (at < format.size() && format[at] != '%') arguments += format[at];
        arguments += ' ';
        ++at;
    }
    return arguments;
}

// What stands between the first quote and the next one without a backslash; empty when there is none.
static std::string quoted_text(std::string_view line) {
    std::string text;
    const std::size_t start = line.find('"');
    if (start == std::string_view::npos) return {};
    for (std::size_t at = start + 1; at < line.size(); ++at) {
        if (line[at] == '"') return text;
        if (line[at] == '\\' && at + 1 < line.size() && (line[at + 1] == '"' || line[at + 1] == '\\')) ++at;
        text += line[at];
    }
    return {};
}

static const message_text* find_text(int number) {
    const std::span<const message_text> table = number < 10000 ? sys_lang : hooks.texts;
    const auto found =
        std::find_if(table.begin(), table.end(), [&](auto& entry) { return entry.number == number; });
    return found == table.end() ? nullptr : &*found;
}

// Takes all translations of a thousand numbers.
static void load_translations(int thousand, std::map<int, std::string>& translations) {
    std::ifstream file(translation_folder() + std::to_string(thousand) + "999.txt");
    for (std::string line; std::getline(file, line);) {
        const std::size_t first = line.find_first_not_of(" \t");
        if (first == std::string::npos || line[first] < '0' || line[first] > '9') continue;
        const int number = leading_number(line);
        const message_text* entry = find_text(number);
        std::string text = quoted_text(line);
        if (entry && !text.empty() && format_arguments(text) == format_arguments(entry->text))
            translations.emplace(number, std::move(text));
    }
}

const char* lang_trans(int number) {
    if (number < 1) return "";
    const message_text* entry = find_text(number);
    if (!entry) {
        static std::map<int, std::string> unknown;
        std::string& text = unknown[number];
        if (text.empty()) text = text_format("%d: No Text!", number);
        return text.c_str();
    }
    if (translation_folder().empty()) return entry->text;

    static std::map<int, std::string> translations;
    static std::set<int> loaded;
    if (loaded.insert(number / 1000).second) load_translations(number / 1000, translations);
    const auto translation = translations.find(number);
    return translation == translations.end() ? entry->text : translation->second.c_str();
}
