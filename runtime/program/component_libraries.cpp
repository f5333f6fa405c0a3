// Routines of separately compiled libraries. A library is loaded once for each main program, whoever of its
// programs calls it, and a call is looked up only the first time.
#include <memory>

#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/text.h"
#include "lib/values/field_desc.h"
#include "runtime/program/procedures.h"
#include "runtime/program/table_loader.h"

// A kind of 0 marks a mere declaration of a routine that a library has to supply.
static int kind_of(op_link routine) {
    return table_get(routine, screen_rec::s_flags) & screen_rec::kind;
}

// --- loading ---

// The library that this program already uses, from an element of the search path on: the first of them.
static prg_rec* known_library(op_link library, int first) {
    // The lowest path element that is not below `first` wins: with programs known at 1 and 4, a
    // search from 2 on gives the one at 4. The links compared belong to the current program's
    // table, so the calling program must be current.
    prg_rec* best = nullptr;
    for (const used_library& used : prg->libraries)
        if (used.library == library && used.program->path_element >= first &&
            (!best || used.program->path_element < best->path_element))
            best = used.program;
    return best;
}

// The main program counts too, so a library name that leads to its own file gives no second copy.
static prg_rec* loaded_program(const std::string& path) {
    if (prg_main->path == path) return prg_main;
    for (const auto& program : prg_main->loaded)
        if (program->path == path) return program.get();
    return nullptr;
}

// Link 0 stands for the current program's own name. A leading '$' has the name expanded from the
// environment before the extension is replaced.
static std::string library_file(op_link library) {
    std::string name(library ? table_text(table_get(library, library_rec::name))
                             : std::string_view(prg->name));
    if (name.starts_with('$')) name = swap_environ(name);
    return change_ext(name, ".op6");
}

// Works on the current program and runs the first routine of that name that has a body;
// declarations are passed over. A library without one is simply left as loaded.
static void run_library_init() {
    for (const auto routine : table_list(prg->table, get(head, op_header::h_screens), screen_rec::s_next)) {
        if (table_text(table_get(routine, screen_rec::s_name)) != "library-init" || kind_of(routine) == 0)
            continue;
        return do_procedure(routine);
    }
}

static prg_rec* load_library(const std::string& path, const std::string& name, int element) {
    auto record = std::make_unique<prg_rec>();
    prg_rec* const library = record.get();
    library->main = prg_main;
    library->path = path;
    library->path_element = element;
    // The main program owns the record from here on, and `library` stays valid because the list
    // holds pointers, however it grows.
    prg_main->loaded.push_back(std::move(record));
    set_prg_ptrs(library);
    if (loadop(path, false, false) != 0) tidy_up(-1);
    library->name = name;
    run_library_init();
    // Taken after the initial routine has run, so that whatever it did to the reports counts as
    // the starting state.
    library->initial_reports = library->reports;
    return library;
}

// Makes the library's program current.
static void load_shl(op_link library, int first, const std::string& routine) {
    // The user of the library must be current on entry, for both the known libraries and the name
    // are looked up through it. A search that finds no further file ends in execerror.
    if (prg_rec* const known = known_library(library, first)) return set_prg_ptrs(known);
    const std::string name = library_file(library);
    std::string sought = name, path;
    strip_dots(sought);
    const int element = find_on_path(path, sought, first);
    if (element < 0) execerror("Can't find '%s' (containing '%s')", name.c_str(), routine.c_str());
    prg_rec* const user = prg;
    prg_rec* program = loaded_program(path);
    if (!program) program = load_library(path, name, element);
    program->path_element = element;  // a path may lead to one file twice, and the search must get on
    user->libraries.push_back({library, program});
    set_prg_ptrs(program);
}

// The search compares these numbers, so they must match the path in force; each program gets the
// first element that leads to its file.
void recalc_shl_path_num() {
    std::string path;
    const auto renumber = [&](prg_rec& program) {
        program.path_element = find_on_path(path, program.path, 0);
    };
    renumber(*prg_main);
    for (const auto& library : prg_main->loaded) renumber(*library);
}

// --- matching a declaration with its routine ---

namespace {

struct shape {
    bool numeric;
    int count;
    bool operator==(const shape&) const = default;
};

}  // namespace

