// Handing a message to one recipient: into his mailbox, to the mail transfer program, or to the mail daemon
// of his machine. A message is a text of its own header lines, an empty line and the body; delivery adds the
// separator and the lines Date, From and To.
#pragma once

#include <string>
#include <string_view>

// The recipients of a message are `unix_user` and the selected entries of `user_name_list`.
extern std::string unix_user;
extern std::string sender_name;  // empty: the user
extern bool send_reg;            // registered mail
extern bool not_to_self;
extern bool check_for_host;  // the command-line sender looks up home hosts

// True only when the whole message is with the recipient or his program; says why not. `with_copies` adds the
// "Cc:" lines that name the other recipients.
bool write_mail(std::string_view recipient, std::string host, std::string_view text, bool with_copies);
bool send_ack(std::string_view user, std::string host, std::string_view subject_line);

// "Status: N", or G with `send_reg`, after the subject; in place of one that stands there already.
void add_in_status(std::string& text);
std::string gen_to(std::string_view name, std::string_view host);  // the "To:" lines of the sender's copy
std::string gen_cc(std::string_view recipient, std::string_view host);

struct address_parts {
    std::string name, host;
};
// As `write_mail` takes them: the host begins at the first '@', '!' or '.', and is empty when there is none.
address_parts parts_of_address(const std::string& address);

bool smtp_host(std::string_view text);  // has the form of an Internet or UUCP address
// A name and its host as one address. The host may be the rest of one ("@host"), a whole one, or a name.
std::string mail_address(std::string_view name, std::string_view host);
bool check_host(std::string& host);  // true for another machine; else the host is cleared
void get_default_host(std::string_view user, std::string& host);  // his home mail host, if another machine

bool has_forward_file(const std::string& user);
bool is_smtp_forward(std::string_view line);
std::string check_forward(const std::string& user);  // the address in the first line of his mailbox

bool signal_user(const std::string& user);  // tells one of his sessions of new mail
