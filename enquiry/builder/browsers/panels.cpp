// What the dictionary holds about the object or field under the cursor: the panels below the grid, and the
// windows with documentation and keys.
#include "dbaccess/dictionary/dictionary.h"
#include "dbaccess/dictionary/dictionary_records.h"
#include "enquiry/builder/browsers/browser_parts.h"
#include "enquiry/builder/builder_texts.h"

namespace zorenq {

namespace {

using enum builder_text;

// Shows dictionary records at fixed places on an 80-column screen. For the panel below the grid,
// `s_help` writes the captions from the tables here and `help_o` reads a record and puts its
// values beside or under them, while `s_comm` shows the two dictionaries and a hint instead.
// `show_val` and `show_keys` open windows of their own and go on, page by page or key by key,
// until `acknowledged` returns false. `read_object` and `read_field` leave their record in the
// shared `dict`, which `help_o` must use before another read replaces it.
constexpr int panel_row = 14, panel_rows = 9, panel_columns = 80;
constexpr std::uint32_t caption_look = di_fld_right | di_fld_dim;

struct panel_label {
    builder_text text;
    int row, column;
    std::uint32_t look = caption_look;
};

// The places are tied to those in `show_field_values`: the caption in row 15, column 60 has its
// value in column 69 of that row, and the captions from `type_label` on have theirs in row 20.
// Move both together.
constexpr panel_label field_labels[] = {
    {info_field_name, 15, 2},
    {info_description, 17, 2},
    {info_security, 19, 2},
    {info_field_id, 15, 60},
    {info_storage_size, 16, 56},
    {info_old_field_id, 17, 60},
    {type_label, 19, 34, di_fld_dim},
    {info_total, 18, 45, di_fld_dim},
    {info_size, 19, 46, di_fld_dim},
    {info_decimals, 19, 53, di_fld_dim},
    {info_signed, 19, 59, di_fld_dim},
    {info_occurrence, 18, 67, di_fld_dim},
    {info_factor, 19, 69, di_fld_dim},
};
// Paired in the same way with `show_object_values`, where the values begin in column 23, 51 or 72
// of the caption's row.
constexpr panel_label object_labels[] = {
    {info_object_name, 15, 2},  {info_description, 16, 2},    {info_file_name, 17, 2},
    {info_file_type, 18, 2},    {info_file_version, 19, 2},   {info_security_level, 18, 30},
    {info_separator, 19, 30},   {info_old_object_id, 17, 65}, {info_object_id, 18, 62},
    {info_record_size, 19, 60},
};
// Headings for row 2; `show_keys` writes the values under them from row 3 on.
constexpr panel_label key_headings[] = {
    {index_number, 2, 2, title_look},
    {index_unique, 2, 12, title_look},
    {index_field_count, 2, 19, title_look},
    {field_word, 2, 33, title_look},
};

}  // namespace

static void show_labels(di_window* window, std::span<const panel_label> labels) {
    for (const panel_label& label : labels)
        disp_text(window, label.look, label.row, label.column, text_of(label.text));
}

namespace {

struct value_writer {
    di_window* window;

