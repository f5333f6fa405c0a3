// Making, emptying, deleting and changing folders.
#include "mail/desk/commands/folder_commands.h"

#include "lib/text.h"
#include "mail/desk/commands/subject_commands.h"
#include "mail/desk/forms/folder_forms.h"
#include "mail/desk/forms/form_parts.h"
#include "mail/desk/panes/panes.h"
#include "mail/desk/program/defaults.h"
#include "mail/desk/sending/send_screen.h"
#include "mail/oldscreen/oldscreen.h"
#include "mail/store/session.h"

using namespace oldscreen;

// Carries out the desk's commands on whole folders: adding a folder or a note, emptying, deleting
// and changing to another. Each command settles its questions first, then has the store do the
// work and brings the panes up to date. Emptying and deleting share delete_subjects with the
// subject commands, so messages may go to the deleted-mail folder instead of vanishing.
static void new_subject() {
    const std::string folder = current_folder().name;
    if (current_folder().kind == kind_inbox)
        return mail_box_message("You may not create subjects within your '%s' folder", folder.c_str());
    const bool entered = enter_note(folder);
    get_folder_topic();
    if (entered) info_str("Note entered");
}

void do_new_folder_subject() {
    const new_thing wanted = new_folder_or_subject();
    if (wanted == new_thing::subject) new_subject();
    if (wanted != new_thing::folder) return;
    const std::optional<std::string> name = new_folder_subject_maint();
    if (name && !name->empty() && create_new_folder(*name, true)) folder_added(*name);
}

static void empty_folder() {
    const subjects all = all_subjects();
    if (all.empty()) return mail_box_message("This folder has no subjects");
    if (any_unread(all) && !confirmed("Unread mail exists. Continue anyway ?")) return;
    const bool emptied = delete_subjects(all) == all.size();
    // The list is loaded again even after a partial deletion; the message appears only if every
    // subject went.
    if (get_folder_topic() && emptied)
        info_str(mailfile.type == type_folder ? "Notes emptied" : "Mail emptied");
}

static bool confirm_folder_deletion(const folder_entry& folder) {
    const char* const name = folder.name.c_str();
    // A folder of this kind is deleted without a question when check_mail finds nothing in it. The
    // folders with a role are asked about even when empty.
    if (folder.kind == kind_other)
        return !check_mail(mailfile) ||
               yes_no_box(0, text_format("'%s' folder contains subjects. Continue ?", name)) == 0;
    const char* const role = folder.kind == kind_read_mail   ? "read-mail"
                             : folder.kind == kind_sent_mail ? "sent-mail"
                                                             : "deleted-mail";
    return confirmed(text_format("WARNING: '%s' is your %s folder, Continue ?", name, role));
}

// Whether nothing is left in the folder that the deleted-mail folder should have.
static bool save_deleted_mail() {
    if (!keeps_deleted_mail()) return true;
    get_folder_topic();  // with what was filed here while it was open
    const subjects all = all_subjects();
    // An empty list is not enough: if check_mail still finds something in the file, the folder
    // must stay.
    if (all.empty()) return !check_mail(mailfile);
    return delete_subjects(all) == all.size();
}

static void remove_folder() {
    // A copy, because the name is still needed after the folder has been deleted.
    const folder_entry folder = current_folder();
    if (folder.kind == kind_inbox) return mail_box_message("The Inbox folder may not be deleted");
    if (!confirm_folder_deletion(folder)) return;
    // The order matters: the folder is deleted only after its messages have been moved. If either
    // step fails, the list is reloaded, as some messages may have left already.
    if (!save_deleted_mail() || !delete_folder(folder.name, true)) {
        get_folder_topic();
        return;
    }
    forget_default_folder(folder.name);
    remove_current_folder();
    info_str("Folder deleted");
}

void do_delete_folder_subject() {
    if (subjects_have_focus()) return do_delete_subjects();
    // In the order of the buttons. Escape gives none of these values and so does nothing, like
    // Cancel.
    enum { delete_it, empty_it, cancel };
    const int answer = ask_with_cancel("Delete the " + current_folder().name + " folder or empty it ?",
                                       {"Delete", "Delete the current folder"},
                                       {"Empty", "Empty the current folder"}, cancel);
    if (answer == delete_it) remove_folder();
    if (answer == empty_it) empty_folder();
}

void do_goto_folder() {
    const std::optional<std::string> name = show_all_folders(true, current_folder().name, false);
    if (const int index = name ? find_folder(*name) : -1; index >= 0) change_folder(index);
}
