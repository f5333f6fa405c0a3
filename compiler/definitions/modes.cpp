// Entry modes: the MODE statement and the lists of modes that routines and calls offer.
#include "compiler/clauses.h"
#include "compiler/definitions/fields.h"
#include "compiler/definitions/name_checks.h"
#include "compiler/expressions/expressions.h"
#include "compiler/screens/display_clauses.h"
#include "compiler/screens/screens.h"
#include "compiler/statements/statements.h"

static code_link find_mode(std::string_view name) {
    code_link mode = get_code(0, op_header::h_modes);
    while (mode != 0 && !same_name(code_text(get_code(mode, mode_rec::m_name)), name))
        mode = get_code(mode, mode_rec::m_next);
    return mode;
}

// The program's modes are searched first, so one that is itself named "show" gives its link and
// not -1.
std::int32_t is_mode(std::string_view name) {
    if (const code_link mode = find_mode(name)) return static_cast<std::int32_t>(mode);
    return name == "show" ? -1 : 0;
}

// The new mode isn't in the program's list yet: getmode puts it at the front, domode at the end.
static code_link new_mode(std::string_view name) {
    const code_link name_text = putstr(short_name(name));
    const code_link mode = getbss(mode_rec::size);
    put_code(mode, mode_rec::m_name, name_text);
    return mode;
}

code_link getmode(std::string_view name) {
    code_link mode = find_mode(name);
    if (mode == 0) {
        // The unknown mode is entered after the message, so that later references find it and the
        // same name isn't reported again. It has no flags and therefore adds no access.
        outerr_ex(ce_mode_not_defined, name);
        mode = new_mode(name);
        prepend_record(code_at(0, op_header::h_modes), mode_rec::m_next, mode);
    }
    const int flags = get_code(mode, mode_rec::m_flags);
    // Only a mode that processes records changes the object. The access adds up in obj_modes over
    // all modes of a routine, and settle_primary later passes it to the primary object. For
    // example, CORRECT with PROCESS asks for locks and updates, while CORRECT alone asks for
    // nothing. The flags are taken as they stand now, so the mode's clauses must have been read
    // before.
    if (flags & mode_rec::process) {
        if (flags & mode_rec::entry) obj_modes |= object_rec::inserts;
        if (flags & mode_rec::correct) obj_modes |= object_rec::locks | object_rec::updates;
        if (flags & mode_rec::remove) obj_modes |= object_rec::locks | object_rec::deletes;
    }
    return mode;
}

// `head` is the place of a list's 24-bit link, in a routine or elsewhere. A mode that the list
// already offers isn't added twice, but getmode has run by then, so an unknown name is reported in
// either case.
void add_mode(std::uint8_t* head, std::string_view name) {
    const code_link mode = getmode(name);
    const std::string_view mode_name = code_text(get_code(mode, mode_rec::m_name));
    for (const code_link entry : code_list(get_be24(head), list_rec::next))
        if (same_name(code_text(get_code(get_code(entry, list_rec::item), mode_rec::m_name)), mode_name))
            return;
    append_item(head, mode);
}

void add_mod_ml(std::string_view name) {
    add_mode(code_at(compiling.scr, screen_rec::s_modes), name);
}

// --- MODE ---

namespace {

// Clauses that say what a mode does, with those that they exclude. Modes that need a current record may allow
// several of the others.
struct mode_kind_row {
    word_id keyword;
    // `flags` are added to the mode; `excluded` are those that earlier clauses must not have set.
    int flags, excluded;
};

}  // namespace

constexpr int search_kinds = mode_rec::find | mode_rec::next_scr | mode_rec::prev_scr;
// These two don't exclude each other, so one mode can both enter and correct.
constexpr int entry_kinds = mode_rec::entry | mode_rec::correct;
constexpr int all_kinds =
    search_kinds | entry_kinds | mode_rec::remove | mode_rec::next_record | mode_rec::previous_record;
constexpr mode_kind_row mode_kinds[] = {
    {kw_entry, mode_rec::entry, search_kinds | mode_rec::remove | mode_rec::duplicate},
    {kw_entry_once, mode_rec::entry | mode_rec::once, search_kinds | mode_rec::remove | mode_rec::duplicate},
    {kw_correct, mode_rec::correct, search_kinds | mode_rec::remove | mode_rec::duplicate},
    {kw_remove, mode_rec::remove, search_kinds | entry_kinds | mode_rec::duplicate},
    {kw_duplicate, mode_rec::duplicate | mode_rec::process | mode_rec::correct,
     search_kinds | mode_rec::entry | mode_rec::remove},
    {kw_find, mode_rec::find,
     entry_kinds | mode_rec::remove | mode_rec::duplicate | mode_rec::next_scr | mode_rec::prev_scr},
    {kw_next_scr, mode_rec::next_scr,
     entry_kinds | mode_rec::remove | mode_rec::duplicate | mode_rec::find | mode_rec::prev_scr},
    {kw_prev_scr, mode_rec::prev_scr,
     entry_kinds | mode_rec::remove | mode_rec::duplicate | mode_rec::find | mode_rec::next_scr},
    {kw_process, mode_rec::process, 0},
    {kw_once, mode_rec::once, 0},
    {kw_current, mode_rec::current, 0},
    {kw_lock, mode_rec::lock, 0},
    {kw_no_hide, mode_rec::no_hide, 0},
};

