/*
 * Gathers the state from which the rest of the mail store works: the user, the paths of his mail,
 * notes and news, and whether his mail is kept here or with a daemon. start_mail_session derives
 * these globals in one pass for whoever is in user_name, so that name must be set first. What the
 * store says goes through the function pointers in dialogue, which print plain lines until a
 * program with a screen replaces them. The note directory is made and checked separately, after
 * the session has started.
 */
#include "mail/store/session.h"

#include <fcntl.h>
#include <pwd.h>
#include <sys/stat.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <initializer_list>

#include "lib/rightful_names.h"
#include "lib/site/mailbox_path.h"
#include "lib/site/paths.h"
#include "lib/site/processes.h"
#include "lib/site/user_registration.h"
#include "lib/terminal_text.h"
#include "lib/text.h"
#include "mail/store/delivery/daemon_client.h"
#include "mail/store/delivery/delivery.h"
#include "mail/store/message/message.h"
#include "mail/store/store_files.h"
#include "spool/mail/recipients.h"

std::string maildir, pubnotedir, notedir, newsdir, pub_teledex_file, pri_teledex_file, sendmaildir;
std::string startofmail, endofmail, nominated_host;
bool is_user_home = true;
bool has_network = false;
user_defaults uo;
bool use_curses = false;

static file_descriptor debug_file;

static void print_line(const std::string& text) {
    if (text.empty()) return;
    // Only a terminal gets the converted text; a pipe or a file receives the bytes as they are.
    std::puts(isatty(STDOUT_FILENO) ? terminal_lines(text).c_str() : text.c_str());
    std::fflush(stdout);
}

mail_dialogue dialogue = {print_line, print_line, print_line, [](const std::string&) { return true; }};

void mail_message(const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    const std::string text = text_vformat(format, arguments);
    va_end(arguments);
    dialogue.message(text);
}

void mail_box_message(const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    const std::string text = text_vformat(format, arguments);
    va_end(arguments);
    dialogue.box(text);
}

void screen_message(const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    const std::string text = text_vformat(format, arguments);
    va_end(arguments);
    if (use_curses) dialogue.message(text);
}

bool open_debug_log() {
    // Opened without O_TRUNC, since the file is emptied only after the checks below: it must
    // belong to the effective user and have no second name. Truncating at once would destroy the
    // contents before anything was known about the file.
    debug_file = open_regular("/tmp/zormail.log", O_WRONLY | O_CREAT | O_APPEND);
    struct stat status {};
    const int file = debug_file.get();
    if (debug_file && fstat(file, &status) == 0 && status.st_uid == geteuid() && status.st_nlink == 1 &&
        fchmod(file, 0600) == 0 && ftruncate(file, 0) == 0)
        return true;
    debug_file.close();
    return false;
}

bool is_debugging() {
    return static_cast<bool>(debug_file);
}

void debug_log(const char* format, ...) {
    if (!debug_file) return;
    std::va_list arguments;
    va_start(arguments, format);
    vdprintf(debug_file.get(), format, arguments);
    va_end(arguments);
}

void give_to_user(int file, int mode) {
    // A refused fchown is accepted, because an ordinary process may not give files away. An
    // unknown user name changes no owner, but the mode is still set.
    if (const passwd* account = getpwnam(user_name.c_str())) [[maybe_unused]]
        const int refused = fchown(file, account->pw_uid, account->pw_gid);
    if (mode >= 0) fchmod(file, static_cast<mode_t>(mode));
}

static bool exists(const char* path) {
    return access(path, F_OK) == 0;
}

// The last choice is returned without a look at the disk, so the caller may get a path that does
// not exist.
static std::string first_existing(std::initializer_list<const char*> paths, const std::string& otherwise) {
    for (const char* path : paths)
        if (exists(path)) return path;
    return otherwise;
}

