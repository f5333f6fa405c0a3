// DISPLAY, MESSAGE, ABORT's text and ACKNOWLEDGE: values as texts on the screen. In a batch run they go to
// standard output.
#include <algorithm>
#include <cmath>

#include "display/display.h"
#include "lib/program_hooks.h"
#include "lib/site/message_texts.h"
#include "lib/text.h"
#include "lib/values/pictures.h"
#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"
#include "runtime/dispatch.h"
#include "runtime/program/errors.h"
#include "runtime/screens/shown_values.h"
#include "runtime/statements/statements.h"

// Where a DISPLAY without a row or column goes, on the screen: behind the last one.
static double last_row = 1, next_column = 1;

// --- attributes ---

static constexpr std::uint32_t field_left = 0x40000, field_italic = 0x200, field_fixed_pitch = 0x2000000;
static constexpr std::uint32_t placing_flags = 0x64131;

static std::uint32_t display_flags(int attributes) {
    static constexpr struct {
        int attribute;
        std::uint32_t flag;
    } styles[] = {
        {display_item_rec::bold, di_fld_bold},          {display_item_rec::dim, di_fld_dim},
        {display_item_rec::inverse, di_fld_reverse},    {display_item_rec::fixed_width, field_fixed_pitch},
        {display_item_rec::italic, field_italic},       {display_item_rec::blink, di_fld_blink},
        {display_item_rec::underline, di_fld_underline}};
    std::uint32_t flags = 0;
    for (const auto& style : styles)
        if (attributes & style.attribute) flags |= style.flag;
    const int side = attributes & display_item_rec::left;
    if (side == display_item_rec::left)
        flags |= field_left;
    else if (side != 0)
        flags |= side == display_item_rec::right ? di_fld_right : di_fld_centred;
    if (side != 0 && side != display_item_rec::left && (attributes & 0x0002)) flags |= di_fld_aligned;
    // Background texts stand right-aligned before their fields.
    if ((flags & placing_flags) == di_fld_dim) flags |= di_fld_right;
    return flags;
}

static bool fits_window(const di_window* window, double row, double column) {
    if (row < 0 || column < 0) return false;
    return (window->style & di_win_full_size) || (column < window->width && row < window->height);
}

// --- DISPLAY ---

struct shown_item {
    const std::uint8_t* record;
    bool is_long;
    double row, column;  // in the window
    std::uint32_t flags;
    std::string text;
    double width;  // 0: the text's
    int scale = 0;

    std::uint32_t extra(be24_at field) const { return is_long ? get(record, field) : 0; }
};

static void place(shown_item& item) {
    double row = row_col_fp(get(item.record, display_item_rec::row));
    double column = row_col_fp(get(item.record, display_item_rec::column));
    row = row == 0 ? last_row : row + scr->row;
    column = column == 0 ? next_column : column + scr->column;
    item.row = row - scr->window->row - 1;
    item.column = std::trunc(column - scr->window->col - 1);
    last_row = row;
}

// Nothing is drawn beyond the window's right edge, unless the text is placed by its end or scaled.
static void cut_to_window(shown_item& item, field_desc desc) {
    const double space = scr->window->width - item.column;
    const double width = item.width > 0 ? item.width : static_cast<double>(item.text.size());
    if (item.column < 0 || width < space || (item.flags & di_fld_aligned) || item.scale != 0) return;
    if (space > 0) item.width = space;
    if (!is_numeric(desc) && desc != 0 && desc < item.width) item.width = desc;
}

// A translated label keeps the place of the text that the program was written with.
static int untranslated_length(const shown_item& item) {
    const op_link chain = get(item.record, display_item_rec::value);
    if (!prg->language || chain == 0) return 0;
    const std::uint8_t* const op = table_at(chain);
    const bool is_text = get(op, op_record::code) == op_push_text && get(op, op_record::next) == 0;
    return is_text ? get(op, op_text_operands::desc) : 0;
}

static void align_text(shown_item& item, int attributes) {
    constexpr std::uint32_t label = di_fld_right | di_fld_dim;
    if ((item.flags & placing_flags) != label) return;
    const std::size_t whole = item.text.size();
    strip_trail(item.text);
    if (item.text.ends_with(':')) {
        const int length = untranslated_length(item);
        if (item.width == 0 && length != static_cast<int>(item.text.size())) item.width = length;
        if (item.text.size() < whole && item.width == 0 && !(item.flags & di_fld_aligned))
            disp_clear_area_fp(scr->window, item.row, item.column, 1, static_cast<double>(whole),
                               di_clear_texts, 0, 0);
    } else if (!(attributes & display_item_rec::right)) {
        item.flags &= ~di_fld_right;
    }
}

static void align_number(shown_item& item, int attributes, char type) {
    constexpr std::uint32_t placed = di_fld_aligned | field_left | di_fld_centred;
    if ((item.flags & placed) || (attributes & display_item_rec::right)) return;
    const bool is_time = type == 'D' || type == 'T' || type == 'J' || type == 'L';
    item.flags = is_time ? (item.flags & ~di_fld_right) | di_fld_centred : item.flags | di_fld_right;
}

static void draw(const shown_item& item) {
    if (!fits_window(scr->window, item.row, item.column)) return;
    const double width = item.width > 0 ? item.width : static_cast<double>(item.text.size());
    if (width <= 0) return;
    const auto colour = [&](be24_at field) {
        const std::uint32_t operand = item.extra(field);
        return static_cast<std::uint16_t>(operand ? get_nexpr(operand, 0) : 0);
    };
    disp_text_fp(scr->window, item.flags, item.row, item.column, item.text, width, item.scale,
                 colour(display_item_rec::foreground), colour(display_item_rec::background));
    next_column = scr->window->col + item.column + width + 1;
}

