// OPTION: an entry of a menu, or a button of a screen with the statements that it runs.
#include <optional>
#include <utility>

#include "compiler/clauses.h"
#include "compiler/expressions/expressions.h"
#include "compiler/screens/display_clauses.h"
#include "compiler/screens/inputs.h"
#include "compiler/screens/screens.h"
#include "compiler/statements/statements.h"

namespace {

// Options used as buttons raise the required version to 5. HOT-KEY, HIDDEN and
// ABSOLUTE-COORDINATES raise it to 7.
constexpr int version_with_buttons = 5, version_with_hot_keys = 7;
constexpr int highest_icon = 99, highest_text_position = 19, highest_hot_key = 24;

// An OPTION while its clauses are read. Most clauses write straight into the record, where an
// operand that isn't 0 or a bit that is set shows that the clause was given; the members here hold
// what the record can't tell or can't take yet.
struct option_in_progress {
    code_link record;
    // Their place in the record depends on whether a bitmap follows.
    std::uint8_t foreground[3]{}, background[3]{};
    // SECURITY LEVEL 0 is valid and leaves its operand at 0, so a repeated clause is recognised by
    // this flag and not by the value.
    bool has_colours = false, has_security = false;

    std::uint8_t* once(be24_at place) const { return ::once(record, place); }
    void add_flag(int flag) const {
        put_code(record, option_rec::flags, get_code(record, option_rec::flags) | flag);
    }
    // For clauses that may be given once: the bit is tested before it is set, so the second use is
    // the one reported.
    void new_flag(int flag) const {
        conflict_if(get_code(record, option_rec::flags) & flag);
        add_flag(flag);
    }
    // A bit in more_flags goes together with has_more_flags in the main flags. HIDDEN, for
    // example, gives 0x08 in more_flags and 0x80 in flags.
    void new_more_flag(int flag) const {
        conflict_if(get_code(record, option_rec::more_flags) & flag);
        add_bits(record, option_rec::more_flags, flag);
        add_flag(option_rec::has_more_flags);
    }

    void text(be24_at place, text_kind kind) const {
        text_clause(once(place), kind, ce_alpha_expression_required);
    }
    void bitmap(be24_at place) const {
        text(place, text_untranslated);
        option_bitmaps = true;
    }
    // The value when it is a literal.
    std::optional<double> number(be24_at place, int limit) const {
        // The operand itself is written by put_nexpr_ex, so callers that need no check may ignore
        // the result. It is empty after an error and for an expression, whose value is only known
        // at run time.
        take_is();
        bool literal = false;
        double value = 0;
        if (put_nexpr_ex(code_at(record, place), limit, literal, value) != 0 || !literal) return {};
        return value;
    }
};

}  // namespace

// Faults found here are reported but don't stop the statement, whose clauses are still read and
// checked. On a screen, an OPTION is refused in a review and draws a warning without FORM-ENTRY;
// elsewhere it must stand in the detail of a menu.
static void check_place_of_option(bool on_screen) {
    if (compiling.in_if > 0) outerr(ce_statement_not_conditional);
    if (on_screen) {
        if (get_code(compiling.scr, screen_rec::s_review) & screen_rec::has_review)
            outerr(ce_invalid_in_review);
        else if (!(get_code(compiling.scr, screen_rec::s_options) & screen_rec::form_entry))
            warning(ce_form_entry_required);
        add_bits(compiling.scr, screen_rec::s_options, screen_rec::option_buttons);
        max_opt_ver(version_with_buttons);
    } else if (!in_routine_kind(screen_rec::menu) || compiling.in_detail != detail_section) {
        outerr(ce_only_in_menu_or_screen_detail);
    }
    if (get_code(compiling.scr, screen_rec::s_confirm) != 0) outerr(ce_after_confirm);
}

// The second corner needs its own @ sign: TO @ 4,20 is read, TO 2,2 is a syntax error. get_coords
// fills to_row and the column that follows it.
static void to_clause(const option_in_progress& option) {
    option.new_flag(option_rec::has_end);
    if (getword() == kw_at_sign)
        get_coords(code_at(option.record, option_rec::to_row), true);
    else
        missing_fault(ce_syntax);
}

