// The grammar of customisation files.
#pragma once

#include <memory>
#include <vector>

#include "runtime/screens/custom/customisation.h"

// The screens of a file, in its order. Faults are shown to the user, and their lines left out. The lines of a
// plain file are counted, and end after 511 characters.
enum class cust_origin { plain_file, deciphered };
std::vector<std::shared_ptr<scr_cust>> parse_customisations(std::string_view text, const std::string& path,
                                                            cust_origin origin);
