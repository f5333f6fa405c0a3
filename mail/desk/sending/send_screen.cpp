// The dialogue of sending: the addressee, the editor, and the menu that follows it.
#include "mail/desk/sending/send_screen.h"

#include <ctime>
#include <functional>
#include <vector>

#include "lib/site/user_registration.h"
#include "lib/text.h"
#include "mail/desk/editor/editor.h"
#include "mail/desk/forms/attachment_forms.h"
#include "mail/desk/forms/folder_forms.h"
#include "mail/desk/forms/form_parts.h"
#include "mail/desk/message/screen_services.h"
#include "mail/desk/panes/desk_screen.h"
#include "mail/desk/picking/answers.h"
#include "mail/desk/picking/pick_list.h"
#include "mail/desk/sending/outgoing_text.h"
#include "mail/desk/sending/recipients.h"
#include "mail/oldscreen/oldscreen.h"
#include "mail/store/boxes/folders.h"
#include "mail/store/delivery/delivery.h"
#include "mail/store/message/attachments.h"
#include "mail/store/message/header_fields.h"
#include "mail/store/message/mime.h"
#include "mail/store/services/news.h"
#include "mail/store/services/pick_lists.h"
#include "mail/store/session.h"

using namespace oldscreen;

namespace {

// Takes a message from its addressee through the editor to delivery, and files notes and news
// items written in the same editor. The three senders fill a draft for send_mail; write_and_send
// settles the recipients, opens the editor on a starting text and leaves the rest to
// run_send_menu, which loops until the draft is sent or its cancelling is confirmed. The names
// must be loaded before the addressee is settled, as he may be marked in user_name_list. Notes and
// news have no recipients and bypass the draft.
constexpr int menu_row = 22;

// The original is null for a new message, so the kind has to be tested before it is used. It
// points to the caller's message, which must outlive the whole dialogue.
struct draft {
    edit_kind kind;
    const mail_msg* original = nullptr;  // of a reply or a forward
    addressee who = {};
    text_buffer buffer = {};
    std::vector<outgoing_file> files = {};
    int encoding = attach_as_mime;
};

// The values are positions in sendmailmenu, as run_send_menu compares them with what wget_mode
// returns; a new option must go to the same place in both.
enum send_choice { send_plain, send_registered, other_users, copy_to_folder, cancel, edit_again, attach };

}  // namespace

static menu_option sendmailmenu[] = {
    {menu_row, 1, "Send", "Send the mail"},
    {menu_row, 6, "send-&Registered", "Send and register the mail"},
    {menu_row, 22, "other-users", "Send to other users"},
    {menu_row, 34, "copy-to-&Folders", "Copy the mail to a folder"},
    {menu_row, 50, "Cancel", "Cancel the current edit session"},
    {menu_row, 57, "Edit", "Edit the mail contents"},
    {menu_row, 62, "Attachment", "Attach a file (text or binary) to the mail"}};

static std::string own_separator() {
    return separator_line(user_name, std::time(nullptr));
}

static bool forwards_mime(const draft& mail) {
    return mail.kind == edit_kind::forward && is_mime_message(mail.original->text());
}

static std::string written_text(const draft& mail) {
    const std::string text = text_of(mail.buffer);
    // It has to come before the general test for a forward, which would return the editor's text
    // alone.
    if (forwards_mime(mail)) return forwarded_mime_text(text, mail.original->text());
    if (mail.kind == edit_kind::forward) return text;
    return with_header_end(mail.kind == edit_kind::reply ? with_original_subject(text, *mail.original)
                                                         : text);
}

// Made anew from the editor's text for each try, so that a second one finds nothing of the first.
// None, after a message, when a file can't go along: the user is to decide whether it goes without.
static std::optional<std::string> outgoing_text(const draft& mail) {
    std::string text = written_text(mail);
    if (!forwards_mime(mail)) text = tidy_header_blocks(text, mail.kind == edit_kind::forward);
    add_in_status(text);
    text = quote_separators(text);

    // All files are checked before the first one is attached; a single refusal gives up the whole
    // text, and the user gets back to the menu with the draft as it was.
    for (outgoing_file file : mail.files)
        if (attachfileval(file.path) != field_verdict::accepted) return std::nullopt;
    const auto announce = [](const outgoing_file& file) {
        info_msg("Attaching %s to the mail...", file.path.c_str());
    };
    if (!add_in_attachments(text, mail.files, mail.encoding, announce)) return std::nullopt;
    if (is_mime_message(text)) move_separators_behind_fields(text);
    return text;
}

