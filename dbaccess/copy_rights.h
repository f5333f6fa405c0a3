// What others may do at most with a new file that holds records of an object's file.
#pragma once

#include "dbaccess/dbaccess.h"
#include "lib/file_rights.h"

inline mode_t mode_of_copy(const object_info& object, const std::string& copy) {
    return mode_of_copy(vername(object) + (object.layout.file_type == 'I' ? ".dat" : ""), copy);
}
