/*
 * Gathers macro names while the scanner reads. `collect_macros` empties the two tables and hangs
 * two hooks into the scanner: one hands every directive line to `process_directive`, the other
 * answers whether a word is a macro. A #define stores the name with the keyword its text begins
 * with; an #include reads the named file and sends its lines the same way, with that file's path
 * as the new base. Conditional directives are not weighed, so the names of both branches are
 * collected.
 */
#include "painter/common/text/directives.h"

#include <algorithm>
#include <map>
#include <set>
#include <sstream>

#include "language/scanner.h"
#include "lib/letter_case.h"
#include "lib/site/message_texts.h"
#include "lib/site/paths.h"
#include "painter/common/parse_errors.h"
#include "painter/common/source_file.h"

namespace painter {

constexpr std::size_t macro_name_length = 64;

static std::map<std::string, word_id, std::less<>> macros;
static std::set<std::string>
    include_files;  // entered before they are read, so that files may include each other
static std::string painted_path;
static bool skip_include_file, reports_missing_file;

// Takes the next word off the line. Blanks, a comment and the characters of `ends` end it.
static std::string_view take_part(std::string_view& line, std::string_view ends = {}) {
    // Searches that find nothing give npos; the `min` with the size turns that into the whole
    // rest. The character that ended the word stays on the line, so callers can test for it.
    constexpr std::string_view blanks = " \t\r\n";
    line.remove_prefix(std::min(line.find_first_not_of(blanks), line.size()));
    const std::string_view part =
        line.substr(0, std::min({line.find_first_of(blanks), line.find_first_of(ends), line.find("//")}));
    line.remove_prefix(part.size());
    return part;
}

static std::string take_directive(std::string_view& line) {
    if (!line.starts_with('#')) return {};
    line.remove_prefix(1);
    return lower_case(take_part(line, "\"'("));
}

static void process_define(std::string_view rest) {
    const std::string_view name = take_part(rest, "(");
    if (name.empty()) return;
    // A parameter list counts only when its bracket touches the name: `#define F(a) DISPLAY a`
    // leaves ` DISPLAY a`, and DISPLAY is looked up. With no closing bracket the whole rest is
    // dropped.
    if (rest.starts_with('(')) rest.remove_prefix(std::min(rest.find(')'), rest.size() - 1) + 1);
    const std::string_view first = take_part(rest, "(,;\"'");
    const word_id start = first.starts_with('@') ? kw_at_sign
                          : first.empty()        ? 0
                                                 : getverb(lower_case(first));
    // The first definition of a name wins. Names are cut here as they are in both lookups, or long
    // ones would not be found.
    macros.try_emplace(std::string(name.substr(0, macro_name_length)), start);
}

static void process_directive(const std::string& base, std::string_view line);

static void process_include(const std::string& base, std::string_view rest) {
    rest.remove_prefix(std::min(rest.find_first_not_of(" \t\r"), rest.size()));
    if (rest.starts_with('"') || rest.starts_with('\'')) rest.remove_prefix(1);
    const std::string name(take_part(rest, "\"'"));
    // A relative name is taken from the directory of the including file: `b.def` in `src/a.txt`
    // gives `src/b.def`. A base without a slash adds nothing, because npos + 1 is 0.
    std::string path = name.starts_with('/') ? name : base.substr(0, base.find_last_of("/\\") + 1) + name;
    strip_dots(path);
    if (!include_files.insert(path).second) return;
    const std::optional<source_file> file = read_source(path);
    if (!file) {
        if (reports_missing_file) pmsg(lang_trans(cant_open_include_file), name);
        return;
    }
    std::istringstream lines(file->text);
    for (std::string line; std::getline(lines, line);) process_directive(path, line);
}

static void process_directive(const std::string& base, std::string_view line) {
    const std::string name = take_directive(line);
    if (name == "define") process_define(line);
    if (name == "include" && !skip_include_file) process_include(base, line);
}

void collect_macros(const std::string& source_path, bool skip_include_files) {
    macros.clear();
    include_files.clear();
    painted_path = source_path;
    skip_include_file = skip_include_files;
    reports_missing_file = true;
    gw_directive = [](std::string_view line) { process_directive(painted_path, line); };
    gw_is_macro = macro_lit;
}

void collect_structure_macros(const std::string& source_path) {
    collect_macros(source_path, false);
    // Both settings must follow `collect_macros`, which sets them otherwise.
    reports_missing_file = false;
    gw_is_macro = [](std::string_view name) { return (macro_start(name) & (endstat | endclause)) != 0; };
}

bool macro_lit(std::string_view name) {
    return macros.contains(name.substr(0, macro_name_length));
}

word_id macro_start(std::string_view name) {
    const auto found = macros.find(name.substr(0, macro_name_length));
    return found == macros.end() ? 0 : found->second;
}

std::string directive_name(std::string_view line) {
    return take_directive(line);
}

}  // namespace painter
