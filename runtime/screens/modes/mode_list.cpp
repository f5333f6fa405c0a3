// Which modes a routine offers: those of its list that its records, the user's rights and the customisation
// allow.
#include <algorithm>

#include "dbaccess/dbaccess.h"
#include "display/display.h"
#include "lib/site/user_registration.h"
#include "runtime/program/table_access.h"
#include "runtime/screens/custom/customisation.h"
#include "runtime/screens/modes/modes.h"
#include "runtime/screens/screen_state.h"
#include "runtime/screens/steps/steps.h"
#include "runtime/statement_cache.h"

// Works out which modes a routine offers and which of them is current first. mode_list fills
// scr->modes from a list, through trim_modes, or with a copy of the one mode its caller runs in.
// For each entry valid_mode judges in turn the kind of records, whether data may be changed, the
// security level and the mode's own condition; customisation then hides, renames or adds modes.
// scr->mode points into scr->modes, so whoever replaces that vector has to set the pointer again.
bool mode_condition_holds(const mode_entry& mode) {
    const in_program_of program(mode);
    return condition_holds(table_get(mode.mode, mode_rec::m_where));
}

// A row made by grouping or aggregates stands for no single record that a key could name, so such
// a SELECT rules FIND out. No SELECT at all is no obstacle.
static bool can_find(op_link routine, op_link select) {
    const int flags = table_get(routine, screen_rec::s_flags);
    if (flags & screen_rec::find_removed) return false;
    if ((flags & screen_rec::same) && table_get(routine, screen_rec::s_keycount) == 0) return false;
    return select == 0 ||
           (table_get(select, select_rec::group_by) == 0 && table_get(select, select_rec::having) == 0 &&
            table_get(select, select_rec::aggregates) == 0);
}

static bool suits_records(op_link routine, int flags) {
    if (!(flags & (mode_rec::remove | mode_rec::find | mode_rec::moves))) return true;
    const op_link object = table_get(routine, screen_rec::s_primary);
    const op_link select = table_get(routine, screen_rec::s_select);
    if (object == 0 && select == 0) return false;
    // With a SELECT but no file of its own the routine counts as indexed, so FIND can still be
    // allowed. A removal can't: the last line also asks for an object.
    const int type = object ? table_get(object, object_rec::o_filtype) : 'I';
    const bool indexed = type == 'I' || type == 'M';
    if ((flags & mode_rec::page_moves) && !has_review(routine)) return false;
    if ((flags & mode_rec::find) && !(indexed && can_find(routine, select))) return false;
    return !(flags & mode_rec::remove) || (object != 0 && indexed);
}

// As the compiler has it for UPDATE.
static bool takes_updates(op_link object) {
    return object == 0 ||
           std::string_view("IMSD").find(static_cast<char>(table_get(object, object_rec::o_filtype))) !=
               std::string_view::npos;
}

// A SELECT without for_update refuses the modes that have the process flag and leaves the others
// alone, while a nonzero _db_locked refuses whatever gets this far. The file type matters only for
// correct together with process, and not when the mode duplicates.
static bool may_change_data(op_link routine, int flags) {
    const bool updates =
        has_all(flags, mode_rec::correct | mode_rec::process) && !(flags & mode_rec::duplicate);
    if (updates && !takes_updates(table_get(routine, screen_rec::s_primary))) return false;
    const op_link select = table_get(routine, screen_rec::s_select);
    const bool read_only = select != 0 && !(table_get(select, select_rec::flags) & select_rec::for_update);
    return !((flags & mode_rec::process) && read_only) && _db_locked == 0;
}

// The cheap and lasting obstacles come first, and the condition last, because only a false
// condition gives mode_not_now, which can change with the record. A routine that isn't a screen
// gets mode_usable without further tests.
mode_validity valid_mode(op_link routine, const mode_entry& mode) {
    if (!is_kind(routine, screen_rec::screen)) return mode_usable;
    if (!suits_records(routine, mode.flags)) return mode_unusable;
    if (mode.flags & (mode_rec::entry | mode_rec::correct | mode_rec::remove | mode_rec::duplicate)) {
        if (!may_change_data(routine, mode.flags)) return mode_unusable;
        // This is a lasting effect on the running frame: the flag stays set even when the security
        // level or the condition then turns the mode down.
        if (!(mode.flags & mode_rec::remove)) scr->flags |= frame_changes_data;
    }
    // The level is read from the table of the mode's own program, since a mode taken over from a
    // caller may belong to another program than prg.
    if (security < mode.program->table.get(mode.mode, mode_rec::m_security)) return mode_unusable;
    return mode_condition_holds(mode) ? mode_usable : mode_not_now;
}

