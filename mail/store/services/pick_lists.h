// The lists that the choosers show, loaded from the store and sorted. Loaders give false, mostly after a
// message, when a list stays empty.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "mail/store/message/message.h"

struct pick_entry {
    std::string name;
    std::string detail = {};   // a user's comment, "LIST", or a telephone entry's company
    std::string address = {};  // a user's home mail host, an e-mail address, or telephone numbers
    bool selected = false;
    bool is_private = false;
    bool is_pager = false;

    bool is_list() const { return detail == "LIST"; }
};

extern std::vector<pick_entry> user_name_list;  // addressees
extern std::vector<pick_entry> list_name_list;  // mailing lists
extern std::vector<pick_entry> note_name_list;  // folders
extern std::vector<pick_entry> user_in_list;    // the members of one list
extern std::vector<pick_entry> teledex_list;

bool load_names(bool keep_selected = false);
enum topic_kind { folder_topics, list_topics };
bool load_topics(topic_kind kind, bool verbose, bool with_new_entry = false);
bool load_list(const std::string& listfile);
bool load_tel(bool use_company);  // the order: by company or by name

// Marks its members in `user_name_list`, which gains an entry for each that is an e-mail address.
bool select_users(const std::string& listfile);
void select_forwarded_people(const mail_msg& message);

// The entries of one telephone file's text, in its order.
std::vector<pick_entry> parse_teledex(std::string_view text, bool is_private);
