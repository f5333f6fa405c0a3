// MESSAGE, the text of ABORT, and ACKNOWLEDGE.
#include <algorithm>

#include "lib/program_hooks.h"
#include "lib/site/message_texts.h"
#include "runtime/dispatch.h"
#include "runtime/screens/help/help.h"
#include "runtime/screens/showing/drawing.h"
#include "runtime/screens/shown_values.h"
#include "runtime/statements/statements.h"

std::string proc_msg(op_link items, std::size_t limit) {
    constexpr field_desc longest_text = 199;
    std::string text;
    for (const auto link : table_list(prg->table, items, message_item_rec::next)) {
        if (text.size() >= limit) break;
        const std::uint8_t* const item = table_at(link);
        const op_link chain = get(item, message_item_rec::value);
        const field_desc desc = get(item, message_item_rec::desc);
        text +=
            show_value({.chain = chain,
                        .picture = get(item, message_item_rec::mask),
                        .desc = desc,
                        .type = static_cast<char>(get(item, message_item_rec::type)),
                        .longest = longest_text,
                        .custom = is_numeric(desc) ? nullptr : find_msg_override(scr->customisation, chain)})
                .text;
    }
    text.resize(std::min(text.size(), limit));
    return text;
}

void user_message(op_link items, int flags) {
    constexpr std::size_t longest = 131;
    if (exporting()) return;
    help_start = 1;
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
    std::string prompt;
    std::size_t width = 40;
    int last = 0;  // the last operation of the run
};

static std::string standard_prompt() {
    constexpr int prompt_text = 10102;
    const cust_entry* const custom =
        find_override(scr->customisation, cust_message, {}, lang_trans(prompt_text));
    return custom && custom->text ? *custom->text : lang_trans(prompt_text);
}

static std::string own_prompt(op_link chain) {
    const cust_entry* const custom = find_msg_override(scr->customisation, chain);
    return custom && custom->text ? *custom->text : std::string(chain_text(chain));
}

// All ACKNOWLEDGE statements that follow each other share a window.
static acknowledge_box collect_lines(op_link first) {
    constexpr std::size_t longest_line = 79;
    acknowledge_box box;
    box.prompt = standard_prompt();
    for (op_link link = first; link != 0; link = table_get(link, op_record::next)) {
        const std::uint8_t* const op = table_at(link);
        if (get(op, op_record::code) != op_acknowledge ||
            static_cast<int>(box.lines.size()) >= DISP_LINES - 6)
            break;
        if (const op_link prompt = get(op, op_acknowledge_operands::prompt)) box.prompt = own_prompt(prompt);
        box.lines.push_back(proc_msg(get(op, op_acknowledge_operands::items), longest_line));
        box.width = std::max({box.width, box.prompt.size() + 2, box.lines.back().size()});
        box.last = static_cast<int>(link);
    }
    return box;
}

// The request to stop all screens doesn't pass this question.
static void await_yes(di_window* window, int row, int column) {
    constexpr int most_tries = 20;
    for (int tries = 0; tries < most_tries && must_backout <= 0; ++tries) {
        disp_beep();
        char answer[1] = {' '};
        if (di_input(window, 0, row, column, answer, 1) == 1 && (answer[0] == 'Y' || answer[0] == 'y'))
            return;
        stop_exit_all();
    }
}

int acknowledge(op_link operation) {
    constexpr std::uint32_t prompt_flags = di_fld_right | di_fld_dim;
    constexpr int no_window = 8;
    if (_batched || exporting()) return 0;
    help_start = 1;
    stop_exit_all();
    acknowledge_box box = collect_lines(operation);
    const int width = std::min(static_cast<int>(box.width) + 4, DISP_COLS);
    const int height = static_cast<int>(box.lines.size()) + 6;
    di_window* const window = define_window(scr->window, di_win_popup, height, width,
                                            (DISP_LINES - height) / 2, (DISP_COLS - width) / 2);
    const int activated = window ? activate_window(window, "Acknowledge Window") : 0;
    if (!window || activated < 0)
        miscerror("Can't allocate window for ACKNOWLEDGE (%d)", window ? activated : no_window);
    disp_box(window, di_fld_double_line, 0, 0, height, width);
    for (std::size_t i = 0; i < box.lines.size(); ++i) {
        const std::string line = box.lines[i].substr(0, static_cast<std::size_t>(width) - 4);
        disp_text(window, di_fld_centred, static_cast<int>(i) + 2,
                  (width - static_cast<int>(line.size())) / 2, line);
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
