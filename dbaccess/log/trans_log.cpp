// Puts the log's records together, and writes those that tell of no change.
#include "dbaccess/log/trans_log.h"

#include <algorithm>

#include "dbaccess/drivers/drivers.h"
#include "dbaccess/log/log_writer.h"

std::uint8_t* tr_records::add(tr_rec_type type, std::size_t fields_end, const_bytes first,
                              const_bytes second) {
    // These two types have no place for a note, so tr_is_torn knows a whole one by this last byte
    // of 1.
    const bool has_last_byte = type == tr_rec_type::roll_back || type == tr_rec_type::filler;
    const std::size_t length = fields_end + first.size() + second.size() + has_last_byte;
    // Once set, the flag stays, even if later records fit; the long record is still put together.
    too_long |= length > tr_max_record;
    last = bytes.size();
    bytes.resize(last + length);
    std::uint8_t* record = &bytes[last];
    tr_fill_head(record, type, length);
    std::copy(second.begin(), second.end(), std::copy(first.begin(), first.end(), record + fields_end));
    if (has_last_byte) bytes.back() = 1;
    // The pointer holds until the next record is added, since resize can move the bytes, so
    // callers fill in their fields at once.
    return record;
}

std::uint8_t* tr_records::add_with_path(tr_rec_type type, std::size_t fields_end, std::string_view path) {
    // With a path of 11 characters that starts at byte 24, a record takes 24 + 11 + 1 = 36 bytes.
    static constexpr std::uint8_t end_mark[1] = {};
    return add(type, fields_end, {reinterpret_cast<const std::uint8_t*>(path.data()), path.size()}, end_mark);
}

std::uint8_t* tr_records::add_new_file(tr_rec_type type, std::size_t fields_end, std::string_view path,
                                       mode_t mode) {
    // Behind the fixed fields, a path of 11 characters takes 11 + 1 + 2 = 14 bytes.
    std::uint8_t end[1 + tr_new_file_mode::size] = {};  // begins with the path's end mark
    put(end + 1, tr_new_file_mode::mode, mode);
    return add(type, fields_end, {reinterpret_cast<const std::uint8_t*>(path.data()), path.size()}, end);
}

bool tr_is_sound_head(const std::uint8_t* head) {
    // An unknown type gives 0 and is refused. The lower bound on the length also keeps a reader
    // that steps by it from standing still.
    const std::size_t fields = tr_fields_end(static_cast<tr_rec_type>(get(head, tr_rec_head::type)));
    const std::size_t length = get(head, tr_rec_head::length);
    return fields != 0 && length >= fields && length <= tr_max_record;
}

// 0: it has no room for the note.
static std::size_t place_of_note(const_bytes record) {
    switch (static_cast<tr_rec_type>(get(record.data(), tr_rec_head::type))) {
        // Byte 12 is taken by `by_recovery` or `notice` here.
        case tr_rec_type::roll_back:
        case tr_rec_type::filler: return 0;
        // Byte 12 has the high bits of the place in these, so the note goes to byte 15.
        case tr_rec_type::insert_text:
        case tr_rec_type::update_text: return tr_rec_head::previous_high.at;  // they are never chained
        default: return tr_rec_head::zeros.at;
    }
}

// Gives the full size for a record of nothing but zeros.
static std::size_t zeros_at_end(const_bytes record) {
    const auto last =
        std::find_if(record.rbegin(), record.rend(), [](std::uint8_t byte) { return byte != 0; });
    return static_cast<std::size_t>(last - record.rbegin());
}

static std::uint8_t note_of_zeros(const_bytes behind_note) {
    // Stays within 1 to 255, so that 0 can mean "no note": no zeros give 1, 254 give 255, and 300
    // give 1 + 45 = 46.
    return static_cast<std::uint8_t>(1 + zeros_at_end(behind_note) % 255);
}

// Must come after the last field is filled in. The note covers the bytes behind itself, so writing
// it doesn't change what it counts.
void tr_note_zeros(byte_span record) {
    if (const std::size_t note = place_of_note(record))
        record[note] = note_of_zeros(record.subspan(note + 1));
}

// Without a note, one that ends in zeros from a sector's start on can't be told from a torn one. It counts as
// torn, which is reported: that is better than to write false values into the data without a word.
bool tr_is_torn(const_bytes record, std::uint64_t offset) {
    constexpr std::uint64_t sector = 512;
    // A lost end is zeros up to the last byte, so any other value there shows that the record is
    // whole.
    if (record.back() != 0) return false;
    const std::size_t note = place_of_note(record);
    // Zeros left by a cut add to the record's own, and the count no longer fits the note. A note
    // of 0 may be lost itself or come from an older log, so the sectors decide below.
    if (note != 0 && record[note] != 0) return record[note] != note_of_zeros(record.subspan(note + 1));
    const auto type = static_cast<tr_rec_type>(get(record.data(), tr_rec_head::type));
    const std::uint8_t notice = get(record.data(), tr_rec_head::notice);
    const bool is_cover = notice == tr_says_nothing || notice == tr_end_was_lost;
    if (type == tr_rec_type::filler && is_cover) return false;
    // In a begin or commit, what counts ends with the process id, at byte 15; zeros behind it tell
    // nothing.
    const bool ends_in_writer = type == tr_rec_type::begin || type == tr_rec_type::commit;
    const std::uint64_t told_end = offset + (ends_in_writer ? tr_rec_head::previous_high.at : record.size());
    const std::uint64_t zeros_from = offset + record.size() - zeros_at_end(record);
    // Torn if a sector starts within the zeros and before the told end. At offset 500 with 100
    // bytes, 90 zeros start at 510, and 512 < 600 is torn; 8 zeros start at 592, and 1024 is not.
    return (zeros_from + sector - 1) / sector * sector < told_end;
}

