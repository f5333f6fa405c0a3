// EXTRACT runs its sections over the records of one object in key order, with groups that begin and end where
// their fields change.
//
// The next record is read into `altrec` while the one before is still current, so that the sections behind a
// group see the group's last record.
#include <cstring>
#include <utility>

#include "dbaccess/scroll_log.h"
#include "lib/program_hooks.h"
#include "lib/values/value_stack.h"
#include "runtime/field_addressing.h"
#include "runtime/program/signals.h"
#include "runtime/statements/get_position.h"
#include "runtime/statements/loop_result.h"
#include "runtime/statements/statements.h"

namespace {

using record_buffer = std::uint8_t[io_max_record];

struct extraction {
    explicit extraction(op_link record);

    const key_spec spec;
    const op_link finish, when, before, after, detail;
    object_info& object;
    key_spec next_record;
    bool finished = false;     // FINISH WHEN came true
    bool any_record = false;   // one has passed the conditions
    bool read_failed = false;  // the records didn't come to their end
    record_buffer at_start;    // what was current before the statement
    record_buffer previous;    // what was current before the last read
    record_buffer read;        // the record read last

    std::size_t size() const { return static_cast<std::size_t>(object.layout.record_size); }
    void keep_current(std::uint8_t* record) const { std::memcpy(record, object.record(), size()); }
    void make_current(const std::uint8_t* record) {
        std::memcpy(object.record(), record, size());
        copyout(object);
    }
};

extraction::extraction(op_link record)
    : spec(table_get(record, extract_rec::spec)),
      finish(table_get(record, extract_rec::finish)),
      when(table_get(record, extract_rec::when)),
      before(table_get(record, extract_rec::before)),
      after(table_get(record, extract_rec::after)),
      detail(table_get(record, extract_rec::detail)),
      object(object_at(spec.object)),
      next_record(spec) {
    next_record.flags |= index_spec::look_up;
    next_record.flags &= ~index_spec::lock;
    next_record.values = 0;
    keep_current(at_start);
}

struct collating_comparisons {
    collating_comparisons() { def_cmp_collate = cmp_collating; }
    ~collating_comparisons() { def_cmp_collate = 0; }
};

// The file has no current record for statements in groups: the last one read is already beyond the group.
struct no_current_record {
    explicit no_current_record(object_info& of) : object(of) { object.o_flags |= ob_extracted; }
    ~no_current_record() { object.o_flags &= ~std::uint32_t{ob_extracted}; }
    no_current_record(const no_current_record&) = delete;
    no_current_record& operator=(const no_current_record&) = delete;
    object_info& object;
};

// --- reading

// False when there is nothing to read.
bool find_start(key_spec spec) {
    const bool forwards = spec.has(index_spec::next);
    if (spec.values == 0) spec.flags |= forwards ? index_spec::first : index_spec::last;
    // Backwards from a key means from its last record on, so that the direction counts.
    if (spec.values == 0 || forwards) spec.flags &= ~(index_spec::next | index_spec::prev);
    return position(spec) == 0 || !spec.has(index_spec::same) || spec.key_fields != 0;
}

// Whether the record just read passes the conditions, which see it in the program's fields.
bool passes(extraction& run) {
    if (run.finish == 0 && run.when == 0) return true;
    run.make_current(run.read);
    bool wanted;
    {
        const collating_comparisons order;
        run.finished = run.finish != 0 && condition_holds(run.finish);
        wanted = !run.finished && condition_holds(run.when);
    }
    run.make_current(run.previous);
    return wanted;
}

bool read_record(extraction& run, const key_spec& spec) {
    serve_run_signals();
    if (get(spec, get_internal, 0) != 0) return false;
    std::memcpy(run.read, altrec.data(), run.size());
    return true;
}

bool lock_record(extraction& run) {
    if (reread(run.object, get_lock | get_reached, run.read) == 0) return true;
    run.object.o_flags &= ~std::uint32_t{ob_no_record};
    return false;
}

// The next record that passes, locked if the statement says so.
bool next_record(extraction& run) {
    run.keep_current(run.previous);
    key_spec next = run.next_record;
    // The first one has nothing to differ from, least of all what the fields held before.
    if (!run.any_record) next.flags &= ~index_spec::different;
    while (read_record(run, next)) {
        if (!passes(run)) {
            if (run.finished) return false;
            continue;
        }
        if (!run.spec.has(index_spec::lock)) return true;
        if (!lock_record(run)) {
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

bool is_changed(const extraction& run, op_link group, const std::uint8_t* record) {
    for (op_link entry = table_get(group, extract_group_rec::fields); entry != 0;
         entry = table_get(entry, list_rec::next)) {
        const op_link link = table_get(entry, list_rec::item);
        const object_field& field = field_in(run.object, link);
        const std::uint8_t* const current = field_addr(nullptr, link, 0, run.spec.object);
        if (std::memcmp(current, record + field.offset, field.size) != 0) return true;
    }
    return false;
}

// Runs the groups whose fields differ between the current record and `other`, or all without one.
int run_groups(const extraction& run, op_link group, const std::uint8_t* other) {
    for (; group != 0; group = table_get(group, extract_group_rec::next)) {
        if (other && !is_changed(run, group, other)) continue;
        const int result = proc_group(scr->routine, table_get(group, extract_group_rec::statements), 0);
        if (result != walk_ended) return result;
    }
    return walk_ended;
}

// Everything that a record sets off.
int process_record(extraction& run) {
    const bool first = !std::exchange(run.any_record, true);
    if (!first) {
        const no_current_record mark(run.object);
        const int result = run_groups(run, run.after, run.read);
        const loop_step step = step_after(result);
        if (step != loop_step::go_on && step != loop_step::next_record) return result;
    }
    run.make_current(run.read);
    const int result = run_groups(run, run.before, first ? nullptr : run.previous);
    return result != walk_ended ? result : proc_group(scr->routine, run.detail, 0);
}

int finish_groups(extraction& run) {
    const no_current_record mark(run.object);
    const int result = run_groups(run, run.after, nullptr);
    run.make_current(run.read);
    return step_after(result) == loop_step::leave ? result : walk_ended;
}

}  // namespace

int extract(op_link record) {
    io_op_description = "EXTRACT";
    extraction run(record);
    close_scroll_log(std::exchange(run.object.scroll, nullptr));
    if (find_start(run.spec)) {
        while (next_record(run)) {
            const int result = process_record(run);
            close_scroll_log(std::exchange(run.object.scroll, nullptr));
            const loop_step step = step_after(result);
            if (step == loop_step::end) return walk_ended;
            if (step == loop_step::leave) return result;
            if (step == loop_step::back_out) break;
        }
    }
    if (run.read_failed) ioerror("EXTRACT (GET)", &run.object, -1);
    if (run.any_record) return finish_groups(run);
    run.make_current(run.at_start);  // positioning has put the key into the fields
    return walk_ended;
}
