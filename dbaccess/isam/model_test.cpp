// Random calls on an indexed file and on a plain map of records must agree in every result.
#include <map>
#include <optional>

#include "tests/support/isam_testing.h"

// Keeps two handles open on one indexed file and predicts, before or beside each call, the error,
// record and new position that the handle should report. The model is a map from record number to
// bytes plus one place per handle. It finds records by scanning the whole map, so it shares no
// search code with the file. Both handles change the same records, so a place must hold up when
// the other handle deletes or rewrites what it stands on. Every successful change goes into the
// map and into the place of the handle that made it, as later predictions start from both.
constexpr int length =
    420;  // two letters, int16, int32, double, float, and a text that makes long keys: small nodes
using record = std::array<std::uint8_t, length>;

// Entry 0 is the key the file is built with and stays in the model throughout; the others come and
// go. Two are unique and two allow duplicates, and ascending and descending parts are mixed, so
// that each number type and both directions of text are compared.
const is_key_desc all_keys[] = {
    {0, 3, {{4, 4, LONGTYPE}, {0, 2, CHARTYPE}, {20, 400, CHARTYPE}}},
    {ISDUPS, 2, {{2, 2, INTTYPE | ISDESC}, {21, 399, CHARTYPE | ISDESC}}},
    {ISDUPS | DCOMPRESS, 2, {{8, 8, DOUBLETYPE}, {0, 1, CHARTYPE | ISDESC}}},
    {0, 3, {{16, 4, FLOATTYPE | ISDESC}, {2, 2, INTTYPE}, {4, 4, LONGTYPE}}},
};

// Numbers stand in the record with the highest byte first, so the bytes are turned round before
// they are copied into a number of a little-endian machine. As real numbers are compared, -0.0 and
// 0.0 come out equal and count as the same key value.
template <class number>
static int compare_numbers(const std::uint8_t* a, const std::uint8_t* b) {
    std::uint8_t x[sizeof(number)], y[sizeof(number)];
    std::reverse_copy(a, a + sizeof x, x);
    std::reverse_copy(b, b + sizeof y, y);
    number first, second;
    std::memcpy(&first, x, sizeof x);
    std::memcpy(&second, y, sizeof y);
    return first < second ? -1 : second < first;
}

// The first part that differs decides, and a descending part only turns its own sign round. Equal
// in all parts gives 0, which the callers take as a duplicate or settle by record number.
static int compare(const is_key_desc& key, const record& a, const record& b) {
    for (int number = 0; number < key.parts; number++) {
        const is_key_part& part = key.part[number];
        const std::uint8_t *x = &a[static_cast<std::size_t>(part.start)],
                           *y = &b[static_cast<std::size_t>(part.start)];
        int order = 0;
        switch (part.type & ~ISDESC) {
            case CHARTYPE: order = std::memcmp(x, y, static_cast<std::size_t>(part.length)); break;
            case INTTYPE: order = compare_numbers<std::int16_t>(x, y); break;
            case LONGTYPE: order = compare_numbers<std::int32_t>(x, y); break;
            case DOUBLETYPE: order = compare_numbers<double>(x, y); break;
            default: order = compare_numbers<float>(x, y); break;
        }
        if (order != 0) return part.type & ISDESC ? -order : order;
    }
    return 0;
}

namespace {

struct model_handle {
    const is_key_desc* key = &all_keys[0];  // nullptr: record-number order
    enum place place = place::start;
    int number = 0;
    record at = {};
    std::optional<int> sought = {};  // by value: the number with which it is compared; -1: from the start
    // The place before the last read that moved the handle, for go_back. It is one step deep: read
    // clears it in the old place before saving that one.
    std::shared_ptr<model_handle> before_read = {};

