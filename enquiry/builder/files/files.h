// The list of enquiry files, and the questions that are asked about files and directories.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "enquiry/builder/model/model.h"

namespace zorenq {

// The path of the enquiry that was chosen or created; none when the user has left.
std::optional<std::string> file_manager();

// Creates an enquiry file that holds at most a comment, and gives its path. The directory of `preset`, when
// it has one, becomes the query directory, and its name is offered.
std::optional<std::string> askfile(std::string_view preset);
// `none` when it is not answered.
statement_kind ask_type_enquiry();

// False, with the directory as it was, when the user has left. With `change` the choice becomes the process's
// current directory.
bool do_chdir(std::string& directory, bool change);

// The question of a Find command. None when it is not answered.
std::optional<std::string> ask_name_to_find(std::string_view prompt);

enum { confirm_cancel = -1, confirm_no = 0, confirm_yes = 1 };
int confirm(std::string_view text, bool yes_preselected);

}  // namespace zorenq
