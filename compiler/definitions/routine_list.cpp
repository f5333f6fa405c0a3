// The list of the program's routines. Those that are defined stand first, in the order of their definitions;
// behind them wait those that were only referenced. For the debugger the whole list is sorted by name.
#include <map>

#include "compiler/clauses.h"
#include "compiler/screens/screens.h"

static std::multimap<std::string_view, code_link> routines;  // names lie in the code area
static code_link last_routine, last_defined;

// A table without routines belongs to a source that has just begun.
static void forget_earlier_source() {
    if (get_code(0, op_header::h_screens) != 0) return;
    routines.clear();
    last_routine = last_defined = 0;
}

static void link_behind(code_link before, code_link routine) {
    const code_link next =
        before == 0 ? get_code(0, op_header::h_screens) : get_code(before, screen_rec::s_next);
    put_code(routine, screen_rec::s_next, next);
    if (before == 0)
        put_code(0, op_header::h_screens, routine);
    else
        put_code(before, screen_rec::s_next, routine);
    if (next == 0) last_routine = routine;
}

// Moves a routine that was referenced before it is defined. Those before all definitions stay.
static void move_to_definitions(code_link routine) {
    code_link before = last_defined;
    while (before != 0 && get_code(before, screen_rec::s_next) != routine)
        before = get_code(before, screen_rec::s_next);
    if (before != 0 && before != last_defined) {
        put_code(before, screen_rec::s_next, get_code(routine, screen_rec::s_next));
        if (last_routine == routine) last_routine = before;
        link_behind(last_defined, routine);
    }
    if (before != 0 || last_defined == 0) last_defined = routine;
}

static code_link new_routine(std::string_view name) {
    const code_link name_text = putstr(name);
    const code_link routine = getbss(screen_rec::size);
    const int number = take_number(op_header::h_nscreens);
    put_code(routine, screen_rec::s_name, name_text);
    put_code(routine, screen_rec::s_number, number);
    return routine;
}

code_link getscreen(std::string_view name, bool defining) {
    forget_earlier_source();
    if (const auto known = routines.find(short_name(name)); known != routines.end()) {
        const code_link routine = known->second;
        if (!defining)
            add_bits(routine, screen_rec::s_review, screen_rec::referenced);
        else if (!cmp_options.debug)
            move_to_definitions(routine);
        return routine;
    }
    const code_link routine = new_routine(name.empty() ? std::string_view(word) : name);
    const auto entry =
        routines.emplace(short_name(code_text(get_code(routine, screen_rec::s_name))), routine);
    if (cmp_options.debug) {
        link_behind(entry == routines.begin() ? 0 : std::prev(entry)->second, routine);
    } else {
        link_behind(defining && last_defined != 0 ? last_defined : last_routine, routine);
        if (defining) last_defined = routine;
    }
    if (!defining) put_code(routine, screen_rec::s_review, screen_rec::referenced);
    return routine;
}

bool is_screen_known(std::string_view name) {
    forget_earlier_source();
    return routines.contains(short_name(name));
}

void give_export_number(code_link routine) {
    if (get_code(routine, screen_rec::s_export) != 0) return;
    put_code(routine, screen_rec::s_export, take_number(op_header::h_nexports) + 1);
}
