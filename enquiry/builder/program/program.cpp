// The builder's settings, and the programs that it starts.
#include "enquiry/builder/program/program.h"

#include <sstream>

namespace zorenq {

builder_settings builder;
std::string enquiry_path;
bool changed;
enquiry_age new_enq;
bool viewchange;

bool enq_do_child(const arg_vector& command) {
    return do_child(command) != -1;
}

bool run_editor(const std::string& path) {
    arg_vector command{builder.editor};
    std::istringstream parameters(builder.editor_parameters);
    for (std::string word; parameters >> word;) command.push_back(word);
    command.push_back(path);
    return enq_do_child(command);
}

std::string make_absolute_file(std::string_view directory, std::string_view name) {
    std::string path(directory);
    if (!path.ends_with('/') && !path.ends_with('\\')) path += '/';
    return path += name;
}

}  // namespace zorenq
