// The builder's settings, and the programs that it starts.
#include "enquiry/builder/program/program.h"

#include <unistd.h>

#include <cerrno>
#include <sstream>

#include "display/display.h"
#include "enquiry/builder/builder_texts.h"
#include "lib/file_contents.h"
#include "lib/new_file.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/text.h"

namespace zorenq {

builder_settings builder;
std::string enquiry_path;
bool changed;
enquiry_age new_enq;
bool viewchange;

bool enq_do_child(const arg_vector& command) {
    return do_child(command) != -1;
}

static bool start_editor(const std::string& path) {
    arg_vector command{builder.editor};
    std::istringstream parameters(builder.editor_parameters);
    for (std::string word; parameters >> word;) command.push_back(word);
    command.push_back(path);
    return enq_do_child(command);
}

// The editor gets a copy in the private folder: it would write through whatever a colleague has put in the
// file's place meanwhile. Always a new one: a text that couldn't be saved stays there.
void run_editor(const std::string& path) {
    std::string copy;
    const auto text = file_contents(path);
    if ((!text && errno != ENOENT) ||
        get_tmp_name_ext(copy, {}, '-' + std::string(base_name(path)), false) != 0 ||
        !replace_file(copy, text.value_or(""), 0600))
        return message("%s '%s' (errno=%d)", text_of(builder_text::cannot_edit), path.c_str(), errno);
    if (start_editor(copy)) {
        const auto edited = file_contents(copy);
        if (edited && edited != text.value_or("")) {
            if (file_contents(path) != text || !replace_or_overwrite_file(path, *edited))
                return message("%s '%s'", text_of(builder_text::kept_your_text), copy.c_str());
        }
    }
    unlink(copy.c_str());
    unlink((copy + '~').c_str());  // the old text, which many editors leave
}

std::string make_absolute_file(std::string_view directory, std::string_view name) {
    std::string path(directory);
    if (!path.ends_with('/') && !path.ends_with('\\')) path += '/';
    return path += name;
}

}  // namespace zorenq
