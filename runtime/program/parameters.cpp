// Parameters and return values: by value between routines, as texts between programs.
#include <fcntl.h>

#include <cstring>

#include "lib/descriptor.h"
#include "lib/file_rights.h"
#include "lib/new_file.h"
#include "lib/program_hooks.h"
#include "lib/rightful_names.h"
#include "lib/text.h"
#include "lib/values/dates.h"
#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"
#include "runtime/dispatch.h"
#include "runtime/field_addressing.h"
#include "runtime/program/command_words.h"
#include "runtime/program/procedures.h"
#include "runtime/program/program_end.h"
#include "runtime/program/table_access.h"
#include "runtime/screens/showing/record_fields.h"
#include "runtime/statement_cache.h"

// Carries values into a routine's locals when it starts and out of them when it ends.
// `load_params` empties the locals, then fills the parameters from a library's caller, from a
// routine of the same program or from the command line; `return_params` makes the matching choice
// for the results. Within a process, fields are copied or converted through the value stack, and
// between programs each element travels as one word. A link has a meaning only in its own
// program's table, so the code that serves a library call switches the current program around each
// step.
std::string return_file, passed_values;
bool started_by_call;

namespace {

// A field with what every move needs, read once. Its program must be current.
struct field_form {
    op_link link;
    int count, size;
    field_desc desc;
    column_type type;
    std::uint32_t place;  // in its storage

    explicit field_form(op_link field)
        : link(field),
          count(element_count(field)),
          size(element_size(field)),
          desc(descriptor(field)),
          type(type_letter(field)),
          place(table_get(field, field_rec::f_addr)) {}
    // Fields of the same form can be copied byte by byte; others are converted through the value
    // stack.
    bool same_form(const field_form& other) const {
        return desc == other.desc && type == other.type && count == other.count;
    }
    std::size_t bytes() const { return static_cast<std::size_t>(count) * size; }
};

}  // namespace

constexpr std::size_t longest_number = 64;  // that a damaged field record can claim

// Makes the image of a routine's locals before any assignment, which `clear_locals` copies at each
// call.
static std::vector<std::uint8_t> empty_locals(op_link routine) {
    scr_frame frame;
    // The room reserved behind the locals keeps an access through a damaged number field at their
    // end inside the allocation.
    frame.locals.reserve(table_get(routine, screen_rec::s_locsize) + longest_number);
    frame.locals.resize(table_get(routine, screen_rec::s_locsize));
    for (const auto field :
         table_list(prg->table, table_get(routine, screen_rec::s_locals), field_rec::f_next)) {
        const field_form local(field);
        // A field at place 0 is not set here, so it adds nothing to the zeros from `resize`.
        if (local.place == 0) continue;
        set_null_val(local_storage(frame, field), local.desc, local.type, local.count);
    }
    // A member isn't moved by a plain return; without `std::move` the locals would be copied.
    return std::move(frame.locals);
}

static void clear_locals(op_link routine, scr_frame& frame) {
    const std::vector<std::uint8_t>& empty = statements_so_far().empty_locals.at(routine, empty_locals);
    // Reserving comes before `assign`, which then fits into the capacity and keeps the spare room
    // behind the last local.
    frame.locals.reserve(empty.size() + longest_number);
    frame.locals.assign(empty.begin(), empty.end());
}

// --- from the command line ---

// Behind the program's name.
static passed_word command_line_word(std::size_t number) {
    if (const child_program* const called = called_program()) return called->parameters[number];
    // The program's name is argument 0, so word 0 is argument 1. A word beyond the end of
    // `passed_values` counts as text.
    return {prg_main->arguments[number + 1], number < passed_values.size() && passed_values[number] == '1'};
}

static void load_command_line(op_link routine, scr_frame& frame) {
    // Counts words across all parameters: an array of 3 followed by a single field takes words 0
    // to 2 and then word 3.
    std::size_t next = 0;
    for (const auto entry :
         table_list(prg->table, table_get(routine, screen_rec::s_params), param_rec::next)) {
        const field_form field(table_get(entry, param_rec::field));
        std::uint8_t* to = local_storage(frame, field.link);
        for (int element = 0; element < field.count; ++element, to += field.size) {
            // The size includes the program's name. With two words it is 3, so `next` may be 0 or
            // 1, and a third element ends in the error. Surplus words are ignored.
            if (next + 1 >= prg_main->arguments.size())
                miscerror("Insufficient number of parameters passed to program");
            const passed_word word = command_line_word(next++);
            if (!push_other_kind(word, field.desc, field.type)) {
                // A called program may cut values, and texts for fields that aren't numeric. A
                // text for a numeric field, and a word from a real command line, must fit or the
                // program ends.
                const bool may_be_cut =
                    called_program() && (word.is_value || !is_numeric(field.desc));  // as by SET
                if (!may_be_cut && !fits_field(word.text, field.link, word.is_value))
                    miscerror("Value out of range for field: %s",  // `PARAMETERS` shows it to whom it may
                              std::string(field_name(field.link)).c_str());
                push_word(word.text, field.desc, field.type);
            }
            store(to, field.desc, field.type);
        }
    }
}

