// The table sysinfo/QLINKS0 has its entries in the order of data area, object, key and sequence. So one
// positioned read tells whether a file, or a record, has any.
#include "runtime/screens/help/quick_links.h"

#include <algorithm>

#include "dbaccess/dbaccess.h"
#include "dbaccess/system_files.h"
#include "display/client/client_styles.h"
#include "display/process/child_process.h"
#include "lib/scoped_value.h"
#include "lib/site/paths.h"
#include "lib/text.h"
#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"
#include "runtime/select/sel_state.h"

namespace {

// object_info::quick_links
enum : std::int16_t { for_all_records = -1, none_known = 0, some_exist = 1 };

// A place in the bytes of a record. It serves the table's records and an object's quick_links_key
// alike, as both have the same layout.
struct key_text {
    std::size_t at, length;
};
// These are the first three fields of the record. Their widths must stay those given in
// define_table, since keys are built and compared as raw bytes at these places.
constexpr key_text data_area_part{0, 30}, object_part{30, 30}, key_part_text{60, 50};
// An object's key buffer has this size too, because first_entry hands a copy of it to the read as
// the record.
constexpr std::size_t record_size = 480;
// The key part of an entry that holds for all records of a file begins with this.
constexpr std::string_view any_record = "/////IMPLIED";

}  // namespace

// One table serves all objects: it is defined once and opened at first use. A failed open sets
// `disabled`, and lookups then return at once until run_talven_quick_links clears it for
// maintenance.
static struct {
    std::optional<object_layout> layout;
    std::vector<is_key_desc> keys;
    int handle = -1;
    bool disabled = false;
} table;

// --- the table ---

static bool define_table(const std::string& path) {
    constexpr field_desc sequence = make_desc(fd_binary, 4, 0), date_time = make_desc(fd_binary, 8, 0),
                         amount = make_desc(fd_binary | fd_signed, 11, 2);
    static gen_object object{"quick_links", 'I', '0'};
    static gen_field fields[] = {{"ql_data_area", 30, column_type::alpha},
                                 {"ql_table", 30, column_type::alpha},
                                 {"ql_key", 50, column_type::alpha},
                                 {"ql_sequence", sequence, column_type::numeric},
                                 {"ql_path", 256, column_type::alpha},
                                 {"ql_description", 50, column_type::alpha},
                                 {"ql_code", 4, column_type::alpha},
                                 {"created_by_user", 30, column_type::alpha},
                                 {"ql_date_time", date_time, column_type::date_time},
                                 {"user_only_date1", date_time, column_type::date_time},
                                 {"user_alpha4_1", 4, column_type::alpha},
                                 {"user_alpha4_2", 4, column_type::alpha},
                                 {"user_only_num1", amount, column_type::numeric},
                                 {"user_only_num2", amount, column_type::numeric}};
    // The order of these parts lets first_entry find a file's entries with one positioning: they
    // lie together, sorted by key and then by sequence.
    static const gen_key keys[] = {
        {.parts = {{{"ql_data_area"}, {"ql_table"}, {"ql_key"}, {"ql_sequence"}}}}};
    table.layout = gen_ob(path, object, fields, keys);
    if (table.layout) table.keys = gen_ob_kd(*table.layout);
    if (table.keys.empty()) message_str("Unable to allocate Quick Links table definition - ignoring");
    return !table.keys.empty();
}

// Uses table.layout without a check, so define_table must have succeeded first; open_table sees to
// that before it opens.
static int call_table(io_op op, io_mode mode, std::uint8_t* record = nullptr) {
    return io_gen_ob({.op = op,
                      .mode = mode,
                      .handle = table.handle,
                      .path = table.layout->file,
                      .record = record,
                      .keys = table.keys,
                      .key = 1},
                     *table.layout);
}

static bool open_table() {
    // An existing definition is used again, so after close_quick_links only the open is repeated.
    if (table.handle < 0 && (!table.keys.empty() || define_table(nettalvendir + "sysinfo/QLINKS0")))
        table.handle = call_table(io_op::open, mode_read_only);
    table.disabled = table.handle < 0;
    return !table.disabled;
}

