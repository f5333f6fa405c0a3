// Finds out whom a typed name means: an address, an address-book entry, a registered user, a login or a
// mailing list, in this order.
#include "mail/desk/picking/recipient_prompt.h"

#include <pwd.h>

#include <algorithm>

#include "dbaccess/remote/sockets.h"
#include "lib/scoped_value.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"
#include "mail/desk/message/screen_services.h"
#include "mail/desk/picking/answers.h"
#include "mail/desk/picking/mailing_lists.h"
#include "mail/desk/picking/pick_list.h"
#include "mail/oldscreen/oldscreen.h"
#include "mail/store/boxes/folders.h"
#include "mail/store/delivery/delivery.h"
#include "mail/store/services/pick_lists.h"
#include "mail/store/session.h"
#include "spool/mail/recipients.h"

using namespace oldscreen;

// Asks for an addressee on the question line and tries the answer as one kind of name after
// another until one fits. The result comes back in `who`, or, for a mailing list or several picked
// names, as marks in user_name_list while `who` stays empty. The help key leads to the grid of
// names instead, whose marks are then read. A registered user or login brings up a second question
// for the host, and backing out of that one returns to the first.
bool ret_help = false;

constexpr int answer_col = 14, answer_width = 64;

namespace {

// `ask_again` puts the first question once more; `given_up` ends get_who_to with false.
enum class outcome { found, ask_again, given_up };

}  // namespace

static void show_choice(WINDOW* window, const std::string& name, const std::string& remark) {
    wsdisplay(window, 0, question_row, answer_col, remark.empty() ? name : name + " (" + remark + ")",
              answer_width);
}

static bool has_at_sign(const std::string& address) {
    return address.find('@') != address.npos;
}

// Takes only an answer that has a host part. For a bare name `who` stays untouched, and the next
// kind is tried.
static bool take_address(const std::string& answer, addressee& who) {
    const email_name address = split_email_name(answer);
    if (address.host.empty()) return false;
    who = {address.name, address.host, ""};
    return true;
}

static bool take_book_entry(WINDOW* window, const std::string& answer, addressee& who) {
    // If the user has a private list of this name, a public entry of the same name is passed over,
    // so that it can't hide the list. A private entry with a mail address still wins over the
    // list.
    const bool is_own_list = std::ranges::any_of(user_name_list, [&](const pick_entry& known) {
        return known.is_list() && known.is_private && known.name == answer;
    });
    const auto entry = std::ranges::find_if(user_name_list, [&](const pick_entry& known) {
        return known.name == answer && smtp_host(known.address) && (known.is_private || !is_own_list);
    });
    if (entry == user_name_list.end()) return false;
    entry->selected = true;
    who = {answer, entry->address, ""};
    if (has_at_sign(who.host)) show_choice(window, answer, who.host);
    return true;
}

// `current_list` is set first, because its path names the members to be marked. The names are
// loaded anew, and the addressees are the marks; `who` keeps its empty name.
static outcome take_list(const pick_entry& list) {
    current_list = {list.name, list.is_private};
    return load_names() && select_users(current_list.path()) ? outcome::found : outcome::given_up;
}

// Anything but a typed Y counts as no: the default answer, a cancelled question and a window that
// couldn't be opened.
static bool continue_with_user() {
    const popup_window window(single_border, {7, 44, 14, 35});
    if (!window.get()) return false;
    beep();
    wdisplay(window.get(), A_DIM, 17, 38, "User name not found");
    wdisplay(window.get(), A_DIM, 19, 38, "Continue sending to this user (Y/N)?");
    std::string answer;
    return getdanswer(window.get(), 19, 75, 1, "N", answer) > 0 && (answer == "Y" || answer == "y");
}

