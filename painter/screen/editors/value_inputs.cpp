/*
 * Lets the user enter how a value is shown, as attribute letters, a picture and two yes-or-no
 * answers about blanking, and writes the differences into the source. The constructor fills the
 * inputs from the item's present clauses and hooks the checks and help onto them. It also keeps
 * the old attributes and clause bits, because the write methods compare against these and leave
 * the text alone where nothing differs. What is being shown is asked of a callback at each check
 * or help request, so the answer follows the form as it stands then.
 */
#include "painter/screen/editors/value_inputs.h"

#include <string>
#include <utility>

#include "enquiry/common/picking/answers.h"
#include "language/compile_messages.h"
#include "lib/letter_case.h"
#include "painter/common/picture_text.h"
#include "painter/screen/canvas/canvas.h"
#include "painter/screen/editors/editors.h"

namespace painter::screen {

// None when a letter stands for no attribute. The bell has no letter, and stays as it was.
static std::optional<int> attributes_of(std::string_view letters, int present) {
    // Without letters the result is this bit alone, so clearing the input removes all attributes
    // but the bell.
    int attributes = present & attr_bell;
    for (const char letter : upper_case(letters)) {
        // The search runs down from the highest attribute, 0x800, 0x400 and so on, until a bit's
        // text is just this letter. When the bit has been shifted out to 0, no attribute matched.
        int bit = attr_bold;
        while (bit != 0 && scr_attr(bit) != std::string(1, letter)) bit >>= 1;
        if (bit == 0) return std::nullopt;
        attributes |= bit;
    }
    return attributes;
}

static bool attrval(form_input& input) {
    // Only success or failure matters here, so 0 will do for the present attributes.
    if (!attributes_of(input.text(), 0)) return refuse(screen_text::invalid_attribute);
    input.set(lower_case(input.text()));
    return true;
}

std::optional<int> getattr(int row, int column, int attributes) {
    answer_series series;
    // The refusal is the loop's step, so it appears only after a wrong answer and before the
    // question is put again.
    for (std::string letters;; refuse(screen_text::invalid_attribute)) {
        if (row != hint_row()) helpline = text_of(screen_text::attribute_help);
        // A negative result means that the question was left, and the caller gets no attributes at
        // all, which differs from an empty choice.
        if (getdanswer(full_win, row, column, answer_length, scr_attr(attributes), letters) < 0)
            return std::nullopt;
        if (const auto chosen = attributes_of(strip_trail(letters), attributes)) return chosen;
        series.begin_anew();
    }
}

value_inputs::value_inputs(const pnt_item& item, std::optional<int> bits,
                           std::function<std::optional<shown_value>()> its_value)
    : attributes(value_length, scr_attr(item.attributes)),
      picture(value_length, item.clauses.picture),
      blank_when_zero(answer_length, clause_blank_when_zero, bits),
      blank_decimals(answer_length, clause_blank_decimals, bits),
      old_attributes(item.attributes),
      old_bits(item.clauses.bits),
      value(std::move(its_value)) {
    // The hooks below capture `this`, so the object must stay where it was built: the hooks of a
    // copy would still work on the first one.
    attributes.check = attrval;
    attributes.help = [] { show_help_window(text_of(screen_text::attribute_help)); };
    picture.help = [this] { show_pic_help(); };
    for (form_input* answer : {&blank_when_zero, &blank_decimals}) {
        answer->check = [this](form_input& input) { return yesnoval(input) && allows_blank(input); };
        answer->checks_others = true;
    }
}

// The compiler's rules; what the source already had is the programmer's business.
bool value_inputs::allows_blank(form_input& answer) const {
    if (answer.text().empty()) answer.reset();  // it leaves the clause as it is
    if (!answer.is_yes()) return true;
    // A picture and a blank clause that both come from the source pass together. As soon as the
    // user changes either, a yes beside a non-empty picture is refused.
    if (!picture.text().empty() && (answer.changed() || picture.changed()))
        return refuse(err_table[ce_clause_duplicate].text);
    const std::optional<shown_value> shown = value();
    if (shown && !is_numeric(shown->desc) && (answer.changed() || shown->changed))
        return refuse(err_table[ce_field_must_be_numeric].text);
    return true;
}

void value_inputs::show_pic_help() const {
    if (const std::optional<shown_value> shown = value())
        show_help_window(std::string(text_of(screen_text::actual_picture)) + ": " +
                         expandpic(shown->desc, shown->type, picture.text(), picture_style::short_form));
}

void value_inputs::write_attributes(text_position item) const {
    // The old attributes go in as well, so the bell is in both values and can't count as a change.
    // Letters that can't be read give the old value, and nothing is written.
    const int chosen = attributes_of(attributes.text(), old_attributes).value_or(old_attributes);
    if (chosen != old_attributes) rep_attr(item, chosen);
}

void value_inputs::write_picture(text_position item) const {
    if (picture.changed()) replace(item, kw_picture, picture.text());
}

void value_inputs::write_blanks(text_position item) const {
    const int bits = blank_decimals.applied_to(blank_when_zero.applied_to(old_bits));
    write_bit(item, kw_blank_when_zero, clause_blank_when_zero, old_bits, bits);
    write_bit(item, kw_blank_decimals_when_zero, clause_blank_decimals, old_bits, bits);
}

void write_bit(text_position item, word_id keyword, int bit, int old_bits, int bits) {
    // With old bits 0x10 and new bits 0x20 the difference is 0x30, so both clauses are written:
    // 0x10 gets the empty text that removes it, 0x20 the blank that adds it.
    if ((old_bits ^ bits) & bit) replace(item, keyword, bits & bit ? " " : "");
}

}  // namespace painter::screen
