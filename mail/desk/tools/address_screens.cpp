// The screens of the private and the public address book, and the form that adds a message's sender.
#include "lib/character_columns.h"
#include "lib/text.h"
#include "mail/desk/forms/form_parts.h"
#include "mail/desk/panes/desk_screen.h"
#include "mail/desk/tools/address_book.h"
#include "mail/desk/tools/tools.h"
#include "mail/store/boxes/mail_lock.h"

using namespace oldscreen;

// Runs the lists of the private and the public address book and the form that adds a single
// address. maintain shows a list and passes each menu choice to serve_choice, which changes
// book.entries at the review's current line and writes the book after a change. The public list is
// opened from the private one by a nested call of maintain, under a lock held until that returns.
// List and form share the checks of name and address, and both refuse an address that the book
// already has.
constexpr int name_width = 20, address_width = 53, menu_row = 23;
constexpr char name_help[] = "Full name of person", address_help[] = "Full email address of person";

static bool has(const std::string& text, char character) {
    return text.find(character) != text.npos;
}

// A ':' would end the field in the book's file.
static field_verdict fullnameval(std::string& name) {
    if (is_blank(name)) return refuse("Full name of person is mandatory");
    return has(name, ':') ? refuse("Full name of person cannot contain a ':' symbol")
                          : field_verdict::accepted;
}

// The empty test comes first because front and back need a character. '!' and '.' are refused at
// both ends like '@', while spaces only bring a warning.
static field_verdict emailaddrval(std::string& address) {
    const auto refuse_address = [](const std::string& why) {
        return refuse("Email address of person " + why);
    };
    if (strip_trail(address).empty()) return refuse_address("is mandatory");
    if (!has(address, '@')) return refuse_address("must contain an '@' symbol");
    if (has("@!.", address.front())) return refuse_address("cannot begin with an '@' symbol");
    if (has("@!.", address.back())) return refuse_address("cannot end with an '@' symbol");
    if (has(address, ':')) return refuse_address("cannot contain a ':' symbol");
    if (has(address, ' ')) {
        info_str("WARNING - The address contains spaces");
        beep();
    }
    return field_verdict::accepted;
}

// True after saying so.
static bool is_linked(const address_book& book, const std::string& address,
                      const address_book_entry* except) {
    // The entry being edited is left out through except, or correcting its name would find its own
    // address as a duplicate.
    const address_book_entry* const other = book.find(address, except);
    if (other) message_box("'" + address + "' is already linked to '" + other->name + "'");
    return other != nullptr;
}

// Needs a current line in the review; serve_choice tests for one before it corrects, removes or
// moves. The reference is into the vector, so it must not be used after an entry has been added or
// erased.
static address_book_entry& current_entry(address_book& book) {
    return book.entries[static_cast<std::size_t>(rev_subscript())];
}

// On the list's current line. False, with the entry as it was, when the user cancelled.
static bool enter_addr(WINDOW* window, address_book& book, bool is_new) {
    address_book_entry& entry = current_entry(book);
    // The form works on copies, so a cancelled one leaves the entry alone. A new entry starts with
    // an empty answer in the last field instead of a yes or no.
    std::string name = entry.name, address = entry.address, offered = is_new ? "" : yes_or_no(entry.offered);
    const auto new_address = [&](std::string& text) {
        return emailaddrval(text) == field_verdict::refused || is_linked(book, text, &entry)
                   ? field_verdict::refused
                   : field_verdict::accepted;
    };
    const int row = rev_row() - 1;
    // The fields lie over the columns of the list: column 1 plus 20 characters and a blank gives
    // 22, and 22 plus 53 and a blank gives 76.
    form_field fields[] = {
        {row, 1, name_width, &name, fullnameval, name_help, {}, is_new},
        {row,
         22,
         address_width,
         &address,
         new_address,
         std::string(address_help) + " (ann@example.com)",
         {},
         is_new},
        {row, 76, 1, &offered, yesnoval, "Include this entry into F2 user help for mailing", {}, is_new}};
    if (!enter_line(window, fields)) return false;
    entry = {name, address, offered == "Y"};
    return true;
}

// Each change is stored at once, or a hang-up would cost it.
static void add_entries(WINDOW* window, address_book& book) {
    // The book is written after each accepted entry and before the next blank one is appended, so
    // the blank isn't stored. A cancelled form leaves that blank at the end, where it is popped;
    // sorting waits until then, because new entries are typed on the last line.
    for (;; book.write()) {
        book.entries.emplace_back();
        open_last_line(static_cast<int>(book.entries.size()));
        if (!enter_addr(window, book, true)) break;
    }
    book.entries.pop_back();
    book.sort();
    reload_review(static_cast<int>(book.entries.size()), 0, 1);
}

static void remove_current_entry(address_book& book) {
    // The subscript is read before rev_remove takes the line out of the review; vector and review
    // must lose the same one.
    book.entries.erase(book.entries.begin() + rev_subscript());
    rev_remove();
    book.write();
}

