// Statements that draw or clear areas of the screen: BOX, BOX-CHARACTER, DISPLAY BITMAP and CLEAR.
#include <array>

#include "compiler/clauses.h"
#include "compiler/expressions/expressions.h"
#include "compiler/screens/display_clauses.h"
#include "compiler/screens/inputs.h"
#include "compiler/screens/print_items.h"
#include "compiler/statements/statements.h"

// The highest row that CLEAR accepts, for the first row as well as the one behind TO: 255 passes
// and 256 is refused.
constexpr int last_row = 255;

// "TO @ row, column" behind a first corner. False after an error that skipped the statement.
static bool read_second_corner(std::uint8_t* corner) {
    // The words are taken in turn, so TO is already gone when the @ behind it proves to be
    // missing. In "BOX @ 1,1" the TO itself is missing, which gives the syntax error.
    if (skip_word(kw_to) && skip_word(kw_at_sign)) {
        get_coords(corner, true);
        return true;
    }
    unexpected_word(ce_syntax);
    return false;
}

static void read_corners(std::uint8_t* first, std::uint8_t* second) {
    get_coords(once(first), true);
    // The result can be dropped: the error has been reported, and the statement skipped, by the
    // time it returns false.
    read_second_corner(second);
}

// The box operation takes its absolute bit from op_area_operands too, so the flags of box_rec must
// leave that bit free. The caller passes the place because the two kinds of operation have their
// own flags operand.
static void add_absolute(code_link operation, be16_at place) {
    max_opt_ver(7);
    add_bits(operation, place, op_area_operands::absolute);
}

// --- DISPLAY BITMAP ---

static void bitmap_corners(code_link operation) {
    once(operation, op_area_operands::first);
    const code_link first = getbss(coord_rec::size);
    // The link is stored before the coordinates are read. The test for a missing place in
    // do_display_bitmap thus looks at whether @ was given, not at whether its numbers were right.
    put_code(operation, op_area_operands::first, first);
    get_coords(code_at(first), true);
    // The second corner is optional here, unlike in BOX and CLEAR, and a record for it is taken
    // just when TO follows.
    if (!next_is(kw_to)) return;
    const code_link second = getbss(coord_rec::size);
    put_code(operation, op_area_operands::second, second);
    read_second_corner(code_at(second));
}

void do_display_bitmap() {
    gendeb(kw_bitmap);
    const code_link operation = genop(op_display_bitmap);
    code_link name = 0;
    // With text_untranslated a name that is a single literal stays as written, since text_chain
    // converts literals for the other kinds alone.
    text_chain(name, text_untranslated, ce_alpha_expression_required);
    put_code(operation, op_area_operands::bitmap, name);
    for (getword(); !ends_statement(); getword()) {
        // Read again for each clause, so that BACKGROUND and FOREGROUND see what an earlier clause
        // has set. The same one given twice passes, as its bit is merely set again.
        const int flags = get_code(operation, op_area_operands::flags);
        switch (wordid) {
            case kw_at_sign: bitmap_corners(operation); break;
            case kw_background:
                conflict_if(flags & op_area_operands::in_front);
                add_bits(operation, op_area_operands::flags, op_area_operands::behind);
                break;
            case kw_foreground:
                conflict_if(flags & op_area_operands::behind);
                add_bits(operation, op_area_operands::flags, op_area_operands::in_front);
                break;
            case kw_absolute_coordinates: add_absolute(operation, op_area_operands::flags); break;
            case kw_no_aspect_ratio:
                max_opt_ver(7);
                add_bits(operation, op_area_operands::flags, op_area_operands::no_aspect_ratio);
                break;
            default: statement_fault(ce_syntax);
        }
    }
    if (get_code(operation, op_area_operands::first) == 0) outerr(ce_syntax);
}

// --- BOX ---

static void box_title(code_link box) {
    once(box, box_rec::title);
    take_is();
    code_link title = 0;
    // A value other than 0 means that the expression failed. The rest of the statement is skipped
    // and the box keeps no title.
    if (value_chain(title) != 0) {
        nextstat();
        return;
    }
    const code_link literal = single_literal(title);
    if (!shape.alpha())
        outerr(ce_alpha_literal_expected);
    else if (literal != 0)
        ti_conv_op(literal, text_display);
    put_code(box, box_rec::title, title);
}

static void box_clause(code_link operation, code_link box) {
    switch (wordid) {
        case kw_at_sign: return read_corners(code_at(box, box_rec::top), code_at(box, box_rec::bottom));
        case kw_double:
        // DOUBLE and SUNKEN share one bit, so the stored box does not tell which of them was
        // written.
        case kw_sunken: return add_bits(operation, op_box_operands::flags, box_rec::is_double);
        case kw_no_cross: return add_bits(operation, op_box_operands::flags, box_rec::no_cross);
        case kw_absolute_coordinates: return add_absolute(operation, op_box_operands::flags);
        case kw_color:
            // A box may have the same colour in front and behind, which docolor otherwise reports:
            // "COLOUR red ON red" is accepted here.
            docolor(code_at(box, box_rec::foreground), code_at(box, box_rec::background),
                    {.may_be_same = true});
            // Set from what docolor left in the operand, so a colour without ON leaves the flag
            // clear.
            if (get_code(box, box_rec::background) != 0)
                add_bits(operation, op_box_operands::flags, box_rec::has_background);
            return;
        case kw_title: return box_title(box);
        default: statement_fault(ce_syntax);
    }
}

