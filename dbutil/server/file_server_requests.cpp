// What a session does: it reads requests, carries them out with the drivers of the database layer and answers
// each one. Nothing in a request is believed: every length, position, count and number is checked against the
// bytes that came and against the record length of the file. What doesn't fit is answered with -1.
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <utility>
#include <vector>

#include "dbaccess/dbaccess.h"
#include "dbaccess/drivers/plain_files.h"
#include "dbaccess/isam/isam.h"
#include "dbaccess/log/other_folders.h"
#include "dbaccess/log/trans_log.h"
#include "dbutil/server/file_server.h"
#include "lib/file_rights.h"
#include "lib/open_to_others.h"
#include "lib/program_hooks.h"
#include "lib/rightful_names.h"
#include "lib/scoped_value.h"
#include "lib/site/data_directory.h"
#include "lib/site/paths.h"
#include "lib/site/session_table.h"
#include "lib/text.h"

namespace {

constexpr int most_files = 64;

struct server_file {
    std::string name;
    int handle = -1;  // the driver's; -1: a free slot
    int length = 0;
    bool logged = false;  // its opening is in the transaction log
    bool is_old = false;  // the client has removed it, or made it anew
    char type = 0;
    folder_rule folder = folder_rule::none;  // as it was when the file was opened
    std::vector<is_key_desc> keys;
    io_driver driver = nullptr;

    bool has_lines() const { return driver == io_raw_line; }
    bool has_blocks() const { return driver == io_binary; }
    bool has_fixed_records() const { return driver == io_cisam || driver == io_fix || driver == io_dbseq; }
};

}  // namespace

static std::array<server_file, most_files> files;
static int serv_flags = 0;
static std::array<std::uint8_t, 0x10000> record;

namespace {

struct request {
    io_op op;
    int handle;
    int mode;
    int key;
    net_reader payload;
};

struct reply {
    int result = -1;
    int error = 0;
    net_bytes payload;
};

}  // namespace

// --- the session's directory

static bool is_elsewhere = false;  // than where it has read its settings

static void leave_log(server_file& file) {
    if (std::exchange(file.logged, false) && tr_permanent()) tr_fclose(file.handle, file.type);
}

// The session's changes follow the control file of its directory, also those of files that are open already.
// But a transaction ends in the log in which it began.
static void follow_settings() {
    if (!is_elsewhere || tr_is_open()) return;
    is_elsewhere = false;
    for (server_file& file : files) {
        if (file.handle < 0) continue;
        leave_log(file);
        file.folder = folder_rule::unknown;
    }
    zor_db();
}

static int enter_directory(const std::string& directory) {
    if (chdir_rightly_named(directory) != 0) return -1;
    zor_utab(server_state.name, directory);
    is_elsewhere = true;
    follow_settings();
    return 0;
}

// The directory of the first file. A transaction that has begun has no changes yet: it belongs into the log
// of this directory.
static void enter_first_directory(const std::string& directory) {
    const bool begun = tr_is_open();
    if (begun) io_cisam({.op = io_op::roll_back});
    enter_directory(directory);
    if (begun) io_cisam({.op = io_op::begin});
}

// Good in every folder, as the transaction log needs it. The client has expanded what its program says of
// variables; what is left belongs to the name.
static std::string whole_name(std::string_view name) {
    return std::filesystem::path(data_directory()).append(name).lexically_normal();
}

static std::string name_to_open(std::string_view name) {
    std::string path = whole_name(name);
    if (std::exchange(server_state.get_first_directory, false) && name.starts_with('/')) {
        const std::string directory = path.substr(0, path.find_last_of("/\\"));
        if (!directory.empty()) enter_first_directory(directory);
    }
    return path;
}

// --- files

static bool free_descriptor() {
    return vclose() > 0 || cisam_spare_one();
}

// A change of the whole file. The session's temporary files are no part of the database.
static bool is_refused_by_lock(const std::string& path, char file_type, reply& to) {
    const std::string own = private_tmp_dir();
    if (!own.empty() && path.substr(0, path.rfind('/')) == own) return false;
    const folder_rule rule =
        _db_locked != 0 ? folder_rule::locked : rule_beside(path, file_type, free_descriptor);
    to.error = refusal_beside(rule, path, file_type);
    return to.error != 0;
}

