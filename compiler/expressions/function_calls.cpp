// Calls of built-in functions, aggregates, and IF-THEN-ELSE values.
#include <algorithm>
#include <array>
#include <cstdlib>

#include "compiler/clauses.h"
#include "compiler/compiler.h"
#include "compiler/definitions/fields.h"
#include "compiler/definitions/objects.h"
#include "compiler/expressions/expression_parts.h"
#include "compiler/select/select_policy.h"
#include "compiler/select/selects.h"
#include "compiler/statements/report_statements.h"
#include "language/function_table.h"
#include "lib/scoped_value.h"
#include "lib/site/settings.h"
#include "lib/values/value_stack.h"

namespace {

// State of one call while its arguments are read. getfunction copies the table entry into it,
// one_argument updates it after each argument, and emit_call and make_room_for_text read what has
// gathered. Since function is a copy, its type and result can be changed for this call without
// touching the table.
struct function_call {
    func_entry function;  // a copy, whose result may come from an argument
    bool distinct = false;
    code_link aggregate = 0;  // what put_aggr made of an aggregate's argument
    int arguments = 0;
    int text_length = 0;                            // of all arguments together
    // Stays 0 when the last numeric argument is calculated, so 0 means either a literal zero or
    // less, or a value that isn't known here.
    int width = 0;                                  // the last number that is written out
    column_type first_type = column_type::numeric;  // of the first argument
    value_shape recorded = {};                      // of the arguments that must agree
    bool has_recorded = false;
};

}  // namespace

// For faults without a ce_ code. Callers pass the result of nextstat on as their own failure.
static int call_fault(std::string_view text) {
    err_msg(text, word);
    return nextstat();
}

// Asked about the first kind, it tells whether the brackets may be missing or empty; asked about
// the next unread kind, whether the list may end there.
static bool may_be_left_out(int kind) {
    return kind == arg_none || kind == arg_report;
}

// --- arguments that are names ---

// A field that a function inside a SELECT names: it is selected, so that its column is there.
static std::uint32_t add_func_field(std::string_view name) {
    // The tag on the returned link tells a select item from the plain field link that
    // field_reference returns otherwise; 0 stays untagged, so that name_argument still sees the
    // failure.
    const code_link item = add_column(name);
    if (item == 0) return 0;
    const field_desc desc = get_code(get_code(item, sel_item_rec::field), field_rec::f_desc);
    shape.add(desc);
    if (!is_numeric(desc)) shape.type = column_type::alpha;
    return item | numeric_is_chain;
}

// A reference leads to the plain field. Of that, most functions only need what both have in common.
static std::uint32_t field_reference(std::string name, int kind) {
    // The order matters: supplied operands answer for each name first. Then, if columns are used,
    // a name becomes a column, unless it starts with a colon and the select rules know host
    // fields. So with host fields ":X" loses its colon below and is looked up as the field X.
    if (supplied_operands) return supplied_operands->field_reference(name);
    if (use_sel_fields && (name[0] != ':' || !select_rules->host_fields)) return add_func_field(name);
    if (name[0] == ':') name.erase(0, 1);
    code_link object = 0;
    const code_link field = get_fld(name, &object);
    // An array of such fields is an error, a single one only a warning.
    if (object != 0 && (get_code(object, object_rec::o_flags) & object_rec::no_joins))
        (kind == arg_numeric_array ? err_msg : warn_msg)("Function does not support NO-JOINS fields", name);
    return field;
}

// Emits the push of one reference into the chain that one_argument has opened. The shape is
// cleared first, so that agrees later sees this name alone and nothing of the argument before it.
static int name_argument(int kind) {
    shape = {};
    if (supplied_operands && (kind == arg_object || kind == arg_report))
        return call_fault("Function is invalid here");
    if (getword() != w_name)
        return statement_fault(kind == arg_object   ? ce_object_name_expected
                               : kind == arg_report ? ce_report_name_not_defined
                                                    : ce_field_name_expected);
    const std::string name = word;
    std::uint32_t reference;
    if (kind == arg_object) {
        reference = select_rules->find_object(name);
        push_reference(op_push_object_ref, reference);
    } else if (kind == arg_report) {
        reference = get_report(name);
        push_reference(op_push_literal, reference);
    } else {
        reference = field_reference(name, kind);
        push_reference(op_push_field_ref, reference);
    }
    if (reference == 0) return nextstat();
    // The next word has to be read to see a bracket. Any other word goes back, because
    // argument_list looks there for the comma or the closing bracket.
    if (getword() == kw_left_bracket) return call_fault("Subscripting not allowed here");
    put_back();
    return 0;
}

