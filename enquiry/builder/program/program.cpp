// The builder's settings, and the programs that it starts.
#include "enquiry/builder/program/program.h"

#include <unistd.h>

#include <cerrno>
#include <sstream>

#include "display/display.h"
#include "display/process/editor.h"
#include "enquiry/builder/builder_texts.h"
#include "enquiry/builder/model/reader.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/text.h"

namespace zorenq {

// Holds the settings and the state of the enquiry in hand that the screens share, and starts child
// programs. `run_editor` joins the configured command, the file's text and a function that saves
// it, and turns a failure into a message.
builder_settings builder;
std::string enquiry_path;
bool changed;
enquiry_age new_enq;
bool viewchange;

bool enq_do_child(const arg_vector& command) {
    // Only -1 counts as a failure to start; any other result of the child is a success here.
    return do_child(command) != -1;
}

void run_editor(const std::string& path) {
    arg_vector editor{builder.editor};
    std::istringstream parameters(builder.editor_parameters);
    for (std::string word; parameters >> word;) editor.push_back(word);
    source_file other{path};
    // When the path is that of `enquiry_file`, that shared object itself is read and replaced, not
    // a second copy.
    source_file& file = enquiry_file.path == path ? enquiry_file : other;
    const bool is_read = read_again(file);
    // Kept at once, since later calls may overwrite `errno`. A missing file is edited as an empty
    // text; any other failure to read keeps the editor from starting.
    const int reason = errno;
    if (!is_read) file = {path};
    const auto save = [&](const std::string& edited) {
        return replace_source(file, edited) == save_status::saved;
    };
    const edit_result result = is_read || reason == ENOENT
                                   ? edit_text(file.text, '-' + std::string(base_name(path)), editor, save)
                                   : edit_result{edit_status::not_written, {}, {}, reason};
    if (result.status == edit_status::not_saved)
        message("%s '%s'", text_of(builder_text::kept_your_text), result.path.c_str());
    else if (result.status == edit_status::not_written || result.status == edit_status::not_read)
        message("%s '%s' (errno=%d)", text_of(builder_text::cannot_edit), path.c_str(), result.reason);
}

std::string make_absolute_file(std::string_view directory, std::string_view name) {
    std::string path(directory);
    // "/data" and "a.enq" give "/data/a.enq"; a separator that is already there is not doubled.
    if (!path.ends_with('/') && !path.ends_with('\\')) path += '/';
    return path += name;
}

}  // namespace zorenq