void close_quick_links() {
    if (table.handle >= 0) call_table(io_op::close, 0);
    table.handle = -1;
}

// --- keys ---

static std::string_view text_of(const std::uint8_t* record, key_text part) {
    return text_view(record + part.at, static_cast<int>(part.length));
}

// The part is blanked first, so that nothing of a longer earlier text stays behind a shorter one.
// A text longer than the part is cut. The key buffer must have its full size already, which
// build_key provides.
static void put_part(object_info& object, key_text part, std::string_view text) {
    const auto place = object.quick_links_key.begin() + static_cast<std::ptrdiff_t>(part.at);
    std::fill_n(place, part.length, ' ');
    std::copy_n(text.begin(), std::min(text.size(), part.length), place);
}

// The name of the directory that holds the object's file.
static std::string data_area_of(const object_info& object) {
    // For "/data/live/orders" the last separator is cut off with the file name, and the last name
    // of "/data/live" is "live". A file name without a directory gives an empty data area.
    const std::string file = vername(object);
    const std::size_t last = file.find_last_of("/\\");
    return last == file.npos ? "" : std::string(base_name(std::string_view(file).substr(0, last)));
}

static std::string key_value(const object_field& field, const std::uint8_t* record) {
    constexpr int longest_text = 99, digits = 18;
    const std::uint8_t* const stored = record + field.offset;
    if (!is_numeric(field.desc))
        return std::string(strip_trail(std::string_view(
            fmt_fld(stored, std::min<field_desc>(field.desc, longest_text), column_type::alpha))));
    double value = 0;
    get_val(stored, field.desc, value);
    // The 18 digits are shared between both sides of the decimal point: a field with 2 decimals is
    // formatted with 16 digits before it.
    const int places = decimals(field.desc);
    return std::string(trimmed(
        fmt_val(value, make_desc(fd_binary | fd_signed, digits - places, places), column_type::numeric)));
}

static std::string key_of_record(const object_info& object) {
    std::string key;
    for (const object_key_part& part : object.layout.keys.front().parts)
        if (const object_field* const field = object.layout.find(part.field))
            key += (key.empty() ? "" : "/") + key_value(*field, object.record());
    return key;
}

static void build_key(object_info& object, quick_links_level level) {
    // Data area and object stay the same for an object, so they are set once and later calls
    // replace only the key part. The new bytes are zero, which leaves the sequence behind the key
    // at zero.
    if (object.quick_links_key.empty()) {
        object.quick_links_key.resize(record_size);
        put_part(object, data_area_part, data_area_of(object));
        put_part(object, object_part, object.layout.name);
    }
    // A blank key part makes the search begin at the file's first entry.
    put_part(object, key_part_text,
             level == links_of_record ? key_of_record(object)
                                      : std::string(level == links_of_file ? "" : any_record));
}

// --- looking up ---

static bool tell_window(bool has_links) {
    // The window is updated only when its mark changes, not for each record that is shown.
    if (has_links != ((scr->window->style & di_win_has_quick_links) != 0))
        update_window(scr->window, has_links ? 0 : di_upd_clear_bits, di_win_has_quick_links);
    return has_links;
}

// The key of the object's first entry from the key that was built on; none when it has no more.
static std::optional<std::string> first_entry(const object_info& object) {
    std::vector<std::uint8_t> record = object.quick_links_key;
    // The read goes into a copy, since the built key is needed for the comparison and afterwards.
    // The entry found may belong to the next file in the table, so data area and object must still
    // be the same.
    if (call_table(io_op::position, 0, record.data()) < 0 ||
        call_table(io_op::read, mode_next, record.data()) < 0 ||
        !std::equal(record.begin(), record.begin() + key_part_text.at, object.quick_links_key.begin()))
        return std::nullopt;
    return std::string(text_of(record.data(), key_part_text));
}

