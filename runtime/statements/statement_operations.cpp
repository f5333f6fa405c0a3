/*
 * Carries out single operations of a program: run_statement picks the case by the operation's
 * code, reads the operands and calls the routine that does the work. The pointer it returns says
 * where the walk goes on: op itself, the last operation of an error handler that is to be passed
 * over, or a place chosen by a re-entry or an acknowledgement. Failures of files and records go
 * through shared helpers, which lead into the handler or end in ioerror. Messages look ahead at
 * the statements behind them, and call_routine hands that finding down to the routine it runs.
 */
#include "runtime/statements/statement_operations.h"

#include <cerrno>

#include "dbaccess/dbaccess.h"
#include "dbaccess/record_layer.h"
#include "display/display.h"
#include "display/expected_message.h"
#include "lib/program_hooks.h"
#include "lib/scoped_value.h"
#include "lib/text.h"
#include "lib/values/value_stack.h"
#include "runtime/dispatch.h"
#include "runtime/field_addressing.h"
#include "runtime/program/database_error.h"
#include "runtime/program/errors.h"
#include "runtime/program/procedures.h"
#include "runtime/program/program_end.h"
#include "runtime/reports/reports.h"
#include "runtime/screens/lists/screen_rows.h"
#include "runtime/screens/modes/modes.h"
#include "runtime/screens/screens.h"
#include "runtime/screens/steps/step_record.h"
#include "runtime/screens/steps/steps.h"
#include "runtime/select/select.h"
#include "runtime/statements/statements.h"

// --- ON ERROR ---

// The handler stands behind the statement, and `error_end` is its last operation. A statement that succeeds
// goes on after that one, a failure that the clause takes goes on into the handler.

bool in_errno_list(op_link list) {
    // An empty list takes every error, and so does any list in a program whose head lacks the
    // flag, as its codes are then not looked at.
    if (!(get(head, op_header::h_flags) & op_header::lists_error_codes) || list == 0) return true;
    // iserrno goes first, and errno counts only while iserrno is 0. A number left in iserrno would
    // therefore hide a later one in errno.
    const int error = iserrno != 0 ? iserrno : errno;
    for (const auto entry : table_list(prg->table, list, list_rec::next))
        if (get_nexpr(table_get(entry, list_rec::item), -1) == error) return true;
    return false;
}

// Without a handler there is nothing to pass over, and error_end is 0, which is no operation to go
// on from.
static const std::uint8_t* passed(const std::uint8_t* op, op_link error_end) {
    return error_end ? table_at(error_end) : op;
}

// A list of codes counts for nothing without a handler: error_end has to be there first.
static bool taken(op_link error_end, op_link error_codes) {
    return error_end != 0 && in_errno_list(error_codes);
}

// Has three ways out: success passes over the handler, a taken error returns op and so enters it,
// and for the rest ioerror must not come back, as no value is returned behind it.
static const std::uint8_t* database_result(const std::uint8_t* op, int result, const char* operation,
                                           const object_info* object, bool show_key) {
    const op_link error_end = get(op, op_database_operands::error_end);
    if (result == 0) return passed(op, error_end);
    if (taken(error_end, get(op, op_database_operands::error_codes))) return op;
    ioerror(operation, object, -1, show_key);
}

// A record was to be changed. No handler hears of a transaction log that can't be written.
static const std::uint8_t* change_result(const std::uint8_t* op, int result, const char* operation,
                                         op_link object, op_link error_codes) {
    // The codes come in as a parameter because UPDATE reads them through its own operand layout.
    // error_end is read through op_database_operands for UPDATE too, so it has to stand at the
    // same place in both layouts.
    const op_link error_end = get(op, op_database_operands::error_end);
    if (result == 0) return passed(op, error_end);
    if (!is_failed_log_write(iserrno) && taken(error_end, error_codes)) return op;
    ioerror(operation, &object_at(object), -1, true);
}

// --- files and records ---

static const std::uint8_t* open_statement(const std::uint8_t* op) {
    io_op_description.clear();
    const op_link record = get(op, op_database_operands::record);
    const op_link error_end = get(op, op_database_operands::error_end);
    object_info& object = object_at(table_get(record, open_rec::object));
    // Stays without a value when the statement names no file, which open_file can tell apart from
    // an empty name.
    std::optional<std::string> name;
    if (const op_link file = table_get(record, open_rec::file)) name = chain_file_name(file);
    const int result = open_file(object, name, table_get(record, open_rec::flags), 0, error_end != 0);
    return database_result(op, result, "OPEN", &object, false);
}

