// Runs the desk's forms, edits the lines of its lists in place, and draws them.
#include "mail/desk/forms/form_parts.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "curses/extras.h"
#include "lib/ascii.h"
#include "lib/character_columns.h"
#include "lib/scoped_value.h"
#include "lib/text.h"
#include "mail/store/message/charsets.h"
#include "mail/store/message/message.h"

using namespace oldscreen;

// Provides what the desk's forms and lists have in common: validators' helpers, running a form,
// editing a list line in place, drawing it and moving through a list. run_form wraps each field
// with watched_field, which remembers the text that last passed, so that Accept can check the
// rest. enter_line takes the fields of one line in turn through edit_field and redraws each with
// show_list_line. The review functions act on the current list, which reload_review restarts with
// its old rows and drawing function.
bool is_blank(std::string_view text) {
    return trimmed(text).empty();
}

field_verdict refuse(const std::string& reason) {
    message_str(reason);
    return field_verdict::refused;
}

// Both refusals return the verdict, so a validator can report and leave in one statement.
field_verdict refuse_in_box(const std::string& reason) {
    message_box(reason);
    return field_verdict::refused;
}

field_verdict yesnoval(std::string& text) {
    if (is_blank(text)) return refuse("Data entry is mandatory");
    map2upper(text);
    // Only the first letter counts, so "yes" passes as "YES". The blank test above guarantees that
    // there is a first letter.
    return text[0] == 'Y' || text[0] == 'N' ? field_verdict::accepted : refuse("Enter a 'Y' or 'N' only");
}

bool confirmed(const std::string& question) {
    constexpr int yes = 0, no = 1;
    // Any result but yes counts as No, however the box was left.
    return yes_no_box(no, question) == yes;
}

// `passed` follows the text that the validator accepted last.
static wscreen_field watched_field(const form_field& field, std::optional<std::string>& passed) {
    wscreen_field watched = {field.row + 1, field.col + 1, field.text, field.width + 1};
    watched.help = field.help;
    // The lambdas keep references to `field` and `passed`, so both must stay where they are while
    // the form runs.
    watched.validate = [&](std::string& text) {
        const field_verdict verdict = field.validate ? field.validate(text) : field_verdict::accepted;
        // Stored after validating, because the validator may have tidied the text. A refusal
        // leaves the earlier accepted text in place.
        if (verdict != field_verdict::refused) passed = text;
        return verdict;
    };
    if (field.pick) watched.pick = [&](int) { return field.pick() ? 1 : 0; };
    return watched;
}

bool run_form(int rows, int cols, text_table texts, std::span<const form_field> fields, form_mode mode) {
    enum { accept, correct };
    // Sized once and never grown, since each watched field refers to its own element.
    std::vector<std::optional<std::string>> passed(fields.size());
    std::vector<wscreen_field> table;
    for (std::size_t i = 0; i < fields.size(); i++) table.push_back(watched_field(fields[i], passed[i]));
    menu_option menu[] = {{rows, 1, "Accept", "Accept the current values"},
                          {rows, 1, "Correct", "Correct the current values"}};

    // Escape leaves a field for the menu whatever stands in it, so Accept looks at what has not passed yet.
    const auto handler = [&](WINDOW* window, field_table shown, int choice) -> int {
        if (choice == correct) wget_screen(window, shown, false);
        // Accept and key_finish go on to the checks. Escape ends the form, and anything else keeps
        // it open.
        if (choice != accept && choice != key_finish) return choice == key_escape ? choice : stay;
        for (std::size_t i = 0; i < shown.size(); i++) {
            // If "Sent" had passed and was then changed to "Sen" and left with Escape, the texts
            // differ and "Sen" is validated now. A field never entered has no passed text and is
            // validated as well.
            if (passed[i] == *shown[i].text || shown[i].validate(*shown[i].text) != field_verdict::refused)
                continue;
            // The validator may have changed the text it refused, so the fields are drawn again.
            wshow_screen(window, shown);
            return stay;
        }
        return accept;
    };
    return get_form({rows, cols}, texts, table, menu, handler, mode) == accept;
}

static int edit_field(WINDOW* window, const form_field& field) {
    const int row = window->beg_row + field.row + 1, col = window->beg_col + field.col + 1;
    // The help key and the mouse are handed back as keys only where there is a picker to open;
    // both settings return to their old values on leaving.
    const scoped_value help_comes_back(return_help_key, field.pick != nullptr);
    const scoped_value mouse(x_mouse_allowed, field.pick != nullptr);
    wsdisplay(window, und_attr(), row, col, *field.text, field.width);
    helpline = field.help;
    const int result = get_input(window, row, col, *field.text, field.width, field.mandatory);
    if (result > 0) strip_trail(*field.text);
    return result;
}

