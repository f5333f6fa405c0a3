// Shows the fields of a screen with their values or defaults, without asking for input.
#include <algorithm>
#include <cmath>
#include <utility>

#include "display/widgets/review_list.h"
#include "lib/text.h"
#include "lib/values/dates.h"
#include "lib/values/pictures.h"
#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"
#include "runtime/dispatch.h"
#include "runtime/field_addressing.h"
#include "runtime/screens/custom/triggers.h"
#include "runtime/screens/entry/field_input.h"
#include "runtime/screens/grids/grid_export.h"
#include "runtime/screens/lists/review_marker.h"
#include "runtime/screens/showing/drawing.h"
#include "runtime/screens/showing/record_fields.h"

// --- the text ---

// What a date that is typed over this value takes from it; 0: from today.
static std::uint16_t day_of(double value, column_type type) {
    // The 0 for a type that is no moment makes number_text leave def_date as it is.
    return is_moment(type) ? static_cast<std::uint16_t>(read_clock(value, type).day) : 0;
}

// Besides the text it leaves the value's day in def_date, from which a date typed over it is
// completed. The type is that of the data field, also where the input has a format of its own.
static std::string number_text(const accept_desc& input, double value) {
    const column_type type = type_letter(input.field());
    if (const std::uint16_t day = day_of(value, type)) def_date = day;
    // The input's own format wins if it is numeric. Otherwise the value is laid out as its data
    // field is, so a number with a non-numeric input format still comes out as a number.
    const field_desc desc = is_numeric(input.desc) ? input.desc : descriptor(input.field());
    return input.edit_mask.empty() ? fmt_val(value, desc, type)
                                   : fmt_numed_ex(value, desc, input.edit_mask, type);
}

// Reads what the data field holds now and lays it out as text. The limit shortens texts only; a
// number comes out in its full format whatever the limit is.
std::string put_field(const accept_desc& input, std::size_t limit) {
    const std::uint8_t* const storage = input_storage(input);
    const field_desc desc = descriptor(input.field());
    if (!is_numeric(desc)) {
        // The descriptor of a text is its length, so one of 30 with a limit of 20 gives 20.
        const int length = static_cast<int>(std::min<std::size_t>(desc, limit));
        return fmt_alpha(text_view(storage, length), length);
    }
    double value = 0;
    get_val(storage, desc, value);
    return number_text(input, value);
}

// Evaluates the default that was compiled into the statement. What kind of field it goes to
// decides whether the chain is run as an expression or read as a text.
static std::string compiled_default(const accept_desc& input, int width) {
    const op_link chain = input.get(accept_rec::default_value);
    std::string text;
    if (is_numeric(descriptor(input.field()))) {
        proc(chain);
        // The result is expected at the bottom of the stack. No chain, an empty stack or a result
        // that isn't a number all give 0.
        const double value = chain != 0 && sp >= 0 && is_numeric(st_desc[0]) ? stack[0].number : 0;
        // Takes the result off again. A value left here would pass the test of sp above for a
        // later default whose chain leaves nothing.
        sp = -1;
        text = number_text(input, value);
    } else {
        text = fmt_alpha(chain ? chain_text(chain).substr(0, width) : std::string_view(), width);
    }
    // A fill operand below a blank counts as none. Trailing blanks are taken off before put_fill
    // gets the text.
    if (input.get(accept_rec::fill) >= ' ') put_fill(input, strip_trail(text));
    return text;
}

// None: the field has no default, and is shown blank.
static std::optional<std::string> default_text(const accept_desc& input, int width, bool with_trigger) {
    // The sources are tried in order: the customisation's default, the field's present value, the
    // compiled default. With a trigger a field that has none of them goes on with an empty text,
    // which the trigger may still replace.
    std::string text;
    // Dropped before the trigger runs, so that a default left by an earlier call can't pass for
    // one of this call.
    if (with_trigger) input.custom->triggered_default.reset();
    if (input.custom->default_text)
        text = put_co_default(*input.custom, longest_input + 1, input.field()).substr(0, width);
    else if (input.has(accept_rec::from_display))
        return put_field(input);
    else if (input.has(accept_rec::optional))
        text = compiled_default(input, width);
    else if (!with_trigger)
        return std::nullopt;
    // Called last, with the address of the text, so that the trigger finds the default already
    // worked out and can change it.
    if (with_trigger) call_accept_trigger(scr->customisation, input, trigger_before_accept, &text);
    return text;
}

