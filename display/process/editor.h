// Hands text to the user's editor: the command in EDIT, or the system's `zorwp`.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "display/process/child_process.h"

enum class edit_status {
    changed,
    unchanged,  // told by the contents; also when the editor couldn't be started, which has been acknowledged
    not_written,  // the editor's file couldn't be made
    not_read,     // or not read again
    not_saved,    // the caller couldn't save what came back: it stays in `path`
};

struct edit_result {
    edit_status status = edit_status::unchanged;
    std::string text;  // what came back; it ends with a line feed unless it is empty
    std::string path;  // of the editor's file, for messages
    int reason = 0;    // of a failure, as `errno`
};

// Waits for the editor, and repaints the screen afterwards. The text goes to a file in the private temporary
// directory, in the letters of the terminal; so an editor never writes through what somebody has put in the
// place of the user's own file. It is gone afterwards, unless `save` fails, which gets a changed text. Its
// name ends with `name_end` (".spl"), so that editors know the language.
edit_result edit_text(std::string_view text, std::string_view name_end, arg_vector editor = {},
                      const std::function<bool(const std::string&)>& save = {});
