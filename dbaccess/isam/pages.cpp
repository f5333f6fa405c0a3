// Views of the pages and the journaled way to change them. See pages.h, and control.h for the rules.
#include "dbaccess/isam/pages.h"

#include <cerrno>
#include <cstring>
#include <utility>

#include "dbaccess/isam/record_locks.h"
#include "dbaccess/isam/undo_room.h"

static int no_space(int error) {
    return error == ENOSPC || error == EDQUOT ? ISERR_NO_SPACE : error;
}

page_view begin_view(isam_file& file) {
    if (file.control.block == nullptr) return {&file, 0, 0};
    std::uint64_t state = file.control.block->state.load(std::memory_order_acquire);
    return {&file, state, state == file.control.stale ? 0 : static_cast<int>(state & 3)};
}

bool still_valid(const page_view& view) {
    std::atomic_thread_fence(std::memory_order_acquire);
    const control_block* block = view.file->control.block;
    return block == nullptr || block->state.load(std::memory_order_relaxed) == view.state;
}

// `nowhere` for a journal whose numbers lead out of the control file.
static const std::uint8_t* find_journal_page(const page_view& view, std::uint32_t number) {
    if (view.valid_journal > 2) return shared_control::nowhere();
    shared_control& control = view.file->control;
    const journal_data& journal = *control.journal(view.valid_journal);
    for (std::uint32_t slot = 0, pages = pages_of(journal); slot < pages; slot++)
        if (journal.page[slot] == number) return control.page_image(view.valid_journal, slot);
    return nullptr;
}

static std::uint8_t* find_changed(const isam_file& file, std::uint32_t number) {
    for (const changed_page& page : file.changed)
        if (page.number == number) return page.bytes;
    return nullptr;
}

const std::uint8_t* find_page_in_change(const page_view& view, std::uint32_t number) {
    if (view.change != nullptr)
        if (const std::uint8_t* page = find_changed(*view.file, number)) return page;
    if (view.valid_journal != 0)
        if (const std::uint8_t* page = find_journal_page(view, number))
            return page != shared_control::nowhere() ? page : nullptr;
    mapped_file& index = view.file->index;
    if (!covers(index, (std::size_t{number} + 1) * page_size)) return nullptr;
    return index.bytes + std::size_t{number} * page_size;
}

const std::uint8_t* find_slot(const page_view& view, std::uint32_t number, std::uint8_t* room) {
    isam_file& file = *view.file;
    std::size_t size = slot_size(file), from = slot_at(file, number), end = from + size;
    if (view.valid_journal > 2) return nullptr;
    if (view.valid_journal != 0) {
        const journal_data& journal = *file.control.journal(view.valid_journal);
        std::size_t at = load_once(journal.data_at), length = load_once(journal.data_length);
        if (length != 0 && at >= from && length <= size && at <= end - length) {
            if (length < size) {
                if (!covers(file.data, end)) return nullptr;
                std::memcpy(room, file.data.bytes + from, size);
            }
            std::memcpy(room + (at - from), file.control.data_image(view.valid_journal), length);
            return room;
        }
    }
    return covers(file.data, end) ? file.data.bytes + from : nullptr;
}

// Before the first change since the files came into use: files that were copied can have holes. When there is
// no room to fill them, nothing is reserved.
static void fill_holes(isam_file& file) {
    control_block& block = *file.control.block;
    storage_refresh(file.index, 0);
    storage_refresh(file.data, 0);
    storage_reserve(file.index, block.index_reserved, file.index.size, true);
    storage_reserve(file.data, block.data_reserved, file.data.size, false);
}

int begin_change(isam_file& file, file_change& change) {
    if (!control_own(file.control)) return owned_elsewhere(file.control);
    if (int error = finish_journal(file)) {
        control_disown(file.control);
        return error;
    }
    if (file.control.block->index_reserved == 0) fill_holes(file);
    for (int which : {1, 2})
        file.control.journal(which)->pages = file.control.journal(which)->data_length = 0;
    if (file.control.guest_changes > 0) file.control.guest_changes--;
    file.changed.clear();
    change = {&file, {&file, file.control.block->state, 0, &change}};
    std::uint64_t pages = get_be32(file.index.bytes + page_size + meta_page::pages);
    change.can_fail = !file.index.map_writable || storage_test.no_maps ||
                      file.control.block->index_reserved < pages * page_size;
    return 0;
}