static void do_move_pub_internet(address_book& private_book) {
    // A copy, because the private entry is erased below and the closing message still needs its
    // name.
    const address_book_entry entry = current_entry(private_book);
    {
        const mail_lock lock = create_pub_lock(address_book::path_of(list_scope::everybody));
        if (!lock) return;
        address_book public_book(&lock);
        if (public_book.find(entry.address)) {
            message("'%s' is already in the public database", entry.address.c_str());
            return;
        }
        public_book.entries.push_back(entry);
        // The private entry goes only after the public book is stored, so a failure leaves it in
        // place. The block ends first, and with it the public lock, before the private book is
        // written.
        if (!public_book.write()) return;
    }
    remove_current_entry(private_book);
    message("%s moved to public e-mail database", entry.name.c_str());
}

static void maintain(const mail_lock* public_lock);

static int serve_choice(WINDOW* window, address_book& book, int choice) {
    enum { add, correct, remove, next_screen, previous_screen, move_public, open_public };
    choice = steer_review(choice, next_screen, correct);
    // These three index the entries by the current line, and an empty list has none.
    if ((choice == correct || choice == remove || choice == move_public) && current_line("a record") < 0)
        return choice;
    switch (choice) {
        case add: add_entries(window, book); break;
        case correct:
            if (enter_addr(window, book, false)) book.write();
            rev_refresh_line();
            break;
        case remove:
            if (confirmed("Remove '" + current_entry(book).name + "'")) remove_current_entry(book);
            break;
        case move_public: do_move_pub_internet(book); break;
        case open_public:
            // The lock lives as long as the nested list; when it can't be had, the list isn't
            // opened.
            if (const mail_lock lock = create_pub_lock(address_book::path_of(list_scope::everybody)))
                maintain(&lock);
            break;
        default: break;
    }
    return choice;
}

static void maintain(const mail_lock* public_lock) {
    constexpr std::size_t public_options = 5;
    const bool is_private = !public_lock;
    const outer_review outer;
    const popup_window popup(no_border, full_screen);
    WINDOW* const window = popup.get();
    if (!window) return;
    display_heading(window);
    const form_text texts[] = {
        {2, 0, title_look,
         text_format("Maintain %s Internet Address Database", is_private ? "Private" : "Public")},
        {4, 1, label_look, "Name"},
        {4, 22, label_look, "E-mail Address"},
        {4, 73, label_look, "Include"}};
    print_screen_text(window, texts);
    address_book book(public_lock);
    start_rev_array(window, 6, 20, static_cast<int>(book.entries.size()), [&](int index, int row, WINDOW*) {
        const address_book_entry& entry = book.entries[static_cast<std::size_t>(index)];
        const std::string line =
            fitted_columns(entry.name, name_width) + ' ' + fitted_columns(entry.address, address_width) + ' ';
        show_list_line(window, row - 1, 1, 79, line + yes_or_no(entry.offered), {1, 22, 76, 77});
    });
    rev_disp_scr(0, 1);
    menu_option menu[] = {{menu_row, 2, "Add", "Add a new record"},
                          {menu_row, 6, "Correct", "Correct the current record"},
                          {menu_row, 14, "Remove", "Remove the current record"},
                          {menu_row, 21, "Next-scr", "Next screen"},
                          {menu_row, 30, "Prev-scr", "Previous screen"},
                          {menu_row, 39, "Move-Public", "Move this e-mail address to the public database"},
                          {menu_row, 51, "P&ublic", "Maintain the public e-mail database"}};
    // The public list ends after the fifth option, so it can neither move an entry to itself nor
    // ask for the lock that is already held.
    const menu_table options(menu, is_private ? std::size(menu) : public_options);
    wget_review(
        window, options, [&](int choice) { return serve_choice(window, book, choice); }, false);
}

void do_internet_addr() {
    maintain(nullptr);
}

void do_add_email_addr(const std::string& name, const std::string& address) {
    address_book_entry entry = {name, address};
    std::string offered = "Y";
    const form_text texts[] = {{1, 1, title_look, "Add new email address to database"},
                               {3, 1, label_look, "Full Name     :"},
                               {4, 1, label_look, "Email address :"},
                               {5, 1, label_look, "Include in F2 :"}};
    const form_field fields[] = {{3, 17, name_width, &entry.name, fullnameval, name_help},
                                 {4, 17, address_width, &entry.address, emailaddrval, address_help},
                                 {5, 17, 1, &offered, yesnoval, "Include this person in F2 user help"}};
    if (!run_form(9, 75, texts, fields, name.empty() ? form_input_first : form_menu_first)) return;
    // The book is read only after the form is accepted, so the search for a duplicate sees the
    // file as it is then, not as it was when the form opened.
    address_book book;
    if (is_linked(book, entry.address, nullptr)) return;
    entry.offered = offered == "Y";
    book.entries.push_back(entry);
    book.write();
}
