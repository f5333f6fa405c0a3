// Reading a transaction log that nobody vouches for: a record comes out only when it is as long as its type
// and its own fields say.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>
#include <vector>

#include "dbaccess/log/shared_log.h"
#include "dbaccess/log/trans_log.h"

struct log_place {
    std::uint64_t offset = 0;
    std::uint16_t length = 0;  // 0: nowhere
};

struct log_record {
    std::uint64_t offset = 0;
    const_bytes bytes;

    const std::uint8_t* head() const { return bytes.data(); }
    log_place place() const { return {offset, static_cast<std::uint16_t>(bytes.size())}; }
    tr_rec_type type() const { return static_cast<tr_rec_type>(get(head(), tr_rec_head::type)); }
    std::uint32_t pid() const { return tr_get_pid(head()); }
    std::uint16_t uid() const { return get(head(), tr_rec_head::uid); }
    std::uint32_t time() const { return get(head(), tr_rec_head::time); }
    log_place previous() const { return {tr_prev_offset(head()), get(head(), tr_rec_head::previous_length)}; }

    // Each of these only for the types that have it.
    int handle() const { return get(head(), tr_file_record::handle); }
    std::int32_t number() const { return static_cast<std::int32_t>(get(head(), tr_image_record::number)); }
    std::int64_t place_in_file() const {
        return std::int64_t{get(head(), tr_rec_head::place_high)} << 32 |
               get(head(), tr_image_record::number);
    }
    const_bytes before() const;  // the record before and after a change; empty where there was or is none
    const_bytes after() const;
    std::string_view path() const;
    mode_t mode() const;  // that a new file has at most
    is_key_desc key() const;
};

// Does something as the log's owner, waiting for a slow writer and, as all writers do, a minute for room.
int as_owner(shared_log& log, const std::function<int()>& work);

// Thrown where the log can't be followed any further.
struct log_damage {
    std::uint64_t offset;
    bool at_end = false;    // nothing stands behind the bad record
    int unknown_type = -1;  // when that is the trouble
};

// From the front to the back, in large blocks.
class log_reader {
  public:
    explicit log_reader(shared_log& from) : log(from) {}

    // False at `end`. The record is good until the next call.
    bool next(std::uint64_t end, log_record& record);
    std::uint64_t position() const { return offset; }
    void restart();

  private:
    bool fill(std::size_t wanted, std::uint64_t end);

    shared_log& log;
    std::vector<std::uint8_t> block;
    const_bytes unread;
    std::uint64_t offset = 0;  // of `unread`
};

// The record that another one points at.
log_record read_record(shared_log& log, log_place place, std::vector<std::uint8_t>& room);