// A declaration says what kind of values it wants; a routine names its fields.
static std::vector<shape> shapes(op_link routine, be24_at list) {
    const bool declared = kind_of(routine) == 0;
    std::vector<shape> result;
    for (const auto entry : table_list(prg->table, table_get(routine, list), param_rec::next)) {
        const op_link field = table_get(entry, param_rec::field);
        // In a declaration the field link serves only as a flag, nonzero for a number, and the
        // count stands in the entry itself. A routine's entry leads to a real field, whose
        // description gives both.
        if (declared)
            result.push_back({field != 0, static_cast<int>(table_get(entry, param_rec::occurs))});
        else
            result.push_back(
                {is_numeric(table_get(field, field_rec::f_desc)), table_get(field, field_rec::f_occurs)});
    }
    return result;
}

// The library is current.
static void check_shl_params(op_link routine, op_link declaration, prg_rec* user) {
    // Links mean something only in their own program's table, so each side is read while its
    // program is current. The library is made current again before the routine's name is read for
    // the message.
    prg_rec* const library = prg;
    const auto parameters = shapes(routine, screen_rec::s_params),
               returns = shapes(routine, screen_rec::s_returns);
    set_prg_ptrs(user);
    const auto wanted = shapes(declaration, screen_rec::s_params);
    const auto wanted_back = shapes(declaration, screen_rec::s_returns);
    set_prg_ptrs(library);
    // Parameters must agree exactly, but a routine may return more than is wanted: a declaration
    // with one number accepts a routine returning a number and a text. The sizes are compared
    // first, as std::equal would otherwise run past the shorter list.
    const bool returns_enough = wanted_back.size() <= returns.size() &&
                                std::equal(wanted_back.begin(), wanted_back.end(), returns.begin());
    if (parameters == wanted && returns_enough) return;
    const std::string name(table_text(table_get(routine, screen_rec::s_name)));
    miscerror("Incompatible parameter list for %s in component library", name.c_str());
}

// --- the call ---

static op_link exported_routine(const std::string& name) {
    for (const auto entry : table_list(prg->table, get(head, op_header::h_exports), export_rec::next)) {
        const op_link routine = table_get(entry, export_rec::routine);
        if (table_text(table_get(routine, screen_rec::s_name)) == name) return routine;
    }
    return 0;
}

// Goes along the search path until a library has the routine; its program is then current.
static op_link find_routine(op_link declaration, int first) {
    // A library that lacks the routine only moves the search on: if it was found at element 2, the
    // next round starts at 3. The user is made current again each time because `library` is a link
    // of its table. The loop ends with a routine or with the error in load_shl.
    prg_rec* const user = prg;
    const std::string name(table_text(table_get(declaration, screen_rec::s_name)));
    const op_link library = table_get(declaration, screen_rec::s_library);
    for (;;) {
        load_shl(library, first, name);
        if (const op_link routine = exported_routine(name)) return routine;
        first = prg->path_element + 1;
        set_prg_ptrs(user);
    }
}

static routine_mapping& mapping_of(op_link declaration) {
    // Index 0 means that the routine has no mapping, so valid indexes run from 1 to the size less
    // one.
    const std::size_t index = table_get(declaration, screen_rec::s_export);
    if (index == 0) miscerror("Internal error 1 in do_external_procedure");
    if (prg->mappings.empty()) miscerror("Internal error 3 in do_external_procedure");
    if (index >= prg->mappings.size()) miscerror("Internal error 2 in do_external_procedure");
    return prg->mappings[index];
}

void do_external_procedure(op_link routine, const call_settings& how) {
    prg_rec* const user = prg;
    // Only a routine with a body can ask for the next one of its name further along the path. That
    // answer has a slot of its own, since the ordinary call searches from element 0 and may find
    // another routine.
    const bool from_next = kind_of(routine) != 0 && (how.flags & do_flags::next);
    routine_mapping& mapping = mapping_of(routine);
    resolved_routine& resolved = from_next ? mapping.next : mapping.first;
    if (resolved.routine == 0) {
        const op_link found = find_routine(routine, from_next ? user->path_element + 1 : 0);
        check_shl_params(found, routine, user);
        // Remembered only after the parameters have passed the check, so later calls skip both the
        // search and the comparison.
        resolved = {found, prg};
    }
    // The routine runs with its own program current, and the calling program travels along as
    // `caller`. Both the current program and the main program's note of it are put back
    // afterwards; error reports rely on that note.
    set_prg_ptrs(resolved.program);
    prg_main->current = prg;
    do_procedure(resolved.routine, {.flags = (how.flags & ~do_flags::next) | do_flags::local,
                                    .arguments = how.arguments,
                                    .targets = how.targets,
                                    .caller = user});
    set_prg_ptrs(user);
    prg_main->current = user;
}
