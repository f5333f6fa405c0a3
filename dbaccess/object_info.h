// What the record layer keeps for the objects (files) of one loaded program: how their records are laid
// out, as read from the compiled program, and where each file stands just now.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "dbaccess/drivers/drivers.h"
#include "dbaccess/log/other_folders.h"
#include "lib/values/column_type.h"
#include "lib/values/field_desc.h"

struct table_view;
struct scroll_log;
struct mem_store;
struct db_program;
struct running_loop;

// A field as one object's record holds it.
struct object_field {
    std::uint32_t field;  // link of its field_rec, which names the field everywhere
    std::string_view name;
    std::uint16_t offset;  // in the record
    std::uint16_t size;    // of one occurrence
    std::uint16_t occurs;
    field_desc desc;
    column_type type;

    int width() const { return size * occurs; }
    io_range range() const { return {offset, static_cast<std::uint16_t>(width())}; }
};

struct object_key_part {
    std::uint32_t field;
    bool descending;
};

struct object_key {
    int number;           // from 1
    std::uint16_t flags;  // of key_rec
    std::vector<object_key_part> parts;
};

// One object of a compiled program, decoded once. Names of fields point into the program's table.
struct object_layout {
    std::uint32_t link = 0;  // of its object_rec
    std::string name;
    std::string file;
    std::uint32_t record = 0;  // its buffer in the data area
    int record_size = 0;
    std::uint16_t flags = 0;  // as compiled; not to be mixed up with object_info::o_flags
    char file_type = 0;
    char suffix = 0;                   // appended to the file name when above blank
    char separator = 0;                // of external lines
    std::vector<object_field> fields;  // in record order
    std::vector<object_key> keys;

    const object_field* find(std::uint32_t field) const;
};
object_layout read_layout(const table_view& table, std::uint32_t link);

// A statement's choice of fields.
struct listed_field {
    std::uint32_t field;
    std::uint16_t flags;  // listed_for_update, or 0
};
inline constexpr std::uint16_t listed_for_update = 0x2;
struct field_choice {
    std::vector<listed_field> fields;
    std::vector<io_range> ranges;     // of the record
    std::vector<io_range> with_keys;  // these and all keys, by which loops return to a record
};

// A place on an index that a record need not have: the key, and on which side of it.
struct sought_place {
    std::vector<std::uint8_t> record;
    io_mode mode = 0;
};

struct io_counters {
    std::int32_t reads = 0, inserts = 0, updates = 0, deletes = 0, positions = 0, gets = 0;
    friend bool operator==(const io_counters&, const io_counters&) = default;
};

// object_info::o_flags. At load: the compiled flag word, before the first record.
enum : std::uint32_t {
    ob_exclusive = 0x1,
    ob_read_only = 0x2,
    ob_local = 0x4,      // never sent to a server: the name began with ':'
    ob_temporary = 0x8,  // removed at the end of the program or with its next name
    ob_inserted = 0x100,
    ob_deleted = 0x200,
    ob_updated = 0x400,
    ob_read_back = 0x800,
    ob_read_forward = 0x1000,
    ob_moved = ob_read_back | ob_read_forward,  // the current record changed in another way
    ob_any_change = ob_inserted | ob_deleted | ob_updated | ob_moved,
    ob_at_start = 0x4000,  // no current record: before the first, or positioned only
    ob_at_end = 0x8000,    // no current record: after the last, or the read failed
    ob_no_record = ob_at_start | ob_at_end,
    ob_extracted = 0x10000,  // the same for rereading, updating and deleting
    ob_no_current = ob_no_record | ob_extracted,
    ob_open_logged = 0x20000,  // or needs not be
    ob_in_trans = 0x40000,
    ob_backwards = 0x80000,    // the last positioning was
    ob_was_insert = 0x100000,  // no current record because one was inserted
    ob_rewritten = 0x200000,   // this process rewrote the current record
    ob_all_keys = 0x400000,    // on a database gateway
    ob_scroll_reset = 0x800000,
    ob_left_out = 0x1000000,      // its file takes no part in the open transaction
    ob_scroll_stale = 0x2000000,  // set at every open, until a selection starts
    ob_in_select = 0x4000000,
    ob_no_suffix = 0x8000000,
    ob_server = mode_server,
};

// object_info::lock_state
inline constexpr std::int16_t lock_record = 0x1, lock_application = 0x2, lock_file = 0x4;

// What SAVE or PUSH has kept: the values, and what the interpreter's loops know of them.
struct row_notes;
struct record_image {
    std::vector<std::uint8_t> values{};
    std::shared_ptr<const row_notes> notes{};
};

