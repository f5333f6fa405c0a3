// The driver of in-memory files. They behave like indexed files, record numbers and errors included, but
// belong to one loaded program, need no locks and are gone at its end.
//
// A handle knows the record that is current, also as it was read before another handle changed it, and, apart
// from that, where reading goes on: on a record, before it or behind it. When the record that a place refers
// to leaves the index, the place moves to its neighbour. A place between two records also knows the key that
// it stands for, so that new ones come on the right side.
#include "dbaccess/drivers/memory_files.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <list>
#include <memory>
#include <string>
#include <utility>

#include "dbaccess/dbaccess.h"
#include "dbaccess/drivers/file_rowid.h"
#include "dbaccess/drivers/memory_index.h"
#include "lib/site/paths.h"
#include "lib/table/table_format.h"

namespace {

// What two programs, or two runs, must agree on to share a file.
struct mem_shape {
    // Offsets and sizes count as well as types, because records are handed out as raw bytes in
    // this layout.
    struct field {
        field_desc desc;
        column_type type;
        std::uint16_t offset, size, occurs;
        bool operator==(const field&) const = default;
    };
    std::vector<field> fields;
    std::vector<mem_key> keys;
    // The vectors compare in order, so the same fields or keys listed in another order are another
    // shape to open_file.
    bool operator==(const mem_shape&) const = default;
};

// indexes[i] belongs to shape.keys[i]. Closing the last handle leaves the file in the store, so
// that a later open finds its records again.
struct memfile {
    std::string name;
    mem_shape shape;
    mem_records records;
    std::vector<mem_index> indexes;
    int open_count = 0;    // of handles that don't rest
    bool filling = false;  // no record is in the indexes yet

    memfile(std::string_view file, mem_shape&& of, int length)
        : name(file), shape(std::move(of)), records(length) {
        // The keys come from the member, since `of` has been moved from by now. Members are
        // initialised in the order of their declaration, so shape and records are ready before any
        // index is made.
        for (const auto& key : shape.keys) indexes.emplace_back(key, records);
    }
    // Handles point at this very object, and its indexes were made with its own records, so a copy
    // could not stand for it.
    memfile(const memfile&) = delete;
    memfile& operator=(const memfile&) = delete;
};

// `before` and `behind` are the gaps next to a record. From `on`, reading in either direction
// skips the record itself.
enum class side { before, on, behind };

// Holds two positions: `current` is what rewriting, deleting and saved copies work on, `at` with
// `beside` is where reading goes on. Reading the current record again leaves the place alone, and
// choosing another key resets the place but keeps `current`.
struct mem_handle {
    memfile* file = nullptr;  // none: the handle is closed
    int key = 0;              // from 0
    bool rests = false;       // see mem_rest_all
    int current = 0;          // record number; 0: none
    int beside = 0;           // the record that the place refers to; 0: before the first
    side at = side::before;
    std::vector<std::uint8_t> sought{};  // a record with the place's key; empty: any record says it
    side of_equal = side::before;        // where the place is, seen from those with that key
    int gone = 0;                        // the number of the deleted record that `sought` shows; 0: of none
    std::vector<std::uint8_t> known{};   // the current record as read, once another handle has changed it
    std::vector<std::uint8_t> found{};   // the same, once this one has given it another key

    const mem_index& index() const { return file->indexes[key]; }
    // Sets a place that needs no key of its own, so the sought key and the deleted record it
    // showed are dropped. `current` is left as it is.
    void place(side where, int number) {
        at = where;
        beside = number;
        gone = 0;
        sought.clear();
    }
    // The record is taken up afresh here, so images kept from earlier are void, and a rewrite by
    // this handle is allowed again.
    void stand_on(int number) {
        current = number;
        known.clear();
        found.clear();
        place(side::on, number);
    }
};

}  // namespace

struct mem_store {
    // A list, because handles keep pointers to files, and these must hold while other files are
    // added or removed.
    std::list<memfile> files;
    std::vector<mem_handle> handles;  // the last one is open

    memfile* find(std::string_view name) {
        const auto found =
            std::find_if(files.begin(), files.end(), [&](const auto& file) { return file.name == name; });
        return found == files.end() ? nullptr : &*found;
    }
};

