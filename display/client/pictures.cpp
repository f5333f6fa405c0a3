// Files and pictures as the workstation client takes them. It keeps the pictures that it was given, so each
// travels once.
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <vector>

#include "display/client/client_info.h"
#include "display/client/protocol.h"
#include "display/client/services.h"
#include "lib/base64.h"
#include "lib/file_contents.h"
#include "lib/site/paths.h"
#include "lib/text.h"

namespace {

struct picture {
    std::string path;
    std::uint32_t changed;  // 0 when the file can't be examined
    bool operator==(const picture&) const = default;
};

constexpr std::size_t most_cached = 50;
constexpr std::int64_t largest_sent = 32 << 20;

}  // namespace

static std::vector<picture> di_bitmap_cache;  // what the client is known to hold, the last one used first

static void add_bitmap_to_local_cache(const picture& added) {
    const auto known = std::ranges::find(di_bitmap_cache, added.path, &picture::path);
    if (known != di_bitmap_cache.end()) {
        known->changed = added.changed;
        return;
    }
    if (di_bitmap_cache.size() == most_cached) di_bitmap_cache.pop_back();
    di_bitmap_cache.insert(di_bitmap_cache.begin(), added);
}

static bool is_bitmap_in_local_cache(const picture& wanted) {
    const auto found = std::ranges::find(di_bitmap_cache, wanted);
    if (found == di_bitmap_cache.end()) return false;
    std::rotate(di_bitmap_cache.begin(), found, found + 1);
    return true;
}

static bool client_holds(const picture& wanted) {
    if (is_bitmap_in_local_cache(wanted)) return true;
    di_serv_begin("si").put_int(1, 'F').put_int(wanted.changed, 'D').end_msg(wanted.path);
    if (di_serv_reply() < 1) return false;
    add_bitmap_to_local_cache(wanted);
    return true;
}

static bool names_server(std::string_view path) {
    return path.size() > 2 && path.substr(0, 2).find_first_not_of("/\\") == path.npos;
}

static bool is_workstation_path(std::string_view path) {
    return names_server(path) ||
           (path.size() > 1 && std::isalpha(static_cast<unsigned char>(path[0])) && path[1] == ':');
}

bool di_may_name_picture(const std::string& path) {
    if (!names_server(path)) return true;
    std::string server = path.substr(2, path.find_first_of("/\\", 2) - 2);
    std::string known = environment_text("ZORPICTURESERVERS");
    map2lower(server);
    map2lower(known);
    return !server.empty() && (':' + known + ':').find(':' + server + ':') != known.npos;
}

static std::uint32_t change_time(const std::string& path) {
    struct stat file {};
    return stat(path.c_str(), &file) == 0 ? static_cast<std::uint32_t>(file.st_mtime) : 0;
}

// A record may name a device or a pipe, which would be read for ever, or a file that would take minutes.
static bool is_readable_file(const std::string& path) {
    struct stat file {};
    return stat(path.c_str(), &file) == 0 && S_ISREG(file.st_mode) && file.st_size <= largest_sent &&
           access(path.c_str(), R_OK) == 0;
}

std::string di_serv_encode_file(bool image, const std::string& path, std::string_view data) {
    const std::string reference = "f," + path;
    // On a button the client takes what stands behind a TAB for another picture, from wherever that says.
    if (std::ranges::any_of(path, [](unsigned char byte) { return byte < ' '; })) return {};
    if (data.empty() && !is_readable_file(path)) return is_workstation_path(path) ? reference : "";
    const bool stored = image && !path.empty();
    const picture wanted{path, change_time(path)};
    if (stored && client_holds(wanted)) return reference;
    std::string payload =
        "e," + (data.empty() ? base64_encode(file_contents(path).value_or("")) : base64_encode(data));
    if (!stored) return payload;
    add_bitmap_to_local_cache(wanted);
    di_serv_begin("si").put_int(wanted.changed, 'D').end_msg_as_is(path + '\t' + payload);
    return reference;
}
