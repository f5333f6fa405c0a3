#include "painter/common/editor.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

#include "display/process/child_process.h"
#include "lib/ascii.h"
#include "lib/descriptor.h"
#include "lib/letters.h"
#include "lib/site/paths.h"
#include "lib/site/settings.h"
#include "lib/terminal_text.h"
#include "painter/common/source_file.h"

namespace painter {

namespace {

struct editor_file {
    std::string path;

    ~editor_file() { remove(); }
    void remove() {
        if (path.empty()) return;
        unlink(path.c_str());
        unlink((path + '~').c_str());  // the old text, which many editors leave
        path.clear();
    }
};

}  // namespace

static bool write_file(const std::string& path, std::string_view text) {
    file_descriptor file(path, O_WRONLY);
    return file && write_all(file.get(), text) && file.close();
}

// The user's own editor gets a terminal window where the program has none to give.
static void run_editor(const std::string& path) {
    const std::string own_editor = environment_text("EDIT");
    if (own_editor.empty())
        do_childw({talvenbin + "zorwp", path});
    else
        xwin_do_childw({own_editor, path});
}

static edit_result edit_in(const std::string& path, std::string_view text) {
    // An editor writes in the terminal's code what is added to a text of ASCII.
    const bool converts = _multi_byte_data == 'S' && terminal_is_utf8() && (is_ascii(text) || !is_utf8(text));
    if (!write_file(path, converts ? utf8_from_data(text) : std::string(text)))
        return {edit_status::not_written, {}, path, errno};
    run_editor(path);
    std::optional<source_file> edited = read_source(path);
    if (!edited) return {edit_status::not_read, {}, path, errno};
    if (converts && is_utf8(edited->text)) edited->text = data_from_utf8(edited->text);
    const std::string lines = source_range{}.with(edited->text);
    return {lines == source_range{}.with(text) ? edit_status::unchanged : edit_status::changed, lines, path};
}

edit_result edit_text(std::string_view text, std::string_view extension) {
    std::string path;
    if (get_tmp_name_ext(path, {}, extension, true) != 0) {
        const int reason = errno;
        return {edit_status::not_written, {}, get_tmp_dir(), reason};
    }
    // Static, so that the file goes before its directory also when a hang-up ends the program from within.
    static editor_file file;
    file.path = path;
    edit_result result = edit_in(path, text);
    file.remove();
    return result;
}

}  // namespace painter
