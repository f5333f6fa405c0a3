// Compiles one source: the table's header and built-in modes, its statements, and the passes over the whole
// program when all of it is known.
#include "compiler/parser.h"

#include "compiler/compiler.h"
#include "compiler/expressions/expressions.h"
#include "compiler/output/language_capture.h"
#include "compiler/screens/display_clauses.h"
#include "compiler/screens/inputs.h"
#include "compiler/screens/screens.h"
#include "compiler/select/select_parts.h"
#include "compiler/statements/calls.h"
#include "compiler/statements/lock_levels.h"
#include "compiler/statements/report_statements.h"
#include "compiler/statements/statements.h"
#include "language/compile_messages.h"
#include "language/scanner.h"

// Drives the compilation of one source from an empty table to the checks on the whole program.
// parse has begin_table reset the shared state, stores the built-in modes and then hands statement
// after statement to proc_stat until the words end. The variable compiling carries what the
// statements leave for later steps, such as the current routine and whether reports are needed or
// defined. The passes over the whole program run if errflg is still 0, and they give default modes
// to routines that have none.
compile_state compiling;

// --- entry modes ---

namespace {

struct built_in_mode {
    const char* name;
    const char* prompt;
    const char* help;
    int flags;
};

}  // namespace

// add_default_modes asks for modes by these names, so a name changed here must be changed there,
// too. The two spellings of entry-once differ in nothing but the name.
constexpr built_in_mode built_in_modes[] = {
    {"next-scr", "Next-scr", "Get next screen of records", mode_rec::process | mode_rec::next_scr},
    {"prev-scr", "Prev-scr", "Get previous screen of records", mode_rec::process | mode_rec::prev_scr},
    {"find", "Find", "Find record by key", mode_rec::process | mode_rec::find},
    {"next", "Next", "Get next record", mode_rec::process | mode_rec::next_record},
    {"prev", "Prev", "Get previous record", mode_rec::process | mode_rec::previous_record},
    {"entry", "Entry", "Enter values on the screen", mode_rec::process | mode_rec::entry},
    {"correct", "Correct", "Correct values on the screen",
     mode_rec::process | mode_rec::correct | mode_rec::current},
    {"remove", "Remove", "Remove current record", mode_rec::process | mode_rec::remove | mode_rec::current},
    {"entry-once", "Entry", "Enter values on the screen",
     mode_rec::process | mode_rec::once | mode_rec::entry},
    {"entry_once", "Entry", "Enter values on the screen",
     mode_rec::process | mode_rec::once | mode_rec::entry},
    {"duplicate", "Duplicate", "Duplicate/copy current record",
     mode_rec::duplicate | mode_rec::process | mode_rec::correct | mode_rec::current},
    {"~-show", "Show", "Show current values", mode_rec::show},
    {"~-select", "Select", "Select this entry", mode_rec::current},
    {"~-custom", "Custom", "User defined mode", 0},
};

void add_mod_prompt(code_link mode, std::string_view text) {
    put_code(mode, mode_rec::m_prompt, literal_text_chain(text, text_mode));
}

void add_mod_help(code_link mode, std::string_view text) {
    put_code(mode, mode_rec::m_help, literal_text_chain(text, text_help));
}

static void create_built_in_modes() {
    for (const built_in_mode& built_in : built_in_modes) {
        code_link mode = getbss(mode_rec::size);
        // The list hangs on the header, which begin_table must have reserved before. Appending
        // keeps the order of the array.
        append_record(code_at(0, op_header::h_modes), mode_rec::m_next, mode);
        put_code(mode, mode_rec::m_name, putstr(built_in.name));
        put_code(mode, mode_rec::m_flags, built_in.flags);
        add_mod_prompt(mode, built_in.prompt);
        add_mod_help(mode, built_in.help);
    }
}

// The modes of a routine that names none: without any it would only be shown.
static void add_default_modes(code_link routine) {
    std::uint8_t* modes = code_at(routine, screen_rec::s_modes);
    const int review = get_code(routine, screen_rec::s_review);
    const bool has_primary = get_code(routine, screen_rec::s_primary) != 0;
    // A routine with a selection but no primary stays without modes. One that has neither goes on
    // and gets those below.
    if (!has_primary && get_code(routine, screen_rec::s_select) != 0) return;
    // Tested before has_review, so that a review from the end asks for prev-scr first even if both
    // bits are set.
    if (review & screen_rec::from_end) {
        add_mode(modes, "prev-scr");
        add_mode(modes, "next-scr");
    } else if (review & screen_rec::has_review) {
        add_mode(modes, "next-scr");
        add_mode(modes, "prev-scr");
    }
    for (const char* name : {"find", "next", "prev", "entry"}) add_mode(modes, name);
    // The kind is a value within the flags, so it is masked and compared, not tested as a bit. A
    // screen with a primary and a plain review ends up with next-scr, prev-scr, find, next, prev,
    // entry, correct and remove.
    if ((get_code(routine, screen_rec::s_flags) & screen_rec::kind) != screen_rec::screen) return;
    add_mode(modes, "correct");
    if (has_primary) add_mode(modes, "remove");
}

// --- the source ---

void begin_table() {
    // Must be the first thing reserved, since the header is addressed at link 0.
    getbss(op_header::size);
    dgetbss(2);
    compiling = {};
    reset_levels();
    shape = {};
    allow_all_sub = have_all_sub = use_sel_fields = aggregate_ok = in_aggregate = in_if_value = false;
    current_select = 0;
    aggr_context = -1;
    columns = {};
    reset_hidden_fields();
    reset_passed_values();
    reset_objects();
    reset_fields();
    reset_acc_tab();
    reset_refresh_list();
    pop_all_lock_levels();
    set_word_classes(spl_classes);
}

static void whole_program_passes() {
    undef_scr();
    check_passed_values();
    undef_reps();
    load_obj_fields();
    init_fields();
    // Runs when all statements are known, because a routine may name its modes anywhere in its
    // text.
    for (const code_link routine : code_list(get_code(0, op_header::h_screens), screen_rec::s_next))
        if (get_code(routine, screen_rec::s_modes) == 0) add_default_modes(routine);
    if (compiling.need_rep && !compiling.have_rep)
        err_msg("Report statements used without REPORT definition");
    if (compiling.scr == 0) err_msg("No SCREEN, PROCEDURE or MENU defined");
}

void parse() {
    begin_table();
    lang_set_sys_prog(cmp_options.sysname, filename);
    create_built_in_modes();
    while (getword() != w_end) proc_stat();
    // No further routine follows to end the last one, so the end of the source does it. Errors
    // found here still keep the passes below from running.
    if (compiling.scr != 0) endscreen(false);
    if (errflg == 0) whole_program_passes();
    check_dictionary_objects();
}