// --- checks ---

static bool agrees(function_call& call, int kind) {
    // The sign of a kind isn't part of what it asks for: a negative kind may repeat, see
    // argument_list. For the kinds that are recorded it also demands that the arguments are all
    // text or all not.
    switch (std::abs(kind)) {
        case arg_number:
        case arg_numeric_array: return !shape.alpha();
        case arg_alpha: return shape.alpha();
        case arg_any:
        case arg_field:
        case arg_shaping_field: break;
        default: return true;
    }
    // The first recorded argument has nothing to agree with and sets the measure for the later
    // ones.
    if (!call.has_recorded) {
        call.has_recorded = true;
        call.recorded = shape;
        return true;
    }
    // From here the record grows to hold either argument: 5 digits with 2 decimals and 3 digits
    // with 4 decimals give 5 digits with 4 decimals. The first type that isn't numeric stays, so a
    // number after a date leaves a date.
    if (kind < 0 && shape.alpha() != call.recorded.alpha()) return false;
    call.recorded.size = std::max(call.recorded.size, shape.size);
    call.recorded.ints = std::max(call.recorded.ints, shape.ints);
    call.recorded.decs = std::max(call.recorded.decs, shape.decs);
    call.recorded.about = std::max(call.recorded.about, shape.about);
    if (call.recorded.type == column_type::numeric) call.recorded.type = shape.type;
    return true;
}

// The result of functions that return one of their arguments.
static void take_result_shape(function_call& call) {
    // Works on the record of all arguments so far, so it can run again after each one and the last
    // run counts.
    const value_shape& from = call.recorded;
    call.function.type = from.type;
    if (!from.numeric()) {
        call.function.result = static_cast<field_desc>(from.size);
        return;
    }
    // Both parts together get at most 18 digits, and the decimals give way: 12 digits with 8
    // decimals become 12 with 6, and from 18 whole digits on no decimals are left.
    const int decs = from.ints + from.decs > 18 ? std::max(18 - from.ints, 0) : from.decs;
    call.function.result = make_desc(fd_float, from.ints, decs);
    if (!is_date_or_time(from.type)) call.function.result |= fd_signed;
}

// Gives 0 if the supplied operands have no put_aggr of their own; the ordinary one isn't used in
// their place.
static code_link new_aggregate(word_id function, bool distinct, code_link argument) {
    if (!supplied_operands) return put_aggr(function, distinct, argument);
    return supplied_operands->put_aggr ? supplied_operands->put_aggr(function, distinct, argument) : 0;
}

static int aggregate_argument(function_call& call, code_link chain) {
    // DISTINCT needs a chain of exactly one push of a field or column, without a subscript. A
    // second operation, as in a sum of two fields, shows as a next link that isn't 0.
    if (call.distinct) {
        if (get_code(chain, op_record::code) != op_push_field &&
            get_code(chain, op_record::code) != op_push_column)
            return call_fault("DISTINCT only applies to fields");
        if (get_code(chain, op_record::next) != 0) return call_fault("DISTINCT only applies to fields");
        if (get_code(chain, op_push_field_operands::subscript) != 0)
            return call_fault("DISTINCT field cannot be subscripted");
    }
    call.aggregate = new_aggregate(call.function.id, call.distinct, chain);
    return 0;
}

// What the argument has to be that comes now.
static column_type wanted_moment(const function_call& call) {
    // call.arguments still counts only those before the current one, so 1 means that the second
    // argument is being checked and 0 the first.
    if (call.arguments == 1 && call.function.code == fn_date_time) return column_type::time;
    if (call.arguments != 0) return column_type::none;
    switch (call.function.code) {
        case fn_day:
        case fn_month:
        case fn_year:
        case fn_dow:
        case fn_day_name:
        case fn_month_name:
        case fn_add_month:
        case fn_julian2date:
        case fn_date_time: return column_type::date;
        case fn_date_from_date_time:
        case fn_time_from_date_time: return column_type::date_time;
        default: return column_type::none;
    }
}

