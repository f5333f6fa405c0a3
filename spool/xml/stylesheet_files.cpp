// Stylesheets as files: the report's own, and those that a site keeps.
#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "lib/descriptor.h"
#include "lib/file_contents.h"
#include "lib/file_rights.h"
#include "lib/file_writers.h"
#include "lib/held_file.h"
#include "lib/open_to_others.h"
#include "lib/piped_child.h"
#include "lib/rightful_names.h"
#include "lib/site/paths.h"
#include "lib/text.h"
#include "spool/writer/output.h"
#include "spool/xml/stylesheet_parts.h"
#include "spool/xml/stylesheets.h"
#include "spool/xml/xml_text.h"

std::string stylesheet_path(const spool_ctx& report) {
    // A report's name can itself end in .xsl, and the stylesheet must not overwrite the report:
    // a.xml gets a.xsl, but a.xsl gets a.xsl.xsl.
    std::string path = report.full_path;
    change_ext(path, ".xsl");
    return path == report.full_path ? path + ".xsl" : path;
}

static int fill_and_close(spool_ctx& report, file_descriptor& file, std::string_view text) {
    // The result of closing counts as well, since a write error can show up only then.
    return write_all(file.get(), text) && file.close() ? 0 : sf_note_loss(report);
}

// As open as the report, since texts of that stand in it; whatever a colleague has put there.
static file_descriptor create_beside(const spool_ctx& report, const std::string& path) {
    file_rights rights;
    if (report.fd >= 0 ? !read_rights(report.fd, rights) : !read_rights(report.full_path, rights)) return {};
    // The file begins as the user's alone and gets the report's rights afterwards, so at no moment
    // is it open to more people than the report. When the rights can't be given, the caller gets
    // an empty descriptor.
    file_descriptor file = create_for_user_alone(path);
    if (file && !give_rights_of(rights, file.get())) file.close();
    return file;
}

int write_stylesheet(spool_ctx& report, const std::string& text) {
    report.flags &= ~sf_stale_stylesheet;
    const std::string path = stylesheet_path(report);
    file_descriptor file = create_beside(report, path);
    if (file) return fill_and_close(report, file, text);
    const int error = errno;
    message("Could not create XSL file '%s' (errno=%d)", path.c_str(), error);
    errno = error;
    return -1;
}

// --- the site's ---

namespace {

enum class last_resort { installation, application };

struct site_text {
    std::string path, text;
};

}  // namespace

// Who can't change the report mustn't change what it shows: no text, and no figure.
static bool may_draw(int file, const std::string& path, const spool_ctx& report) {
    if (is_users_own_work(system_name(file)) || !is_in_users_place(report.full_path)) return true;
    message("'%s' is not used for a report in a closed folder: others may have written it", path.c_str());
    return false;
}

constexpr off_t longest_look = 1 << 20;  // each report gets a copy

// The open file is judged and read: its name can lead to another one at any moment.
static std::optional<site_text> read_if_fit(const std::string& path, const spool_ctx& report) {
    const file_descriptor file(open_rightly_named(path, O_RDONLY));
    // A missing file is passed over in silence, while other failures are told to the user. All
    // give no text, so find_custom goes on with the next place.
    if (!file && access(path.c_str(), F_OK) != 0) return std::nullopt;
    struct stat status;
    const bool is_short = file && fstat(file.get(), &status) == 0 && status.st_size <= longest_look;
    // Others can also put a file there that is closed to them, to read it in the stylesheet.
    const bool is_fit = is_short && may_all_who_replace(S_IROTH, file.get(), path);
    if (file && !is_fit) errno = is_short ? EACCES : EFBIG;
    if (is_fit && !may_draw(file.get(), path, report)) return std::nullopt;
    if (const auto text = is_fit ? file_contents(system_name(file.get())) : std::nullopt)
        return site_text{path, *text};
    message("Can't open '%s' (errno=%d)", path.c_str(), errno);
    return std::nullopt;
}

// A title may come from anywhere, so it must not lead out of the folder.
static std::optional<site_text> find_custom(const spool_ctx& report, std::string_view name,
                                            const std::string& kind, last_resort last) {
    if (name.empty() || name.find('/') != name.npos) return std::nullopt;
    get_talven();
    std::vector<std::string> places = {"", directory_of(report.full_path), nettalvendir};
    // The search begins in the working folder and goes on beside the report. For stylesheets KVX
    // then comes before the installation, for style rules behind it. The first file that
    // read_if_fit accepts ends the search.
    if (const std::string application = environment_text("KVX"); !application.empty())
        places.insert(places.end() - (last == last_resort::installation), application + '/');
    for (const std::string& place : places) {
        const std::string path = place + "custom_" + kind + '/' + std::string(name) + '.' + kind;
        if (auto text = read_if_fit(path, report)) return text;
    }
    return std::nullopt;
}