    bool is_at_record() const { return place == place::on || place == place::gone; }
    // The number from which reading goes on. Where a key is unique, others with its value stand on one side
    // of all numbers.
    int beside(bool behind) const {
        // Say the handle is on record 7 of a unique key, 7 is deleted, and its value comes back as
        // record 9. Going on from number 8 would deliver 9 with the value already read; from 1 <<
        // 30, every record of that value lies before the place. Going backwards, 0 skips them in
        // the same way.
        if (key != nullptr && !(key->flags & ISDUPS) && is_at_record()) return behind ? 1 << 30 : 0;
        // On a record, reading forward begins at the next number, so the record itself isn't read
        // twice. Before a record or in a gap the number stays as it is, and the record with that
        // number is the next one read.
        return sought.value_or(number + (behind && is_at_record()));
    }
    // Steps off a record into the gap beside it. The new values must be worked out while `place`
    // still says that the handle is at a record, so `place` is set last. In number order, on 7 and
    // leaving forwards gives a gap at 8: ISPREV then finds 7 again, and a new record 8 is found by
    // ISNEXT.
    void leave(bool behind) {
        const int next = beside(behind);
        if (key != nullptr && is_at_record()) sought = next;
        number += behind && is_at_record();
        place = place::gap;
    }
};

struct model {
    std::map<int, record> records;
    std::vector<const is_key_desc*> keys = {&all_keys[0]};

    // Equal keys are ordered by record number. The bounds 0 and 1 << 30 used as numbers lie
    // outside the real ones, and their differences still fit an int.
    int order(const is_key_desc* key, const record& a, int a_number, const record& b, int b_number) const {
        int first = key != nullptr ? compare(*key, a, b) : 0;
        return first != 0 ? first : a_number - b_number;
    }
    // The nearest record in the order of `key` at or behind (direction 1), or before (-1), the given one.
    int nearest(const is_key_desc* key, const record& at, int number, int direction) const {
        int best = 0;
        for (const auto& [other, bytes] : records) {
            int where = order(key, bytes, other, at, number);
            if (direction > 0 ? where < 0 : where >= 0) continue;
            // A candidate on the right side wins if it lies nearer to the given place than the
            // best so far. 0 means none yet, so the map is asked for `best` only once there is
            // one.
            if (best == 0 || order(key, bytes, other, records.at(best), best) * direction < 0) best = other;
        }
        return best;
    }
    int first(const is_key_desc* key, int direction) const {
        int best = 0;
        for (const auto& [other, bytes] : records)
            if (best == 0 || order(key, bytes, other, records.at(best), best) * direction < 0) best = other;
        return best;
    }
    // `own` is left out, as a record may be rewritten with its own key. An insert passes 0, which
    // is no record's number, and is compared with all of them.
    bool duplicate(const record& bytes, int own) const {
        for (const is_key_desc* key : keys)
            for (const auto& [number, other] : records)
                if (!(key->flags & ISDUPS) && number != own && compare(*key, bytes, other) == 0) return true;
        return false;
    }
    // The record a call finds, or the error.
    int find(const model_handle& handle, const is_key_desc* key, int how, const record& value, int wanted,
             int& error) const {
        int found = 0;
        error = ISERR_END;
        switch (how) {
            case ISFIRST: found = first(key, 1); break;
            case ISLAST: found = first(key, -1); break;
            case ISCURR:
                // A place before or on a record has a current one, which the other handle may have
                // deleted: that is ISERR_NOT_FOUND. At the start, in a gap or after its own delete
                // the handle has none, and gets ISERR_NO_CURRENT.
                error = handle.place == place::on || handle.place == place::before ? ISERR_NOT_FOUND
                                                                                   : ISERR_NO_CURRENT;
                if (error == ISERR_NOT_FOUND && records.contains(handle.number)) found = handle.number;
                break;
            case ISNEXT:
                if (handle.place == place::start || handle.sought == -1)
                    found = first(key, 1);
                else
                    found = nearest(key, handle.at, handle.beside(true), 1);
                break;
            case ISPREV:
                // Nothing comes before the start, so `found` stays 0 and the error ISERR_END.
                if (handle.place != place::start && handle.sought != -1)
                    found = nearest(key, handle.at, handle.beside(false), -1);
                break;
            default:
                error = ISERR_NOT_FOUND;
                if (key == nullptr) {
                    found = nearest(key, value, how == ISGREAT ? wanted + 1 : wanted, 1);
                    if (how == ISEQUAL && found != wanted) found = 0;
                } else {
                    // With 1 << 30 as its number the wanted value sorts behind all records that
                    // share it, so ISGREAT skips them; with 0 it sorts before them, so ISEQUAL and
                    // ISGTEQ get the lowest number among them.
                    found = nearest(key, value, how == ISGREAT ? 1 << 30 : 0, 1);
                    if (how == ISEQUAL && found != 0 && compare(*key, value, records.at(found)) != 0)
                        found = 0;
                }
        }
        if (found != 0) error = 0;
        return found;
    }
};

struct model_test {
    std::mt19937 random;
    scratch_directory directory;
    std::string path = directory.file("model");
    struct model model;
    model_handle places[2];
    int handles[2] = {};