// The caller must have room for 6 bytes per part. Parts of 4 and 2 bytes fill 12 bytes and return
// 6.
int tr_put_keyparts(std::uint8_t* to, const is_key_desc& key) {
    int sum = 0;
    for (int i = 0; i < key.parts; ++i, to += tr_part::size) {
        put(to, tr_part::start, key.part[i].start);
        put(to, tr_part::length, key.part[i].length);
        put(to, tr_part::type, key.part[i].type);
        sum += key.part[i].length;
    }
    return sum;
}

void tr_records::note_zeros() {
    // Steps by the length in each head, so the heads must be filled in and the records lie without
    // gaps.
    for (byte_span rest = bytes; !rest.empty();) {
        const std::size_t length = get(rest.data(), tr_rec_head::length);
        tr_note_zeros(rest.first(length));
        rest = rest.subspan(length);
    }
}

void tr_records::add_open(int handle, std::string_view path, char file_type) {
    const auto type = file_type == 'I'                       ? tr_rec_type::open
                      : file_type == 'S' || file_type == 'D' ? tr_rec_type::open_fixed
                                                             : tr_rec_type::open_text;
    put(add_with_path(type, tr_file_record::path, path), tr_file_record::handle, handle);
}

void tr_records::add_close(int handle, char file_type) {
    const auto type = file_type == 'I' ? tr_rec_type::close : tr_rec_type::close_text;
    put(add(type, tr_file_record::path), tr_file_record::handle, handle);
    // A close within a transaction joins its chain; outside one it stands alone.
    chained = tr_is_open();
}

void tr_records::add_index(tr_rec_type type, int handle, const is_key_desc& key) {
    // The room for all parts is reserved first, as they are written in place: two parts make 30 +
    // 12 = 42 bytes.
    std::uint8_t* to = add(type, tr_index_record::part + tr_part::size * key.parts);
    put(to, tr_index_record::handle, handle);
    put(to, tr_index_record::key_flags, key.flags);
    put(to, tr_index_record::parts, key.parts);
    put(to, tr_index_record::key_length, tr_put_keyparts(to + tr_index_record::part, key));
}

void tr_records::add_map(int handle, std::int32_t old_number, std::int32_t new_number) {
    std::uint8_t* to = add(tr_rec_type::map_number, tr_map_record::size);
    put(to, tr_map_record::handle, handle);
    put(to, tr_map_record::old_number, static_cast<std::uint32_t>(old_number));
    put(to, tr_map_record::new_number, static_cast<std::uint32_t>(new_number));
}

template <typename Add>
static int write_if(bool wanted, Add add) {
    // What needs no record counts as done.
    if (!wanted) return 0;
    tr_records records;
    add(records);
    // A failed write ends the whole transaction, not just this call.
    return wr_tr_head(records) == 0 ? 0 : tr_abort();
}

int tr_fopen(int handle, std::string_view path, char file_type) {
    if (write_if(tr_permanent(), [&](tr_records& to) { to.add_open(handle, path, file_type); }) != 0)
        return -1;
    // Noted once the record is written, so a failed open leaves no entry. The flag in the key
    // keeps an indexed file apart from another file with the same handle.
    if (tr_permanent()) _trans_def->files[{handle, file_type == 'I'}] = {std::string(path), file_type};
    return 0;
}

int tr_fclose(int handle, char file_type) {
    // This returns before the entry in `files` is erased, too.
    if (file_type == 'I' && cisam_tells_log(handle)) return 0;
    // Unlike an open, a close also goes to a temporary log while a transaction is open.
    const int result =
        write_if(tr_permanent() || tr_is_open(), [&](tr_records& to) { to.add_close(handle, file_type); });
    // The entry goes even if the write failed; the caller still gets that result.
    if (_trans_def) _trans_def->files.erase({handle, file_type == 'I'});
    return result;
}

int tr_cindex(int handle, const is_key_desc& key) {
    return write_if(tr_permanent(),
                    [&](tr_records& to) { to.add_index(tr_rec_type::add_index, handle, key); });
}

int tr_dindex(int handle, const is_key_desc& key) {
    return write_if(tr_permanent(),
                    [&](tr_records& to) { to.add_index(tr_rec_type::drop_index, handle, key); });
}

int tr_maprecno(int handle, std::int32_t old_number, std::int32_t new_number) {
    return write_if(tr_permanent(), [&](tr_records& to) { to.add_map(handle, old_number, new_number); });
}