constexpr int most_handles = 32000;

// Makes the store at the first use by a program. The functions that only look or tidy up go to
// db_current->memory themselves, so that they don't create an empty one.
static mem_store* current_store() {
    if (!db_current) return nullptr;
    if (!db_current->memory) db_current->memory = std::make_shared<mem_store>();
    return db_current->memory.get();
}

// Null for a number out of range and for a slot whose handle is closed. The pointer goes into the
// vector, so it holds only until new_handle lets that grow.
static mem_handle* find_handle(mem_store& store, int handle) {
    const bool known = handle >= 0 && handle < static_cast<int>(store.handles.size());
    return known && store.handles[handle].file ? &store.handles[handle] : nullptr;
}

// --- files

static bool read_shape(const object_layout& object, mem_shape& shape) {
    for (const auto& field : object.fields)
        shape.fields.push_back({field.desc, field.type, field.offset, field.size, field.occurs});
    for (const auto& key : object.keys) {
        auto& to = shape.keys.emplace_back();
        to.unique = (key.flags & key_rec::unique) != 0;
        for (const auto& part : key.parts) {
            // Key parts name a field. The shape keeps its offset, size and description instead, so
            // that the indexes can do without the layout.
            const object_field* field = object.find(part.field);
            if (!field) return false;
            to.parts.push_back({field->offset, field->size, field->desc, part.descending});
        }
    }
    // A file without a key has no order to be read in, so at least one is required.
    return !shape.keys.empty() && shape.keys.size() <= is_max_keys && object.record_size > 0;
}

static void empty_file(mem_store& store, memfile& file) {
    // The numbers in the handles would refer to records that are gone. Each handle of the file
    // keeps its key and whether it rests, and starts again before the first record.
    for (auto& handle : store.handles)
        if (handle.file == &file) handle = {.file = &file, .key = handle.key, .rests = handle.rests};
    for (auto& index : file.indexes) index.clear();
    file.records.clear();
    file.filling = false;
}

// The file is emptied in any case, but leaves the list only when no handle points at it, resting
// ones included. Otherwise it stays under its name, without records.
static int erase_file(mem_store& store, std::string_view name) {
    memfile* file = store.find(name);
    if (!file) return io_fail(ENOENT);
    empty_file(store, *file);
    if (std::ranges::none_of(store.handles, [&](const auto& handle) { return handle.file == file; }))
        store.files.remove_if([&](const auto& each) { return &each == file; });
    return 0;
}

// Takes the first closed slot before it adds one: with 0 and 2 open and 1 closed, the new handle
// is 1. The limit counts slots, and is met only when none is free. Growing the vector may move all
// handles, so pointers and references to them must not be used afterwards.
static int new_handle(mem_store& store, memfile& file) {
    auto& handles = store.handles;
    auto handle = std::find_if(handles.begin(), handles.end(), [](const auto& each) { return !each.file; });
    if (handle == handles.end()) {
        if (handles.size() >= most_handles) return io_fail(ISERR_TOO_MANY_FILES);
        handle = handles.insert(handles.end(), mem_handle{});
    }
    *handle = {.file = &file};
    ++file.open_count;
    return static_cast<int>(handle - handles.begin());
}

// A resting handle is no longer in open_count, which mem_rest_all has set to 0, so it must not be
// subtracted again. Closed slots at the end are dropped: when 2 is closed and 1 was so already,
// only slot 0 remains. The reference passed in is then no longer valid.
static int close_handle(mem_store& store, mem_handle& handle) {
    if (!handle.rests) --handle.file->open_count;
    handle.file = nullptr;
    while (!store.handles.empty() && !store.handles.back().file) store.handles.pop_back();
    return 0;
}

