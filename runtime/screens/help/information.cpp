// The information key: a window that tells who and where the user is, and what is running. A developer can
// enter the debugger from it.
#include "runtime/screens/help/information.h"

#include <unistd.h>

#include <array>
#include <ctime>

#include "dbaccess/dbaccess.h"
#include "dbaccess/log/trans_log.h"
#include "display/display.h"
#include "display/text_width.h"
#include "lib/site/release.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"
#include "runtime/debugger/debugger.h"
#include "runtime/program/command_words.h"
#include "runtime/program/runtime_texts.h"
#include "runtime/program/table_access.h"
#include "runtime/program/working_directory.h"
#include "runtime/screens/custom/customisation.h"
#include "runtime/screens/help/help.h"
#include "runtime/screens/lists/user_filters.h"
#include "runtime/screens/screen_state.h"
#include "runtime/select/sel_state.h"

constexpr int value_column = 12;
constexpr std::uint32_t label_flags = di_fld_right | di_fld_dim;

// A header line is cut just behind its first comma, a leading 'v' and blanks are dropped, and the
// rest ends at the next blank: "$Header: /src/a.spl,v 1.42 2020 $" leaves "1.42". A text without
// that start or without a comma stays as it is, up to 199 characters.
std::string shown_version(std::string_view version) {
    constexpr std::size_t longest = 199;
    const std::size_t comma = version.find(',');
    if (!version.starts_with("$Header:") || comma == version.npos)
        return std::string(version.substr(0, longest));
    version.remove_prefix(comma + 1);
    version = trimmed(version.substr(version.starts_with('v')));
    return std::string(version.substr(0, version.find(' ')));
}

// The revision is that of the record h_versions points to, or "Unknown" when there is none. The
// official flag counts only when source_known is set as well.
static std::string version_text() {
    const op_link first = get(head, op_header::h_versions);
    std::string text = first ? shown_version(table_text(table_get(first, version_rec::version))) : "Unknown";
    if (get(head, op_header::h_dictver1) != 0 || get(head, op_header::h_dictver2) != 0) {
        std::string dictionaries;
        // A missing dictionary version leaves no empty place: with the first and third set the
        // text is " (a/c)". The third alone isn't shown, since the condition above asks for the
        // first or the second.
        for (const be24_at place : {op_header::h_dictver1, op_header::h_dictver2, op_header::h_dictver3})
            if (const op_link version = get(head, place))
                dictionaries += (dictionaries.empty() ? "" : "/") + std::string(table_text(version));
        text += " (" + dictionaries + ")";
    }
    const int flags = get(head, op_header::h_flags);
    if (!(flags & op_header::source_known)) return text + " - Unknown Source of Release";
    return text + (flags & op_header::official ? " - Official Release" : " - Customer Local Version");
}

// --- the rows ---

namespace {

struct info_rows {
    di_window* window;
    int row = 2;

    // Writes one row and moves on, so the order of the calls is the order on the screen. The value
    // is cut to the columns right of the labels, 66 in a window of 78.
    void add(const char* label, std::string_view value, std::string_view remark = {}) {
        constexpr int first_remark_column = 40;
        disp_text(window, label_flags, row, 2, label);
        disp_text(window, 0, row, value_column, text_of_width(value, window->width - value_column));
        const int last_column = window->width - text_width(remark) - 1;
        // A remark starts at column 40, or further left when it is too wide for that, but at least
        // two columns behind the value. In a window of 78 a remark of 20 could start as late as 57
        // and so goes to 40; a value of 35 pushes it to 49.
        const int column =
            std::max(value_column + 2 + text_width(value), std::min(first_remark_column, last_column));
        if (!remark.empty()) disp_text(window, 0, row, column, remark);
        ++row;
    }
};

}  // namespace

static void add_program(info_rows& rows) {
    constexpr std::size_t longest_line = 299;
    rows.add("CWD     :", located_directory());
    rows.add("PROGRAM :", prg_main->path);
    const std::span<const std::string> arguments = prg_main->arguments;
    const std::size_t room = zorclient_mode ? longest_line : rows.window->width - value_column;
    // The first argument is left out. With no arguments the offset is 0, because subspan must not
    // begin behind the end.
    rows.add("PARAMS  :", fmt_param_list(arguments.subspan(!arguments.empty()), room));
}