void box_around_window(code_link box) {
    auto copy = [box](be24_at side, be24_at window) { put_code(box, side, get_code(compiling.scr, window)); };
    copy(box_rec::top, screen_rec::s_window);
    copy(box_rec::left, screen_rec::s_window_left);
    copy(box_rec::bottom, screen_rec::s_window_bottom);
    copy(box_rec::right, screen_rec::s_window_right);
}

void dobox() {
    gendeb(kw_box);
    const code_link operation = genop(op_box);
    const code_link box = getbss(box_rec::size);
    put_code(operation, op_box_operands::box, box);
    for (getword(); !ends_statement(); getword()) box_clause(operation, box);
    // A top of 0 means that no corner was read, so the box takes the sides of the window. This has
    // to wait until the clauses are done, and it needs a current screen record to copy from.
    if (get_code(box, box_rec::top) == 0 && compiling.scr != 0) box_around_window(box);
}

void do_box_char() {
    constexpr int highest_code = 255;
    gendeb(kw_box_char);
    const code_link operation = genop(op_box_character);
    // The code may be at most 255; "BOX-CHARACTER 300 @ 1,1" is refused. A result other than 0
    // means that it failed, and the rest is skipped.
    if (put_nexpr(code_at(operation, op_box_character_operands::character), highest_code) != 0) {
        nextstat();
        return;
    }
    if (!skip_word(kw_at_sign)) {
        unexpected_word(ce_coordinates_expected);
        return;
    }
    // get_coords writes a whole coord_rec, while the operation has separate operands for row and
    // column. The pair is read into this buffer and then copied over one by one.
    std::array<std::uint8_t, coord_rec::size> place{};
    get_coords(place.data(), true);
    put_code(operation, op_box_character_operands::row, get(place.data(), coord_rec::row));
    put_code(operation, op_box_character_operands::column, get(place.data(), coord_rec::column));
}

// --- CLEAR ---

// A row's number, which is the current word.
static bool read_row(int lowest, std::uint32_t& row) {
    // The row must be a whole number from `lowest` to last_row. After an error `row` keeps its old
    // value, and clear_rows relies on that.
    if (decimals(word_desc) != 0 || word_num < lowest || word_num > last_row) {
        outerr(ce_numeric_value_invalid);
        return false;
    }
    row = static_cast<std::uint32_t>(word_num);
    return true;
}

static void clear_rows(code_link first, code_link last) {
    once(first, coord_rec::row);
    // Stands in when the first row is refused, so that the row behind TO is still checked against
    // a valid lower limit.
    std::uint32_t row = 1;
    if (read_row(1, row)) put_code(first, coord_rec::row, row);
    if (skip_word(kw_to)) {
        if (getword() != w_number) {
            statement_fault(ce_numeric_value_invalid);
            return;
        }
        // The first row is the lowest that the last may be. In "CLEAR 5 TO 3" the 3 is refused and
        // `row` stays 5, so the area ends where it starts.
        read_row(static_cast<int>(row), row);
    }
    // Without TO this is the first row again: "CLEAR 5" clears from 5 to 5.
    put_code(last, coord_rec::row, row);
}

static void clear_clause(code_link operation, code_link first, code_link last) {
    const int flags = get_code(operation, op_area_operands::flags);
    switch (wordid) {
        case kw_data:
        case kw_prompt: {
            const int bit = wordid == kw_data ? op_area_operands::data : op_area_operands::prompts;
            // Tests both bits, so a repeated DATA is reported just like DATA together with PROMPT.
            conflict_if(flags & (op_area_operands::data | op_area_operands::prompts));
            return add_bits(operation, op_area_operands::flags, bit);
        }
        case kw_absolute_coordinates: return add_absolute(operation, op_area_operands::flags);
        case kw_at_sign: return read_corners(code_at(first), code_at(last));
        case kw_line:  // also ROW
            // LINE or ROW without a number is accepted and adds nothing; the word behind it is
            // read as the next clause.
            if (getword() != w_number) return put_back();
            return clear_rows(first, last);
        case w_number: return clear_rows(first, last);
        default: statement_fault(ce_syntax);
    }
}

void doclear() {
    gendeb(kw_clear);
    const code_link operation = genop(op_clear);
    getword();
    if (wordid == kw_data) {
        getword();
        const bool alone = ends_statement();
        // Undoes the look ahead in both cases. The word that ends a bare CLEAR DATA stays for the
        // caller, and any other word is read again below as the first clause.
        put_back();
        if (alone) return;  // the data of the screen's fields
        add_bits(operation, op_area_operands::flags, op_area_operands::data);
        getword();
    }
    const code_link first = getbss(coord_rec::size), last = getbss(coord_rec::size);
    put_code(operation, op_area_operands::first, first);
    put_code(operation, op_area_operands::second, last);
    // The first clause word is already current, so the loop tests it before it reads another.
    for (; !ends_statement(); getword()) clear_clause(operation, first, last);
}