// Without the dates and boundaries that are new at each try.
static std::string users_part(const draft& mail) {
    std::string written = text_of(mail.buffer);
    // The paths count as written too: a retry after attaching another file gives a new string, so
    // deliver_to_all writes again to those who had the message without it.
    for (const outgoing_file& file : mail.files) written += file.path + '\n';
    return written;
}

static bool send_draft(const draft& mail, bool registered) {
    send_reg = registered;
    std::optional<std::string> outgoing = outgoing_text(mail);
    if (!outgoing || !deliver_to_all(mail.who, *outgoing, users_part(mail))) return false;
    std::string& text = *outgoing;
    // From here on everybody has his copy, so the result is true whether or not one is kept in the
    // sender's own folder.
    if (uo.sent_mail.empty()) return true;
    if (const mail_line status = get_mail_field(text, "status", arpa_status); !status.empty())
        free_mail_field(text, status);
    write_note(uo.sent_mail, own_separator() + gen_to(mail.who.name, mail.who.host) + text);
    return true;
}

static void copy_draft(const draft& mail) {
    const std::optional<std::string> folder = show_copy_folders();
    if (folder && access_folder(*folder, true) && write_note(*folder, own_separator() + written_text(mail)))
        info_msg("Mail copied to %s folder", folder->c_str());
}

static void pick_other_users() {
    // The marks are the result: deliver_to_all reads them from user_name_list at the next send.
    // The loop takes every marked entry, also those that were marked earlier.
    if (!show(pick_mode::addressees, true)) return;
    for (pick_entry& entry : user_name_list)
        if (entry.selected) check_host(entry.address);
}

// Any answer but yes keeps the mail, except when must_backout is set: then it counts as confirmed,
// or the menu loops would go on asking.
static bool confirm_cancel(WINDOW* window) {
    constexpr int answer_col = 52;
    wdisplay(window, A_DIM, second_question_row, 1, "Are you sure you want to cancel the current mail ?");
    if (ask_yes_or_no(window, second_question_row, answer_col, "N", "Enter Y or N") == answered_yes)
        return true;
    clr_mail(window, second_question_row, second_question_row);
    return must_backout != 0;  // nobody is there to answer
}

// Keys that a menu may hand back without a choice having been made; the menus here ignore them, or
// a mouse click would bring the question about cancelling.
static bool only_moves(int key) {
    return key == key_up || key == key_down || key == key_mouse_pressed || key == key_mouse_released ||
           key == key_mouse_click;
}

static bool run_send_menu(WINDOW* window, draft& mail) {
    for (;;) {
        clr_mail(window, menu_row, menu_row);
        switch (const int choice = wget_mode(window, sendmailmenu, send_plain, true)) {
            case send_plain:
            case send_registered:
                // A failed send stays in the loop with the draft intact, so the user can edit it,
                // change the attachments or try again; served keeps a retry of the same text from
                // reaching anybody twice.
                if (send_draft(mail, choice == send_registered)) return true;
                break;
            case other_users: pick_other_users(); break;
            case copy_to_folder: copy_draft(mail); break;
            case edit_again: enter_mail(window, mail.buffer, edit_kind::again); break;
            case attach: attach_mime_maint(mail.files, mail.encoding); break;
            default:
                if (!only_moves(choice) && confirm_cancel(window)) return false;
        }
    }
}

static void show_reply_address(WINDOW* window, const addressee& who) {
    user_entry registration;
    // The registered comment is shown in brackets in place of the host, and only for a registered
    // user who has one; otherwise name and host are joined as they are.
    const bool has_name =
        !smtp_host(who.host) && get_zor_user(who.name, registration) == 0 && !registration.comment.empty();
    wdisplay(window, A_DIM, menu_row, 1, "Reply to ");
    wsdisplay(window, 0, menu_row, 10, who.name + (has_name ? " (" + registration.comment + ")" : who.host),
              64);
}

// False when the user cancels.
static bool ask_about_forwarders(draft& mail) {
    if (get_mail_field(mail.original->text(), ">>from", arpa_from_date).empty()) return true;
    const int answer = yes_no_box(0, "Do you want to reply to all the forwarded people ? ");
    if (answer == 0) {
        select_forwarded_people(*mail.original);
        mail.who.name.clear();
    }
    return answer != key_escape;
}

