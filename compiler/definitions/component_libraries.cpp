// Routines that a program calls and doesn't define itself come from the component libraries that it is linked
// with; routines that it defines may replace theirs. Both are settled when the whole source has been read.
#include <filesystem>
#include <optional>
#include <unordered_map>
#include <vector>

#include "compiler/clauses.h"
#include "compiler/driver.h"
#include "compiler/screens/screens.h"
#include "compiler/statements/calls.h"
#include "compiler/statements/statements.h"
#include "lib/file_contents.h"
#include "lib/site/paths.h"
#include "lib/table/table_view.h"
#include "lib/text.h"

using file_bytes = std::vector<std::uint8_t>;

static std::string_view name_of(code_link routine) {
    return code_text(get_code(routine, screen_rec::s_name));
}
// An entry without any kind bit is one that the program mentions but doesn't define.
static bool is_defined(code_link routine) {
    return (get_code(routine, screen_rec::s_flags) & screen_rec::kind) != 0;
}

// Link 0 is the program's header, where the chain of routines begins.
template <class Action>
static void for_each_routine(Action action) {
    for (const code_link routine : code_list(get_code(0, op_header::h_screens), screen_rec::s_next))
        action(routine);
}

// What a library may supply or see replaced.
static bool may_be_external(code_link routine) {
    // An undefined routine needs a library to supply it. A defined one matters only if it has an
    // export number, as it may then replace a library's routine.
    return !is_defined(routine) || get_code(routine, screen_rec::s_export) != 0;
}

// --- reading a library ---

namespace {

// Lives only while one library is bound. The table and the names in exported are views, so bytes
// must stay unchanged as long as they are in use.
struct component_library {
    code_link entry = 0;  // library_rec of this program
    std::string name;
    bool overridden = false;  // this program is the file that may replace its routines
    file_bytes bytes;
    table_view table;
    std::unordered_map<std::string_view, std::uint32_t> exported;
};

}  // namespace

static std::optional<file_bytes> read_file(const std::string& path) {
    const std::optional<std::string> found = file_contents(path);  // waits for nobody's pipe
    return found ? std::optional(file_bytes(found->begin(), found->end())) : std::nullopt;
}

// The file that replaces routines of a library has the library's name, in another directory.
static bool is_override_file(const std::string& output, const std::string& library_file) {
    // The name must match as a whole last part of the path. For base.op6, the output lib/base.op6
    // fits because a slash comes before it, while mybase.op6 doesn't.
    if (!output.ends_with(library_file)) return false;
    const std::size_t before = output.size() - library_file.size();
    return before == 0 || output[before - 1] == '/' || output[before - 1] == '\\';
}

static bool is_same_file(const std::string& a, const std::string& b) {
    // With an error code, equivalent returns false for a file that doesn't exist instead of
    // throwing.
    std::error_code missing;
    return a == b || std::filesystem::equivalent(a, b, missing);
}

// False when there is nothing to bind: no such library, which is reported, or the one that is being compiled.
static bool read_library(component_library& library) {
    const std::string output = swap_environ(paths_of(filename).table);
    std::string file = library.name;
    change_ext(file, ".op6");
    library.overridden = is_override_file(output, file);
    std::optional<file_bytes> bytes;
    if (const std::string installed = environment_text("KVX"); !installed.empty()) {
        const std::string path = installed + "/" + file;
        // The library being compiled can't supply its own routines, so this ends without a
        // message.
        if (is_same_file(path, output)) return false;
        bytes = read_file(path);
    }
    // The installed copy goes first, then the current directory, then its parent. An override file
    // has the library's name itself, so the last two places are skipped: they could yield this
    // program's own output instead of the base library.
    if (!bytes && !library.overridden) bytes = read_file(file);
    if (!bytes && !library.overridden) bytes = read_file("../" + file);
    if (!bytes) {
        err_msg("Can't find component library", library.name);
        return false;
    }
    // The bytes move to their final place before view_table runs, because the view refers to them.
    library.bytes = std::move(*bytes);
    const char* fault = nullptr;
    switch (view_table(library.bytes, library.table)) {
        case table_status::good: return true;
        case table_status::short_header: fault = "Error reading component library header"; break;
        case table_status::short_code:
        case table_status::short_data: fault = "Error reading component library"; break;
        default: fault = "Invalid component library";
    }
    err_msg(fault, library.name);
    return false;
}

static void find_exported(component_library& library) {
    const table_view& table = library.table;
    // If two exported routines have the same short name, emplace keeps the first.
    for (std::uint32_t routine : table_list(table, table.header(op_header::h_screens), screen_rec::s_next))
        if (table.get(routine, screen_rec::s_options) & screen_rec::exported)
            library.exported.emplace(short_name(table.text(table.get(routine, screen_rec::s_name))), routine);
}

// --- binding ---