// Without mode_create the file must exist and have the same shape. With it, an existing file is
// emptied and used anew, unless mode_keep forbids that or the shape differs while a handle that
// doesn't rest has it open.
static int open_file(mem_store& store, const io_call& call) {
    mem_shape shape;
    if (call.path.empty() || !call.object || !read_shape(*call.object, shape)) return io_fail(ISERR_FORMAT);
    memfile* file = store.find(call.path);
    const bool fits = file && file->shape == shape;
    if (!(call.mode & mode_create)) {
        if (!file) return io_fail(ENOENT);
        return fits ? new_handle(store, *file) : io_fail(ISERR_FORMAT);
    }
    if (file && (call.mode & mode_keep)) return io_fail(EEXIST);
    if (file && !fits && file->open_count > 0) return io_fail(EEXIST);
    // With an equal shape this also empties a file that others have open. Their handles stay valid
    // and stand before its first record.
    if (file) erase_file(store, call.path);
    file = store.find(call.path);                                   // still there when somebody has it open
    if (file && !fits) std::exchange(file, nullptr)->name.clear();  // only resting handles have it
    if (!file) file = &store.files.emplace_front(call.path, std::move(shape), call.object->record_size);
    return new_handle(store, *file);
}

// --- places

static int next_record(const mem_handle& handle) {
    // Number 0 means the start whatever `at` says: a place at the end of an empty index is
    // `behind` 0, and a record that comes later is found from there.
    if (handle.beside == 0) return handle.index().first();
    return handle.at == side::before ? handle.beside : handle.index().next(handle.beside);
}

static int previous_record(const mem_handle& handle) {
    // The mirror image of next_record: here a place behind a record returns that record, and
    // nothing comes before number 0.
    if (handle.beside == 0) return 0;
    return handle.at == side::behind ? handle.beside : handle.index().previous(handle.beside);
}

// Takes a record out of an index. Whoever stood there stands before the record that followed.
static void leave_index(mem_store& store, memfile& file, int key, int number, const std::uint8_t* record) {
    // The record's bytes are passed in, because mem_rewrite has already stored the new ones under
    // the number when it calls this.
    const mem_index& index = file.indexes[key];
    for (auto& handle : store.handles) {
        if (handle.file != &file || handle.key != key || handle.beside != number) continue;
        if (handle.sought.empty()) {
            // The place is about to lose its record, so the key is kept to tell on which side
            // later records belong. A place that already has a key keeps that one.
            handle.sought.assign(record, record + file.records.length());
            // Who takes its key comes in its stead.
            handle.of_equal = file.shape.keys[key].unique ? handle.at : side::before;
        }
        // The neighbours must be asked for before the record is removed. With keys 10, 20 and 30
        // and a handle on 20, the place becomes before 30: reading on gives 30, reading back gives
        // 10. If 30 is removed from under a handle, the place becomes behind 20.
        const int next = index.next(number);
        handle.at = next != 0 ? side::before : side::behind;
        handle.beside = next != 0 ? next : index.previous(number);
    }
    file.indexes[key].remove(number);
}

static void enter_index(mem_store& store, memfile& file, int key, int number) {
    // Puts a record into one index and adjusts the places that stand for a key. The record's bytes
    // must be stored already. A place without a key stays with its record, so new neighbours need
    // no care.
    mem_index& index = file.indexes[key];
    index.insert(number);
    const std::uint8_t* const record = file.records.at(number);
    for (auto& handle : store.handles) {
        if (handle.file != &file || handle.key != key || handle.sought.empty()) continue;
        const std::uint8_t* const sought = handle.sought.data();
        // In a unique index, a handle that stood on the removed record now stands on the one that
        // took its key, so that reading on doesn't return it.
        if (handle.of_equal == side::on && index.is_equal(sought, record)) {
            handle.at = side::on;
            handle.beside = number;
            continue;
        }
        // Decides whether the new record lies ahead of the place. Equal keys count as ahead only
        // when the place is before those with its key.
        const bool is_ahead =
            handle.of_equal == side::before ? !index.is_less(record, sought) : index.is_less(sought, record);
        // Only a record that lands right between the place and its neighbour becomes the new
        // neighbour. With a place for key 20 before record 30, a new 25 is ahead and followed by
        // 30, so the place is now before 25. A new 15 is not ahead, so the place stays before 30,
        // and reading back finds 15.
        const int neighbour = is_ahead ? index.next(number) : index.previous(number);
        if (handle.at == (is_ahead ? side::before : side::behind) && neighbour == handle.beside)
            handle.beside = number;
    }
}