static void add_screen(info_rows& rows) {
    const bool filtered = scr->grid && !scr->grid->stored_filters.empty();
    // Without a customisation there is no remark, even when the grid has stored filters; they only
    // choose between the two texts.
    rows.add("SCREEN  :", table_text(get(scr->record(), screen_rec::s_name)),
             scr->customisation
                 ? text_of(filtered ? runtime_text::filtered_screen : runtime_text::customised_screen)
                 : "");
    const object_info* const primary = primary_object(scr->routine);
    const bool own_view =
        (scr->selection && scr->selection->user_sorted) || (scr->grid && !scr->grid->filters.empty());
    rows.add("PRIMARY :", primary ? primary->layout.name : "",
             own_view ? text_of(runtime_text::user_view) : "");
    rows.add("FILE    :", primary ? vername(*primary) : "");
    rows.add("FIELD   :", helpfield ? field_name(helpfield) : "");
    rows.add("VERSION :", version_text());
}

static void add_installation(info_rows& rows) {
    constexpr int release_mark = 5;
    if (_trans_def && !_trans_def->temporary) rows.add("TR. LOG :", _trans_def->path);
    rows.add("4GL     :", text_format("%s  (C-ISAM Version)", release + release_mark));
    if (prg && !prg->customisation_file.empty()) rows.add("PCS FILE:", prg->customisation_file);
    const std::time_t now = std::time(nullptr);
    // std::ctime ends its text with a newline, so the text goes through strip_trail before it
    // becomes a row.
    rows.add("TIME    :", strip_trail(std::string_view(std::ctime(&now))));
}

// The first free row.
static int fill_window(di_window* window) {
    constexpr int copyright_mark = 4;
    disp_text(window, di_fld_bold | di_fld_dim, 0, 1, copyright + copyright_mark);
    info_rows rows{window};
    // ttyname gives null when standard error isn't a terminal; the row then has an empty value.
    const char* const terminal = ttyname(STDERR_FILENO);
    rows.add("USER    :", user_name);
    rows.add("TTY     :", terminal ? terminal : "");
    if (prg_main) add_program(rows);
    if (prg_main && scr) add_screen(rows);
    add_installation(rows);
    return rows.row;
}

// --- the key ---

static std::string ask_for_debugger(di_window* window, int row) {
    constexpr int room_for_answer = 5, longest = 199;
    const std::string_view question = text_of(runtime_text::debugger_question);
    // The line is laid out from the right edge: in a window of 78 the answer starts at column 73
    // and a question of 30 columns at 42. A question that would start left of the window isn't
    // asked, and the empty answer tells give_info so.
    const int answer_column = window->width - room_for_answer;
    const int question_column = answer_column - 1 - text_columns(question);
    if (question_column < 0) {
        press_return(window);
        return {};
    }
    disp_text(window, label_flags, row, question_column, question);
    std::array<char, longest + 1> answer{'N'};
    const int length =
        di_input_ex(window, 0, row, answer_column, answer, longest, 0, 1, window->width - answer_column - 1);
    // An empty or failed input counts as "N", which keeps it apart from a question that wasn't
    // asked.
    return length > 0 ? std::string(answer.data(), static_cast<std::size_t>(length)) : "N";
}

static std::string show_information() {
    constexpr int rows = 17, most_columns = 78;
    di_window* const window = define_window(scr ? scr->window : nullptr, di_win_dialog | di_win_popup, rows,
                                            std::min(most_columns, DISP_COLS - 2), 5, 1);
    std::string answer;
    // A window that can't be activated is still destroyed below. The rows are filled in as part of
    // the next condition, so they appear whatever the user's security; only the question depends
    // on it.
    if (!window || activate_window(window, text_of(runtime_text::information_title)) < 0) {
        info_str("Can't allocate window");
    } else if (const int free_row = fill_window(window); security >= highest_level) {
        // The question goes on the last line but one, or on the last when the rows reach that far.
        // With a height of 17, a free row of 12 gives 15 and one of 16 gives 16.
        answer =
            ask_for_debugger(window, std::max(window->height - 2, std::min(free_row, window->height - 1)));
    } else {
        press_return(window);
    }
    if (window) destroy_window(window);
    disp_flush();
    return answer;
}

// The debugger starts after the information window has been destroyed. An answer such as ";x" is
// handed to it whole, with the semicolon; a bare ";", or a word with Y or y in front, starts it
// without a command. The result is 0 when no question was asked.
int give_info() {
    const std::string answer = show_information();
    if (answer.starts_with(';') && answer.size() > 1)
        debug(0, answer);
    else if (answer.starts_with(';') || answer.starts_with('Y') || answer.starts_with('y'))
        debug(0);
    return answer.empty() ? 0 : answer[0];
}