int disp(op_link, op_link link, bool refresh, bool measure_only) {
    if (scr->flags & frame_exporting) return 0;
    shown_item item{};
    item.record = table_at(link);
    const int attributes = get(item.record, display_item_rec::flags);
    item.is_long = (attributes & display_item_rec::is_long) != 0;
    const shown_value value =
        show_value({.chain = get(item.record, display_item_rec::value),
                    .picture = get(item.record, display_item_rec::mask),
                    .desc = get(item.record, display_item_rec::desc),
                    .type = static_cast<char>(get(item.record, display_item_rec::type))});
    item.text = value.text;
    item.width = value.size ? value.size : get(item.record, display_item_rec::width);
    if (const std::uint32_t scale = item.extra(display_item_rec::scale)) item.scale = get_nexpr(scale, 0);
    if (measure_only) return static_cast<int>(item.width > 0 ? item.width : item.text.size());

    item.flags = display_flags(attributes);
    place(item);
    cut_to_window(item, get(item.record, display_item_rec::desc));
    if (is_numeric(value.desc))
        align_number(item, attributes, get(item.record, display_item_rec::type));
    else
        align_text(item, attributes);
    draw(item);
    if (attributes & display_item_rec::bell) disp_beep();
    if (refresh) disp_refresh(scr->window);
    return static_cast<int>(item.width);
}

// --- MESSAGE, ABORT ---

std::string proc_msg(op_link items, std::size_t limit) {
    constexpr field_desc longest_text = 199;
    std::string text;
    for (const auto link : table_list(prg->table, items, message_item_rec::next)) {
        if (text.size() >= limit) break;
        const std::uint8_t* const item = table_at(link);
        text += show_value({.chain = get(item, message_item_rec::value),
                            .picture = get(item, message_item_rec::mask),
                            .desc = get(item, message_item_rec::desc),
                            .type = static_cast<char>(get(item, message_item_rec::type)),
                            .longest = longest_text})
                    .text;
    }
    text.resize(std::min(text.size(), limit));
    return text;
}

void user_message(op_link items, int flags) {
    constexpr std::size_t longest = 131;
    if (scr->flags & frame_exporting) return;
    ackmsg();
    const std::string text = proc_msg(items, longest);
    if (flags == message_item_rec::no_bell)
        info_str(text);
    else
        message_str(text, flags != message_item_rec::no_bell_pause);
}

// --- ACKNOWLEDGE ---

struct acknowledge_box {
    std::vector<std::string> lines;
    std::string prompt = lang_trans(10102);
    std::size_t width = 40;
    int last = 0;  // the last operation of the run
};

// All ACKNOWLEDGE statements that follow each other share a window.
static acknowledge_box collect_lines(int first) {
    acknowledge_box box;
    for (auto link = static_cast<op_link>(first); link != 0; link = table_get(link, op_record::next)) {
        const std::uint8_t* const op = table_at(link);
        if (get(op, op_record::code) != op_acknowledge ||
            static_cast<int>(box.lines.size()) >= DISP_LINES - 6)
            break;
        if (const op_link prompt = get(op, op_acknowledge_operands::prompt)) box.prompt = chain_text(prompt);
        box.lines.push_back(proc_msg(get(op, op_acknowledge_operands::items), 79));
        box.width = std::max({box.width, box.prompt.size() + 2, box.lines.back().size()});
        box.last = static_cast<int>(link);
    }
    return box;
}

static void await_yes(di_window* window, int row, int column) {
    constexpr int most_tries = 20;
    for (int tries = 0; tries < most_tries && !must_backout; ++tries) {
        disp_beep();
        char answer[1] = {' '};
        if (di_input(window, 0, row, column, answer, 1) == 1 && (answer[0] == 'Y' || answer[0] == 'y'))
            return;
    }
}

int acknowledge(op_link operation) {
    constexpr std::uint32_t prompt_flags = di_fld_right | di_fld_dim;
    if (_batched || (scr->flags & frame_exporting)) return 0;
    acknowledge_box box = collect_lines(static_cast<int>(operation));
    const int width = std::min(static_cast<int>(box.width) + 4, DISP_COLS);
    const int height = static_cast<int>(box.lines.size()) + 6;
    di_window* const window = define_window(scr->window, di_win_popup, height, width,
                                            (DISP_LINES - height) / 2, (DISP_COLS - width) / 2);
    if (!window || activate_window(window, "Acknowledge Window") < 0)
        miscerror("Can't allocate window for ACKNOWLEDGE");
    disp_box(window, 2, 0, 0, height, width);
    for (std::size_t i = 0; i < box.lines.size(); ++i) {
        const std::string line = box.lines[i].substr(0, static_cast<std::size_t>(width) - 4);
        disp_text(window, 0, static_cast<int>(i) + 2, (width - static_cast<int>(line.size())) / 2, line);
    }
    box.prompt.resize(std::min(box.prompt.size(), static_cast<std::size_t>(width) - 6));
    const int column = (width - static_cast<int>(box.prompt.size()) - 2) / 2;
    disp_text(window, prompt_flags, height - 3, column, box.prompt);
    disp_refresh(window);
    await_yes(window, height - 3, column + static_cast<int>(box.prompt.size()) + 1);
    destroy_window(window);
    disp_flush();
    return box.last;
}