// The place means nothing in another index, so it goes to the start. Asking for the key already in
// use must not lose it.
static void choose_key(mem_handle& handle, int key) {
    if (handle.key == key) return;
    handle.key = key;
    handle.place(side::before, 0);
}

// Sets the place from a key or an end of the index, and leaves no record current. The place is set
// even when the result is an error, so reading can go on from where the key would be.
static int mem_start(mem_handle& handle, const io_call& call) {
    handle.current = 0;
    const mem_index& index = handle.index();
    const bool behind_equal = (call.mode & (mode_after | mode_previous)) != 0;
    const bool wants_equal = (call.mode & mode_current) && !behind_equal;
    const bool is_empty = index.first() == 0;
    if (call.mode & (mode_first | mode_last)) {
        if (call.mode & mode_first)
            handle.place(side::before, 0);
        else
            handle.place(side::behind, index.last());
        return is_empty ? io_fail(ISERR_END) : 0;
    }
    // With keys 10, 20, 20 and 30 and a search for 20, not_less finds the first 20 and greater
    // finds 30. The latter serves mode_previous too: reading back from before 30 returns the last
    // 20.
    const int found = behind_equal ? index.greater(call.record) : index.not_less(call.record);
    handle.at = found != 0 ? side::before : side::behind;
    handle.beside = found != 0 ? found : index.last();
    handle.gone = 0;
    handle.sought.assign(call.record, call.record + handle.file->records.length());
    // Records with the same key that are written later must fall on the side this search has
    // chosen.
    handle.of_equal = behind_equal ? side::behind : side::before;
    const bool is_equal = found != 0 && index.is_equal(handle.file->records.at(found), call.record);
    if (wants_equal && !is_equal) return io_fail(ISERR_NOT_FOUND);
    return is_empty ? io_fail(ISERR_END) : 0;
}

// --- records

static int hand_out(mem_handle& handle, const io_call& call, int number) {
    handle.stand_on(number);
    std::memcpy(call.record, handle.file->records.at(number), handle.file->records.length());
    isrecnum = number;
    return 0;
}

// With mode_after this gives the first record beyond the key, otherwise the first one with exactly
// that key. mem_start reports a missing key itself, so nothing is handed out then.
static int read_by_key(mem_handle& handle, const io_call& call) {
    io_call start = call;
    start.mode = call.mode & mode_after ? mode_after : mode_current;
    if (mem_start(handle, start) != 0) return -1;
    const int found = next_record(handle);
    return found != 0 ? hand_out(handle, call, found) : io_fail(ISERR_END);
}

static int mem_read(mem_handle& handle, const io_call& call) {
    const mem_index& index = handle.index();
    int number;
    if (call.mode & mode_next)
        number = next_record(handle);
    else if (call.mode & (mode_previous | mode_before))
        number = previous_record(handle);
    else if (call.mode & mode_current) {
        // Clearing `known` below accepts what another handle has changed, after which this one may
        // rewrite or delete the record. An empty index is reported as the end, not as a missing
        // current record.
        if (handle.current == 0) return io_fail(index.first() ? ISERR_NO_CURRENT : ISERR_END);
        // Reading on goes on from where it stood, whatever the record's key is now.
        handle.known.clear();
        std::memcpy(call.record, handle.file->records.at(handle.current), handle.file->records.length());
        isrecnum = handle.current;
        return 0;
    } else if (call.mode & (mode_first | mode_last))
        number = call.mode & mode_first ? index.first() : index.last();
    else
        return read_by_key(handle, call);
    if (number != 0) return hand_out(handle, call, number);
    // A place on a record moves past it, so that turning round returns it: after the end was met
    // on the last record, reading back gives that record, not the one before.
    handle.current = handle.gone = 0;
    if (handle.at == side::on) handle.at = call.mode & mode_next ? side::behind : side::before;
    return io_fail(ISERR_END);
}

// All indexes are asked before anything is stored, so a duplicate leaves the file as it was.
// Afterwards the new record is current and reading goes on from it.
static int mem_write(mem_store& store, mem_handle& handle, const io_call& call) {
    memfile& file = *handle.file;
    for (const auto& index : file.indexes)
        if (index.is_taken(call.record)) return io_fail(ISERR_DUPLICATE);
    const int number = file.records.add(call.record);
    if (number == 0) return -1;
    for (int key = 0; key < static_cast<int>(file.indexes.size()); ++key)
        enter_index(store, file, key, number);
    handle.stand_on(number);
    isrecnum = number;
    return 0;
}