static bool kind_clause(code_link mode) {
    for (const mode_kind_row& row : mode_kinds) {
        if (row.keyword != wordid) continue;
        const int flags = get_code(mode, mode_rec::m_flags);
        // Tested before the new flags are added, so it sees just the earlier clauses. In "ENTRY
        // REMOVE" the first word sets the entry flag, which the row of REMOVE excludes, and the
        // second word is reported.
        conflict_if(flags & row.excluded);
        put_code(mode, mode_rec::m_flags, flags | row.flags);
        return true;
    }
    return false;
}

// SECURITY and ICON.
static void number_clause(code_link mode, byte_at place, int highest) {
    take_is();
    getword();
    // The end of the statement is ruled out first, so that a missing number isn't looked up as a
    // special word.
    if (!ends_statement() && (wordid & special)) getspecial(wordid);
    // The place keeps its former value unless the number lies between 0 and `highest`: SECURITY 10
    // gives a message and stores nothing.
    if (is_whole_number(0, highest, ce_numeric_literal_expected))
        put_code(mode, place, static_cast<std::uint32_t>(word_num));
}

// False means only that the word begins no clause of a mode. A clause that is known but faulty
// gives true, as its fault is already reported and domode would add a second message.
static bool mode_clause(code_link mode) {
    if (kind_clause(mode)) return true;
    switch (wordid) {
        case kw_perform:
            if (getword() != w_name) {
                statement_fault(ce_screen_name_expected);
                return true;
            }
            put_code(mode, mode_rec::m_perform, getscreen(word, false));
            return true;
        case kw_prompt:
            text_clause(code_at(mode, mode_rec::m_prompt), text_mode, ce_alpha_expression_required);
            return true;
        case kw_help:
            text_clause(code_at(mode, mode_rec::m_help), text_help, ce_alpha_expression_required);
            return true;
        case kw_security: number_clause(mode, mode_rec::m_security, 9); return true;
        case kw_icon:
            // Zero stands for no icon so far.
            conflict_if(get_code(mode, mode_rec::m_icon) != 0);
            number_clause(mode, mode_rec::m_icon, 254);
            return true;
        case kw_where: condition_clause(once(mode, mode_rec::m_where)); return true;
        case kw_color:
            colours_once(code_at(mode, mode_rec::m_colour), code_at(mode, mode_rec::m_background));
            return true;
        default: return false;
    }
}

// Naming an existing mode is no error: the clauses are then added to it. The list is searched
// before the kind of word is tested, so this also works for a mode whose name is a keyword.
void domode() {
    getword();
    code_link mode = find_mode(word);
    if (mode == 0) {
        if (wordid != w_name) {
            statement_fault(ce_name_invalid);
            return;
        }
        // A copy of its own, because checkname turns it to lower case in place. A bad name is
        // reported, yet the mode is still created, so that the clauses that follow have somewhere
        // to go.
        std::string name(short_name(word));
        if (checkname(name) != name_good) outerr(ce_name_invalid);
        mode = new_mode(name);
        append_record(code_at(0, op_header::h_modes), mode_rec::m_next, mode);
        if (getcache(name) != 0) warn_msg("Potential conflict between field and mode of same name", name);
    }
    for (getword(); !ends_statement(); getword())
        if (!mode_clause(mode)) statement_fault(ce_clause_invalid);
    const int flags = get_code(mode, mode_rec::m_flags);
    if ((flags & mode_rec::process) && !(flags & all_kinds)) {
        // Has to live until the warning is given, as it governs where that is reported.
        const reports_behind end;
        warn_msg("PROCESS does nothing without ENTRY, CORRECT or REMOVE",
                 code_text(get_code(mode, mode_rec::m_name)));
    }
    // Comes after the clauses, so that the mode's name serves as prompt only when none of them
    // gave one.
    if (get_code(mode, mode_rec::m_prompt) == 0)
        add_mod_prompt(mode, std::string(code_text(get_code(mode, mode_rec::m_name))));
}