void drop_change(file_change& change) {
    for (const std::uint32_t lock : change.locks) unlock_record(change.file->control, lock);
    control_disown(change.file->control);
}

// See control.h, rule 10. The first pages are in everybody's use.
static bool maps(const isam_file& file, std::uint32_t page) {
    return file.control.guest_changes == 0 || page < 4;
}

static void copy_from_file(const isam_file& file, std::uint32_t number, const std::uint8_t* old,
                           std::uint8_t* page) {
    if (maps(file, number) || !storage_read(file.index, std::size_t{number} * page_size, {page, page_size}))
        std::memcpy(page, old, page_used(number, old));
}

// Adds the page to the change.
[[gnu::noinline]] static std::uint8_t* take_page(file_change& change, std::uint32_t number, bool fresh) {
    shared_control& control = change.file->control;
    std::vector<changed_page>& changed = change.file->changed;
    const auto pages = static_cast<std::uint32_t>(changed.size());
    const std::uint8_t* old = fresh ? nullptr : find_page(change.view, number);
    if (!fresh && old == nullptr && change.error == 0) change.error = ISERR_FORMAT;
    while ((pages + 1) * (change.can_fail ? 2 : 1) > control.journal_slots() && change.error == 0)
        change.error = no_space(control_add_journal_slots(control));
    std::uint8_t* page = change.error == 0 ? control.page_image(1, pages) : shared_control::nowhere();
    if (page == shared_control::nowhere()) {
        if (change.error == 0) change.error = ISERR_FORMAT;
        std::memset(page, 0, page_size);
        return page;
    }
    if (fresh)
        std::memset(page, 0, page_size);
    else
        copy_from_file(*change.file, number, old, page);
    journal_data& journal = *control.journal(1);
    journal.page[pages] = number;
    journal.pages = pages + 1;
    changed.push_back({number, page});
    return page;
}

std::uint8_t* alter_page(file_change& change, std::uint32_t number, bool fresh) {
    std::uint8_t* page = find_changed(*change.file, number);
    return page != nullptr ? page : take_page(change, number, fresh);
}

std::uint8_t* alter_meta(file_change& change) {
    if (change.meta == nullptr) change.meta = alter_page(change, 1);
    return change.meta;
}

std::uint32_t new_page(file_change& change, std::uint8_t*& bytes) {
    std::uint8_t* meta = alter_meta(change);
    std::uint32_t number = get_be32(meta + meta_page::free_page), pages = get_be32(meta + meta_page::pages);
    const std::uint8_t* page = number >= 4 && number < pages ? find_page(change.view, number) : nullptr;
    if (page != nullptr && page[0] == node_page::free_mark) {
        put_be32(meta + meta_page::free_page, get_be32(page + node_page::next_free));
        bytes = alter_page(change, number);
        std::memset(bytes, 0, page_size);
        return number;
    }
    // A damaged list of free pages is forgotten rather than followed.
    put_be32(meta + meta_page::free_page, 0);
    put_be32(meta + meta_page::pages, pages + 1);
    bytes = alter_page(change, pages, true);
    return pages;
}

void free_page(file_change& change, std::uint32_t number) {
    std::uint8_t* meta = alter_meta(change);
    std::uint8_t* page = alter_page(change, number);
    std::memset(page, 0, node_page::entries);
    page[0] = node_page::free_mark;
    put_be32(page + node_page::next_free, get_be32(meta + meta_page::free_page));
    put_be32(meta + meta_page::free_page, number);
}

void alter_data(file_change& change, std::size_t at, const std::uint8_t* bytes, std::size_t length,
                bool append) {
    isam_file& file = *change.file;
    for (int which : {1, 2}) {
        file.control.journal(which)->data_at = at;
        file.control.journal(which)->data_length = static_cast<std::uint32_t>(length);
    }
    std::memcpy(file.control.data_image(1), bytes, length);
    if (append)
        std::memset(file.control.data_image(2), 0, length);  // taken back, it is a deleted record
    else if (covers(file.data, at + length))
        std::memcpy(file.control.data_image(2), file.data.bytes + at, length);
    else if (change.error == 0)
        change.error = ISERR_FORMAT;
}

