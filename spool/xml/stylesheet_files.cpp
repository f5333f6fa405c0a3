// Stylesheets as files: the report's own, and those that a site keeps.
#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <optional>

#include "lib/descriptor.h"
#include "lib/file_contents.h"
#include "lib/file_rights.h"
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
    std::string path = report.full_path;
    change_ext(path, ".xsl");
    return path == report.full_path ? path + ".xsl" : path;
}

static int fill_and_close(spool_ctx& report, file_descriptor& file, std::string_view text) {
    return write_all(file.get(), text) && file.close() ? 0 : sf_note_loss(report);
}

int write_stylesheet(spool_ctx& report, const std::string& text) {
    report.flags &= ~sf_stale_stylesheet;
    const std::string path = stylesheet_path(report);
    file_descriptor file = create_anew(path);
    if (file) return fill_and_close(report, file, text);
    const int error = errno;
    message("Could not create XSL file '%s' (errno=%d)", path.c_str(), error);
    errno = error;
    return -1;
}

// --- the site's ---

namespace {

enum class last_resort { installation, application };

}  // namespace

// Its owner could change the programs, too.
static bool belongs_to_installation(const std::string& path) {
    struct stat file {
    }, programs{};
    return stat(path.c_str(), &file) == 0 && stat(talvenbin.c_str(), &programs) == 0 &&
           file.st_uid == programs.st_uid && !(file.st_mode & (S_IWGRP | S_IWOTH));
}

// Who can't change the report mustn't change what it shows: no text, and no figure.
static bool may_draw(const std::string& path, const spool_ctx& report) {
    if (is_users_own_work(path) || belongs_to_installation(path) || !is_in_users_place(report.full_path))
        return true;
    message("'%s' is not used for a report in a closed folder: others may have written it", path.c_str());
    return false;
}

// A title may come from anywhere, so it must not lead out of the folder.
static std::string find_custom(const spool_ctx& report, std::string_view name, const std::string& kind,
                               last_resort last) {
    if (name.empty() || name.find('/') != name.npos) return {};
    get_talven();
    std::vector<std::string> places = {"", report.full_path.substr(0, report.full_path.rfind('/') + 1),
                                       nettalvendir};
    if (const std::string application = environment_text("KVX"); !application.empty())
        places.insert(places.end() - (last == last_resort::installation), application + '/');
    for (const std::string& place : places) {
        const std::string path = place + "custom_" + kind + '/' + std::string(name) + '.' + kind;
        if (access(path.c_str(), F_OK) == 0 && may_draw(path, report)) return path;
    }
    return {};
}

void find_custom_xsl(spool_ctx& report, std::string_view name) {
    const std::string source = find_custom(report, name, "xsl", last_resort::installation);
    if (source.empty()) return;
    report.flags |= sf_custom_stylesheet;
    std::optional<std::string> text = file_contents(source);
    if (!text) return message("Can't open '%s' (errno=%d)", source.c_str(), errno);
    if (!is_users_own_work(source)) *text += others_work_mark;
    const std::string path = stylesheet_path(report);
    file_descriptor file = create_anew(path);
    if (!file) return message("Can't create '%s' (errno=%d)", path.c_str(), errno);
    fill_and_close(report, file, *text);
}

static bool is_sites_own(const std::string& path, std::string_view text) {
    std::error_code error;
    return std::filesystem::file_size(path, error) == text.size() && is_users_own_work(path) &&
           file_contents(path) == text;
}

std::string trusted_stylesheet(const std::string& path) {
    const std::string text = file_contents(path).value_or("");
    if (is_users_own_work(path) && text.find(others_work_mark) == text.npos) return path;
    get_talven();
    std::error_code error;
    for (const std::string& place : {nettalvendir, environment_text("KVX") + '/'}) {
        if (place.size() < 2) continue;
        for (std::filesystem::directory_iterator file(place + "custom_xsl", error), end;
             !error && file != end; file.increment(error))
            if (is_sites_own(file->path(), text)) return file->path();
    }
    return {};
}

file_descriptor open_harmless_stylesheet(const std::string& path) {
    if (const std::string trusted = trusted_stylesheet(path); !trusted.empty())
        return file_descriptor(open_rightly_named(trusted, O_RDONLY));
    file_descriptor harmless(memfd_create("stylesheet", MFD_CLOEXEC));
    piped_child maker({talvenbin + "xsltpage", "-Q", "-XSL", path, "-OUT", "/dev/stdout"},
                      piped_child::from_output);
    const bool is_whole = maker && harmless && read_blocks(maker.output(), [&](std::string_view block) {
                              return write_all(harmless.get(), block);
                          });
    return maker.wait() == 0 && is_whole ? std::move(harmless) : file_descriptor();
}

std::string sf_insert_css(const spool_ctx& report, std::string_view name) {
    const std::string path = find_custom(report, name, "css", last_resort::application);
    const std::optional<std::string> rules = path.empty() ? std::nullopt : file_contents(path);
    if (!rules) return {};
    std::string block = " <style>\n  " + xml_comment("Custom CSS file : " + path) + '\n';
    for (std::string_view rest = *rules; !rest.empty();) {
        const char c = rest[0];
        const bool as_it_is =
            c == '\n' || c == '\r' || c == '\t' || c == '"' || (c == '>' && !block.ends_with("]]"));
        if (as_it_is) block += c;
        rest.remove_prefix(as_it_is ? 1 : map_xml_char(block, rest));
    }
    if (!is_users_own_work(path)) block += others_work_mark;
    return block + " </style>\n";
}
