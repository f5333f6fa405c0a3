/*
 * Prints records of the loaded table, or plain memory, to standard output for somebody at a
 * debugger. Each list has a static place of its own: a call with a place sets it and hands over to
 * its partner ending in 1, which prints the record there and moves the place to the next link.
 * Repeating the partner walks the list, and only the caller sees where it ends. Output is flushed
 * in every printing call, because the process may stand still right afterwards.
 */
#include "runtime/program/table_dump.h"

#include <unistd.h>

#include <cstdio>
#include <vector>

#include "runtime/program/program_state.h"

static op_link screen_at, field_at, object_at_link, join_at, entry_at, header_entry_at;
static const std::uint8_t* memory_at;

// Addresses in the table count as links.
static op_link as_link(std::size_t place) {
    // With the table loaded at 0x5000, both 0x5040 and 0x40 give the link 0x40; what lies below
    // the table's start is taken for a link already.
    const auto start = reinterpret_cast<std::size_t>(head);
    return static_cast<op_link>(place >= start ? place - start : place);
}

// Returns the value that it prints, so that a caller can show a link and step along it in one go;
// 64 appears as 0x40 (64).
template <class Field>
static unsigned shown(const char* name, const std::uint8_t* record, Field member) {
    const unsigned value = get(record, member);
    std::printf("%s = 0x%x (%u)\n\r", name, value, value);
    return value;
}

static void show_name(const char* name, std::string_view text) {
    std::printf("%s = '%.*s'\n\r", name, static_cast<int>(text.size()), text.data());
}

void _show_head() {
    shown("h_fields", head, op_header::h_fields);
    shown("h_screens", head, op_header::h_screens);
    shown("h_objects", head, op_header::h_objects);
    shown("h_text", head, op_header::h_text);
    std::fflush(stdout);
}

// The record is fetched before s_next replaces screen_at. A next link of 0 leads to the table's
// start, not to a screen: begin again with _show_s then.
void _show_s1() {
    const std::uint8_t* const record = table_at(screen_at);
    show_name("s_name", table_text(get(record, screen_rec::s_name)));
    std::printf("s_base = %d\n\rs_occurs = %d\n\r", get(record, screen_rec::s_base),
                get(record, screen_rec::s_occurs));
    screen_at = shown("s_next", record, screen_rec::s_next);
    std::fflush(stdout);
}
void _show_s(std::size_t place) {
    screen_at = as_link(place);
    _show_s1();
}

void _show_f1() {
    const std::uint8_t* const record = table_at(field_at);
    show_name("f_name", table_text(get(record, field_rec::f_name)));
    field_at = shown("f_next", record, field_rec::f_next);
    shown("f_join", record, field_rec::f_join);
    // The casts bring back the sign of the 16-bit numbers: 0xFFFF prints as -1.
    std::printf(
        "f_fldid = %u\n\rf_dictno = %d\n\rf_ldictno = %d\n\rf_occurs = %d\n\rf_addr = 0x%x\n\r"
        "f_flags = 0x%x\n\r",
        get(record, field_rec::f_fldid), static_cast<std::int16_t>(get(record, field_rec::f_dictno)),
        static_cast<std::int16_t>(get(record, field_rec::f_ldictno)), get(record, field_rec::f_occurs),
        get(record, field_rec::f_addr), get(record, field_rec::f_flags));
    std::fflush(stdout);
}
void _show_f(std::size_t place) {
    field_at = as_link(place);
    _show_f1();
}

// Joins two sources: the record in the table, and the object's run-time state with its descriptor,
// index and flags. Both are fetched before o_next moves the place on.
void _show_ob1() {
    const std::uint8_t* const record = table_at(object_at_link);
    const object_info& object = object_at(object_at_link);
    show_name("o_name", table_text(get(record, object_rec::o_name)));
    object_at_link = shown("o_next", record, object_rec::o_next);
    std::printf("o_record = 0x%x\n\r", get(record, object_rec::o_record));
    shown("o_fldobj", record, object_rec::o_fldobj);
    shown("o_keylist", record, object_rec::o_keylist);
    std::printf("o_fd = %d\n\ro_index = %d\n\ro_flags = 0x%x\n\r", object.o_fd, object.o_index,
                object.o_flags);
    show_name("o_file", object.name ? *object.name : object.layout.file);
    const int type = get(record, object_rec::o_filtype);
    std::printf("o_filtype = '%c' (0x%x)\n\ro_recsize = 0x%x\n\r", type, type,
                get(record, object_rec::o_recsize));
    std::fflush(stdout);
}
void _show_ob(std::size_t place) {
    object_at_link = as_link(place);
    _show_ob1();
}