// Before a page is written over, its old bytes go into journal 2.
static void keep_old_page(isam_file& file, std::uint32_t number) {
    shared_control& control = file.control;
    journal_data& undo = *control.journal(2);
    const std::uint32_t pages = pages_of(undo);
    if (!covers(file.index, (std::size_t{number} + 1) * page_size) || pages == journal_pages)
        return;  // a new page: nothing refers to it
    const std::uint8_t* old = file.index.bytes + std::size_t{number} * page_size;
    std::memcpy(control.page_image(2, pages), old, page_used(number, old));
    undo.page[pages] = number;
    undo.pages = pages + 1;
}

// Backups look at a file's time to see whether it changed, and writing through a map does not always set it.
// So the first record in every tick of the clock, a few milliseconds, is written through the system.
static bool tick_begins(isam_file& file) {
    std::int64_t tick = storage_tick();
    return std::exchange(file.written_at, tick) != tick;
}

static int write_record(isam_file& file, std::size_t at, std::span<const std::uint8_t> bytes) {
    if (file.grows_ahead && at + bytes.size() > file.data.size) {  // zeros are deleted records
        const std::size_t room = file.control.block->data_reserved / slot_size(file) * slot_size(file);
        if (room > file.data.size) storage_resize(file.data, room);
    }
    if (at + bytes.size() > file.data.size || tick_begins(file)) return storage_write(file.data, at, bytes);
    if (file.control.guest_changes > 0 && storage_write(file.data, at, bytes) == 0) return 0;
    return storage_put(file.data, file.control.block->data_reserved, at, bytes);
}

// Writes the pages and the record of a valid journal into the files.
static int write_journal(isam_file& file, int which, bool keep_old = false) {
    shared_control& control = file.control;
    const journal_data& journal = *control.journal(which);
    const std::uint32_t pages = pages_of(journal);
    if (std::size_t length = std::min<std::size_t>(load_once(journal.data_length), slot_size(file))) {
        if (int error = write_record(file, load_once(journal.data_at), {control.data_image(which), length}))
            return error;
    }
    bool synced = std::count(journal.page, journal.page + pages, 2U) > 0;
    for (std::uint32_t slot = 0; slot < pages; slot++) {
        std::uint32_t number = load_once(journal.page[slot]);
        const std::uint8_t* page = control.page_image(which, slot);
        if (keep_old) keep_old_page(file, number);
        const std::size_t at = std::size_t{number} * page_size;
        const std::span<const std::uint8_t> bytes = {page, page_used(number, page)};
        if (!maps(file, number) && storage_write(file.index, at, bytes) == 0) continue;
        if (int error = storage_put(file.index, control.block->index_reserved, at, bytes)) return error;
        // A power cut must not find both copies of the key descriptions half written.
        if (synced && (number == 2 || number == 3))
            if (int error = storage_sync(file.index)) return error;
    }
    return 0;
}

static void set_state(shared_control& control, int valid_journal) {
    std::uint64_t state = control.block->state;
    storage_step();
    control.block->state = (state | 3) + 1 + static_cast<std::uint64_t>(valid_journal);
    std::atomic_thread_fence(std::memory_order_release);  // what is written next must not be seen before it
    storage_step();
}

static std::uint64_t number_in_file(const isam_file& file) {
    return get_be64(file.index.bytes + page_size + meta_page::number);
}

bool journal_fits(isam_file& file, int which) {
    shared_control& control = file.control;
    const journal_data& journal = *control.journal(which);
    const std::uint32_t slots = load_once(control.block->journal_slots), pages = load_once(journal.pages);
    if (slots > journal_pages || pages > slots || journal.data_length > slot_size(file) ||
        journal.data_at > file.data.size + slot_size(file))
        return false;
    for (std::uint32_t slot = 0; slot < slots; slot++)
        if (!control.holds(control.slots()[slot])) return false;
    return std::all_of(journal.page, journal.page + pages, [&](std::uint32_t number) {
        return number != 0 && number <= file.index.size / page_size;
    });
}

