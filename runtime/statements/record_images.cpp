// INITIALISE, SAVE, PUSH, RESTORE and POP: an object's record as a whole, with a choice of fields.
#include <cstring>

#include "lib/program_hooks.h"
#include "lib/table/operations.h"
#include "lib/values/stored_values.h"
#include "runtime/field_addressing.h"
#include "runtime/select/row_keeper.h"
#include "runtime/statements/statements.h"

static bool is_listed(op_link list, op_link field) {
    for (; list != 0; list = table_get(list, fldlist_rec::fl_next))
        if (table_get(list, fldlist_rec::fl_field) == field) return true;
    return false;
}

static void make_empty(object_info& object, const object_field& field) {
    set_null_val(object.record() + field.offset, field.desc, field.type, field.occurs);
}

// Applies a change to the listed fields, or to all others.
template <class Change>
static void for_fields(const object_info& object, op_link list, bool listed, Change change) {
    if (listed) {
        for (; list != 0; list = table_get(list, fldlist_rec::fl_next))
            change(field_in(object, table_get(list, fldlist_rec::fl_field)));
    } else {
        for (const object_field& field : object.layout.fields)
            if (!is_listed(list, field.field)) change(field);
    }
}

static void initialise(object_info& object, op_link list, bool listed) {
    for_fields(object, list, listed, [&](const object_field& field) { make_empty(object, field); });
}

static void copy_back(object_info& object, const std::vector<std::uint8_t>& image, op_link list,
                      std::uint16_t flags) {
    if (list == 0) {
        if (!(flags & op_object_operands::leaving_all))
            std::memcpy(object.record(), image.data(), image.size());
        return;
    }
    for_fields(object, list, (flags & op_object_operands::listed_fields) != 0,
               [&](const object_field& field) {
                   std::memcpy(object.record() + field.offset, image.data() + field.offset,
                               static_cast<std::size_t>(field.width()));
               });
}

// To the loops and steps around it that is one more read: a total's record made empty in front of its group
// leaves the group its values.
static void note_change(object_info& object, const std::vector<std::uint8_t>& before) {
    row_keeper::note_read(object.record(), before.size(), object.record(), before.data());
    copyout(object);
}

static std::vector<std::uint8_t> image_of(object_info& object) {
    return {object.record(), object.record() + object.layout.record_size};
}

void init_record(op_link link, op_link leaving) {
    object_info& object = object_at(link);
    const std::vector<std::uint8_t> before = image_of(object);
    initialise(object, leaving, false);
    note_change(object, before);
}

void save_record(op_link link, std::uint16_t push) {
    object_info& object = object_at(link);
    (push ? object.pushed_images.emplace_back() : object.saved_image) = image_of(object);
}

void rest_record(op_link link, op_link fields, std::uint16_t flags) {
    object_info& object = object_at(link);
    const bool pushed = (flags & op_object_operands::pushed) != 0;
    const bool has_image = pushed ? !object.pushed_images.empty() : !object.saved_image.empty();
    const std::vector<std::uint8_t> before = image_of(object);
    if (has_image)
        copy_back(object, pushed ? object.pushed_images.back() : object.saved_image, fields, flags);
    else
        initialise(object, fields, (flags & op_object_operands::listed_fields) != 0);
    row_keeper::renew([&] { note_change(object, before); });
    if (pushed && has_image) object.pushed_images.pop_back();
}
