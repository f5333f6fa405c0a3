// Where fields are stored, and how the copies of one field in several objects' records are kept equal.
//
// 1. A field has one storage: in the data area, or in the running routine's locals. Where it also
//    belongs to an object, the object's record buffer holds a copy, or is that storage.
// 2. `field_addr` leaves the element it addressed in `curr_sub`, and `join_field` copies that
//    element. Whoever evaluates anything between the two keeps `curr_sub`.
// 3. After an assignment one element is copied, after a read whole fields.
// 4. An object with NO-JOINS keeps its record apart: nothing is copied into or out of it.
#pragma once

#include "dbaccess/dbaccess.h"
#include "lib/values/column_type.h"
#include "runtime/select/row_keeper.h"
#include "runtime/statements/key_spec.h"

extern std::int16_t curr_sub;      // element last addressed, from 0
extern std::int16_t no_sub_error;  // a subscript out of bounds takes the first element without a report

// The field being validated against a file: its value as entered stands in for the stored one.
extern op_link lu_fld;  // field_rec
extern op_link lu_ob;   // object_rec; 0 for any
extern const void* lu_addr;
extern field_desc lu_desc;

// `field` is a field_rec, `subscript` a chain giving the element from 1 (0: the first), `object` the
// object_rec that the program named before the field (0: none).
std::uint8_t* field_addr(std::uint8_t* base, op_link field, op_link subscript, op_link object);
std::uint8_t* field_addr_ex(std::uint8_t* base, op_link field, op_link object, op_link subscript,
                            int element);
// An element, from 1, of the array at `base`. One out of bounds is reported.
std::uint8_t* element_addr(std::uint8_t* base, op_link field, long element);

// Where a field stands in a routine's locals.
std::uint8_t* local_storage(scr_frame& frame, op_link field);

// The element `curr_sub` was assigned: brings the other records that hold the field up to date. The loops
// around learn that it stays.
void join_field(op_link field, op_link object);
// The same where the user has entered a value. Beforehand the field had these bytes, all elements.
void join_entered(op_link field, op_link object, const std::vector<std::uint8_t>& before);
std::vector<std::uint8_t> bytes_of(op_link field, op_link object);
// The program has stored its fields in the object's record, or those of the list. In the next section, loops
// around it that show this record go on with these, and others have their own values again. `before` is the
// record as the program has last seen it.
void note_stored_fields(object_info& object, op_link fields, std::span<const std::uint8_t> before);
// The same where a screen has changed the record: what it has left alone, a loop may have assigned.
void note_changed_fields(const object_info& object, std::span<const std::uint8_t> before,
                         std::span<const std::uint8_t> now);
// The same where the file has refused them: loops that show another record have their own values again also
// behind what sets these back, and to those that show this one nothing has happened.
void note_refused_fields(object_info& object, op_link fields, std::vector<std::uint8_t> record);
// Appends where a value of the field goes: its storage, and its copies in other records.
void field_places(op_link field, op_link object, std::vector<std::uint8_t*>& places);
const row_fields& fields_of_row(const object_info& object);  // the whole record, for an EXTRACT
const row_fields& fields_of_records();                       // of all the program's objects
// A record was read into the object's buffer: brings the other records that share fields with it up to date.
void copyout(object_info& object);
void copyout_fl(object_info& object, op_link fields);  // field list; 0: as copyout
// A record in the fields comes back later with what the loops around knew of it. One that was taken outside
// of them counts as assigned.
record_image image_of_fields(const object_info& object);
void put_back(object_info& object, const record_image& image);
// The same in parts, and behind the last one the other records' copies.
void put_back_part(object_info& object, const record_image& image, int offset, std::size_t size);
void copy_put_back(object_info& object);
// What has come into the fields since then is another record's: to the loops around it is one more read.
void count_as_read(object_info& object, const record_image& before);

// The first key part whose value its field can't hold, such as "B-1000" in five characters: no record has
// that key.
struct key_misfit {
    int part = -1;  // none
    double number = 0;

    bool exists() const { return part >= 0; }
    bool is_within(int parts) const { return exists() && (parts <= 0 || part < parts); }  // 0: all
};

// Keys of an index_spec, assembled in `altrec`. A value without room becomes what an assignment leaves of it.
key_misfit movekeys(const key_spec& spec);
// Makes that the place in the index where the value itself would stand: behind the key in `altrec`, or before
// it.
bool stands_behind(const key_spec& spec, const key_misfit& misfit);
void key2field(const key_spec& spec);  // the leading parts back into their fields
// Fills a part that a search leaves open with what the object's file sorts first or last.
void fill_key_part(const object_info& object, const object_key_part& part, bool last);
// Whether `altrec` has the values of the record on the current key; without a record, of the program's
// fields.
bool is_same(const object_info& object, int parts, const std::uint8_t* record = nullptr);

// The first field of a list that has this name and a storage; 0 for none.
op_link field_named(op_link first, std::string_view name);

// A field by parts, for those that copy or compare it.
inline int element_size(op_link field) {
    return table_get(field, field_rec::f_size);
}
inline int element_count(op_link field) {
    return table_get(field, field_rec::f_occurs);
}
inline field_desc descriptor(op_link field) {
    return table_get(field, field_rec::f_desc);
}
inline column_type type_letter(op_link field) {
    return table_get(field, field_rec::f_type);
}