struct object_info {
    db_program* program = nullptr;
    object_layout layout;
    std::int16_t o_index = 1;  // the key for positioning and reading, from 1
    std::int16_t lookup_index = 0;
    int o_fd = -1;
    int lookup_fd = -1;
    std::int16_t audit = 0;                                   // reads and changes are told to the audit trail
    const field_choice* selected = nullptr;                   // given at the last position or keyed read
    std::unordered_map<std::uint32_t, field_choice> choices;  // by their lists' links, once they were used
    std::int32_t selection = 0;       // the SELECT that last moved the object; 0 after any other move
    running_loop* loop = nullptr;     // the innermost EXTRACT or SELECT that reads the object
    std::optional<std::string> name;  // set at run time; else the layout's
    // For the program, that is also while the file is closed for a CALL or for want of descriptors.
    bool is_open = false;
    std::string left_file;  // that it had when the program went to another folder: see note_files
    scroll_log* scroll = nullptr;
    std::uint32_t stamp = 0;       // io_sequence at the last use
    std::uint32_t roll_backs = 0;  // that have left it without a current record; only good to be compared
    std::uint32_t o_flags = ob_no_record;
    io_counters count;
    std::vector<is_key_desc> keys;  // of an indexed file, once it was opened
    row_id rowid{};                 // of the current record, or of the one beside the place of a closed file
    enum place_t {
        at_record,
        moved_record,   // it is gone or has another key: reading goes on from where it was
        passed_record,  // likewise, and it isn't current, even when it comes back
        before_record,
        behind_record,
        sought  // where POSITION or a failed GET has led on the index
    } place = at_record;
    sought_place last_sought;
    // A SELECT has used the file since, which stands elsewhere on this index: like a closed one, it goes back
    // before it is read on. 0: it is in its place.
    std::int16_t away_on = 0;
    // That record as the program has it, when the driver's copy is another one or gone. See record_at_place.
    std::vector<std::uint8_t> known;
    // Numbers that SERIAL has given the program out of the current record, and what is stored for them.
    struct taken_number {
        std::size_t offset;
        std::vector<std::uint8_t> number, next;
    };
    std::vector<taken_number> taken_numbers;
    // How the program has come through an indexed file: see passed_records.h.
    struct way_t {
        std::vector<std::uint8_t> start;  // the key from which it began; empty: an end of the file
        // Of the records with that key, those from this number on belong to it; backwards, those up to the
        // other one.
        std::uint32_t first_equal = 0, last_equal = 0;
        bool backwards = false;
        std::vector<std::uint32_t> read;    // the records that it has brought: see record_numbers.h
        std::vector<std::uint32_t> passed;  // of those that lie behind and are still to be brought
        // Where it goes on, when the current record is one of these. As in the object.
        bool is_left = false;
        row_id rowid{};
        place_t place = at_record;
        std::vector<std::uint8_t> known;
    } way;
    folder_rule folder = folder_rule::none;  // as it was when the file was opened
    char state = 0;                          // driver letter in use; 0 until the first access
    std::int16_t lock_state = 0;
    bool busy = false;  // in a call: not to be closed in favour of another file

    // The interpreter's own, for one object. The first is freed when the file is closed.
    std::vector<std::uint8_t> quick_links_key;
    std::int16_t quick_links = 0;
    record_image saved_image;
    std::vector<record_image> pushed_images;

    std::uint8_t* record() const;  // the object's buffer in the data area
};

// A temporary file that its owner can do without for a while: when descriptors run out, the one used
// longest ago is closed. Owners enter it in their program while it is open.
struct spare_file {
    enum kind_t { scroll, sort } kind;
    std::uint32_t stamp = 0;      // io_sequence at the last use
    bool busy = false;            // not to be closed now
    std::function<void()> close;  // keeps the place, closes, and removes the entry
};

inline constexpr std::int16_t lock_wait_never = 1, lock_wait_always = 2;

// What the record layer needs of one loaded program. The interpreter's program record holds it and enters
// it in `db_programs`; `db_current` is the one whose routine runs.
struct db_program {
    const table_view* table = nullptr;
    std::uint8_t* data = nullptr;      // data area
    std::vector<object_info> objects;  // by the index that object_rec gives
    std::int16_t lock_wait = 0;        // one of the two above; else the user is asked now and then
    io_counters* screen = nullptr;     // of the running screen, when statistics are kept
    std::vector<spare_file*> spare_files;
    std::shared_ptr<mem_store> memory;  // its in-memory files and their handles

    object_info& object(std::uint32_t link);
};
extern std::vector<db_program*> db_programs;  // the main program first
extern db_program* db_current;

// Builds the object states of a program whose `table` and `data` are set.
void load_objects(db_program& program);
