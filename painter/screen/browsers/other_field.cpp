// "Other-field": a field that is asked for by its name, and defined on the spot when it is new.
#include "compiler/definitions/name_checks.h"
#include "display/widgets/dialogs.h"
#include "lib/letter_case.h"
#include "lib/text.h"
#include "painter/common/parse_errors.h"
#include "painter/common/text/reader.h"
#include "painter/common/text/splicing.h"
#include "painter/common/text/walker.h"
#include "painter/screen/browsers/browser_parts.h"
#include "painter/screen/rewriting/rewriter.h"

namespace painter::screen {

using complaint = std::optional<screen_text>;

// Works as a validator for `ask_line`: an empty optional accepts the typed name, a text refuses
// it.
static complaint fieldval(std::string name) {
    return checkname(name) == name_good ? complaint() : screen_text::invalid_other_name;
}

// The compiler refuses an array without a number, and one beyond its occurrences.
static complaint subval(const std::string& typed, const painter::found_field& field) {
    const int number = leading_number(typed);
    // Nothing typed passes only for a field that isn't known, as a known one comes here just when
    // it occurs more than once. With `occurs` 5, "5" passes while "6", "0" and an empty line are
    // refused; for an unknown field there is no upper limit.
    const bool is_valid = typed.empty() ? !field : number > 0 && (!field || number <= field.occurs);
    return is_valid ? complaint() : screen_text::invalid_other_subscript;
}

// False when cancelled.
static bool define_field(const std::string& name) {
    const int is_local = ask_yes_no(screen_text::local_field_question, no);
    if (is_local < 0) return false;
    const auto defval = [&](const std::string& typed) {
        return is_definition(name, typed) ? complaint() : screen_text::errors_in_definition;
    };
    const auto clauses = ask_line(screen_text::other_field_title, screen_text::definition_label, defval);
    // A cancelled line ends here with false, before anything is written to the source.
    return clauses && add_definition(name, *clauses, is_local == yes);
}

// A trial parse: the name and its clauses become the reader's whole text, with errors counted. The
// two guards above the assignment live until the return, so the result must be worked out before
// they go.
bool is_definition(const std::string& name, const std::string& clauses) {
    const painter::text_change lent;
    const painter::reporting_errors counting(error_reports::counted);
    painter::atext = painter::line_store(name + " " + clauses + "\naccept\n");
    painter::text_start();
    getword();
    painter::consume();
    return painter::fld_definition(curr_scr->locals) && painter::parse_errors == 0 &&
           painter::peek_word() == kw_accept && painter::word_span().start.line == 1;
}

bool add_definition(const std::string& name, const std::string& clauses, bool is_local) {
    return rewrite([&] {
        // Walked inside the rewrite, so that the positions below belong to the text that is being
        // changed.
        const painter::outline text = painter::walk_text();
        const painter::statement& unit = text[text.first_unit()];
        const std::string line = "field " + name + " " + clauses + "\n";
        // A local field goes after the unit's second word, so behind `screen main` comes "local
        // field total pic 9(5)"; any other goes in front of the unit.
        if (is_local)
            painter::insert_lines_after(text.words[unit.first_word + 1].span.end, "local " + line);
        else
            painter::insert_lines_before(unit.span.start, line);
    });
}

std::optional<painter::browse_entry> get_other() {
    const auto typed = ask_line(screen_text::other_field_title, screen_text::field_name_label, fieldval);
    if (!typed) return std::nullopt;
    painter::browse_entry field{lower_case(*typed)};
    // Who declines to create the field still gets it as an entry, just without a definition; only
    // a cancelled question or definition gives up.
    if (!painter::getfield(field.name, curr_scr->locals)) {
        const int create = ask_yes_no(screen_text::create_field_question, yes);
        if (create < 0 || (create == yes && !define_field(field.name))) return std::nullopt;
    }
    // Looked up again, since `define_field` may have added it a moment ago. It is still unknown if
    // the user declined.
    const painter::found_field known = painter::getfield(field.name, curr_scr->locals);
    if (known && known.occurs <= 1) return field;
    const auto subscript = ask_line(screen_text::other_field_title, screen_text::other_subscript_label,
                                    [&known](const std::string& text) { return subval(text, known); });
    if (!subscript) return std::nullopt;
    // Can only be empty for an unknown field, which then keeps the entry's default occurrence.
    if (!subscript->empty()) field.occurrence = leading_number(*subscript);
    return field;
}

}  // namespace painter::screen