// Compares what this program's calls pass with what the library's routine declares.
static void check_list(const component_library& library, code_link routine, std::uint32_t external,
                       be24_at list) {
    const table_view& table = library.table;
    // Both lists are walked in step, the declared one leading. A routine declaring three
    // parameters but called with two is reported at the third.
    code_link passed = get_code(routine, list);
    std::string place(name_of(routine));
    std::size_t position = 0;
    for (std::uint32_t declared : table_list(table, table.get(external, list), param_rec::next)) {
        const std::uint32_t field = table.get(declared, param_rec::field);
        place = std::string(name_of(routine)) + ":" +
                std::string(table.text(table.get(field, field_rec::f_name)));
        if (passed == 0) {
            // Only missing parameters are an error; a call may take fewer results than the routine
            // returns.
            if (list.at == screen_rec::s_params.at) outerr_ex(ce_parameter_list_mismatch, place);
            return;
        }
        const bool numeric = is_numeric(table.get(field, field_rec::f_desc));
        // A passed entry has a field link only when it is numeric, so the two sides must agree on
        // that.
        if (numeric != (get_code(passed, param_rec::field) != 0))
            outerr_ex(ce_parameter_types_wrong, place);
        else if (get_code(passed, param_rec::occurs) != table.get(field, field_rec::f_occurs))
            outerr_ex(ce_parameter_occurrences_differ, place);
        check_passed_moments(routine, list, position++, table.get(field, field_rec::f_type), place);
        passed = get_code(passed, param_rec::next);
    }
    // Something passed is left over, which is wrong for results too. place then names the last
    // declared field, or just the routine if none is declared.
    if (passed != 0) outerr_ex(ce_parameter_list_mismatch, place);
}

static void bind_routine(const component_library& library, code_link routine) {
    const auto found = library.exported.find(short_name(name_of(routine)));
    if (found == library.exported.end()) return;
    const std::uint32_t external = found->second;
    // The first library that has the routine keeps it; later ones only cause the error.
    if (get_code(routine, screen_rec::s_library) != 0) {
        err_msg("External routine defined in multiple libraries", name_of(routine));
        return;
    }
    if (is_defined(routine)) {
        if (!library.overridden)
            err_msg("Overrides must be in a file the same name as the base component library",
                    name_of(routine));
        // Neither error about overriding stops the binding below, so check_routine doesn't report
        // the same routine as undefined.
        if (library.table.get(external, screen_rec::s_options) & screen_rec::no_overrides)
            err_msg("You are not permitted to override this routine", name_of(routine));
    } else {
        check_list(library, routine, external, screen_rec::s_params);
        check_list(library, routine, external, screen_rec::s_returns);
    }
    put_code(routine, screen_rec::s_library, library.entry);
    give_export_number(routine);
}

static void bind_library(code_link entry) {
    component_library library;
    library.entry = entry;
    library.name = code_text(get_code(entry, library_rec::name));
    if (library.name.empty() || !read_library(library)) return;
    // A damaged link can surface at any step that follows the table, so one handler covers both
    // finding and binding. Routines bound before that stay bound.
    try {
        find_exported(library);
        for_each_routine([&](code_link routine) {
            if (may_be_external(routine)) bind_routine(library, routine);
        });
    } catch (const bad_table_link&) {
        err_msg("Invalid component library", library.name);
    }
}

// --- reports ---

static bool is_used(code_link routine) {
    // One reason is enough: a reference, an export, the api flag or being the main routine.
    return (get_code(routine, screen_rec::s_review) & screen_rec::referenced) ||
           (get_code(routine, screen_rec::s_options) & screen_rec::exported) ||
           (get_code(routine, screen_rec::s_flags) & screen_rec::api) ||
           get_code(0, op_header::h_main) == routine;
}

static void check_routine(code_link routine) {
    const bool exported = (get_code(routine, screen_rec::s_options) & screen_rec::exported) != 0;
    // Relies on s_library, so the libraries must be bound first. The branches exclude each other,
    // and a routine gets at most one report.
    if (!is_defined(routine) && get_code(routine, screen_rec::s_library) == 0) {
        errword = name_of(routine);
        outerr(ce_screen_not_defined);
    } else if (!is_used(routine)) {
        if (name_of(routine) != "library-init")
            inform_msg("Routine declared but not referenced", name_of(routine));
    } else if (is_defined(routine) && !exported && get_code(routine, screen_rec::s_export) != 0) {
        warn_msg("Component library overrides must be defined with EXPORT", name_of(routine));
    }
}

void undef_scr() {
    bool external = false;
    // Libraries are read only if some routine could come from one or replace one. Otherwise no
    // message about a missing library appears.
    for_each_routine([&](code_link routine) { external = external || may_be_external(routine); });
    if (external) {
        if (_zor_cwd.empty()) _zor_cwd = current_directory();
        for (const code_link entry : code_list(get_code(0, op_header::h_libraries), library_rec::next))
            bind_library(entry);
    }
    for_each_routine(check_routine);
}
