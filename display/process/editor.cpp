#include "display/process/editor.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <optional>

#include "lib/ascii.h"
#include "lib/descriptor.h"
#include "lib/file_contents.h"
#include "lib/letters.h"
#include "lib/site/paths.h"
#include "lib/site/settings.h"
#include "lib/terminal_text.h"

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
static void run_editor(arg_vector editor, const std::string& path) {
    const std::string usual = talvenbin + "zorwp";
    if (editor.empty()) editor = {environment_text("EDIT")};
    if (editor[0].empty()) editor[0] = usual;
    editor.push_back(path);
    editor[0] == usual ? do_childw(editor) : xwin_do_childw(editor);
}

static std::string with_last_line_feed(std::string text) {
    if (!text.empty() && !text.ends_with('\n')) text += '\n';
    return text;
}

static edit_result edit_in(const std::string& path, std::string_view text, const arg_vector& editor) {
    // An editor writes in the terminal's code what is added to a text of ASCII.
    const bool converts = _multi_byte_data == 'S' && terminal_is_utf8() && (is_ascii(text) || !is_utf8(text));
    if (!write_file(path, converts ? utf8_from_data(text) : std::string(text)))
        return {edit_status::not_written, {}, path, errno};
    run_editor(editor, path);
    std::optional<std::string> edited = file_contents(path);
    if (!edited) return {edit_status::not_read, {}, path, errno};
    if (converts && is_utf8(*edited)) edited = data_from_utf8(*edited);
    const std::string lines = with_last_line_feed(*edited);
    const bool is_changed = lines != with_last_line_feed(std::string(text));
    return {is_changed ? edit_status::changed : edit_status::unchanged, lines, path};
}

edit_result edit_text(std::string_view text, std::string_view name_end, arg_vector editor,
                      const std::function<bool(const std::string&)>& save) {
    std::string path;
    if (get_tmp_name_ext(path, {}, name_end, true) != 0) {
        const int reason = errno;
        return {edit_status::not_written, {}, get_tmp_dir(), reason};
    }
    // Static, so that the file goes before its directory also when a hang-up ends the program from within.
    static editor_file file;
    file.path = path;
    edit_result result = edit_in(path, text, editor);
    if (result.status == edit_status::changed && save && !save(result.text)) {
        result.status = edit_status::not_saved;
        file.path.clear();
    }
    file.remove();
    return result;
}