// --- customisation ---

static void customise(mode_entry& mode, const cust_entry& custom) {
    mode.text = custom.text.value_or("");
    mode.help = custom.helpline.value_or("");
    // A customisation can give a mode the current flag but not take it away: without cust_currency
    // the mode keeps what its record says.
    if (custom.flags & cust_currency) mode.flags |= mode_rec::current;
}

// The pointers lead into scr->customisation->entries and hold only as long as that stays
// unchanged.
static std::vector<const cust_entry*> added_modes() {
    std::vector<const cust_entry*> added;
    if (!scr->customisation) return added;
    for (const cust_entry& entry : scr->customisation->entries)
        if (entry.type == cust_mode && (entry.flags & cust_added) && !is_suppressed(&entry))
            added.push_back(&entry);
    return added;
}

// They all share one record, and count their keys from it.
static void add_custom_modes(std::vector<mode_entry>& modes, std::span<const cust_entry* const> added) {
    const op_link record = mode_named("~-custom");
    if (record == 0) return message("Could not find ~-custom definition - custom modes not shown");
    int number = 0;
    for (const cust_entry* entry : added) {
        mode_entry mode = entry_of_mode(record);
        customise(mode, *entry);
        if (mode.text.empty()) mode.text = entry->name;
        if (mode.text.empty()) continue;
        mode.name = entry->name.empty() ? mode.text : entry->name;
        // Each entry starts again from the key of the shared record, so the first one shown keeps
        // it, the second gets it plus 1, the third plus 2. An entry without text or name is passed
        // over before this line and uses up no number.
        mode.key += number++;
        mode.custom = true;
        modes.push_back(std::move(mode));
    }
}

// --- the list ---

// What the fields hold before the screen has its first row tells nothing.
static bool is_judged_later(op_link routine, const mode_entry& mode) {
    return needs_record(mode.flags) && table_get(routine, screen_rec::s_select) != 0;
}

// Modes that are not usable now stay in the list, but only if there is something to choose: a
// usable mode, one that is judged later, or an added one. With two modes whose conditions are both
// false and need no record, the result is empty; one usable mode beside them keeps all three.
static std::vector<mode_entry> trim_modes(op_link routine, op_link list) {
    constexpr std::size_t most_modes = 100;
    const std::vector<const cust_entry*> added = added_modes();
    std::vector<mode_entry> modes;
    bool any_usable = !added.empty();
    for (const auto item : table_list(prg->table, list, list_rec::next)) {
        // Only the modes kept so far count towards the limit, not those refused or suppressed, and
        // the custom modes are added after it.
        if (modes.size() == most_modes) break;
        mode_entry mode = entry_of_mode(table_get(item, list_rec::item));
        const mode_validity validity = valid_mode(routine, mode);
        any_usable = any_usable || validity == mode_usable ||
                     (validity == mode_not_now && is_judged_later(routine, mode));
        const cust_entry* const custom = find_override(scr->customisation, cust_mode, mode.name, {});
        if (validity == mode_unusable || is_suppressed(custom)) continue;
        if (custom) customise(mode, *custom);
        modes.push_back(std::move(mode));
    }
    if (!any_usable) return {};
    if (!added.empty()) add_custom_modes(modes, added);
    return modes;
}

// Without a match scr->mode stays as it was, so callers can try one preference after the other and
// keep the earlier choice.
template <class Test>
static bool make_current_if(Test test) {
    const auto found = std::ranges::find_if(scr->modes, test);
    if (found != scr->modes.end()) scr->mode = &*found;
    return found != scr->modes.end();
}