static bool is_sound(const is_key_desc& key, int length) {
    return std::all_of(key.part, key.part + key.parts, [&](const is_key_part& part) {
        return part.start >= 0 && part.length > 0 && part.start + part.length <= length;
    });
}

// Takes an open request apart; false when it makes no sense.
static bool read_open(const request& from, server_file& file, std::string_view& name) {
    net_reader payload = from.payload;
    file.type = static_cast<char>(payload.word());
    file.length = payload.word();
    const int keys_length = payload.word();
    const int name_length = payload.word();
    net_reader keys(payload.take(static_cast<std::size_t>(std::max(keys_length, 0))));
    for (int i = 0; i < from.key && !keys.rest.empty(); ++i) file.keys.push_back(keys.key());
    const const_bytes text = payload.take(static_cast<std::size_t>(std::max(name_length, 0)));
    name = {reinterpret_cast<const char*>(text.data()), text.size()};
    name = name.substr(0, name.find('\0'));
    file.driver = find_driver(file.type);
    const auto sound = [&](const auto& key) { return is_sound(key, file.length); };
    return payload.good && keys.good && file.driver && file.length >= 0 && from.key <= is_max_keys &&
           std::all_of(file.keys.begin(), file.keys.end(), sound);
}

// A client leaves such a file where it knows its name. Under another one that leads there, its changes would
// be lost.
static void mark_old_files() {
    for (auto& file : files)
        if (file.handle >= 0 && file.driver == io_cisam) file.is_old = isgone(file.handle);
}

static void serve_open(const request& from, reply& to) {
    server_file file;
    std::string_view name;
    if (!read_open(from, file, name)) return;
    const auto slot =
        std::find_if(files.begin(), files.end(), [](const auto& each) { return each.handle < 0; });
    if (slot == files.end()) {
        to.error = EMFILE;
        return;
    }
    file.name = name_to_open(name);
    if ((from.mode & mode_create) && is_refused_by_lock(file.name, file.type, to)) return;
    if (!(from.mode & mode_read_only)) file.folder = rule_beside(file.name, file.type, free_descriptor);
    const io_call call{.op = io_op::open,
                       .mode = static_cast<io_mode>(from.mode & 0xFFFF),
                       .path = file.name,
                       .length = file.length,
                       .keys = file.keys,
                       .key = from.key};
    // For its own files the kit has given up descriptors already, and can open them again at each try.
    const auto free_one = file.driver == io_cisam ? cisam_spare_one : free_descriptor;
    do file.handle = file.driver(call);
    while (file.handle < 0 && (iserrno == EMFILE || iserrno == ISERR_TOO_MANY_FILES) && free_one());
    if (file.handle < 0) return;
    file.logged = file.type == 'I' && cisam_was_logged(file.handle);
    if (from.mode & mode_create) mark_old_files();
    to.result = static_cast<int>(slot - files.begin()) + 1;
    *slot = std::move(file);
}

static void forget(server_file& file) {
    leave_log(file);
    file = {};
}

static void serve_close(server_file& file, const request& from, reply& to) {
    const io_mode in_trans = static_cast<io_mode>(from.mode) & mode_in_trans;
    to.result = file.driver({.op = io_op::close, .mode = in_trans, .handle = file.handle});
    const scoped_value<int> kept_iserrno(iserrno);
    forget(file);
}

// --- records

static io_call file_call(const server_file& file, const request& from) {
    return {.op = from.op,
            .mode = static_cast<io_mode>(from.mode & 0xFFFF),
            .handle = file.handle,
            .record = record.data(),
            .length = file.length,
            .keys = file.keys,
            .key = from.key};
}

static bool fit(const std::vector<io_range>& fields, int length) {
    std::size_t all = isrowid.size();
    return std::all_of(fields.begin(), fields.end(), [&](const io_range& field) {
        all += field.length;
        return field.offset + field.length <= length && all <= net_max_payload;
    });
}