// LOCAL-DATE-TIME is the local time already.
static bool is_made_local_twice(const function_call& call) {
    // Runs after the count was raised, so 2 means that the second argument has just been read. A
    // width other than 0 means that it was a literal above zero.
    const bool takes_apart =
        call.function.code == fn_date_from_date_time || call.function.code == fn_time_from_date_time;
    return takes_apart && call.first_type == column_type::local_date_time && call.arguments == 2 &&
           call.width != 0;
}

// Compiles one argument into a chain of its own, checks it against its kind, and only then emits
// it or hands it to the aggregate. The steps rely on shape describing just this argument.
static int one_argument(function_call& call, int kind) {
    code_link chain;
    // Kinds from arg_field upwards are names, those below it are values to calculate.
    if (std::abs(kind) >= arg_field) {
        startproc();
        const int failed = name_argument(std::abs(kind));
        // Comes before the test of failed, so that each startproc has its endproc even when the
        // name was wrong.
        chain = endproc();
        if (failed) return -1;
    } else if (value_chain(chain)) {
        return -1;
    }
    if (!agrees(call, kind)) return statement_fault(ce_parameter_types_wrong);
    check_moments(wanted_moment(call), shape.type, word, std::max(shape.about, unsure::zone));
    if (is_aggregate(call.function.id)) {
        if (aggregate_argument(call, chain)) return -1;
    } else {
        put_code(genop(op_argument), op_argument_operands::chain, chain);
    }
    // The result is shaped anew after each such argument, as the record may have grown. COUNT and
    // the function fn_format_pic take any value too, but their result doesn't follow from it.
    const bool shapes_result = std::abs(kind) == arg_any || std::abs(kind) == arg_shaping_field;
    if (shapes_result && call.function.id != kw_count && call.function.code != fn_format_pic)
        take_result_shape(call);
    call.text_length += shape.size;
    if (shape.numeric()) {
        const code_link literal = single_literal(chain);
        // The count isn't raised yet, so 2 means the third argument. A literal 0 there makes the
        // result a local time; a calculated zero can't be seen here and leaves the type alone.
        const bool is_zone = call.function.code == fn_date_time && call.arguments == 2;
        if (is_zone && literal && literal_value(literal) == 0)
            call.function.type = column_type::local_date_time;
        // Clamped before the cast, so that a huge literal can't overflow the int; a negative one
        // becomes 0. A text argument leaves the earlier width as it was.
        call.width = literal ? static_cast<int>(std::clamp<double>(literal_value(literal), 0, fd_packed)) : 0;
    }
    // Raised only here: the tests above count from 0, the one below counts from 1.
    if (call.arguments++ == 0) call.first_type = shape.type;
    if (is_made_local_twice(call)) check_moments(column_type::date_time, call.first_type, word);
    return 0;
}

// The list behind the opening bracket.
static int argument_list(function_call& call) {
    // Walks through the kinds that the table gives. A positive kind serves one argument; a
    // negative one is never passed, so it serves all that follow.
    const auto& kinds = call.function.arguments;
    std::size_t next = 0;
    for (;;) {
        const int kind = next < kinds.size() ? kinds[next] : int{arg_none};
        const bool has_room = call.arguments < stack_size;  // all are calculated before the call
        if (kind == arg_none || !has_room) return statement_fault(ce_parameter_list_invalid);
        if (kind > 0) next++;
        if (one_argument(call, kind)) return -1;
        getword();
        if (ends_statement() || wordid == kw_right_paren) break;
        // Commas are optional: a word that is neither comma nor end is put back and starts the
        // next argument.
        if (wordid != kw_comma) put_back();
    }
    // The loop also stops where the statement ends, which is a list that was never closed.
    if (wordid != kw_right_paren) return statement_fault(ce_parameter_list_invalid);
    // A list may stop before a negative kind, even if that got no argument: after a positive kind
    // and a negative one, a single argument is enough.
    const int missing = next < kinds.size() ? kinds[next] : int{arg_none};
    return missing < 0 || may_be_left_out(missing) ? 0 : statement_fault(ce_parameter_list_invalid);
}

// COUNT, COUNT() and COUNT(*) all come here; the argument 0 stands for no chain.
static int count_rows(function_call& call) {
    call.aggregate = new_aggregate(kw_count, false, 0);
    return 0;
}

