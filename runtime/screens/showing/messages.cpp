// MESSAGE, the text of ABORT, and ACKNOWLEDGE.
#include <algorithm>

#include "display/text_width.h"
#include "display/widgets/dialogs.h"
#include "lib/program_hooks.h"
#include "lib/text.h"
#include "runtime/dispatch.h"
#include "runtime/program/runtime_texts.h"
#include "runtime/screens/help/help.h"
#include "runtime/screens/showing/drawing.h"
#include "runtime/screens/shown_values.h"
#include "runtime/statements/statements.h"

// In columns of the screen, not in bytes.
constexpr int longest_message = 131;

// Joins the items of a message into one text of at most the given columns. Once these are full the
// remaining items aren't evaluated.
std::string proc_msg(op_link items, std::size_t columns) {
    constexpr field_desc longest_text = 4 * longest_message;  // in UTF-8
    std::string text;
    for (const auto link : table_list(prg->table, items, message_item_rec::next)) {
        if (text_columns(text) >= static_cast<int>(columns)) break;
        const std::uint8_t* const item = table_at(link);
        const op_link chain = get(item, message_item_rec::value);
        const field_desc desc = get(item, message_item_rec::desc);
        text +=
            show_value({.chain = chain,
                        .picture = get(item, message_item_rec::mask),
                        .desc = desc,
                        .type = static_cast<column_type>(get(item, message_item_rec::type)),
                        .longest = longest_text,
                        .custom = is_numeric(desc) ? nullptr : find_msg_override(scr->customisation, chain)})
                .text;
    }
    // The last item may have gone beyond the limit. The cut goes by columns, as a cut by bytes
    // could split a character.
    text.resize(text_in_columns(text, columns).size());
    return text;
}

// The flags are compared as a whole, not bit by bit: no_bell gives an information line,
// no_bell_pause a message with the second argument false, and anything else one with true.
void user_message(op_link items, int flags) {
    if (exporting()) return;
    help_start = 1;
    ackmsg();
    const std::string text = proc_msg(items, longest_message);
    if (flags == message_item_rec::no_bell)
        info_str(text);
    else
        message_str(text, flags != message_item_rec::no_bell_pause);
}

// --- ACKNOWLEDGE ---

namespace {

// What collect_lines prepares for the window: texts already broken into lines, and the width of
// the widest, at least 40. The frame isn't included yet.
struct acknowledge_box {
    std::vector<std::string> lines, prompt;
    int width = 40;
    int last = 0;  // the last operation of the run
};

}  // namespace

static std::string standard_prompt() {
    // The override is looked up by the standard wording itself, so it applies to each statement
    // without a prompt of its own.
    const cust_entry* const custom =
        find_override(scr->customisation, cust_message, {}, text_of(runtime_text::acknowledge_prompt));
    return custom && custom->text ? *custom->text : text_of(runtime_text::acknowledge_prompt);
}

static std::string own_prompt(op_link chain) {
    const cust_entry* const custom = find_msg_override(scr->customisation, chain);
    return custom && custom->text ? *custom->text : std::string(chain_text(chain));
}

static std::vector<std::string> lines_of(std::string text, int room, std::size_t most) {
    // Trailing blanks go only where the text is too wide. With room for 76, a text of 60 and 30
    // blanks then needs one line instead of two.
    if (text_width(text) > room) strip_trail(text);
    return box_lines(text, room, static_cast<int>(most));
}

// All ACKNOWLEDGE statements that follow each other share a window, as far as that has room.
static acknowledge_box collect_lines(op_link first) {
    // on_screen must judge the whole window, so the 4 columns that acknowledge adds beside the
    // text are added first and then taken off.
    const int room = on_screen(longest_message + 4) - 4;
    // On 24 lines this gives 18. With the prompt, text and prompt have at most 19 lines, and the 5
    // that acknowledge adds make 24.
    const auto most = static_cast<std::size_t>(std::max(DISP_LINES - 6, 1));
    acknowledge_box box;
    std::string prompt = standard_prompt();
    for (op_link link = first; link != 0; link = table_get(link, op_record::next)) {
        const std::uint8_t* const op = table_at(link);
        if (get(op, op_record::code) != op_acknowledge) break;
        const std::string text = proc_msg(get(op, op_acknowledge_operands::items), longest_message);
        const std::vector<std::string> lines = lines_of(text, room, most);
        // The first statement gets in whatever its size. A later one is taken whole or not at all,
        // and then starts the next window, as box.last stays before it.
        if (!box.lines.empty() && box.lines.size() + lines.size() > most) break;
        box.lines.insert(box.lines.end(), lines.begin(), lines.end());
        // The window has one prompt, so the last statement with its own decides.
        if (const op_link own = get(op, op_acknowledge_operands::prompt)) prompt = own_prompt(own);
        box.last = static_cast<int>(link);
    }
    // Two columns are kept free behind the prompt, for a blank and the answer.
    box.prompt = lines_of(prompt, room - 2, most + 1 - box.lines.size());
    for (const std::string& line : box.lines) box.width = std::max(box.width, text_width(line));
    for (const std::string& line : box.prompt) box.width = std::max(box.width, text_width(line) + 2);
    return box;
}

// The request to stop all screens doesn't pass this question.
static void await_yes(di_window* window, int row, int column) {
    // After 20 other answers the question is given up, and the caller goes on as after a yes.
    constexpr int most_tries = 20;
    for (int tries = 0; tries < most_tries && must_backout <= 0; ++tries) {
        disp_beep();
        char answer[1] = {' '};
        if (di_input(window, 0, row, column, answer, 1) == 1 && (answer[0] == 'Y' || answer[0] == 'y'))
            return;
        stop_exit_all();
    }
}

// Returns the last statement that the window covered, so that the caller can go on behind the
// whole run, or 0 when nothing was shown.
int acknowledge(op_link operation) {
    constexpr std::uint32_t prompt_flags = di_fld_right | di_fld_dim;
    constexpr int no_window = 8;
    if (_batched || exporting()) return 0;
    help_start = 1;
    stop_exit_all();
    const acknowledge_box box = collect_lines(operation);
    const int width = on_screen(box.width + 4);
    const int height = static_cast<int>(box.lines.size() + box.prompt.size()) + 5;
    di_window* const window = define_window(scr->window, di_win_popup, height, width,
                                            (DISP_LINES - height) / 2, std::max(DISP_COLS - width, 0) / 2);
    const int activated = window ? activate_window(window, "Acknowledge Window") : 0;
    if (!window || activated < 0)
        miscerror("Can't allocate window for ACKNOWLEDGE (%d)", window ? activated : no_window);
    disp_box(window, di_fld_double_line, 0, 0, height, width);
    int row = 2;
    for (const std::string& line : box.lines)
        disp_text(window, di_fld_centred, row++, (width - text_width(line)) / 2, line);
    int column = 0;
    for (const std::string& line : box.prompt) {
        // Centres the line with its blank and answer: in a window of 44 a prompt of 20 starts at
        // 11, and the answer stands at 32.
        column = (width - text_width(line) - 2) / 2;
        // Counting up first leaves an empty row between text and prompt. After the loop row and
        // column are those of the answer behind the last line.
        disp_text(window, prompt_flags, ++row, column, line);
        column += text_width(line) + 1;
    }
    disp_refresh(window);
    await_yes(window, row, column);
    destroy_window(window);
    disp_flush();
    return box.last;
}
