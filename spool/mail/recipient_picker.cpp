// The window in which the user tags recipients, and opens mailing lists to tag some of their members.
#include <algorithm>
#include <utility>

#include "display/widgets/list_keys.h"
#include "display/widgets/owned_window.h"
#include "lib/scoped_value.h"
#include "lib/site/message_texts.h"
#include "lib/text.h"
#include "spool/mail/recipients.h"

namespace {

// Shows a list of recipients as a grid in a window, where the user tags persons or whole mailing
// lists. show_mail_help_ex opens the window and lets a `picker` run: its loop draws, reads a key
// and passes it to follow, which types ahead, tags, opens a mailing list or moves on. The mc_rev_
// calls hold the state of the grid, so it is saved and restored around each window, as open_list
// shows a second one over the first. Tags are kept in the entries and copied between a list and
// its members.
constexpr int cell_width = 25, cell_rows = 10, cell_columns = 2;
constexpr int detail_column = 17, comment_width = 30, host_width = 20, more_width = 10;
constexpr int seconds_to_type = 2;
constexpr std::size_t longest_prefix = 30;

// Works on the caller's list itself, so tags and loaded members outlast the window. `typed` is the
// beginning of a name typed so far.
struct picker {
    mail_help_list& list;
    di_window* window;
    int rows, columns;
    std::string typed = {};

    // Null when the grid stands on no entry, so callers must test it before use.
    mail_help_entry* current() const { return mc_rev_subscript() < 0 ? nullptr : &list[mc_rev_subscript()]; }
    bool on_a_list() const { return current() && current()->kind != recipient_kind::person; }
    void show(std::uint32_t flags, int row, int column, int width, const std::string& text) const {
        disp_text_sz(window, flags, row, column, text, width);
    }

    void draw_cell(bool is_current, int subscript, int row, int column) const;
    void draw_more() const;
    void open_list();
    void toggle();
    void follow(int key);
    void run();
};

}  // namespace

// A cell is drawn one column narrower than it is, which leaves a gap to the next. The first
// character is the tag, a blank if there is none, so names stay aligned.
void picker::draw_cell(bool is_current, int subscript, int row, int column) const {
    if (subscript < 0) return show(0, row, column, cell_width - 1, "");
    const mail_help_entry& entry = list[subscript];
    std::string text = (entry.tagged ? '*' : ' ') + entry.name;
    if (entry.kind != recipient_kind::person)
        text += text_format(
            " %s", lang_trans(entry.kind == recipient_kind::public_list ? common_text::public_mark
                                                                        : common_text::private_mark));
    show(is_current ? di_fld_reverse : 0, row, column, cell_width - 1, text);
    // All cells share the two lines for comment and host, so only the current one may write there.
    if (!is_current) return;
    show(0, rows - 3, detail_column, comment_width, entry.comment);
    show(0, rows - 2, detail_column, host_width, entry.host);
}

void picker::draw_more() const {
    const bool before = mc_rev_page() > 0;
    // With 45 entries and 20 to a page, page 0 has more behind it, as 20 < 45, and page 2 has not,
    // as 60 is beyond 45.
    const bool after = (mc_rev_page() + 1) * mc_rev_page_elements() < mc_rev_elements();
    const int text = before && after ? common_text::more_around
                     : before        ? common_text::more_before
                     : after         ? common_text::more_after
                                     : 0;
    disp_textf(window, 0, 0, columns - more_width - 1, "%*s", more_width, lang_trans(text));
}

// Copies missing tags too, so that untagging someone in one list reaches the other.
static void copy_tags(const mail_help_list& from, mail_help_list& to) {
    for (const mail_help_entry& source : from)
        for (mail_help_entry& target : to)
            if (same_person(source, target)) target.tagged = source.tagged;
}

void picker::open_list() {
    // Loading can add entries to `list` and so move all of them; from here on only the returned
    // reference holds. It stays good while the inner window is open, since that one works on the
    // members alone.
    mail_help_entry& entry = load_members(list, *current());
    const int kind_text =
        entry.kind == recipient_kind::public_list ? common_text::public_list : common_text::private_list;
    copy_tags(list, entry.members);
    show_mail_help_ex(entry.members, rows, columns, -1, -1,
                      text_format("%s - %s", lang_trans(kind_text), entry.name.c_str()));
    copy_tags(entry.members, list);
    mc_rev_refresh_scr();
}

void picker::toggle() {
    if (!current()) return;
    tag_mail_help(list, *current(), !current()->tagged);
    mc_rev_refresh_scr();
    // Moves on after tagging, so that repeated keys tag one entry after another; on the last one
    // it stays.
    if (mc_rev_subscript() + 1 < mc_rev_elements()) mc_rev_next_line();
}

void picker::follow(int key) {
    if (key >= ' ') {
        // The 31st character begins a new search.
        if (typed.size() >= longest_prefix) typed.clear();
        typed += static_cast<char>(key);
        mc_rev_show_subscript(find_first_mail_help(list, typed));
        return;
    }
    typed.clear();
    if (key == di_key_enter || key == di_key_lookup) return toggle();
    if (key == di_key_help && on_a_list()) return open_list();
    mc_rev_follow_key(key);
}

void picker::run() {
    int row = rows - 3;
    for (const int prompt :
         {common_text::description_label, common_text::host_label, common_text::pick_user_help})
        disp_text(window, di_fld_dim, row++, 1, lang_trans(prompt));
    start_mc_rev_array(window, 2, 1, cell_width, cell_rows, cell_columns, static_cast<int>(list.size()),
                       [this](bool is_current, int subscript, int at_row, int at_column, di_window*) {
                           draw_cell(is_current, subscript, at_row, at_column);
                       });
    mc_rev_disp_scr(0, false);
    for (;;) {
        draw_more();
        disp_move(window, mc_rev_row(), mc_rev_col());
        // Set anew in each turn, as the cursor may have moved: the help key is asked for only on a
        // mailing list, which it opens.
        const scoped_value help_key(return_help_key, static_cast<std::int16_t>(on_a_list()));
        helpline = lang_trans(common_text::type_ahead_help);
        // Only a begun name has a time limit; with nothing typed it is 0.
        temp_timeout = typed.empty() ? 0 : seconds_to_type;
        const int key = di_input_char(window);
        if (key == di_key_cancel || key == di_key_finish) return;
        follow(key);
    }
}

int show_mail_help_ex(mail_help_list& list, int rows, int columns, int row, int column,
                      std::string_view title) {
    const window_owner window = open_owned_window(0, rows, columns, row, column, title);
    if (!window) {
        dispmsg("Can't allocate a window");
        return -1;
    }
    auto outer_list = mc_rev_save();
    picker{list, window.get(), rows, columns}.run();
    // The outer window's grid must be back before its loop goes on, as its picker asks mc_rev_ for
    // the current entry.
    mc_rev_restore(std::move(outer_list));
    // Gives 1 if a person is tagged and 0 if none is; a tagged mailing list alone doesn't count.
    return count_mail_help_marked(list) > 0;
}

int show_mail_help(mail_help_list& list) {
    constexpr int rows = 16, columns = 51;
    // On a screen of 80 columns the window begins at 80 - 51 - 2 = 27; on one too narrow for it,
    // at 0.
    return show_mail_help_ex(list, rows, columns, -1, std::max(DISP_COLS - columns - 2, 0),
                             lang_trans(common_text::user_names));
}
