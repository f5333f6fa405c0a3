#include "mail/store/services/news.h"

#include <fcntl.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <utility>

#include "lib/site/paths.h"
#include "lib/site/user_registration.h"
#include "lib/values/dates.h"
#include "mail/store/delivery/daemon_client.h"
#include "mail/store/delivery/delivery.h"
#include "mail/store/session.h"
#include "mail/store/store_files.h"

namespace {

struct news_file {
    std::string path;
    uid_t author;
    timespec time;
};

}  // namespace

static bool is_later(const timespec& a, const timespec& b) {
    return a.tv_sec != b.tv_sec ? a.tv_sec > b.tv_sec : a.tv_nsec > b.tv_nsec;
}

// None without HOME. What is closed to the user isn't for him.
static std::vector<news_file> news_files(bool also_seen, bool also_closed = false) {
    const std::string stamp = news_stamp_path();
    if (stamp.empty()) {
        mail_message("HOME environment not set");
        return {};
    }
    struct stat seen {};
    if (stat(stamp.c_str(), &seen) != 0) also_seen = true;
    std::vector<std::string> names;
    if (!read_directory(newsdir, names)) mail_message("Can't open directory '%s'", newsdir.c_str());
    std::vector<news_file> files;
    for (const std::string& name : names) {
        const std::string path = newsdir + name;
        struct stat status {};
        if (name.front() == '.') continue;
        if (!also_closed && access(path.c_str(), R_OK) != 0 && errno == EACCES) continue;
        if (lstat(path.c_str(), &status) != 0)
            mail_message("Can't stat '%s'", path.c_str());
        else if (S_ISREG(status.st_mode) && (also_seen || is_later(status.st_mtim, seen.st_mtim)))
            files.push_back({path, status.st_uid, status.st_mtim});
    }
    return files;
}

// The diary counts a long line as several entries.
static int count_entries(const std::string& path) {
    constexpr std::size_t longest_entry = 200;
    std::string text;
    read_shared(path, text);
    std::size_t count = 0;
    for (const mail_line line : split_lines(text)) count += (line.size() + longest_entry - 1) / longest_entry;
    return static_cast<int>(count);
}

std::string news_stamp_path() {
    const std::string home = environment_text("HOME");
    return home.empty() ? "" : home + (home.ends_with('/') ? "" : "/") + ".news_time";
}

mail_list read_the_news(bool read_all_news) {
    mail_list items;
    int failed = 0;
    for (const news_file& file : news_files(read_all_news)) {
        std::string text;
        if (!read_shared(file.path, text) && failed++ == 0)  // each message waits for the user
            mail_message("Error %d opening '%s'", errno, file.path.c_str());
        const passwd* author = getpwuid(file.author);
        mail_msg& item = items.emplace_back();
        item.time = file.time.tv_sec;
        item.separator = separator_line(author ? author->pw_name : "unknown", item.time);
        item.set_text(std::move(text));
    }
    if (failed > 1) mail_message("%d news items can't be read", failed);
    return items;
}

bool write_news(std::string_view text) {
    constexpr int news_mode = 0664;
    std::string path = newsdir + "NXXXXXX";
    file_descriptor file(mkostemp(path.data(), O_CLOEXEC));
    const bool is_made = static_cast<bool>(file);
    if (is_made && write_all(file.get(), text) && fsync(file.get()) == 0) {
        give_to_user(file.get(), news_mode);
        if (file.close()) return true;
    }
    const int reason = errno;
    if (is_made) unlink(path.c_str());
    mail_message("Error %d writing news", reason);
    return false;
}

void delete_news(int months) {
    constexpr std::time_t month = 31 * seconds_per_day;
    const std::time_t limit = std::time(nullptr) - months * month;
    int deleted = 0, kept = 0;
    for (const news_file& file : news_files(true, true)) {
        if (file.time.tv_sec > limit) continue;
        if (unlink(file.path.c_str()) == 0)
            deleted++;
        else if (kept++ == 0)  // each message waits for the user, and there may be thousands
            mail_message("Error %d removing '%s'", errno, file.path.c_str());
    }
    if (kept > 1) mail_message("%d news items couldn't be deleted", kept);
    if (!news_stamp_path().empty()) mail_message("%d news items deleted", deleted);
}

int count_news() {
    return static_cast<int>(news_files(false).size());
}

int today(std::time_t time) {
    std::tm local{};
    localtime_r(&time, &local);
    return static_cast<int>((time + local.tm_gmtoff) / seconds_per_day);
}

int count_diary() {
    return count_entries(notedir + std::to_string(today(std::time(nullptr))));
}

int count_todo() {
    constexpr int days_open = 40;
    const int last = today(std::time(nullptr));
    int count = 0;
    for (int day = last - days_open + 1; day <= last; day++)
        count += count_entries(notedir + 'T' + std::to_string(day));
    return count;
}

std::optional<diary_counts> get_diary_counts() {
    std::string host = nominated_host;
    if (!check_host(host) || smtp_host(host)) return diary_counts{count_diary(), count_todo()};
    const int appointments = daemon_session.ask(request_diary_counts, user_name, today(std::time(nullptr)));
    const int todo_entries = daemon_session.read_short();
    if (appointments >= 0 && todo_entries >= 0) return diary_counts{appointments, todo_entries};
    mail_box_message("Error reading diary at %s", host.c_str());
    return std::nullopt;
}
