// Where the scanner's lines come from: files, texts in memory, and line sources of the programs.
#include <charconv>
#include <utility>

#include "language/scanner_state.h"
#include "lib/file_contents.h"
#include "lib/scoped_value.h"

namespace {

struct source_text {
    std::string text;
    // Start of the next unread line. The text stays whole in memory, so gw_words_ahead can go back
    // by restoring this number.
    std::size_t at = 0;
};

}  // namespace

static source_text source;  // what open_spec or open_text opened

namespace {

// The text in `source` isn't part of this. Between gw_save and gw_restore lines have to come from
// a line source of the caller's: open_text would replace that text and drop the saved states.
struct saved_state {
    scanner_line line;
    line_source nextline;
    std::string source, word;
    word_id id, flag;
    std::uint16_t desc;
    double num;
    column_type type;
    int lineno, column, end;
};

}  // namespace

static std::vector<saved_state> saved;

// "# 12 "name"", written by the preprocessor: the next line is line 12 of that file.
static void take_line_mark(std::string_view mark) {
    // With nothing but blanks left find_first_not_of gives npos, and min makes that the rest of
    // the mark.
    auto skip_blanks = [&] { mark.remove_prefix(std::min(mark.find_first_not_of(" \t"), mark.size())); };
    mark.remove_prefix(1);
    skip_blanks();
    // from_chars leaves the number alone when it finds no digits, so a mark without one gives 0.
    lineno = 0;
    const char* behind = std::from_chars(mark.data(), mark.data() + mark.size(), lineno).ptr;
    mark.remove_prefix(static_cast<std::size_t>(behind - mark.data()));
    skip_blanks();
    // The quotes stay part of the name.
    gw_source = mark.substr(0, mark.find_first_of("\r\n"));
}

static void start_source(std::string_view name) {
    saved.clear();
    // The empty line makes the first getword read one, and `source_ended` of the former text is
    // gone with it.
    gw_line = {};
    gw_nextline = next_text_line;
    gw_source = name;
    gwflag = 0;
    lineno = line_cnt = word_cnt = 0;
    word_column = word_end = 0;
}

scanner_line gw_line;
line_source gw_nextline = next_text_line;

int open_spec(const std::string& path) {
    // The former text is gone even when the new file can't be read; the other state then stays as
    // it was.
    close_spec(0);
    std::optional<std::string> text = file_contents(path);
    if (!text) return -1;
    open_text(path, std::move(*text));
    return 0;
}

int close_spec(int value) {
    source = {};
    return value;
}

void open_text(std::string_view source_name, std::string text) {
    start_source(source_name);
    source = {std::move(text), 0};
}

next_line next_text_line(std::string& line) {
    while (source.at < source.text.size()) {
        const std::size_t start = source.at;
        const std::size_t newline = source.text.find('\n', start);
        source.at = newline == std::string::npos ? source.text.size() : newline + 1;
        const std::string_view read = std::string_view(source.text).substr(start, source.at - start);
        // A line has at least one character, be it its line end, so read[0] exists. With
        // `directives` marks go to the scanner as lines and don't set `lineno`.
        if (read[0] == '#' && !gw_dialect->directives) {
            take_line_mark(read);
        } else {
            line = read;
            return next_line::read;
        }
    }
    return next_line::end;
}

next_line read_next_line() {
    ++lineno;
    const next_line result = gw_nextline(gw_line.text);
    gw_line.at = 0;
    if (result == next_line::read) {
        ++line_cnt;
    } else {
        gw_line.text.clear();
        gw_line.source_ended = true;
    }
    return result;
}

void gw_save() {
    saved.push_back({std::exchange(gw_line, {}), gw_nextline, gw_source, word, wordid, gwflag, word_desc,
                     word_num, word_type, lineno, word_column, word_end});
    // Otherwise a word that ended a statement would come again instead of the first one of the
    // other source.
    gwflag = 0;
}

std::vector<std::string> gw_words_ahead(bool (*ends)()) {
    const scoped_value line(gw_line);
    const scoped_value place(source.at);
    const scoped_value name(gw_source), text(word), before(prev_word), name_before(prev_source);
    const scoped_value id(wordid), flag(gwflag);
    const scoped_value desc(word_desc);
    const scoped_value number(word_num);
    const scoped_value type(word_type);
    const scoped_value capitals(word_had_capitals);
    const scoped_value at_line(lineno), from(word_column), to(word_end), lines(line_cnt), count(word_cnt);
    const scoped_value line_before(prev_lineno), from_before(prev_column), to_before(prev_end);
    // The words are read once more later, and their errors would be reported twice.
    const scoped_value quiet(gw_outerr, [](int) { return -1; });
    std::vector<std::string> words;
    // Starts with what getword would deliver next, so a word still due again comes first.
    while (getword() != w_end && !ends())
        if (wordid != w_string) words.push_back(word);
    return words;
}

void gw_restore() {
    if (saved.empty()) return;
    saved_state& state = saved.back();
    gw_line = std::move(state.line);
    gw_nextline = state.nextline;
    gw_source = std::move(state.source);
    word = std::move(state.word);
    wordid = state.id;
    gwflag = state.flag;
    word_desc = state.desc;
    word_num = state.num;
    word_type = state.type;
    lineno = state.lineno;
    word_column = state.column;
    word_end = state.end;
    saved.pop_back();
    // The word before the saved one wasn't kept, so the restored word stands in both places until
    // the next is read.
    prev_word = word;
    prev_source = gw_source;
    prev_lineno = lineno;
    prev_column = word_column;
    prev_end = word_end;
}
