// What a transaction log says that the files hold, worked out in memory, beside what they do hold.
#pragma once

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "dbaccess/log/shared_log.h"
#include "dbaccess/log/trans_log.h"
#include "tests/support/file_text.h"

// What a reader does first.
inline int settle_log(const std::string& path) {
    shared_log log;
    std::uint64_t end = 0;
    // Settling waits for a successful open, and the first error of the two is the result.
    const int error = log.open(path);
    return error != 0 ? error : log.settle(end);
}

// The types of a log's records, found by their lengths alone; "??" where that goes wrong.
inline std::string record_types(const std::string& path) {
    const std::string log = file_text(path);
    std::string types;
    for (std::size_t at = 0, length; at < log.size(); at += length) {
        const auto* head = reinterpret_cast<const std::uint8_t*>(&log[at]);
        // A rest too short for a whole head counts as length 0, which the next check refuses. That
        // check also keeps the loop from standing still on a length of 0 and from reading beyond
        // the end.
        length = log.size() - at < tr_rec_head::size ? 0 : get(head, tr_rec_head::length);
        if (length < tr_rec_head::size || length > log.size() - at) return types + "??";
        types += log.substr(at + 2, 2) + ' ';
    }
    return types;
}

// The files of the current directory with the given names; those of indexed files begin with an 'i'.
struct stored_files {
    std::map<std::string, std::map<std::int32_t, std::string>> records;
    // The number of keys, or the negated error number of a file that is there but can't be opened.
    std::map<std::string, int> keys;
    std::map<std::string, std::string> bytes;

    // A plain file that doesn't exist gets no entry, so it differs from an empty one.
    explicit stored_files(std::initializer_list<std::string> names) {
        for (const std::string& name : names)
            if (name.starts_with('i'))
                read_indexed(name);
            else if (std::filesystem::exists(name))
                bytes[name] = file_text(name);
    }
    void read_indexed(const std::string& name) {
        const int handle = isopen(name, ISINPUT + ISMANULOCK);
        if (handle < 0 && iserrno != ENOENT) keys[name] = -iserrno;
        if (handle < 0) return;
        is_file_info info{};
        isindexinfo(handle, &info);
        keys[name] = info.keys;
        // This makes the entry before the first read, so that a file without records has one too,
        // as it has after a `build` in the log.
        auto& file = records[name];
        for (std::string record(info.record_length, ' '); isread(handle, record.data(), ISNEXT) == 0;)
            file[isrecnum] = record;
        isclose(handle);
    }
    bool operator==(const stored_files&) const = default;
};

// The constructor plays the whole log forward, starting from the files as they were before it, and
// notes each change that doesn't fit. `differences` then compares the outcome with the files
// found. It also adapts the model to them where several states are allowed, so it comes last.
class log_model {
  public:
    // `undoing` has the writers that may have stopped halfway through a rollback: until recovery has come,
    // each record of their open transaction may be in any state that it had there.
    log_model(stored_files start, const std::string& log_path, std::set<std::uint32_t> undoing = {})
        : files(std::move(start)), log(file_text(log_path)) {
        // All that follows steps from record to record by their lengths, so these must be sound
        // first.
        if (record_types(log_path).ends_with("??")) {
            faults = "the log is torn\n";
            return;
        }
        // Where the last transaction of each writer in `undoing` began, if neither a commit nor a
        // rollback ended it. With a begin at 0, a commit at 200 and a begin at 300, only 300 is
        // left, and that writer's records before it stay certain.
        std::map<std::uint32_t, std::size_t> open_since;
        for (std::size_t at = 0; at < log.size(); at += length_at(at))
            if (type_at(at) == tr_rec_type::begin && undoing.contains(tr_get_pid(head(at))))
                open_since[tr_get_pid(head(at))] = at;
            else if (type_at(at) == tr_rec_type::commit || type_at(at) == tr_rec_type::roll_back)
                open_since.erase(tr_get_pid(head(at)));
        for (std::size_t at = 0; at < log.size(); at += length_at(at)) {
            const auto since = open_since.find(tr_get_pid(head(at)));
            follow(at, since != open_since.end() && since->second <= at);
        }
    }

    // Empty when the log tells the truth.
    std::string differences(stored_files found) {
        // If the found state is one of those allowed, the model takes it over; otherwise the
        // comparison below reports it. An absent record reads as an empty one here, and the entry
        // that the lookup made is removed again.
        for (const auto& [record, states] : unsure) {
            const auto& [name, number] = record;
            if (states.contains(found.records[name][number])) set(record, found.records[name][number]);
            if (found.records[name][number].empty()) found.records[name].erase(number);
        }
        // A deleted record whose number is still taken comes back under another.
        for (const auto& [record, state] : may_return) {
            // Say "A" was deleted as record 5, "B" then took 5, and "A" came back as 9. The model
            // knows no 9, so that one is taken out of the found records before the comparison.
            const auto& [name, number] = record;
            auto& records = found.records[name];
            const auto moved = std::ranges::find_if(records, [&](const auto& one) {
                return one.second == state && !files.records[name].contains(one.first);
            });
            if (moved != records.end() && records.contains(number) && records[number] != state)
                records.erase(moved);
        }
        if (files.keys != found.keys) faults += "other indexed files, or other keys\n";
        if (files.records != found.records) faults += "other records\n";
        if (files.bytes != found.bytes) faults += "other plain files\n";
        return faults;
    }

  private:
    using record_name = std::pair<std::string, std::int32_t>;
    struct opened {
        std::string name;
        bool lines;
    };

