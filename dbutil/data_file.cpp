/*
 * Reaches the file of an object through the driver for its file type, with the layout and keys
 * taken from the dictionary. The constructor settles place, keys and driver once, and the methods
 * then go through call, except find_status, which has to ask with another key. They share the
 * handle in opened, which is -1 while the file is closed.
 */
#include "dbutil/data_file.h"

#include "dbaccess/record_layer.h"

std::string data_file_name(std::string_view file, char version) {
    std::string name = expanded_file_name(file);
    // A version of 0 or a blank adds nothing, while B turns orders into ordersB. The cast keeps
    // letters above 0x7F from counting as negative.
    if (static_cast<unsigned char>(version) > ' ') name += version;
    return name;
}

// In-memory files belong to a running program: there is none here.
data_file::data_file(const object_layout& described, const std::string& name)
    : layout(described),
      place(place_dictionary(name)),
      keys(gen_ob_kd(described)),
      driver(described.file_type == 'M' ? nullptr : find_driver(described.file_type)) {}

int data_file::call(io_op op, io_mode mode, std::uint8_t* record, io_answer* answer) {
    // Type M and types without a driver end here.
    if (!driver) return io_refuse();
    return driver({.op = op,
                   .mode = place.mode | mode,
                   .handle = opened,
                   .path = place.path,
                   .record = record,
                   .length = layout.record_size,
                   .keys = keys,
                   .key = op == io_op::info ? 0 : 1,
                   .object = &layout,
                   .answer = answer});
}

bool data_file::open(io_mode mode) {
    // Otherwise the handle of a file that is still open would be lost.
    close();
    opened = call(io_op::open, mode);
    return opened >= 0;
}

bool data_file::close() {
    const bool is_closed = opened < 0 || call(io_op::close) >= 0;
    // Forgotten even when closing fails, so that the destructor does not try it again.
    opened = -1;
    return is_closed;
}

bool data_file::find_status(io_file_status& status) {
    io_answer answer;
    if (!driver ||
        driver({.op = io_op::info, .mode = place.mode, .handle = opened, .key = -1, .answer = &answer}) < 0)
        return false;
    status = answer.status;
    return true;
}

bool data_file::count_records(int& records) {
    io_answer answer;
    if (call(io_op::info, 0, nullptr, &answer) < 0) return false;
    records = answer.file.records;
    return true;
}