// The mail programs of systems with a trusted computing base frame each message.
static bool system_frames_messages() {
    constexpr double first_release = 3.2, first_version = 2.0;
    utsname system{};
    if (!exists("/tcb") || uname(&system) != 0) return false;
    // strtod reads only the leading number. Release "4.0" passes at once, while "3.2" passes with
    // version "2" but not with version "1".
    const double release = std::strtod(system.release, nullptr);
    return release > first_release ||
           (release == first_release && std::strtod(system.version, nullptr) >= first_version);
}

static std::string marker(const char* name) {
    constexpr std::size_t longest_marker = 39;
    std::string line;
    const file_descriptor file(talvenlib + name, O_RDONLY);
    // A marker file that can be read and has at most 39 bytes decides; otherwise the kind of
    // system does.
    if (!file || !read_rest(file.get(), line) || line.size() > longest_marker)
        return system_frames_messages() ? "\1\1\1\1\n" : "";
    end_last_line(line);
    return line;
}

void check_mail_type() {
    startofmail = marker("startofmail");
    endofmail = marker("endofmail");
}

// talvendir comes first because the marker files and the last choice for newsdir lie below it. The
// empty signal handler, unlike SIG_IGN, is not passed on to programs started with exec.
void start_mail_session() {
    if (talvendir.empty()) get_talven();
    // A file that grows beyond the user's limit must give a failed write, not the program's end.
    std::signal(SIGXFSZ, [](int) {});

    user_entry entry;
    nominated_host = get_zor_user(user_name, entry) == 0 ? entry.mail_host : "";
    has_network = exists("/etc/hosts");
    std::string host = nominated_host;
    // One reason is enough to treat the mail as local, and without /etc/hosts the host is not even
    // checked.
    is_user_home = !has_network || !check_host(host) || host.starts_with('@');
    sendmaildir =
        first_existing({"/usr/lib/sendmail", "/usr/sbin/sendmail", "/usr/ucblib/sendmail"}, "/bin/mail");
    check_mail_type();

    pubnotedir = mail_list_directory(list_scope::everybody);
    notedir = mail_list_directory(list_scope::own);
    newsdir = first_existing({"/usr/news/", "/var/news/"}, talvendir + "news/");
    pub_teledex_file = pubnotedir + ".TELEDEX";
    pri_teledex_file = notedir + ".TELEDEX";
    maildir = own_inbox_path();
}

void start_command_line_session() {
    // The real user id counts, so a program that runs with another effective id still serves the
    // one who started it.
    user_name = login_name(getuid());
    start_mail_session();
}

// Without its last '/', behind which a link would count as what it points to.
static std::string notedir_itself() {
    return notedir.substr(0, notedir.size() - 1);
}

static bool make_notedir(bool verbose) {
    const std::string path = notedir_itself();
    if (mkdir(path.c_str(), 0700) == 0) {
        // O_NOFOLLOW makes sure that the ownership goes to a directory and not to the target of a
        // link put there meanwhile. If the open fails, fchown merely refuses the bad descriptor.
        give_to_user(file_descriptor(path, O_RDONLY | O_DIRECTORY | O_NOFOLLOW).get());
        return true;
    }
    if (verbose && errno == EEXIST)
        mail_message("Directory '%s' already exists", path.c_str());
    else if (verbose)
        mail_message("Can't create '%s' - error %d", path.c_str(), errno);
    return false;
}

bool setup_diary(bool verbose) {
    if (is_user_home) return make_notedir(verbose);
    if (daemon_session.ask(request_setup_diary) == 1) return true;
    if (verbose) mail_message("Cannot setup diary over network ");
    return false;
}

bool claim_notedir() {
    const std::string path = notedir_itself();
    // Called silently, because the errno of mkdir is needed here: EEXIST only says that the name
    // is taken, and what bears it is checked below.
    if (!make_notedir(false) && errno != EEXIST) {
        mail_box_message("Can't create '%s' - error %d", path.c_str(), errno);
        return false;
    }
    std::error_code unknown;
    // symlink_status does not follow links, so a link to a directory is refused even if the user
    // owns the target.
    if (std::filesystem::is_directory(std::filesystem::symlink_status(path, unknown)) &&
        belongs_to_user(path))
        return true;
    mail_box_message("'%s' is not a directory that you own", path.c_str());
    return false;
}