void _show_fo1() {
    const std::uint8_t* const record = table_at(join_at);
    shown("fo_object", record, fldobj_rec::fo_object);
    shown("fo_field", record, fldobj_rec::fo_field);
    shown("fo_join", record, fldobj_rec::fo_join);
    join_at = shown("fo_fldobj", record, fldobj_rec::fo_fldobj);
    std::printf("fo_offs = %u\n\r", get(record, fldobj_rec::fo_offs));
    std::fflush(stdout);
}
void _show_fo(std::size_t place) {
    join_at = as_link(place);
    _show_fo1();
}

// Serves two lists whose records have the same layout. Each caller stores the returned link as its
// own place, so that the two walks don't disturb each other.
static op_link show_entry(op_link entry, const char* field, const char* next) {
    const std::uint8_t* const record = table_at(entry);
    shown(field, record, fldlist_rec::fl_field);
    const op_link following = shown(next, record, fldlist_rec::fl_next);
    std::fflush(stdout);
    return following;
}
void _show_fl1() {
    entry_at = show_entry(entry_at, "fl_field", "fl_next");
}
void _show_fl(std::size_t place) {
    entry_at = as_link(place);
    _show_fl1();
}
void _show_hfl1() {
    header_entry_at = show_entry(header_entry_at, "hfl_field", "hfl_next");
}
void _show_hfl(std::size_t place) {
    header_entry_at = as_link(place);
    _show_hfl1();
}

// --- memory ---

static void show_number(unsigned value) {
    std::printf("0x%x (%u)\r\n", value, value);
    std::fflush(stdout);
}
// The high byte comes first: the bytes 01 02 print as 0x102 (258).
void _show_u2(const std::uint8_t* place) {
    show_number(get_be16(place));
}
void _show_u4(const std::uint8_t* place) {
    show_number(get_be32(place));
}
// Follows a three-byte link and prints what it leads to as text, which must therefore end in a
// zero byte.
void _show_a(const std::uint8_t* place) {
    const op_link link = get_be24(place);
    show_number(link);
    const std::uint8_t* const text = table_at(link);
    std::printf("0x%lx '%s'\r\n", reinterpret_cast<unsigned long>(text), reinterpret_cast<const char*>(text));
    std::fflush(stdout);
}

void _show_x1() {
    const std::uint8_t* const place = memory_at;
    memory_at += 4;
    if (reinterpret_cast<std::size_t>(place) % 4 != 0)
        std::printf("Address not on a long boundary\r\n");
    else
        std::printf("0x%lx", static_cast<unsigned long>(get_be32(place)));
    std::fflush(stdout);
}
void _show_x(const std::uint8_t* place) {
    memory_at = place;
    _show_x1();
}

// Goes on from the same place as _show_x1, so the two can be mixed. A space, being below 0x21,
// prints as 0x20, and from 0x80 on the sign carries over: that byte prints as 0xffffff80.
void _show_c1() {
    for (int i = 0; i < 4; ++i) {
        const auto character = static_cast<signed char>(*memory_at++);
        if (character >= 0x21 && character <= 0x7E)
            std::printf("%c ", character);
        else
            std::printf("0x%x ", static_cast<unsigned>(int{character}));
    }
    std::fflush(stdout);
}
void _show_c(const std::uint8_t* place) {
    memory_at = place;
    _show_c1();
}

// Counts the descriptors that are still free, not those in use: it copies standard input until dup
// fails, then closes the copies. With standard input closed the first dup fails, and the result is
// 0.
int _count_fds() {
    std::vector<int> copies;
    for (int copy = dup(STDIN_FILENO); copy >= 0; copy = dup(STDIN_FILENO)) copies.push_back(copy);
    for (const int copy : copies) close(copy);
    return static_cast<int>(copies.size());
}
