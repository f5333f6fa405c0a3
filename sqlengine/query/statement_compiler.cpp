// Compiles the text of one SQL statement. The first error ends the compilation, wherever that stands, so each
// one begins by putting all that the compiler keeps in order.
#include <algorithm>
#include <utility>

#include "compiler/parser.h"
#include "compiler/select/select_parts.h"
#include "compiler/statements/statements.h"
#include "lib/program_hooks.h"
#include "sqlengine/query/name_lookup.h"
#include "sqlengine/query/query.h"
#include "sqlengine/return_point.h"

static std::string unread_text;

static next_line parse_stat_nextline(std::string& line) {
    line = std::exchange(unread_text, {});
    return line.empty() ? next_line::end : next_line::read;
}

static void parse_stat_error(std::string_view text) {
    note_error(text);
    tidy_up(-1);
}

// SQL has an empty text where the 4GL has a blank one.
static void fill_empty_texts(std::string& text) {
    for (std::size_t at = 0; (at = text.find_first_of("'\"", at)) != text.npos; ++at) {
        std::size_t end = text.find(text[at], at + 1);
        if (end == text.npos) return;
        if (end == at + 1) text.insert(end++, 1, ' ');
        at = end;
    }
}

static void begin_statement(const std::string& text) {
    one_line_error = no_warnings = true;
    errflg = error_cnt = 0;
    err_print = parse_stat_error;
    select_rules = &sql_selects;
    setbss(0);
    dsetbss(0);
    begin_table();
    forget_names();

    open_text({}, {});
    gw_separate_operators = gw_allow_ctrl = true;
    gw_nextline = parse_stat_nextline;
    unread_text = text;
    std::ranges::replace_if(
        unread_text, [](char c) { return c == '\r' || c == '\n'; }, ' ');
    fill_empty_texts(unread_text);
}

compiled_query parse_stat(const std::string& text) {
    begin_statement(text);
    const bool in_parentheses = getword() == kw_left_paren;
    if ((in_parentheses ? getword() : wordid) != kw_select) tidy_up(-1);
    const code_link select = parse_select(false, in_parentheses, 0, 0);
    if (getword() != w_end) miscerror("Syntax error '%s'", word.c_str());
    clear_bits(select, select_rec::flags,
               select_rec::for_update);  // a client changes nothing, so it locks nothing
    complete_tables();
    check_dictionary_objects();
    return {{code_at(0), code_at(code_length())}, {data_area, data_area + data_length()}, select};
}
