// The pages that hold the key descriptions. See format.h.
#include <cstring>

#include "dbaccess/isam/files.h"

// Covers each byte in front of the checksum field, unused ones included. The multiplication makes
// the order of the bytes count as well as their values.
static std::uint64_t checksum(const std::uint8_t* page) {
    std::uint64_t sum = 0xCBF29CE484222325;
    for (std::size_t at = 0; at < key_page::checksum; at++) sum = (sum ^ page[at]) * 0x100000001B3;
    return sum;
}

void write_keys(const isam_file& file, std::uint8_t* page) {
    // Unused entries must have fixed contents, as the checksum covers them too.
    std::memset(page, 0, page_size);
    put_be16(page + key_page::record_length, static_cast<std::uint16_t>(file.record_length));
    put_be32(page + key_page::serial, file.key_serial);
    put_be16(page + key_page::count, static_cast<std::uint16_t>(file.keys.size()));
    std::uint8_t* to = page + key_page::keys;
    for (const index_key& key : file.keys) {
        put_be16(to, static_cast<std::uint16_t>(key.desc.flags));
        put_be16(to + 2, static_cast<std::uint16_t>(key.desc.parts));
        // All parts are stored, whatever desc.parts says, so each key has the same layout. Part 1
        // has its start at offset 10, its length at 12 and its type at 14.
        for (std::size_t part = 0; part < is_max_parts; part++) {
            put_be16(to + 4 + part * 6, static_cast<std::uint16_t>(key.desc.part[part].start));
            put_be16(to + 6 + part * 6, static_cast<std::uint16_t>(key.desc.part[part].length));
            put_be16(to + 8 + part * 6, static_cast<std::uint16_t>(key.desc.part[part].type));
        }
        to += key_page::key_size;
    }
    // This comes last, because it sums up everything written above.
    put_be64(page + key_page::checksum, checksum(page));
}

// The length of the value isn't stored: key_length works it out again and so also checks the
// description against the record length. False means that it doesn't fit.
static bool read_key(const std::uint8_t* from, int record_length, index_key& key) {
    auto number = [&](std::size_t at) { return static_cast<std::int16_t>(get_be16(from + at)); };
    key.desc = {number(0), number(2), {}};
    for (std::size_t part = 0; part < is_max_parts; part++)
        key.desc.part[part] = {number(4 + part * 6), number(6 + part * 6), number(8 + part * 6)};
    return (key.length = key_length(key.desc, record_length)) > 0;
}

// Takes the sound copy with the higher serial, and page 2 when both are equal. When neither is
// sound it returns false and leaves the file's keys, serial and record length as they were.
bool read_keys(isam_file& file) {
    bool found = false;
    const page_view view = begin_view(file);
    for (std::uint32_t copy : {2, 3}) {
        const std::uint8_t* page = find_page(view, copy);
        std::uint32_t serial = get_be32(page + key_page::serial);
        std::size_t count = get_be16(page + key_page::count);
        // The count is checked before it sizes the vector and bounds the loop. The serial counts
        // only once a copy has been accepted, since file.key_serial means nothing here before
        // that.
        if (get_be64(page + key_page::checksum) != checksum(page) || count < 1 || count > is_max_keys ||
            (found && serial <= file.key_serial))
            continue;
        int record_length = get_be16(page + key_page::record_length);
        std::vector<index_key> keys(count);
        bool sound = record_length >= 1 && record_length <= is_max_record;
        for (std::size_t number = 0; sound && number < count; number++)
            sound =
                read_key(page + key_page::keys + number * key_page::key_size, record_length, keys[number]);
        // The keys were read into a list of their own, so a copy that fails halfway spoils nothing
        // taken from the other.
        if (!sound) continue;
        found = true;
        file.record_length = record_length;
        file.key_serial = serial;
        file.keys = std::move(keys);
    }
    return found;
}
