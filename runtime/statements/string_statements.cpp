// STRING edits an alpha field in place; SET copies the fields that two objects share.
#include <algorithm>
#include <cstring>

#include "lib/character_columns.h"
#include "lib/values/dates.h"
#include "lib/values/value_stack.h"
#include "runtime/dispatch.h"
#include "runtime/field_addressing.h"
#include "runtime/statements/statements.h"

namespace {

constexpr int longest_field = 32767;

// The field being edited. Positions count from 0.
struct edited_text {
    std::uint8_t* text;
    int length;
    std::uint8_t padding;

    // A text that ends early is filled with blanks up to where something new begins.
    void fill_before(int start) {
        for (int i = start; i > 0 && text[i - 1] == 0; --i) text[i - 1] = ' ';
    }
    void write(int at, std::string_view value) { std::copy(value.begin(), value.end(), text + at); }

    void insert(int at, std::string_view value) {
        const int added = static_cast<int>(value.size());
        const auto room = static_cast<std::size_t>(length - at - added);
        const std::size_t moved = fitting_text(text_view(text + at, length - at), room).size();
        std::memmove(text + at + added, text + at, moved);
        std::memset(text + at + added + moved, padding, room - moved);
        fill_before(at);
        write(at, value);
    }
    void remove(int from, int to) {
        std::memmove(text + from, text + to, static_cast<std::size_t>(length - to));
        std::memset(text + length - (to - from), padding, static_cast<std::size_t>(to - from));
    }
    void append(std::string_view value) {
        int end = length;
        while (end > 0 && (text[end - 1] == ' ' || text[end - 1] == 0)) --end;
        value = fitting_text(value, static_cast<std::size_t>(length - end));
        write(end, value);
        end += static_cast<int>(value.size());
        std::memset(text + end, padding, static_cast<std::size_t>(length - end));
    }
};

}  // namespace

// A position in the text, counted from 1; beyond the end of 32 bits counts as the end.
static int text_position(op_link chain) {
    proc(chain);
    if (sp < 0 || !is_numeric(st_desc[sp])) operror();
    const double position = stack[sp].number;
    sp = -1;
    return position > longest_field ? longest_field + 1 : double2long(position);
}

// The clause's text up to its first NUL, copied because it may be a part of the field itself.
static std::string_view clause_text(op_link chain, int length) {
    static char copy[longest_field];
    std::string_view value = chain_whole_text(chain);
    value = fitting_text(value, static_cast<std::size_t>(length));
    value = value.substr(0, value.find('\0'));
    std::copy(value.begin(), value.end(), copy);
    return {copy, value.size()};
}

static void apply_clause(edited_text& field, op_link clause) {
    const std::uint8_t* const record = table_at(clause);
    const op_link value = get(record, string_clause_rec::value), at = get(record, string_clause_rec::at),
                  to = get(record, string_clause_rec::to);
    std::string_view text = value ? clause_text(value, field.length) : std::string_view{};
    const int start = at ? text_position(at) : 1;
    if (start > field.length) return;
    const int end = to ? std::min(text_position(to), field.length) : 0;
    if (to && (end < start || end < 1)) return;
    const int from = std::max(start - 1, 0);
    const std::string_view fitting = fitting_text(text, static_cast<std::size_t>(field.length - from));

    switch (get(record, string_clause_rec::kind)) {
        case string_clause_rec::inserting: return field.insert(from, fitting);
        case string_clause_rec::replacing: field.fill_before(from); return field.write(from, fitting);
        case string_clause_rec::deleting:
            if (to || start >= 1) field.remove(from, to ? end : start);
            return;
        case string_clause_rec::append: return field.append(text.substr(0, text.find_last_not_of(' ') + 1));
        default: operror();
    }
}

// The statement keeps 16 bits of the object that was named before the field. Of the few objects that hold the
// field, that tells which.
static op_link named_object(op_link field, std::uint16_t low) {
    if (low == 0) return 0;
    for (const auto join : table_list(prg->table, table_get(field, field_rec::f_join), fldobj_rec::fo_join)) {
        const op_link object = table_get(join, fldobj_rec::fo_object);
        if ((object & 0xFFFF) == low) return object;
    }
    return 0;
}

void proc_string(op_link field, op_link subscript, op_link clauses, std::uint16_t object_low) {
    const op_link object = named_object(field, object_low);
    const bool is_string = type_letter(field) == column_type::string;
    std::uint8_t* const text = field_addr(nullptr, field, subscript, object);
    const std::int16_t element = curr_sub;

    edited_text edited{text, element_size(field), static_cast<std::uint8_t>(is_string ? 0 : ' ')};
    for (const auto clause : table_list(prg->table, clauses, string_clause_rec::next))
        apply_clause(edited, clause);
    for (int i = edited.length; is_string && i > 0 && (text[i - 1] == ' ' || text[i - 1] == 0); --i)
        text[i - 1] = 0;

    curr_sub = element;
    join_field(field, object);
}

// --- SET of corresponding fields

static void copy_whole_field(const object_field& field, std::uint8_t* to, op_link target, op_link source) {
    const std::uint8_t* const from = field_addr(nullptr, field.field, 0, source);
    if (from != to) std::memcpy(to, from, static_cast<std::size_t>(field.width()));
    for (curr_sub = 0; curr_sub < field.occurs; ++curr_sub) join_field(field.field, target);
    curr_sub = 0;
}

void set_corr(op_link target, op_link source) {
    if (target == 0 || source == 0) {  // from or to the program's own fields
        for (const object_field& field : object_at(target ? target : source).layout.fields)
            if (const std::uint32_t place = table_get(field.field, field_rec::f_addr))
                copy_whole_field(field, target ? field_addr(nullptr, field.field, 0, target) : dhead + place,
                                 target, source);
        return;
    }
    // Records that share fields mostly have them in the same order.
    const auto& candidates = object_at(source).layout.fields;
    std::size_t next = 0;
    for (const object_field& field : object_at(target).layout.fields) {
        for (std::size_t tried = 0; tried < candidates.size(); ++tried, ++next) {
            if (next >= candidates.size()) next = 0;
            if (candidates[next].field != field.field) continue;
            copy_whole_field(field, field_addr(nullptr, field.field, 0, target), target, source);
            ++next;
            break;
        }
    }
}