// The list must not be empty. Each later step overrides the one before when it finds a mode: first
// the front of the list, then the first mode that isn't passed over, last the default that the
// customisation names. A list of a show mode and a correct mode thus begins on the correct one,
// but with prompt_search on the show mode.
static void choose_first_mode(op_link routine) {
    scr->mode = &scr->modes.front();
    const int flags = table_get(routine, screen_rec::s_flags);
    const int passed_over = mode_rec::show | mode_rec::row_moves |
                            (flags & screen_rec::no_prompt_for_search ? mode_rec::page_moves : 0);
    if (!(flags & screen_rec::prompt_search))
        make_current_if([&](const mode_entry& mode) { return !(mode.flags & passed_over); });
    const cust_entry* const window = find_window_override(scr->customisation);
    if (window && window->default_text)
        make_current_if([&](const mode_entry& mode) { return mode.name == *window->default_text; });
}

static bool offers_find() {
    return std::ranges::any_of(scr->modes,
                               [](const mode_entry& mode) { return mode.flags & mode_rec::find; });
}

// Nothing but a customisation changes a procedure's list: all its calls share one.
static void take_procedure_modes(op_link routine, op_link list) {
    procedure_modes& known = statements_so_far().modes.at(list, [routine](op_link modes) {
        procedure_modes made;
        // The list goes into scr->modes as well, because choose_first_mode and offers_find work on
        // the running frame.
        scr->modes = made.offered = trim_modes(routine, modes);
        if (!scr->has_modes()) return made;
        choose_first_mode(routine);
        // The place is kept as an index: each call copies the list into its own frame, where a
        // pointer into this one would be wrong.
        made.first = static_cast<std::size_t>(scr->mode - scr->modes.data());
        made.can_find = offers_find();
        return made;
    });
    // Done also after the list has just been made, so that a first call and a later one leave the
    // frame in the same state.
    scr->modes = known.offered;
    scr->mode = scr->has_modes() ? &scr->modes[known.first] : nullptr;
    if (known.can_find) scr->flags |= frame_can_find;
}

const scr_frame& frame_with_mode(const scr_frame& frame) {
    const auto is_screen = [](const scr_frame& one) {
        return (get(one.record(), screen_rec::s_flags) & screen_rec::kind) == screen_rec::screen;
    };
    // The climb ends at the nearest screen or at a frame whose call named its modes. For a
    // procedure called by a menu that a screen has called, that is the screen, unless the menu's
    // call named modes.
    const scr_frame* found = &frame;
    while (found && !is_screen(*found) && !(found->flags & frame_modes_named)) found = found->caller;
    return found ? *found : frame;
}

void mode_list(op_link routine, int call_flags, op_link modes) {
    const scr_frame* const caller = scr->caller;
    // Nothing is set here, so the frame goes without modes when the call only shows, or when its
    // caller has none.
    if ((call_flags & do_flags::show) || (caller && !caller->has_modes())) return;
    if (!(call_flags & do_flags::same)) {
        const op_link list = modes ? modes : table_get(routine, screen_rec::s_modes);
        if (modes) scr->flags |= frame_modes_named;
        // A list shared between calls may hold nothing that depends on a customisation or on a
        // screen's records, hence both tests.
        if (list != 0 && !scr->customisation && is_kind(routine, screen_rec::procedure))
            return take_procedure_modes(routine, list);
        scr->modes = scr->own_modes = trim_modes(routine, list);
    } else if (const mode_entry* const mode = caller ? frame_with_mode(*caller).mode : nullptr;
               mode && valid_mode(routine, *mode) == mode_usable) {
        // The mode is copied, so that scr->mode will point into this frame's own list and not into
        // the caller's.
        scr->modes = scr->own_modes = {*mode};
        scr->flags |= frame_in_callers_mode;
    }
    if (!scr->has_modes()) return;
    choose_first_mode(routine);
    if (offers_find()) scr->flags |= frame_can_find;
}

bool mode_np(int flags, bool quiet) {
    // All the given flags have to be present, though the mode may have more; flags of 0 would
    // match the first mode.
    const bool found = make_current_if([&](const mode_entry& mode) { return (mode.flags & flags) == flags; });
    if (!found && !quiet) disp_beep();
    return found;
}
