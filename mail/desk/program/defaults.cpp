// Reading and writing the user's defaults.
#include "mail/desk/program/defaults.h"

#include "lib/site/profile.h"
#include "mail/desk/forms/folder_forms.h"
#include "mail/desk/panes/desk_screen.h"
#include "mail/desk/program/run.h"
#include "mail/store/boxes/folders.h"
#include "mail/store/services/mail_profile.h"
#include "mail/store/session.h"

namespace {

// Ties a profile key to the member of uo that holds its value, so that reading, writing and
// forgetting can run over one table. Entries with is_folder set pass through folder_name when
// read, and only they can be cleared by forget_default_folder.
struct default_entry {
    const char* key;
    std::string user_defaults::*value;
    bool is_folder;
};

// Has a name of its own because read_defaults writes this entry back alone.
constexpr default_entry read_mail = {"Read Mail", &user_defaults::read_mail, true};
constexpr default_entry entries[] = {{"Sent Mail", &user_defaults::sent_mail, true},
                                     read_mail,
                                     {"Deleted Mail", &user_defaults::deleted_mail, true},
                                     {"Preferred Editor", &user_defaults::preferred_editor, false},
                                     {"Suppress Unread", &user_defaults::suppress_unread, false},
                                     {"Sort Order", &user_defaults::sort_order, false},
                                     {"Expand Text", &user_defaults::expand_text, false}};

}  // namespace

static void write_default(const default_entry& entry) {
    write_profile(true, whoami, entry.key, uo.*entry.value);
}

void read_defaults() {
    // Supplies the initial value that goes to read_profile beside each key.
    const user_defaults standard;
    for (const default_entry& entry : entries) {
        uo.*entry.value = read_profile(true, whoami, entry.key, standard.*entry.value);
        if (entry.is_folder) uo.*entry.value = folder_name(uo.*entry.value);
    }
    // An empty name asks for no folder. The entry is written back only when create_new_folder
    // returns true.
    if (!uo.read_mail.empty() && create_new_folder(uo.read_mail, false)) {
        write_default(read_mail);
        flush_mail_profile();
    }
    flush_profile_cache();
}

void do_defaults() {
    // Kept whole, so that a false from do_defaults_maint undoes whatever was changed in uo.
    const user_defaults before = uo;
    if (do_defaults_maint()) {
        for (const default_entry& entry : entries) write_default(entry);
        flush_mail_profile();
    } else {
        uo = before;
    }
    folders_rearranged();
}

void forget_default_folder(const std::string& name) {
    for (const default_entry& entry : entries) {
        // The loop does not stop at a match: if two entries name the same folder, both are cleared
        // and written.
        if (!entry.is_folder || uo.*entry.value != name) continue;
        (uo.*entry.value).clear();
        write_default(entry);
        flush_mail_profile();
    }
}
