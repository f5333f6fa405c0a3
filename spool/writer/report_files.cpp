// The files of reports: where they go and how they get their numbers. Any number of programs may spool into
// one directory, because a number belongs to whoever creates its file.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <ctime>
#include <filesystem>
#include <map>

#include "dbaccess/remote/server_link.h"
#include "lib/file_rights.h"
#include "lib/file_writers.h"
#include "lib/open_to_others.h"
#include "lib/program_hooks.h"
#include "lib/rightful_names.h"
#include "lib/site/data_directory.h"
#include "lib/site/paths.h"
#include "lib/site/processes.h"
#include "lib/text.h"
#include "spool/writer/output.h"

std::string sf_spool_file;

// Never for reading too: a pipe would have a reader for ever, and swallow a report that nobody takes.
static int open_retrying(const std::string& path, int flags) {
    flags |= O_WRONLY | O_CLOEXEC | O_NOCTTY;
    const int fd = open_rightly_named(path, flags);
    if (fd >= 0 || errno != EMFILE) return fd;
    close_a_file();
    return open_rightly_named(path, flags);
}

std::string report_directory() {
    if (const std::string given = environment_text("REPORTDIR"); !given.empty()) return given + '/';
    // Reports stay on this machine also when the data is on another.
    const std::string data =
        use_network <= 0 && _zor_cwd.starts_with('/') ? data_directory() : current_directory();
    struct stat status {};
    const bool has_own = stat((data + "/reports").c_str(), &status) == 0 && S_ISDIR(status.st_mode);
    return data + (has_own ? "/reports/" : "/");
}

// Whom to ask: one user can take all numbers.
static std::string largest_owner(const std::string& directory) {
    std::map<uid_t, int> files;
    std::error_code error;
    for (std::filesystem::directory_iterator file(directory, error), end; !error && file != end;
         file.increment(error))
        if (struct stat status{}; lstat(file->path().c_str(), &status) == 0) ++files[status.st_uid];
    const auto most = std::ranges::max_element(files, {}, [](const auto& one) { return one.second; });
    return most == files.end()
               ? ""
               : text_format(" (%s has %d files there)", login_name(most->first).c_str(), most->second);
}

// A program with thousands of reports goes on behind its last one, and doesn't try all their numbers again.
static int take_number(spool_ctx& report) {
    static struct {
        std::string directory;
        int numbers = 0, number = 0;
    } last;
    const bool is_short = report.flags & sf_short_number;
    const int numbers = is_short ? 10000 : 100000, digits = is_short ? 4 : 5;
    const std::string directory = report_directory();
    const bool goes_on = last.directory == directory && last.numbers == numbers;
    const int start =
        goes_on ? last.number
                : static_cast<int>(std::max<std::time_t>(std::time(nullptr), 0) % (numbers / 100) * 100);
    for (int step = 1; step < numbers; ++step) {
        const int number = (start + step) % numbers;
        report.path = directory + (report.is_xml() ? text_format("%05d.xml", number)
                                                   : text_format("#P%0*d", digits, number));
        const int fd = open_retrying(report.path, O_CREAT | O_EXCL);
        if (fd >= 0) last = {directory, numbers, number};
        if (fd >= 0 || errno != EEXIST) return fd;
    }
    message("*** Too many reports in directory%s", largest_owner(directory).c_str());
    ackmsg();
    errno = EEXIST;
    return -1;
}

static void adopt_numbered_file(spool_ctx& report) {
    if (geteuid() != getuid()) {
        [[maybe_unused]] const int given = fchown(report.fd, getuid(), getegid());
    }
    sf_spool_file = report.path;
    // The access list of an earlier report of this number.
    if (std::string list = report.path; report.is_xml()) unlink_rightly_named(change_ext(list, ".acl"));
    watch_report(report);
}

// What holds private records, or is made by a user who shares nothing, goes into no file that is open to
// others, or is theirs: a colleague may have put one there. The user keeps one where only he could open it to
// them.
static bool may_hold_records(int file, const std::string& path) {
    struct stat status {};
    const bool is_limited = (widest_of_new_files & 0666) != 0666, shares = mode_of_new_file() & S_IRGRP;
    if ((!is_limited && shares) || fstat(file, &status) != 0 || !S_ISREG(status.st_mode)) return true;
    const mode_t given = widest_of_new_files & (shares ? 0666 : 0600);
    return status.st_uid == geteuid() &&
           (!(status.st_mode & 0666 & ~given) || (!is_limited && is_in_users_place(path)));
}

static int open_named(const std::string& path) {
    file_descriptor file(open_retrying(path, O_CREAT));
    if (!file) return -1;
    if (may_hold_records(file.get(), path)) {
        const bool is_empty = ftruncate(file.get(), 0) == 0 || errno == EINVAL;  // a device or a pipe
        return is_empty ? file.release() : -1;
    }
    for (;;) {
        if (unlink_rightly_named(path) != 0 && errno != ENOENT) return -1;
        const int made = open_retrying(path, O_CREAT | O_EXCL);
        if (made >= 0 || errno != EEXIST) return made;
    }
}

static std::map<std::string, std::pair<dev_t, ino_t>> written_reports;

void note_written_report(const spool_ctx& report) {
    written_reports[report.full_path] = file_identity(report.fd);
}

bool is_exchanged_report(int found, const std::string& path) {
    const auto written = written_reports.find(path);
    return written != written_reports.end() && file_identity(found) != written->second &&
           !may_all_who_replace(S_IROTH, found, path);
}

int create_report_file(spool_ctx& report) {
    report.numbered = report.path.empty();
    report.fd = report.numbered ? take_number(report) : open_named(report.path);
    if (report.fd < 0) return -1;
    report.full_path = whole_path(report.path);
    if (report.numbered) adopt_numbered_file(report);
    return 0;
}

// Somebody may have put another file in the place of the report, or written at its end. The descriptor is
// held all the time: no other file gets the number of one that is open.
int take_up_report_file(spool_ctx& report) {
    struct stat named {};
    struct stat held {};
    if (stat(report.full_path.c_str(), &named) != 0 || fstat(report.fd, &held) != 0) return -1;
    if (!is_same_file(named, held)) {
        errno = ESTALE;
        return -1;
    }
    report.set_aside = false;
    lseek(report.fd, 0, SEEK_END);
    return 0;
}
