// What two programs may expect of one file while they take turns on it: their places in it, locks and
// transactions.
#pragma once

#include <algorithm>
#include <array>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

// The second key follows from the first, and several records have the same.
struct order_record {
    int k = 0, n = 0;
    int key(int index) const { return index == 1 ? k : k / 3; }
    bool operator==(const order_record&) const = default;
};

enum class outcome {
    done,
    waits,
    absent = 112,  // also 110 and 111
    duplicate = 100,
    not_locked = 10003,
    changed = 10011
};

// A statement. Capitals read with a lock.
struct turn {
    char verb;      // of the names in `clerk_model::step`
    int index = 1;  // by which it reads
    int k = 0;
};

class file_model {
  public:
    std::map<int, order_record> records;  // by their numbers
    std::map<int, int> locks, kept;       // numbers, and values of the first key that a transaction has freed

    std::optional<int> find(int index, int key, int number, bool forwards) const {
        const std::pair at(key, number);
        std::optional<std::pair<int, int>> best;
        for (const auto& [other, record] : records) {
            const std::pair place(record.key(index), other);
            if (forwards ? place >= at && (!best || place < *best) : place < at && (!best || place > *best))
                best = place;
        }
        return best ? std::optional(best->second) : std::nullopt;
    }
    bool has_key(int k, int except) const {
        return std::ranges::any_of(
            records, [&](const auto& each) { return each.second.k == k && each.first != except; });
    }
    static bool elsewhere(const std::map<int, int>& held, int what, int me) {
        const auto found = held.find(what);
        return found != held.end() && found->second != me;
    }
    int free_number(int me) const {
        int number = 1;
        while (records.contains(number) || (number <= slots && elsewhere(locks, number, me))) ++number;
        return number;
    }
    void put(int number, const order_record& record) {
        records[number] = record;
        slots = std::max(slots, number);
    }
    void release(int me) {
        std::erase_if(locks, [&](const auto& each) { return each.second == me; });
        std::erase_if(kept, [&](const auto& each) { return each.second == me; });
    }

  private:
    int slots = 0;
};

class clerk_model {
  public:
    order_record fields;  // of the program
    std::string seen;     // by its loop
    int waits_for = 0;    // the clerk who has what the last step needs

    clerk_model(file_model& of, int number) : shared(&of), me(number) {}

    // Does the statement, or as much of it as is possible now: one that waits is called again.
    outcome step(const turn& what) {
        const bool lock = what.verb >= 'A' && what.verb <= 'Z';
        switch (what.verb | 0x20) {
            case 'g': return get_by_key(what, lock);
            case 'n': return get_beside(what.index, true, lock);
            case 'p': return get_beside(what.index, false, lock);
            case 'f': return get_from(start, what.index, lock);
            case 'l': return get_from(end, what.index, lock);
            case 'c': return get_current(lock);
            case 'u': return update({fields.k, fields.n + 1});
            case 'm': return update({what.k, fields.n});
            case 'd': return remove();
            case 'i': return insert({what.k, fields.n});
            case 'e':
            case 'y':
            case 's':
            case 'h':
            case 'z':
            case 'w':
            case 'v':
            case 'o': return loop(what);
            case 'x': return unlock();
            case 'b': return begin();
            case 't': return leave(false);
            default: return leave(true);
        }
    }
    // Its end, which takes a transaction back.
    void finish() {
        leave(true);
        *this = clerk_model(*shared, me);
    }

  private:
    enum where { start, on, before, end };

    file_model* shared;
    int me;
    int index = 1;
    where at = start;
    int at_key = 0, at_number = 0;
    std::optional<int> current, removed;  // numbers; the program itself has removed that one
    order_record known;                   // the current record as the program has seen it
    order_record as_read;                 // and as it has read it
    bool locked = false, rewritten = false, was_insert = false, looping = false;
    bool in_transaction = false, member = false;

    // On the way through the file: where it began, what it has brought, and what has come back behind.
    std::optional<int> first_key;
    int first_equal = 0, last_equal = 0;  // numbers, of the records with that key
    std::set<int> brought, passed;
    bool apart = false;          // the current record is one of these
    std::optional<int> awaited;  // while the step waits
    std::set<int> held_with_it;
    bool sorts = false;
    std::set<std::tuple<int, int, int>> sorted;
    std::optional<order_record> merged;  // what an update that waits will write
    std::vector<std::pair<int, std::optional<order_record>>> before_images;

