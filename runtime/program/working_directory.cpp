/*
 * Moves the run to another directory, on this machine or, when use_network is above 0, through the
 * server, and keeps prg_main->directory, the session table and the CWD variable in step.
 * change_data_directory carries out the whole move and goes back when the database of the new
 * place is locked. Local folders are compared by device, inode and owner, so a path that meanwhile
 * leads elsewhere is noticed.
 */
#include "runtime/program/working_directory.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <tuple>

#include "dbaccess/dbaccess.h"
#include "dbaccess/log/trans_log.h"
#include "dbaccess/remote/server_link.h"
#include "lib/program_hooks.h"
#include "lib/rightful_names.h"
#include "lib/site/paths.h"
#include "lib/site/session_table.h"
#include "lib/text.h"
#include "runtime/program/program_state.h"
#include "runtime/program/table_loader.h"
#include "spool/spool.h"

bool changedir(const std::string& path) {
    if (path.empty()) {
        errno = ENOENT;
        return false;
    }
    if (use_network > 0) {
        if (io_net(0, {.op = io_op::change_dir, .path = path}) < 0) return false;
    } else {
        sf_spool_file.clear();  // the print key shows the reports of the new place
        if (chdir_rightly_named(path) != 0) return false;
    }
    // Updated only where the variable already exists, with the path as given.
    if (std::getenv("CWD")) put_env("CWD", path);
    return true;
}

void change_or_fail(const std::string& path) {
    if (!changedir(path)) miscerror("CAN'T CHDIR TO '%s'", path.c_str());
}

folder_number current_folder() {
    struct stat status;
    return use_network <= 0 && stat(".", &status) == 0
               ? folder_number{status.st_dev, status.st_ino, status.st_uid}
               : folder_number{};
}

void return_to_folder(folder_number folder) {
    if (use_network <= 0 && current_folder() == folder) return;
    change_or_fail(prg_main->directory);
    if (current_folder() == folder) return;
    // The known path now leads to another folder. Rather than go on in there, the run moves to the
    // root; errno is set afterwards, since chdir may change it.
    std::ignore = chdir("/");
    errno = ENOENT;
    miscerror("CAN'T CHDIR TO '%s'", prg_main->directory.c_str());
}

std::string start_directory() {
    if (use_network <= 0) return current_directory();
    io_answer answer;
    return io_net(0, {.op = io_op::current_dir, .answer = &answer}) < 0 ? std::string() : answer.text;
}

std::string located_directory() {
    const std::string& directory = prg_main->directory;
    const std::string server = host_name + ':';
    // With the host "alpha", "/data" becomes "alpha:/data", and "alpha:/data" stays as it is.
    const bool lacks_server = use_network > 0 && !host_name.empty() && !directory.starts_with(server);
    return lacks_server ? server + directory : directory;
}

static void note_directory(const std::string& directory) {
    prg_main->directory = directory;
    zor_utab(prg->path, directory);
    zor_db();
}

bool change_data_directory(std::string directory, bool close_files, bool own) {
    sf_spool_file.clear();
    // The cast keeps bytes from 0x80 on, which are negative in a signed char, from counting as
    // control characters. A line feed after "/data" ends the name there.
    const auto control = [](char c) { return static_cast<unsigned char>(c) < ' '; };
    directory.erase(std::find_if(directory.begin(), directory.end(), control), directory.end());
    strip_trail(directory);
    if (close_files && in_a_trans()) miscerror("CD during TRANSACTION (transaction rolled back)");
    note_files();
    // Moves this process alone and leaves the server where it is, so the recorded directory stays
    // and no lock is checked.
    if (own && use_network == 1) {
        if (close_files) close_as_asked();
        return chdir_rightly_named(directory) == 0;
    }
    const folder_number folder = current_folder();
    if (!changedir(directory)) return false;
    // Comes after the change, so that a failed one leaves the files open.
    if (close_files) close_as_asked();
    const std::string before = prg_main->directory;
    note_directory(start_directory());
    if (ck_db_locked() == 0) {
        if (close_files && prg_main->directory != before) begin_all_anew();
        return true;
    }
    // Restored first, because return_to_folder goes by this path.
    prg_main->directory = before;
    return_to_folder(folder);
    note_directory(before);
    return false;
}
