/*
 * Gives out paths in the process's private directory, remembers each one in a list shared by the
 * whole process, and unlinks them all on request. A report in a remote directory is copied to such
 * a path, together with its stylesheet if there is one, while a local report is simply named where
 * it lies.
 */
#include "printmgr/reports/work_files.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <utility>
#include <vector>

#include "lib/descriptor.h"
#include "lib/site/paths.h"
#include "printmgr/reports/report_directory.h"
#include "printmgr/reports/report_file.h"
#include "printmgr/texts.h"
#include "spool/xml/stylesheets.h"

static std::vector<std::string> paths;

void work_files::remove_all() {
    // The list is emptied before the first unlink, so a later call, such as the destructor's,
    // starts with nothing to do. A path at which no file was made only lets its unlink fail.
    for (const std::string& path : std::exchange(paths, {})) unlink(path.c_str());
}

std::string work_files::path_for(const std::string& name) {
    const std::string directory = private_tmp_dir();
    // The path is recorded before a file exists there, so a copy that breaks off halfway is
    // removed as well.
    if (!directory.empty()) return paths.emplace_back(directory + '/' + name);
    const int error = errno;
    mess(txt::cannot_create, in_quotes(get_tmp_dir() + '/' + name), errno_note(error));
    return {};
}

static bool copy_here(const std::string& name, const std::optional<std::string>& content,
                      const std::string& path) {
    // An empty path comes from path_for, which has already given its message, so none is added
    // here.
    if (path.empty()) return false;
    if (!content) {
        mess(txt::cannot_open_file, in_quotes(name));
        return false;
    }
    // O_EXCL refuses a file that is already there, and 0600 keeps the copy to its owner. The
    // result of close counts too, because a write error may show only then.
    file_descriptor copy(path, O_WRONLY | O_CREAT | O_EXCL, 0600);
    if (copy && write_all(copy.get(), *content) && copy.close()) return true;
    const int error = errno;
    mess(txt::error_writing, in_quotes(path), errno_note(error));
    return false;
}

// In the private folder it can't be told any more whether a stylesheet is closed to readers of the report: a
// colleague's would show the texts of a private one.
static std::optional<std::string> stylesheet_for(const report_file& report, const std::string& name) {
    stored_file stylesheet(name, stored_file::for_reading);
    // True if the report's mode has a bit that the stylesheet's lacks: 0644 against 0600 leaves
    // 0044, so the stylesheet is held back and copy_here reports it.
    const bool is_closed = (report.mode_of_copy("") & ~stylesheet.mode_of_copy("")) != 0;
    return is_closed ? std::nullopt : stylesheet.contents();
}

std::string work_files::local_report(report_file& report) {
    const std::string& name = report.facts.name;
    if (!directory_is_remote()) return dir_path + '/' + name;
    const std::string path = path_for(name), stylesheet = sibling_name(name, ".xsl");
    // A report without a stylesheet is a success, but a stylesheet that exists and can't be copied
    // makes the whole result empty.
    const bool copied = copy_here(name, report.contents(), path) &&
                        (!stored_file_exists(stylesheet) ||
                         copy_here(stylesheet, stylesheet_for(report, stylesheet), path_for(stylesheet)));
    return copied ? path : "";
}