static const std::uint8_t* close_statement(const std::uint8_t* op) {
    io_op_description = "CLOSE";
    const int flags = get(op, op_database_operands::flags);
    const op_link link = get(op, op_database_operands::record);
    if (link == 0) {
        // Without an object this closes either the files of this program's db, or, with a null
        // pointer, those of no particular program. No result is looked at, so no handler comes
        // into it.
        close_as_asked(flags & op_database_operands::all_local ? &prg->db : nullptr);
        return op;
    }
    object_info& object = object_at(link);
    close_file(object, false);
    // The file is closed before it is removed. Without and_remove the result is 0, and the
    // statement counts as successful.
    const int result = flags & op_database_operands::and_remove ? remove_file(object) : 0;
    object.is_open = false;
    return database_result(op, result, "REMOVE", &object, false);
}

static const std::uint8_t* get_statement(const std::uint8_t* op) {
    io_op_description = "GET";
    const op_link spec = get(op, op_database_operands::record);
    const op_link error_end = get(op, op_database_operands::error_end);
    // A plain GET hands its handler and codes to get, which deals with the failure itself. A
    // result other than 0 that comes back here just has to lead into the handler.
    if (!(table_get(spec, index_spec::flags) & index_spec::look_up)) {
        const int result = get(spec, static_cast<int>(error_end), get(op, op_database_operands::error_codes));
        return result == 0 ? passed(op, error_end) : op;
    }
    const op_link error_codes = get(op, op_database_operands::error_codes);
    object_info& object = object_at(table_get(spec, index_spec::object));
    // The file is opened ahead only for a handler, so that a failure to open can be taken as well.
    // Without one, open_lookup isn't called and the failure is left to the lookup below.
    if (error_end != 0 && open_lookup(object) != 0 && in_errno_list(error_codes)) return op;
    // What movekeys returns tells whether the key values can match at all. If they can't, the
    // lookup still runs, but a record that it finds is treated as not found.
    const bool can_be_there = !movekeys(spec).exists();
    const lookup_key key{.number = table_get(spec, index_spec::index),
                         .approximate = (table_get(spec, index_spec::flags) & index_spec::partial_key) != 0,
                         .parts = table_get(spec, index_spec::key_fields)};
    if (lookup(object, key, table_get(spec, index_spec::fields)) == 0) {
        if (can_be_there) return passed(op, error_end);
        iserrno = ISERR_NOT_FOUND;
    }
    if (taken(error_end, error_codes)) return op;
    // Taken before movekeys and key2field run, so that the report names the lookup's failure
    // whatever they do to iserrno or errno.
    const int error = iserrno != 0 ? iserrno : errno;
    object.o_index = static_cast<std::int16_t>(key.number);  // the report shows the key that was sought
    movekeys(spec);
    key2field(spec);
    ioerror("LOOKUP", &object, error, true);
}

static const std::uint8_t* serial_statement(const std::uint8_t* op) {
    io_op_description = "SERIAL";
    const op_link error_end = get(op, op_database_operands::error_end);
    const int result =
        serial(get(op, op_database_operands::record), error_end, get(op, op_database_operands::error_codes));
    // serial has already checked the handler and its codes, and ends the program for an error that
    // they don't take. Here, anything but 0 means the handler.
    return result == 0 ? passed(op, error_end) : op;
}

static const std::uint8_t* insert_statement(const std::uint8_t* op) {
    io_op_description = "INSERT";
    const op_link object = get(op, op_database_operands::record);
    const int result = sel_insert(object);
    // Done whatever the result, and ahead of change_result, which doesn't come back from a failure
    // that no handler takes.
    note_given_to_other(object_at(object));
    return change_result(op, result, "INSERT", object, get(op, op_database_operands::error_codes));
}

static const std::uint8_t* update_statement(const std::uint8_t* op) {
    io_op_description = "UPDATE";
    const op_link object = get(op, op_update_operands::object), fields = get(op, op_update_operands::fields);
    std::vector<std::uint8_t> before;  // none where it has no record, whose the values could be
    const bool has_record = object_at(object).o_fd >= 0 && !(object_at(object).o_flags & ob_no_current);
    // The record as last seen has to be fetched before sel_update runs. It is needed to tell the
    // fields that this program has changed, and only while a row_keeper notes assignments.
    if (row_keeper::notes_assignments() && has_record) before = as_last_seen(object_at(object));
    // update_strict is added to whatever flags the statement carries, so no UPDATE statement runs
    // without it.
    const int result = sel_update(object, fields, update_strict | get(op, op_update_operands::flags));
    // The notes come before change_result because that may end the program. After a success the
    // stored fields are noted; after a failure the refused ones are, provided there was an earlier
    // state to compare them with.
    if (result == 0) {
        note_stored_fields(object_at(object), fields, before);
        note_stored_values(object_at(object), fields);
    } else {
        if (!before.empty()) note_refused_fields(object_at(object), fields, std::move(before));
        note_given_to_other(object_at(object));
    }
    return change_result(op, result, "UPDATE", object, get(op, op_update_operands::error_codes));
}

