// Mail from and for programs: a message is put together here and handed to the mail sender, zorsendmail; the
// user's own mail is fetched through zormail and read line by line.
//
// Calls give 0 or -1, and show no messages.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "lib/descriptor.h"
#include "lib/piped_child.h"

// --- Writing ---

struct mail_file {
    std::string file_path;
    std::string file_name;        // shown to the recipient
    file_descriptor chosen = {};  // what the path led to when it was attached, as a place only
};

struct mail_pointer {
    std::string heading, body;
    std::vector<mail_file> parts, attachments;  // parts belong to the body
    std::vector<std::string> work_files;        // made for this message, and removed with it
    std::vector<std::string> given_files;       // removed with it too, unless it could not be sent
    bool refused = false;
};

enum class mail_conversion { none, html, text };  // of a report; none in the body means text

int mail_start(std::string_view heading);  // cancels the message before it
int mail_add_line(std::string_view text);
// A report that isn't under its path is looked for in the report directory. A failure changes nothing.
int mail_attach(std::string_view path, std::string_view name, bool into_body, mail_conversion conversion,
                bool remove);
// No recipients: the user himself. Without `discard` the message stays, and can be sent again.
int mail_send(std::string_view recipients, bool discard, bool option_g);
void mail_cancel();
// Makes another message, or none, the one being written; gives the one before.
std::unique_ptr<mail_pointer> set_mail_pointer(std::unique_ptr<mail_pointer> message);
mail_pointer* current_mail();

// Starts the mail sender, whose input is the message. Null when it can't be started, or would take a
// recipient for an option.
std::unique_ptr<piped_child> start_mail_sender(std::vector<std::string> options,
                                               const std::string& recipients);

// --- Reading ---

int mail_logon(std::string_view user);           // only the user's own name, or none, is accepted
int mail_logoff();                               // the program is done with the message that it has read last
void mail_give_back();                           // it has failed: the message is there for others
int mail_read();                                 // fetches the next message, and is done with the one before
int mail_at_end();                               // 1 or 0
std::string mail_read_line();                    // empty at the end
std::optional<std::string> mail_read_subject();  // zormail tells none
