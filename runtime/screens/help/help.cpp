// The help keys. Pressed again and again they show, in turn, the field's help line and its documentation in
// the dictionary, or on the workstation client a topic of a help file.
#include "runtime/screens/help/help.h"

#include <cerrno>

#include "dbaccess/dbaccess.h"
#include "dbaccess/dictionary/dictionary.h"
#include "dbaccess/dictionary/dictionary_records.h"
#include "display/client/client_info.h"
#include "display/client/client_styles.h"
#include "lib/scoped_value.h"
#include "lib/site/paths.h"
#include "lib/text.h"
#include "runtime/program/runtime_texts.h"
#include "runtime/program/table_access.h"

// 0 while there is no field whose documentation could be shown.
op_link helpfield = 0;
// A help file and topic for the field. On the workstation client they come before anything in the
// dictionary.
std::string helpfield_file;
int helpfield_id = 0;
// A help_start other than 0 makes the next key begin a new round, and is then cleared. While
// dont_help is set, give_help and give_phelp return -1 and show nothing.
std::int16_t help_start = 0, dont_help = 0;

// Whether the current round has shown anything. give_next_help uses it to tell a round that may be
// repeated from a field without any help.
static bool help_given = false;
static bool documentation_had_its_turn = false;  // until the help line has had its own

constexpr int window_rows = 14, window_columns = 80, lines_per_page = 11;

// --- the program's help ---

bool program_help() {
    if (!prg || !zorclient_mode) return false;
    if (!prg->help_file.empty()) {
        di_call_help(prg->help_file, static_cast<int>(prg->help_id));
        return true;
    }
    // The topic is the name of the program's directory: /apps/sales/orders.op6 loses its file
    // name, then the slash at the end, and gives "sales". A path without a directory leaves an
    // empty name, because npos + 1 is 0, and gets the general topic.
    std::string_view folder = prg->path;
    folder.remove_suffix(base_name(folder).size());
    const std::string_view name = base_name(folder.substr(0, folder.find_last_not_of("/\\") + 1));
    di_call_help(name.empty() || name == "kvx" ? "talven" : name, 0);
    return true;
}

void add_help() {
    info_str("Sorry, this option is no longer supported.");
}

// --- the dictionary ---

static std::string dictionary_of(op_link field) {
    // The number is signed, and below 0 the field has no dictionary. 0 and 1 stand for the first
    // and second of the program's header, and any higher number for the third.
    const int number = static_cast<std::int16_t>(table_get(field, field_rec::f_dictno));
    if (number < 0) return {};
    return std::string(table_text(get(head, number == 0   ? op_header::h_dict1
                                            : number == 1 ? op_header::h_dict2
                                                          : op_header::h_dict3)));
}

// Where this site has the dictionary that lay at `path` when the program was compiled.
static std::string dict_by_basename(std::string_view path) {
    constexpr std::size_t longest = 19;
    // A variable counts only if it names a dictionary with the same base name. Otherwise the base
    // name alone is tried, cut to 19 characters.
    for (const char* variable : {"ZORDICT", "ZORUSRDICT"})
        if (std::string value = environment_text(variable); base_name(value) == base_name(path)) return value;
    return std::string(base_name(path).substr(0, longest));
}

static bool open_documentation_at(const std::string& path) {
    const scoped_value<int> only(to_open, dict_opens_documentation);
    // When too many files are open, one is closed and the opening tried again, until it succeeds,
    // fails for another reason or close_one finds nothing more to close.
    do {
        dict_trap_open_errors = 1;
        if (open_dict(path, true) >= 0) return true;
    } while ((iserrno == EMFILE || iserrno == ISERR_TOO_MANY_FILES) && close_one(1, true));
    return false;
}

static bool open_documentation(const std::string& path) {
    if (open_documentation_at(path)) return true;
    const std::string other = dict_by_basename(path);
    // The second path is tried only if it differs from the first, which has just failed.
    return !other.empty() && other != path && open_documentation_at(other);
}

// Type, field and line number form the key, which is put into the same record that get_doc fills.
// The text is therefore returned as a copy: the next call overwrites the record. The dictionary
// must be open and helpfield set.
static std::optional<std::string> documentation_line(int type, int line) {
    put(dict.doc.data(), dict_documentation::doc_type, type);
    put(dict.doc.data(), dict_documentation::doc_id, table_get(helpfield, field_rec::f_fldid));
    put(dict.doc.data(), dict_documentation::doc_line_no, line);
    if (get_doc(-1, 1) < 0) return std::nullopt;
    return std::string(get(dict.doc.data(), dict_documentation::doc_line));
}

namespace {

struct documentation {
    std::string help_file;  // on the workstation; empty: the lines are all there is
    int topic = 0;
    std::vector<std::string> lines;
};

}  // namespace

// A reference reads "TOPIC, FILE".
static documentation read_documentation() {
    constexpr int last_line = 9999;
    documentation found;
    if (const auto reference = documentation_line(dict_documentation::help_reference, 0)) {
        // "12, GUIDE.HLP" gives topic 12; the digits and then the comma are removed, and
        // "GUIDE.HLP" is left. The comma may be missing. For digits alone the limit on the removal
        // keeps it within the text, and the file stays empty.
        std::string_view rest = trimmed(*reference);
        found.topic = leading_number(rest);
        rest.remove_prefix(std::min(rest.find_first_not_of("0123456789"), rest.size()));
        found.help_file = trimmed(rest.substr(rest.starts_with(',')));
    }
    // The lines are numbered from 1 without gaps: the first missing number ends the text.
    for (int number = 1; number <= last_line; ++number) {
        auto line = documentation_line(dict_documentation::field_text, number);
        if (!line) break;
        found.lines.push_back(std::move(*line));
    }
    return found;
}