// Works on a copy until all keys have passed, so a duplicate in the last index leaves record and
// indexes untouched. A record that another handle has changed since must be read again first.
static int mem_rewrite(mem_store& store, mem_handle& handle, const io_call& call) {
    if (handle.current == 0) return io_fail(ISERR_NO_CURRENT);
    if (!handle.known.empty()) return io_fail(err_changed_by_another);
    memfile& file = *handle.file;
    const int number = handle.current;
    std::uint8_t* const old = file.records.at(number);
    std::vector<std::uint8_t> record(old, old + file.records.length());
    if (call.fields.empty())
        std::memcpy(record.data(), call.record, record.size());
    else
        io_merge(record.data(), call.record, call.fields);

    std::vector<int> changed;
    for (int key = 0; key < static_cast<int>(file.indexes.size()); ++key) {
        // An unchanged key is skipped, since the record itself holds it and would count as its own
        // duplicate. Its index needs no change either.
        if (file.indexes[key].is_equal(old, record.data())) continue;
        if (file.indexes[key].is_taken(record.data())) return io_fail(ISERR_DUPLICATE);
        changed.push_back(key);
    }
    const std::vector<std::uint8_t> before(old, old + record.size());
    std::memcpy(old, record.data(), record.size());
    // Others that have this record current keep it as they read it. Only the first change is
    // noted: after two rewrites they still have the image from before the first.
    for (auto& other : store.handles)
        if (&other != &handle && other.file == &file && other.current == number && other.known.empty())
            other.known = before;
    // This handle's own image is also kept once, from before its first change of a key, for
    // mem_saved_copy with mode_reached.
    if (!changed.empty() && handle.found.empty()) handle.found = before;
    // The new bytes must be stored by now, as enter_index compares them. A record moved ahead is
    // met again: with keys 10, 20 and 30, when the handle stands on 20 and makes it 25, the next
    // read returns 25.
    for (const int key : changed) {
        leave_index(store, file, key, number, before.data());
        enter_index(store, file, key, number);
    }
    isrecnum = number;
    return 0;
}

static int mem_delete(mem_store& store, mem_handle& handle) {
    if (handle.current == 0) return io_fail(ISERR_NO_CURRENT);
    if (!handle.known.empty()) return io_fail(err_changed_by_another);
    memfile& file = *handle.file;
    const int number = handle.current;
    // The indexes go first: leave_index still reads the record's bytes, and leaves its key with
    // the handles that stood there.
    for (int key = 0; key < static_cast<int>(file.indexes.size()); ++key)
        leave_index(store, file, key, number, file.records.at(number));
    // The handle that deletes is among these. The product gives the number or 0: for record 7 it
    // is 7 when `sought` holds a key, and 0 when it is empty. This must follow leave_index, which
    // fills `sought`.
    for (auto& other : store.handles)
        if (other.file == &file && other.current == number)
            other.gone = std::exchange(other.current, 0) * !other.sought.empty();
    file.records.remove(number);
    return 0;
}

// Gives the current record as this handle knows it, which needn't be what is stored now. With
// mode_reached, a record deleted since also counts, until the handle's place is set anew.
static int mem_saved_copy(const mem_handle& handle, const io_call& call) {
    const bool is_gone = (call.mode & mode_reached) && handle.gone != 0;
    if (handle.current == 0 && !is_gone) return io_fail(ISERR_NO_CURRENT);
    const memfile& file = *handle.file;
    const auto& known = (call.mode & mode_reached) && !handle.found.empty() ? handle.found : handle.known;
    // A kept image comes before the stored record, and also before `sought`, as it shows what the
    // handle had read before others changed and then deleted the record.
    const std::uint8_t* const record = !known.empty() ? known.data()
                                       : is_gone      ? handle.sought.data()
                                                      : file.records.at(handle.current);
    std::memcpy(call.record, record, file.records.length());
    isrecnum = is_gone ? handle.gone : handle.current;
    return 0;
}

