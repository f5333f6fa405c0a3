// idxstamp: sets the version number in the heads of index files, for programs that insist on one, and can
// clear the rest of the first node. It writes to the files directly, whoever has them open: nothing that
// changes lives there.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "dbaccess/isam/format.h"
#include "lib/rightful_names.h"
#include "lib/standard_files.h"
#include "lib/terminal_text.h"

// Turns each name into that of its index file, reads the first twelve bytes, puts the wanted
// version there if it differs, and with -c writes zeros from byte 54 on. One `stamp` goes through
// all the calls: it brings the options in and gathers the count and any failure. A problem is
// printed and the next step or file still gets its turn.
constexpr int tail_at = 54, most = 1024;
using index_head = std::array<std::uint8_t, head_page::version + 1>;

namespace {

// `changed` counts rewritten heads, not cleared tails. `failed` is never reset, so one problem
// decides the exit status.
struct stamp {
    bool clear = false;
    int version = 2;
    int changed = 0;
    bool failed = false;
};

}  // namespace

static void complain(stamp& stamp, const std::string& problem) {
    std::puts(problem.c_str());
    stamp.failed = true;
}

// Only a dot behind the last slash starts an extension: `a/b.dat` gives `a/b.idx`, but `a.d/b`
// gives `a.d/b.idx`.
static std::string index_name(const std::string& name) {
    std::size_t dot = name.rfind('.'), slash = name.rfind('/');
    bool extended = dot != std::string::npos && (slash == std::string::npos || dot > slash);
    return name.substr(0, extended ? dot : name.size()) + ".idx";
}

static bool go_to(int file, off_t at, stamp& stamp, const std::string& name) {
    if (lseek(file, at, SEEK_SET) == at) return true;
    complain(stamp, "Can't seek in '" + name + "'");
    return false;
}

// A head that has the version already is neither written nor counted. Otherwise the bytes just
// read go back from byte 0, with only the version byte changed.
static void set_version(int file, index_head& head, stamp& stamp, const std::string& name) {
    if (static_cast<std::int8_t>(head[head_page::version]) == stamp.version) return;
    head[head_page::version] = static_cast<std::uint8_t>(stamp.version);
    if (!go_to(file, 0, stamp, name)) return;
    if (write(file, head.data(), head.size()) != static_cast<ssize_t>(head.size()))
        complain(stamp, "Error rewriting header for '" + name + "'");
    else
        stamp.changed++;
}

static void clear_tail(int file, const index_head& head, stamp& stamp, const std::string& name) {
    // The head stores the node length less one. A stored 511 gives 512, so 458 zeros from byte 54;
    // 4095 gives 4096, cut to 1024, so 970. A stored value of 53 or less, or one that is negative
    // as 16 signed bits, clears nothing.
    int node_length = static_cast<std::int16_t>(get_be16(&head[head_page::node_length])) + 1;
    int length = std::min(node_length, most) - tail_at;
    if (length <= 0 || !go_to(file, tail_at, stamp, name)) return;
    std::vector<std::uint8_t> zeros(static_cast<std::size_t>(length));
    if (write(file, zeros.data(), zeros.size()) != length)
        complain(stamp, "Error rewriting chean header for '" + name + "'");
}

static void stamp_file(const std::string& name, stamp& stamp) {
    int file = open_rightly_named(name, O_RDWR);
    if (file < 0) return complain(stamp, "Can't open '" + name + "' (errno=" + std::to_string(errno) + ")");
    index_head head;
    // A file shorter than the head is reported and left unwritten.
    if (read(file, head.data(), head.size()) == static_cast<ssize_t>(head.size())) {
        set_version(file, head, stamp, name);
        if (stamp.clear) clear_tail(file, head, stamp, name);
    } else {
        complain(stamp, "Could not read index header for '" + name + "'");
    }
    close(file);
}

int main(int count, char** arguments) {
    fill_standard_files();
    print_plainly();
    stamp stamp;
    std::vector<std::string> names(arguments + 1, arguments + count);
    // The order is fixed: -c is looked for only in front of -v, and whatever follows is a file
    // name.
    if (!names.empty() && names[0] == "-c") {
        stamp.clear = true;
        names.erase(names.begin());
    }
    if (names.size() > 1 && (names[0] == "-v" || names[0] == "-V")) {
        stamp.version = std::atoi(names[1].c_str());
        names.erase(names.begin(), names.begin() + 2);
    }
    // `atoi` gives 0 for text without a number, so that ends here, too, before a file is touched.
    if (names.empty() || stamp.version <= 0) {
        std::printf("Usage: %s [-c] [-v ver] files\n", arguments[0]);
        return 1;
    }
    for (const std::string& name : names) stamp_file(index_name(name), stamp);
    std::printf("%d files changed to C-ISAM version number %d\n", stamp.changed, stamp.version);
    return stamp.failed ? 1 : 0;
}