static bool find_recipients(WINDOW* window, draft& mail) {
    if (!load_names()) return false;
    if (mail.kind != edit_kind::reply) return get_who_to(window, mail.who) && settle_addressee(mail.who);
    // A reply address without a host is completed before it is shown. It is shown before
    // settle_addressee, which empties who when the addressee is marked in the list.
    if (mail.who.host.empty()) get_default_host(mail.who.name, mail.who.host);
    show_reply_address(window, mail.who);
    return settle_addressee(mail.who) && ask_about_forwarders(mail);
}

static bool write_and_send(draft& mail) {
    const popup_window screen(no_border, full_screen);
    if (!screen.get()) return false;
    display_heading(screen.get());
    if (!find_recipients(screen.get(), mail)) return false;
    mail.buffer = mail.kind == edit_kind::reply     ? start_reply(*mail.original)
                  : mail.kind == edit_kind::forward ? start_forward(*mail.original)
                                                    : subject_only();
    enter_mail(screen.get(), mail.buffer, mail.kind);
    return run_send_menu(screen.get(), mail);
}

static bool send_mail(draft mail) {
    const bool sent = write_and_send(mail);
    // Needed after a failure or a cancel too, since marks and deliveries are shared state: the
    // next message would go to the old marks, and an equal text would count as delivered already.
    forget_recipients();
    if (sent) info_str("Mail sent");
    return sent;
}

bool send_new_mail() {
    return send_mail({edit_kind::new_message});
}

bool send_forward(const mail_msg& original) {
    return send_mail({edit_kind::forward, &original});
}

bool send_reply(const mail_msg& original) {
    const reply_address address = get_reply_to(original);
    return send_mail({edit_kind::reply, &original, {address.reply_to, address.host, ""}});
}

// Writes a text that goes to nobody; `store` says why it failed.
static bool write_and_store(text_buffer buffer, edit_kind kind,
                            const std::function<bool(const std::string&)>& store) {
    // The buffer is a copy, so the editor doesn't touch the caller's text, which edit_note
    // compares with the result.
    const popup_window screen(no_border, full_screen);
    if (!screen.get()) return false;
    display_heading(screen.get());
    enter_mail(screen.get(), buffer, kind);
    return store(text_of(buffer));
}

static bool is_written(const std::string& text) {
    // An untouched subject line isn't a text either, so a note or news item that was only opened
    // is neither filed nor posted.
    return !trimmed(text).empty() && trimmed(text) != trimmed(text_of(subject_only()));
}

// False when the user cancels, or has written nothing.
static bool write_and_post() {
    enum { post, cancel_news, edit_news };
    static menu_option menu[] = {{menu_row, 1, "Send", "Send the news item to everybody"},
                                 {menu_row, 6, "Cancel", "Cancel the current edit session"},
                                 {menu_row, 13, "Edit", "Edit the news item"}};
    const popup_window screen(no_border, full_screen);
    if (!screen.get()) return false;
    display_heading(screen.get());
    text_buffer buffer = subject_only();
    enter_mail(screen.get(), buffer, edit_kind::new_note);
    // Asked again after each edit: a user who empties the text leaves without a question. A failed
    // write_news, a refused cancel or a mere move brings the menu back.
    while (is_written(text_of(buffer))) {
        clr_mail(screen.get(), menu_row, menu_row);
        const int choice = wget_mode(screen.get(), menu, post, true);
        if (choice == edit_news)
            enter_mail(screen.get(), buffer, edit_kind::again);
        else if (choice == post ? write_news(with_header_end(text_of(buffer)))
                                : !only_moves(choice) && confirm_cancel(screen.get()))
            return choice == post;
    }
    return false;
}

void enter_news() {
    if (write_and_post()) info_str("News entered");
}

bool enter_note(const std::string& folder) {
    return write_and_store(subject_only(), edit_kind::new_note, [&](const std::string& text) {
        return is_written(text) && write_note(folder, own_separator() + with_header_end(text));
    });
}

std::optional<std::string> edit_note(std::string_view text) {
    // Stays empty when no window opens, because then the callback that sets it doesn't run.
    std::optional<std::string> edited;
    const text_buffer before = note_text(text);
    write_and_store(before, edit_kind::note, [&](const std::string& result) {
        // The editor can't be cancelled, and merely showing a text has cut its long lines.
        edited = strip_trail(std::string_view(result)) == strip_trail(std::string_view(text_of(before)))
                     ? std::string(text)
                     : with_header_end(result);
        return true;
    });
    return edited;
}