static const std::uint8_t* delete_statement(const std::uint8_t* op) {
    io_op_description = "DELETE";
    const op_link object = get(op, op_database_operands::record);
    return change_result(op, sel_delete(object), "DELETE", object,
                         get(op, op_database_operands::error_codes));
}

// Goes from the narrowest reach to the widest: one object, the files of this program's db, or all
// locks. A named object wins over the all_local flag.
static void unlock_statement(const std::uint8_t* op) {
    io_op_description = "UNLOCK";
    if (const op_link object = get(op, op_object_operands::object))
        unlock(object_at(object));
    else if (get(op, op_object_operands::flags) & op_object_operands::all_local)
        unlockall_prg(prg->db);
    else
        unlockall();
}

// --- transactions ---

static const std::uint8_t* begin_statement(const std::uint8_t* op) {
    const int flags = get(op, op_database_operands::flags);
    const op_link list = get(op, op_database_operands::record);
    std::vector<object_info*> objects;
    for (const auto entry : table_list(prg->table, list, list_rec::next))
        objects.push_back(&object_at(table_get(entry, list_rec::item)));
    // The leaving flag has a meaning only together with a list. With an empty list both listed and
    // all_but are false, whatever the flag says.
    const trans_objects members{.objects = objects,
                                .listed = list != 0,
                                .all_but = list != 0 && (flags & op_database_operands::leaving) != 0};
    return database_result(op, begin_trans(members, (flags & op_database_operands::free_locks) != 0),
                           "BEGIN TRANS", nullptr, false);
}

// --- reports ---

static const std::uint8_t* report_statement(const std::uint8_t* op) {
    const op_link error_end = get(op, op_report_operands::error_end);
    const bool show_message = get(op, op_report_operands::no_message) == 0;
    if (report(get(op, op_report_operands::report), show_message, error_end, true) == 0)
        return passed(op, error_end);
    // The number is put where in_errno_list looks first, so an older iserrno can't stand in for
    // the report's error. The current report then falls back to 0, the default one.
    iserrno = errno;
    prg->current_report = 0;
    return op;
}

static void section_statement(const std::uint8_t* op) {
    report_section(get(op, op_report_section_operands::report), get(op, op_report_section_operands::section));
}

// --- the screen ---

bool refresh_needed(op_link operation) {
    // A frame without modes that has the review line and shows a data grid gets no refresh from
    // here, whatever follows.
    const bool whole_screen = scr->modes.empty() && (scr->flags & frame_review_line) &&
                              (get(scr->record(), screen_rec::s_review) & screen_rec::data_grid);
    if (whole_screen) return false;
    const op_link next = table_get(operation, op_record::next);
    if (next == 0) return true;
    switch (table_get(next, op_record::code)) {
        case op_accept:
        case op_display:
        case op_clear:
        case op_box:
        case op_box_character:
        case op_check_box:
        case op_radio_button: return false;
        default: return true;
    }
}

// Does nothing in a frame without modes. Otherwise the walk goes on from the operand before
// instead of op, with the finishing flag and any pending key cleared, so that neither ends the new
// entry at once.
static const std::uint8_t* re_enter_statement(const std::uint8_t* op) {
    if (!scr->has_modes()) return op;
    const int mode = get(op, op_re_enter_operands::mode);
    re_enter = mode == op_re_enter_operands::automatic  ? re_enter_automatic
               : mode == op_re_enter_operands::optional ? re_enter_optional
                                                        : re_enter_mandatory;
    scr->flags &= ~frame_finishing;
    have_pending_key = 0;
    return table_at(get(op, op_re_enter_operands::before));
}

// Whether a message that these statements follow refuses what the user has typed.
static bool sends_back(op_link statement) {
    // Links have to grow from one statement to the next. One that doesn't ends the loop, which
    // could otherwise go round for ever.
    for (op_link next; statement != 0; statement = next > statement ? next : 0) {  // back in a damaged table
        next = table_get(statement, op_record::next);
        switch (table_get(statement, op_record::code)) {
            case op_re_enter: return true;
            case op_set:
            case op_set_array:
            case op_display:
            case op_clear:
            case op_refresh:
            case op_marker:
            case op_message:
            case op_acknowledge: break;
            default: return false;
        }
    }
    return false;
}

