// One load is one transaction. First the old layouts and keys of the program's objects go. A field that still
// has a layout after that belongs to somebody else's object too, and can't be defined anew.
//
// Compilers read the dictionary at any time, without locks. So an object's record has the size 0 while its
// layout and keys are replaced, and is written anew behind them: who finds the same record before and after
// has read all of the object.
//
// An object that gets another FILE or VERSION leaves its old definition behind, under its old number and the
// name ~NUMBER-name, so that zorcopy can read the old file. The fields of such a definition never change
// their form: they are left behind in the same way. So are those of another program's object, whose file has
// the old form until that program is loaded, too.
#include "dbutil/dictionary/dictionary_load.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <functional>
#include <map>
#include <set>
#include <vector>

#include "dbaccess/dbaccess.h"
#include "dbaccess/dictionary/dictionary_files.h"
#include "dbaccess/dictionary/dictionary_layouts.h"
#include "dbaccess/dictionary/dictionary_records.h"
#include "dbaccess/drivers/plain_files.h"
#include "lib/held_signals.h"
#include "lib/scoped_value.h"
#include "lib/site/user_registration.h"
#include "lib/values/dates.h"
#include "lib/values/value_format.h"

constexpr int highest_number = 0x7FFF;  // compiled programs hold signed ones

[[noreturn]] static void fail(const std::string& what, const std::string& why) {
    throw dictionary_fault(what + ": " + why);
}
[[noreturn]] static void fail(const std::string& what) {
    fail(what, err_desc(-1));
}

static std::string name_of(const object_layout& object) {
    return "object '" + object.name + "'";
}
static std::string name_of(const object_layout& object, const object_field& field) {
    return name_of(object) + ", field '" + std::string(field.name) + "'";
}

static std::string_view fitting(std::string_view text, text_at place, const std::string& what) {
    if (text.size() > place.length) fail(what, "'" + std::string(text) + "' is too long");
    return text;
}

// Each change is later than the one before, so that it shows.
template <typename Date, typename Time>
static void put_change(std::uint8_t* record, Date date, Time time, text_at user) {
    const std::int64_t before =
        (std::int64_t{get(record, date)} - day_of_1970) * seconds_per_day + get(record, time);
    const std::int64_t now = std::max<std::int64_t>(ztime(), before + 1);
    put(record, date, static_cast<unsigned>(now / seconds_per_day + day_of_1970));
    put(record, time, static_cast<std::uint32_t>(now % seconds_per_day));
    put(record, user, std::string_view(user_name).substr(0, user.length));
}

// Whether a record was found. A file that can't be read must not pass for an empty one.
static bool is_found(int dictionary, const dictionary_file& file) {
    if (dictionary >= 0) return true;
    if (iserrno != ISERR_END && iserrno != ISERR_NOT_FOUND) fail("'" + file.path(dictname[0]) + "'");
    return false;
}

// Numbers of a kind count up from the highest that is in use.
static int next_number(dictionary_file& file, be16_at id, const std::string& what) {
    std::fill_n(file.buffer, file.definition.record_size, 0xFF);
    pos_dict(file, 0, 2);
    const int number = is_found(nxt_dict(file, 0), file) ? get(file.buffer, id) + 1 : 1;
    if (number > highest_number) fail(what, "the dictionary is full");
    return number;
}

// Writes the buffer over the record that was read, or as a new one.
static void store(dictionary_file& file, bool exists, const std::string& what) {
    if ((exists ? upd_dict(file, 0) : ins_dict(file, 0)) != 0) fail(what);
}

static bool find_object(std::string_view name) {
    dict.obj.fill(0);
    put(dict.obj.data(), dict_object::obj_name, name);
    return is_found(get_object(0, 1), dictionary_files[object_file]);
}
static bool find_field(std::string_view name) {
    dict.fld.fill(0);
    put(dict.fld.data(), dict_field::fld_name, name);
    return is_found(get_field(0, 1), dictionary_files[field_file]);
}

static bool find_field(int number) {
    return is_found(get_field_numbered(0, number) ? 0 : -1, dictionary_files[field_file]);
}

// The buffer holds the key of the field's drill-back text also when there is none.
static bool find_drill_text(int field) {
    dict.doc.fill(0);
    put(dict.doc.data(), dict_documentation::doc_type, dict_documentation::drill_back);
    put(dict.doc.data(), dict_documentation::doc_id, static_cast<unsigned>(field));
    const auto key = dict.doc;
    if (get_doc(0, 1) >= 0) return true;
    dict.doc = key;
    return false;
}

