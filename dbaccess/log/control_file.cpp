// The control file of a data directory: whether its files are locked or read-only, for whom, and to which
// transaction log their changes go.
#include "dbaccess/log/control_file.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <optional>
#include <sstream>
#include <string>
#include <string_view>

#include "dbaccess/dbaccess.h"
#include "dbaccess/log/trans_log.h"
#include "dbaccess/remote/server_link.h"
#include "display/display.h"
#include "lib/file_rights.h"
#include "lib/letter_case.h"
#include "lib/program_hooks.h"
#include "lib/rightful_names.h"
#include "lib/site/paths.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"

std::int16_t _db_locked = 0;
std::int16_t _db_real_lock = 0;
std::string _db_lck_reason;
std::string _db_lck_tty;
std::string _db_lck_user;
std::int16_t zor_db_quiet = 0;

constexpr std::size_t reason_length = 59, name_length = 39;  // what servers can pass on

std::unique_ptr<trans_def> new_trans_def(std::string_view path) {
    static std::int32_t serial = 0;
    auto log = std::make_unique<trans_def>();
    log->path = path;
    if (!path.starts_with('/')) log->directory = current_directory();
    log->serial = ++serial;
    return log;
}

// Files may stay open while the log ends; the next one knows nothing of them.
static void end_logged_files() {
    for (db_program* program : db_programs)
        for (object_info& object : program->objects) {
            const bool logged = object.o_fd >= 0 && (object.o_flags & ob_open_logged);
            object.o_flags &= ~ob_open_logged;
            if (logged && object.state != 'M' && tr_permanent()) tr_fclose(object.o_fd, object.state);
        }
}

int free_trans_def() {
    if (!_trans_def) return 0;
    const bool open = tr_is_open();
    if (open) {  // its commit will fail, so nothing of it may stay
        io_cisam({.op = io_op::roll_back, .mode = mode_local});
        format_message2("%s: ERROR, Transaction in progress!", zor_db_file);
        ackmsg();
    }
    end_logged_files();
    tr_log_close();
    _trans_def.reset();
    return open ? -1 : 0;
}

static bool read_logging(std::string_view value, bool& on) {
    const std::string word = lower_case(value);
    on = word == "yes" || word == "y" || word == "on";
    return on || word == "no" || word == "n" || word == "off";
}

// Acts on one line; returns what is wrong with it. What stands there is not shown: a colleague may have given
// a private file this name, and messages can end in a log that he reads.
static std::string read_line(std::string_view line, int number, control_settings& to) {
    const std::size_t equals = line.find('=');
    const std::string symbol = lower_case(trimmed(line.substr(0, equals)));
    const std::string_view value = equals == line.npos ? "" : trimmed(line.substr(equals + 1));
    const bool locks = symbol == "locked";
    if (symbol.empty() || symbol[0] == '#') return {};
    if (symbol == "logfile")
        to.log = value;
    else if (locks || symbol == "readonly") {
        to.lock = locks ? db_locked : db_read_only;
        to.reason = value.substr(0, reason_length);
    } else if (symbol == "locktty")
        to.tty = value.substr(0, name_length);
    else if (symbol == "lockuser")
        to.user = value.substr(0, name_length);
    else if (symbol != "logging")
        return text_format("%s: unknown symbol in line %d", zor_db_file, number);
    else if (!read_logging(value, to.logging))
        return text_format("%s: illegal value for symbol 'logging'", zor_db_file);
    return {};
}

int read_control_settings(const std::string& path, control_settings& to, struct stat& status) {
    const file_descriptor file(open_rightly_named(path, O_RDONLY | O_NONBLOCK | O_NOCTTY));
    if (!file || fstat(file.get(), &status) != 0) return errno;
    if (!S_ISREG(status.st_mode)) return S_ISDIR(status.st_mode) ? EISDIR : EINVAL;  // a pipe may never end
    constexpr std::size_t longest = 1 << 16;  // nor does a file without end fit into the memory
    std::string text;
    if (!read_blocks(file.get(), [&](std::string_view block) { return (text += block).size() <= longest; }))
        return text.size() > longest ? EFBIG : errno;
    int number = 0;
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);)
        if (std::string fault = read_line(line, ++number, to); !fault.empty())
            to.faults.push_back(std::move(fault));
    return 0;
}

static std::optional<struct stat> followed_folder;

bool follows_settings_of(const struct stat& folder) {
    struct stat current {};
    if (!followed_folder && stat(".", &current) != 0) return false;
    return is_same_file(folder, followed_folder.value_or(current));
}

static void set_lock(std::int16_t state, std::string_view reason) {
    _db_locked = _db_real_lock = state;
    _db_lck_reason = reason.substr(0, reason_length);
}

static bool is_same_log(const std::string& path) {
    return _trans_def->path == path &&
           (path.starts_with('/') || _trans_def->directory == current_directory());
}

// As far as it decides who could have written it.
static bool is_same_namer(const log_namer& one, const log_namer& other) {
    return is_same_file(one.folder, other.folder) && has_rights_of(one.folder, other.folder) &&
           has_rights_of(one.file, other.file);
}

// Keeps the definition in use when it is for the same log, since it may have a transaction open.
static int use_log(const control_settings& settings, const struct stat& state) {
    if (!settings.logging) {
        free_trans_def();
        return 0;
    }
    log_namer namer{current_directory() + '/' + zor_db_file, state};
    stat(".", &namer.folder);
    if (_trans_def && !is_same_log(settings.log)) free_trans_def();
    if (_trans_def && _trans_def->fd >= 0 && !is_same_namer(_trans_def->namer, namer) &&
        !tr_may_be_named_by(namer))
        free_trans_def();  // and the next one won't be opened
    if (settings.log.empty()) {
        format_message2("%s: transaction log file name unknown", zor_db_file);
        ackmsg();
        return -1;
    }
    if (!_trans_def) _trans_def = new_trans_def(settings.log);
    _trans_def->namer = std::move(namer);
    return 0;
}

static int server_lock_state() {
    io_answer answer;
    if (io_net(0, {.op = io_op::lock_state, .answer = &answer}) == 0)
        set_lock(static_cast<std::int16_t>(answer.locked), answer.text);
    return 0;
}

// A control file that can't be read may say "locked": nothing is written until it can.
static int refuse_changes(int error) {
    const std::string text = text_format("Can't open/access '%s' (errno=%d)", zor_db_file, error);
    set_lock(db_read_only, text);
    format_message2("%s", text.c_str());
    ackmsg();
    return -1;
}

int zor_db() {
    set_lock(0, {});
    _db_lck_tty.clear();
    _db_lck_user.clear();
    if (use_network == 1) return server_lock_state();
    if (stat(".", &followed_folder.emplace()) != 0) followed_folder.reset();

    control_settings settings;
    struct stat status {};
    const int error = read_control_settings(zor_db_file, settings, status);
    if (error == ENOENT) {
        free_trans_def();
        return 0;
    }
    if (error != 0) return error == EMFILE && zor_db_quiet ? -1 : refuse_changes(error);
    set_lock(settings.lock, settings.reason);
    _db_lck_tty = settings.tty;
    _db_lck_user = settings.user;
    for (const std::string& fault : settings.faults) {
        format_message2("%s", fault.c_str());
        ackmsg();
    }
    if (_db_locked && !_db_lck_user.empty() && _db_lck_user == user_name) _db_locked = 0;
    return use_log(settings, status) == 0 && settings.faults.empty() ? 0 : -1;
}