static bool caller_sends_back = false;  // behind the routine that runs, which only tells why

static void message_statement(const std::uint8_t* op) {
    // The refusal can stand in this routine or behind the call that led here, so both are asked.
    // The setting lasts only while the message is shown.
    const bool refuses = caller_sends_back || sends_back(get(op, op_record::next));
    const scoped_value expected(message_is_expected, !refuses);
    user_message(get(op, op_message_operands::items), get(op, op_message_operands::flags));
}

[[noreturn]] static void abort_statement(const std::uint8_t* op) {
    const op_link items = get(op, op_message_operands::items);
    // A server has nobody to read the message or press a key, so it goes straight to the log.
    // log_abort must not return, as this function is noreturn.
    if (!zor_api_server) {
        user_message(items, 0);
        ackmsg();
    }
    log_abort(proc_msg(items, 199));
}

static const std::uint8_t* acknowledge_statement(const std::uint8_t* op) {
    // When the entry is refused, keys typed ahead were meant for what would have followed. They
    // are dropped before the wait, not after it.
    if (caller_sends_back || sends_back(get(op, op_record::next))) di_drop_typed_ahead();
    const int last = acknowledge(static_cast<op_link>(op - head));
    // A link of 0 means that acknowledge has no other place to go on, and the walk stays behind
    // op.
    return last ? table_at(static_cast<op_link>(last)) : op;
}

// --- programs ---

// The step whose record the routine reads again, as its second page, and may store. One that is only shown
// does neither.
static step_record* step_with_page(op_link routine) {
    const scr_frame& frame = frame_with_mode(*scr);
    if (!frame.selection || !frame.has_modes() || only_enters(frame.mode_flags())) return nullptr;
    const bool is_its_own = running_step->frame == &frame && running_step->own.place.object;
    return is_its_own && running_step->own.place.object == primary_object(routine) ? running_step : nullptr;
}

static void run_page(const std::uint8_t* op, op_link routine, const call_settings& how) {
    // Marks this operation as the step's page call while the routine runs, and puts the earlier
    // value back afterwards, so calls may nest.
    const scoped_value page(running_step->page_call, op);
    if (step_record* const step = step_with_page(routine))
        run_second_page(*step, [&] { do_procedure(routine, how); });
    else
        do_procedure(routine, how);
}

// Returns false only when a sub-screen was left with escape set. For other calls the result is
// true even if escape is set, and escape itself is left as it is for others to see.
bool call_routine(const std::uint8_t* op, bool with_parameters) {
    const int flags = get(op, op_do_operands::flags);
    call_settings how{.flags = flags,
                      .modes = get(op, op_do_operands::modes),
                      .initial_mode = get(op, op_do_operands::initial_mode)};
    // Otherwise arguments and targets keep their defaults, and the operands for them aren't read.
    if (with_parameters) {
        how.arguments = get(op, op_do_operands::params);
        how.targets = get(op, op_do_operands::returning);
    }
    // What the user has cancelled before isn't this routine's. Others may ask for it.
    if (flags & do_flags::sub_screen) escape = 0;
    const op_link routine = get(op, op_do_operands::routine);
    // Replaces the outer value instead of adding to it: a routine called from a refusing one goes
    // by what follows its own call. The outer value returns when this call ends.
    const scoped_value refuses(caller_sends_back, sends_back(get(op, op_record::next)));
    // Without a running step there is no page to show, and the routine runs like any other.
    if ((flags & do_flags::same) && running_step)
        run_page(op, routine, how);
    else
        do_procedure(routine, how);
    sub_screen = escape != 0 && (flags & do_flags::sub_screen) != 0;
    return sub_screen == 0;
}

static const std::uint8_t* run_statement_of(const std::uint8_t* op, op_code code) {
    const op_link record = get(op, op_run_operands::record), error_end = get(op, op_run_operands::error_end);
    // Here a value other than 0 is success, the reverse of the results that database_result takes.
    const int succeeded =
        code == op_call ? run_child_program(record, error_end) : run_external(code, record, error_end);
    return succeeded ? passed(op, error_end) : op;
}

