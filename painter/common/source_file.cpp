/*
 * `cut_range` splits a source into three texts that joined give it back byte for byte, and
 * `source_range::with` joins them around a new middle. `save_source` then replaces the file, and
 * where that is refused or fails it sees to it that the new text has a file to be found in, by way
 * of `keep_beside` if need be.
 */
#include "painter/common/source_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "lib/descriptor.h"
#include "lib/file_rights.h"

namespace painter {

static std::string with_last_line_feed(std::string text) {
    if (!text.empty() && !text.ends_with('\n')) text += '\n';
    return text;
}

std::string source_range::with(std::string_view new_text) const {
    const std::string lines = with_last_line_feed(std::string(new_text));
    // Joins the stored `text`, not `lines`, so a last line without a line feed stays without one.
    if (lines == with_last_line_feed(text)) return before + text + after;
    return with_last_line_feed(before + lines + after);
}

// Takes so many lines off the text, or all that it has.
static std::string take_lines(std::string_view& text, int count) {
    std::size_t end = 0;
    // With no further line feed `find` gives the greatest value, which is cut to the last
    // character, so the rest counts as one line.
    for (; count > 0 && end < text.size(); count--) end = std::min(text.find('\n', end), text.size() - 1) + 1;
    const std::string lines(text.substr(0, end));
    text.remove_prefix(end);
    return lines;
}

std::optional<source_range> cut_range(std::string_view source, int first_line, int end_line) {
    source_range range;
    range.first_line = std::max(first_line, 1);
    range.before = take_lines(source, range.first_line - 1);
    if (source.empty() && range.first_line > 1) return {};
    range.text = take_lines(source, end_line - range.first_line);
    range.after = source;
    return range;
}

std::string keep_beside(const source_file& source, std::string_view text, mode_t most) {
    file_rights rights{};
    const bool has_rights = read_rights(source.held.path(), rights);
    rights.st_mode &= most & 0666;
    for (int number = 1;; number++) {
        const std::string name = source.path + ".kept" + (number > 1 ? std::to_string(number) : "");
        // `O_EXCL` makes a taken name fail, and the next number is tried: .kept, .kept2, .kept3.
        // The file starts closed to others and gets its rights before any text is in it.
        file_descriptor file(name, O_WRONLY | O_CREAT | O_EXCL, 0600);
        if (!file && errno == EEXIST) continue;
        if (!file) return {};
        if ((!has_rights || give_rights_of(rights, file.get())) && write_all(file.get(), text) &&
            fsync(file.get()) == 0 && file.close())
            return name;
        const int reason = errno;
        unlink(name.c_str());
        // `unlink` may have changed it, and the caller reads the reason there.
        errno = reason;
        return {};
    }
}

save_result save_source(source_file& file, std::string_view new_text, const std::string& holder) {
    if (new_text == file.text) return {save_status::unchanged, 0, {}};
    save_result result{replace_source(file, new_text), 0, {}};
    // Read before `keep_beside`, whose own calls can overwrite `errno`.
    if (result.status == save_status::failed) result.reason = errno;
    if (!result) result.kept_in = holder.empty() ? keep_beside(file, new_text) : holder;
    return result;
}

}  // namespace painter
