// The definitions of screens, menus, procedures and API routines: the header, then up to three sections of
// statements.
#include "compiler/screens/screens.h"

#include "compiler/clauses.h"
#include "compiler/definitions/fields.h"
#include "compiler/definitions/name_checks.h"
#include "compiler/definitions/objects.h"
#include "compiler/definitions/routine_headers.h"
#include "compiler/screens/refreshes.h"
#include "compiler/statements/lock_levels.h"
#include "compiler/statements/statements.h"

int obj_modes, num_options;
bool option_bitmaps;

namespace {

constexpr int largest_popup_menu = 25;

struct unit_row {
    word_id keyword;
    int kind;  // as stored
    word_id end;
};
// find_unit falls back on the last row, so PROCEDURE has to stay there: a word that is not in the
// table is compiled as a procedure.
constexpr unit_row units[] = {
    {kw_screen, screen_rec::screen, kw_end_screen},
    {kw_menu, screen_rec::menu, kw_end_menu},
    {kw_api, screen_rec::procedure | screen_rec::api, kw_end_api},
    {kw_procedure, screen_rec::procedure, kw_end_procedure},
};

}  // namespace

static const unit_row& find_unit(word_id keyword) {
    for (const unit_row& unit : units)
        if (unit.keyword == keyword) return unit;
    return units[std::size(units) - 1];
}

// --- sections ---

static code_link section(word_id keyword, word_id end) {
    pop_all_lock_levels();
    // The chain of inputs starts afresh here, so a REFRESH finds inputs of its own section at once
    // and those of other sections only through note_section_inputs.
    compiling.procaccept = 0;
    levels[0] = {};
    proclevel = 0;
    gendeb(keyword);
    for (getword(); !starts_unit() && wordid != kw_before && wordid != kw_after && wordid != kw_detail &&
                    wordid != kw_end && wordid != end;
         getword())
        proc_stat();
    compiling.no_path = false;
    note_section_inputs(compiling.procaccept);
    return levels[0].procstart;
}

static void before_or_after(code_link routine, bool is_procedure, word_id end) {
    const word_id keyword = wordid;
    const be24_at place = keyword == kw_before ? screen_rec::s_before : screen_rec::s_after;
    consume();
    // A procedure has no BEFORE or AFTER, so its first BEFORE draws the same message as a second
    // one in a screen.
    conflict_if(get_code(routine, place) != 0 || is_procedure);
    compiling.in_detail = keyword == kw_before ? other_section : after_section;
    put_code(routine, place, section(keyword, end));
    compiling.in_detail = other_section;
}

// The keyword DETAIL may be left out, because sections comes here for whatever is not BEFORE or
// AFTER. In DETAIL SET n = 1 the keyword is used up; in SET n = 1 the first word is put back for
// section to compile.
static void detail(code_link routine, bool is_procedure, word_id end) {
    consume();
    once(routine, screen_rec::s_detail);
    if (wordid != kw_detail) put_back();  // the first statement
    compiling.in_detail = detail_section;
    compiling.in_loop = !is_procedure;
    put_code(routine, screen_rec::s_detail, section(kw_detail, end));
    compiling.in_detail = other_section;
    compiling.in_loop = 0;
}

static void sections(code_link routine, int kind, word_id end) {
    const bool is_procedure = (kind & screen_rec::kind) == screen_rec::procedure;
    for (getword(); wordid != kw_end && wordid != end && !starts_unit(); getword()) {
        if (wordid == kw_before || wordid == kw_after)
            before_or_after(routine, is_procedure, end);
        else
            detail(routine, is_procedure, end);
    }
    // A word that starts another unit also ends this routine and is left for that definition; an
    // END word is used up.
    if (!starts_unit()) consume();
}

// --- after the last section ---

// Parameters that nothing uses get storage all the same, so that the positions in the list stay right.
static void check_locals(code_link routine) {
    for (const code_link field : code_list(get_code(routine, screen_rec::s_locals), field_rec::f_next)) {
        if (get_code(field, field_rec::f_addr) != 0) continue;
        errword = name_of_field(field);
        inform(ce_field_not_referenced);
        if (is_listed(get_code(routine, screen_rec::s_params), 0, field) ||
            is_listed(get_code(routine, screen_rec::s_returns), 0, field))
            give_storage(field);
    }
}

// Unlinks the entries whose mode name is unwanted. `place` is the link that leads to the current
// entry, at first the head in the routine, so removing the first entry needs no special case. With
// find, next, prev and find unwanted, the head comes to point at next, and the following round
// examines next through that same link.
template <class Unwanted>
static void remove_modes(code_link routine, Unwanted unwanted) {
    std::uint8_t* place = code_at(routine, screen_rec::s_modes);
    while (const code_link entry = get_be24(place)) {
        const code_link mode = get_code(entry, list_rec::item);
        if (unwanted(code_text(get_code(mode, mode_rec::m_name))))
            put_be24(place, get_code(entry, list_rec::next));
        else
            place = code_at(entry, list_rec::next);
    }
}

static bool is_key_part(code_link key, code_link field) {
    for (const code_link part : code_list(key == 0 ? 0 : get_code(key, key_rec::parts), key_part_rec::next))
        if (get_code(part, key_part_rec::field) == field) return true;
    return false;
}