// --- its window ---

// False when the user has had enough.
static bool show_page(di_window* window, std::span<const std::string> lines) {
    disp_clear(window);
    disp_box(window, di_fld_double_line, 0, 0, window->height, window->width);
    int row = 1;
    // The text starts in column 2 and may be three characters shorter than the window, so in 80
    // columns it ends at column 78 and leaves the frame at 79 whole.
    for (const std::string_view line : lines)
        disp_text(window, di_fld_fixed_pitch, row++, 2, strip_trail(line.substr(0, window->width - 3)));
    const int key = press_return(window);
    if (key == di_key_help) program_help();
    return key >= 0;
}

static bool show_lines(std::span<const std::string> lines) {
    constexpr int top_row = 8;
    const std::string title = text_of(runtime_text::field_help_title) + std::string(field_name(helpfield));
    di_window* const window =
        define_window(scr ? scr->window : nullptr, di_win_popup, window_rows, window_columns, top_row, 0);
    // The window may exist although it could not be activated, and must then still be destroyed.
    if (!window || activate_window(window, title) < 0) {
        if (window) destroy_window(window);
        message_str("Can't allocate window for help info");
        return false;
    }
    {
        // Waiting for OK makes the display forget the field's help line.
        const scoped_value<std::string> line(oldhelpline, {});
        const scoped_value<std::int16_t> own_help_key(return_help_key, 1);
        std::size_t page = 0;
        // The lines already shown are dropped at the start of each pass: 25 lines come as pages of
        // 11, 11 and 3. Exactly 11 lines make one page, with no empty one after it.
        do {
            lines = lines.subspan(page);
            page = std::min<std::size_t>(lines.size(), lines_per_page);
        } while (show_page(window, lines.first(page)) && lines.size() > page);
    }
    destroy_window(window);
    disp_flush();
    return true;
}

// A terminal can't show a help file, and gets the lines instead.
static bool show_documentation() {
    if (zorclient_mode && !helpfield_file.empty()) {
        di_call_help(helpfield_file, helpfield_id);
        return true;
    }
    const std::string dictionary = dictionary_of(helpfield);
    if (dictionary.empty()) return false;
    if (!open_documentation(dictionary)) {
        const scoped_value<std::string> line(oldhelpline, {});
        message_str(text_of(runtime_text::no_documentation));
        return false;
    }
    const documentation found = read_documentation();
    // Closed before anything is shown, since the lines are copies and the user may leave the
    // window open for long.
    close_dict();
    if (!zorclient_mode || found.help_file.empty()) return !found.lines.empty() && show_lines(found.lines);
    di_call_help(found.help_file, found.topic);
    return true;
}

// Whether the current field's documentation was shown.
static bool doc_help() {
    // The turn is used up even if nothing can be shown, so a failing dictionary isn't opened again
    // at every key; restore_help_line gives the turn back. Without a field the turn stays unused.
    if (helpfield == 0 || std::exchange(documentation_had_its_turn, true)) return false;
    // Reading the dictionary changes iserrno, and the program must find its own value again
    // afterwards.
    const scoped_value<int> program_error(iserrno, 0);
    if (!show_documentation()) return false;
    help_given = true;
    return true;
}

// --- the keys ---

static void restore_help_line() {
    // Puts the line that was shown last back in helpline, so that the round can begin again with
    // it.
    if (!oldhelpline.empty()) {
        helpline = oldhelpline;
        help_given = true;
    }
    documentation_had_its_turn = false;
}

static int give_next_help(bool with_program_help) {
    // A new round forgets what was shown. The old line is dropped only if a new one waits;
    // otherwise it can still be brought back.
    if (std::exchange(help_start, 0)) {
        help_given = documentation_had_its_turn = false;
        if (!helpline.empty()) oldhelpline.clear();
    }
    // With a help line, the first key shows it and moves it to oldhelpline. The next finds
    // helpline empty and shows the documentation. Once there is nothing further, the line is
    // restored and shown again.
    while (helpline.empty()) {
        if (DISP_COLS >= window_columns && (doc_help() || (with_program_help && program_help()))) return 0;
        restore_help_line();
        // Clearing the flag allows one more pass, in which a field without a help line can show
        // its documentation again. If that pass brings nothing either, the message ends the loop.
        if (!std::exchange(help_given, false)) {
            info_str("Sorry, no help found on this topic");
            return 0;
        }
    }
    oldhelpline = std::exchange(helpline, {});
    info_str(oldhelpline);
    help_given = true;
    return 0;
}

int give_help() {
    return dont_help ? -1 : give_next_help(true);
}

int give_phelp() {
    // Goes the same round as give_help, but without the program's help.
    return dont_help ? -1 : give_next_help(false);
}

int give_nhelp() {
    // Gives help even while dont_help is set.
    return give_next_help(true);
}
