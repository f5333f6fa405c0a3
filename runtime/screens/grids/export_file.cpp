/*
 * Makes the temporary file of an export, here or on the workstation, and writes text to it. One of
 * the two open methods must succeed before write. Local text is gathered into blocks, so finish
 * has to be called for the last one. The first error stays in write_error and stops further
 * writing. The destructor removes a local file; names still noted at exit are removed then.
 */
#include "runtime/screens/grids/export_file.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <set>
#include <utility>

#include "display/client/services.h"
#include "display/display.h"
#include "lib/site/paths.h"

namespace {

// A signal or an error report ends the run in the middle of an export, without leaving any scope.
struct files_to_remove {
    std::set<std::string> names;
    pid_t owner = getpid();  // not a forked child

    ~files_to_remove() {
        if (owner != getpid()) return;
        for (const std::string& name : names) unlink(name.c_str());
    }
};

}  // namespace

// First used when the private directory exists, so that at the end the files go before it does.
static std::set<std::string>& removed_at_exit() {
    static files_to_remove files;
    return files.names;
}

static bool not_created(int error) {
    message("Could not create temporary XML file (errno=%d)", error);
    return false;
}

export_file::~export_file() {
    if (!is_local) return;
    unlink(name.c_str());
    removed_at_exit().erase(name);
}

bool export_file::open_here() {
    const std::string directory = private_tmp_dir();
    if (directory.empty()) {
        message("Could not create temporary XML file name");
        return false;
    }
    name = directory + "/XPRTXXXXXX";
    file = file_descriptor(mkostemp(name.data(), O_CLOEXEC));
    if (!file) return not_created(errno);
    // Set only once the file exists, so that the destructor doesn't remove one that was never
    // made.
    is_local = true;
    removed_at_exit().insert(name);
    return true;
}

bool export_file::open_on_workstation() {
    if (!zorclient_mode) return false;
    // Cleared so that a failure that sets no errno isn't reported with an old one.
    errno = 0;
    transfer = di_serv_file_trans(0, di_ft_open);
    if (transfer > 0 && di_serv_file_trans(transfer, di_ft_ask_path, {}, &name) >= 0) return true;
    // Saved first, as abandon makes another transfer call that may change errno.
    const int error = errno;
    abandon();
    return not_created(error);
}

void export_file::write(std::string_view text) {
    constexpr std::size_t block = 64 * 1024;
    if (write_error != 0) return;
    if (!is_local) {
        if (di_serv_file_trans(transfer, di_ft_bytes, text) < 0) write_error = EIO;
    } else if (waiting.append(text).size() >= block) {
        write_waiting();
    }
}

void export_file::write_waiting() {
    if (!write_all(file.get(), waiting)) write_error = errno;
    waiting.clear();
}

void export_file::finish() {
    if (!is_local || write_error != 0) return;
    write_waiting();
    // An error of the last write is kept over that of the close.
    if (!file.close() && write_error == 0) write_error = errno;
}

void export_file::abandon() {
    // The exchange makes a second call do nothing.
    if (transfer > 0) di_serv_file_trans(std::exchange(transfer, -1), di_ft_abandon);
}