static int get_func_args(function_call& call) {
    const bool counts = call.function.id == kw_count;
    const bool needs_none = may_be_left_out(call.function.arguments[0]);
    if (getword() != kw_left_paren) {
        // The word belongs to whatever follows the call.
        put_back();
        if (counts) return count_rows(call);
        return needs_none ? 0 : statement_fault(ce_parameter_list_required);
    }
    getword();
    if (counts && wordid == kw_star)
        return getword() == kw_right_paren ? count_rows(call) : statement_fault(ce_parameter_list_invalid);
    if (wordid == kw_right_paren) {
        if (counts) return count_rows(call);
        return needs_none ? 0 : statement_fault(ce_parameter_list_invalid);
    }
    if (wordid == kw_distinct) {
        call.distinct = true;
        // The error doesn't end the call, so faults in the arguments are still found.
        if (!counts && call.function.id != kw_sum && call.function.id != kw_average)
            err_msg("DISTINCT invalid for this function", word);
    } else {
        put_back();
        // Without DISTINCT, COUNT takes a value only where the supplied operands say that they
        // count expressions.
        if (counts && !(supplied_operands && supplied_operands->counts_expressions))
            return statement_fault(ce_parameter_list_invalid);
    }
    return argument_list(call);
}

// The list must not be empty, since std::ranges::max needs at least one element.
static int longest(const auto& names) {
    return static_cast<int>(std::ranges::max(names, {}, &std::string::size).size());
}

// The table of functions only guesses how long a text is that is made from other texts, or that the site
// names. That does for a program, which names the field that receives it; a column that is made for the
// result must hold all of it.
static void make_room_for_text(function_call& call) {
    constexpr std::array of_texts{fn_concat,  fn_str_concat, fn_upper_case, fn_lower_case, fn_left_justify,
                                  fn_justify, fn_sub_string, fn_format_pic, fn_day_name,   fn_month_name};
    constexpr int longest_column = fd_packed - 1;  // that a descriptor can tell
    const bool makes_column = select_rules->define_column || supplied_operands;
    if (!makes_column || std::ranges::count(of_texts, call.function.code) == 0) return;
    // Texts of 10 and 20 joined need 30. For fn_justify a literal width of 40 wins over a text of
    // 10.
    int length = std::max(call.text_length, call.function.code == fn_justify ? call.width : 0);
    if (call.function.code == fn_day_name) length = longest(weekdaynames);
    if (call.function.code == fn_month_name) length = longest(monthnames);
    // With a text of 30 and a literal 5 as the third argument the result needs 5. A calculated
    // length leaves width at 0, and the whole text has to fit.
    const bool names_last = call.function.code == fn_sub_string && call.arguments == 3 && call.width > 0;
    if (names_last) length = std::min(length, call.width);
    // The table's guess is the lower bound, so a result only ever grows here. std::clamp needs
    // that guess to be no more than longest_column.
    call.function.result =
        static_cast<field_desc>(std::clamp<int>(length, call.function.result, longest_column));
}

// A calculated one has forgotten on the stack that it counts in Greenwich.
static void tell_kind_of_moment(function_call& call) {
    // Adds a literal 1 as a further argument that the source doesn't show. It has to run before
    // emit_call, which writes the number of arguments into the operation: two written ones are
    // sent as 3.
    if (call.first_type != column_type::date_time) return;
    startproc();
    push_number_literal(1, small_number_desc);
    put_code(genop(op_argument), op_argument_operands::chain, endproc());
    ++call.arguments;
}

static void emit_call(const function_call& call) {
    // The argument of an aggregate already went to new_aggregate, so only the link to that is
    // pushed and no function is called.
    if (is_aggregate(call.function.id)) {
        put_code(genop(op_push_aggregate), op_aggregate_operands::aggregate, call.aggregate);
        return;
    }
    code_link operation = push_function(call.function.code, call.arguments);
    if (!cmp_options.debug) return;
    std::uint8_t id[4];
    put_be32(id, call.function.id);
    put_code(operation, op_function_operands::keyword, putlit(const_bytes(id)));
}

// Emits the call alone. For getfunction the op_argument operations come before it, and arguments
// must be their number.
code_link push_function(int code, int arguments) {
    code_link operation = genop(op_function);
    put_code(operation, op_function_operands::function, code);
    put_code(operation, op_function_operands::arguments, arguments);
    return operation;
}