bool enter_line(WINDOW* window, std::span<form_field> fields) {
    // The loop has no step of its own: `continue` asks for the same field again.
    for (std::size_t i = 0; i < fields.size();) {
        form_field& field = fields[i];
        int key = edit_field(window, field);
        if (field.pick && (key == key_help || key == key_mouse_click)) {
            if (!field.pick()) continue;
            // A successful pick counts as Enter, so the picked text is validated like a typed one.
            key = key_enter;
        }
        // The strings keep what was typed so far, so callers that need a cancel must pass copies,
        // as enter_attach does.
        if (key == key_escape || key == key_back) return false;
        if (key >= key_enter) {
            if (field.validate && field.validate(*field.text) == field_verdict::refused) continue;
            field.mandatory = false;
            i++;
        } else if ((key == key_up || key == key_left) && i > 0) {
            // Going back skips validation, but the field is checked when the user comes forward
            // through it again.
            i--;
        } else if (key != key_mouse_pressed && key != key_mouse_released) {
            beep();
        }
        show_list_line(window, field.row, field.col, field.width, *field.text);
    }
    return true;
}

void show_list_line(WINDOW* window, int row, int col, int width, std::string_view text,
                    std::initializer_list<int> borders) {
    std::string shown(text);
    // Tabs and other control characters would upset the columns, so each becomes one blank.
    std::ranges::replace_if(shown, is_below_blank, ' ');
    wsdisplay(window, oldscreen::norm_attr(), window->beg_row + row + 1, window->beg_col + col + 1, shown,
              width);
    if (!_draw_data_borders) return;
    // The border is added to the cell as it stands, so the text has to be drawn first.
    for (const int border : borders)
        put_cell(window, row, border, window->line[static_cast<std::size_t>(row)][border] | A_LEFT_BORDER);
    wrefresh(window);
}

std::string subject_columns(std::string_view from_line, std::string_view subject_line) {
    enum { sender = 1, month = 3, day, time };
    // In "From joe Mon Jan 5 10:20:30" word 1 is the sender and words 3 to 5 the date and time,
    // which come out as "Jan5  10:20 " before the sender.
    const auto word = [&](int index) { return std::string(word_of(from_line, index)); };
    std::string subject = decode_mail_words(first_line(subject_line));
    // Nine characters go without a look at them, so the line must begin with "Subject: ".
    subject.erase(0, std::string_view("Subject: ").size());
    return text_format("%3.3s%-2.2s %-5.5s ", word(month).c_str(), word(day).c_str(), word(time).c_str()) +
           fitted_columns(word(sender), 8) + ' ' + std::string(without_newline(subject));
}

// A click on an entry turns into `on_click`, and one elsewhere into `stay`. Negative choices are
// keys that move the list. A negative `next_screen` says that the menu has no paging entries.
int steer_review(int choice, int next_screen, int on_click) {
    if (choice == key_mouse_click) return rev_elements() > 0 && rev_mouse() >= 0 ? on_click : stay;
    if (choice < 0)
        move_review(choice);
    else if (next_screen >= 0 && choice == next_screen)
        move_review(key_finish);
    else if (next_screen >= 0 && choice == next_screen + 1)
        move_review(key_back);
    return choice;
}

int current_line(const char* thing) {
    if (rev_subscript() >= 0 && rev_subscript() < rev_elements()) return rev_subscript();
    message_box(text_format("You are not positioned on %s", thing));
    return -1;
}

// `list` must live until start_rev_array has taken the host, rows and drawing function from it.
void reload_review(int elements, int current, int placement) {
    const std::unique_ptr<rev_array_ctl> list = rev_save();
    ::start_rev_array(list->host, list->first_row, list->last_row, elements, list->line);
    rev_disp_scr(current, placement);
}

void open_last_line(int elements) {
    const std::unique_ptr<rev_array_ctl> list = rev_save();
    // With rows 5 to 14 the difference is 9: ten elements go straight to the last one, while nine
    // start at the top and step down eight times.
    if (elements > list->last_row - list->first_row) return reload_review(elements, elements - 1, -1);
    reload_review(elements, 0, 1);
    for (int line = 1; line < elements; line++) rev_next_line();
}
