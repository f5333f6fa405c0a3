// Follows a transaction log as the utilities for roll-forward and mirroring do: what it tells must lead to
// the same files.
#include <map>
#include <random>
#include <set>

#include "tests/support/storm_setting.h"
#include "tests/support/test_program.h"

namespace {

// A file as it is built up from the log. Records may get other numbers here than they had.
struct copied_file {
    int handle = -1;
    // From the number in the log to the number in the copy; without an entry they are the same. If
    // logged 7 was written as 5 here, `here(7)` gives 5 and `here(8)` gives 8.
    std::map<std::int32_t, std::int32_t> numbers;

    std::int32_t here(std::int32_t logged) const {
        const auto found = numbers.find(logged);
        return found == numbers.end() ? logged : found->second;
    }
    std::int32_t take(std::int32_t logged) {
        const std::int32_t number = here(logged);
        numbers.erase(logged);
        return number;
    }
};

// `follow` goes through the log once from front to back and applies each change as it comes,
// before it is known how its transaction ends. `undo` goes back along the chain when a rollback
// turns up. Both leave the work to `change`, which finds the file by way of `open_files` and
// `files`.
class log_replay : public record_layer {
  protected:
    std::string log;
    std::map<std::string, copied_file> files;
    std::map<std::pair<std::uint32_t, int>, std::string> open_files;  // by writer and his handle

    const std::uint8_t* at(std::uint64_t offset) const {
        return reinterpret_cast<const std::uint8_t*>(log.data()) + offset;
    }
    static std::pair<std::uint32_t, int> opened(const std::uint8_t* record) {
        return {tr_get_pid(record), get(record, tr_file_record::handle)};
    }
    static const char* text(const std::uint8_t* at) { return reinterpret_cast<const char*>(at); }
    static int image_length(const std::uint8_t* record) {
        return get(record, tr_update_record::image_length);
    }

    static is_key_desc read_key(unsigned flags, int parts, const std::uint8_t* at) {
        is_key_desc key{static_cast<std::int16_t>(flags), static_cast<std::int16_t>(parts), {}};
        for (int i = 0; i < parts; ++i, at += tr_part::size)
            key.part[i] = {static_cast<std::int16_t>(get(at, tr_part::start)),
                           static_cast<std::int16_t>(get(at, tr_part::length)),
                           static_cast<std::int16_t>(get(at, tr_part::type))};
        return key;
    }
    void build(const std::uint8_t* record) {
        const int parts = get(record, tr_build_record::parts);
        const is_key_desc key =
            read_key(get(record, tr_build_record::key_flags), parts, record + tr_build_record::part);
        const std::string path = text(record) + tr_build_record::part + parts * tr_part::size;
        const int length = get(record, tr_build_record::record_length);
        files[path] = {isbuild("copy/" + path, length, &key, ISINOUT + ISEXCLLOCK), {}};
    }
    // Newest to oldest, as the chain leads: of a record changed from A to B to C, C has to go back
    // to B first. A previous length of 0 ends the chain. Records too short for an image, such as
    // that of the beginning, have nothing to take back.
    void undo(std::uint64_t offset, int length) {
        while (length != 0) {
            const std::uint8_t* record = at(offset);
            const auto type = static_cast<tr_rec_type>(get(record, tr_rec_head::type));
            if (length >= tr_image_record::image) change(type, record, true);
            offset = tr_prev_offset(record);
            length = get(record, tr_rec_head::previous_length);
        }
    }
    // A change of a record, or its reverse.
    void change(tr_rec_type type, const std::uint8_t* record, bool reverse) {
        // A change names only writer and handle, so the record of the opening must have come
        // before it in the log.
        copied_file& file = files[open_files[opened(record)]];
        const auto number = static_cast<std::int32_t>(get(record, tr_image_record::number));
        const std::uint8_t* image = record + tr_image_record::image;
        const std::uint8_t* update = record + tr_update_record::image;
        int result = 0;
        // To reverse a delete is to write the deleted image again. The copy picks the place
        // itself; `iswrcurr` leaves it in `isrecnum`, and from then on the logged number leads
        // there.
        if (type == (reverse ? tr_rec_type::remove : tr_rec_type::insert)) {
            result = iswrcurr(file.handle, image);
            file.numbers[number] = isrecnum;
        } else if (type == (reverse ? tr_rec_type::insert : tr_rec_type::remove)) {
            result = isdelrec(file.handle, file.take(number));
        } else if (type == tr_rec_type::update || type == tr_rec_type::update_alone) {
            // An update holds the old image and behind it the new one. Forwards the old one is
            // skipped, with an image of 40 bytes by 40; backwards it is the one to write.
            if (type == tr_rec_type::update && !reverse) update += image_length(record);
            result = isrewrec(file.handle, file.here(number), update);
        } else if (type == tr_rec_type::map_number) {
            // The record stays where it is in the copy and only the entry moves: if 4 is
            // renumbered to 9, `here(9)` gives what `here(4)` gave.
            const std::int32_t moved = file.take(number);
            file.numbers[static_cast<std::int32_t>(get(record, tr_map_record::new_number))] = moved;
        }
        EXPECT_EQ(result, 0) << std::string(text(record) + 2, 2) << ' ' << number << ' ' << err_desc(-1);
    }
    void follow(const char* path) {
        std::ifstream file(path, std::ios::binary);
        log.assign(std::istreambuf_iterator<char>(file), {});
        for (std::uint64_t offset = 0; offset < log.size();) {
            const std::uint8_t* record = at(offset);
            const auto type = static_cast<tr_rec_type>(get(record, tr_rec_head::type));
            const int length = get(record, tr_rec_head::length);
            // A rollback starts from the record before it in the chain, as it holds no image
            // itself. The record of an added index can be long enough to pass for one with an
            // image, so it is left out by its type.
            if (type == tr_rec_type::build)
                build(record);
            else if (type == tr_rec_type::open)
                open_files[opened(record)] = text(record) + tr_file_record::path;
            else if (type == tr_rec_type::roll_back)
                undo(tr_prev_offset(record), get(record, tr_rec_head::previous_length));
            else if (type != tr_rec_type::add_index && length >= tr_image_record::image)
                change(type, record, false);
            offset += length;
        }
    }
    // Compared without regard to order or record number, as the copy may have given out other
    // numbers; equal records still count separately.
    static std::multiset<std::string> contents(int handle, int length) {
        std::multiset<std::string> records;
        std::string record(length, ' ');
        for (int place = ISFIRST; isread(handle, record.data(), place) == 0; place = ISNEXT)
            records.insert(record);
        return records;
    }
};

}  // namespace

