// Files in a message. Reports are turned into HTML or plain text on the way, by the print manager.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "dbaccess/drivers/file_rowid.h"
#include "display/process/child_process.h"
#include "lib/site/paths.h"
#include "lib/text.h"
#include "spool/mail/mail.h"
#include "spool/writer/output.h"

// Puts files into the message being written. mail_attach finds the file and keeps an O_PATH
// descriptor of it beside its path; a report then goes through a converter, and its converted form
// takes its place in the message. After that the file joins the parts of the body or the
// attachments, and whatever must vanish with the message is noted in its lists of files. The
// message is touched only once finding and converting have succeeded.
static std::string name_of(std::string_view text) {
    return std::string(strip_trail(before_nul(text)));
}

// The last of the four marks decides, so one in a folder's name doesn't count: "a.xml/b" is judged
// by "/b" and is no report, while "b.xml" and "b#P12" are.
static bool is_report(std::string_view path) {
    const std::size_t mark = path.find_last_of(".#/\\");
    return mark != path.npos && (path.substr(mark) == ".xml" || path.substr(mark).starts_with("#P"));
}

// The whole path; empty when there is no such file.
static std::string find_file(std::string path) {
    if (access(path.c_str(), F_OK) != 0) {
        if (path[0] == '/' || !is_report(path)) return {};
        path.insert(0, report_directory());
        if (access(path.c_str(), F_OK) != 0) return {};
    }
    return whole_path(path);
}

// Runs a converter whose last argument is the file that it makes.
static bool makes_file(const arg_vector& command) {
    struct stat made {};
    // Success alone isn't enough: a missing or empty result is a failure too, and its remains are
    // removed.
    if (do_converter(command) == 0 && stat(command.back().c_str(), &made) == 0 && made.st_size > 0)
        return true;
    unlink(command.back().c_str());
    return false;
}

static file_descriptor as_place(const std::string& path) {
    return file_descriptor(path, O_PATH);
}

// Changes `file` to the report's converted form.
static bool convert_report(mail_file& file, bool to_html) {
    const char* const extension = to_html ? ".html" : ".txt";
    std::string converted;
    if (get_tmp_name_ext(converted, "", extension, false) != 0) return false;
    // The path could lead to another file by the time the converter runs, so the identity of the
    // chosen one goes with it. It must be taken before `chosen` is replaced below.
    const std::string judged = "-i" + identity_text(file.chosen.get());
    arg_vector command = {talvenbin + "zorprint", "-t", "-q", judged, file.file_path, converted};
    if (to_html) command.insert(command.begin() + 2, "-h");
    if (!makes_file(command)) return false;
    file.file_path = converted;
    file.chosen = as_place(converted);
    change_ext(file.file_name, extension);
    return true;
}

// For readers who can't show HTML.
static void add_text_twin(mail_pointer& message, const std::string& html) {
    std::string text = html;
    change_ext(text, ".txt");
    // The HTML is already in the message, so a failure here only leaves out the twin.
    if (!makes_file({talvenbin + "pagetext", "-t", html, text})) return;
    message.parts.push_back({text, text, as_place(text)});
    message.work_files.push_back(text);
}

int mail_attach(std::string_view given_path, std::string_view given_name, bool into_body,
                mail_conversion conversion, bool remove) {
    mail_pointer* message = current_mail();
    const std::string path = name_of(given_path), name = name_of(given_name);
    if (!message || path.empty()) return -1;
    std::string found = find_file(path);
    mail_file file{found, name.empty() ? path : name, as_place(found)};
    // When find_file gives an empty path, nothing can be opened, and this test catches that as
    // well.
    if (!file.chosen || is_exchanged_report(file.chosen.get(), found)) return -1;
    if (talvendir.empty()) get_talven();

    const bool converts = is_report(path) && (into_body || conversion != mail_conversion::none);
    const bool to_html = converts && conversion == mail_conversion::html;
    if (converts && !convert_report(file, to_html)) return -1;
    const std::string attached = file.file_path;
    (into_body ? message->parts : message->attachments).push_back(std::move(file));
    if (converts) message->work_files.push_back(attached);
    if (to_html && into_body) add_text_twin(*message, attached);
    if (remove) message->given_files.push_back(found);
    // change_ext alters `found` itself, so the report's own path must be noted before this.
    if (remove && converts && found.ends_with(".xml"))
        message->given_files.push_back(change_ext(found, ".xsl"));
    return 0;
}
