// The form "User Defaults". It edits `uo` in place, and makes a folder as soon as the user asks for it.
#include <algorithm>

#include "lib/text.h"
#include "mail/desk/forms/folder_forms.h"
#include "mail/desk/forms/form_parts.h"
#include "mail/desk/panes/desk_screen.h"
#include "mail/store/boxes/folders.h"
#include "mail/store/session.h"

using namespace oldscreen;

// A folder serves one purpose only.
static bool can_serve(const std::string& name, folder_kind purpose) {
    // kind_other has no name here because can_serve lets a folder of that kind serve any purpose
    // before this table is read.
    static constexpr const char* purposes[] = {"in", "read", "sent", "deleted"};  // by `folder_kind`
    const auto known = std::ranges::find(folder_list, name, &folder_entry::name);
    if (known == folder_list.end()) {
        // Asking comes first, so a No leaves the disk untouched, and folder_added runs only after
        // the creation has succeeded. Either failure refuses the name.
        if (!confirmed("Folder '" + name + "' does not exist. Create it ?") || !create_new_folder(name, true))
            return false;
        folder_added(name);
    } else if (known->kind != purpose && known->kind != kind_other) {
        // With the sent folder typed into the Read field, the kinds differ and the text ends in
        // "your sent-mail folder".
        message_box("'" + name + "' is defined as your " + purposes[known->kind] + "-mail folder");
        return false;
    }
    return true;
}

// The lambdas outlive this call, so `folder` has to refer to something lasting, here a member of
// `uo`. `before` is a copy taken while the form is being built: a refused name falls back to that
// value, not to the last one accepted.
static form_field folder_field(int row, std::string& folder, folder_kind purpose, const char* help) {
    const auto validate = [purpose, before = folder](std::string& name) {
        if (is_blank(name)) name.clear();
        // Empty means no folder for this purpose. run_form also validates fields the user never
        // entered, so the comparison with `before` keeps an unchanged name from raising the
        // question whether to create it.
        const bool accepted = name.empty() || name == before || can_serve(name, purpose);
        if (!accepted) name = before;
        folders_rearranged();
        return accepted ? field_verdict::accepted : field_verdict::refused;
    };
    return {row,
            19,
            longest_folder_name,
            &folder,
            validate,
            help,
            [&] { return pick_folder_into(folder, false); }};
}

// Only the first letter decides: "descending" becomes "DESCENDING" and passes as it stands, while
// "x" is replaced by `before`.
static field_verdict sortorderval(std::string& text, const std::string& before) {
    map2upper(text);
    if (text.starts_with('A') || text.starts_with('D')) return field_verdict::accepted;
    message_box(is_blank(text) ? "Sort Order is mandatory"
                               : "Sort Order can only be (A)scending or (D)escending");
    text = before;
    return field_verdict::refused;
}

bool do_defaults_maint() {
    const form_text texts[] = {
        {1, 1, title_look, "User Defaults"},     {3, 1, title_look, "Folders"},
        {4, 1, label_look, "Read            :"}, {5, 1, label_look, "Sent            :"},
        {6, 1, label_look, "Deleted         :"}, {8, 1, label_look, "Pref Editor     :"},
        {9, 1, label_look, "Suppress Unread :"}, {10, 1, label_look, "Sort Order      :"},
        {11, 1, label_look, "Expand Text     :"}};
    // Each field points straight at a member of `uo`, and its row repeats the row of its label in
    // `texts`, so the two tables must be changed together.
    const form_field fields[] = {
        folder_field(4, uo.read_mail, kind_read_mail, "Folder to place a copy of mail read"),
        folder_field(5, uo.sent_mail, kind_sent_mail, "Folder to place a copy of mail sent"),
        folder_field(6, uo.deleted_mail, kind_deleted_mail, "Folder to place a copy of mail deleted"),
        {8, 19, 9, &uo.preferred_editor, yesnoval,
         "Use the preferred editor when sending/replying/forwarding mail"},
        {9, 19, 9, &uo.suppress_unread, yesnoval, "Suppress checking of unread mail upon entry to zormail"},
        {10, 19, 9, &uo.sort_order,
         [before = uo.sort_order](std::string& text) { return sortorderval(text, before); },
         "Select the sort order (A)scending,(D)escending date for folders(Inbox excluded)."},
        {11, 19, 9, &uo.expand_text, yesnoval, "Expand inline text attachments when reading"}};
    return run_form(15, 40, texts, fields, form_menu_first);
}
