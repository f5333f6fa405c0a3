// Fields in the debugger: showing and setting their values, and watching them.
#include <algorithm>
#include <cstring>

#include "lib/character_columns.h"
#include "lib/text.h"
#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"
#include "runtime/debugger/session.h"
#include "runtime/field_addressing.h"
#include "runtime/program/table_access.h"

// Resolves a field name typed in the debugger to a place, which is a field, an element and, for a
// local, the frame of its call, and shows, sets or watches the value there. The parsing steps
// consume the typed text from the front and report their own refusals, so callers just return.
// Each watch keeps a copy of bytes in stored form: the last value seen or, with a condition, the
// typed one. Counting the watches that hold must come before renewing them, which overwrites those
// copies. Watches on locals must be dropped once their call has ended, before anything reads
// through their frames.
std::string stored_name(std::string_view typed) {
    constexpr std::size_t longest_name = 30;
    std::string name(typed.substr(0, longest_name));
    map2lower(name);
    return name;
}

// Searches from the innermost call outwards, so a recursive routine gives its latest call. The
// program must match too, because an op_link counts only within one program's table. Null when the
// routine isn't running.
scr_frame* frame_of(op_link routine) {
    scr_frame* frame = scr;
    while (frame && (frame->routine != routine || frame->program != prg)) frame = frame->caller;
    return frame;
}

static op_link field_in_list(op_link first, std::string_view name) {
    for (const auto field : table_list(prg->table, first, field_rec::f_next))
        if (field_name(field) == name) return field;
    return 0;
}

// A local hides a global of the same name. Field 0 means that neither list has the name; a local's
// frame is null while its routine isn't running.
field_element find_field_named(std::string_view name, op_link routine) {
    if (const op_link local = routine ? field_in_list(table_get(routine, screen_rec::s_locals), name) : 0)
        return {local, routine, frame_of(routine)};
    return {field_in_list(get(head, op_header::h_fields), name)};
}

// Null for a field without an address and for a local whose routine has no running call.
// take_element checks this first, so the code behind it can use the result.
std::uint8_t* storage_of(const field_element& place) {
    if (table_get(place.field, field_rec::f_addr) == 0 || (place.routine && !place.frame)) return nullptr;
    std::uint8_t* const locals = place.routine ? local_storage(*place.frame, place.field) : nullptr;
    return field_addr_ex(locals, place.field, 0, 0, place.element);
}

std::string value_text(op_link field, const std::uint8_t* value) {
    constexpr std::size_t longest = 59;
    return std::string(text_in_columns(fmt_fld(value, descriptor(field), type_letter(field)), longest));
}

// --- what the user types. Each function says what is wrong before it gives false.

static bool refuse(const char* why) {
    debug_message(why);
    return false;
}

// Takes an optional subscript off the front: "[3] = 5" leaves "= 5" and element 3.
static bool take_element(field_element& place, std::string_view& text) {
    if (!storage_of(place)) return refuse("No storage space allocated for field");
    int element = 1;
    if (text.starts_with('[')) {
        text = without_leading_blanks(text.substr(1));
        // A missing number becomes 0 and fails the same test as a subscript that is too low.
        element = take_number(text).value_or(0);
        if (element < 1 || !text.starts_with(']')) return refuse("Invalid subscript value");
        if (element > element_count(place.field)) return refuse("Subscript out of range");
        text = without_leading_blanks(text.substr(1));
    }
    // An array without a subscript means element 1, and a field with one element gets 0 even if
    // "[1]" was typed. One place thus has one spelling, which watch_on relies on when it compares
    // elements.
    place.element = element_count(place.field) > 1 ? element : 0;
    return true;
}

// Converts by way of the value stack, which it empties first, so that `store` brings the value
// into the field's own form. A refusal comes before the store and leaves `to` unchanged.
static bool store_typed(std::string_view text, op_link field, std::uint8_t* to) {
    sp = -1;
    if (is_numeric(descriptor(field))) {
        double number;
        field_desc form;
        if (get_num(text, number, form) != 0) return refuse("Value must be numeric");
        push_number(number);
    } else {
        if (text.starts_with('\'') || text.starts_with('"')) {
            // The length test keeps a lone quote from counting as both the opening and the closing
            // one.
            if (text.size() < 2 || text.back() != text[0]) return refuse("Mismatched quotes");
            text = text.substr(1, text.size() - 2);
        }
        push_text(reinterpret_cast<const std::uint8_t*>(text.data()), static_cast<field_desc>(text.size()));
    }
    store(to, descriptor(field), type_letter(field));
    return true;
}

