// Cutting the painted range out of a source, and saving it. The rules:
// 1. At every moment a file holds its old text or its new one. Only where the user may write the file and not
//    its folder, nothing can take its place, and it is written over.
// 2. A file that no longer holds what was read from it is not replaced.
// 3. Lines outside the painted range are copied as bytes. A text that didn't change is not written.
// 4. A failure loses nothing: the caller still has his text, and is told of any file that holds all of it.
#pragma once

#include <sys/types.h>

#include <climits>
#include <optional>
#include <string>
#include <string_view>

#include "lib/source_file.h"

namespace painter {

using ::source_file, ::read_source, ::save_status;

struct source_range {
    std::string before, text, after;
    int first_line = 1;

    // The whole source with another text for the range. When that is the old one, even with the line feed
    // that a line store gives to a last line, this is the old source; otherwise its last line ends with a
    // line feed.
    std::string with(std::string_view new_text) const;
};
inline constexpr int to_the_end = INT_MAX;

// The lines from `first_line` up to before `end_line`, counted from 1. None when the source ends before them.
std::optional<source_range> cut_range(std::string_view source, int first_line, int end_line = to_the_end);

// Writes the text to a new file beside the source and gives its name; or none, with the reason in `errno`. A
// text kept earlier is left alone, and nobody can read this one who can't read the source, or isn't meant to
// by `most`.
std::string keep_beside(const source_file& source, std::string_view text, mode_t most = 0666);

struct save_result {
    save_status status = save_status::saved;
    int reason = 0;       // of a failure, as `errno`
    std::string kept_in;  // a file that holds the whole new text, to be named to the user; or empty

    explicit operator bool() const {
        return status == save_status::saved || status == save_status::unchanged;
    }
};

// Gives the file the new text, with its mode and owner, through a symbolic link too; `file.text` follows.
// `holder` is a file known to hold the new text already, such as a work copy: it becomes `kept_in` when the
// text isn't saved. Without one the text is kept in a new file beside the source, if that can be written.
save_result save_source(source_file& file, std::string_view new_text, const std::string& holder = {});

}  // namespace painter