// This is the current record, not the one the place refers to. After reading has met an end there
// is none, and isrecnum becomes 0.
static int get_record_number(const mem_handle& handle) {
    isrecnum = handle.current;
    return handle.current != 0 ? 0 : io_fail(ISERR_NO_CURRENT);
}

// The number may be anybody's: only one that stands in the index is a record.
static int mem_go_to(mem_handle& handle, const io_call& call) {
    const bool known = isrecnum > 0 && handle.index().holds(isrecnum);
    // Whether the record is also handed out depends on the buffer, not on the operation. In both
    // cases reading goes on from this record in the order of the chosen key.
    if (known && call.record) return hand_out(handle, call, isrecnum);
    handle.current = 0;
    if (!known) return io_fail(ISERR_NOT_FOUND);
    handle.stand_on(isrecnum);
    return 0;
}

static int mem_info(const mem_handle& handle, const io_call& call) {
    // Only the file as a whole can be asked about. A question about a single key gets -1, and
    // iserrno is not set here.
    if (call.key != 0 || !call.answer) return -1;
    call.answer->file = {.keys = 0,
                         .record_length = static_cast<std::int16_t>(handle.file->records.length()),
                         .node_size = 0,
                         .records = handle.file->records.highest()};
    return 0;
}

// A positioning without a key: right before or behind the current record.
static int step_aside(mem_handle& handle, const io_call& call) {
    // The current record is given up, and reading on returns it again or, with mode_after, the one
    // that follows it. The call may have chosen another key just before, and then the place is
    // beside the same record in that order.
    if (handle.current == 0 || !(call.mode & mode_current)) return io_refuse();
    handle.place(call.mode & mode_after ? side::behind : side::before, std::exchange(handle.current, 0));
    return 0;
}

static int record_operation(mem_store& store, mem_handle& handle, const io_call& call) {
    if (call.op == io_op::position && !call.record) return step_aside(handle, call);
    // Deleting is the only one of these operations that needs no record from the caller.
    if (call.op != io_op::remove && !call.record) return io_refuse();
    switch (call.op) {
        case io_op::position: return mem_start(handle, call);
        case io_op::read: return mem_read(handle, call);
        case io_op::write: return mem_write(store, handle, call);
        case io_op::rewrite: return mem_rewrite(store, handle, call);
        case io_op::saved_copy: return mem_saved_copy(handle, call);
        default: return mem_delete(store, handle);
    }
}

// Whether the call is a write that may leave the indexes for later. Any other brings them up to date, unless
// it can do without them, as the end of a sort that the user has cancelled.
static bool goes_on_filling(memfile& file, const io_call& call) {
    if (call.op == io_op::write && (call.mode & mode_fill) && call.record) {
        // Decided at the first record of an empty file. A unique key rules filling out, because a
        // duplicate could be found only through the index, and would have to be refused at once.
        if (file.records.highest() == 0)
            file.filling = std::ranges::none_of(file.shape.keys, &mem_key::unique);
        return file.filling;
    }
    // Closing needs no index, and the number of the current record is known without one. If the
    // file is opened again later, the first operation that needs the indexes builds them.
    const bool may_wait = call.op == io_op::close || call.op == io_op::get_rowid;
    // The flag is cleared in the same step, so that the records are inserted only once. From then
    // on even writes with mode_fill go into the indexes directly.
    if (!may_wait && std::exchange(file.filling, false))
        for (auto& index : file.indexes) index.insert_all();
    return false;
}

