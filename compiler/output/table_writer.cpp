// Completes the table's header and writes the file: first under another name, then renamed, so that a program
// that starts meanwhile finds the old table or the new one.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <ctime>

#include "compiler/compiler.h"
#include "dbaccess/dictionary/dictionary.h"
#include "language/compile_messages.h"
#include "lib/file_rights.h"
#include "lib/new_file.h"
#include "lib/program_hooks.h"
#include "lib/rightful_names.h"
#include "lib/site/paths.h"
#include "lib/text.h"

// Completes the header at the start of the code area and stores the code area, followed by the
// data area, as one file. Calls to max_opt_ver raise the version that the header receives.
// write_optable has complete_table fill the header and pad both areas, then writes a temporary
// file, syncs it and renames it over the target. Errors end in fail, which doesn't return, and
// unfinished_file holds what must be closed or removed when the scope is left.
int opt_version = oldest_table_version;
std::uint32_t opsize;

// Raises opt_version but doesn't lower it, and hands the argument back unchanged: with 5 reached,
// a call with 3 returns 3 and leaves 5. A version beyond the newest gets a warning and isn't
// recorded.
int max_opt_ver(int version) {
    if (version > newest_table_version)
        warn_msg("Internal compiler error in max_opt_ver");
    else
        opt_version = std::max(opt_version, version);
    return version;
}

// --- the header ---

// The makers of releases mark their installation, and so their tables.
static bool makes_releases() {
    return access((talvenlib + "release_build").c_str(), F_OK) == 0;
}

static int header_flags() {
    int flags = op_header::always_set | op_header::source_known;
    if (!cmp_options.need_dict || makes_releases()) flags |= op_header::official;
    if (cmp_options.debug) flags |= op_header::with_debug;
    return flags;
}

static void name_dictionaries() {
    constexpr be24_at names[] = {op_header::h_dict1, op_header::h_dict2, op_header::h_dict3};
    constexpr be24_at versions[] = {op_header::h_dictver1, op_header::h_dictver2, op_header::h_dictver3};
    for (int i = 0; i < num_dicts; i++) {
        put_code(0, names[i], putstr(dictname[i]));
        if (!dict_ver[i].empty()) put_code(0, versions[i], putstr(dict_ver[i]));
    }
}

static void put_identity() {
    const std::time_t now = std::time(nullptr);
    char when[32] = "";
    std::tm local{};
    // If localtime_r fails, the text stays empty and the identity ends after "compiled on".
    if (localtime_r(&now, &local)) std::strftime(when, sizeof when, "%a %b %e %H:%M:%S %Y\n", &local);
    put_code(0, op_header::h_ident, putstr(text_format("@(#) %s compiled on %s", filename.c_str(), when)));
    put_code(0, op_header::h_time, static_cast<std::uint32_t>(now));
    putstr(text_format("@(#) Operations table version %d", opt_version));
}

static void put_texts() {
    if (ti_count() == 0) return;
    put_code(0, op_header::h_text, putlit(ti_table()));
    // One more than the number of texts: 4 texts store 5.
    put_code(0, op_header::h_ntext, ti_count() + 1);
}

void complete_table() {
    put_code(0, op_header::h_flags, header_flags());
    name_dictionaries();
    std::copy(std::begin(table_magic), std::end(table_magic), code_at(0) + op_header::h_magic.at);
    put_code(0, op_header::h_version, opt_version);
    put_identity();
    put_code(0, op_header::h_sysname, putstr(cmp_options.sysname));
    put_texts();
    // The bytes missing to the next multiple of 8: a length of 13 gives 3, one of 16 gives 0.
    getbss(-code_length() & 7);
    while (data_length() % 8 != 0) dgetbss(1);
    // The lengths come last, because the steps above still lengthen the areas.
    put_code(0, op_header::h_length, code_length());
    put_code(0, op_header::h_dlength, data_length());
}

// --- the file ---

namespace {

struct unfinished_file {
    std::string path;
    int descriptor = -1;

    ~unfinished_file() {
        if (descriptor >= 0) close(descriptor);
        if (!path.empty()) unlink_rightly_named(path);
    }
};

}  // namespace

[[noreturn]] static void fail(const std::string& text) {
    move_err();
    write_err("zorcmp: " + text);
    tidy_up(-1);
}

static void write_area(int descriptor, const std::uint8_t* area, std::uint32_t length, const char* failure) {
    // write may return 0 without setting errno; the cleared value then makes the message say
    // ENOSPC.
    errno = 0;
    while (length > 0) {
        const ssize_t written = write(descriptor, area, length);
        if (written <= 0) fail(text_format("%s (errno=%d)", failure, errno != 0 ? errno : ENOSPC));
        area += written;
        length -= static_cast<std::uint32_t>(written);
    }
}

void write_optable(const std::string& name, const std::string& source) {
    complete_table();
    const std::string path = behind_links(name);
    if (path.empty()) fail(text_format("can't create '%s' (errno=%d)", name.c_str(), errno));
    // Derived from the final path to stay in its directory, as rename can't cross file systems.
    std::string temporary = path;
    // A name of its own: somebody else may compile the same program at the same time.
    change_ext(temporary, "." + std::to_string(getpid()) + ".tmp");
    if (unlink_rightly_named(temporary) != 0 && errno != ENOENT)
        fail(text_format("can't remove '%s' (errno=%d)", temporary.c_str(), errno));
    unfinished_file file;
    file_rights replaced;
    const bool replaces = read_rights(path, replaced);
    // A file that replaces another stays private to its owner until it has been given the old
    // one's rights.
    const mode_t mode = replaces ? 0600 : 0644 & widest_of_new_files;
    file.descriptor = open_rightly_named(temporary, O_RDWR | O_CREAT | O_EXCL, mode);
    if (file.descriptor < 0) fail(text_format("can't create '%s' (errno=%d)", temporary.c_str(), errno));
    // Set after the exclusive open has succeeded, so that the destructor can't remove a file that
    // this call didn't create.
    file.path = temporary;
    if (replaces && !give_rights_of_program(replaced, name, source, file.descriptor))
        fail(text_format("can't give '%s' the rights of '%s' (errno=%d)", temporary.c_str(), path.c_str(),
                         errno));
    write_area(file.descriptor, code_at(0), code_length(), "error writing out operations table");
    write_area(file.descriptor, data_area, data_length(), "error writing data area to op. table");
    // The contents must be on disk before the rename, or a crash could leave the final name on an
    // incomplete table.
    if (fsync(file.descriptor) != 0)
        fail(text_format("error writing out operations table (errno=%d)", errno));
    if (rename_rightly_named(temporary, path) != 0)
        fail(text_format("can't link '%s' to '%s' (errno=%d)", temporary.c_str(), path.c_str(), errno));
    // The temporary name is gone; the destructor now has just the descriptor to close.
    file.path.clear();
    opsize = code_length() + data_length();
}