    bool is_held(const std::map<int, int>& things, int thing) {
        const bool held = shared->elsewhere(things, thing, me);
        if (held) waits_for = things.at(thing);
        return held;
    }
    void stand(where side, int number) {
        apart = false;
        at = side;
        at_number = number;
        at_key = shared->records.at(number).key(index);
    }
    void forget_current() {
        current.reset();
        removed.reset();
    }
    void free_locks() {
        if (member) return;
        shared->release(me);
        locked = false;
    }
    std::optional<int> neighbour(bool forwards) const {
        if (at == (forwards ? end : start)) return std::nullopt;
        if (at == start || at == end) return shared->find(index, at == start ? -1 : 99, 0, forwards);
        return shared->find(index, at_key, at_number + (forwards && at == on), forwards);
    }
    outcome take(int number, bool lock) {
        if (lock && is_held(shared->locks, number)) return outcome::waits;
        if (lock) shared->locks[number] = me;
        current = number;
        removed.reset();
        known = as_read = fields = shared->records.at(number);
        locked = lock;
        rewritten = was_insert = false;
        return outcome::done;
    }
    void begin_way(std::optional<int> from, int first = 0, int last = 0) {
        first_key = from;
        first_equal = first;
        last_equal = last;
        brought.clear();
        passed.clear();
    }
    void choose(int wanted) {
        if (index == wanted) return;
        index = wanted;
        rewritten = false;
        if (const std::optional<int> last = current ? current : removed) {
            apart = false;
            at = on;  // from where it was read, though it may stand elsewhere by now, or be gone
            at_key = as_read.key(index);
            at_number = *last;
            begin_way(at_key, *last, *last);
            if (shared->records.contains(*last)) brought.insert(*last);
            return;
        }
        if (was_insert) return;  // there is no place
        at = start;
        begin_way({});
    }

    // Whether the record lies between the beginning of the way and the place.
    bool is_on_way(int number, bool forwards) const {
        const int key = shared->records.at(number).key(index);
        if (first_key && (forwards ? key < *first_key : key > *first_key)) return false;
        if (key == first_key && (forwards ? number < first_equal : number > last_equal)) return false;
        if (at == start || at == end) return forwards == (at == end);
        const std::pair own(key, number), place(at_key, at_number + (forwards && at == on));
        return forwards ? own < place : own >= place;
    }
    outcome wait_for(int number) {
        awaited = number;
        for (const auto& [held, who] : shared->locks)
            if (who == waits_for) held_with_it.insert(held);
        return outcome::waits;
    }
    // The next record, but first those that stand behind the place since their holder has let go of them.
    // Whoever waits for one stays with it, wherever its holder moves it: he may take that back. A SELECT
    // brings each `once`.
    outcome read_on(bool forwards, bool lock, std::optional<int> only = std::nullopt, bool once = false) {
        if (awaited && is_held(shared->locks, *awaited)) return outcome::waits;
        awaited.reset();
        for (const int number : std::exchange(held_with_it, {}))
            if (shared->records.contains(number) && !brought.contains(number) && is_on_way(number, forwards))
                passed.insert(number);
        std::optional<int> found;
        while (!found && !passed.empty()) {
            found = passed.extract(passed.begin()).value();
            if (!shared->records.contains(*found) || !is_on_way(*found, forwards)) found.reset();
        }
        const bool has_come_back = found.has_value();
        if (!found) found = neighbour(forwards);
        for (; once && found && brought.contains(*found); found = neighbour(forwards)) stand(on, *found);
        if (!found || (only && shared->records.at(*found).key(index) != *only)) return outcome::absent;
        if (take(*found, lock) == outcome::waits) return wait_for(*found);
        if (!has_come_back) stand(on, *found);
        apart = has_come_back;
        if (lock || brought.empty()) brought.insert(*found);
        return outcome::done;
    }

    outcome get_by_key(const turn& what, bool lock) {
        index = what.index;
        free_locks();
        const int key = order_record{what.k}.key(index);
        const auto found = shared->find(index, key, 0, true);
        if (!found || shared->records.at(*found).key(index) != key) return outcome::absent;
        const outcome result = take(*found, lock);
        if (result != outcome::done) return result;
        stand(on, *found);
        begin_way(at_key, 0, *found);
        brought.insert(*found);
        return result;
    }
    outcome get_beside(int wanted, bool forwards, bool lock) {
        choose(wanted);
        if (was_insert) return outcome::absent;
        free_locks();
        return read_on(forwards, lock);
    }
    void go_to(where side, int wanted) {
        index = wanted;
        at = side;
        was_insert = false;
        begin_way({});
        if (const auto last = neighbour(false); side == end && last) {  // what comes later isn't read
            stand(before, *last);
            ++at_number;
        }
    }
    outcome get_from(where side, int wanted, bool lock) {
        if (!awaited) go_to(side, wanted);
        return get_beside(wanted, side == start, lock);
    }

    // Whether the current record is still the one that the program has read; with `lock` nobody can change
    // that.
    outcome find_current(bool lock) {
        if (!current) return outcome::absent;
        if (!shared->records.contains(*current)) return outcome::absent;
        rewritten = false;
        if (lock && is_held(shared->locks, *current)) return outcome::waits;
        if (!locked && shared->records.at(*current).k != known.k) return outcome::changed;
        if (lock) shared->locks[*current] = me;
        return outcome::done;
    }
    outcome get_current(bool lock) {
        choose(1);
        if (!lock) free_locks();
        if (rewritten && !apart && current && shared->records.contains(*current)) stand(on, *current);
        const outcome result = find_current(lock);
        return result == outcome::done ? take(*current, lock) : result;
    }

