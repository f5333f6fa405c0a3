// The further pages of a record, which the page that calls them remembers.
#include <algorithm>
#include <optional>
#include <ranges>
#include <span>
#include <utility>
#include <vector>

#include "runtime/program/table_access.h"
#include "runtime/screens/entry/step_progress.h"
#include "runtime/screens/screen_state.h"
#include "runtime/screens/showing/drawing.h"
#include "runtime/screens/steps/step_record.h"

static bool is_in_current_table(const std::uint8_t* operation) {
    return operation >= head && operation < head + head_length;
}

// Whether an IF may leave out that operation. None when it doesn't stand in the DETAIL itself.
static std::optional<bool> may_leave_out(op_link routine, op_link call) {
    // Branch targets met on the way to the call decide. With an IF at 100 whose false target is
    // 160, a call at 130 may be left out and one at 200 may not.
    op_link end = 0;  // the last operation that a condition may pass over
    for (const op_link operation :
         table_list(prg->table, table_get(routine, screen_rec::s_detail), op_record::next)) {
        if (operation == call) return call <= end;
        switch (table_get(operation, op_record::code)) {
            case op_if:
                end = std::max<op_link>(end, table_get(operation, op_if_operands::false_target));
                break;
            case op_jump: end = std::max<op_link>(end, table_get(operation, op_jump_operands::target)); break;
            // The cases aren't looked at: a call found anywhere behind a switch counts as one that
            // may be left out.
            case op_switch: end = ~op_link{}; break;
            default: break;
        }
    }
    return std::nullopt;
}

// Takes up the page marked due for the same call, or notes a new one. Taking the mark off lets a
// second call from that place get a page of its own, and tells end_pages() that this one was
// reached.
further_page& step_progress::page_of(const std::uint8_t* call) {
    const auto known = std::ranges::find_if(pages, [&](const further_page& page) {
        return page.call == call && page.is_due && (page.place == 0) == (runs_from == 0);
    });
    if (known != pages.end()) {
        known->is_due = false;
        // begin() must precede come_back(): `found` and `left` then both equal the present record,
        // so the record stays as it is and just the typed values come back.
        known->begin();
        known->come_back();
        known->reach();
        return *known;
    }
    further_page page{.call = call,
                      .place = runs_from,
                      .validates = validates,
                      .is_in_library = !is_in_current_table(call)};
    page.may_be_left_out = validates != 0 && !page.is_in_library;
    if (runs_from != 0 && !page.is_in_library) {
        const auto operation = static_cast<op_link>(call - head);
        const std::optional<bool> in_detail = may_leave_out(scr->caller->routine, operation);
        page.may_be_left_out = in_detail.value_or(is_new_record);
        // From here on the page is ordered by its call, not by the input that the statements
        // follow: with the input at 40 and the call at 90, leave(60) still takes it in.
        if (in_detail) page.place = operation;
    }
    page.begin();
    return pages.emplace_back(std::move(page));
}

void step_progress::expect_pages(const std::function<bool(const further_page&)>& may_be_called) {
    // Backwards, as a later page's `before` is what an earlier one gave. If A turned 1 into 2 and
    // B turned 2 into 3, B restores 2 first; the other way round A would find 3, take it for a
    // newer value and forget its own.
    for (further_page& page : std::views::reverse(pages)) {
        page.is_due = may_be_called(page);
        if (page.is_due) page.put_aside();
    }
}

// Those that weren't called come back where they still lie ahead.
void step_progress::end_pages(const std::function<bool(const further_page&)>& comes_again) {
    for (auto page = pages.begin(); page != pages.end();) {
        const auto due = page++;
        if (!std::exchange(due->is_due, false)) continue;
        if (comes_again(*due) || !due->may_be_left_out) {
            due->come_back();
        } else {
            due->drop();
            pages.erase(due);
        }
    }
}

static std::vector<std::uint8_t> fields_of(const object_info& object) {
    return {object.record(), object.record() + object.layout.record_size};
}

void further_page::begin() {
    // A page without a record of its own works on that of the nearest calling step that has one.
    // With none, `object` is null and both copies are empty.
    const step_record* step = running_step;
    while (!step->own.place.object && step->outer && step->outer->page_call) step = step->outer;
    object = step->own.place.object;
    left = found = object ? fields_of(*object) : std::vector<std::uint8_t>();
}

// Also what the VALIDATIONS of that input set there counts, if it is just what was typed.
void further_page::leave() {
    if (is_left || is_in_library) return;
    is_left = true;
    // The inputs are taken back before the page's own values: put_aside() then finds that those
    // fields no longer hold `given`, and leaves them out.
    progress.put_aside_behind(0, [&](const step_progress::turn& given) {
        const bool has_ended = is_local(table_at(given.input.field()));
        return !has_ended && given.pass == 0 && (may_be_left_out || given.may_be_left_out());
    });
    for (further_page& page : progress.pages) page.leave();
    put_aside();
}

void further_page::reach() {
    if (!std::exchange(is_left, false)) return;
    come_back();
    progress.reach(0);
}

void further_page::note_values() {
    values.clear();
    if (is_in_library) return;
    if (object) left = fields_of(*object);
    for (const auto& [storage, field] : progress.fields) {
        if (field.turns.empty()) continue;
        // The earliest turn knows what the field held before the page: with turns at 40 and 80
        // that began with 5 and 7, and 9 stored now, 5 and 9 are noted.
        const step_progress::turn& first = field.turns.begin()->second;
        if (input_storage(first.input) != storage || is_local(table_at(first.input.field()))) continue;
        values.push_back({first.input, first.before.value, stored_value(first.input)});
    }
    for (const further_page& page : progress.pages)
        values.insert(values.end(), page.values.begin(), page.values.end());
}

void further_page::show() const {
    for (const given_value& value : values)
        if (value.input.element == 0) show_field(value.input, true);
}

// What the record has held there since isn't replaced.
static void replace_fields(object_info& object, std::vector<std::uint8_t>& old,
                           const std::vector<std::uint8_t>& given) {
    std::vector<std::uint8_t> record = fields_of(object);
    for (const object_field& field : object.layout.fields) {
        const auto of = [&](auto& values) { return std::span(values).subspan(field.offset, field.width()); };
        // Where the record has moved on from `old`, the given bytes go into `old` instead, so that
        // both copies agree and the way back changes nothing either. With 7 left, 3 found and 5
        // there now, 5 stays and `left` becomes 3.
        std::ranges::copy(of(given), of(std::ranges::equal(of(record), of(old)) ? record : old).begin());
    }
    if (record != fields_of(object)) put_into_fields(object, record);
}

void further_page::put_aside() {
    if (!may_be_left_out || std::exchange(is_aside, true)) return;
    std::erase_if(values, [](const given_value& value) { return value.given != stored_value(value.input); });
    if (object) replace_fields(*object, left, found);
    for (const given_value& value : values) store_input(value.input, value.before);
}

void further_page::come_back() {
    if (!std::exchange(is_aside, false)) return;
    if (object) replace_fields(*object, found, left);
    for (const given_value& value : values)
        if (value.before == stored_value(value.input)) store_input(value.input, value.given);
}

// put_aside() has already taken the values back; what is left to remove is their display.
void further_page::drop() {
    for (const given_value& value : values)
        if (di_field* const field = field_in_sight(value.input))
            field->type == di_input_field ? destroy_field(field)
                                          : void(update_field(field, 0, 0, -1, -1, ""));
    refresh_window();
}
