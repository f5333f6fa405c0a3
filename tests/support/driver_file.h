// A file, used through its driver as the record layer would use it. The first letter
// of its name tells its type: 'i' indexed, 's' sequential, else text. Records begin with their key, 4 bytes.
#pragma once

#include <string>

#include "dbaccess/drivers/drivers.h"
#include "dbaccess/log/trans_log.h"

// Turns short calls such as `lock("0001")` into requests to the driver that the file's name
// selects. They all pass through `call`, which sends `record` and leaves in it what the driver
// read. A file must be opened first, since the other calls use the handle kept from that. Changes
// that belong to a transaction need `open_for_changes`, which also makes the file known to the
// transaction log.
struct driver_file {
    std::string name;
    int length;
    int handle = -1;
    std::string record = {};  // as last read

    // The first key is unique, the second may repeat and covers bytes 4 to 11, so an indexed
    // record needs at least 12 bytes.
    static constexpr is_key_desc keys[] = {{0, 1, {{0, 4, CHARTYPE}}}, {ISDUPS, 1, {{4, 8, CHARTYPE}}}};

    char type() const {
        // Without a slash, rfind gives npos, and adding 1 wraps to 0, the first letter.
        const char first = name[name.rfind('/') + 1];
        return first == 'i' ? 'I' : first == 's' ? 'S' : 'T';
    }
    int call(io_op op, io_mode mode = 0) {
        // A bare key is filled up with blanks, and a longer text is cut, so the driver has
        // `length` bytes to work on.
        record.resize(length, ' ');
        return find_driver(type())({.op = op,
                                    .mode = mode | (tr_is_open() && type() == 'I' ? mode_in_trans : 0),
                                    .handle = handle,
                                    .path = name,
                                    .record = reinterpret_cast<std::uint8_t*>(record.data()),
                                    .length = length,
                                    .keys = keys,
                                    .key = 1});
    }
    int with(std::string text, io_op op, io_mode mode = 0) {
        record = std::move(text);
        return call(op, mode);
    }

    int open(io_mode mode = 0) {
        handle = call(io_op::open, mode);
        return handle < 0 ? -1 : 0;
    }
    int open_for_changes() { return open() == 0 ? tr_fopen(handle, name, type()) : -1; }
    int close() { return call(io_op::close); }
    int erase() { return call(io_op::erase); }
    int lock(std::string key) { return with(std::move(key), io_op::read, mode_lock); }
    int write(std::string text) { return with(std::move(text), io_op::write, mode_lock); }
    int rewrite(std::string text) { return with(std::move(text), io_op::rewrite); }
    int remove() { return call(io_op::remove); }
};

inline int begin_work() {
    return io_cisam({.op = io_op::begin});
}
inline int commit_work() {
    return io_cisam({.op = io_op::commit});
}
inline int roll_back_work() {
    return io_cisam({.op = io_op::roll_back});
}