// Takes the field list off a request; false when it can't be one for this file.
static bool take_fields(const server_file& file, net_reader& payload, std::vector<io_range>& fields) {
    if ((serv_flags & net_field_lists) && !payload.rest.empty()) fields = payload.fields();
    return payload.good && fit(fields, file.length);
}

// Puts the value of the request's key into the record, where the driver looks for it.
static bool take_key_value(const server_file& file, const request& from, net_reader& payload) {
    if (file.keys.empty()) return true;
    if (from.key < 1 || from.key > static_cast<int>(file.keys.size())) return false;
    const is_key_desc& key = file.keys[from.key - 1];
    for (const auto& part : std::span(key.part, key.parts)) {
        const const_bytes value = payload.take(static_cast<std::size_t>(part.length));
        std::copy(value.begin(), value.end(), record.begin() + part.start);
    }
    return payload.good;
}

static void serve_position(const server_file& file, const request& from, reply& to) {
    net_reader payload = from.payload;
    std::vector<io_range> fields;
    const bool to_an_end = (from.mode & (mode_first | mode_last)) != 0;
    if (!take_fields(file, payload, fields) || (!take_key_value(file, from, payload) && !to_an_end)) return;
    to.result = file.driver(file_call(file, from));
}

// What a read found: the row identifier, then the record or the fields asked for.
static void put_record(const server_file& file, const std::vector<io_range>& fields, reply& to) {
    if (serv_flags & net_row_ids) net_put(to.payload, isrowid);
    const auto length = file.has_lines()    ? std::strlen(reinterpret_cast<const char*>(record.data())) + 1
                        : file.has_blocks() ? static_cast<std::size_t>(to.result)
                                            : static_cast<std::size_t>(file.length);
    if (fields.empty()) net_put(to.payload, const_bytes(record).first(length));
    for (const auto& field : fields)
        net_put(to.payload, const_bytes(record).subspan(field.offset, field.length));
}

static void serve_read(const server_file& file, const request& from, reply& to) {
    constexpr int without_key = mode_next | mode_previous | mode_current | mode_first | mode_last;
    net_reader payload = from.payload;
    std::vector<io_range> fields;
    const bool by_key = from.op == io_op::read && !(from.mode & without_key);
    if (!take_fields(file, payload, fields) || (by_key && !take_key_value(file, from, payload))) return;
    io_call call = file_call(file, from);
    if (file.has_lines()) call.length = static_cast<int>(net_max_line) + 1;
    to.result = file.driver(call);
    if (to.result == 0 || (to.result > 0 && file.has_blocks())) put_record(file, fields, to);
}

// --- changes

static bool may_change(server_file& file, reply& to) {
    if (file.folder == folder_rule::unknown) file.folder = rule_beside(file.name, file.type, free_descriptor);
    const folder_rule rule = _db_locked != 0 ? folder_rule::locked : file.folder;
    if (rule != folder_rule::none) to.error = refusal_beside(rule, file.name, file.type);
    if (to.error != 0) return false;
    if (!tr_permanent() || file.logged) return true;
    if (tr_fopen(file.handle, file.name, file.type) != 0) return false;
    file.logged = true;
    return true;
}

// The bytes of a whole record, or as many as there are where that is for the client to say.
static bool take_record(const server_file& file, net_reader& payload, io_call& call) {
    if (!file.has_fixed_records()) call.length = static_cast<int>(payload.rest.size());
    const const_bytes bytes = payload.take(static_cast<std::size_t>(call.length));
    std::copy(bytes.begin(), bytes.end(), record.begin());
    return payload.good;
}

static void serve_write(server_file& file, const request& from, reply& to) {
    net_reader payload = from.payload;
    io_call call = file_call(file, from);
    if (!take_record(file, payload, call) || !may_change(file, to)) return;
    to.result = file.driver(call);
    if (to.result == 0 && (serv_flags & net_row_ids)) net_put(to.payload, isrowid);
}

