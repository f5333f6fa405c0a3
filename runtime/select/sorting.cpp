// Selects whose indexes don't deliver the order, or bring rows twice, read all their rows once into a sort
// file. When groups are to be formed, their rows are sorted into a file of their own first.
#include <cerrno>
#include <cstring>
#include <ctime>
#include <utility>

#include "dbaccess/record_layer.h"
#include "display/client/client_info.h"
#include "display/display.h"
#include "lib/program_hooks.h"
#include "runtime/select/engine.h"

std::int16_t are_sorting = 0;

namespace {

// Tells the interrupt handler and the workstation that a sort is under way.
class sort_progress {
  public:
    // The former value is put back at the end, so a sort that runs within another leaves the outer
    // one's state intact.
    explicit sort_progress(const sel_state& select)
        : before(std::exchange(are_sorting, select.user_sorted ? 1 : -1)),
          watched(select.user_sorted || select.has(sel_of_screen) || sel_hooks.screen_select() == &select) {
        // A cancellation left from an earlier sort must not stop this one.
        di_cancel_sort = 0;
    }
    ~sort_progress() { are_sorting = before; }
    sort_progress(const sort_progress&) = delete;
    sort_progress& operator=(const sort_progress&) = delete;

    bool is_cancelled() {
        constexpr int patience = 2;  // seconds
        if (di_cancel_sort) {
            // Forces `end` to clear the display even if no notice was up. The message has to
            // follow, as `end` would wipe it.
            shown = true;
            end();
            message("Reverting to default sort order!");
            return true;
        }
        if (watched && !shown && std::time(nullptr) - started > patience) {
            di_sorting(1);
            shown = true;
        }
        return false;
    }
    // Acts once per notice: the second call, after a cancelled sort, leaves the message about the
    // default order standing.
    void end() {
        if (!std::exchange(shown, false)) return;
        clrmsg();
        di_sorting(0);
    }

  private:
    std::int16_t before;
    bool watched, shown = false;
    std::time_t started = std::time(nullptr);
};

}  // namespace

static sort_key_part in_row(const sel_item& item, bool descending) {
    // The offset becomes the item's place in the select's row, because whole rows are what the
    // file stores.
    sort_key_part part{item.field, descending};
    part.field.offset = static_cast<std::uint16_t>(item.place);
    return part;
}

// What tells the rows of a DISTINCT select apart, behind its order.
static std::vector<const sel_item*> other_columns(const sel_state& select) {
    std::vector<const sel_item*> columns;
    for (const sel_item& item : select.items)
        if (is_result_column(item) && std::ranges::count(select.order, &item) == 0) columns.push_back(&item);
    return columns;
}

static int create_file(sel_state& select, sort_file& file, std::span<sel_item* const> order, bool distinct,
                       bool quiet) {
    std::vector<sort_key_part> key;
    for (const sel_item* const item : order) key.push_back(in_row(*item, is_descending(*item)));
    if (distinct)
        for (const sel_item* const item : other_columns(select)) key.push_back(in_row(*item, false));
    if (file.make_name(*select.program) != 0) {
        if (!quiet) miscerror("Can't generate sort file name (err=%d)", iserrno);
        return -1;
    }
    if (file.create(select.sort_length, key, distinct) == 0) return 0;
    if (!quiet) miscerror("Can't create sort file (errno=%d) '%.259s'", iserrno, file.name().c_str());
    return -1;
}

static int fill_file(sel_state& select, sort_file& file, row_source source, sort_progress& progress,
                     bool quiet) {
    while (source(select, true) == 0) {
        if (file.fill(select.row) != 0) {
            if (!quiet) miscerror("Error %d updating sort file '%.259s'", iserrno, file.name().c_str());
            return -1;
        }
        // EINTR is what tells a cancelled sort from a failed one.
        if (progress.is_cancelled()) return io_fail(EINTR);
    }
    // The report doesn't return, so only a quiet caller gets to the next line, with the read's
    // `iserrno` still set.
    if (iserrno != ISERR_END && !quiet) sel_report_failure(&select);
    if (iserrno != ISERR_END) return -1;
    file.position(mode_first, select.row);
    return 0;
}

static int ungrouped_fetch(sel_state& select, bool forwards) {
    sel_hooks.serve_signals();
    // Rows from the first file go into the buffer for joined rows, wherever `row` pointed before.
    select.row = select.joined_row.data();
    return select.ungrouped.read(forwards, select.row);
}

static int sel_group_pass(sel_state& select, bool forwards) {
    return group_fetch(select, forwards, ungrouped_fetch);
}

