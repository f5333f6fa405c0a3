// The union part of an enquiry is not modelled. It is kept as its words, laid out clause by clause.
#include "enquiry/builder/model/reading.h"
#include "language/scanner_state.h"

namespace zorenq {

// Copies the words behind a union, up to a format or order clause or the end, into two texts. The
// model's text puts clause words on lines of their own; this one keeps the line breaks of the
// source.
std::string union_source;

static bool starts_line(word_id id) {
    return id == kw_from || id == kw_group || id == kw_having || id == kw_where || id == kw_select ||
           id == kw_union;
}

static std::string word_to_write() {
    if (wordid == w_comment) return "// " + word;
    if (wordid != w_string || !is_quote(word[0])) return word;
    return (gwflag & gw_translate ? "translate " : "") + quoted(unquoted(word));
}

void do_union() {
    const bool all = skip_word(kw_all);
    std::string& text = enq.union_part = all ? "union all" : "union";
    int source_line = 1;
    bool in_clause = false;
    for (bool first = true; peek_word() != kw_format && wordid != kw_order && wordid != w_end; consume()) {
        const bool new_line = lineno > source_line;
        if (first || new_line || starts_line(wordid)) text += '\n';
        if (wordid == w_comment)
            text += in_clause ? '\t' : ' ';
        else if (!starts_line(wordid))
            text += first || new_line ? '\t' : ' ';
        text += word_to_write();
        in_clause |= starts_line(wordid);
        first = false;

        if (new_line) union_source.append(lineno - source_line, '\n');
        union_source += ' ' + word_to_write();
        source_line = lineno;
    }
    text += '\n';
}

}  // namespace zorenq