    // An empty value is written as well, which is how the callers blank the lines that a fuller
    // page has used.
    void text(int row, int column, int width, std::string_view value) const {
        disp_text_sz(window, di_fld_left, row, column, value, width);
    }
    void number(int row, int column, int value, int width = 6) const {
        text(row, column, width, std::to_string(value));
    }
    void letter(int row, int column, int value) const {
        text(row, column, 1, std::string(1, static_cast<char>(value)));
    }
};

// The defaults stand for a type without figures, and the blank sign also for types that have none,
// such as text and dates.
struct type_figures {
    std::string_view name{};
    int size = 0, decimal_places = 0;
    char sign = ' ';
};

}  // namespace

static type_figures figures_of(column_type type, field_desc desc) {
    const auto numeric = [&](std::string_view name) {
        // The size is the count of all digits: seven before the point and two after it give size 9
        // and 2 decimals.
        return type_figures{name, integer_digits(desc) + decimals(desc), decimals(desc),
                            desc & fd_signed ? 'Y' : 'N'};
    };
    // The meaning of `desc` depends on the type. For text it is the length itself, so 30 gives
    // size 30; for numbers it packs digits, decimals and sign; for dates and times the fixed
    // descriptors are used instead.
    switch (type) {
        case column_type::numeric: return numeric("Numeric");
        case column_type::zoned: return numeric("Zoned");
        case column_type::floating: return numeric("Float");
        case column_type::alpha: return {"Alpha", desc};
        case column_type::string: return {"String", desc};
        case column_type::date: return {"Date", integer_digits(desc_date)};
        case column_type::time: return {"Time", integer_digits(desc_time)};
        default: return {};
    }
}

static void show_field_values(value_writer show, const std::uint8_t* field) {
    const type_figures type = figures_of(get(field, dict_field::fld_type), get(field, dict_field::fld_desc));
    show.text(15, 21, 30, get(field, dict_field::fld_name));
    show.text(17, 21, 36, get(field, dict_field::fld_doc));
    show.number(19, 21, get(field, dict_field::fld_sec));
    show.text(20, 34, 7, type.name);
    show.number(20, 45, type.size, type.size > 999 ? 5 : 3);
    show.number(20, 54, type.decimal_places, 5);
    show.letter(20, 62, type.sign);
    show.number(20, 69, get(field, dict_field::fld_occurs));
    show.number(15, 69, get(field, dict_field::fld_id));
    show.number(16, 69, get(field, dict_field::fld_size));
    show.number(17, 69, get(field, dict_field::fld_old_id));
}

static void show_object_values(value_writer show, const std::uint8_t* object) {
    show.text(15, 23, 30, get(object, dict_object::obj_name));
    show.text(16, 23, 40, get(object, dict_object::obj_doc));
    show.text(17, 23, 40, get(object, dict_object::obj_file));
    show.letter(18, 23, get(object, dict_object::obj_type));
    show.letter(19, 23, get(object, dict_object::obj_version));
    show.number(18, 51, get(object, dict_object::obj_sec));
    show.letter(19, 51, get(object, dict_object::obj_sep));
    show.number(17, 72, get(object, dict_object::obj_old_id));
    show.number(18, 72, get(object, dict_object::obj_id));
    show.number(19, 72, get(object, dict_object::obj_recsize));
}

// False when the user wants to see no more.
static bool acknowledged() {
    // Any other key that ends the wait counts as a wish to go on.
    return press_return(nullptr) != di_key_cancel;
}

std::string cant_access(browsed kind, std::string_view name) {
    return text_format("%s '%s'", text_of(kind == browsed::objects ? cant_access_object : cant_access_field),
                       std::string(name).c_str());
}

void clear_panel(di_window* window) {
    // The box is drawn after the clearing, which would wipe it out. Its border lies in rows 14 and
    // 22, which leaves rows 15 to 21 for captions, values and the hint.
    disp_clear_area(window, panel_row, 0, panel_rows, window->width, di_clear_all);
    disp_box(window, 0, panel_row, 0, panel_rows, panel_columns);
}

void s_comm(di_window* window, browsed kind, const browsed_dictionary& dictionary) {
    static constexpr panel_label labels[] = {{global_dictionary, 15, 3}, {local_dictionary, 16, 3}};
    show_labels(window, labels);
    const value_writer show{window};
    // Both paths come from temporary values, one global and one local, so they are shown whichever
    // dictionary is in use. The asterisk below marks that one.
    show.text(15, 23, 53, browsed_dictionary{}.path());
    show.text(16, 23, 53, browsed_dictionary{.local = true}.path());
    disp_text(window, 0, dictionary.local ? 16 : 15, 2, "*");
    disp_text(window, 0, 21, 2, text_of(kind == browsed::objects ? objects_hint : fields_hint));
}

void s_help(di_window* window, browsed kind) {
    // Two calls, because the tables differ in length: picking one of them by the condition would
    // turn it into a pointer, and the span could not know its size.
    kind == browsed::objects ? show_labels(window, object_labels) : show_labels(window, field_labels);
}

void help_o(di_window* window, browsed kind, int dictionary, std::string_view name) {
    // The read comes first because it fills `dict`. When it fails, the message is given and no
    // value is drawn.
    if ((kind == browsed::objects ? read_object(dictionary, name) : read_field(dictionary, name)) < 0)
        message_str(cant_access(kind, name));
    else if (kind == browsed::objects)
        show_object_values({window}, dict.obj.data());
    else
        show_field_values({window}, dict.fld.data());
}

void show_val(documentation_kind kind, std::string_view name, int dictionary) {
    // The window has nine rows, and the box takes the first and the last.
    constexpr std::size_t page_lines = 7;
    const bool of_object = kind == documentation_kind::object;
    const auto lines = load_documentation(dictionary, kind, name);
    // No value means that the documentation could not be read, while an empty list means that
    // there is none. The two get different messages, and neither opens a window.
    if (!lines) return message_str(cant_access(of_object ? browsed::objects : browsed::fields, name));
    if (lines->empty())
        return info_str(text_of(of_object                           ? no_object_documentation
                                : kind == documentation_kind::field ? no_field_documentation
                                                                    : no_validations));
    const window_owner window = open_wide_window(panel_rows, panel_row);
    if (!window) return;
    disp_box(window.get(), 0, 0, 0, panel_rows, panel_columns);
    // Sixteen lines make three pages, which begin at 0, 7 and 14.
    for (std::size_t first = 0; first < lines->size(); first += page_lines) {
        // All seven rows are written on each page. On the last of those three, two rows hold text
        // and five are blanked, so nothing of the page before stays behind.
        for (std::size_t line = 0; line < page_lines; ++line)
            value_writer{window.get()}.text(static_cast<int>(line) + 1, 2, 76,
                                            first + line < lines->size() ? (*lines)[first + line] : "");
        if (!acknowledged()) return;
    }
}

void show_keys(int dictionary, std::string_view object) {
    constexpr int key_row = 3;
    constexpr std::size_t shown_fields = 6;
    // Read first so that an object that can't be accessed is told apart from one without keys.
    if (read_object(dictionary, object) < 0) return message_str(cant_access(browsed::objects, object));
    const auto keys = object_keys(dictionary, object);
    if (!keys || keys->empty()) return info_str(text_of(no_keys));
    const window_owner window = open_wide_window(10, 13);
    if (!window) return;
    show_labels(window.get(), key_headings);
    const value_writer show{window.get()};
    // Each key is drawn over the one before, in the same rows, after the user has acknowledged
    // that one.
    for (int number = 1; const browse_key& key : *keys) {
        show.number(key_row, 9, number++, 3);
        show.letter(key_row, 16, key.unique ? 'Y' : 'N');
        show.number(key_row, 29, static_cast<int>(key.fields.size()), 3);
        // Six rows are filled whatever the key has: with two fields four are blanked, and with
        // eight the first six are shown while the count still says 8.
        for (std::size_t part = 0; part < shown_fields; ++part)
            show.text(key_row + static_cast<int>(part), 33, 30,
                      part < key.fields.size() ? key.fields[part] : "");
        if (!acknowledged()) return;
    }
}

}  // namespace zorenq