int finish_journal(isam_file& file) {
    shared_control& control = file.control;
    int which = static_cast<int>(control.block->state & 3);
    if (which == 0) return 0;
    storage_refresh(file.index, 0);  // perhaps they were cut, which killed the one who made the change
    storage_refresh(file.data, 0);
    if (which == 3 || !journal_fits(file, which)) return ISERR_FORMAT;
    if (int error = write_journal(file, which)) return no_space(error);
    control.block->number = number_in_file(file);
    set_state(control, 0);
    return 0;
}

// Deletes need pages for the free record numbers, and must still work when an insert has filled the disk.
constexpr std::uint32_t spare_pages = 4;

bool sizes_are_sound(isam_file& file) {
    const std::uint8_t* meta = file.index.bytes + page_size;
    return covers(file.index, std::size_t{load32(meta + meta_page::pages)} * page_size) &&
           covers(file.data, load32(meta + meta_page::slots) * slot_size(file));
}

// All that can be refused is refused here, before anything changes.
static int reserve_room(file_change& change) {
    isam_file& file = *change.file;
    if (storage_descriptor(file.data) < 0 || storage_descriptor(file.index) < 0) return errno;
    control_block& block = *file.control.block;
    const std::uint8_t* old = file.index.bytes + page_size;
    // Or room would be reserved for what isn't there, up to the whole disk.
    if (!change.undoes && !sizes_are_sound(file)) return ISERR_FORMAT;
    const std::uint8_t* meta = change.meta != nullptr ? change.meta : old;
    std::uint64_t pages = get_be32(meta + meta_page::pages);
    bool grows = pages > get_be32(old + meta_page::pages);
    if (grows || !is_empty(change.keeps)) {
        if (!change.undoes)
            pages += pages_for_undo(change, meta) + (grows && !change.makes_room ? spare_pages : 0);
        if (int error = storage_reserve(file.index, block.index_reserved, pages * page_size, true))
            return error;
    }
    if (int error = keep_journal_for_undo(change)) return error;
    const journal_data& journal = *file.control.journal(1);
    if (journal.data_length == 0) return 0;
    std::uint64_t end = journal.data_at + journal.data_length;
    bool inserts = get_be32(meta + meta_page::records) > get_be32(old + meta_page::records);
    if (inserts && !change.undoes && block.kept.deletes > 0)
        end = (get_be32(meta + meta_page::slots) + block.kept.deletes) * slot_size(file);
    return storage_reserve(file.data, block.data_reserved, end, false);
}

// Makes the journal valid and writes it into the files. The witness may keep other processes waiting, so he
// is told as soon as the change is sure: where its room is certain, before it is written. A write that fails
// even so leaves the journal valid, for the next owner to finish.
static int carry_out(file_change& change) {
    isam_file& file = *change.file;
    set_state(file.control, 1);
    bool sure = change.witness != nullptr && !change.can_fail;
    if (sure) change.witness->confirm();
    if (int error = no_space(write_journal(file, 1, change.can_fail))) {
        if (sure) return 0;
        set_state(file.control, 2);  // the old pages are valid again, even if they can't be written now
        if (change.witness != nullptr) change.witness->withdraw();
        finish_journal(file);
        return error;
    }
    if (change.witness != nullptr && !sure) change.witness->confirm();
    if (change.meta != nullptr) file.control.block->number = get_be64(change.meta + meta_page::number);
    set_state(file.control, 0);
    return 0;
}

int commit_change(file_change& change) {
    shared_control& control = change.file->control;
    if (change.error == 0) change.error = no_space(reserve_room(change));
    if (change.error == 0 && change.witness != nullptr) change.error = change.witness->announce(change.told);
    if (change.error != 0) {
        drop_change(change);
        return change.error;
    }
    if (change.meta != nullptr)
        put_be64(change.meta + meta_page::number, get_be64(change.meta + meta_page::number) + 1);
    change.error = carry_out(change);
    change.view.state = control.block->state;
    if (change.error != 0) {
        drop_change(change);
        return change.error;
    }
    control.block->kept += change.keeps;
    control_disown(control);
    return 0;
}
