// The form "Find Text", and the list of the subjects that were found.
#include "lib/character_columns.h"
#include "lib/text.h"
#include "mail/desk/forms/folder_forms.h"
#include "mail/desk/forms/form_parts.h"
#include "mail/store/boxes/folders.h"

using namespace oldscreen;

// Asks what to search for and where, and later lists the hits. Each either-or choice is a pair of
// one-character texts, "*" and blank, which radio_field keeps opposite while the form runs;
// find_text_maint turns them back into flags after Accept. find_text_review draws the hits and
// passes the chosen one to `open`, then restarts the list because `open` may have removed entries.
constexpr char chosen[] = "*", not_chosen[] = " ";

namespace {

// Exactly one of its buttons is chosen.
struct radio_pair {
    // The fields of a form point at strings, so the choice is kept as text rather than as a bool.
    std::string first, second;

    explicit radio_pair(bool first_chosen)
        : first(first_chosen ? chosen : not_chosen), second(first_chosen ? not_chosen : chosen) {}
};

}  // namespace

// Whatever is not "*" counts as unmarked and yields "*".
static const char* opposite(const std::string& button) {
    return button == chosen ? not_chosen : chosen;
}

// The lambdas hold references to both strings, so the radio_pair must outlive the form. Validating
// either button gives the same pair: a marked first one blanks the second, and a blank second one
// marks the first. The order in which run_form checks them on Accept therefore makes no
// difference.
static form_field radio_field(int row, int col, std::string& button, std::string& partner, const char* help) {
    const auto validate = [&](std::string&) -> field_verdict {
        if (button.empty()) button = not_chosen;
        if (button != chosen && button != not_chosen) return refuse("Entry of <space> or '*' is mandatory");
        partner = opposite(button);
        return field_verdict::changed_others;
    };
    // Only this button changes here. Returning true has the field validated next, and the
    // validator then sets the partner.
    const auto toggle = [&] {
        button = opposite(button);
        return true;
    };
    return {row, col, 1, &button, validate, help, toggle};
}

static field_verdict textval(std::string& text) {
    return is_blank(text) ? refuse("Search text is mandatory") : field_verdict::accepted;
}

bool find_text_maint(find_request& request) {
    // The marks start from the request, so the caller decides what is chosen when the form opens.
    radio_pair folders(request.all_folders), messages(request.whole_messages);
    const form_text texts[] = {{1, 1, title_look, "Find Text"},
                               {3, 1, label_look, "Text :"},
                               {4, 1, label_look, "From :"},
                               {6, 9, title_look, "Folders"},
                               {7, 9, label_look, "[ ] All"},
                               {8, 9, label_look, "[ ] Current"},
                               {6, 29, title_look, "Messages"},
                               {7, 29, label_look, "[ ] All"},
                               {8, 29, label_look, "[ ] Subject (Faster search)"}};
    // The text and the sender are edited in place in `request`, while the two flags wait for
    // Accept. The sender has no validator and may stay empty. Each pair is passed crosswise, so
    // that either button knows its partner.
    const form_field fields[] = {
        {3, 9, 49, &request.text, textval, "Text to search for"},
        {4, 9, 34, &request.sender, {}, "Optionally restrict the search to this sender"},
        radio_field(7, 10, folders.first, folders.second, "Search all folders"),
        radio_field(8, 10, folders.second, folders.first, "Search only the current folder"),
        radio_field(7, 30, messages.first, messages.second, "Search through each message entirely"),
        radio_field(8, 30, messages.second, messages.first, "Search only through the subject line")};
    if (!run_form(12, 65, texts, fields, form_input_first)) return false;
    // One button of each pair is enough, since the other is its opposite.
    request.all_folders = folders.first == chosen;
    request.whole_messages = messages.first == chosen;
    return true;
}

void find_text_review(std::string_view text, std::vector<found_subject>& found,
                      const std::function<int(int entry)>& open) {
    // steer_review expects "Prev-scr" at next_screen + 1, so the menu must keep this order.
    enum { select, next_screen };
    constexpr int rows = 17, line_width = 71;
    const form_text texts[] = {{1, 1, title_look, "Search for '" + std::string(text) + "'"},
                               {3, 2, label_look, "Folder         Date  Time  From     Subject"}};
    menu_option menu[] = {{rows, 4, "Select", "Select a message"},
                          {rows, 11, "Next-scr", "Next screen"},
                          {rows, 20, "Prev-scr", "Previous screen"}};
    const auto line = [&](int index, int row, WINDOW* window) {
        const found_subject& entry = found[static_cast<std::size_t>(index)];
        // `entry.folder` is looked up anew for each line drawn, so it must be a valid index into
        // folder_list as that stands now.
        const std::string& folder = folder_list[static_cast<std::size_t>(entry.folder)].name;
        // The borders follow the widths in subject_columns: from 17, six columns of date lead to
        // 23, six of time to 29 and nine of sender to 38.
        show_list_line(window, row - 1, 2, line_width,
                       fitted_columns(folder, longest_folder_name) + ' ' +
                           subject_columns(entry.from_line, entry.subject_line),
                       {2, 17, 23, 29, 38});
    };
    const auto handler = [&](int choice) {
        choice = steer_review(choice, next_screen, select);
        if (choice != select || current_line("an message") < 0) return choice;
        // The size of `found` is read only after `open` has returned, because entries may be gone
        // by then; the returned index refers to the shortened list.
        const int current = open(rev_subscript());
        reload_review(static_cast<int>(found.size()), current, 0);
        return choice;
    };
    get_review({rows, 75}, texts, menu, {5, 14, static_cast<int>(found.size())}, line, handler, false);
}