static void serve_rewrite(server_file& file, const request& from, reply& to) {
    net_reader payload = from.payload;
    io_call call = file_call(file, from);
    std::vector<io_range> fields;
    if (!take_fields(file, payload, fields)) return;
    for (const auto& field : fields) {
        const const_bytes value = payload.take(field.length);
        std::copy(value.begin(), value.end(), record.begin() + field.offset);
    }
    if (!payload.good || (fields.empty() && !take_record(file, payload, call)) || !may_change(file, to))
        return;
    call.fields = fields;
    to.result = file.driver(call);
}

// --- everything about an open file

// Clients make files of records that are as private as these. So for others a file is as open as the way to
// it, and a group that has nobody else is none.
static void narrow_mode(const server_file& file, io_file_status& status) {
    const int records = file.driver == io_cisam ? isfiles(file.handle)[0] : file.handle;
    file_rights rights;
    const bool is_reached = is_reached_by_others(records) && read_rights(records, rights);
    if (!is_reached || !may_let_others(rights, S_IROTH)) status.mode &= ~044;
    if (!is_reached || !may_let_others(rights, S_IWOTH)) status.mode &= ~022;
}

static void serve_info(const server_file& file, const request& from, reply& to) {
    io_answer answer;
    io_call call = file_call(file, from);
    call.answer = &answer;
    to.result = file.driver(call);
    if (to.result == 0 && from.key < 0) narrow_mode(file, answer.status);
    if (to.result == 0) net_put_answer(to.payload, answer, from.key);
}

static void serve_rowid(const server_file& file, const request& from, reply& to) {
    net_reader payload = from.payload;
    if (from.op != io_op::get_rowid) {
        const const_bytes rowid = payload.take(isrowid.size());
        if (!payload.good) return;
        std::copy(rowid.begin(), rowid.end(), isrowid.begin());
    }
    to.result = file.driver(file_call(file, from));
    if (to.result != 0) return;
    if (from.op == io_op::get_rowid)
        net_put(to.payload, isrowid);
    else if (file.driver == io_cisam)
        net_put(to.payload, const_bytes(record).first(static_cast<std::size_t>(file.length)));
}

static void serve_file(server_file& file, const request& from, reply& to) {
    if (file.is_old && from.op != io_op::close) {
        to.error = ISERR_NOT_OPEN;
        return;
    }
    switch (from.op) {
        case io_op::close: serve_close(file, from, to); break;
        case io_op::position: serve_position(file, from, to); break;
        case io_op::read:
        case io_op::saved_copy: serve_read(file, from, to); break;
        case io_op::write: serve_write(file, from, to); break;
        case io_op::rewrite: serve_rewrite(file, from, to); break;
        case io_op::remove:
            if (may_change(file, to)) to.result = file.driver(file_call(file, from));
            break;
        case io_op::info: serve_info(file, from, to); break;
        case io_op::get_rowid:
        case io_op::read_rowid:
        case io_op::set_rowid: serve_rowid(file, from, to); break;
        default: to.result = file.driver(file_call(file, from)); break;
    }
}

// --- requests without an open file

// The file type stands where other requests have their mode.
static void serve_by_type(const request& from, reply& to) {
    const io_driver driver = find_driver(static_cast<char>(from.mode));
    if (!driver) return;
    net_reader payload = from.payload;
    io_answer answer;
    io_call call{.op = from.op, .answer = &answer};
    std::string path;
    if (from.op == io_op::erase || from.op == io_op::exists) call.path = path = whole_name(payload.text());
    if (!payload.good ||
        (from.op == io_op::erase && is_refused_by_lock(path, static_cast<char>(from.mode), to)))
        return;
    to.result = driver(call);
    if (from.op == io_op::erase && to.result == 0) mark_old_files();
    if (from.op == io_op::temp_name && to.result == 0) {
        server_state.has_temporary_files = true;
        net_put_text(to.payload, answer.text);
    }
    if (from.op != io_op::close_all || driver != io_cisam) return;
    for (auto& file : files)
        if (file.driver == io_cisam) forget(file);
}

