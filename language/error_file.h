// The rights of the file with a compiler's messages, `gw_err_file`.
#pragma once

#include <string>

#include "lib/held_file.h"

// Messages show words of the source. In a shared folder that can be a private text, which a colleague has
// given a source's name.
void keep_messages_as_private_as(const std::string& source);
// The option that tells a child, such as zorpp, to go by this very file, whatever has its name by then. It
// inherits the descriptor.
std::string pass_source(const held_file& source);