// Goes before the first record of an object or a field, in a key that begins with its number.
static void go_to(dictionary_file& file, int key, be16_at owner, int number) {
    std::fill_n(file.buffer, file.definition.record_size, 0);
    put(file.buffer, owner, static_cast<unsigned>(number));
    pos_dict(file, 0, key);
}

// Reads on to its next one.
static bool next_of(dictionary_file& file, be16_at owner, int number) {
    return is_found(nxt_dict(file, 0), file) && get(file.buffer, owner) == number;
}

// Takes away the object's layout and keys; its fields are added to `left`.
static void forget_layout(int object, std::set<int>& left, const std::string& what) {
    go_to(dictionary_files[record_file], 1, dict_record::obj_id, object);
    while (next_of(dictionary_files[record_file], dict_record::obj_id, object)) {
        left.insert(get(dict.rec.data(), dict_record::fld_id));
        if (del_dict(dictionary_files[record_file], 0) != 0) fail(what);
    }
    go_to(dictionary_files[key_file], 1, dict_key::obj_id, object);
    while (next_of(dictionary_files[key_file], dict_key::obj_id, object))
        if (del_dict(dictionary_files[key_file], 0) != 0) fail(what);
}

// The objects that have the field in their records.
static std::vector<int> objects_with(int field) {
    go_to(dictionary_files[record_file], 2, dict_record::fld_id, field);
    std::vector<int> objects;
    while (next_of(dictionary_files[record_file], dict_record::fld_id, field))
        objects.push_back(get(dict.rec.data(), dict_record::obj_id));
    return objects;
}

static std::string object_called(int number) {
    dict.obj.fill(0);
    put(dict.obj.data(), dict_object::obj_id, static_cast<unsigned>(number));
    return get_object(0, 2) < 0 ? std::to_string(number)
                                : std::string(get(dict.obj.data(), dict_object::obj_name));
}

namespace {

struct other_definitions {
    std::set<int> left;             // by the objects that get a new version in this load
    std::set<std::string> waiting;  // objects of other programs that keep a field as it was
};

}  // namespace

// Whether others have the field as it was. Under an object of another program, only one that has had the
// field, too, and leaves that behind may change it.
static bool is_held_by_others(int field, const std::string& what, other_definitions& others) {
    const std::vector<int> holders = objects_with(field);
    const bool is_left =
        std::ranges::any_of(holders, [&](int holder) { return others.left.contains(holder); });
    for (const int holder : holders) {
        const std::string name = object_called(holder);
        if (name.starts_with(old_version_mark)) continue;
        if (!is_left) fail(what, "object '" + name + "' has another field of that name");
        others.waiting.insert(name);
    }
    return !holders.empty();
}

// The old version stands under the number 0 until the current one has another than it. Where logging is off,
// a load that was broken off leaves it so, and the next one comes here, too.
template <typename Record>
static void end_version(dictionary_file& file, Record& buffer, text_at name, be16_at id) {
    buffer.fill(0);
    if (!is_found(get_dict(file, 0, 2), file)) return;
    Record old = buffer;
    const std::string old_name(get(old.data(), name));
    put(buffer.data(), id, static_cast<unsigned>(leading_number(std::string_view(old_name).substr(1))));
    const bool has_begun = !is_found(get_dict(file, 0, 2), file);
    if (has_begun) put(old.data(), id, get(buffer.data(), id));
    buffer.fill(0);
    if (get_dict(file, 0, 2) < 0) fail(old_name);
    buffer = old;
    if ((has_begun ? upd_dict(file, 0) : del_dict(file, 0)) != 0) fail(old_name);
}

// Leaves a copy of the object or field in the buffer behind as its old version. The record itself gets a new
// number and stays in the buffer as the current one; its name is never missing.
template <typename Record>
static void begin_version(dictionary_file& file, Record& buffer, text_at name, be16_at id, be16_at old_id,
                          const std::string& what) {
    Record now = buffer, old = buffer;
    const unsigned number = static_cast<unsigned>(next_number(file, id, what)),
                   old_number = get(old.data(), id);
    const std::string old_name =
        old_version_mark + std::to_string(old_number) + "-" + std::string(get(old.data(), name));
    put(old.data(), name, std::string_view(old_name).substr(0, name.length));
    put(old.data(), id, 0u);
    if (ins_dict(file, 0, old.data()) != 0) fail(what);
    const auto read_again = [&] {
        buffer = now;
        if (get_dict(file, 0, 1) < 0) fail(what);
    };
    read_again();
    put(buffer.data(), id, number);
    put(buffer.data(), old_id, old_number);
    if (&file == &dictionary_files[object_file]) put(buffer.data(), dict_object::obj_recsize, 0u);
    store(file, true, what);
    end_version(file, buffer, name, id);
    read_again();
}

