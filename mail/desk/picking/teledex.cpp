// The telephone directory's entries on the screen and in its two files: name, company and numbers on a line,
// with tabs between them.
#include "mail/desk/picking/teledex.h"

#include <algorithm>
#include <cerrno>
#include <span>
#include <utility>
#include <vector>

#include "lib/character_columns.h"
#include "lib/text.h"
#include "mail/desk/message/screen_services.h"
#include "mail/desk/picking/answers.h"
#include "mail/desk/picking/shared_files.h"
#include "mail/oldscreen/oldscreen.h"
#include "mail/store/services/pick_lists.h"
#include "mail/store/session.h"

using namespace oldscreen;

// Shows directory entries in columns, asks for their fields and writes changes back to the public
// and the private file. The column tables serve both drawing and asking, so an entry is edited
// exactly where it is shown. Each change is a pair of lines, before and after; store_changes sorts
// them by file, and with_changes applies them to the text as it is at that moment, read under the
// lock. Entries are found again by their text, not by position, so lines that others have added or
// removed meanwhile do no harm.
bool use_company = false;

namespace {

struct tel_column {
    std::string pick_entry::*text;
    int offset, width;
};
// One column stays free between fields: 0 + 20 + 1 = 21 and 21 + 15 + 1 = 37. By company it is 0 +
// 15 + 1 = 16 and 16 + 20 + 1 = 37, so the numbers stay in place in both orders.
constexpr tel_column by_name[] = {
    {&pick_entry::name, 0, 20}, {&pick_entry::detail, 21, 15}, {&pick_entry::address, 37, 40}};
constexpr tel_column by_company[] = {
    {&pick_entry::detail, 0, 15}, {&pick_entry::name, 16, 20}, {&pick_entry::address, 37, 40}};
constexpr int column_count = 3;

// Lines of a file; an empty one stands for an entry that wasn't there before, or is to go.
struct tel_change {
    bool is_private;
    std::string before, after;
};

}  // namespace

static std::span<const tel_column> shown_columns() {
    return use_company ? by_company : by_name;
}

// Also the key by which with_changes finds an entry, so the old text has to be passed exactly as
// it was loaded.
static std::string file_line(const pick_entry& entry) {
    return entry.name + '\t' + entry.detail + '\t' + entry.address + '\n';
}

void tel_heading(WINDOW* window) {
    wsdisplay(window, 0, 3, 1, use_company ? "Telephone numbers by company" : "Telephone numbers by name",
              30);
}

// The line is brought to each column's offset before the field is added: after a name of 5
// columns, 16 blanks lead up to the company at 21. This needs offsets that rise from column to
// column.
std::string tel_line(const pick_entry& entry) {
    std::string line;
    for (const tel_column& column : shown_columns()) {
        line = fitted_columns(line, static_cast<std::size_t>(column.offset));
        line += text_in_columns(entry.*column.text, static_cast<std::size_t>(column.width));
    }
    return line;
}

// Lines that no change concerns stay as they are, also those that aren't entries.
static std::string with_changes(std::string_view text, std::span<const tel_change> changes) {
    std::vector<std::pair<std::string, std::string>> lines;  // as an entry, and as it stands
    for (const mail_line line : split_lines(text)) {
        const std::vector<pick_entry> entry = parse_teledex(line, false);
        // A line that isn't an entry gets an empty key. Each line gets its newline back, so an
        // entry added behind a last line without one still starts on its own line.
        lines.emplace_back(entry.empty() ? "" : file_line(entry[0]),
                           std::string(without_newline(line)) + '\n');
    }
    for (const tel_change& change : changes) {
        auto line = std::ranges::find(lines, change.before, &decltype(lines)::value_type::first);
        // The test for an empty `before` is needed because lines that aren't entries have an empty
        // key too, and a new entry would overwrite the first of them. A changed entry that has
        // vanished from the file is added at the end; a deleted one that has vanished adds just an
        // empty text.
        if (change.before.empty() || line == lines.end()) line = lines.emplace(lines.end());
        *line = {change.after, change.after};
    }
    // A deleted line has become empty and drops out. Its key is empty as well, so with two equal
    // entries marked, the second deletion finds the second line.
    std::string result;
    for (const auto& line : lines) result += line.second;
    return result;
}

