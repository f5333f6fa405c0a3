/*
 * Turns an expression into the text that a screen or printout shows. show_value first works out a
 * computed picture, then has the value left in entry 0 of the shared value stack, and formats it
 * from there as a text or a number. The stack must be empty before, and the entry has to be read
 * before anything else is pushed, since sp is already back at -1.
 */
#include "runtime/screens/shown_values.h"

#include <algorithm>
#include <utility>

#include "language/function_table.h"
#include "lib/character_columns.h"
#include "lib/site/settings.h"
#include "lib/text.h"
#include "lib/values/pictures.h"
#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"
#include "runtime/dispatch.h"
#include "runtime/program/table_access.h"
#include "runtime/screens/custom/customisation.h"

static picture_form run_time_picture(const value_item& item) {
    constexpr std::size_t longest = 199;
    // A customised picture goes before a computed one. An edit mask isn't handled here, and a text
    // that picture() rejects counts as no picture.
    std::string text = item.custom ? item.custom->picture : "";
    if (text.empty() && is_chain(item.picture)) text = chain_text(chain_of(item.picture));
    text.resize(std::min(text.size(), longest));
    map2lower(strip_trail(text));
    picture_form form;
    if (text.empty() || picture(text, form) < 0) return {};
    return form;
}

static void note_zero_division() {
    fmt_val_have_overflow = true;
}

// Leaves the value in the stack's lowest entry.
static void evaluate(op_link chain) {
    // The destructor puts the old handler back even if an exception ends the chain.
    struct restore_hook {
        void (*before)() = std::exchange(zero_div_proc, note_zero_division);
        ~restore_hook() { zero_div_proc = before; }
    } restore;
    // Cleared before the chain runs, or a division by zero in an earlier value would still mark
    // this one.
    fmt_val_have_overflow = false;
    proc(chain);
    if (sp != 0) operror();
    sp = -1;
}

static void take_text(std::string_view text) {
    push_text(reinterpret_cast<const std::uint8_t*>(text.data()), static_cast<field_desc>(text.size()));
    sp = -1;
}

// A letter that would cross the width is left out whole and blanks fill its place; "ab" at width 5
// gets three blanks.
static std::string printed_text(std::string_view text, std::size_t width) {
    std::string printed(whole_characters(before_nul(text), width));
    printed.resize(width, ' ');
    return printed;
}

// Whether the value is that of RIGHT-JUSTIFY, the function or the field's clause. Both count bytes, so that
// it fits into a field.
static bool is_right_justified(op_link chain) {
    if (const op_link field = plain_field(chain))
        return (table_get(field, field_rec::f_flags) & field_rec::right_justify) != 0;
    const std::uint8_t* last = nullptr;
    // The last operation yields the value, so a RIGHT-JUSTIFY further inside the expression
    // doesn't count.
    for (const op_link link : table_list(prg->table, chain, op_record::next)) last = table_at(link);
    return last && get(last, op_record::code) == op_function &&
           get(last, op_function_operands::function) == fn_justify;
}

// Columns are counted in letters.
static shown_value at_right_end(shown_value value) {
    if (value.text.empty() || value.text.back() == ' ') return value;
    // 10 bytes that take 8 columns give 2: the text grows to 12 bytes, and printed_width() still
    // says 10.
    value.moved = static_cast<int>(value.text.size()) - text_columns(value.text);
    value.text.insert(0, value.moved, ' ');
    return value;
}

static shown_value show_text(const value_item& item, const picture_form& form) {
    const field_desc own = st_desc[0];
    const field_desc wanted = form.size != 0 && !is_numeric(form.desc) ? form.desc : item.desc;
    // A value of 30 bytes with a wanted length of 20 is cut to 20; with none wanted its own length
    // counts. `longest` limits both.
    const field_desc most = std::min(item.longest, wanted != 0 && !is_numeric(wanted) ? wanted : own);
    if (item.printed) return {.text = printed_text(stack_text(0), most), .desc = own};
    return {.text = fmt_alpha(stack_text(0), std::min(own, most)),
            .desc = own,
            .size = is_numeric(form.desc) ? 0 : form.size};
}

shown_value show_value(const value_item& item) {
    const picture_form form = run_time_picture(item);
    // With a customised text the chain isn't run at all.
    if (item.custom && item.custom->text && !is_numeric(item.desc))
        take_text(std::string_view(*item.custom->text).substr(0, item.longest));
    else
        evaluate(item.chain);
    const field_desc own = st_desc[0];
    if (!is_numeric(own)) {
        const shown_value shown = show_text(item, form);
        return _multi_byte_data == 'M' && is_right_justified(item.chain) ? at_right_end(shown) : shown;
    }
    const double value = stack[0].number;
    // A computed picture wins over everything below. A chain that gave none that fits a number
    // ends in the plain format, as its place is no edit mask.
    if (form.size != 0 && is_numeric(form.desc)) {
        std::string text = form.edit_mask.empty() ? fmt_val(value, form.desc, item.type)
                                                  : fmt_numed_ex(value, form.desc, form.edit_mask, item.type);
        return {.text = std::move(text), .desc = form.desc, .size = form.size};
    }
    const field_desc desc = is_numeric(item.desc) ? item.desc : own;
    if (item.picture != 0 && !is_chain(item.picture))
        return {.text = fmt_numed_ex(value, desc, table_text(item.picture), item.type), .desc = desc};
    return {.text = fmt_val(value, desc, item.type), .desc = desc};
}
