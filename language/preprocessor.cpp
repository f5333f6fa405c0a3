/*
 * Turns a source and what it includes into one text in work.output. read_source loads a file and
 * runs a source_reader over it, whose include calls read_source again, one level deeper. Macros
 * and output are shared through work, while open comments, conditionals and line counts belong to
 * one file. Line numbers stay true in the output: source lines leave their newlines even if their
 * text is dropped, and marks show where the file changes. gw_source and lineno follow along for
 * the messages.
 */
#include "language/preprocessor.h"

#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <filesystem>
#include <optional>
#include <utility>

#include "language/compile_messages.h"
#include "language/scanner_state.h"
#include "lib/file_contents.h"
#include "lib/file_rights.h"
#include "lib/file_state.h"
#include "lib/file_writers.h"
#include "lib/held_file.h"
#include "lib/open_to_others.h"
#include "lib/text.h"

namespace {

// Also ends a file that includes itself.
constexpr int deepest_include = 50;

// One #if and what belongs to it.
struct conditional {
    int line;
    // Whether the lines around the #if count; if not, none of its branches does.
    bool outer_active;
    bool active;
    bool taken;  // one of its branches has been active
    bool in_else = false;
};

struct source_reader {
    preprocessor& work;
    std::string path;
    int depth;
    std::optional<text_authors> others;  // who may have written it, or what includes it
    std::string text;
    std::size_t at = 0;
    int lines_read = 0;
    bool in_comment = false;
    std::vector<conditional> conditionals;

    bool active() const { return conditionals.empty() || conditionals.back().active; }
    std::string take_line();
    std::string take_joined_lines();
    void mark_line(int number) { work.output += "# " + std::to_string(number) + " \"" + path + "\"\n"; }
    void run();
    void directive(std::string_view line);
    void conditional_directive(std::string_view name, std::string_view rest);
    void include(std::string_view rest);
};

}  // namespace

static void read_source(preprocessor& work, const held_file& source, int depth,
                        std::optional<text_authors> others);

// Where a file really lies, whatever links lead there.
static std::string real_directory_of(const std::string& path) {
    namespace fs = std::filesystem;
    // A file that doesn't exist has no canonical path; its directory is resolved then, and gets a
    // slash at the end. If that can't be resolved either, the result is empty.
    std::error_code error;
    if (const fs::path real = fs::canonical(path, error); !error) return directory_of(real.string());
    if (fs::is_symlink(path, error)) return "";  // to nothing, or to what this user can't reach
    return (fs::canonical(directory_of(path) + '.', error) / "").string();
}

// Why a file can't be included; none if it can. Who has written `source` learns no more than he can find out
// by himself: what lies beside his own file, or where others are let in. Nor does who could have given the
// file's name to a private one.
static std::string obstacle(const std::string& source, const held_file& included,
                            const std::optional<text_authors>& others) {
    const std::string path = included.path();
    if (others) {
        const std::string directory = real_directory_of(path);
        // One answer for both cases, so that it doesn't tell whether the file exists.
        if (!is_reached_by_others(directory) && (directory.empty() || directory != real_directory_of(source)))
            return "missing, or closed to others";
    }
    file_rights status;
    // A missing file gives the text of ENOENT here, and include tells it from other reasons by
    // that text.
    if (access(path.c_str(), R_OK) != 0 || !read_rights(path, status))  // opening a pipe would wait
        return std::strerror(errno);
    status.st_mode = status.mode_of_group();
    const bool is_open = !others || (lets_others(status, S_IROTH) && others->may_all_read(path));
    return is_open && may_all_who_replace(S_IROTH, included.file.get(), included.name) ? ""
                                                                                       : "closed to others";
}

