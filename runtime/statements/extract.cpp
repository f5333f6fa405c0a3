// EXTRACT runs its sections over the records of one object in key order, with groups that begin and end where
// their fields change.
//
// The next record is read into `altrec` while the one before is still current, so that the sections behind a
// group see the group's last record. The loop compares records as it has read them: what the program's fields
// hold by then says nothing.
#include <cstring>
#include <span>
#include <utility>

#include "dbaccess/passed_records.h"
#include "dbaccess/running_loops.h"
#include "dbaccess/scroll_log.h"
#include "lib/program_hooks.h"
#include "lib/values/value_stack.h"
#include "runtime/field_addressing.h"
#include "runtime/program/signals.h"
#include "runtime/select/row_keeper.h"
#include "runtime/statements/get_position.h"
#include "runtime/statements/loop_groups.h"
#include "runtime/statements/loop_result.h"
#include "runtime/statements/statements.h"
#include "runtime/statements/typed_values.h"

namespace {

using record_buffer = std::uint8_t[io_max_record];

struct extraction {
    explicit extraction(op_link record);
    ~extraction() { end_loop(object, loop); }
    extraction(const extraction&) = delete;
    extraction& operator=(const extraction&) = delete;

    const key_spec spec;
    const op_link finish, when, before, after, detail;
    object_info& object;
    key_spec next_record;
    bool finished = false;     // FINISH WHEN came true
    bool any_record = false;   // one has passed the conditions
    bool read_failed = false;  // the records didn't come to their end
    running_loop loop;
    const field_choice* selected = nullptr;  // as the loop reads: a GET in the body may have chosen others
    row_keeper keeper;
    loop_groups groups;
    row_id processed_rowid{};
    record_buffer at_start;   // what was current before the statement
    record_buffer processed;  // the last record that has passed the conditions; before the first, the key
    record_buffer read;       // the record read last

    std::size_t size() const { return static_cast<std::size_t>(object.layout.record_size); }
    void close_log() const {
        if (object.scroll) close_scroll_log(std::exchange(object.scroll, nullptr));
    }
    void keep_current(std::uint8_t* record) const { std::memcpy(record, object.record(), size()); }
    void put_record(const std::uint8_t* record) {
        if (row_keeper::is_needed()) row_keeper::note_read(object.record(), size(), record);
        std::memcpy(object.record(), record, size());
        copyout(object);
    }
    void make_current(const std::uint8_t* record) {
        keeper.show([&] { put_record(record); });
    }
};

}  // namespace

extraction::extraction(op_link record)
    : spec(table_get(record, extract_rec::spec)),
      finish(table_get(record, extract_rec::finish)),
      when(table_get(record, extract_rec::when)),
      before(table_get(record, extract_rec::before)),
      after(table_get(record, extract_rec::after)),
      detail(table_get(record, extract_rec::detail)),
      object(object_at(spec.object)),
      next_record(spec),
      groups(before, after, [this](op_link item) {
          const object_field& field = field_in(object, item);
          return std::span(read + field.offset, static_cast<std::size_t>(field.width()));
      }) {
    next_record.flags |= index_spec::look_up;
    next_record.flags &= ~index_spec::lock;
    next_record.values = 0;
    keep_current(at_start);
    begin_loop(object, loop);
}

namespace {

struct collating_comparisons {
    collating_comparisons() { def_cmp_collate = cmp_collating; }
    ~collating_comparisons() { def_cmp_collate = 0; }
};

}  // namespace

// --- reading

// False when there is nothing to read.
static bool find_start(key_spec spec) {
    const bool forwards = spec.has(index_spec::next);
    if (spec.values == 0) spec.flags |= forwards ? index_spec::first : index_spec::last;
    // Backwards from a key means from its last record on, so that the direction counts.
    if (spec.values == 0 || forwards) spec.flags &= ~(index_spec::next | index_spec::prev);
    bool can_be_there = true;
    const bool found = position(spec, &can_be_there) == 0;
    return !spec.has(index_spec::same) || (can_be_there && (found || spec.key_fields != 0));
}

// Whether the record just read passes the conditions, which see it in the program's fields.
[[gnu::noinline]] static bool conditions_hold(extraction& run) {
    record_buffer fields;
    run.keep_current(fields);
    run.make_current(run.read);
    bool wanted;
    {
        const collating_comparisons order;
        run.finished = run.finish != 0 && condition_holds(run.finish);
        wanted = !run.finished && condition_holds(run.when);
    }
    run.make_current(fields);
    return wanted;
}

static bool passes(extraction& run) {
    return (run.finish == 0 && run.when == 0) || conditions_hold(run);
}

static bool read_record(extraction& run, const key_spec& spec) {
    do {
        serve_run_signals();
        if (get(spec, get_internal, 0, run.processed) != 0) return false;
    } while (is_done(run.object, run.loop, altrec.data()));
    std::memcpy(run.read, altrec.data(), run.size());
    note_loop_read(run.object, run.loop, run.read);
    return true;
}

static bool reread_locked(extraction& run) {
    if (!run.any_record) forget_looks(run.object);
    if (reread(run.object, get_lock | get_reached, run.read) == 0) return true;
    run.object.o_flags &= ~std::uint32_t{ob_no_record};
    return false;
}

