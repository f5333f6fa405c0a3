// MESSAGE, ABORT and ACKNOWLEDGE.
#include "compiler/clauses.h"
#include "compiler/expressions/shown_values.h"
#include "compiler/screens/display_clauses.h"
#include "compiler/statements/statements.h"

namespace {

// `link` starts at the operation's own operand and moves on to the newest item, so appending needs
// no walk through the chain. `no_bell` belongs to the statement, not to a single item.
struct message_items {
    std::uint8_t* link;  // the place of the next item's link
    bool no_bell = false;
};

}  // namespace

static bool item_clause(code_link item, const value_to_show& value, message_items& items) {
    switch (wordid) {
        case kw_picture: {
            picture_form form;
            // A picture given as a literal brings its own description, which replaces the one that
            // read_item stored from the value.
            if (read_shown_picture(value, code_at(item, message_item_rec::mask), form) ==
                shown_picture::literal)
                put_code(item, message_item_rec::desc, form.desc);
            return true;
        }
        case kw_no:
            if (getword() != kw_bell) {
                statement_fault(ce_syntax);
                return false;
            }
            [[fallthrough]];
        case kw_no_bell: items.no_bell = true; return true;
        default: statement_fault(ce_clause_invalid); return false;
    }
}

// Compiles the item that starts with the next word. False after an error that skipped the statement.
static bool read_item(message_items& items) {
    value_to_show value;
    if (!read_shown_value(value, text_message)) return false;
    const code_link item = getbss(message_item_rec::size);
    put_code(item, message_item_rec::value, value.chain);
    put_code(item, message_item_rec::desc, value.desc);
    put_code(item, message_item_rec::type, static_cast<std::uint8_t>(value.type));
    put_be24(items.link, item);
    items.link = code_at(item, message_item_rec::next);
    // PROMPT is left for doack, which reads it between items. The word that ends the loop is put
    // back, because the callers go on with a getword of their own.
    for (getword(); !ends_statement() && (is_clause_word() || wordid == kw_no) && wordid != kw_prompt;
         getword())
        if (!item_clause(item, value, items)) return false;
    put_back();
    return true;
}

void domessage() {
    // Noted first, since reading the items changes wordid.
    const bool aborts = wordid == kw_abort;
    gendeb(wordid);
    const code_link operation = genop(aborts ? op_abort : op_message);
    message_items items{code_at(operation, op_message_operands::items)};
    for (getword(); !ends_statement(); getword()) {
        put_back();
        // Leaves the loop but not the function: the flags, and the end of the path for ABORT, are
        // still set after an error.
        if (!read_item(items)) break;
    }
    if (aborts) compiling.no_path = true;
    // A message waits for the user anyway, unless it is quiet. So a PAUSE behind it is no second wait.
    const bool pause = wordid == kw_pause;
    if (pause) consume();
    const int quiet = pause ? message_item_rec::no_bell_pause : message_item_rec::no_bell;
    // One NO-BELL makes the whole statement quiet. Behind a message with a bell, PAUSE is consumed
    // but the flags stay 0.
    put_code(operation, op_message_operands::flags, items.no_bell ? quiet : 0);
}

void doack() {
    gendeb(kw_acknowledge);
    const code_link operation = genop(op_acknowledge);
    message_items items{code_at(operation, op_acknowledge_operands::items)};
    for (getword(); !ends_statement(); getword()) {
        if (wordid == kw_prompt) {
            text_clause(code_at(operation, op_acknowledge_operands::prompt), text_display,
                        ce_alpha_expression_required);
            continue;
        }
        put_back();
        if (!read_item(items)) return;
        conflict_if(items.no_bell);
        // Cleared so that a NO-BELL on one item isn't reported again for the next.
        items.no_bell = false;
    }
}