// The next line without its end and without /* comments */, which may go over several lines.
std::string source_reader::take_line() {
    const std::size_t newline = text.find('\n', at);
    std::string_view line =
        std::string_view(text).substr(at, newline == std::string::npos ? newline : newline - at);
    at = newline == std::string::npos ? text.size() : newline + 1;
    ++lines_read;
    if (line.ends_with('\r')) line.remove_suffix(1);

    std::string result;
    char before = ' ';
    while (!line.empty()) {
        if (in_comment) {
            const std::size_t end = line.find("*/");
            if (end == std::string_view::npos) break;
            line.remove_prefix(end + 2);
            in_comment = false;
            // A blank takes the comment's place, so the words on its two sides don't grow into
            // one.
            result += before = ' ';
        } else if (line.starts_with("/*")) {
            line.remove_prefix(2);
            in_comment = true;
        } else {
            // Whole pieces are copied, so the opening of a comment has no effect within quotes or
            // within a comment to the end of the line.
            result += take_piece(line, before).text;
            before = result.back();
        }
    }
    return result;
}

// A backslash at the end joins the next line, but not in a // comment or an open text.
std::string source_reader::take_joined_lines() {
    std::string result = take_line();
    auto continues = [&] {
        if (!result.ends_with('\\') || at >= text.size()) return false;
        std::string_view rest = result;
        line_piece last{piece_kind::other, " "};
        while (!rest.empty()) last = take_piece(rest, last.text.back());
        return last.kind == piece_kind::other;
    };
    while (continues()) {
        // No newline is put between the joined lines; run makes up for it by lines_read.
        result.pop_back();
        result += take_line();
    }
    return result;
}

void source_reader::include(std::string_view rest) {
    // An empty rest gives a blank, which the check below refuses.
    const char closing = rest.starts_with('<') ? '>' : rest.empty() ? ' ' : rest[0];
    const std::size_t end = rest.find(closing, 1);
    if ((closing != '"' && closing != '\'' && closing != '>') || end == std::string_view::npos || end == 1) {
        err_msg("Name of include file expected", rest);
        return;
    }
    const std::string name(rest.substr(1, end - 1));
    // The including file's directory comes first, then include_directories in their order, for
    // angle brackets as for quotes.
    std::vector<std::string> places{directory_of(path)};
    if (name[0] == '/')
        places = {""};
    else
        for (const std::string& directory : work.include_directories) places.push_back(directory + "/");
    // Copied, since a later strerror may overwrite its buffer.
    const std::string missing = std::strerror(ENOENT);
    std::string reason;
    for (const std::string& place : places) {
        const held_file included(place + name);
        if (const std::string found = obstacle(path, included, others); !found.empty()) {
            // The first reason other than a missing file goes into the message: missing in one
            // place and closed in the next gives (closed to others).
            if (reason.empty() && found != missing) reason = " (" + found + ')';
            continue;
        }
        if (depth == deepest_include) {
            err_msg("Include files nested too deeply", name);
            return;
        }
        // The authors go down as a copy: those added below don't count for the next include of
        // this file.
        read_source(work, included, depth + 1, others);
        // The included file has left its own name and line here.
        gw_source = path;
        lineno = lines_read;
        mark_line(lines_read + 1);
        return;
    }
    err_msg("Can't open include file" + reason, name);
}

void source_reader::conditional_directive(std::string_view name, std::string_view rest) {
    if (name.starts_with("if")) {
        conditionals.push_back({lineno, active(), false, false});
    } else if (conditionals.empty() || (conditionals.back().in_else && name != "endif")) {
        err_msg("Directive without #if", name);
        return;
    }
    conditional& current = conditionals.back();
    if (name == "endif") {
        conditionals.pop_back();
        return;
    }
    // Stays true for #else. An #if or #elif that can't matter, in an inactive part or behind a
    // taken branch, isn't evaluated, so it gives no message.
    bool holds = true;
    if (name == "else")
        current.in_else = true;
    else if ((name == "ifdef" || name == "ifndef") && !rest.empty())
        holds = work.macros.contains(take_piece(rest, ' ').text) == (name == "ifdef");
    else if (!current.outer_active || current.taken)
        holds = false;
    else if (!evaluate_condition(work.macros, rest, holds))
        err_msg("Invalid condition", rest);
    // Of #if 0, #elif 1 and #else the second becomes active and sets taken, which keeps the third
    // inactive although holds is true.
    current.active = current.outer_active && !current.taken && holds;
    current.taken = current.taken || current.active;
}