    static bool merge(int now, int wanted, int old, int& into) {
        if (wanted == old) return into = now, true;
        return into = wanted, now == old;
    }
    outcome update(const order_record& wanted) {
        if (!current) return outcome::absent;
        member = in_transaction;
        if (!merged) {  // what an earlier update has left of others' changes is in the file only
            const outcome result = locked ? outcome::done : find_current(true);
            if (result != outcome::done) return result;
            const order_record now = shared->records.at(*current);
            order_record both;
            if (!merge(now.k, wanted.k, known.k, both.k) || !merge(now.n, wanted.n, known.n, both.n))
                return outcome::changed;
            merged = both;
        }
        const order_record next = merged.value_or(wanted), old = shared->records.at(*current);
        if (next.k != old.k && shared->has_key(next.k, *current)) return outcome::duplicate;
        if (next.k != old.k && is_held(shared->kept, next.k)) return outcome::waits;
        if (member) {
            before_images.emplace_back(*current, old);
            if (next.k != old.k) shared->kept[old.k] = me;
        }
        shared->records[*current] = next;
        known = fields = wanted;
        merged.reset();
        locked = rewritten = true;
        free_locks();
        return outcome::done;
    }
    outcome remove() {
        if (!current) return outcome::absent;
        member = in_transaction;
        if (!locked) {
            if (member) return outcome::not_locked;
            const outcome result = find_current(true);
            if (result != outcome::done) return result;
        }
        const order_record old = shared->records.at(*current);
        if (member) {
            before_images.emplace_back(*current, old);
            shared->kept[old.k] = me;
        }
        shared->records.erase(*current);
        removed = std::exchange(current, std::nullopt);
        free_locks();
        return outcome::done;
    }
    outcome insert(const order_record& record) {
        fields = record;
        member = in_transaction;
        free_locks();
        if (shared->has_key(record.k, 0)) return outcome::duplicate;
        if (is_held(shared->kept, record.k)) return outcome::waits;
        const int number = shared->free_number(me);
        shared->put(number, record);
        if (member) {
            before_images.emplace_back(number, std::nullopt);
            shared->locks[number] = me;
        }
        stand(on, number);
        forget_current();
        was_insert = true;
        return outcome::done;
    }

    // A sorted SELECT has locked each before it brings the first.
    outcome take_sorted() {
        for (; !sorted.empty(); sorted.erase(sorted.begin())) {
            const int number = std::get<2>(*sorted.begin());
            if (!shared->records.contains(number)) continue;
            const outcome result = take(number, true);
            if (result == outcome::done) sorted.erase(sorted.begin());
            return result;
        }
        return outcome::absent;
    }
    // Adds one to each record in its turn, of the whole file or of one value of the second key, or deletes
    // it.
    outcome loop(const turn& what) {
        const bool same = what.verb == 'S' || what.verb == 'H', drops = what.verb == 'Z';
        const bool backwards = what.verb == 'Y' || what.verb == 'V' || what.verb == 'H',
                   is_select = what.verb == 'W' || what.verb == 'V';
        const int key = order_record{what.k}.key(what.index);
        if (!std::exchange(looping, true)) {
            index = what.index;
            seen.clear();
            at = same ? before : start;
            at_key = key + (same && backwards);
            at_number = 0;
            begin_way(same ? std::optional(key) : std::nullopt, 0, 99);
            if (backwards && !same) go_to(end, what.index);
            sorted.clear();
            sorts = what.verb == 'O';
        }
        while (sorts) {
            free_locks();
            const outcome read = read_on(true, true, std::nullopt, true);
            if (read == outcome::waits) return read;
            if (read == outcome::done) sorted.emplace(fields.n, fields.k, *current);
            sorts = read == outcome::done;
        }
        for (;;) {
            free_locks();
            const outcome read =
                what.verb == 'O'
                    ? take_sorted()
                    : read_on(!backwards, true, same ? std::optional(key) : std::nullopt, is_select);
            if (read == outcome::waits) return read;
            if (read != outcome::done) break;
            seen += "k" + std::to_string(fields.k);
            const outcome result = drops ? remove() : update({fields.k, fields.n + 1});
            if (result != outcome::done) return result;
        }
        looping = was_insert = false;
        forget_current();
        index = 1;
        at = start;
        begin_way({});
        fields.n = 0;
        return outcome::done;
    }

    outcome unlock() {
        free_locks();
        return outcome::done;
    }
    outcome begin() {
        shared->release(me);
        locked = false;
        in_transaction = true;
        return outcome::done;
    }
    outcome leave(bool undone) {
        if (undone) {
            for (; !before_images.empty(); before_images.pop_back())
                if (const auto& [number, record] = before_images.back(); record)
                    shared->records[number] = *record;
                else
                    shared->records.erase(number);
            if (member) forget_current();
        }
        before_images.clear();
        shared->release(me);
        locked = member = in_transaction = false;
        return outcome::done;
    }
};