// --- from a caller ---

static std::uint8_t* plain_address(op_link chain, op_link field) {
    return field_addr(nullptr, field, 0, table_get(chain, op_push_field_operands::object));
}

// Converts element by element. Each pointer moves by the size of its own field: from 2-byte to
// 4-byte elements, the third is read at offset 4 and stored at offset 8. The source needs at least
// `field.count` elements.
static void load_elements(const field_form& from, const std::uint8_t* source, const field_form& field,
                          std::uint8_t* to) {
    for (int element = 0; element < field.count; ++element) {
        pushfld(source, from.desc, from.type);
        store(to, field.desc, field.type);
        source += from.size;
        to += field.size;
    }
}

// One argument, evaluated in the calling program, which is current.
static void load_argument(op_link chain, const field_form& field, std::uint8_t* to) {
    // An argument that is just a field can be copied or converted from its storage; any other
    // chain is evaluated and its result stored.
    const op_link plain = plain_field(chain);
    if (plain == 0) {
        // An expression leaves one value, which can't fill an array.
        if (field.count > 1) miscerror("Internal error 1 in load_params");
        proc(chain);
        return store(to, field.desc, field.type);
    }
    const field_form from(plain);
    const std::uint8_t* const source = plain_address(chain, plain);
    if (from.same_form(field)) {
        std::memcpy(to, source, field.bytes());
        return;
    }
    // An array of 3 needs an array of 3. A single parameter takes one element, whatever the count
    // of the source.
    if (field.count > 1 && from.count != field.count) miscerror("Internal error 2 in load_params");
    load_elements(from, source, field, to);
}

// Pairs parameters with arguments until either list ends, so a parameter without an argument keeps
// its empty value. The result is cached by `pass_arguments` and must not depend on a particular
// frame.
static std::vector<passed_argument> translate_arguments(op_link routine, op_link list) {
    std::vector<passed_argument> made;
    op_link entry = table_get(routine, screen_rec::s_params);
    for (; entry != 0 && list != 0; entry = table_get(entry, param_rec::next)) {
        const op_link field = table_get(entry, param_rec::field), chain = table_get(list, list_rec::item);
        // `pass_arguments` uses the target's place as an offset into the locals, which would be
        // wrong for a field stored elsewhere.
        if (!is_local(table_at(field))) throw bad_table_link(field);
        passed_argument& argument = made.emplace_back();
        // An array doesn't fit into a single assignment, so its chain is kept and goes through
        // `load_argument` at each call.
        if (element_count(field) > 1) {
            argument.array = chain;
            argument.set.target = translate_field(field, 0, 0);
        } else {
            argument.set = assignment_of(chain, translate_field(field, 0, 0));
        }
        list = table_get(list, list_rec::next);
    }
    return made;
}

// As `load_arguments`, for the calls that programs are full of: those of their own routines.
static void pass_arguments(op_link routine, scr_frame& frame, op_link list) {
    if (list == 0) return;
    const auto translate = [routine](op_link arguments) { return translate_arguments(routine, arguments); };
    // The cache is keyed by the argument list alone, so a list must belong to calls of one
    // routine.
    for (const passed_argument& argument : statements_so_far().arguments.at(list, translate)) {
        const operand& parameter = argument.set.target;
        // Tested before the address is formed, so a damaged table can't make the assignment write
        // behind the locals.
        if (parameter.local_end > frame.locals.size()) throw bad_table_link(parameter.field);
        std::uint8_t* const to = frame.locals.data() + parameter.local_start;
        if (argument.array) [[unlikely]]
            load_argument(argument.array, field_form(parameter.field), to);
        else
            assign_at(to, argument.set);
    }
}

// From a program that calls a library's routine.
static void load_arguments(op_link routine, scr_frame& frame, op_link arguments, prg_rec* caller) {
    prg_rec* const own = prg;
    op_link entry = table_get(routine, screen_rec::s_params);
    while (entry != 0 && arguments != 0) {
        const field_form field(table_get(entry, param_rec::field));
        // Moves on while the routine's own program is current, since `entry` is a link in its
        // table. `arguments` belongs to the caller and moves on before the switch back.
        entry = table_get(entry, param_rec::next);
        std::uint8_t* const to = local_storage(frame, field.link);
        set_prg_ptrs(caller);
        load_argument(table_get(arguments, list_rec::item), field, to);
        arguments = table_get(arguments, list_rec::next);
        set_prg_ptrs(own);
    }
}

// Emptying comes first, because fewer arguments than parameters are allowed and the buffer may
// hold values of an earlier call. A `caller` means a library call, so it is tested before
// `frame.caller`.
void load_params(op_link routine, scr_frame& frame, op_link arguments, prg_rec* caller) {
    clear_locals(routine, frame);
    if (caller)
        load_arguments(routine, frame, arguments, caller);
    else if (frame.caller)
        pass_arguments(routine, frame, arguments);
    else
        load_command_line(routine, frame);
}