static void serve_transaction(const request& from, reply& to) {
    to.result = io_cisam({.op = from.op});
}

// Clients expand file names with the server's environment.
static void serve_environment(const request& from, reply& to) {
    constexpr std::size_t longest = 4099;
    net_reader payload = from.payload;
    const std::string name(payload.text());
    if (!payload.good) return;
    const std::string value = environment_text(name.c_str());
    net_put_text(to.payload, is_secret_variable(name, value) ? "" : value.substr(0, longest));
    to.result = 0;
}

static void serve_directory(const request& from, reply& to) {
    net_reader payload = from.payload;
    const std::string directory(payload.text());
    if (!payload.good) return;
    server_state.get_first_directory = false;
    to.result = enter_directory(directory);
    to.error = to.result < 0 ? errno : 0;
}

static void serve_session(const request& from, reply& to) {
    to.result = 0;
    switch (from.op) {
        case io_op::current_dir: net_put_text(to.payload, _zor_cwd); break;
        case io_op::lock_state:
            net_put_word(to.payload, _db_locked);
            net_put_text(to.payload, _db_lck_reason);
            break;
        case io_op::level:
            serv_flags = from.mode;
            if (from.mode & net_proves) net_put_text(to.payload, server_state.proof);
            if ((from.mode & ~(net_field_lists | net_row_ids | net_proves)) == 0) break;
            to.result = -1;
            to.error = err_no_server;
            break;
        default: to.result = -1; break;
    }
}

static void serve(const request& from, reply& to) {
    if (from.handle < 0 || from.handle > most_files) return;
    follow_settings();
    switch (from.op) {
        case io_op::open: return serve_open(from, to);
        case io_op::erase:
        case io_op::close_all:
        case io_op::exists:
        case io_op::temp_name: return serve_by_type(from, to);
        case io_op::begin:
        case io_op::commit:
        case io_op::roll_back: return serve_transaction(from, to);
        case io_op::change_dir: return serve_directory(from, to);
        case io_op::environment: return serve_environment(from, to);
        case io_op::current_dir:
        case io_op::lock_state:
        case io_op::level: return serve_session(from, to);
        case io_op::disconnect: tidy_up(0);
        default: break;
    }
    if (from.handle == 0 || files[from.handle - 1].handle < 0) return;
    serve_file(files[from.handle - 1], from, to);
}

// --- the loop

// Reads a payload; false when a packed one would not fit, whose request can't be carried out.
static bool read_payload(int length, net_bytes& payload) {
    payload.resize(static_cast<std::size_t>(std::abs(length)));
    read_net(payload);
    if (length >= 0) return true;
    static net_bytes packed;
    packed.swap(payload);
    return net_unpack(packed, record.size(), payload);
}

static void send_reply(const reply& to) {
    static net_bytes message;
    message.assign(net_reply_head::size, 0);
    const bool fits = to.payload.size() <= net_max_payload;
    const int error = to.error ? to.error : iserrno ? iserrno : to.result < 0 ? errno : 0;
    put(message.data(), net_reply_head::result, static_cast<unsigned>(fits ? to.result : -1));
    put(message.data(), net_reply_head::error, static_cast<unsigned>(error));
    net_add_payload(message, net_reply_head::length, fits ? const_bytes(to.payload) : const_bytes{});
    server_write_net(message);
}

void serve_requests() {
    zor_db();
    net_bytes payload;
    for (;;) {
        std::array<std::uint8_t, net_request_head::size> head;
        read_net(head);
        const auto word = [&](be16_at field) {
            return static_cast<int>(static_cast<std::int16_t>(get(head.data(), field)));
        };
        const bool complete = read_payload(word(net_request_head::length), payload);
        reply answer;
        iserrno = errno = 0;
        if (complete)
            serve({.op = static_cast<io_op>(word(net_request_head::operation)),
                   .handle = word(net_request_head::handle),
                   .mode = word(net_request_head::mode) & 0xFFFF,
                   .key = word(net_request_head::key),
                   .payload = net_reader(payload)},
                  answer);
        send_reply(answer);
    }
}
