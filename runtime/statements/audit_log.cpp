// AUDIT: every change to chosen objects goes into a text file. An entry is a header line "1|...", a line
// "2|FIELD|VALUE" for each part of the object's first key, and for an update "3|FIELD|OLD|NEW" for each
// element that changed. It is written at once, so that the entries of several sessions don't mix.
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <optional>
#include <utility>

#include "dbaccess/copy_rights.h"
#include "dbaccess/dbaccess.h"
#include "dbaccess/log/trans_log.h"
#include "dbaccess/record_layer.h"
#include "dbaccess/remote/server_link.h"
#include "lib/file_writers.h"
#include "lib/held_file.h"
#include "lib/open_to_others.h"
#include "lib/program_hooks.h"
#include "lib/scoped_value.h"
#include "lib/site/paths.h"
#include "lib/site/processes.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"
#include "lib/values/dates.h"
#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"
#include "runtime/dispatch.h"
#include "runtime/statements/statements.h"

namespace {

enum change_kind { inserted = 7, updated = 8, deleted = 9 };
constexpr std::size_t longest_name = 30;
// What one record of the transaction log takes.
constexpr std::size_t longest_write = tr_max_record - tr_image_record::image;

}  // namespace

static audited_object* find_audited(const object_info& object) {
    for (audited_object& audited : prg->audits)
        if (audited.object == &object) return &audited;
    return nullptr;
}

static audited_object& audited(const object_info& object, const char* asked_by) {
    audited_object* const found = find_audited(object);
    if (!found) miscerror("Internal TALVEN-4GL error in %s", asked_by);
    return *found;
}

// --- the text of an entry

static std::string shown_value(const object_field& field, const std::uint8_t* value) {
    const std::string text = fmt_fld(value, field.desc, field.type);
    return std::string(strip_trail(is_numeric(field.desc) ? without_leading_blanks(text) : text));
}

static std::string header_lines(const object_info& object, char letter, const std::uint8_t* record) {
    const std::int64_t now = ztime();
    std::string entry = text_format("1|%c|%s||%u|%ld|%s\n", letter, user_name.c_str(),
                                    static_cast<std::uint16_t>(now / seconds_per_day + day_of_1970),
                                    static_cast<long>(now % seconds_per_day),
                                    object.layout.name.substr(0, longest_name).c_str());
    if (object.layout.keys.empty()) return entry;
    for (const object_key_part& part : object.layout.keys.front().parts)
        if (const object_field* const field = object.layout.find(part.field))
            entry +=
                "2|" + std::string(field->name) + "|" + shown_value(*field, record + field->offset) + "\n";
    return entry;
}

static std::string changed_lines(const object_info& object, const std::uint8_t* before,
                                 const std::uint8_t* after) {
    std::string lines;
    for (const object_field& field : object.layout.fields) {
        for (int element = 0; element < field.occurs; ++element) {
            const int place = field.offset + element * field.size;
            if (std::memcmp(before + place, after + place, field.size) == 0) continue;
            lines.append("3|").append(field.name.substr(0, longest_name));
            if (field.occurs > 1) lines += "[" + std::to_string(element + 1) + "]";
            lines +=
                "|" + shown_value(field, before + place) + "|" + shown_value(field, after + place) + "\n";
        }
    }
    return lines;
}

// --- the file

[[noreturn]] static void file_fault() {
    const int error = errno != 0 ? errno : iserrno;
    const std::string holder = iserrno == ISERR_LOCKED ? name_of_process(std::exchange(islockholder, 0)) : "";
    miscerror("Can't open audit log file '%s' (errno=%d)%s", prg->audit_file.c_str(), error, holder.c_str());
}

// It is as private as the most private file whose records it may come to hold.
static mode_t mode_of_new(const std::string& path) {
    mode_t widest = 0666;
    for (const audited_object& audited : prg->audits) widest &= mode_of_copy(*audited.object, path);
    return widest;
}

// The user's own, where no colleague can have put one that is open to him, is meant for whoever reads it.
static bool is_users_choice(int file, const struct stat& status) {
    return (status.st_uid == geteuid() || status.st_uid == 0) &&
           (!(status.st_mode & 077) || is_in_users_place(system_name(file)));
}

// Asked for each change, and seldom answered otherwise than for the last one.
static bool may_readers_see(int file, const struct stat& status, audited_object& audited) {
    object_info& object = *audited.object;
    const int records = is_local(object) ? file_of_records(driver_of(object), object.o_fd) : -1;
    struct stat source {};
    if (is_local(object) && records < 0)  // not open, or its name is another's by now
        return object.o_fd < 0 || driver_of(object) != 'I';
    if (records >= 0 && fstat(records, &source) != 0) return false;
    const auto is_known = [](const struct stat& now, const struct stat& before) {
        return is_same_file(now, before) && has_rights_of(now, before);
    };
    if (is_known(status, audited.shown_in) && is_known(source, audited.source)) return true;
    const auto may_read = [&] {
        return records >= 0 ? may_all_read_who_read(file, records)
                            : !(status.st_mode & 044 & ~mode_of_copy(object, system_name(file)));
    };
    if (!is_users_choice(file, status) && !may_read()) return false;
    audited.shown_in = status;
    audited.source = source;
    return true;
}

// Whoever has put it there lets people read there what the program changes.
static bool may_hold_changes(int file) {
    struct stat status;
    if (fstat(file, &status) != 0) return false;
    return S_ISCHR(status.st_mode) || std::ranges::all_of(prg->audits, [&](audited_object& audited) {
               return may_readers_see(file, status, audited);
           });
}