    explicit model_test(std::uint32_t seed) : random(seed) {}

    // `count` must be above 0, or this divides by zero; callers check for an empty map first.
    int pick(int count) { return static_cast<int>(random() % static_cast<std::uint32_t>(count)); }

    // Few different values, so that keys collide often. all_keys[1] can take only 6 values, two
    // high bytes times three low ones, since its text is all zeros. all_keys[2] has 12: six
    // doubles, as -0.0 equals 0.0, times two letters. The letter 200 shows whether text is
    // compared as unsigned bytes.
    record make_record() {
        record bytes = {};
        bytes[0] = static_cast<std::uint8_t>(pick(2) * 200);
        bytes[2] = static_cast<std::uint8_t>(pick(2) * 255);
        bytes[3] = static_cast<std::uint8_t>(pick(3));
        stlong(pick(200) - 100, &bytes[4]);
        const double doubles[] = {-1e300, -2.5, -0.0, 0.0, 1e-300, 2.5, 2.75};
        const float floats[] = {-3.5F, -0.0F, 0.0F, 1e-30F, 7};
        std::uint64_t wide = std::bit_cast<std::uint64_t>(doubles[pick(7)]);
        std::uint32_t narrow = std::bit_cast<std::uint32_t>(floats[pick(5)]);
        put_be64(&bytes[8], wide);
        put_be32(&bytes[16], narrow);
        bytes[20] = static_cast<std::uint8_t>(pick(3));
        return bytes;
    }

    // Goes from 0 to two beyond the count of records, so that it also hits numbers that are not in
    // use.
    int some_number() { return pick(static_cast<int>(model.records.size()) + 3); }

    void open_both() {
        for (int at : {0, 1}) {
            handles[at] = isopen(path, ISINOUT + ISMANULOCK);
            ASSERT_GE(handles[at], 0) << iserrno;
            // While this count is above 0, index pages from 4 on are read and written through the
            // system instead of the map, and each change lowers it by one. So both ways are tried,
            // and the switch between them.
            find_handle(handles[at])->file->control.guest_changes = pick(2) * 1000;  // as one of many writers
            places[at] = {};
        }
    }

    // Calls the file, compares the error, and tells whether the call succeeded.
    bool agree(int returned, int error) {
        EXPECT_EQ(iserrno, error);
        EXPECT_EQ(returned, error == 0 ? 0 : -1);
        return error == 0;
    }

    const is_key_desc* some_order() {
        return pick(5) == 0 ? nullptr
                            : model.keys[static_cast<std::size_t>(pick(static_cast<int>(model.keys.size())))];
    }