// Changes two files at random, in transactions and without. Others do the same: what they keep locked ends
// the transaction.
static void change_at_random(test_program& program, unsigned seed, int rounds) {
    std::mt19937 random(seed);
    program.lock_wait = 1;
    int changes = 0;
    for (int round = 0; round < rounds; ++round) {
        const bool in_trans = random() % 4 != 0;
        if (in_trans) {
            ASSERT_EQ(begin_trans(), 0);
        }
        bool good = true;
        for (int i = 0; i < 6 && good; ++i) {
            object_info& object = program.objects[random() % 2];
            // Only 60 ids for four processes, so that they get in each other's way.
            const std::string id = std::to_string(1000 + random() % 60);
            const bool found = read_customer(object, id, get_lock) == 0;
            good = found || iserrno == ISERR_NOT_FOUND;
            if (!good) continue;
            // One time in three the key is drawn anew and may hit an id that exists: one reason
            // why a duplicate is among the expected errors.
            const std::string new_id = random() % 3 ? id : std::to_string(1000 + random() % 60);
            set_customer(object, found ? new_id : id, "round", round);
            good = (!found ? insert(object, 0) : random() % 2 ? update(object, 0) : delete_rec(object)) == 0;
            changes += good;
        }
        if (!good) {
            const std::set<int> expected{ISERR_LOCKED, ISERR_KEY_LOCKED, ISERR_DUPLICATE};
            ASSERT_TRUE(expected.contains(iserrno)) << err_desc(-1);
        }
        if (in_trans) {
            // After a failure the transaction is rolled back; a good one is committed half the
            // time, so the log also gets rollbacks of transactions that met no error.
            ASSERT_EQ(good && random() % 2 ? commit_trans() : rollback_trans(), 0) << err_desc(-1);
        }
        unlockall();
    }
    EXPECT_GT(changes, rounds / 2);
}

TEST_F(log_replay, leads_to_the_same_files) {
    std::filesystem::create_directory("copy");
    // The log must be in use before the files are created: their build records are what `follow`
    // makes the copies from.
    use_log("log");
    test_program program({"a", "b"});
    for (auto& object : program.objects) {
        create(object);
        close_file(object, false);
    }
    const int rounds = setting("REPLAY_ROUNDS", 2000);
    {
        const auto work = [&](unsigned seed) {
            // `seed` is copied, as it is a parameter of a call that is over when the work begins.
            return [&, seed](other_process&) { change_at_random(program, seed, rounds); };
        };
        other_process one(work(1)), two(work(2)), three(work(3));
        for (other_process* other : {&one, &two, &three}) other->give_turn();
        change_at_random(program, 5, rounds);
    }
    follow("log");
    for (auto& object : program.objects) {
        const int length = object.layout.record_size;
        ASSERT_EQ(readkey(object, get_first), 0);
        const auto records = contents(object.o_fd, length);
        // Two empty files would be equal as well.
        EXPECT_GT(records.size(), 10u);
        EXPECT_EQ(contents(files[object.layout.file].handle, length), records);
    }
}
