/*
 * Reads a text together with a hold on its file, and replaces it only while the file still has the
 * text last read or saved. Both later steps call `read_source` again to see the present state.
 */
#include "lib/source_file.h"

#include <sys/stat.h>

#include <cerrno>
#include <utility>

#include "lib/file_contents.h"
#include "lib/new_file.h"

std::optional<source_file> read_source(const std::string& path) {
    held_file held(path);
    struct stat status;
    if (fstat(held.file.get(), &status) == 0 && !S_ISREG(status.st_mode)) {  // a pipe would be waited for
        errno = EINVAL;
        return {};
    }
    std::optional<std::string> text = file_contents(held.path());
    if (!text) return {};
    return source_file{path, std::move(*text), std::move(held)};
}

bool read_again(source_file& file) {
    std::optional<source_file> now = read_source(file.path);
    // A source without an open file is replaced even when both texts are empty, so that it gets
    // its hold.
    if (now && (!file.held.file || now->text != file.text)) file = std::move(*now);
    return now.has_value();
}

save_status replace_source(source_file& file, std::string_view new_text) {
    const std::optional<source_file> now = read_source(file.path);
    // A missing file is no failure yet: it counts as the same if none was open before.
    if (!now && errno != ENOENT) return save_status::failed;
    // The new text may be there from an attempt that failed only after the renaming.
    const bool is_same = now ? now->text == file.text || now->text == new_text : !file.held.file;
    if (!is_same) return save_status::changed_by_another;
    if (!file.held.file) file.held.name = file.path;
    if (!replace_held_file(file.held, new_text)) return save_status::failed;
    file.text = new_text;
    return save_status::saved;
}