// The order counts: a resting handle is woken first, then the indexes are completed, and only then
// is a key chosen and the operation run on them.
static int handle_operation(mem_store& store, const io_call& call) {
    mem_handle* handle = find_handle(store, call.handle);
    if (!handle) return io_fail(ISERR_NOT_OPEN);
    // Closing doesn't wake the handle, since close_handle knows how to count a resting one. Any
    // other call makes it count as open again.
    if (handle->rests && call.op != io_op::close) {
        if (handle->file->name.empty()) return io_fail(ISERR_FORMAT);  // made anew with other fields
        handle->rests = false;
        ++handle->file->open_count;
    }
    if (goes_on_filling(*handle->file, call)) {
        // Only `current` is set. The place can't be on a record that no index holds yet.
        handle->current = handle->file->records.add(call.record);
        return handle->current != 0 ? 0 : -1;
    }
    const bool reads = call.op == io_op::position || call.op == io_op::read || call.op == io_op::read_rowid ||
                       call.op == io_op::set_rowid;
    // Keys count from 1 in calls and from 0 in handles. With 0 the handle goes on with the key it
    // has.
    if (reads && call.key > 0) {
        if (call.key > static_cast<int>(handle->file->indexes.size())) return io_fail(ISERR_KEY);
        choose_key(*handle, call.key - 1);
    }
    switch (call.op) {
        case io_op::close: return close_handle(store, *handle);
        case io_op::position:
        case io_op::read:
        case io_op::write:
        case io_op::rewrite:
        case io_op::saved_copy:
        case io_op::remove: return record_operation(store, *handle, call);
        case io_op::release: return 0;
        case io_op::info: return mem_info(*handle, call);
        case io_op::get_rowid: return get_record_number(*handle);
        case io_op::read_rowid:
        case io_op::set_rowid: return mem_go_to(*handle, call);
        default: return io_refuse();
    }
}

static int memory_operation(const io_call& call) {
    mem_store* store = current_store();
    switch (call.op) {
        // A name can be had without a store, so this works when no program is current.
        case io_op::temp_name: return get_tmp_name(call.answer->text, 'M') == 0 ? 0 : io_fail(errno);
        // Only the handles go. The files keep their records and can be opened again by name.
        case io_op::close_all: mem_close_all(false); return 0;
        case io_op::open: return store ? open_file(*store, call) : io_fail(ISERR_NOT_OPEN);
        case io_op::erase: return store ? erase_file(*store, call.path) : io_fail(ENOENT);
        default: return store ? handle_operation(*store, call) : io_fail(ISERR_NOT_OPEN);
    }
}

int io_memfile(const io_call& call) {
    return keyed_file_call(call, memory_operation);
}

// The copy has the same current record, place and kept images, and moves on its own from then on.
// It starts awake, even if the original rests, because new_handle counts it as open.
int mem_copy_handle(int handle, int key) {
    mem_store* const store = current_store();
    const mem_handle* const from = store ? find_handle(*store, handle) : nullptr;
    if (!from) return io_fail(ISERR_NOT_OPEN);
    // Copied by value before new_handle is called, which may move the handles and leave `from`
    // pointing nowhere.
    mem_handle copy = *from;
    copy.rests = false;
    if (key > 0 && copy.key != key - 1) {
        choose_key(copy, key - 1);
        // choose_key has put the place at the start, so the copy is set on the same record in the
        // new order. Without a current record it stays at the start.
        if (copy.current != 0) copy.stand_on(copy.current);
    }
    const int made = new_handle(*store, *copy.file);
    if (made >= 0) store->handles[made] = copy;
    return made;
}

// Two handles give the same number exactly when they have the same file open, as this is the
// file's address. 0 is for a handle that isn't open.
std::uint64_t mem_identity(int handle) {
    mem_store* const store = current_store();
    const mem_handle* const opened = store ? find_handle(*store, handle) : nullptr;
    return opened ? reinterpret_cast<std::uintptr_t>(opened->file) : 0;
}

// Handles stay usable and wake at their next call. Until then they don't keep open_file from
// replacing a file by one of another shape; such a handle then gets ISERR_FORMAT.
void mem_rest_all() {
    mem_store* const store = db_current ? db_current->memory.get() : nullptr;
    if (!store) return;
    for (auto& handle : store->handles) handle.rests = handle.file != nullptr;
    for (auto& file : store->files) file.open_count = 0;
}

// The handles go before the files they point to. Since none is left, each open_count must be 0 for
// files that stay.
void mem_close_all(bool remove_files) {
    mem_store* store = db_current ? db_current->memory.get() : nullptr;
    if (!store) return;
    store->handles.clear();
    for (auto& file : store->files) file.open_count = 0;
    if (remove_files) store->files.clear();
}

// Asks without making a store: a program that has none has no such file.
bool mem_file_exists(std::string_view name) {
    return db_current && db_current->memory && db_current->memory->find(name);
}