    void start(int handle, model_handle& place) {
        const int ways[] = {ISFIRST, ISLAST, ISEQUAL, ISGREAT, ISGTEQ};
        int how = ways[pick(5)], error;
        const is_key_desc* key = some_order();
        record value =
            pick(2) || model.records.empty()
                ? make_record()
                : std::next(model.records.begin(), pick(static_cast<int>(model.records.size())))->second;
        int wanted = isrecnum = some_number();
        int found = model.find(place, key, how, value, wanted, error);
        // Positioning at the first or last record succeeds in an empty file too, where a read
        // would report ISERR_END.
        if (how == ISFIRST || how == ISLAST) error = 0;
        const is_key_desc numbers = {};
        agree(isstart(handle, key != nullptr ? key : &numbers, 0, value.data(), how), error);
        const bool by_value = how != ISFIRST && how != ISLAST;
        // The place if nothing is found: even a failed search by value moves the handle and sets
        // its order. In number order ISGREAT for 5 leaves a gap at 6.
        place = {key, by_value ? place::gap : place::start, wanted + (how == ISGREAT), value};
        if (found != 0) place = {key, place::before, found, model.records.at(found)};
        if (how == ISLAST && found != 0) {
            // ISLAST ends behind the last record, not on it, so ISPREV delivers that record and
            // ISNEXT meets the end.
            place = {key, place::on, found, place.at};
            place.leave(true);
        }
        if (key == nullptr || how == ISLAST) return;
        // The place remembers the value asked for, not the record found. A record that is inserted
        // between the two before the next ISNEXT is therefore the one read, while ISCURR still
        // means the record found.
        if (by_value) place.at = value;
        if (found != 0 || by_value) place.sought = how == ISFIRST ? -1 : how == ISGREAT ? 1 << 30 : 0;
    }

    void read(int handle, model_handle& place) {
        int how = pick(3) == 0 ? ISFIRST + pick(8) : pick(3) == 0 ? ISCURR : ISNEXT + pick(2), error;
        record value = make_record(), buffer = value;
        int wanted = isrecnum = some_number();
        int found = model.find(place, place.key, how, value, wanted, error);
        if (!agree(isread(handle, buffer.data(), how + (pick(4) == 0 ? ISLOCK : 0)), error)) {
            // A failed read must leave the caller's buffer untouched.
            EXPECT_EQ(buffer, value);
            if (error == ISERR_END && (how == ISNEXT || how == ISPREV)) {
                place.before_read.reset();
                if (place.place == place::start) return;
                place.leave(how == ISNEXT);
            }
            return;
        }
        EXPECT_EQ(isrecnum, found) << "how " << how << " place " << int(place.place) << " number "
                                   << place.number << " key " << (place.key ? place.key - all_keys : -1);
        EXPECT_EQ(buffer, model.records.at(found));
        // Reading the current record again moves nothing. If the other handle rewrote it, `at`
        // must keep the old key, from which reading goes on, and go_back still has its place.
        if (how == ISCURR && place.place == place::on) return;  // it may have another key by now
        place.before_read.reset();
        place = {place.key, place::on, found, buffer, {}, std::make_shared<model_handle>(place)};
    }

    void insert(int handle, model_handle& place) {
        record bytes = make_record();
        // A refused insert leaves the place where it was. After a successful one the handle is on
        // the new record, with nothing to go back to.
        if (!agree(iswrcurr(handle, bytes.data()), model.duplicate(bytes, 0) ? ISERR_DUPLICATE : 0)) return;
        EXPECT_FALSE(model.records.contains(isrecnum));
        EXPECT_LE(isrecnum, 1000) << "free numbers are not used again";
        model.records[isrecnum] = bytes;
        place = {place.key, place::on, isrecnum, bytes};
    }

    void rewrite(int handle, model_handle& place) {
        record bytes = make_record();
        bool current = pick(2);
        int number = current ? place.number : some_number();
        // The order of the checks counts when several errors apply: no current record, then no
        // such record, then a duplicate key.
        int error = current && place.place != place::on && place.place != place::before ? ISERR_NO_CURRENT
                    : !model.records.contains(number)                                   ? ISERR_NOT_FOUND
                    : model.duplicate(bytes, number)                                    ? ISERR_DUPLICATE
                                                                                        : 0;
        if (!agree(current ? isrewcurr(handle, bytes.data()) : isrewrec(handle, number, bytes.data()), error))
            return;
        model.records[number] = bytes;
        // Rewriting the current record takes the place along to the new key and forgets a sought
        // value. A rewrite by number leaves the place at the old key, even if it is the same
        // record.
        if (current) place = {place.key, place.place, number, bytes};
    }