// Cases that return choose the place to go on themselves; those that break fall through to the
// end, which returns op. A new case that can lead into a handler has to return.
const std::uint8_t* run_statement(const std::uint8_t* op) {
    const auto code = static_cast<op_code>(get(op, op_record::code));
    // The link of an operation is its distance from head, the form in which refresh_needed looks
    // it up in the table.
    const auto operation = static_cast<op_link>(op - head);
    switch (code) {
        case op_open: return open_statement(op);
        case op_close: return close_statement(op);
        case op_position:
            io_op_description = "POSITION";
            position(get(op, op_database_operands::record));
            break;
        case op_get: return get_statement(op);
        case op_insert: return insert_statement(op);
        case op_update: return update_statement(op);
        case op_delete: return delete_statement(op);
        case op_unlock: unlock_statement(op); break;
        case op_serial: return serial_statement(op);
        case op_initialise:
            // The listed fields are the ones that keep their values; init_record empties all
            // others.
            init_record(get(op, op_object_operands::object), get(op, op_object_operands::fields));
            break;
        case op_save:
            // save_record takes the flags as a whole: any bit set puts the image on the object's
            // stack, and 0 replaces its single saved image.
            save_record(get(op, op_object_operands::object), get(op, op_object_operands::flags));
            break;
        case op_restore:
            // With the pushed flag the top image is used and then removed from the stack. Where
            // there is no image, the fields are made empty, except that a pushed restore with
            // leaving_all does nothing.
            rest_record(get(op, op_object_operands::object), get(op, op_object_operands::fields),
                        get(op, op_object_operands::flags));
            break;
        case op_begin: return begin_statement(op);
        case op_commit: return database_result(op, commit_trans(), "COMMIT TRANS", nullptr, false);
        case op_roll_back: {
            const int result = rollback_trans();
            // Runs whether or not the rollback succeeded, and before database_result, which may
            // not come back from a failure.
            leave_lost_files();
            return database_result(op, result, "ROLLBACK TRANS", nullptr, false);
        }
        case op_audit:
            // Flags other than 0 switch auditing off for the objects; only switching on reads the
            // operand to.
            if (get(op, op_audit_operands::flags))
                audit_off(get(op, op_audit_operands::objects));
            else
                audit_on(get(op, op_audit_operands::objects), get(op, op_audit_operands::to));
            break;
        case op_locking_method:
            prg->db.lock_wait = static_cast<std::int16_t>(get(op, op_locking_method_operands::method));
            break;

        case op_string:
            proc_string(get(op, op_string_operands::field), get(op, op_string_operands::subscript),
                        get(op, op_string_operands::clauses), get(op, op_string_operands::object_low));
            break;
        case op_set_record:
            set_corr(get(op, op_set_record_operands::target), get(op, op_set_record_operands::source));
            break;

        case op_display: disp(get(op, op_display_operands::item), refresh_needed(operation)); break;
        case op_clear: clear_statement(op, refresh_needed(operation)); break;
        case op_refresh: refresh_statement(op); break;
        case op_box: box_statement(op, refresh_needed(operation)); break;
        case op_box_character: box_character_statement(op, refresh_needed(operation)); break;
        case op_display_bitmap:
            disp_bitmap(get(op, op_area_operands::first), get(op, op_area_operands::second),
                        get(op, op_area_operands::bitmap), get(op, op_area_operands::flags));
            break;
        case op_message: message_statement(op); break;
        // Needs no break, as abort_statement doesn't return.
        case op_abort: abort_statement(op);
        case op_acknowledge: return acknowledge_statement(op);
        case op_pause:
            if (msgflag > 0)
                ackmsg();
            else
                press_return(scr->window);
            break;
        case op_re_enter: return re_enter_statement(op);
        case op_re_select: re_select_statement(); break;

        case op_report: return report_statement(op);
        case op_report_finish: rep_finish(get(op, op_report_finish_operands::report)); break;
        case op_print: print(get(op, op_display_operands::report), get(op, op_display_operands::item)); break;
        case op_report_section: section_statement(op); break;
        case op_page: {
            const int flags = get(op, op_page_operands::flags);
            // The last argument is false because a statement asks for this page; it doesn't come
            // about by itself.
            page(get(op, op_page_operands::report), flags & op_page_operands::no_header,
                 flags & op_page_operands::no_footer, false);
            break;
        }
        case op_skip:
            skip(get(op, op_lines_operands::report), get(op, op_lines_operands::lines),
                 get(op, op_lines_operands::to) != 0);
            break;
        case op_need: need(get(op, op_lines_operands::report), get(op, op_lines_operands::lines)); break;
        case op_set_value:
            set_report_value(get(op, op_set_value_operands::report), get(op, op_set_value_operands::value),
                             get(op, op_set_value_operands::target));
            break;

        case op_command:
        case op_call:
        case op_enquire: return run_statement_of(op, code);
        default: miscerror("Internal error - unknown op=%u", code);
    }
    return op;
}
