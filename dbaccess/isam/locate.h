// Finding the record that a positioning or reading call asks for.
#pragma once

#include <chrono>
#include <cstdint>
#include <thread>

#include "dbaccess/isam/handles.h"

struct search {
    int how;           // ISFIRST...
    tree_entry value;  // the first entry that may be found, for those that search by value or from the start
    std::uint32_t number = 0;  // wanted in record-number order
};

void put_wanted(search& search, const index_key& key, const void* record);

inline search make_search(const index_key* key, int how, const void* record) {
    search search;
    search.how = how;
    search.number = static_cast<std::uint32_t>(isrecnum);
    if (how == ISFIRST) search.value.fill(0);
    if (key != nullptr && (how == ISEQUAL || how == ISGREAT || how == ISGTEQ))
        put_wanted(search, *key, record);
    return search;
}

// Copies the record into the handle's room.
int fetch(isam_handle& handle, const page_view& view, std::uint32_t number);

// Finds the record in the order of `key` (0: of the numbers) as the view shows it, and copies it there.
// Returns 0 or an error number, which only counts if the view is still valid. The handle's path moves along,
// its place does not.
int find_record(isam_handle& handle, int key, const page_view& view, const search& search,
                std::uint32_t& number);

// False for a reader without a control file, or with one that was deleted meanwhile: others may change the
// file under his eyes, and what seems damaged was perhaps half written.
bool learns_of_changes(const isam_file& file);
inline constexpr int looks_at_damage = 100;  // by him, a millisecond apart

// Calls `look` with views until one was valid from beginning to end. Waits for nobody: while a change is
// being written, its pages are read from the journal.
template <class looker>
int look_consistently(isam_handle& handle, looker look) {
    isam_file& file = *handle.file;
    for (int turn = 1;; turn++) {
        page_view view = begin_view(file);
        int error = look(view);
        if (still_valid(view)) {
            if (error != ISERR_FORMAT || turn >= looks_at_damage || learns_of_changes(file)) return error;
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        handle.path_state = ~std::uint64_t{0};
        if (turn % 64 != 0 || file.only_readable || !control_own(file.control)) continue;
        error = look(begin_view(file));  // so many changes that only a pause of the writers helps
        control_disown(file.control);
        return error;
    }
}