void source_reader::directive(std::string_view line) {
    std::string_view rest = trimmed(line.substr(1));
    // The name ends at a quote or bracket as well, as in #include"a.h" or #if(X).
    const std::string_view name = rest.substr(0, rest.find_first_of(" \t\"'<("));
    rest = trimmed(rest.substr(name.size()));
    // These come before the test for active(): an inactive part must still count its nested #if
    // and #endif.
    if (name == "if" || name == "ifdef" || name == "ifndef" || name == "elif" || name == "else" ||
        name == "endif") {
        conditional_directive(name, rest);
    } else if (!active() || name.empty()) {
        return;
    } else if (name == "include") {
        include(rest);
    } else if (name == "define") {
        if (!define_macro(work.macros, rest)) err_msg("Invalid macro definition", rest);
    } else if (name == "undef") {
        if (const auto found = work.macros.find(rest); found != work.macros.end()) work.macros.erase(found);
    } else {
        err_msg("Directive is invalid or not known", name);
    }
}

// A comment behind a directive is no part of it.
static std::string_view without_comment(std::string_view line) {
    std::string_view rest = line;
    for (char before = ' '; !rest.empty();) {
        const line_piece piece = take_piece(rest, before);
        if (piece.kind == piece_kind::comment) return line.substr(0, line.size() - piece.text.size());
        before = piece.text.back();
    }
    return line;
}

void source_reader::run() {
    constexpr std::string_view byte_order_mark = "\xEF\xBB\xBF";  // some editors put it there
    if (text.starts_with(byte_order_mark)) at = byte_order_mark.size();
    gw_source = path;
    mark_line(1);
    while (at < text.size()) {
        const int first_line = lineno = lines_read + 1;
        // Must be asked before the line is taken, which moves the position and may open or close a
        // comment. A # behind a blank starts no directive.
        const bool directive_line = !in_comment && text[at] == '#';
        const std::string line = take_joined_lines();
        const std::size_t written = work.output.size();
        if (directive_line) {
            directive(without_comment(line));
        } else if (active()) {
            bool sound;
            work.output += replace_macros(work.macros, line, sound);
            if (!sound) err_msg("Invalid use of a macro", trimmed(line).substr(0, 60));
        }
        // An included file has ended with a mark for the next line.
        if (directive_line && work.output.size() != written) continue;
        // As many newlines as lines were taken: 5 joined with 6 and 7 gives 7 + 1 - 5 = 3.
        work.output.append(static_cast<std::size_t>(lines_read + 1 - first_line), '\n');
    }
    lineno = lines_read;
    if (in_comment) err_msg("Comment is not closed");
    for (const conditional& open : conditionals) {
        // The message names the line of the #if, not the end of the file.
        lineno = open.line;
        err_msg("#endif missing");
    }
}

static void read_source(preprocessor& work, const held_file& source, int depth,
                        std::optional<text_authors> others) {
    // Taken before the contents, so a change in between leaves the older state on record.
    const std::string state = state_of(source);
    std::optional<std::string> text = file_contents(source.path());
    if (!text) {
        err_msg("Can't open file", source.name);
        return;
    }
    // The authors begin with the first file that isn't the user's own work, and stay set for all
    // that it includes. Even a file of the user's own is added to them there.
    if (!others && !is_users_own_work(source.path())) others.emplace();
    if (others) others->add(source.path());
    if (work.tells_files) work.output += "#read " + state + " \"" + source.name + "\"\n";
    source_reader{work, source.name, depth, std::move(others), std::move(*text), 0, 0, false, {}}.run();
}

// Output is added to what work already holds, and macros defined there count from the first line
// on.
void preprocess(preprocessor& work, const held_file& source) {
    read_source(work, source, 0, std::nullopt);
}