// --- back to the caller ---

// Stores the elements of a returned field into the target, in the calling program.
static void return_elements(const field_form& from, const std::uint8_t* source, const field_form& target,
                            std::uint8_t* to, bool same) {
    // `curr_sub` moves on with the two pointers; `return_to_caller` sets it to 0 when the targets
    // are done.
    for (int element = 0; element < from.count; ++element, ++curr_sub) {
        if (same) {
            std::memcpy(to, source, from.size);
        } else {
            pushfld(source, from.desc, from.type);
            store(to, target.desc, target.type);
        }
        join_field(target.link, 0);
        noted_assignments::note(to);
        source += from.size;
        to += target.size;
    }
}

static void return_field(const field_form& from, const std::uint8_t* source, op_link target_entry) {
    const field_form target(table_get(target_entry, returning_rec::field));
    const op_link subscript = table_get(target_entry, returning_rec::subscript);
    std::uint8_t* const to = field_addr(nullptr, target.link, subscript, 0);
    // With a subscript the target is one element, so equal array forms don't allow a copy of the
    // whole.
    const bool same = from.same_form(target) && subscript == 0;
    if (!same) {
        // Three elements may go to a target of three without a subscript, but not to one of four
        // or to a single element of an array.
        if (from.count > 1 && (from.count != target.count || subscript != 0))
            miscerror("Internal error 1 in return_params");
        // One value for a whole array doesn't say which element is meant.
        if (from.count == 1 && target.count > 1 && subscript == 0)
            miscerror("Internal error 2 in return_params");
    }
    return_elements(from, source, target, to, same);
}

static void return_to_caller(op_link returns, scr_frame& frame, op_link targets, prg_rec* caller) {
    prg_rec* const own = prg;
    // Kept before any switch: `from.link` belongs to this table, while `head` goes with the
    // current program.
    const std::uint8_t* const table = head;
    while (returns != 0 && targets != 0) {
        const field_form from(table_get(returns, param_rec::field));
        // The address and the next link are taken before the switch, because both need the
        // routine's own table.
        const std::uint8_t* const source = local_storage(frame, from.link);
        returns = table_get(returns, param_rec::next);
        if (caller) set_prg_ptrs(caller);
        return_field(from, source, targets);
        note_returned(table, from.link, table_get(targets, returning_rec::field),
                      table_get(targets, returning_rec::subscript));
        targets = table_get(targets, returning_rec::next);
        if (caller) set_prg_ptrs(own);
    }
    curr_sub = 0;
}

// An array of 3 gives three words, in the order in which `load_command_line` would take them.
static std::vector<passed_word> returned_words(op_link returns, scr_frame& frame) {
    std::vector<passed_word> words;
    for (const auto entry : table_list(prg->table, returns, param_rec::next)) {
        const field_form from(table_get(entry, param_rec::field));
        const std::uint8_t* source = local_storage(frame, from.link);
        for (int element = 0; element < from.count; ++element, source += from.size) {
            pushfld(source, from.desc, from.type);
            words.push_back(passed_move(0));
        }
    }
    return words;
}

// Into the file that it has just made for them.
static bool write_for_caller(std::string_view text) {
    file_descriptor file(open_rightly_named(return_file, O_WRONLY | O_CREAT | O_TRUNC));
    // Closing counts as part of writing, since some write errors are reported only then.
    return file && write_all(file.get(), text) && file.close();
}

// A CALL wants to know which words are values. Scripts that give only -p get the bare words, in a folder
// where others may lay links and open files.
static void write_return_file(const std::vector<passed_word>& words) {
    std::string text;
    // For a CALL the value 12 is written as "12", a blank and the line end, and a text without the
    // blank. Other readers get "12" and the line end.
    for (const passed_word& word : words)
        text += word.text + (word.is_value && started_by_call ? " \n" : "\n");
    // The caller would take a part of the last value for all of it.
    if (!(started_by_call ? write_for_caller(text)
                          : write_named_output(return_file, text, mode_of_new_file())))
        miscerror("Can't write return parameters file (err=%d)", errno);
}

// Only a routine without any caller hands its results out of the program: to the calling program
// in the same process, to the API server or into the file. If none of these applies, they are
// dropped.
void return_params(op_link routine, scr_frame& frame, op_link targets, prg_rec* caller) {
    const op_link returns = table_get(routine, screen_rec::s_returns);
    if (frame.caller || caller)
        return_to_caller(returns, frame, targets, caller);
    else if (child_program* const called = called_program())
        called->results = returned_words(returns, frame);
    else if (zor_api_server)
        prg_main->returned = texts_of(returned_words(returns, frame));
    else if (!return_file.empty())
        write_return_file(returned_words(returns, frame));
}