static bool security_clause(option_in_progress& option) {
    conflict_if(std::exchange(option.has_security, true));
    skip_word(kw_level);
    take_is();
    // The level must be a literal from 0 to 65535; a field name is refused. False tells
    // option_statement that the rest of the statement is already skipped.
    if (getword() != w_number || word_num < 0 || word_num > UINT16_MAX) {
        statement_fault(ce_numeric_value_invalid);
        return false;
    }
    put_code(option.record, option_rec::security, static_cast<std::uint32_t>(word_num));
    return true;
}

// Without a text of its own the option's text is logged.
static void log_clause(const option_in_progress& option) {
    option.once(option_rec::log);
    // The option's text is there to fall back on because option_statement stores it before it
    // reads any clause.
    code_link text = get_code(option.record, option_rec::text);
    if (getword() == w_string)
        text = putstr(word);
    else
        put_back();
    // A word that isn't a string belongs to the next clause and has been put back, so LOG may
    // stand alone.
    put_code(option.record, option_rec::log, text);
}

static void scale_clause(const option_in_progress& option) {
    option.once(option_rec::scale);
    option.add_flag(option_rec::has_layout);
    // A literal up to 65535 is kept twice, as the operand and as literal_scale with its own flag.
    // SCALE 150 stores 150 in both; an expression is stored only as the operand.
    const auto literal = option.number(option_rec::scale, any_literal);
    if (!literal || *literal > UINT16_MAX) return;
    put_code(option.record, option_rec::literal_scale, static_cast<std::uint32_t>(*literal));
    option.add_flag(option_rec::has_literal_scale);
}

static void hot_key_clause(const option_in_progress& option) {
    option.new_more_flag(option_rec::has_hot_key);
    max_opt_ver(version_with_hot_keys);
    const auto literal = option.number(option_rec::hot_key, any_literal);
    // An unsupported literal such as 30 only draws a warning, and the value stays in the record.
    // An expression can't be checked here.
    if (literal && (*literal < 1 || *literal > highest_hot_key)) warn_msg("Unsupported hot key value", word);
}

// One clause, whose keyword is the current word; false when the rest of the statement was skipped.
static bool option_clause(option_in_progress& option) {
    switch (wordid) {
        case kw_at_sign: get_coords(option.once(option_rec::row), true); break;
        case kw_to: to_clause(option); break;
        case kw_help: option.text(option_rec::help, text_help); break;
        case kw_when: when_clause(code_at(option.record, option_rec::when)); break;
        case kw_security: return security_clause(option);
        case kw_log: log_clause(option); break;
        case kw_icon:
            option.new_flag(option_rec::has_icon);
            option.number(option_rec::icon, highest_icon);
            break;
        case kw_bitmap:
            option.bitmap(option_rec::bitmap);
            // Only BITMAP itself sets has_bitmap, which place_colours consults; the bitmaps for
            // the other states don't.
            option.add_flag(option_rec::has_bitmap);
            break;
        case kw_bitmap_focus: option.bitmap(option_rec::bitmap_focus); break;
        case kw_bitmap_pushed: option.bitmap(option_rec::bitmap_pushed); break;
        case kw_bitmap_grayed: option.bitmap(option_rec::bitmap_grayed); break;
        case kw_bitmap_hover:
            option.bitmap(option_rec::bitmap_hover);
            // The bit is added without a conflict test, since the operand filled just before
            // already shows a repeated clause.
            add_bits(option.record, option_rec::more_flags, option_rec::has_hover);
            option.add_flag(option_rec::has_more_flags);
            break;
        case kw_color:
            // The colours are held back because a BITMAP clause may still follow and change where
            // they belong.
            conflict_if(std::exchange(option.has_colours, true));
            docolor(option.foreground, option.background);
            break;
        case kw_default_button:
            option.new_flag(option_rec::has_default);
            option.number(option_rec::default_button, any_literal);
            break;
        case kw_scale: scale_clause(option); break;
        case kw_text_position:
            option.once(option_rec::text_position);
            option.add_flag(option_rec::has_layout);
            skip_word(kw_at);
            option.number(option_rec::text_position, highest_text_position);
            break;
        case kw_absolute_coordinates:
        case kw_hidden:
            option.new_more_flag(wordid == kw_hidden ? option_rec::hidden : option_rec::absolute);
            max_opt_ver(version_with_hot_keys);
            break;
        case kw_no_aspect_ratio: option.new_more_flag(option_rec::no_aspect_ratio); break;
        case kw_bold: option.new_more_flag(option_rec::bold); break;
        case kw_italic: option.new_more_flag(option_rec::italic); break;
        case kw_underline: option.new_more_flag(option_rec::underline); break;
        case kw_hot_key: hot_key_clause(option); break;
        // The fault skips the rest of the statement, so there is no further clause to read.
        default: statement_fault(ce_clause_invalid); return false;
    }
    return true;
}

