/*
 * Stores rows under a single key in an in-memory file whose handle may be given up whenever
 * another file needs one. `make_name` has to come first, as it sets the program and the path that
 * later I/O uses; `create` then describes the row and opens the file. Row operations go through
 * `call`, which reopens a closed file at its saved place before it acts. Closing and searching
 * share that saved place, so each use overwrites the last one.
 */
#include "runtime/select/sort_file.h"

#include <algorithm>
#include <cerrno>
#include <limits>
#include <utility>

#include "dbaccess/dbaccess.h"
#include "lib/program_hooks.h"
#include "lib/scoped_value.h"
#include "lib/table/table_format.h"

// In-memory files belong to a program, which need not be the running one.
int sort_file::io_sort(io_op op, io_mode mode, std::uint8_t* row, io_answer* answer) {
    const scoped_value owner(db_current, program);
    return io_memfile({.op = op,
                       .mode = mode_local | mode,
                       .handle = handle,
                       .path = path,
                       .record = row,
                       .length = layout.record_size,
                       .key = 1,
                       .object = &layout,
                       .answer = answer});
}

int sort_file::make_name(db_program& of) {
    program = &of;
    // The path outlives `remove`, so a sort that is built again uses the same name.
    if (!path.empty()) return 0;
    io_answer answer;
    if (io_sort(io_op::temp_name, 0, nullptr, &answer) != 0) return -1;
    path = answer.text;
    return 0;
}

// The description of a file whose fields are the parts of its one key.
static object_layout gen_sort_ob(int row_length, std::span<const sort_key_part> parts, bool unique) {
    object_layout layout;
    layout.record_size = row_length;
    layout.file_type = 'M';
    object_key& key = layout.keys.emplace_back();
    key.number = 1;
    key.flags = unique ? key_rec::unique : 0;
    for (const sort_key_part& part : parts)
        for (int element = 0; element < part.field.occurs; ++element) {
            // An array gives one key field per element: a part at offset 10 with three elements of
            // size 4 becomes fields at 10, 14 and 18. Their numbers start at 1, since the size is
            // taken after the insertion.
            object_field& field = layout.fields.emplace_back(part.field);
            field.field = static_cast<std::uint32_t>(layout.fields.size());
            field.offset = static_cast<std::uint16_t>(field.offset + element * field.size);
            field.occurs = 1;
            key.parts.push_back({field.field, part.descending});
        }
    return layout;
}

int sort_file::open(io_mode mode) {
    // When handles run out, spare files are closed one by one until the open succeeds. If none can
    // be closed, the caller gets the error of the open, not what `close_one` may have left in
    // `iserrno`.
    while ((handle = io_sort(io_op::open, mode, nullptr)) < 0) {
        const int error = iserrno;
        if ((error != EMFILE && error != ISERR_TOO_MANY_FILES) || !close_one(0, true)) return io_fail(error);
    }
    spare.close = [this] { close(); };
    program->spare_files.push_back(&spare);
    return 0;
}

int sort_file::create(int row_length, std::span<const sort_key_part> key, bool unique) {
    remove();
    // Field offsets inside the row must fit their type, so a longer row is refused before anything
    // is opened.
    if (row_length > std::numeric_limits<decltype(object_field::offset)>::max())
        return io_fail(ISERR_ARGUMENT);
    layout = gen_sort_ob(row_length, key, unique);
    is_unique = unique;
    exists = open(mode_create | mode_temporary) == 0;
    return exists ? 0 : -1;
}

void sort_file::remove() {
    // Does nothing before a successful `create` or when called twice; `program` may still be null
    // then.
    if (!std::exchange(exists, false)) return;
    const scoped_value<int> kept_iserrno(iserrno);
    if (handle >= 0) io_sort(io_op::close, 0, nullptr);
    handle = -1;
    std::erase(program->spare_files, &spare);
    io_sort(io_op::erase, 0, nullptr);
}

// Without a current row, as after a positioning or a removal, a neighbour marks the place.
void sort_file::save_place() {
    std::vector<std::uint8_t> row(layout.record_size);
    // The reads move the file, so callers must close it or return to the place afterwards. If the
    // row between A and C was removed, reading on gives C, and the place is kept as "before C".
    // With no neighbour either, the side is 0.
    saved_side = io_sort(io_op::get_rowid, 0, nullptr) == 0             ? mode_current
                 : io_sort(io_op::read, mode_next, row.data()) == 0     ? mode_before
                 : io_sort(io_op::read, mode_previous, row.data()) == 0 ? mode_after
                                                                        : 0;
    saved_row = isrowid;
}

void sort_file::close() {
    if (handle < 0) return;
    // Another file's need for a handle can trigger this between a read and the caller's use of
    // `isrowid`, which `save_place` overwrites.
    const row_id callers = isrowid;
    save_place();
    io_sort(io_op::close, 0, nullptr);
    handle = -1;
    std::erase(program->spare_files, &spare);
    isrowid = callers;
}

void sort_file::return_to_place() {
    if (saved_side == 0) return;
    isrowid = saved_row;
    io_sort(io_op::set_rowid, 0, nullptr);
    // Setting the identifier makes the saved row current; a neighbour must then be stepped beside,
    // or the next read would skip it.
    if (saved_side != mode_current) io_sort(io_op::position, mode_current | saved_side, nullptr);
}

void sort_file::reopen() {
    if (open(0) != 0) miscerror("Can't re-open sort file '%.259s' (error=%d)", path.c_str(), iserrno);
    return_to_place();
}

int sort_file::call(io_op op, io_mode mode, std::uint8_t* row) {
    if (handle < 0) reopen();
    spare.stamp = io_sequence++;
    return io_sort(op, mode, row);
}

int sort_file::fill(std::uint8_t* row) {
    // In a file with a unique key a duplicate counts as success and the row is dropped, which is
    // how DISTINCT loses its repeats.
    return call(io_op::write, mode_fill, row) == 0 || (is_unique && iserrno == ISERR_DUPLICATE) ? 0 : -1;
}

int sort_file::write(std::uint8_t* row) {
    return call(io_op::write, 0, row) == 0 || (is_unique && iserrno == ISERR_DUPLICATE) ? 0 : -1;
}

// Mostly it stands where its values belong.
bool sort_file::has_row(const std::uint8_t* row, std::size_t length) {
    const scoped_value<row_id> kept_rowid(isrowid);
    if (handle < 0) reopen();
    save_place();
    std::vector<std::uint8_t> key(row, row + layout.record_size), other(key.size());
    const auto is_ahead = [&] {
        while (read(true, other.data()) == 0)
            if (std::equal(row, row + length, other.begin())) return true;
        return false;
    };
    // Searches from the key's place to the end first, then the whole file from its start, since a
    // row with the same leading bytes may stand ahead of that place.
    position(0, key.data());
    bool found = is_ahead();
    if (!found) {
        position(mode_first, key.data());
        found = is_ahead();
    }
    return_to_place();
    return found;
}

// `look` must not move this file, because the loop reads on from where it stands. Its pointer is
// to one buffer that the next row overwrites.
void sort_file::visit(const std::function<void(const std::uint8_t*)>& look) {
    const scoped_value<row_id> kept_rowid(isrowid);
    if (handle < 0) reopen();
    save_place();
    std::vector<std::uint8_t> row(layout.record_size);
    position(mode_first, row.data());
    while (read(true, row.data()) == 0) look(row.data());
    return_to_place();
}
