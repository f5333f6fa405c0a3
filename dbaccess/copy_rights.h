// What others may do at most with a new file that holds records of an object's file.
#pragma once

#include "dbaccess/record_layer.h"
#include "lib/file_rights.h"
#include "lib/scoped_value.h"

// A server's groups needn't be those of here: what one of them may read is open to the user's.
inline mode_t mode_of_remote_copy(const io_file_status& source) {
    return 0600u | (source.mode & S_IRGRP ? 060u : 0u) | (source.mode & S_IROTH ? 06u : 0u);
}

inline mode_t mode_of_copy(object_info& object, const std::string& copy) {
    const std::string name = vername(object);
    const std::size_t mark = name.starts_with(':');  // of a file on this machine
    if (mark || is_local(object))
        return mode_of_copy(name.substr(mark) + (object.layout.file_type == 'I' ? ".dat" : ""), copy);
    const scoped_value<int> kept_iserrno(iserrno);
    io_answer answer;  // older servers have none for indexed files
    const bool is_known = object.o_fd >= 0 && get_file_status(object, answer, -1) == 0;
    return is_known ? mode_of_remote_copy(answer.status) : 0666;
}