    const std::uint8_t* head(std::size_t at) const { return reinterpret_cast<const std::uint8_t*>(&log[at]); }
    std::size_t length_at(std::size_t at) const { return get(head(at), tr_rec_head::length); }
    tr_rec_type type_at(std::size_t at) const {
        return static_cast<tr_rec_type>(get(head(at), tr_rec_head::type));
    }
    std::string rest(std::size_t at, std::size_t from) const {
        return log.substr(at + from, length_at(at) - from);
    }
    // The path in the log ends with a zero byte. Its directory is dropped, as the files here go by
    // their bare names.
    std::string name(std::size_t at, std::size_t from) const {
        return std::filesystem::path(&log[at + from]).filename();
    }
    // Handles count per process, and apart for plain and indexed files, so the same number can
    // stand for two files. The entry comes from the latest record that opened this handle.
    opened& file_of(std::size_t at) {
        return handles[{tr_get_pid(head(at)), get(head(at), tr_file_record::handle), is_plain(at)}];
    }
    bool is_plain(std::size_t at) const { return log[at + 2] == 'T' || log[at + 2] == 'S'; }

    // No record is an empty one.
    void set(const record_name& record, const std::string& state) {
        if (state.empty())
            files.records[record.first].erase(record.second);
        else
            files.records[record.first][record.second] = state;
    }

    // Works out the states before and after the change, compares the first with the model and puts
    // the second there. An empty state means that there is no such record; `reverse` exchanges the
    // two for a rollback.
    void change_record(std::size_t at, bool reverse, bool may_be_undone) {
        const record_name record{file_of(at).name, get(head(at), tr_image_record::number)};
        const auto found = files.records[record.first].find(record.second);
        const std::string now = found == files.records[record.first].end() ? "" : found->second;
        std::string before, after;
        if (type_at(at) == tr_rec_type::insert) {
            after = rest(at, tr_image_record::image);
        } else if (type_at(at) == tr_rec_type::remove) {
            // Without an image in the log, the model's own state has to serve, and the check below
            // can't fail.
            before = length_at(at) > tr_image_record::image ? rest(at, tr_image_record::image) : now;
        } else {
            const std::string images = rest(at, tr_update_record::image);
            // The new image is always the last one. With a length of 100, 200 bytes are the old
            // image and then the new one, while 100 bytes are the new one alone.
            after = images.substr(images.size() - get(head(at), tr_update_record::image_length));
            before = images.size() > after.size() ? images.substr(0, after.size()) : now;
        }
        if (reverse) std::swap(before, after);
        // A record that may have been undone can be in any of its noted states, so one of those
        // will do as well.
        if (before != now && !unsure[record].contains(before))
            faults += "the record at " + std::to_string(at) + " does not fit those before\n";
        if (may_be_undone && after.empty()) may_return.emplace_back(record, before);
        // Each state that an open transaction gave the record stays possible. A change that is
        // certain ends the doubt about it.
        if (may_be_undone)
            unsure[record].insert({before, after});
        else
            unsure.erase(record);
        set(record, after);
    }

    // Files opened as text grow by whole lines; others are overwritten at a position and grow if
    // the data reach beyond the end. "XYZ" at 4 turns "abcdef" into "abcdXYZ".
    void change_bytes(std::size_t at) {
        std::string& bytes = files.bytes[file_of(at).name];
        const std::string data = rest(at, tr_image_record::image);
        if (file_of(at).lines)
            bytes += data + '\n';
        else
            bytes.replace(get(head(at), tr_image_record::number), data.size(), data);
    }

    // Goes from the rollback back through the records linked by `previous_length`, until one has 0
    // there. The newest change must be reversed first, or the states wouldn't fit each other.
    // Records too short for an image are passed over.
    void undo(std::size_t at) {
        while (get(head(at), tr_rec_head::previous_length) != 0)
            if (at = tr_prev_offset(head(at)); length_at(at) >= tr_image_record::image)
                change_record(at, true, false);
    }

    void follow(std::size_t at, bool may_be_undone) {
        using enum tr_rec_type;
        switch (type_at(at)) {
            case open:
            case open_fixed:
            case open_text: file_of(at) = {name(at, tr_file_record::path), type_at(at) == open_text}; break;
            // The path stands behind the key parts, so where it begins depends on their number. A
            // new file starts without records and with one key.
            case build: {
                const auto made =
                    name(at, tr_build_record::part + tr_part::size * get(head(at), tr_build_record::parts));
                files.records[made].clear();
                files.keys[made] = 1;
                break;
            }
            case add_index: ++files.keys[file_of(at).name]; break;
            case erase:
                files.records.erase(name(at, tr_path_record::path));
                files.keys.erase(name(at, tr_path_record::path));
                break;
            case build_text: files.bytes[name(at, tr_path_record::path)].clear(); break;
            case erase_text: files.bytes.erase(name(at, tr_path_record::path)); break;
            case insert:
            case remove:
            case update:
            case update_alone: change_record(at, false, may_be_undone); break;
            case insert_text:
            case update_text: change_bytes(at); break;
            case roll_back: undo(at); break;
            default: break;
        }
    }

    stored_files files;
    std::string log, faults;
    std::map<std::tuple<std::uint32_t, int, bool>, opened> handles;
    // The states that a record went through in a transaction that may be half undone; the empty
    // string stands for its absence.
    std::map<record_name, std::set<std::string>> unsure;
    // Records deleted in such a transaction, with what they held before.
    std::vector<std::pair<record_name, std::string>> may_return;
};