// Compiles a call whose name has just been read and adds its result to the shape of the expression
// around it. Returns 0, or 1 after a fault.
int getfunction(word_id id) {
    const func_entry* entry = find_function(id);
    if (entry == nullptr) abort_msg("Function not implemented", word);
    // Old programs name these, but no run time has ever known them.
    const bool is_lost = !supplied_operands && (entry->code == fn_row_no || entry->code == fn_col_no);
    // Reported only; the arguments are still compiled. Functions marked as compiled are not asked
    // about.
    if (is_lost || (select_rules->has_function && entry->use != function_use::compiled &&
                    !select_rules->has_function(entry->code)))
        err_msg("Function not implemented", word);
    function_call call{.function = *entry};
    const bool outer_aggregate = in_aggregate;
    if (is_aggregate(id)) {
        if (in_aggregate) {
            statement_fault(ce_aggregates_nested);
            return 1;
        }
        if (!aggregate_ok) outerr(ce_aggregates_invalid);
        in_aggregate = true;
    }
    // The arguments overwrite shape, so the expression so far is kept aside and the result is
    // added to it at the end.
    const value_shape outside = shape;
    shape = {.type = outside.type};
    const int failed = get_func_args(call);
    // Restored before failed is tested, or a fault inside one aggregate would make the next one
    // look nested.
    in_aggregate = outer_aggregate;
    if (failed) return 1;
    if (call.function.code == fn_format_pic) tell_kind_of_moment(call);
    emit_call(call);
    // Must come before the result is added to shape below; the emitted operation doesn't hold the
    // length.
    make_room_for_text(call);
    shape = outside;
    shape.add(call.function.result);
    // A numeric result doesn't erase the type of the expression so far.
    if (call.function.type != column_type::numeric) shape.type = call.function.type;
    shape.about = std::max(shape.about, call.recorded.about);
    if (call.function.code == fn_year) shape.year = "year";
    return 0;
}

// --- IF-THEN-ELSE(condition, value, value) ---

static void merge(value_shape& into, const value_shape& from) {
    // 3 digits with 2 decimals and 5 digits without give 5 with 2. The type is left out, because
    // get_if_value has its own rules for it.
    into.size = std::max(into.size, from.size);
    into.ints = std::max(into.ints, from.ints);
    into.decs = std::max(into.decs, from.decs);
    into.about = std::max(into.about, from.about);
    into.local_timestamps.insert(into.local_timestamps.end(), from.local_timestamps.begin(),
                                 from.local_timestamps.end());
}

static int choice_part(code_link operation, be24_at place, int (*compile)(code_link& chain)) {
    code_link chain;
    const int failed = compile(chain);
    put_code(operation, place, chain);
    if (failed) nextclause();
    return failed;
}

// Emits one op_choose and fills in its condition and both values as separate chains. The shape
// that results must hold either value, as which one is taken is known only at run time.
int get_if_value() {
    max_opt_ver(4);
    if (getword() != kw_left_paren) return clause_fault(ce_syntax);
    const scoped_value commas_separate(gw_return_comma, false);  // also in a select list
    value_shape merged = shape;
    code_link operation = genop(op_choose);
    constexpr auto value = [](code_link& chain) { return value_chain(chain); };
    const bool outer_condition = in_if_value;
    // Set for the condition only, and put back before a failure can return.
    in_if_value = true;
    const int failed = choice_part(operation, op_choose_operands::condition, condition_chain);
    in_if_value = outer_condition;
    if (failed || choice_part(operation, op_choose_operands::when_true, value)) return 1;
    merge(merged, shape);
    // Kept because compiling the other value overwrites shape.
    const column_type when_true = shape.type;
    if (when_true != column_type::numeric) merged.type = when_true;
    if (choice_part(operation, op_choose_operands::when_false, value)) return 1;
    merge(merged, shape);
    const bool has_timestamp = !merged.local_timestamps.empty();  // that follows the other value
    if (has_timestamp && shape.type == column_type::date_time) merged.type = shape.type;
    const unsure about = has_timestamp ? std::max(merged.about, unsure::zone) : merged.about;
    if (check_moments(when_true, shape.type, word, about)) merged.about = unsure::unit;
    // With a plain 0 first and a date second, the whole shows as a date.
    if (merged.type == column_type::numeric) merged.type = shape.type;
    shape = merged;
    return getword() == kw_right_paren ? 0 : clause_fault(ce_syntax);
}
