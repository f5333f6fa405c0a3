// What others may do at most with a new file that holds records of an object's file.
#pragma once

#include "dbaccess/isam/isam.h"
#include "dbaccess/record_layer.h"
#include "lib/file_rights.h"
#include "lib/held_file.h"
#include "lib/scoped_value.h"

// A server's groups needn't be those of here: what one of them may read is open to the user's.
inline mode_t mode_of_remote_copy(const io_file_status& source) {
    return 0600u | (source.mode & S_IRGRP ? 060u : 0u) | (source.mode & S_IROTH ? 06u : 0u);
}

// The open file with the records of a driver's handle; -1 without one.
inline int file_of_records(char driver, int handle) {
    if (handle < 0 || driver == 'M' || driver == 'N') return -1;
    return driver == 'I' ? isfiles(handle)[0] : handle;
}

inline char driver_of(const object_info& object) {
    return object.state ? object.state : object.layout.file_type;
}

// Of a file on this machine. One that is open says so itself, as its name may be another's by now: then an
// indexed file that had to give its descriptor away can't tell.
inline mode_t mode_of_local_copy(char driver, int handle, const std::string& name, const std::string& copy) {
    const int file = file_of_records(driver, handle);
    if (file < 0 && handle >= 0 && driver == 'I') return 0600;
    return mode_of_copy(file >= 0 ? system_name(file) : driver == 'I' ? name + ".dat" : name, copy);
}

inline mode_t mode_of_copy(object_info& object, const std::string& copy) {
    const std::string name = vername(object);
    const std::size_t mark = name.starts_with(':');  // of a file on this machine
    if (mark || is_local(object))
        return mode_of_local_copy(driver_of(object), object.o_fd, name.substr(mark), copy);
    const scoped_value<int> kept_iserrno(iserrno);
    io_answer answer;  // older servers have none for indexed files
    const bool is_known = object.o_fd >= 0 && get_file_status(object, answer, -1) == 0;
    return is_known ? mode_of_remote_copy(answer.status) : 0666;
}