// Any value but blank and the two kinds of default means the stored one, which needs no width,
// since put_field takes the length from the data field.
static std::optional<std::string> text_to_show(const accept_desc& input, field_value value, int width) {
    switch (value) {
        case value_blank: return std::nullopt;
        case value_default:
        case value_triggered_default: return default_text(input, width, value == value_triggered_default);
        default: return put_field(input);
    }
}

// --- one field ---

namespace {

// Worked out once by show_field_ex and then handed to draw or draw_in_grid. Without a text the
// field is emptied if its WHEN holds, and taken off the screen if not.
struct shown_field {
    std::optional<std::string> text;  // none: blank, and no field is made for it
    window_place place;
    double width;
    std::uint32_t flags;
    bool applies;  // its WHEN holds
};

}  // namespace

// A text that is longer than its field on the screen is kept whole, for whoever edits it there.
static int text_length(const accept_desc& input) {
    const field_desc stored = descriptor(input.field());
    // Only two texts of different length count. A data field of 60 shown with 20 gives 60, as far
    // as longest_input allows; a number, or equal lengths, give the input's width.
    const bool whole_text = !is_numeric(input.desc) && !is_numeric(stored) && input.desc != stored;
    return std::min<int>(whole_text ? stored : input.width, longest_input);
}

static std::uint32_t flags_of(const accept_desc& input, int other_attributes) {
    constexpr int of_the_font = display_item_rec::italic | display_item_rec::fixed_width;
    int attributes = static_cast<int>(input.attributes);
    // Attributes from the caller replace the field's own, except italic and fixed width, which
    // belong to the font and stay.
    if (other_attributes != 0) attributes = other_attributes | (attributes & of_the_font);
    if (input.has(accept_rec::in_detail)) attributes |= display_item_rec::in_section;
    return field_flags(attributes, true, input.row) | accept_attr(input);
}

// Foreground and background fall back on those of the line separately, so a field may set one and
// inherit the other. Here 0 means that no colour was given.
static colours colours_of(const accept_desc& input, std::uint32_t flags) {
    const colours line = first_colours(flags);
    return {input.foreground ? input.foreground : line.foreground,
            input.background ? input.background : line.background};
}

static void draw_in_grid(const accept_desc& input, const shown_field& shown) {
    const std::string text = shown.text.value_or("");
    if (exporting())
        return export_column(static_cast<int>(shown.place.column), text, column_type::none, false);
    colours look = colours_of(input, shown.flags);
    // An operand that is there but comes to 0 asks for the default colour. Without this and the
    // next line it would look like a missing one and get the line's colour from colours_of.
    if (input.get(accept_rec::foreground) != 0 && input.foreground == 0) look.foreground = di_default_colour;
    if (input.get(accept_rec::background) != 0 && input.background == 0) look.background = di_default_colour;
    show_grid_cell(shown.place.column, text, look, input.field());
}

// Read-only fields are made without a key, so only their place can find them. An input field is
// looked up by key and must be less than one row away: for row 5 one at 5.5 counts, one at 6
// doesn't.
static di_field* existing_field(const accept_desc& input, window_place place) {
    if (input.has(accept_rec::read_only)) return data_field_at(place, di_text_field);
    di_field* const field = find_field_fp(scr->window, di_input_field, static_cast<di_key>(input.key),
                                          place.row, place.column, 0, 0, 0);
    return field && std::fabs(field->row_fp - place.row) < 1 ? field
                                                             : nullptr;  // else another line of a loop
}

static di_field* new_field(const accept_desc& input, const shown_field& shown, colours look) {
    const bool only_shown = input.has(accept_rec::read_only);
    // The frame is for fields that only show data; input fields and permanent ones go without it.
    const std::uint32_t frame = only_shown && !(shown.flags & di_fld_permanent) ? data_frame() : 0;
    return define_field_fp(only_shown ? di_text_field : di_input_field, scr->window,
                           only_shown ? 0 : static_cast<di_key>(input.key), shown.flags | frame, 1,
                           shown.width, shown.place.row, shown.place.column, input.size_percent,
                           look.foreground, look.background);
}