// Whether the object in the buffer names the same file.
static bool has_same_file(const object_layout& object) {
    const auto letter = [](std::uint8_t version) { return std::max<std::uint8_t>(version, ' '); };
    return get(dict.obj.data(), dict_object::obj_file) == strip_trail(std::string_view(object.file)) &&
           letter(get(dict.obj.data(), dict_object::obj_version)) ==
               letter(static_cast<std::uint8_t>(object.suffix));
}

// Whether the object in the buffer has begun a version that it never got: no other has the file of the one
// before.
static bool is_begun_version() {
    const auto now = dict.obj;
    if (get(now.data(), dict_object::obj_recsize) != 0) return false;
    put(dict.obj.data(), dict_object::obj_id, get(now.data(), dict_object::obj_old_id));
    const bool is_begun =
        is_found(get_object(0, 2), dictionary_files[object_file]) &&
        get(dict.obj.data(), dict_object::obj_file) == get(now.data(), dict_object::obj_file) &&
        get(dict.obj.data(), dict_object::obj_version) == get(now.data(), dict_object::obj_version);
    dict.obj = now;
    return is_begun;
}

static bool is_same(const std::uint8_t* record, const object_field& field) {
    return get(record, dict_field::fld_desc) == field.desc &&
           get(record, dict_field::fld_size) == field.size &&
           get(record, dict_field::fld_occurs) == field.occurs &&
           get(record, dict_field::fld_type) == field.type;
}

// --- what the program says

static void fill_field(std::uint8_t* to, const table_view& program, const object_field& field,
                       const std::string& what) {
    put(to, dict_field::fld_size, field.size);
    put(to, dict_field::fld_desc, field.desc);
    put(to, dict_field::fld_occurs, field.occurs);
    put(to, dict_field::fld_type, field.type);
    put(to, dict_field::fld_flags,
        program.get(field.field, field_rec::f_flags) &
            (field_rec::upper_case | field_rec::lower_case | field_rec::right_justify));
    const std::string_view column = program.text(program.get(field.field, field_rec::f_dbname));
    put(to, dict_field::fld_col_name, fitting(column, dict_field::fld_col_name, what));
}

// Empty for none; the dictionary then keeps the one that it has.
static std::string_view drill_text(const table_view& program, const object_field& field) {
    return program.text(program.get(field.field, field_rec::f_drill));
}

static void fill_object(std::uint8_t* to, const table_view& program, const object_layout& object) {
    put(to, dict_object::obj_recsize, static_cast<unsigned>(object.record_size));
    put(to, dict_object::obj_file, fitting(object.file, dict_object::obj_file, name_of(object)));
    put(to, dict_object::obj_version, static_cast<std::uint8_t>(object.suffix));
    put(to, dict_object::obj_type, static_cast<std::uint8_t>(object.file_type));
    put(to, dict_object::obj_sep, static_cast<std::uint8_t>(object.separator));
    put(to, dict_object::obj_filler1, program.get(object.link, object_rec::o_indexed) ? 'Y' : 0);
}

// The fields are given by their numbers in the dictionary.
static std::array<std::uint8_t, dict_key::size> make_key(int object, const object_key& key,
                                                         const std::map<std::uint32_t, int>& fields) {
    std::array<std::uint8_t, dict_key::size> record{};
    std::uint8_t* to = record.data();
    const int flags = (key.flags & key_rec::unique ? 0 : dict_key::duplicates) |
                      (key.flags & key_rec::database_only ? dict_key::database_only : 0) |
                      (key.flags & key_rec::compressed ? dict_key::compressed : 0);
    put(to, dict_key::obj_id, static_cast<unsigned>(object));
    put(to, dict_key::index_no, static_cast<unsigned>(key.number));
    put(to, dict_key::key_flags, static_cast<unsigned>(flags));
    put(to, dict_key::num_fields, static_cast<unsigned>(key.parts.size()));
    for (int part = 0; part < dict_key::most_parts; ++part) {
        const bool in_use = part < static_cast<int>(key.parts.size());
        if (in_use)
            put(to, dict_key::k_fld_id(part), static_cast<unsigned>(fields.at(key.parts[part].field)));
        put(to, dict_key::k_desc_flag(part), in_use && key.parts[part].descending ? 'Y' : ' ');
    }
    return record;
}