static void check_coordinates(code_link record) {
    if (get_code(record, option_rec::row) != 0 && get_code(record, option_rec::column) != 0) return;
    // A hidden option needs no place, yet its record gets row 1 and column 1 so that neither
    // operand stays empty. If just one of the two was given, it is replaced as well.
    if (get_code(record, option_rec::more_flags) & option_rec::hidden) {
        put_code(record, option_rec::row, 1);
        put_code(record, option_rec::column, 1);
    } else {
        const reports_behind line;
        outerr(ce_coordinates_mandatory);
    }
}

static void place_colours(const option_in_progress& option) {
    if (!option.has_colours) return;
    // With a bitmap only the foreground is kept, in an operand of its own and without has_colours.
    // Otherwise both colours go to the text operands and the flag is set.
    if (get_code(option.record, option_rec::flags) & option_rec::has_bitmap)
        return put_code(option.record, option_rec::foreground, get_be24(option.foreground));
    put_code(option.record, option_rec::text_foreground, get_be24(option.foreground));
    put_code(option.record, option_rec::text_background, get_be24(option.background));
    option.add_flag(option_rec::has_colours);
}

static void button_statements(code_link record) {
    const conditional_code inside;
    // The button's statements end at END-OPTION or at a plain END; without either, close_block
    // reports END-OPTION as missing.
    put_code(record, option_rec::statements, block_chain({kw_end_option, kw_end}));
    close_block({kw_end_option, kw_end}, "END-OPTION missing");
    gendeb(kw_end_option);
}

void option_statement() {
    const bool on_screen = in_routine_kind(screen_rec::screen) && compiling.in_detail == detail_section;
    check_place_of_option(on_screen);
    // Inputs compiled inside the option must not stay in the chain for the statements after it, so
    // the head is saved here and restored at the end. A menu's option starts with an empty chain,
    // a button with the inputs of its screen.
    const code_link inputs_before = compiling.procaccept;
    if (!on_screen) {
        ++num_options;
        compiling.procaccept = 0;
    }
    // The tests for repeated clauses and missing coordinates rely on operands that nobody has
    // filled reading as 0.
    option_in_progress option{getbss(option_rec::size)};
    gendeb(kw_option);
    const code_link operation = genop(op_option);
    put_code(operation, op_stored_operands::record, option.record);
    put_code(operation, op_stored_operands::length, option_rec::size);
    code_link text = 0;
    // The text comes first and is mandatory; it must be stored before the clauses, as LOG may copy
    // it.
    text_chain(text, text_option, ce_alpha_expression_required);
    put_code(option.record, option_rec::text, text);

    bool whole = true;
    while (whole && !(getword() & endstat)) whole = option_clause(option);
    // After a fault the coordinates may lie in the part that was skipped, and checking them would
    // report a second error for the same mistake.
    if (whole) check_coordinates(option.record);
    // All clauses have been read by now, so COLOUR and BITMAP may come in either order.
    place_colours(option);
    if (on_screen) button_statements(option.record);
    compiling.procaccept = inputs_before;
}