// The order decides when a name has several meanings: a login called "staff" is taken before a
// mailing list "staff".
static outcome take_answer(WINDOW* window, const std::string& answer, addressee& who) {
    if (take_address(answer, who) || take_book_entry(window, answer, who)) return outcome::found;
    user_entry user;
    const bool registered = get_zor_user(answer, user) == 0;
    if (registered || getpwnam(answer.c_str())) {
        if (registered) show_choice(window, answer, user.comment);
        // Only a name found solely as a login goes into `unix_user`; for a registered user it
        // stays empty.
        who = {answer, "", registered ? "" : answer};
        return get_host(window, answer, who.host) ? outcome::found : outcome::ask_again;
    }
    // If the lists can't be loaded, the answer is treated like an unknown name. The same goes for
    // a public list that this user may not name.
    if (load_topics(list_topics, false)) {
        const auto list = std::ranges::find(list_name_list, folder_name(answer), &pick_entry::name);
        if (list != list_name_list.end() && (list->is_private || may_name_public_list(answer)))
            return take_list(*list);
    }
    // Filled in before the question; after a No it is worthless, and get_who_to clears `who` for
    // the next round.
    who.name = answer;
    return continue_with_user() ? outcome::found : outcome::ask_again;
}

// Several stay in the list; a single one is also the addressee.
static void take_marks(WINDOW* window, addressee& who) {
    // Precedes the copy into `who`, which thus gets the address as check_host leaves it.
    for (pick_entry& entry : user_name_list)
        if (entry.selected) check_host(entry.address);
    if (std::ranges::count_if(user_name_list, &pick_entry::selected) != 1) return;
    const pick_entry& entry = *std::ranges::find_if(user_name_list, &pick_entry::selected);
    who = {entry.name, entry.address, ""};
    show_choice(window, entry.name, has_at_sign(entry.address) ? entry.address : entry.detail);
}

// While this question is open, `ret_help` makes the help key come back as a result. The help line
// is cleared afterwards so that it doesn't stay for other questions.
static int ask_addressee(WINDOW* window, std::string& answer) {
    const scoped_value help_comes_back(ret_help, true);
    helpline = "Press <F2> to show user names";
    const int result = getdanswer(window, question_row, answer_col, answer_width, "", answer);
    helpline.clear();
    return result;
}

bool get_who_to(WINDOW* window, addressee& who) {
    clr_mail(window, question_row, question_row);
    wdisplay(window, A_DIM, question_row, 1, "Send mail to ");
    for (;;) {
        // Every round starts empty, since a rejected answer may already have filled in a name or
        // host.
        who = {};
        std::string answer;
        const int result = ask_addressee(window, answer);
        // Comes before the test for a cancelled question, which takes any result below 1 as giving
        // up. A pick without marks returns to the question.
        if (result == key_help) {
            if (!show(pick_mode::addressees)) continue;
            take_marks(window, who);
            return true;
        }
        if (result < 1 || strip_trail(answer).empty()) return false;
        const outcome taken = take_answer(window, answer, who);
        if (taken != outcome::ask_again) return taken == outcome::found;
    }
}

// False after a message.
static bool resolve_host(std::string& host) {
    // An empty host means this machine, and a mail address needs no lookup among the host names.
    if (host.empty() || smtp_host(host)) return true;
    map2lower(host);
    // The lookup gets a copy, so that `host` keeps the name as typed, in small letters, whatever
    // rhost writes into its argument.
    if (std::string full_name = host; rhost(full_name) < 0) {
        message("Host name '%s' is not known", host.c_str());
        return false;
    }
    check_host(host);
    return true;
}

bool get_host(WINDOW* window, const std::string& name, std::string& host) {
    host.clear();
    // Without a network there is nothing to ask; the empty host stands for this machine.
    if (!has_network) return true;
    get_default_host(name, host);
    wdisplay(window, A_DIM, second_question_row, 1, "Host machine");
    int result = 0;
    do {
        helpline = "Name of machine user is connected to (blank if current)";
        // The last answer is offered again as the default after an unknown host. It is passed as a
        // copy because `host` also receives the new answer.
        result = getdanswer(window, second_question_row, answer_col, answer_width, std::string(host), host);
    } while (result >= 0 && !resolve_host(strip_trail(host)));
    clr_mail(window, second_question_row, second_question_row);
    return result >= 0;
}