// --- entering it

// Enters a field and returns its number.
static int store_field(const table_view& program, const object_layout& object, const object_field& field,
                       other_definitions& others) {
    const std::string what = name_of(object, field);
    fitting(field.name, dict_field::fld_name, what);
    const bool exists = find_field(field.name);
    if (exists && !is_same(dict.fld.data(), field) &&
        is_held_by_others(get(dict.fld.data(), dict_field::fld_id), what, others))
        begin_version(dictionary_files[field_file], dict.fld, dict_field::fld_name, dict_field::fld_id,
                      dict_field::fld_old_id, what);
    auto record = dict.fld;
    if (!exists) {
        const int number = next_number(dictionary_files[field_file], dict_field::fld_id, what);
        record.fill(0);
        put(record.data(), dict_field::fld_name, field.name);
        put(record.data(), dict_field::fld_id, static_cast<unsigned>(number));
    }
    const int number = get(record.data(), dict_field::fld_id);
    fill_field(record.data(), program, field, what);
    put_change(record.data(), dict_field::fld_date, dict_field::fld_time, dict_field::fld_user);
    dict.fld = record;
    store(dictionary_files[field_file], exists, what);
    if (const std::string_view text = drill_text(program, field); !text.empty()) {
        const bool has_text = find_drill_text(number);
        put(dict.doc.data(), dict_documentation::doc_line, fitting(text, dict_documentation::doc_line, what));
        store(dictionary_files[documentation_file], has_text, what);
    }
    return number;
}

// Enters an object whose layout and keys are not there.
static void store_object(const table_view& program, const object_layout& object, other_definitions& others) {
    const std::string what = name_of(object);
    const bool exists = find_object(object.name);
    auto record = dict.obj;
    if (!exists) {
        const int number = next_number(dictionary_files[object_file], dict_object::obj_id, what);
        record.fill(0);
        put(record.data(), dict_object::obj_name, fitting(object.name, dict_object::obj_name, what));
        put(record.data(), dict_object::obj_id, static_cast<unsigned>(number));
    }
    fill_object(record.data(), program, object);
    put_change(record.data(), dict_object::obj_date, dict_object::obj_time, dict_object::obj_user);
    if (!exists) {  // first, so that the next load knows whose the rest is when this one is broken off
        dict.obj = record;
        put(dict.obj.data(), dict_object::obj_recsize, 0u);
        store(dictionary_files[object_file], false, what);
    }
    const int number = get(record.data(), dict_object::obj_id);

    std::map<std::uint32_t, int> fields;
    for (const auto& field : object.fields) {
        fields[field.field] = store_field(program, object, field, others);
        put(dict.rec.data(), dict_record::obj_id, static_cast<unsigned>(number));
        put(dict.rec.data(), dict_record::fld_id, static_cast<unsigned>(fields[field.field]));
        put(dict.rec.data(), dict_record::rec_offset, field.offset);
        store(dictionary_files[record_file], false, name_of(object, field));
    }
    for (const auto& key : object.keys) {
        dict.key = make_key(number, key, fields);
        store(dictionary_files[key_file], false, what + ", key " + std::to_string(key.number));
    }
    find_object(object.name);  // other objects were looked at meanwhile
    dict.obj = record;
    store(dictionary_files[object_file], true, what);
}

static bool has_field(const table_view& program, const object_field& field, int number) {
    if (!find_field(number)) return false;
    if (const std::string_view text = drill_text(program, field); !text.empty())
        if (!find_drill_text(number) || get(dict.doc.data(), dict_documentation::doc_line) != text)
            return false;
    auto wanted = dict.fld;
    fill_field(wanted.data(), program, field, "");
    return wanted == dict.fld && get(dict.fld.data(), dict_field::fld_name) == field.name;
}