    void remove(int handle, model_handle& place) {
        bool current = pick(2);
        int number = current ? place.number : some_number();
        int error = current && place.place != place::on && place.place != place::before ? ISERR_NO_CURRENT
                    : !model.records.contains(number)                                   ? ISERR_NOT_FOUND
                                                                                        : 0;
        if (!agree(current ? isdelcurr(handle) : isdelrec(handle, number), error)) return;
        model.records.erase(number);
        // From `gone`, reading still goes on beside the deleted record. A handle that stood before
        // the record is left in a gap, with any sought value kept.
        if (current) place.place = place.place == place::on ? place::gone : place::gap;
    }

    void position(int handle, model_handle& place) {
        const is_key_desc* key = some_order();
        const is_key_desc numbers = {};
        int number = some_number();
        record buffer = {};
        int error = model.records.contains(number) ? 0 : ISERR_NOT_FOUND;
        if (!agree(isposition(handle, key != nullptr ? key : &numbers, number, buffer.data()), error)) return;
        EXPECT_EQ(buffer, model.records.at(number));
        place = {key, place::on, number, buffer};
    }

    void go_back(int handle, model_handle& place) {
        // Holds the saved place while it is copied over `place`, whose own pointer to it is
        // replaced by the copy. The saved place has no earlier one, so a second isreturn in a row
        // must fail.
        const auto before = place.before_read;
        if (agree(isreturn(handle), before ? 0 : ISERR_NO_CURRENT)) place = *before;
    }

    // Adds or removes an index; both handles start anew.
    void change_indexes() {
        isclose(handles[1]);
        const is_key_desc* key = &all_keys[1 + pick(3)];
        auto at = std::find(model.keys.begin(), model.keys.end(), key);
        if (at != model.keys.end()) {
            agree(isdelindex(handles[0], key), 0);
            model.keys.erase(at);
        } else {
            // Added before the check, so that model.duplicate looks at the new key too; taken out
            // again if the file refuses it.
            model.keys.push_back(key);
            bool duplicate = std::any_of(model.records.begin(), model.records.end(), [&](const auto& one) {
                return model.duplicate(one.second, one.first);
            });
            if (!agree(isaddindex(handles[0], key), duplicate ? ISERR_DUPLICATE : 0)) model.keys.pop_back();
        }
        isclose(handles[0]);
        open_both();
    }

    void one_call() {
        int which = pick(2), handle = handles[which];
        model_handle& place = places[which];
        // Below 150 records 5 of 20 calls insert, above that only 1 of 16, while 3 of them delete.
        // So the file stays at a moderate size, and record numbers above 1000 would mean that free
        // ones aren't reused.
        int filling = model.records.size() < 150 ? 5 : 1;
        switch (pick(15 + filling)) {
            case 0:
            case 1: return start(handle, place);
            case 2:
            case 3:
            case 4:
            case 5:
            case 6: return read(handle, place);
            case 7:
            case 8: return rewrite(handle, place);
            case 9:
            case 10:
            case 11: return remove(handle, place);
            case 12: return position(handle, place);
            case 13: return go_back(handle, place);
            case 14: return pick(40) == 0 ? change_indexes() : (void)isrelease(handle);
            default: return insert(handle, place);
        }
    }
};

}  // namespace

TEST(indexed_files, agree_with_a_map_of_records_in_every_call) {
    model_test test(random_seed());
    int built = isbuild(test.path, length, &all_keys[0], ISINOUT + ISEXCLLOCK);
    ASSERT_EQ(isclose(built), 0) << iserrno;
    test.open_both();
    // Stops at the first disagreement, since from then on the model and the file differ and later
    // failures would tell nothing.
    for (int call = 0; call < 20000 && !testing::Test::HasFailure(); call++) {
        SCOPED_TRACE("call " + std::to_string(call));
        test.one_call();
        if (call % 1000 == 0) {
            EXPECT_EQ(faults_of(test.path), "");
        }
    }
}