// The next record that passes, locked if the statement says so.
static bool next_record(extraction& run) {
    run.object.selected = run.selected;
    if (!return_to_loop(run.object, run.loop)) {
        run.read_failed = true;
        return false;
    }
    key_spec next = run.next_record;
    // The first one has nothing to differ from, least of all what the fields held before.
    if (!run.any_record) next.flags &= ~index_spec::different;
    while (read_record(run, next)) {
        if (!passes(run)) {
            if (run.finished) return false;
            continue;
        }
        if (!run.spec.has(index_spec::lock)) return true;
        if (!reread_locked(run)) {
            if (!is_absent_record()) break;
            continue;  // it was waited for, or is gone: reading on brings what is there now
        }
        if (passes(run)) return true;
        if (run.finished) return false;
    }
    run.read_failed = !is_absent_record();
    return false;
}

// --- groups

static walk_stop run_sections(extraction& run, std::span<const op_link> groups) {
    walk_stop result = walk_ended;
    for (const op_link group : groups) {
        if (result != walk_ended) break;
        leave_other_record(run.object);
        result = run_section(run.keeper, table_get(group, extract_group_rec::statements));
    }
    return result;
}

// The sections behind a group may have used the object, or another one on its file. The record read becomes
// its current one again, also for others; where the program has gone elsewhere with it there is none, since
// an UPDATE would meet the other record. False when the record has changed meanwhile: it must be looked for
// anew.
static bool stand_on_record(extraction& run) {
    run.object.selected = run.selected;
    const bool locks = run.spec.has(index_spec::lock);
    if (!return_to_loop(run.object, run.loop)) return true;
    if (run.loop.place == running_loop::moved) {
        run.object.o_flags |= ob_extracted;
        return true;
    }
    if (run.object.keys.empty() && !locks) return true;
    if (read_current(run.object, locks ? std::uint32_t{get_lock} : 0) == 0 &&
        std::memcmp(altrec.data(), run.read, run.size()) == 0)
        return true;
    set_loop_back(run.object, run.loop, run.processed_rowid, run.processed);
    return false;
}

// The loop ends in a section behind a group: the record read ahead is none that the program has seen.
static void go_back_to_group(extraction& run) {
    if (run.loop.place != running_loop::here) return;
    set_loop_back(run.object, run.loop, run.processed_rowid, run.processed);
    return_to_loop(run.object, run.loop);
}

// Everything that a record sets off.
static walk_stop process_record(extraction& run) {
    const bool first = !std::exchange(run.any_record, true);
    if (first) {
        if ((run.before | run.after) != 0) run.keeper.start(fields_of_row(run.object));
    } else {
        // There is no current record for these sections: the last one read is already beyond the group.
        run.object.o_flags |= ob_extracted;
        const auto ended = run.groups.take_ended();
        const walk_stop result = run_sections(run, ended);
        const loop_step step = step_after(result);
        if (step != loop_step::go_on && step != loop_step::next_record) {
            go_back_to_group(run);
            return result;
        }
        run.object.o_flags &= ~std::uint32_t{ob_extracted};
        if (!ended.empty() && !stand_on_record(run)) return walk_ended;
    }
    run.loop.shown = run.processed_rowid = run.loop.rowid;
    run.keeper.show_records({{&run.object, run.loop.shown, run.object.lock_state != 0}});
    run.keeper.show_row([&] { run.put_record(run.read); });
    const walk_stop result = run_sections(run, run.groups.take_begun(first));
    std::memcpy(run.processed, run.read, run.size());
    run.groups.show_row();
    if (result != walk_ended) return result;
    leave_other_record(run.object);
    return run_section(run.keeper, run.detail);
}

static walk_stop finish_groups(extraction& run) {
    run.object.o_flags |= ob_extracted;
    const walk_stop result = run_sections(run, run.groups.take_ended(true));
    const loop_step step = step_after(result);
    if (step == loop_step::go_on || step == loop_step::next_record)
        run.make_current(run.read);
    else
        go_back_to_group(run);
    run.object.o_flags |= ob_extracted;  // also where a section has read another one
    return step == loop_step::leave ? result : walk_ended;
}

walk_stop extract(op_link record) {
    io_op_description = "EXTRACT";
    row_keeper typed;
    extraction run(record);
    if ((run.before | run.after | run.detail) != 0) keep_typed_values(typed, run.object);
    run.close_log();
    const bool found = find_start(run.spec);
    run.keep_current(run.processed);
    run.selected = run.object.selected;
    run.loop.index = run.object.o_index;
    run.next_record.index = run.object.o_index;
    if (found) {
        while (next_record(run)) {
            const walk_stop result = process_record(run);
            run.close_log();
            const loop_step step = step_after(result);
            if (step == loop_step::end) return walk_ended;
            if (step == loop_step::leave) return result;
            if (step == loop_step::back_out) break;
        }
    }
    if (run.read_failed) ioerror("EXTRACT (GET)", &run.object, -1);
    const walk_stop result = run.any_record ? finish_groups(run) : walk_ended;
    if (!run.any_record) run.make_current(run.at_start);  // positioning has put the key into the fields
    typed.put_back();
    return result;
}
