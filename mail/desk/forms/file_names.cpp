// The checks of the names of files to attach and to make, and the two forms that ask for just such a name.
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <utility>

#include "lib/site/user_registration.h"
#include "mail/desk/forms/attachment_forms.h"
#include "mail/desk/forms/form_parts.h"
#include "mail/store/session.h"

using namespace oldscreen;

// Checks file names that the user typed, and runs two small forms that ask for one. The validators
// first deal with blanks, and those for files and directories then ask the file system through
// stat and access; they report the first objection and refuse. Several also change the text they
// were given, by turning backslashes into slashes, cutting it or emptying it. The two forms pass
// their validator to run_form, which lets a name through only when it was not refused.
constexpr int overwrites_any_file = 8;  // security level

// stat follows symbolic links, so a link to a directory counts as one. When stat fails for
// whatever reason, the answer is no.
static bool is_directory(const std::string& path) {
    struct stat status = {};
    return stat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
}

// Cuts the name at a blank, if it has one, and says so.
static bool has_blank(std::string& name, const std::string& what) {
    const std::size_t blank = name.find(' ');
    if (blank == name.npos) return false;
    // "my file" is left as "my", and " tmp" as an empty name. The caller still refuses, so the
    // user sees the shortened name before it is used.
    name.resize(blank);
    message_box("Spaces are not allowed in the " + what + " name");
    return true;
}

// Empty when nothing speaks against it.
static std::string objection_to_attaching(const std::string& path) {
    if (path.find(' ') != path.npos) return "Spaces are not allowed in the file name";
    // A readable directory would pass both access tests below, so it has to be caught here.
    if (is_directory(path)) return "'" + path + "' is a directory";
    // Existence is tested before permission because the R_OK test fails for a missing file too and
    // would give the wrong reason.
    if (access(path.c_str(), F_OK) != 0) return "File '" + path + "' does not exist";
    if (access(path.c_str(), R_OK) != 0) return "Read permission denied on '" + path + "'";
    return "";
}

field_verdict attachfileval(std::string& path) {
    // A blank name means no file and is accepted, so a row can be left empty.
    if (is_blank(path)) path.clear();
    const std::string objection = path.empty() ? "" : objection_to_attaching(path);
    if (objection.empty()) return field_verdict::accepted;
    // Without curses there is no box to show, and the objection goes to standard output.
    if (use_curses) return refuse_in_box(objection);
    std::puts(objection.c_str());
    return field_verdict::refused;
}

field_verdict detachdirval(std::string& path) {
    if (is_blank(path)) {
        path.clear();
        return refuse_in_box("A directory name is mandatory");
    }
    if (has_blank(path, "directory")) return field_verdict::refused;
    std::ranges::replace(path, '\\', '/');
    // std::exchange hands the old name to the message and empties the field in the same step.
    if (!is_directory(path)) return refuse_in_box("'" + std::exchange(path, "") + "' is not a directory");
    if (access(path.c_str(), W_OK) == 0) return field_verdict::accepted;
    return refuse_in_box("Sorry, directory '" + std::exchange(path, "") + "' write permission denied");
}

field_verdict detachfileval(std::string& path) {
    if (is_blank(path)) return refuse_in_box("A file name is mandatory");
    if (has_blank(path, "file")) return field_verdict::refused;
    std::ranges::replace(path, '\\', '/');
    struct stat status = {};
    // Nothing by that name can be found, so there is nothing to overwrite; the checks below
    // concern a name already taken.
    if (stat(path.c_str(), &status) != 0) return field_verdict::accepted;
    if (S_ISDIR(status.st_mode)) return refuse_in_box("'" + std::exchange(path, "") + "' is a directory");
    // At level 7 another user's file is refused here, at level 8 it goes on. The question and the
    // write test still follow for everyone.
    if (security < overwrites_any_file && status.st_uid != getuid())
        return refuse_in_box("Sorry, file '" + path + "' exists, Overwriting not allowed");
    if (!confirmed("WARNING: " + path + " exists, Overwrite ?")) return field_verdict::refused;
    if (access(path.c_str(), W_OK) == 0) return field_verdict::accepted;
    return refuse_in_box("Sorry, file '" + path + "' write permission denied");
}

// `name` is both the proposal and the result, as the field edits it directly.
bool detach_file_maint(std::string& name) {
    const form_text texts[] = {{1, 1, title_look, "Detach a Text file"}, {3, 1, label_look, "File Name :"}};
    const form_field fields[] = {
        {3, 14, 49, &name, detachfileval, "Name of the file to create from the mail"}};
    return run_form(7, 65, texts, fields, form_input_first);
}

// The file belongs to the PC, so only the spelling is checked, not the local file system.
static field_verdict pcfileval(std::string& name) {
    if (is_blank(name)) return refuse_in_box("PC file name is mandatory");
    std::ranges::replace(name, '\\', '/');
    return name.find(' ') == name.npos ? field_verdict::accepted
                                       : refuse_in_box("Spaces are not allowed in the PC file name");
}

std::optional<std::string> pc_name_maint(std::string_view folder, pc_subjects which) {
    const std::string subjects = which == pc_subjects::tagged ? "all tagged subjects"
                                 : which == pc_subjects::all  ? "all subjects"
                                                              : "a subject";
    const form_text texts[] = {
        {1, 1, title_look, "Send " + subjects + " from " + std::string(folder) + " to a PC file"},
        {3, 1, label_look, "PC File :"},
        {5, 1, label_look, "WARNING: This requires ZORTERM to be running as the terminal"},
        {6, 10, label_look, "emulation program on your PC."}};
    // The text stays local until Accept, so a cancelled form hands out nothing.
    std::string name;
    const form_field fields[] = {{3, 14, 49, &name, pcfileval, "Name of the PC file to create"}};
    if (!run_form(10, 70, texts, fields, form_input_first)) return std::nullopt;
    return name;
}
