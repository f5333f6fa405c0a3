// An open mailbox or folder, on this machine or with the mail daemon: reading it, marking its messages and
// writing it back. Nothing is locked while it is open.
//
//   mailbox box = inbox();  read_mail(box);  delete_subject(box, box.messages.front(), true);
//   rewrite_mail(box);
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "mail/store/message/message.h"

class mail_lock;

struct mailbox {
    mail_type type = type_mailbox;
    std::string path;
    std::string folder;  // a folder's name
    bool with_daemon = false;
    mail_list messages;       // in the file's order
    std::size_t arrived = 0;  // how many of them the last rewrite found new
};

// Not read yet.
mailbox inbox();        // where the user is at home
mailbox local_inbox();  // on this machine, wherever he is at home
mailbox folder_box(std::string_view name);
mailbox mailbox_at(const std::string& path);

bool check_mail(const mailbox& box);  // whether it holds anything
// Replaces `messages`. False when it can't be read, which it says, or is missing or empty. `held`: the
// caller has the lock and keeps it.
bool read_mail(mailbox& box, mail_lock* held = nullptr);
// Brings a message's text up to date from the daemon; nothing to do for a local one.
bool read_subject(mailbox& box, mail_msg& message, bool verbose);

// The bytes by which the file's next reader knows a message again.
std::string_view identity_of(const mail_msg& message);

// Sets the status to "R" and the flag `mail_was_read`, and acknowledges registered mail.
void change_status_subject(mailbox& box, mail_msg& message, bool verbose);
void delete_subject(mailbox& box, mail_msg& message, bool verbose);  // also marks it read
void acknowledge_if_registered(const mail_msg& message);             // never under a lock: it delivers mail
// Gives a message a new text and the flag `mail_edited`; the daemon is told.
bool replace_subject(mailbox& box, mail_msg& message, std::string text);
// Whether the text stands in one of its lines, in any case; the daemon is asked for its messages.
bool subject_contains(mailbox& box, const mail_msg& message, std::string_view text);

// Writes the messages back, without those marked deleted, and with what others did meanwhile: messages that
// arrived join the list, those that another process removed leave it. Flags are cleared. Pointers to messages
// are to be taken anew. False after a message; file and list are then as they were.
bool rewrite_mail(mailbox& box, mail_lock* held = nullptr);
// The same for an Inbox, out of which the messages that were read in this session go to that folder, if it
// has a name. What another desk has filed meanwhile is not filed again.
bool rewrite_inbox(mailbox& box, const std::string& folder);
// Moves messages to a folder. They leave the file at once, so that no other desk files them too, and the list
// with the next rewrite. Gives how many have moved, from the first on.
std::size_t move_messages(mailbox& box, std::span<mail_msg* const> chosen, const std::string& folder);

// For the start of the desk, after `claim_notedir`: interrupted changes to public files are finished, what an
// interrupted rewrite left becomes the folder "Recovered", and mail of a private Inbox moves to the system's
// mailbox once there is one.
void recover_mail();
void move_private_inbox();
