// What all screens of the enquiry builder share: the program's settings, its ends, and its child programs.
#pragma once

#include <string>
#include <string_view>

#include "display/process/child_process.h"

namespace zorenq {

struct builder_settings {
    std::string query_directory;  // whose enquiries the file manager lists
    std::string data_directory;   // the process's current directory
    std::string editor, editor_parameters;
    std::string runner;
};
extern builder_settings builder;

inline constexpr std::string_view enquiry_extension = ".enq";
extern std::string enquiry_path;  // of the enquiry in hand
extern bool changed;              // the model differs from its file

enum class enquiry_age { existing, fresh, insert_walk };
extern enquiry_age new_enq;

extern bool viewchange;  // a screen has changed the model so that its caller must load its lists again

// For `tidy_up`, which unwinds the screens by an exception: to the file manager when that drives the program.
constexpr int status_failed = -6;

// Runs a program, its path first, with the screen put aside. False, after a message, when it can't be
// started.
bool enq_do_child(const arg_vector& command);
void run_editor(const std::string& path);

std::string make_absolute_file(std::string_view directory, std::string_view name);

// The file manager's menu "Others": data directory, dictionaries and editor.
void do_others();

}  // namespace zorenq
