// "Others": the form of the page options. It takes only what the report generator will take.
#include <algorithm>
#include <cstdlib>

#include "display/client/client_styles.h"
#include "display/widgets/field_forms.h"
#include "enquiry/common/form_fields.h"
#include "painter/report/dialogs/dialogs.h"
#include "painter/report/model/texts.h"
#include "painter/report/program/command_groups.h"
#include "painter/report/program/section_menu.h"
#include "painter/report/program/source.h"

namespace painter::report {

using enum pnt_text;

// The usual width stands in for a width of 0 when the room for the margin is worked out.
constexpr int usual_width = 132, longest_page = 999;

// An empty text gives 0, and so does one that doesn't begin with a number.
static int number_of(const std::string& value) {
    return std::atoi(value.c_str());
}

// Empties the field as well, so the refused value can't be left standing in the form.
static field_verdict refuse_value(std::string& value, pnt_text complaint) {
    value = "";
    message_str(text_of(complaint));
    return field_verdict::refused;
}

// An empty field becomes "0", which is accepted whatever the lowest value is. The text itself is
// compared, because letters also give the number 0; as the callers' lowest value is at least 1,
// "abc" is refused.
static field_verdict check_measure(std::string& value, int lowest, int highest, pnt_text complaint) {
    if (value.empty()) value = "0";
    const int number = number_of(value);
    if (value == "0" || (number >= lowest && number <= highest)) return field_verdict::accepted;
    return refuse_value(value, complaint);
}

namespace {

// Holds the options as the texts being typed. The checks read each other's fields from here, and
// the functions made by `fields` keep `this`, so the object must stay in its place for as long as
// they are used.
struct options_form {
    std::string width = std::to_string(options.width), depth = std::to_string(options.depth),
                length = std::to_string(options.length), margin = std::to_string(options.margin),
                font = options.dfont == no_default_font ? "" : std::to_string(options.dfont);

    field_verdict width_form() { return check_measure(width, 1, last_report_column, invalid_width); }
    field_verdict depth_form() { return check_measure(depth, 1, longest_page, invalid_depth); }
    // A page can't be shorter than its depth: with a depth of 50 the length may be 0 or 50 to 999.
    // With a depth of 0 it starts from 1.
    field_verdict length_form() {
        return check_measure(length, std::max(number_of(depth), 1), longest_page, invalid_length);
    }
    // Margin and width must fit together into `last_report_column`. With a width of 60 the margin
    // may take that column less 60, with a width of 0 that column less 132.
    field_verdict margin_form() {
        const int taken = number_of(width) > 0 ? number_of(width) : usual_width;
        return check_measure(margin, 1, last_report_column - taken, invalid_margin);
    }
    // Unlike the measures, an empty font is left empty, because 0 is a font of its own here.
    field_verdict dfont_form() {
        const bool digits = font.find_first_not_of("0123456789") == std::string::npos;
        return digits && number_of(font) <= last_font ? field_verdict::accepted
                                                      : refuse_value(font, invalid_font);
    }

    std::vector<screen_field> fields() {
        const auto field = [this](std::string& value, int characters, int row,
                                  field_verdict (options_form::*check)(), pnt_text help) {
            // The argument is ignored: each check already knows which member it belongs to, and
            // may change it.
            return text_field(
                row, 17, value, characters, [this, check](std::string&) { return (this->*check)(); }, help);
        };
        return {field(width, 5, 3, &options_form::width_form, width_help),
                field(depth, 5, 4, &options_form::depth_form, depth_help),
                field(length, 5, 5, &options_form::length_form, length_help),
                field(margin, 3, 6, &options_form::margin_form, margin_help),
                field(font, 2, 7, &options_form::dfont_form, font_help)};
    }

    // An empty font becomes `no_default_font` and "0" becomes font 0.
    page_options values() const {
        return {number_of(width), number_of(depth), number_of(length), number_of(margin),
                font.empty() ? no_default_font : number_of(font)};
    }
};

}  // namespace

// The user may have stepped over a field that no longer agrees with another.
static bool all_valid(std::span<screen_field> fields) {
    // A length of 66 passes with a depth of 50, but no longer once the depth is set to 70. The
    // first refusal ends the search, so the user gets one message at a time.
    return std::ranges::all_of(fields, [](const screen_field& field) {
        return field.validate(*field.value) == field_verdict::accepted;
    });
}

static std::optional<page_options> mod_noncomm() {
    constexpr int rows = 10;
    const window_owner window = open_dialog(rows, narrow_window, 13, 0, text_of(others_label));
    if (!window) return std::nullopt;
    disp_text_sz(window.get(), di_fld_reverse, 1, 26, text_of(options_title), 28);
    int row = 3;
    for (const pnt_text label : {width_label, depth_label, length_label, margin_label, font_label})
        disp_text(window.get(), di_fld_dim, row++, 2, text_of(label));

    options_form form;
    std::vector<screen_field> fields = form.fields();
    // A refused form is shown again with the same texts, so the other entries are kept. Only
    // leaving the form gives none.
    do {
        if (!is_accepted(di_get_screen_or_accept(window.get(), fields))) return std::nullopt;
    } while (!all_valid(fields));
    return form.values();
}

// The wanted values are compared with the parsed `options`, so options left as they were keep
// their wording in the source.
void doother() {
    if (const std::optional<page_options> wanted = mod_noncomm())
        re_name(rewrite_options(source.text, *wanted));
}

}  // namespace painter::report
