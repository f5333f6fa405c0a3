// The forms about folders: choosing one, making one, the user's defaults and the search for a text.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// --- the folder picker; none when the user cancelled ---
std::optional<std::string> show_all_folders(bool with_inbox, std::string_view leave_out, bool with_new_entry);
// F2 in a folder field. Always true, so that the field is validated next.
bool pick_folder_into(std::string& text, bool with_inbox);
// A destination, which the user may make on the spot: any folder, or any but the current one.
std::optional<std::string> show_copy_folders();
std::optional<std::string> show_current_folders();

// --- new folders ---
enum class new_thing { none, folder, subject };
new_thing new_folder_or_subject();
std::optional<std::string> new_folder_subject_maint();  // the name of a folder that doesn't exist yet

// --- the user's defaults ---
bool do_defaults_maint();  // edits `uo` in place; false when cancelled

// --- Find Text ---
struct find_request {
    std::string text;
    std::string sender;
    bool all_folders = true;
    bool whole_messages = true;
};

bool find_text_maint(find_request& request);  // false when cancelled

struct found_subject {
    int folder = 0;   // in folder_list
    int subject = 0;  // in that folder
    std::string from_line;
    std::string subject_line;
    std::size_t body_hash = 0;  // tells it from its twins when the folder has changed
};

// Lists what was found. `open` shows the entry, may take entries out of `found`, and returns the entry that
// is to be current afterwards.
void find_text_review(std::string_view text, std::vector<found_subject>& found,
                      const std::function<int(int entry)>& open);
