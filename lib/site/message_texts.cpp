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

static const message_text sys_lang[] = {
    {1, "At start"},
    {2, "At end"},
    {3, "OK"},
    {4, "Yes"},
    {5, "No"},
    {6, "Retry"},
    {7, "Cancel"},
    {8, "Entry"},
    {9, "Correct"},
    {10, "Remove"},
    {11, "Find"},
    {12, "Next"},
    {13, "Prev"},
    {14, "Next-Scr"},
    {15, "Prev-Scr"},
    {16, "Duplicate"},
    {17, "Select"},
    {18, "Directory"},
    {19, "Type"},
    {20, "Extension"},
    {21, "Accept"},
    {22, "Go-to-start"},
    {23, "PRESS <ENTER>"},
    {24, "Data mandatory"},
    {25, "Please acknowledge message"},
    {26, "Press OK to continue"},
    {1009, "Correct the current values"},
    {1011, "Find a record"},
    {1014, "Next Screen"},
    {1015, "Previous Screen"},
    {1021, "Accept the current values"},
    {1022, "Reposition at the start of the list"},
    {5000, "Directory:"},
    {5001, "File Type:"},
    {5002, "Name "},
    {5003, "Date/Time   "},
    {5004, "Bytes     "},
    {5005, "Select a file from the list"},
    {5006, "Change the current browser directory"},
    {5007, "Change the current file type"},
    {5008, "Change the extension file type"},
    {5009, "Name of the directory to browse"},
    {5010, "User Defined Extension"},
    {5011, "Extension :"},
    {5012, "Enter a file extension (e.g 'enq' for *.enq files"},
    {5013, "Command:"},
    {5014, "Hot key:"},
    {5015, "Hot Key Menu"},
    {5016, "Command"},
    {5017, "Perform a 'shell' command"},
    {5018, "Go to the 'shell'"},
    {5019, "TALVEN system not installed!"},
    {5022, "Sorry, user is not registered in the system"},
    {5024, "The current indicated form type for this printer is : "},
    {5025, "This does not match the form type required for this report."},
    {5026, "Is the correct stationery in the printer [Y/N] ?"},
    {5027, "Y = Adjust form type and print report; N = Don't adjust or print report"},
    {5028, "Answer 'Y' or 'N' only"},
    {5030, "No commands for your security level"},
    {5051, "Sorry, this screen cannot be customized"},
    {6000, "Cannot read the file"},
    {6001, "Cannot open the directory"},
    {6002, "LIST <F2> for users"},
    {6003, "TALVEN user names"},
    {6004, "Description :"},
    {6005, "Host Machine:"},
    {6006, "<RETURN> to select a user"},
    {6007, "Type in name to position on entry"},
    {6008, "Public List"},
    {6009, "Private List"},
    {6010, "List"},
    {6011, "<- more"},
    {6012, "<- more ->"},
    {6013, "more ->"},
    {6014, "(L Pub)"},
    {6015, "(L)"},
    {6016, "(CANCEL returns to the last field)"},
    {6017, "Cannot write to the file"},
    {6018, "Waiting for lock file"},
    {6019, "Attempting to access the file"},
    {6020, "Error"},
    {6021, "Can't create"},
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