// A server tells only its mode, which is enough for private records; older ones don't.
static bool may_hold_changes_there(const io_call& opened, const std::string& path) {
    constexpr mode_t others = 066;
    io_answer answer;
    io_call asked = opened;
    asked.op = io_op::info;
    asked.key = -1;
    asked.answer = &answer;
    return (mode_of_new(path) & others) || io_text(asked) != 0 || !(answer.status.mode & others);
}

namespace {

struct audit_file {
    io_mode mode = 0;
    int handle = -1;
    bool logged = false;  // its lines take part in the transaction

    audit_file() {
        std::string path = prg->audit_file;
        int server;
        if (path.starts_with(':')) {
            path.erase(0, 1);
            mode = mode_local;
        } else if (const auto remote = net_file_name(path, server)) {
            path = *remote;
            mode = static_cast<io_mode>(server + 1) << mode_server_shift;
        }
        handle = open(path);
        if (handle < 0) file_fault();
        logged = tr_permanent() && !io_is_remote({.op = io_op::write, .mode = mode});
        if (logged && tr_fopen(handle, path, 'T') != 0) file_fault();
    }
    ~audit_file() {
        if (logged) tr_fclose(handle, 'T');
        io_text({.op = io_op::close, .mode = mode, .handle = handle});
    }
    audit_file(const audit_file&) = delete;
    audit_file& operator=(const audit_file&) = delete;

    // A file that is missing is created, unless another session does so right now.
    int open(const std::string& path) const {
        for (const io_mode create : {io_mode{0}, mode_create | mode_keep, io_mode{0}}) {
            std::optional<narrower_mask> mask;
            const mode_t widest = create ? mode_of_new(path) : 0666;
            if (create) mask.emplace(widest);
            errno = iserrno = 0;
            const int opened = io_text(
                {.op = io_op::open, .mode = mode | create | (widest & 066 ? 0 : mode_private), .path = path});
            if (opened >= 0 && !create && !may_hold(opened, path)) {
                io_text({.op = io_op::close, .mode = mode, .handle = opened});
                errno = EACCES;
                return -1;
            }
            if (opened >= 0 || (errno != ENOENT && errno != EEXIST && iserrno != ENOENT && iserrno != EEXIST))
                return opened;
        }
        return -1;
    }
    bool may_hold(int opened, const std::string& path) const {
        const io_call there{.op = io_op::write, .mode = mode, .handle = opened};
        return io_is_remote(there) ? may_hold_changes_there(there, path) : may_hold_changes(opened);
    }
    // The driver ends what it writes with a newline of its own.
    void append(std::string_view lines) const {
        while (!lines.empty()) {
            std::size_t end = lines.size();
            if (end > longest_write)
                end = std::min(lines.rfind('\n', longest_write - 1), longest_write - 1) + 1;
            std::string part(lines.substr(0, end - 1));
            lines.remove_prefix(end);
            if (io_text({.op = io_op::write,
                         .mode = mode,
                         .handle = handle,
                         .record = reinterpret_cast<std::uint8_t*>(part.data()),
                         .length = static_cast<int>(part.size())}) < 0)
                file_fault();
        }
    }
};

}  // namespace

// The record as the file has it now: a change may have left fields out.
static const std::uint8_t* written_record(object_info& object, const std::uint8_t* record) {
    static std::uint8_t written[io_max_record];
    const field_choice* const selected = object.selected;
    const bool known = object.state == 'I' && get_rec_buf(object, written) == 0;
    object.selected = selected;
    return known ? written : record;
}

static void set_file_name(op_link file) {
    std::string name;
    if (file != 0) name = chain_file_name(file);
    if (name.empty()) {
        if (!prg->audit_file.empty()) return;
        name = "audit.log";
    }
    // Either mark keeps the file on this computer; ':' also keeps the data directory out of the name.
    prg->audit_file = expanded_file_name(name[0] == '!' ? ":" + name.substr(1) : name);
}

void audit_on(op_link objects, op_link file) {
    for (const auto entry : table_list(prg->table, objects, list_rec::next)) {
        object_info& object = object_at(table_get(entry, list_rec::item));
        if (find_audited(object)) {
            ++object.audit;
            continue;
        }
        const std::uint8_t* const record = object.record();
        prg->audits.push_front({&object, {record, record + object.layout.record_size}});
        object.audit = 1;
    }
    set_file_name(file);
}

void audit_off(op_link objects) {
    if (objects == 0) {
        for (const audited_object& audited : prg->audits) audited.object->audit = 0;
        prg->audits.clear();
    }
    for (const auto entry : table_list(prg->table, objects, list_rec::next)) {
        const object_info* const object = &object_at(table_get(entry, list_rec::item));
        prg->audits.remove_if([&](const audited_object& audited) {
            return audited.object == object && --audited.object->audit <= 0;
        });
    }
    if (prg->audits.empty()) prg->audit_file.clear();
}

void audit_get(object_info* object, const std::uint8_t* record) {
    audited_object& known = audited(*object, "audit_get");
    std::memcpy(known.before.data(), record, known.before.size());
}

void audit_log(object_info* object, const std::uint8_t* record, int kind) {
    audited_object& known = audited(*object, "audit_log");
    std::string entry;
    if (kind == updated) {
        record = written_record(*object, record);
        entry = changed_lines(*object, known.before.data(), record);
        if (entry.empty()) return;
        entry.insert(0, header_lines(*object, 'U', known.before.data()));
        std::memcpy(known.before.data(), record, known.before.size());
    } else {
        entry = kind == inserted ? header_lines(*object, 'I', record)
                                 : header_lines(*object, 'D', known.before.data());
    }
    const scoped_value<int> kept_iserrno(iserrno, 0);
    audit_file().append(entry);
}
