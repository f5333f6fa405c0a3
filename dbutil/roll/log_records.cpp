/*
 * Takes a transaction log apart into records and lets out none whose length doesn't cover what its
 * type and its own fields ask for. `next` walks forward over a buffered block and `read_record`
 * fetches one record by its place; both pass it through `is_sound`, so that `before`, `after` and
 * `key` can take their bytes without checking bounds again. A record is a view into the reader's
 * block or the caller's `room`, not a copy. Reads are repeated by `patiently` as long as
 * `tr_patience` allows.
 */
#include "dbutil/roll/log_records.h"

#include <algorithm>
#include "dbaccess/log/log_writer.h"
#include "dbutil/roll/data_files.h"
#include "display/process/notifications.h"
#include "lib/text.h"

constexpr std::size_t longest_data = 4096;  // of an image or a name

static std::size_t key_parts(const log_record& record) {
    return get(record.head(),
               record.type() == tr_rec_type::build ? tr_build_record::parts : tr_index_record::parts);
}

static std::size_t image_length(const log_record& record) {
    return get(record.head(), tr_update_record::image_length);
}

static bool is_sound(const log_record& record) {
    using enum tr_layout;
    // 0 stands for a type that has no known fields. The subtraction below comes only after the
    // fields are known to fit, or it would wrap around to a huge `rest`.
    const std::size_t fields = tr_fields_end(record.type());
    if (fields == 0 || record.bytes.size() < fields) return false;
    const std::size_t rest = record.bytes.size() - fields;
    switch (tr_rules_of(record.type()).layout) {
        // Both images share one length: images of 100 bytes need a `rest` of at least 200.
        case two_images: return image_length(record) <= longest_data && 2 * image_length(record) <= rest;
        case one_image: return image_length(record) <= std::min(longest_data, rest);
        // `key` copies the parts into the array of an `is_key_desc`, so their number must not pass
        // `is_max_parts`.
        case build:
        case index: return key_parts(record) <= is_max_parts && key_parts(record) * tr_part::size <= rest;
        case none:
        case head:
        case file:
        case path:
        case image:
        case map: return rest <= longest_data;
    }
    return false;
}

// --- fields

const_bytes log_record::before() const {
    if (type() == tr_rec_type::update) return bytes.subspan(tr_update_record::image, image_length(*this));
    return type() == tr_rec_type::remove ? bytes.subspan(tr_image_record::image) : const_bytes{};
}

const_bytes log_record::after() const {
    // In an update the new image stands right behind the old one: with images of 10 bytes it
    // begins 10 bytes after `image`. An `update_alone` has no old one, so `before` is empty and
    // the new one begins at `image` itself.
    if (type() == tr_rec_type::update || type() == tr_rec_type::update_alone)
        return bytes.subspan(tr_update_record::image + before().size(), image_length(*this));
    return type() == tr_rec_type::remove ? const_bytes{} : bytes.subspan(tr_image_record::image);
}

std::string_view log_record::path() const {
    return get_text(bytes.subspan(tr_fields_end(type()) +
                                  (type() == tr_rec_type::build ? key_parts(*this) * tr_part::size : 0)));
}

mode_t log_record::mode() const {
    const std::string_view name = path();
    // The mode, where there is one, stands behind the zero byte that closes the name: a name of 8
    // bytes at offset 30 puts it at 39. A record that ends sooner gives 0666.
    const std::size_t name_at = reinterpret_cast<const std::uint8_t*>(name.data()) - head();
    const std::size_t behind = name_at + name.size() + 1;
    const bool has_mode = behind + tr_new_file_mode::size <= bytes.size();
    return has_mode ? get(head() + behind, tr_new_file_mode::mode) & 0666 : 0666;
}

is_key_desc log_record::key() const {
    const auto word = [](const std::uint8_t* from, be16_at field) {
        return static_cast<std::int16_t>(get(from, field));
    };
    is_key_desc found{};
    found.flags =
        word(head(), type() == tr_rec_type::build ? tr_build_record::key_flags : tr_index_record::key_flags);
    found.parts = static_cast<std::int16_t>(key_parts(*this));
    const std::uint8_t* part = head() + tr_fields_end(type());
    for (int i = 0; i < found.parts; ++i, part += tr_part::size)
        found.part[i] = {word(part, tr_part::start), word(part, tr_part::length), word(part, tr_part::type)};
    return found;
}

// --- reading

template <typename Call>
static int patiently(Call call) {
    for (tr_patience patience;; serve_signals()) {
        const int error = with_descriptors(call);
        if (error == 0 || !patience.try_again(error)) return error;
    }
}

// `work` may run more than once, since an error that `tr_patience` wants tried again repeats the
// whole call. The log is given back before that, and before signals are served.
int as_owner(shared_log& log, const std::function<int()>& work) {
    return patiently([&] {
        int error = log.own();
        if (error == 0) {
            error = work();
            log.disown();
        }
        return error;
    });
}

static bool read_bytes(shared_log& log, std::uint64_t offset, byte_span to) {
    return patiently([&] { return log.read(offset, to); }) == 0;
}

bool log_reader::fill(std::size_t wanted, std::uint64_t limit) {
    constexpr std::uint64_t block_size = 0x20000;  // holds any length that a head can tell
    if (unread.size() >= wanted) return true;
    // What was left of the old block is read again from `offset` on, so a record that straddled
    // its end comes out in one piece. Views into the old block are void from here.
    block.resize(std::min(limit - offset, block_size));
    unread = read_bytes(log, offset, block) ? const_bytes(block) : const_bytes{};
    return unread.size() >= wanted;
}

bool log_reader::next(std::uint64_t limit, log_record& record) {
    if (offset >= limit) return false;
    if (!fill(tr_rec_head::size, limit)) throw log_damage{offset, limit - offset < tr_rec_head::size};
    const std::size_t length = get(unread.data(), tr_rec_head::length);
    const std::uint16_t type = get(unread.data(), tr_rec_head::type);
    // The type is judged before the length, so that `unknown_type` can be told even when the
    // length is nonsense.
    if (tr_fields_end(static_cast<tr_rec_type>(type)) == 0)
        throw log_damage{offset, offset + tr_rec_head::size == limit, type};
    // The order counts: `first(length)` needs a span that `fill` has made long enough.
    if (length < tr_rec_head::size || !fill(length, limit) || !is_sound({offset, unread.first(length)}))
        throw log_damage{offset, offset + length == limit};
    record = {offset, unread.first(length)};
    unread = unread.subspan(length);
    offset += length;
    return true;
}

void log_reader::restart() {
    unread = {};
    offset = 0;
}

log_record read_record(shared_log& log, log_place place, std::vector<std::uint8_t>& room) {
    room.resize(place.length);
    const log_record record{place.offset, room};
    // A place of length 0 ends here as damage, before anything is read. Otherwise the record must
    // have the very length that the pointer to it told.
    if (place.length < tr_rec_head::size || !read_bytes(log, place.offset, room) ||
        get(record.head(), tr_rec_head::length) != place.length || !is_sound(record))
        throw log_damage{place.offset};
    return record;
}