static bool store_changes(const std::vector<tel_change>& all) {
    bool stored = true;
    // Each file is changed at most once, with all its changes together, and isn't touched if it
    // has none. A failure with the public file doesn't keep the private one from being written.
    for (const bool is_private : {false, true}) {
        std::vector<tel_change> changes = all;
        std::erase_if(changes, [&](const tel_change& change) { return change.is_private != is_private; });
        if (changes.empty()) continue;
        const std::string& path = is_private ? pri_teledex_file : pub_teledex_file;
        if (change_shared_file(path, is_private ? list_scope::own : list_scope::everybody,
                               [&](const std::string& text) { return with_changes(text, changes); }))
            continue;
        dispmsg("Can't open '%s' - error %d", path.c_str(), errno);
        stored = false;
    }
    return stored;
}

// Asks for the columns from `start` on, Up going back one; false when an answer is cancelled or empty.
static bool ask_columns(WINDOW* window, int row, int col, std::span<const tel_column> columns, int start,
                        const pick_entry& defaults, pick_entry& entry) {
    // The index moves by the answer: Up in the company column goes back to the name, while Up in
    // the first column counts as cancelling. On false, `entry` may hold some of the new answers
    // already, so callers pass one they can throw away.
    for (int i = start; i < column_count;) {
        const tel_column& column = columns[static_cast<std::size_t>(i)];
        const int result = getdanswer(window, row, col + column.offset, column.width, defaults.*column.text,
                                      entry.*column.text);
        if (result < 1 && (result != key_up || i == 0)) return false;
        i += result == key_up ? -1 : 1;
    }
    return true;
}

static bool ask_new_entry(WINDOW* window, int row, pick_entry& entry) {
    constexpr int private_col = 79;
    // The first round asks for all columns. Up at the question for "private" starts the next round
    // at index 2, the numbers, and leaves the earlier fields as they are.
    for (int start = 0; ask_columns(window, row, 1, by_name, start, {}, entry); start = column_count - 1) {
        const int answer = ask_yes_or_no(window, row, private_col, "N", "Enter Y or N only");
        entry.is_private = answer == answered_yes;
        if (answer != key_up) return answer >= 0;
    }
    return false;
}

void add_tel(WINDOW* window) {
    constexpr int heading_row = 5, first_row = 6, last_row = 17;
    for (const auto& [col, heading] :
         {std::pair{1, "NAME"}, {22, "COMPANY"}, {38, "NUMBERS"}, {73, "PRIVATE"}})
        wdisplay(window, A_DIM, heading_row, col, heading);
    for (int row = first_row;; row++) {
        // Rows 6 to 17 hold 12 entries; after that the area is cleared and filled from the top
        // again.
        if (row > last_row) {
            row = first_row;
            clr_mail(window, first_row, last_row);
        }
        pick_entry entry;
        // Each entry is stored as soon as its row is complete, so cancelling a later row loses
        // only that row. The empty `before` makes it an addition.
        if (!ask_new_entry(window, row, entry) || !store_changes({{entry.is_private, "", file_line(entry)}}))
            return clr_mail(window, first_row, row);
    }
}

bool mod_tel(WINDOW* window, int row, int column, pick_entry& entry) {
    // The answers go into a copy. The entry in the list changes only after the file has, so a
    // cancelled question or failed write leaves the list as it was.
    pick_entry changed = entry;
    if (!ask_columns(window, row, column, shown_columns(), 0, entry, changed)) return false;
    if (file_line(changed) != file_line(entry) &&
        !store_changes({{entry.is_private, file_line(entry), file_line(changed)}}))
        return false;
    entry = changed;
    return true;
}

// An empty `after` removes the line. Without marks there are no changes, and neither file is
// opened.
void write_new_tel() {
    std::vector<tel_change> changes;
    for (const pick_entry& entry : teledex_list)
        if (entry.selected) changes.push_back({entry.is_private, file_line(entry), ""});
    store_changes(changes);
}