// Whether all of the object is there already: then no compiler needs to be disturbed.
static bool has_object(const table_view& program, const object_layout& object) {
    if (!find_object(object.name)) return false;
    auto wanted = dict.obj;
    fill_object(wanted.data(), program, object);
    if (wanted != dict.obj) return false;
    const int number = get(dict.obj.data(), dict_object::obj_id);

    std::map<std::uint32_t, int> fields;
    go_to(dictionary_files[record_file], 1, dict_record::obj_id, number);
    for (const auto& field : object.fields) {
        if (!next_of(dictionary_files[record_file], dict_record::obj_id, number) ||
            get(dict.rec.data(), dict_record::rec_offset) != field.offset)
            return false;
        const int id = fields[field.field] = get(dict.rec.data(), dict_record::fld_id);
        if (!has_field(program, field, id)) return false;
    }
    if (next_of(dictionary_files[record_file], dict_record::obj_id, number)) return false;

    go_to(dictionary_files[key_file], 1, dict_key::obj_id, number);
    for (const auto& key : object.keys)
        if (!next_of(dictionary_files[key_file], dict_key::obj_id, number) ||
            dict.key != make_key(number, key, fields))
            return false;
    return !next_of(dictionary_files[key_file], dict_key::obj_id, number);
}

namespace {

// Loads take turns: each gives out the next free numbers and removes fields that no object has.
class load_turn {
  public:
    load_turn() {
        const std::string path = dictionary_files[object_file].path(dictname[0]) + ".dat";
        const io_call open{.op = io_op::open, .mode = dict_mode[0] | mode_lock, .path = path};
        const auto start = std::chrono::steady_clock::now();
        bool told = false;
        const auto take = [&] {
            if ((handle = io_binary(open)) >= 0) return 0;
            if (!told && std::chrono::steady_clock::now() - start > std::chrono::seconds(1)) {
                std::fprintf(stderr, "zordict: waiting for another program that has locked '%s'\n",
                             path.c_str());
                told = true;
            }
            errno = iserrno;
            return -1;
        };
        if (!wait_for_lock(take, std::chrono::minutes(5))) fail("'" + path + "'");
    }
    ~load_turn() {
        // Records that were read stay locked behind the transaction, and the next load needs them.
        for (auto& file : dictionary_files)
            if (file.in[0].handle >= 0)
                io_gen_ob({.op = io_op::release, .mode = dict_mode[0], .handle = file.in[0].handle},
                          file.layout);
        io_binary({.op = io_op::close, .mode = dict_mode[0], .handle = handle});
    }
    load_turn(const load_turn&) = delete;
    load_turn& operator=(const load_turn&) = delete;

  private:
    int handle;
};

}  // namespace

// Its file has the keys of before, and opens with them or the first of them. The two number their fields
// differently.
static bool opens_with_keys_of(const object_layout& old, const object_layout& object) {
    const auto place = [](const object_layout& layout, const object_key_part& part) {
        const object_field* const field = layout.find(part.field);
        return std::pair(field ? field->offset : -1, part.descending);
    };
    return object.file_type != 'I' || std::ranges::all_of(object.keys, [&](const object_key& key) {
               if (key.flags & key_rec::database_only) return true;
               const auto before = std::ranges::find(old.keys, key.number, &object_key::number);
               return before != old.keys.end() && !((before->flags ^ key.flags) & key_rec::unique) &&
                      std::ranges::equal(before->parts, key.parts, {}, std::bind_front(place, std::cref(old)),
                                         std::bind_front(place, std::cref(object)));
           });
}

static void replace_objects(const table_view& program, const std::vector<object_layout>& objects,
                            loaded_objects& loaded) {
    end_version(dictionary_files[object_file], dict.obj, dict_object::obj_name, dict_object::obj_id);
    end_version(dictionary_files[field_file], dict.fld, dict_field::fld_name, dict_field::fld_id);
    std::set<int> left;
    for (const auto& object : objects) {
        if (!find_object(object.name)) continue;
        if (!is_begun_version() && !has_same_file(object)) {
            begin_version(dictionary_files[object_file], dict.obj, dict_object::obj_name, dict_object::obj_id,
                          dict_object::obj_old_id, name_of(object));
            continue;
        }
        if (get(dict.obj.data(), dict_object::obj_recsize) != 0) {
            const dictionary_layout old = gen_ob_dict(object.name);
            if (old.fault == layout_fault::none &&
                !(has_same_record(old.layout, object) && opens_with_keys_of(old.layout, object)))
                loaded.changed.push_back(object.name);
        }
        find_object(object.name);
        put(dict.obj.data(), dict_object::obj_recsize, 0u);
        store(dictionary_files[object_file], true, name_of(object));
        forget_layout(get(dict.obj.data(), dict_object::obj_id), left, name_of(object));
    }
    other_definitions others;
    for (const auto& object : objects)
        if (find_object(object.name) && is_begun_version())
            others.left.insert(get(dict.obj.data(), dict_object::obj_old_id));
    for (const auto& object : objects) store_object(program, object, others);
    loaded.waiting = {others.waiting.begin(), others.waiting.end()};
    // Fields that no object has any more were part of an old layout.
    for (const int field : left) {
        if (!objects_with(field).empty()) continue;
        if (find_field(field) && del_dict(dictionary_files[field_file], 0) != 0)
            fail("field " + std::to_string(field));
        if (find_drill_text(field) && del_dict(dictionary_files[documentation_file], 0) != 0)
            fail("field " + std::to_string(field));
    }
}