static int fill_files(sel_state& select, sort_progress& progress, bool quiet) {
    // The first file brings the rows of a group together, and the second sorts the finished
    // groups. The first is never distinct, since equal rows must each count in the aggregates.
    const bool in_two_passes = select.has(sel_grouped) && !select.read_order_delivered;
    if (in_two_passes && (create_file(select, select.ungrouped, select.read_order, false, quiet) != 0 ||
                          fill_file(select, select.ungrouped, join_fetch, progress, quiet) != 0))
        return -1;
    if (create_file(select, select.sorted, select.order, select.has(sel_distinct), quiet) != 0) return -1;
    return fill_file(select, select.sorted, in_two_passes ? sel_group_pass : unsorted_fetch, progress, quiet);
}

int sel_build_sort(sel_state& select, bool quiet) {
    // Until the build succeeds the select is marked as still needing its sort. The lists cleared
    // below refer to rows of the old file.
    select.flags = (select.flags & ~sel_sort_built) | sel_sort_required;
    select.sorted.remove();
    select.inserted.clear();
    select.rows_beside_group.clear();
    sort_progress progress(select);
    // The error is taken at once, because the clean-up and the display calls may change `iserrno`.
    const int result = fill_files(select, progress, quiet), error = iserrno;
    select.ungrouped.remove();
    progress.end();
    if (result != 0) {
        select.sorted.remove();
        return io_fail(error);
    }
    select.flags = (select.flags & ~sel_sort_required) | sel_sort_built | sel_no_row_yet;
    return 0;
}

// Records may have changed since they were sorted: where rows stand for records, these have the last word.
// What the program has deleted doesn't come.
int sort_fetch(sel_state& select, bool forwards) {
    // Taken out at once, so the row is passed over during this fetch only.
    const row_id rewritten = std::exchange(select.rewritten, row_id{});
    for (;;) {
        sel_hooks.serve_signals();
        const int result = select.sorted.read(forwards, select.row);
        select.sort_rowid = isrowid;
        // Without a record identifier in the row, the values in the file are delivered as they
        // were sorted, except for rows that have lost a record.
        if (!select.has(sel_rowid_mode)) {
            if (result == 0 && has_lost_record(select)) continue;
            if (result == 0 && select.has(sel_of_screen))
                select.sorted_row.assign(select.row, select.row + select.sort_length);
            return result;
        }
        if (result != 0) {
            const int error = iserrno == ISERR_NOT_FOUND ? ISERR_END : iserrno;
            release_previous_lock(*first_object(select).info);
            return io_fail(error);
        }
        if (select.sort_rowid == rewritten) continue;
        const auto inserted = select.inserted.find(sel_rowid(&select));
        // A record entered again is valid only at its newest sort row. If record 7 is listed with
        // sort row 42, an older row 12 for it is skipped and 42 is delivered.
        if (inserted != select.inserted.end() && inserted->second != select.sort_rowid) continue;
        if (read_row_record(select, sel_rowid(&select), !select.has(sel_of_screen)) == 0) return 0;
        // A record that is gone or no longer qualifies just moves the loop on to the next row;
        // other errors end the fetch.
        if (iserrno != ISERR_NOT_FOUND) return -1;
    }
}

int position_sort_file(sel_state& select) {
    select.rewritten = {};
    // Reverse and inexact cancel each other out: with exactly one of them set, the place is behind
    // the equal rows, otherwise before them.
    const bool behind_equal = select.has(sel_reverse) != select.has(sel_inexact);
    // The key is built in a copy, so the select's current row stays unchanged.
    std::vector<std::uint8_t> key(select.row, select.row + select.sort_length);
    const auto put_extreme = [&](const sel_item& item, bool highest) {
        for (int at = 0; at < item.field.width(); at += item.field.size)
            key_part(item.field, false, 'M').put_extreme(&key[item.place + at], highest);
    };
    int part = 0;
    for (const sel_item* const item : select.order)
        if (part++ < select.start_parts)
            std::memcpy(&key[item->place], program_value(*item), item->field.width());
        else
            put_extreme(*item, behind_equal != is_descending(*item));
    // Order parts without a given value get an extreme that puts the place outside all rows with
    // equal leading parts. Going forwards by name, then date descending, with one start part, date
    // gets its highest value, which sorts first. The extra DISTINCT columns are always ascending,
    // so their extreme depends on the side alone.
    if (select.has(sel_distinct))
        for (const sel_item* const item : other_columns(select)) put_extreme(*item, behind_equal);
    return select.sorted.position(behind_equal ? mode_after : 0, key.data());
}