void field_command(field_element place, std::string_view rest) {
    if (!take_element(place, rest)) return;
    if (rest.starts_with('=')) {
        if (!store_typed(without_leading_blanks(rest.substr(1)), place.field, storage_of(place))) return;
        // curr_sub counts from 0 and elements from 1: element 3 gives 2, and a plain field's 0
        // stays 0.
        curr_sub = static_cast<std::int16_t>(std::max(place.element - 1, 0));
        join_field(place.field, 0);
    } else if (!rest.empty()) {
        return debug_message("Unknown command");
    }
    std::string line(field_name(place.field));
    if (place.element) line += text_format("[%d]", place.element);
    // Read back from storage, so after an assignment the line shows what the field really holds,
    // not what was typed.
    const std::string value = value_text(place.field, storage_of(place));
    debug_message(is_numeric(descriptor(place.field)) ? line + '=' + value : line + "='" + value + '\'');
}

// --- watches

constexpr watch_operator watch_operators[] = {
    {"=", false, true, false}, {"!=", true, false, true}, {"<", true, false, false},
    {"<=", true, true, false}, {">", false, false, true}, {">=", false, true, true},
};

// Splits "total[2] > 5" into the place total[2] and the remaining "> 5". The name ends at a blank
// or a bracket only, so "total>5" is looked up whole as a name.
static bool take_watched(std::string_view& text, field_element& place) {
    const std::size_t end = std::min(text.find_first_of(" ["), text.size());
    if (end == 0) return refuse("No watch field supplied");
    place = find_field_named(stored_name(text.substr(0, end)), deb_scr);
    if (place.field == 0) return refuse("Field name not found");
    text = without_leading_blanks(text.substr(end));
    return take_element(place, text);
}

static auto watch_on(const field_element& place) {
    return std::ranges::find_if(prg->debug->watches, [&](const watch_entry& watch) {
        return watch.watched.field == place.field && watch.watched.element == place.element;
    });
}

// The operator must be followed by a blank: "> 5" is taken, ">5" is incomplete. The typed value
// overwrites `saved`, which must already have the size of the element.
static bool take_condition(std::string_view text, watch_entry& watch) {
    const std::size_t blank = text.find(' ');
    if (blank == text.npos) return refuse("Incomplete watch expression");
    const std::string_view word = text.substr(0, blank) == "<>" ? "!=" : text.substr(0, blank);
    watch.condition = std::ranges::find(watch_operators, word, &watch_operator::text);
    if (watch.condition == std::end(watch_operators)) return refuse("No operator supplied");
    text = without_leading_blanks(text.substr(blank));
    if (text.empty()) return refuse("Value must be supplied");
    return store_typed(text, watch.watched.field, watch.saved.data());
}

static void save_value(watch_entry& watch) {
    const std::uint8_t* const value = storage_of(watch.watched);
    watch.saved.assign(value, value + element_size(watch.watched.field));
}

void set_watch(std::string_view text, bool temporary) {
    watch_entry watch{.watched = {}, .temporary = temporary, .saved = {}, .condition = nullptr};
    if (!take_watched(text, watch.watched)) return;
    if (watch_on(watch.watched) != prg->debug->watches.end()) return debug_message("Already a watch point");
    // Must come before take_condition, which writes into this buffer without sizing it. Without a
    // condition, this is the value that later ones are compared with.
    save_value(watch);
    if (!text.empty() && !take_condition(text, watch)) return;
    prg->debug->watches.push_back(std::move(watch));
    debug_message("Watch set");
}

// Whatever follows the field, such as a condition, is ignored, since a place has at most one
// watch.
void clear_watch(std::string_view text) {
    field_element place;
    if (!take_watched(text, place)) return;
    const auto found = watch_on(place);
    if (found == prg->debug->watches.end()) return;
    prg->debug->watches.erase(found);
    debug_message("Watch cleared");
}

// Compares the kept frame pointer with the live calls but never follows it, as the frame may be
// gone. Routine and program are compared too, because a later call may get the same address.
// Globals have no routine and never end.
static bool has_ended(const field_element& place) {
    for (const scr_frame* frame = scr; frame; frame = frame->caller)
        if (frame == place.frame && frame->routine == place.routine && frame->program == prg) return false;
    return place.routine != 0;
}

void drop_ended_watches() {
    std::erase_if(prg->debug->watches, [](const watch_entry& watch) { return has_ended(watch.watched); });
}

// Values compare as they are stored.
static bool holds(const watch_entry& watch) {
    const int order = std::memcmp(storage_of(watch.watched), watch.saved.data(), watch.saved.size());
    if (!watch.condition) return order != 0;
    // With "b" in the field and "a" saved the order is above 0, so "!=", ">" and ">=" hold.
    return order < 0 ? watch.condition->less : order == 0 ? watch.condition->equal : watch.condition->greater;
}

int count_holding_watches() {
    deb_env& env = *prg->debug;
    const auto count = static_cast<int>(std::ranges::count_if(env.watches, holds));
    if (count > 0) env.watch_line = env.exit_line;
    return count;
}

void renew_watches() {
    // Temporary watches go once they have held. This has to precede the renewal below, after which
    // a watch without a condition would no longer differ from its copy.
    std::erase_if(prg->debug->watches,
                  [](const watch_entry& watch) { return watch.temporary && holds(watch); });
    for (watch_entry& watch : prg->debug->watches)
        if (!watch.condition) save_value(watch);
}