void find_custom_xsl(spool_ctx& report, std::string_view name) {
    const auto source = find_custom(report, name, "xsl", last_resort::installation);
    if (!source) return;
    // Without this namespace the text can't be XSLT. It is refused before anything is changed, so
    // the report keeps its flags and the stylesheet it has.
    if (source->text.find("http://www.w3.org/1999/XSL/Transform") == source->text.npos)
        return message("'%s' is no stylesheet", source->path.c_str());
    report.flags |= sf_custom_stylesheet;
    const std::string path = stylesheet_path(report);
    file_descriptor file = create_beside(report, path);
    if (!file) return message("Can't create '%s' (errno=%d)", path.c_str(), errno);
    fill_and_close(report, file, source->text);
}

static bool is_sites_own(const std::string& path, std::string_view text) {
    std::error_code error;
    // Comparing sizes first spares reading files that can't match. When the size can't be told,
    // file_size gives the largest number, which no text has, so the file is passed over without an
    // exception.
    return std::filesystem::file_size(path, error) == text.size() && is_users_own_work(path) &&
           file_contents(path) == text;
}

std::string trusted_stylesheet(const std::string& path) {
    const std::optional<std::string> text = file_contents(path);
    if (!text) return {};
    get_talven();
    std::error_code error;
    for (const std::string& place : {nettalvendir, environment_text("KVX") + '/'}) {
        // An unset KVX leaves just "/", which would lead to a folder in the root of the file
        // system.
        if (place.size() < 2) continue;
        // The forms with an error code don't throw: a missing folder ends this loop, and the
        // search goes on with the next place.
        for (std::filesystem::directory_iterator file(place + "custom_xsl", error), end;
             !error && file != end; file.increment(error))
            if (is_sites_own(file->path(), *text)) return file->path();
    }
    return {};
}

file_descriptor open_harmless_stylesheet(const std::string& path, int report) {
    // A copy of the user's own can be as private as its report: where others get the page, xsltpage refuses
    // it.
    const held_file named(path);
    const bool may_be_shown = report < 0 || may_all_read_who_read(report, named.file.get());
    const std::string trusted = may_be_shown ? trusted_stylesheet(named.path()) : "";
    // The caller gets the site's file here, not the copy at `path`. Stylesheets without such a
    // match go through xsltpage into a file in memory.
    if (!trusted.empty()) return file_descriptor(open_rightly_named(trusted, O_RDONLY));
    file_descriptor harmless(memfd_create("stylesheet", MFD_CLOEXEC));
    std::vector<std::string> command{talvenbin + "xsltpage", "-Q", "-XSL", path, "-OUT", "/dev/stdout"};
    // A duplicate is not closed on exec, whatever holds for `report` itself, so the child can
    // inherit it under the number that follows -FOR.
    const file_descriptor shown_to(report >= 0 ? dup(report) : -1);
    if (report >= 0) command.insert(command.end(), {"-FOR", std::to_string(shown_to.get())});
    piped_child maker(command, piped_child::from_output);
    // The pipe is read before the wait: a child with more output than the pipe holds would block,
    // and both would wait for ever.
    const bool is_whole = maker && harmless && read_blocks(maker.output(), [&](std::string_view block) {
                              return write_all(harmless.get(), block);
                          });
    // Part of a stylesheet must not get out, so both the exit status and the copying have to be
    // right. The wait stands first in the condition, so that it also takes place after copying has
    // failed.
    return maker.wait() == 0 && is_whole ? std::move(harmless) : file_descriptor();
}

std::string sf_insert_css(const spool_ctx& report, std::string_view name) {
    const auto rules = find_custom(report, name, "css", last_resort::application);
    if (!rules) return {};
    std::string block = " <style>\n  " + xml_comment("Custom CSS file : " + rules->path) + '\n';
    for (std::string_view rest = rules->text; !rest.empty();) {
        const char c = rest[0];
        // Keeps the rules readable, as map_xml_char would turn line ends and tabs into numeric
        // references. A '>' can stay in a selector like P > B, but XML forbids it in text right
        // behind "]]", so there it is escaped.
        const bool as_it_is =
            c == '\n' || c == '\r' || c == '\t' || c == '"' || (c == '>' && !block.ends_with("]]"));
        if (as_it_is) block += c;
        rest.remove_prefix(as_it_is ? 1 : map_xml_char(block, rest));
    }
    return block + " </style>\n";
}
