// Starting the diary and the conversation program, and the transfer of subjects to the user's PC.
#include "mail/desk/commands/hand_offs.h"

#include <unistd.h>

#include <cerrno>
#include <utility>

#include "curses/extras.h"
#include "curses/pc_transfer.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/values/dates.h"
#include "mail/desk/commands/subject_commands.h"
#include "mail/desk/forms/attachment_forms.h"
#include "mail/desk/forms/form_parts.h"
#include "mail/desk/message/screen_services.h"
#include "mail/desk/panes/panes.h"
#include "mail/oldscreen/oldscreen.h"

using namespace oldscreen;

// Starts the programs beside the mail desk and sends subjects as one file to the PC of the
// terminal. The programs run as children from the talvenbin directory, the diary after a check
// that it is there. A transfer chooses the subjects, asks for a name, reads the texts and gives up
// the screen while the data goes out; afterwards the subjects may be marked as read.
static void do_diary(std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), talvenbin + "zordiary");
    if (access(arguments[0].c_str(), F_OK) == 0) {
        do_mail_child(arguments, false);
    } else {
        message_str("This installation has no diary program");
    }
}

void do_appointments() {
    // The diary's reminders: "Diary entry for Sunday March 14 2004"
    const std::string subject = topic_list.empty() ? "" : subject_text(current_message());
    if (!subject.starts_with("Diary entry for")) return do_diary({});
    const std::string month(word_of(subject, 4)), day(word_of(subject, 5)), year(word_of(subject, 6));
    const int number = english_month(month);
    // Words count from 0, so the subject above gives month 4, day 5 and year 6, and the diary gets
    // 14/3/2004. A month that english_month doesn't know is passed on as written.
    do_diary({"-d", day + '/' + (number == 0 ? month : std::to_string(number)) + '/' + year});
}

void do_todo() {
    do_diary({"-t"});
}

void do_write() {
    do_mail_child({talvenbin + "zorwrite"}, false);
}

void do_wall() {
    do_mail_child({talvenbin + "zorwrite", "-a"}, true);
}

static bool can_transfer() {
    constexpr double last_version_without_transfers = 2.0;
    if (zorterm_version() <= last_version_without_transfers &&
        !confirmed("WARNING - ZORTERM does not support file transfers, Continue ?"))
        return false;
    if (hooks.x_windows()) message_box("This option is not available while running under XWindows");
    return !hooks.x_windows();
}

static bool send_to_pc(const std::string& name, const subjects& chosen) {
    std::string content;
    for (const mail_msg* message : chosen) content.append(message->separator).append(message->text());
    info_msg("Transfer In Progress (%ld bytes) - Please wait ...", static_cast<long>(content.size()));
    // Curses must let go of the terminal and its pending output must be out before the transfer
    // uses the same line.
    tmp_endwin();
    flush_terminal();
    const bool written = transfer_to_pc(name, std::move(content));
    // Kept at once, since the screen calls that follow may change errno.
    const int error = errno;
    wrefresh(curscr);
    clrmsg();
    if (!written) message("Error writing to '%s' (errno=%d)", name.c_str(), error);
    return written;
}

void send2zorterm() {
    if (!can_transfer()) return;
    if (topic_list.empty()) {
        message_box("This folder has no subjects");
        return;
    }
    subjects chosen = subjects_have_focus() ? tagged_subjects() : all_subjects();
    // Decided before the current message is filled in below; afterwards an untagged choice would
    // look like a tagged one.
    const pc_subjects which = !subjects_have_focus() ? pc_subjects::all
                              : chosen.empty()       ? pc_subjects::current
                                                     : pc_subjects::tagged;
    if (chosen.empty()) chosen = {&current_message()};
    const std::optional<std::string> name = pc_name_maint(current_folder().name, which);
    // fetched ends its list before the first text that can't be read, so a difference means an
    // incomplete set, and nothing is sent.
    if (!name || name->empty() || fetched(chosen) != chosen) return;
    const char* const question = which == pc_subjects::current ? "Update subject at a 'read' status"
                                                               : "Update subject(s) at a 'read' status";
    // The question comes only after a successful transfer, so a failed one leaves each status as
    // it was.
    if (send_to_pc(*name, chosen) && confirmed(question))
        for (mail_msg* message : chosen) change_status_subject(mailfile, *message, true);
    get_folder_topic();
}