static void remove_files(const dictionary_place& place, const std::vector<dictionary_file*>& files) {
    const scoped_value<int> kept_iserrno(iserrno);
    for (dictionary_file* file : files) {
        const std::string path = file->path(place.path);
        io_gen_ob({.op = io_op::erase, .mode = place.mode, .path = path}, file->layout);
    }
}

static bool is_empty(dictionary_file& file, const std::string& path, io_mode mode) {
    const scoped_value<int> kept_iserrno(iserrno);
    const int handle = open_dictionary_file(file, path, mode | mode_read_only);
    if (handle < 0) return false;
    io_call call{.op = io_op::read, .mode = mode | mode_first, .handle = handle, .key = 1};
    call.record = file.buffer;
    const bool has_record = io_gen_ob(call, file.layout) >= 0;
    io_gen_ob({.op = io_op::close, .mode = mode, .handle = handle}, file.layout);
    return !has_record;
}

// Where a run was killed, the next one makes what is missing beside the empty files.
void create_dictionary(const std::string& name) {
    const dictionary_place place = place_dictionary(name);
    std::vector<dictionary_file*> made;
    for (dictionary_file& file : dictionary_files) {
        const std::string path = file.path(place.path);
        const int handle = open_dictionary_file(file, path, place.mode | mode_create | mode_keep);
        const bool is_last = &file == &dictionary_files.back();
        if (handle < 0 && iserrno == EEXIST && (!is_last || !made.empty()) &&
            is_empty(file, path, place.mode))
            continue;
        if (handle < 0) {
            remove_files(place, made);
            fail("'" + path + "'");
        }
        made.push_back(&file);
        io_gen_ob({.op = io_op::close, .mode = place.mode, .handle = handle}, file.layout);
    }
}

// A power cut can leave zeros in a program.
static bool is_sound(const object_layout& object) {
    const auto has_field = [&](const object_key_part& part) { return object.find(part.field) != nullptr; };
    return !object.name.empty() && !object.fields.empty() &&
           std::ranges::all_of(object.fields,
                               [](const object_field& field) {
                                   return !field.name.empty() && field.size > 0 && field.occurs > 0 &&
                                          field.size == bytesize(field.desc);
                               }) &&
           std::ranges::all_of(object.keys, [&](const object_key& key) {
               return !key.parts.empty() && std::ranges::all_of(key.parts, has_field);
           });
}

loaded_objects load_dictionary(const table_view& program) {
    std::vector<object_layout> objects;
    int listed = 0;
    for (const auto link : table_list(program, program.header(op_header::h_objects), object_rec::o_next)) {
        ++listed;
        const bool is_own = static_cast<std::int16_t>(program.get(link, object_rec::o_dictno)) < 0;
        if (!is_own) continue;
        objects.push_back(read_layout(program, link));
        if (!is_sound(objects.back())) throw bad_table_link(link);
    }
    if (listed != program.header(op_header::h_nobjects)) throw bad_table_link(op_header::h_objects.at);
    const load_turn turn;
    loaded_objects loaded{.count = static_cast<int>(objects.size())};
    std::erase_if(objects, [&](const auto& object) { return has_object(program, object); });
    if (objects.empty()) return loaded;
    // Where logging is off, nothing takes back the half of a change that a Ctrl-C would leave.
    const held_signals ending{SIGHUP, SIGINT, SIGQUIT, SIGTERM};
    if (begin_trans() != 0) fail("transaction");
    const io_mode before = dict_mode[0];
    if (in_a_trans()) dict_mode[0] |= mode_in_trans | mode_lock;
    try {
        replace_objects(program, objects, loaded);
    } catch (...) {
        rollback_trans();
        dict_mode[0] = before;
        throw;
    }
    dict_mode[0] = before;
    if (commit_trans() != 0) fail("transaction");
    return loaded;
}
