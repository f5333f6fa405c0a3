// The objects of loaded programs: their layouts, decoded from the compiled program, and their state at the
// start.
#include "dbaccess/object_info.h"

#include <algorithm>
#include <cstring>

#include "dbaccess/dbaccess.h"
#include "dbaccess/record_layer.h"
#include "lib/program_hooks.h"
#include "lib/table/table_view.h"

std::vector<db_program*> db_programs;
db_program* db_current = nullptr;

const object_field* object_layout::find(std::uint32_t field) const {
    const auto found =
        std::find_if(fields.begin(), fields.end(), [=](const auto& f) { return f.field == field; });
    return found == fields.end() ? nullptr : &*found;
}

static object_field read_field(const table_view& table, std::uint32_t join) {
    const std::uint32_t link = table.get(join, fldobj_rec::fo_field);
    return {.field = link,
            .name = table.text(table.get(link, field_rec::f_name)),
            .offset = table.get(join, fldobj_rec::fo_offs),
            .size = table.get(link, field_rec::f_size),
            .occurs = table.get(link, field_rec::f_occurs),
            .desc = table.get(link, field_rec::f_desc),
            .type = table.get(link, field_rec::f_type)};
}

static object_key read_key(const table_view& table, std::uint32_t link) {
    object_key key{
        .number = table.get(link, key_rec::number), .flags = table.get(link, key_rec::flags), .parts = {}};
    for (const auto part : table_list(table, table.get(link, key_rec::parts), key_part_rec::next))
        key.parts.push_back(
            {table.get(part, key_part_rec::field), table.get(part, key_part_rec::descending) != 0});
    return key;
}

object_layout read_layout(const table_view& table, std::uint32_t link) {
    object_layout object;
    object.link = link;
    object.name = table.text(table.get(link, object_rec::o_name));
    object.file = table.text(table.get(link, object_rec::o_file));
    object.record = table.get(link, object_rec::o_record);
    object.record_size = table.get(link, object_rec::o_recsize);
    object.flags = table.get(link, object_rec::o_flags);
    object.file_type = static_cast<char>(table.get(link, object_rec::o_filtype));
    object.suffix = static_cast<char>(table.get(link, object_rec::o_version));
    object.separator = static_cast<char>(table.get(link, object_rec::o_separator));
    if (object.record_size > io_max_record) throw bad_table_link(link);
    for (const auto join : table_list(table, table.get(link, object_rec::o_fldobj), fldobj_rec::fo_fldobj)) {
        object.fields.push_back(read_field(table, join));
        const auto& field = object.fields.back();
        if (field.offset + field.width() > object.record_size) throw bad_table_link(join);
    }
    for (const auto key : table_list(table, table.get(link, object_rec::o_keylist), key_rec::next))
        object.keys.push_back(read_key(table, key));
    return object;
}

std::uint8_t* object_info::record() const {
    return program->data + layout.record;
}

object_info& db_program::object(std::uint32_t link) {
    return objects.at(table->get(link, object_rec::o_number));
}

void load_objects(db_program& program) {
    const table_view& table = *program.table;
    program.objects = std::vector<object_info>(table.header(op_header::h_nobjects));
    for (const auto link : table_list(table, table.header(op_header::h_objects), object_rec::o_next)) {
        object_info& object = program.object(link);
        object.program = &program;
        object.layout = read_layout(table, link);
        object.o_flags = ob_no_record | object.layout.flags;
    }
}

const object_field& field_in(const object_info& object, std::uint32_t field) {
    if (const object_field* const found = object.layout.find(field)) return *found;
    execerror("Internal error in rec_offs");
}

int rec_offs(const object_info& object, std::uint32_t field) {
    return field_in(object, field).offset;
}

static field_choice read_choice(const object_info& object, std::uint32_t list) {
    field_choice choice;
    const table_view& table = *object.program->table;
    for (const auto element : table_list(table, list, field_use_rec::next)) {
        const std::uint32_t link = table.get(element, field_use_rec::field);
        choice.fields.push_back({link, table.get(element, field_use_rec::kind)});
        choice.ranges.push_back(field_in(object, link).range());
    }
    choice.with_keys = choice.ranges;
    for (const is_key_desc& key : object.keys)
        for (const is_key_part& part : std::span(key.part).first(key.parts))
            choice.with_keys.push_back(
                {static_cast<std::uint16_t>(part.start), static_cast<std::uint16_t>(part.length)});
    return choice;
}

const field_choice& chosen_fields(object_info& object, std::uint32_t list) {
    static const field_choice none;
    if (list == 0) return none;
    const auto known = object.choices.find(list);
    if (known != object.choices.end()) return known->second;
    return object.choices.emplace(list, read_choice(object, list)).first->second;
}

std::uint8_t* copy_fl_fields(object_info& object, std::uint32_t list, std::uint8_t* to,
                             const std::uint8_t* from) {
    if (list == 0)
        std::memcpy(to, from, object.layout.record_size);
    else
        io_merge(to, from, chosen_fields(object, list).ranges);
    return to;
}