static bool file_has_links(object_info& object, quick_links_level level) {
    const std::optional<std::string> key = first_entry(object);
    if (!key) return level == links_of_file && tell_window(false);
    object.quick_links = key->starts_with(any_record) ? for_all_records : some_exist;
    const std::string_view beginning = std::string_view(*key).substr(0, any_record.size());
    // An entry for all records can only follow if the first key sorts before its mark, as "-5"
    // does in ASCII order. The second search starts at the mark; if it finds nothing, `some_exist`
    // stays.
    if (level == links_of_file && io_sort_cmp_str(beginning, any_record) < 0) {
        build_key(object, links_of_all_records);
        file_has_links(object, links_of_all_records);
    }
    return true;
}

static object_info* main_object(const sel_state* selection) {
    return selection && !selection->objects.empty() ? selection->objects.front()->info : nullptr;
}

bool quick_links_lookup(sel_state* selection, quick_links_level level, bool build_only) {
    object_info* const object = main_object(selection);
    if (table.disabled || !object || !scr->window) return false;
    // The lookup is a side matter to the running program, so the error numbers it sees are kept
    // apart from the table's own errors.
    const scoped_value<int> program_error(iserrno, 0), system_error(errno, 0);
    if (!(scr->window->style & di_win_quick_links)) update_window(scr->window, 0, di_win_quick_links);
    // The record's lookup relies on what the file's lookup stored in the object, so that one must
    // come first.
    if (level == links_of_record && object->quick_links_key.empty())
        quick_links_lookup(selection, links_of_file);
    if (level == links_of_file) {
        object->quick_links = none_known;
        if (object->layout.file_type != 'I' || (object->o_flags & ob_temporary)) return tell_window(false);
    }
    if (object->layout.keys.empty()) return false;
    // Where the file's lookup has settled the answer, or there is no current record, the table
    // isn't read. The key isn't built on these paths either.
    if (level == links_of_record && !build_only) {
        if (object->quick_links == none_known) return false;
        if (object->quick_links == for_all_records) return tell_window(true);
        if (object->o_flags & ob_no_current) return tell_window(false);
    }
    if (!build_only && !open_table()) return false;
    build_key(*object, level);
    if (build_only) return false;
    if (level != links_of_record) return file_has_links(*object, level);
    // Positioning may end on the entry of a later record: a search for 1001 that arrives at 1002
    // means no links. With no entry at all the comparison is false too.
    return tell_window(first_entry(*object) == text_of(object->quick_links_key.data(), key_part_text));
}

int run_talven_quick_links(int maintain) {
    object_info* const object = scr ? main_object(scr->selection) : nullptr;
    if (!object) return maintain;
    if (maintain) table.disabled = false;
    // With links for all records the lookup returns before it builds a key, so the key of the
    // current record is made here. Maintenance needs it as well, even if the table can't be
    // opened.
    if (maintain || object->quick_links == for_all_records)
        quick_links_lookup(scr->selection, links_of_record, true);
    // Maintenance must also start for a file that has no links yet, which the next check would
    // prevent.
    if (maintain && object->quick_links == none_known) object->quick_links = some_exist;
    if (object->quick_links_key.empty() || object->quick_links == none_known) return maintain;

    arg_vector arguments{talvendir + "bin/zorspl", "quicklinks"};
    if (maintain) arguments.push_back("-maint");
    for (const key_text part : {data_area_part, object_part, key_part_text}) {
        const std::string_view text = strip_trail(text_of(object->quick_links_key.data(), part));
        // An empty part is passed as one blank, so that each argument keeps its place.
        arguments.emplace_back(text.empty() ? " " : text);
    }
    do_childw(arguments);
    if (!maintain) return maintain;
    // The table may exist only now, and any of its entries may have changed.
    table.disabled = false;
    // The file's lookup renews the object's state, and the record's lookup uses it to set the
    // window's mark.
    quick_links_lookup(scr->selection, links_of_file);
    quick_links_lookup(scr->selection, links_of_record);
    return maintain;
}
