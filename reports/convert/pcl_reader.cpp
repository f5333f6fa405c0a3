/*
 * Splits a PCL byte stream into text and escape sequences and turns both into calls on the pages.
 * Each byte goes through take(), where `state` picks the handler: text is printed, an escape
 * gathers a family and a group, and numbers with their letters run through end_parameter() to one
 * of the commands. What is half read stays in the members between calls, so input may be cut into
 * blocks anywhere. finish() belongs after the last byte, or an incomplete letter at the end is
 * lost.
 */
#include "reports/convert/pcl_reader.h"

#include <algorithm>
#include <cctype>

#include "lib/site/settings.h"

constexpr unsigned char escape = 27;

static bool ends_sequence(unsigned char byte) {
    return (byte >= '@' && byte <= 'Z') || byte == '=';
}

// Later bytes of a multi-byte letter are all 0x80 or above, so a lower one first flushes what
// `letters` still holds, which keeps the output in order.
void pcl_reader::take(unsigned char byte) {
    if (state == in_text && byte < 0x80) finish();
    switch (state) {
        case in_text: return take_text(byte);
        case in_escape: return take_escape(byte);
        case in_number: return take_number(byte);
    }
}

void pcl_reader::take_text(unsigned char byte) {
    switch (byte) {
        case '\n': return pages.line_feed();
        case '\r': return pages.carriage_return();
        case '\f': return pages.form_feed();
        case escape:
            state = in_escape;
            family = group = 0;
            // A sequence given up in take_number() leaves its number behind, so it must be cleared
            // here.
            number = {};
            return;
        default:
            // Without multi-byte data a byte from 0x80 up is printed as the code of the same
            // number. Control characters without a case above are dropped.
            if (byte >= 0x80 && _multi_byte_data == 'M')
                for (const char32_t code : letters.take(static_cast<char>(byte))) pages.print(code);
            else if (byte >= ' ')
                pages.print(byte);
    }
}

void pcl_reader::finish() {
    for (const char32_t code : letters.finish()) pages.print(code);
}

// Also between parameters, where a sign is passed over: only a sequence's first parameter can have one.
void pcl_reader::take_escape(unsigned char byte) {
    if (ends_sequence(byte) || (group && std::islower(byte))) {
        end_parameter(byte);
    } else if (std::isdigit(byte)) {
        // Straight after the escape a digit is the whole sequence, and only 9 does anything. After
        // a family it begins a number while the group stays 0, so that no command will match.
        state = family ? in_number : in_text;
        if (family) take_number(byte);
        if (!family && byte == '9') pages.left_margin = 0;
    } else if (!family) {
        family = byte;
    } else if (!group) {
        group = byte;
        state = in_number;
    }
}

void pcl_reader::take_number(unsigned char byte) {
    constexpr double most_digits = 1e15;
    if (std::isdigit(byte)) {
        number.has_digits = true;
        // Dropping further digits keeps both numbers finite however long the input is. 12.5
        // becomes digits 125 and divisor 10.
        if (number.digits >= most_digits || number.divisor >= most_digits) return;
        number.digits = number.digits * 10 + (byte - '0');
        if (number.has_point) number.divisor *= 10;
    } else if (byte == '.' && !number.has_point) {
        number.has_point = true;
    } else if ((byte == '+' || byte == '-') && !number.sign && !number.has_digits && !number.has_point) {
        number.sign = byte == '-' ? -1 : 1;
    } else if (ends_sequence(byte) || std::islower(byte)) {
        end_parameter(byte);
    } else {
        // Any other byte gives up the sequence and is swallowed with it.
        state = in_text;
    }
}

// A small letter runs its command and keeps family and group for the next parameter; a capital, @
// or = returns to text. In "&l1o8D" the o turns the page to landscape, then D sets 72 / 8 = 9
// points a line.
void pcl_reader::end_parameter(unsigned char given_letter) {
    const int letter = std::toupper(given_letter);
    const double value = number.value();
    if (family == '(' && group == 's') font_command(letter, value);
    if (family == '&' && group == 'l') page_command(letter, value);
    if (family == '&' && group == 'a') move_command(letter, value, number.sign != 0);
    if (family == '&' && group == 'd' && (letter == 'D' || letter == '@')) pages.set_underline(letter == 'D');
    if (family == '&' && group == 'k' && letter == 'S') pitch_command(value);
    state = ends_sequence(given_letter) ? in_text : in_escape;
    number = {};
}

// The printer has a font for each of these pitches.
void pcl_reader::pitch_command(double value) {
    postscript_font font = pages.font();
    if (value == 0) font.pitch = 10, font.size = 12;
    if (value == 2) font.pitch = 16.66, font.size = 8.5;
    pages.set_font(font);
}

void pcl_reader::page_command(int letter, double value) {
    constexpr double line_units_per_inch = 48;
    switch (letter) {
        case 'A':
            if (value == 1) return pages.set_paper(522, 756);   // executive
            if (value == 2) return pages.set_paper(612, 792);   // letter
            if (value == 3) return pages.set_paper(612, 1008);  // legal
            return pages.set_paper(594, 840);                   // A4
        case 'C':
            // 8 units give 8 / 48 * 72 = 12 points, the same as 6 lines an inch under D.
            if (value > 0) pages.line_height = value / line_units_per_inch * points_per_inch;
            return;
        case 'D':
            if (value > 0) pages.line_height = points_per_inch / value;
            return;
        case 'E':
            if (value > 0) pages.top_margin = value;
            return;
        case 'O': return pages.set_portrait(value == 0);
        case 'P':
            // Uses the line height of this moment: 66 lines of 12 points make 792, and a later
            // change of line height doesn't alter that.
            if (value >= 1) pages.set_page_height(value * pages.line_height);
            return;
    }
}

void pcl_reader::move_command(int letter, double value, bool relative) {
    constexpr double decipoint = 0.1;
    switch (letter) {
        case 'C': return pages.move_across(value * pages.column_width(), relative);
        case 'H': return pages.move_across(value * decipoint, relative);
        case 'R': return pages.move_down(value * pages.line_height, relative);
        case 'V': return pages.move_down(value * decipoint, relative);
        // Moves nothing by itself: the margin counts from the next return, page or move from the
        // margin.
        case 'L': pages.left_margin = value; return;
    }
}

void pcl_reader::font_command(int letter, double value) {
    // Converting a double that doesn't fit an int is undefined, and a parameter can reach about
    // 1e16.
    const int whole = static_cast<int>(std::clamp(value, -1e9, 1e9));
    postscript_font font = pages.font();
    if (letter == 'B') font.weight = whole;
    if (letter == 'S') font.style = whole;
    if (letter == 'T') font.typeface = whole;
    // Zero is refused here and for the pitch, by which column_width() divides.
    if (letter == 'V' && value != 0) font.size = value;
    if (letter == 'H' && value != 0) font.pitch = value;
    if (font != pages.font()) pages.set_font(font);
}