// Brings one field of the window to the state worked out in shown. The order matters: flags come
// before the colours that depend on them, and the field must exist before it is coloured, filled
// or noted.
static void draw(const accept_desc& input, shown_field& shown, bool resend, bool is_stored) {
    if (!shown.applies && is_form(scr->routine)) shown.flags |= di_fld_disabled;
    const colours look = colours_of(input, shown.flags);
    const bool is_closed = !shown.text && !shown.applies;
    // Noted before the field is looked up, so that this also happens for a field that isn't in the
    // window.
    if (is_closed) note_closed(input);
    // Only a text makes a field. A blank one is emptied where it exists and otherwise leaves the
    // window alone.
    di_field* const field = shown.text ? new_field(input, shown, look) : existing_field(input, shown.place);
    if (!field) return;
    if (is_closed) return destroy_field(field);
    set_colours(field, look);
    // Of the flags only the disabled one is brought up to date, since the field may have been
    // there before in the other state.
    set_field_flags(field, di_fld_disabled, shown.flags);
    const std::string text = shown.text.value_or("").substr(0, longest_input);
    if (is_on_client(field) && (resend || re_enter != 0))
        update_field(field, di_upd_resend, 0, -1, -1, text);
    else
        activate_field(field, text);
    // Defaults and blanks aren't noted, because the field on the screen then doesn't stand for
    // what is stored.
    if (shown.text && is_stored) note_shown(field, input, shown.applies);
    if (input.help && field->type == di_input_field) di_field_help(field, *input.help);
}

// As if it had been drawn for this record, too.
static void keep_drawn(const accept_desc& input) {
    di_field* const field = existing_field(input, in_window(input.row, input.column));
    // show gives the drawing of a detail its own number. Without this mark the field would still
    // carry an older one when remove_other_records is called. 0 means that no such drawing is
    // going on.
    if (field && di_drawing_for != 0) field->drawn_for = di_drawing_for;
}

// Changes only the text of a field that is already there; title, colours and flags stay as they
// are.
void show_typed(const accept_desc& input, const std::string& text) {
    di_field* const field = existing_field(input, in_window(input.row, input.column));
    if (field) activate_field(field, text);
}

double width_in_window(const accept_desc& input) {
    const double width = std::min<int>(input.width, longest_input);
    const double space = scr->window->width - in_window(input.row, input.column).column;
    // A field of 30 at column 60 of a window 80 wide gets 20. Half a column of space still gives
    // 1. At or beyond the right edge the full width is returned.
    return space > 0 && width > space ? std::max(space, 1.0) : width;
}

// Works out all that is to be shown, then chooses between grid cell, export and field. Check boxes
// and radio buttons leave at once for their own functions.
void show_field_ex(const accept_desc& input, bool refresh, int attributes, field_value value, bool resend) {
    if (input.check_box != 0) return show_check_box(input, refresh, value);
    if (input.radio_group != 0) return show_radio_button(input, refresh, value);
    // number_text sets it only for a value that has a day, so the day of the field shown before
    // would otherwise remain.
    def_date = 0;
    const bool applies = when(input.get(accept_rec::when));
    // With no_clear a failed WHEN leaves on the screen what is there, before any default is
    // evaluated or trigger called.
    if (!applies && input.has(accept_rec::no_clear)) return keep_drawn(input);
    shown_field shown{
        .text = text_to_show(input, input.has(accept_rec::blank) ? value_blank : value, text_length(input)),
        .place = in_window(input.row, input.column),
        .width = width_in_window(input),
        .flags = flags_of(input, attributes),
        .applies = applies};
    // Stands behind text_to_show on purpose of order: a suppressed field isn't drawn, but its
    // default is evaluated and its trigger called.
    if (input.has(accept_rec::suppress)) return;
    if (!applies && !input.has(accept_rec::show_value)) shown.text.reset();
    if (shown.text) renew_title(input);
    // Only a detail field on a review row of a grid is a cell. Others are ordinary fields, which
    // an export leaves out, as it does nothing for places above or left of the window.
    if (input.has(accept_rec::in_detail) && in_grid(input.row))
        draw_in_grid(input, shown);
    else if (!exporting() && shown.place.row >= 0 && shown.place.column >= 0)
        draw(input, shown, resend, value == value_stored);
    if (refresh && !exporting()) refresh_window();
}

