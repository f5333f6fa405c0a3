// The session's data directory, `_zor_cwd`, as a place. Who may write in the folder above can give its name
// to a folder of his own while a program works there: then the program stays where it is.
#pragma once

#include <string>

void note_data_directory(const std::string& directory);  // sets `_zor_cwd`; the process is there already
std::string data_directory();                            // its name by now