// Whether records of the screen are searched by this field: those that order its SELECT, else the key's.
static bool is_search_field(code_link routine, code_link field) {
    const code_link select = get_code(routine, screen_rec::s_select);
    // Without a SELECT there is a PRIMARY, as trim_modes returns early when the screen has
    // neither. A stored index of 0 stands for key 1.
    if (select == 0) {
        const int index = get_code(routine, screen_rec::s_index);
        return is_key_part(find_key(get_code(routine, screen_rec::s_primary), index == 0 ? 1 : index), field);
    }
    const code_link order = get_code(select, select_rec::order_by);
    for (const code_link entry : code_list(order, list_rec::next))
        if (get_code(get_code(entry, list_rec::item), sel_item_rec::field) == field) return true;
    const code_link from = get_code(select, select_rec::from);
    // The key counts only when the SELECT has no ORDER BY, and then it is key 1 of the first
    // object in FROM.
    return order == 0 && from != 0 && is_key_part(find_key(get_code(from, sel_from_rec::object), 1), field);
}

// Only the detail section is searched: an ACCEPT in BEFORE or AFTER does not keep the find mode.
static bool accepts_search_field(code_link routine) {
    for (const code_link operation : code_list(get_code(routine, screen_rec::s_detail), op_record::next)) {
        if (get_code(operation, op_record::code) != op_accept) continue;
        const code_link record = get_code(operation, op_stored_operands::record);
        if (record != 0 && is_search_field(routine, get_code(record, accept_rec::field))) return true;
    }
    return false;
}

// Takes away next-scr and prev-scr when there is no review area, and find when the screen has
// records but accepts no field to search them by. It has to run after sections, because the second
// test reads the compiled detail. A screen with neither PRIMARY nor SELECT keeps find.
static void trim_modes(code_link routine) {
    if (!(get_code(routine, screen_rec::s_review) & screen_rec::has_review))
        remove_modes(routine, [](std::string_view name) { return name == "next-scr" || name == "prev-scr"; });
    const bool has_records =
        get_code(routine, screen_rec::s_primary) != 0 || get_code(routine, screen_rec::s_select) != 0;
    if (!has_records || accepts_search_field(routine)) return;
    remove_modes(routine, [](std::string_view name) { return name == "find"; });
    add_bits(routine, screen_rec::s_flags, screen_rec::find_removed);
}

// 25 options pass and 26 draw the warning, unless the menu has no_hide or tree_view set or one of
// its options has a bitmap.
static void check_menu(code_link routine) {
    constexpr int no_popup = screen_rec::no_hide | screen_rec::tree_view;
    if (num_options > largest_popup_menu && !(get_code(routine, screen_rec::s_flags) & no_popup) &&
        !option_bitmaps)
        warn_msg("Popup menus only support 25 items", code_text(get_code(routine, screen_rec::s_name)));
}

// --- the beginning ---

// The routine's record, ready for its clauses.
static code_link open_routine(const std::string& name, int kind) {
    const code_link routine = getscreen(name, true);
    // At the first definition h_main is still 0 and there is no earlier routine to finish, so this
    // test must come before h_main is set.
    if (get_code(0, op_header::h_main) != 0) endscreen(false);
    compiling.scr = routine;
    // With routines a, b and main in this order, h_main is a, stays a through b and then becomes
    // main.
    if (get_code(0, op_header::h_main) == 0 || name == "main") put_code(0, op_header::h_main, routine);
    // An earlier reference may have made the record without a kind in its flags; a kind found here
    // means that the name was defined before.
    if (get_code(routine, screen_rec::s_flags) & screen_rec::kind) outerr(ce_name_defined);
    const int review = get_code(routine, screen_rec::s_review);
    if (review & screen_rec::called_with_modes) obj_modes = any_access;
    obj_modes |= object_rec::fields_complete;
    put_code(routine, screen_rec::s_flags, kind);
    // Only the referenced bit is kept. called_with_modes has to be read above, before this write
    // drops it.
    put_code(routine, screen_rec::s_review, review & screen_rec::referenced);
    put_code(routine, screen_rec::s_lines, 1);
    return routine;
}

void endscreen(bool keep) {
    if (keep) return;  // a help screen inside a routine that goes on
    resolve_refreshes();
    compiling.procaccept = 0;
    compiling.sources.clear();
    levels[0] = {};
    procdeb = 0;
}

void doscreen() {
    const unit_row& unit = find_unit(wordid);
    levels[0] = {};
    proclevel = 0;
    obj_modes = num_options = 0;
    option_bitmaps = compiling.have_accept = false;
    if (getword() != w_name) {
        proclevel = -1;
        statement_fault(ce_screen_name_invalid);
        return;
    }
    std::string name = word;
    if (checkname(name) != name_good) outerr(ce_screen_name_invalid);
    // known_before has to be found out before open_routine, which enters the name and would make
    // the answer true for new routines too.
    routine_header header{.kind = unit.kind & screen_rec::kind, .known_before = is_screen_known(name)};
    const code_link routine = header.routine = open_routine(name, unit.kind);
    open_local_fields(routine);
    if (!read_routine_header(header)) return;  // its statements are still compiled, for their errors
    if (const code_link primary = get_code(routine, screen_rec::s_primary)) {
        const bool makes_records = obj_modes & object_rec::inserts;  // which no WHERE has chosen
        warn_of_hidden_fields(primary, record_use::selected,
                              makes_records ? 0 : get_code(routine, screen_rec::s_select));
    }
    proclevel = 0;
    sections(routine, unit.kind, unit.end);
    // By now the sections have noted their inputs, so a REFRESH in BEFORE can find an input in
    // AFTER. check_locals waits as well, since a use in the last section still counts.
    resolve_refreshes();
    check_locals(routine);
    warn_of_hidden_copies();
    if (header.kind == screen_rec::screen) trim_modes(routine);
    if (header.kind == screen_rec::menu) check_menu(routine);
    open_local_fields(0);
    proclevel = -1;
}
