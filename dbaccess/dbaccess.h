// The record layer: what 4GL programs do with their objects. Files are opened on demand; everything returns
// 0, or a negative value with `iserrno`, unless it says otherwise. Record arguments are the object's own
// buffer when left out. `list` is the link of a compiled field list (0: none): then only those fields of a
// record change.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "dbaccess/error_numbers.h"
#include "dbaccess/object_info.h"

// For the start of every program that uses the record layer.
void db_install_hooks();

// Flags of an open. The low ones stay in object_info::o_flags.
enum : std::uint32_t {
    open_exclusive = ob_exclusive,
    open_read_only = ob_read_only,
    open_local = ob_local,
    open_temporary = ob_temporary,
    open_create_missing = 0x10,
    open_create = 0x20,  // or empty the file
    open_private = 0x80,
    open_in_trans = ob_in_trans,
};

// Options of reading and positioning; without a direction: equal to the key, or the next greater.
enum : std::uint32_t {
    get_next = 0x1,
    get_previous = 0x2,
    get_first = 0x10,
    get_last = 0x20,
    get_lock = 0x40,
    get_current = 0x80,
    get_before = 0x100,
    get_after = 0x200,
    get_reached = 0x400,      // of rereading with a lock: see mode_reached
    get_onward = 0x40000,     // of positioning: on the way to the next record
    update_strict = 0x10000,  // somebody else's equal change is a conflict too
};

// The state of the record layer that others read and set.
extern std::uint32_t io_sequence;      // counts uses, so that the file used longest ago can be told
extern std::int16_t io_internal;       // the interpreter's own call: report failures even to quiet callers
extern std::string io_op_description;  // the statement in progress, for error reports
extern std::int16_t dont_check;        // open files whose records are longer than the program's
extern std::int16_t trans_flag;        // 0 no transaction, 1 of all objects, -1 of a list

// Scroll logs follow the moves of an object. Whoever keeps them fills these in; beside them the record
// layer calls the audit, selection and quick-link functions of lib/program_hooks.h.
struct scroll_calls {
    void (*reset)(scroll_log& log, bool backwards) = nullptr;
    void (*add)(scroll_log& log, const row_id& rowid) = nullptr;
};
extern scroll_calls scroll_hooks;

int open_file(object_info& object, std::optional<std::string_view> name, std::uint32_t flags,
              std::uint32_t list = 0, bool quiet = false);
// 0 when the file is open. Quiet callers get a failure back, others never return from one.
int open_file_ex(object_info& object, std::optional<std::string_view> name, std::uint32_t flags,
                 std::uint32_t list = 0, bool quiet = false);
int remove_file(object_info& object);
int get_file_status(object_info& object, io_answer& answer, int key);
std::string vername(const object_info& object);  // the file's name, environment references expanded

int pos_index(object_info& object, int index);
int pos_file(object_info& object, std::uint32_t options, std::uint8_t* key = nullptr, std::uint32_t list = 0);
// Whether a read failed because there is no such record, or not any more. Other errors must not look like the
// end of a file: the program would go on as if it had seen all records.
bool is_absent_record();
int readkey(object_info& object, std::uint32_t options, std::uint8_t* record = nullptr,
            std::uint32_t list = 0);
int nextprev(object_info& object, std::uint32_t options, std::uint8_t* record = nullptr,
             std::uint32_t list = 0);
int reread(object_info& object, std::uint32_t options, std::uint8_t* record = nullptr,
           std::uint32_t list = 0);
// The same into `altrec`, but an error when another record has got the number of the one that the program
// knows.
int read_current(object_info& object, std::uint32_t options, std::uint32_t list = 0);
int get_rec_buf(object_info& object, std::uint8_t* record, std::uint32_t list = 0);
int get_rowid(object_info& object);
int set_rowid(object_info& object, std::uint32_t list, bool read);
bool rowid_is_null(const row_id& rowid);

int insert(object_info& object, std::uint32_t options, std::uint8_t* record = nullptr);
int update(object_info& object, std::uint32_t options, std::uint8_t* record = nullptr,
           std::uint32_t list = 0);
int delete_rec(object_info& object);

// A keyed read on a second handle of the file. The key values stand in `altrec`, where the record arrives.
struct lookup_key {
    int number = 1;
    bool approximate = false;  // the next greater record will do when its leading parts are the same
    int parts = 0;             // how many of them; 0: all
};
int lookup(object_info& object, const lookup_key& key, std::uint32_t list = 0);

// The objects of a transaction keep their record locks until it ends, unless `release_locks`.
struct trans_objects {
    std::span<object_info* const> objects{};
    bool listed = false;   // only these take part; without a list those that are written
    bool all_but = false;  // all but these take part
};
int begin_trans(const trans_objects& which = {}, bool release_locks = false);
int commit_trans();
int rollback_trans();
// The last rollback has failed in a step. Its transaction stays open in the log, for recovery to undo.
extern bool tr_half_undone;
bool in_a_trans();
// For a program that goes on after it has lost a file server: its files there are opened anew, over a new
// connection, when they are used next.
void leave_lost_files();
int unlock(object_info& object);
void unlockall_prg(db_program& program);
void unlockall();
bool lock_wait(object_info& object, bool application_lock = false);  // true: try again
inline bool is_locked_error() {
    return iserrno == ISERR_LOCKED || iserrno == ISERR_KEY_LOCKED;
}

int close_file(object_info& object, bool keep_position);
// Before the program goes to another folder, or changes a variable that may stand in the names of files.
// Objects that stay open go on with their files; of the others the place is only good in the file that they
// had.
void note_files(bool only_by_variables = false);
io_mode close_all_prg(db_program& program, bool end_of_run);
void close_all(bool end_of_run);
// The program itself closes all its objects, or those of one library.
void close_as_asked(db_program* only = nullptr);
void begin_all_anew();  // behind that, in another folder: each object at its file's start, but in a loop
bool close_one(int count, bool indexed);  // frees a descriptor

const object_field& field_in(const object_info& object, std::uint32_t field);
int rec_offs(const object_info& object, std::uint32_t field);
std::uint8_t* copy_fl_fields(object_info& object, std::uint32_t list, std::uint8_t* to,
                             const std::uint8_t* from);

extern std::int16_t _db_locked;     // 0 open, 1 locked, 2 read-only; what the record layer obeys
extern std::int16_t _db_real_lock;  // the same for everybody else
extern std::string _db_lck_reason;
extern std::string _db_lck_tty;
extern std::string _db_lck_user;
extern std::int16_t zor_db_quiet;
int zor_db();  // reads the control file of the data directory

// The text of a database error; -1: of the last one.
const char* err_desc(int number);
