// The user's defaults (`uo`) and his profile, where they stand in the section of this program's name.
#pragma once

#include <string>

void read_defaults();                                 // also makes the read-mail folder
void do_defaults();                                   // lets him change them
void forget_default_folder(const std::string& name);  // which is gone
