// Whom mail can go to: the registered users, the mailing lists and the address books, read into one pick list
// in which the chosen ones are tagged.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "spool/mail/diary_files.h"

enum class recipient_kind { person, public_list, private_list };
struct mail_help_entry {
    recipient_kind kind = recipient_kind::person;
    bool tagged = false;
    bool pager = false;  // a user whose comment is "pager"
    std::string name = {};
    std::string comment = {};
    std::string host = {};                      // a user's home mail host, or an address book's address
    std::vector<mail_help_entry> members = {};  // of a list that was chosen: copies of theirs
};
using mail_help_list = std::vector<mail_help_entry>;

// A list may be called like one of its members, and two address books may have a name in common.
inline bool same_person(const mail_help_entry& a, const mail_help_entry& b) {
    return a.kind == b.kind && a.name == b.name && a.host == b.host;
}

// --- The files ---

// A line of ".internet": "name:address", with ":Y" behind it when pick lists offer it.
struct address_book_entry {
    std::string name, address;
    bool offered = false;
};
inline constexpr char address_book_file[] = ".internet";
inline constexpr char mail_list_prefix = 'L';  // before a list's name in the name of its file

// Locks and half-written copies stand beside the mail store's files, and are no lists, folders or mailboxes.
bool is_working_file(std::string_view name);

std::vector<address_book_entry> parse_address_book(const std::string& text);
// These three give false when there is nothing to read from. The last two append to what the caller has.
bool read_address_book(const std::string& path, std::vector<address_book_entry>& entries);
bool read_mail_list_names(const std::string& directory, std::vector<std::string>& names);  // in no order
bool read_mail_list(const std::string& path, std::vector<std::string>& members);

// --- The pick list ---

enum mail_help_source {
    mail_help_users = 1,
    mail_help_private_lists = 2,
    mail_help_public_lists = 4,
    mail_help_private_book = 8,
    mail_help_public_book = 16,
    mail_help_everything = 31
};
mail_help_list create_mail_help(int sources);  // sorted by name, whatever its case
bool is_user_or_login(const std::string& name);
// Not so a user's, in whatever letters, his full name, or what is in the sender's own address book.
bool may_name_public_list(const std::string& name);

// Each appends one source.
void get_zor_users(mail_help_list& list, bool report_errors);
void get_zor_lists(mail_help_list& list, list_scope scope, bool report_errors);
void get_email_lists(mail_help_list& list, list_scope scope, bool report_errors);

// The index of the entry with that name, mail name or "name@host"; -1 when there is none.
int find_mail_help(const mail_help_list& list, std::string_view text);
// The first entry that doesn't sort before the prefix, else the last.
int find_first_mail_help(const mail_help_list& list, std::string_view prefix);

bool is_mail_address(std::string_view text);  // holds '@', '!' or '.'
// The mail sender would make several people of "Dr. Miller", as address books call him.
bool is_one_recipient(std::string_view name);
std::string get_email_name(const mail_help_entry& entry);
struct email_name {
    std::string name, host;  // the host begins with '@', or is empty
};
email_name split_email_name(std::string_view address);  // "name@host" or "host!name"

// Only of a list that is chosen: anybody can make public ones, long and many. A member who has no entry gets
// one at the end, which can move all others: the result is this one.
mail_help_entry& load_members(mail_help_list& list, mail_help_entry& entry);
void tag_mail_help(mail_help_list& list, mail_help_entry& entry, bool tagged);  // a list: its members too
void untag_mail_help(mail_help_list& list);
int count_mail_help_marked(const mail_help_list& list);  // persons only

// The window in which the user tags entries: 1 when a person is tagged then, else 0; -1 without a window.
int show_mail_help(mail_help_list& list);
int show_mail_help_ex(mail_help_list& list, int rows, int columns, int row, int column,
                      std::string_view title);