// --- a list of statements ---

static bool draws_data(op_link operation) {
    // Lets show_statements see whether more data follows directly; the end of the list, 0, counts
    // as no.
    if (operation == 0) return false;
    const int code = table_get(operation, op_record::code);
    return is_input_operation(code) || code == op_display;
}

// The operation that ended the walk, op_none at its end.
static op_code show_statements(op_link routine, op_link first, bool refresh_each) {
    bool has_options = false;
    walk_stop stop = proc(first);
    while (stop.at_operation()) {
        const op_link operation = stop.operation();
        op_link next = table_get(operation, op_record::next);
        if (is_input_operation(stop.code())) {
            // The walk goes on where behind_input says instead of at the operation's own next
            // link.
            next = behind_input(operation);
            // Of fields in a row only the last refreshes the window: five ACCEPTs that follow each
            // other cause one refresh, after the fifth.
            show_field(get_acc(operation, true), refresh_each && !draws_data(next));
        } else if (stop.code() == op_option && is_kind(routine, screen_rec::screen)) {
            // Only remembered here, since show_options draws all options of the routine in one go.
            has_options = true;
        } else {
            break;
        }
        stop = proc(next);
    }
    if (has_options) show_options(routine);
    return stop.code();
}

// Runs a routine's statement list for display alone. Modes, the current mode and a pending escape
// are replaced for the length of the call, so that the statements don't act on them.
step_end show(op_link routine, op_link statements) {
    constexpr int moving_modes = mode_rec::find | mode_rec::next_record | mode_rec::previous_record |
                                 mode_rec::next_scr | mode_rec::prev_scr;
    const scoped_value list(scr->modes, {});
    // Only a mode that moves between records or screens stays visible to the statements; under any
    // other they see none.
    const scoped_value mode(scr->mode, scr->mode_flags() & moving_modes ? scr->mode : nullptr);
    // Behind a cancelled step its sub-screens are only shown, too, and nobody leaves them.
    const scoped_value<std::int16_t> leaving(escape, 0);
    // Lines count from 0 here, so with 10 lines the last valid one is 9, and 10 goes back to 0.
    if (scr->review_line < 0 || scr->review_line >= review_occurs(routine)) scr->review_line = 0;
    const bool grid_row = is_data_grid(routine) && (scr->flags & frame_review_line);
    if (grid_row && (scr->flags & frame_filter_highlight) && !exporting())
        disp_rev_hilite_row(scr->window, nullptr, scr->review_line + 1,
                            (scr->flags & frame_row_highlighted) != 0);

    // The same function shows other lists of a routine, too; only the detail gets a drawing
    // number, a clean-up and review arrows.
    const bool is_detail = statements == table_get(routine, screen_rec::s_detail);
    const bool draws_record = is_detail && is_kind(routine, screen_rec::screen) && !exporting();
    const std::uint32_t around = di_drawing_for;
    // Fields made from here on carry the new number. Any other list stays part of the drawing
    // around it.
    const scoped_value drawing(di_drawing_for, draws_record ? new_drawing() : around);
    // The fields of a grid row don't refresh one by one; the flush at the end sends the row at
    // once.
    const op_code code = show_statements(routine, statements, !grid_row);
    show_added_fields(scr->customisation, added_data);
    // Must come while di_drawing_for still has the new number, and after the added fields, which
    // belong to this drawing as well.
    if (draws_record) remove_other_records(around);
    if (is_detail && has_review(routine) && !(scr->flags & (frame_filling | frame_exporting)))
        arrowon(routine);
    if (grid_row && !exporting()) disp_flush();
    // These three are passed on for the caller to act on; whatever else ended the walk counts as
    // done.
    return code == op_break || code == op_continue || code == op_exit ? end_by(code) : step_end::done;
}
