// The select list: columns, whole objects, and expressions with the fields that receive them.
#include <algorithm>

#include "compiler/definitions/fields.h"
#include "compiler/expressions/expression_parts.h"
#include "compiler/expressions/expressions.h"
#include "compiler/select/select_parts.h"
#include "lib/text.h"

// Compiles an item's expression into a chain of its own; 0 after an error.
static code_link item_expression(std::string_view first_name, column_type target = column_type::none) {
    startproc();
    // A first word that has been read already goes to getexpr1, otherwise getexpr reads it itself.
    // flushop runs only if the expression was compiled without error.
    const bool failed = (first_name.empty() ? getexpr(target) : getexpr1(first_name, target)) || flushop();
    // Closes what startproc opened, after an error too; only then is the rest of the statement
    // skipped.
    const code_link chain = endproc();
    if (!failed && chain != 0) return chain;
    nextstat();
    return 0;
}

// The item of a chain that is nothing but a column, else 0.
static code_link plain_column(code_link chain) {
    // One push without a subscript and with nothing behind it: A qualifies, A + 1 and A[2] don't.
    const bool plain = get_code(chain, op_record::code) == op_push_column &&
                       get_code(chain, op_record::next) == 0 &&
                       get_code(chain, op_column_operands::subscript) == 0;
    return plain ? get_code(chain, op_column_operands::item) : 0;
}

static void select_plain_column(code_link item, code_link chain) {
    // The item alone says all, so the push isn't needed. The code can be cut back only if this
    // push is its very end; otherwise what follows it would be lost.
    if (chain + op_kinds[op_push_column].length == code_length()) setbss(chain);
    select_item(item);
}

static void refuse_whole_array(code_link field) {
    err_msg("Can't reference entire array here", name_of_field(field));
}

// The column is an item of its own, so that the expression may read an object's field of the same name.
static void select_computed(code_link field, code_link chain) {
    const code_link item = new_item(0, field);
    put_code(item, sel_item_rec::expression, chain);
    add_bits(item, sel_item_rec::flags,
             sel_item_rec::selected | sel_item_rec::computed |
                 (columns.aggr_used ? sel_item_rec::uses_aggregate : 0));
    // A number field refuses text and any other field refuses a number.
    if (holds_number(field) ? shape.alpha() : shape.numeric())
        outerr_ex(ce_mixed_operands, column_name(item));
    // Neither side may be a whole array: first the receiving field is checked, then what the
    // expression read.
    if (is_array(field)) refuse_whole_array(field);
    if (columns.whole_array != 0) refuse_whole_array(columns.whole_array);
}

// --- expressions that are assigned to fields ---

static void assigned_item(std::string_view target, std::string_view first_name) {
    code_link field = 0;
    column_type type = column_type::none;
    if (!target.empty()) {
        field = select_rules->find_field(target, nullptr);
        if (field == 0) {
            nextstat();
            return;
        }
        type = get_code(field, field_rec::f_type);
        // Reported without returning, so that the expression is still read and parsing goes on
        // behind it.
        if (was_field_selected(current_select, 0, field)) err_msg("Field already selected", target);
    }
    const code_link chain = item_expression(first_name, type);
    if (chain == 0) return;
    if (field != 0) check_moment(field, chain);
    const reports_behind at_its_end;
    const code_link column = plain_column(chain);
    // A receiving field always leads to a computed item, even if the expression is a plain column.
    // Without one, only a single column that isn't selected yet is accepted.
    if (field != 0)
        select_computed(field, chain);
    else if (column == 0 && columns.whole_array != 0)
        refuse_whole_array(columns.whole_array);
    else if (column == 0)
        err_msg("Expressions must be assigned to a field");
    else if (item_has(column, sel_item_rec::selected))
        err_msg("Field already selected", column_name(column));
    else
        select_plain_column(column, chain);
}

// --- expressions that make columns of their own ---

// Not an operator that other languages have, such as ||.
static bool is_column_name() {
    // The parameter is unsigned because bytes from 0x80 up would be negative in a signed char and
    // fail the comparison.
    const auto is_letter = [](unsigned char c) { return (c >= 'a' && c <= 'z') || c >= 0x80; };
    return wordid == w_string || (wordid == w_name && std::ranges::any_of(word, is_letter));
}

// [AS] name; empty when there is none.
static std::string read_column_name() {
    const bool announced = skip_word(kw_as);
    getword();
    if (is_column_name()) return word;
    // A name is required only behind AS. Without AS any other word, such as FROM, is simply put
    // back for the caller.
    if (announced) outerr(ce_field_name_expected);
    put_back();
    return {};
}

static void defining_item(std::string_view given_name, std::string_view first_name) {
    // Counts on over all statements, so that generated names don't repeat from one SELECT to the
    // next until the 16 bits run over.
    static std::uint16_t generated_names = 0;
    const code_link chain = item_expression(first_name);
    if (chain == 0) return;
    const std::string name = given_name.empty() ? read_column_name() : std::string(given_name);
    const reports_behind at_its_end;
    code_link field = name.empty() ? 0 : select_rules->define_column(name);
    if (field == 0) {
        const code_link column = plain_column(chain);
        // A plain column without a usable new name keeps its own. If it is selected already, it
        // becomes a computed one: in SELECT A, A the second may be Calc1.
        if (column != 0 && !item_has(column, sel_item_rec::selected))
            return select_plain_column(column, chain);
        field = select_rules->define_column(text_format("Calc%d", ++generated_names));
    }
    if (field != 0) select_computed(field, chain);
}

// --- items ---

// `name` stood before "=", `first_name` is the expression's first word if that is read; either may be empty.
static void compile_select_item(std::string_view name, std::string_view first_name) {
    // selected_itself is set when no field receives the value; means_routine_field then doesn't
    // take a name for the routine's field.
    columns = {.array_ok = !first_name.empty(), .selected_itself = name.empty()};
    (select_rules->define_column ? defining_item : assigned_item)(name, first_name);
    // Reset, so that names in later clauses aren't judged by the state of this item.
    columns = {};
}

static void refuse_beside_star(std::string_view name) {
    const reports_behind at_the_name;
    if (select_has(current_select, select_rec::all_fields)) err_msg("Not valid when SELECT * used", name);
}

static void select_whole_object(select_draft& draft, std::string_view name) {
    const code_link entry = add_object(name);
    // An object listed twice, as in A.*, A.*, enters whole_objects once.
    if (entry == 0 || entry_has(entry, sel_from_rec::whole_record)) return;
    add_bits(entry, sel_from_rec::flags, sel_from_rec::whole_record);
    draft.whole_objects.push_back(entry);
}

static void select_named_item(select_draft& draft) {
    std::string name = get_qualified_name(word);
    if (name.starts_with(':')) {
        err_msg("Can't SELECT host fields", name);
    } else if (name.ends_with(".*")) {
        refuse_beside_star(name);
        // The view drops the last two characters: ORD.* becomes ORD.
        select_whole_object(draft, std::string_view(name).substr(0, name.size() - 2));
    } else if (skip_word(kw_equal)) {
        if (const std::size_t point = name.rfind('.'); point != name.npos) {
            err_msg("Object prefix not allowed", name);
            // After the report the bare name is used, so the expression behind the equals sign is
            // still compiled.
            name.erase(0, point + 1);
        }
        // The name is the receiver here and the expression's first word is still unread. In the
        // other branch the name itself is that first word.
        compile_select_item(name, {});
    } else {
        refuse_beside_star(name);
        compile_select_item({}, name);
    }
}

static bool starts_expression() {
    return (wordid & special) || wordid == kw_left_paren || wordid == kw_minus || wordid == w_string ||
           wordid == w_number || wordid == w_date || wordid == w_time;
}

// From the current word on.
static void select_items(select_draft& draft) {
    do {
        if (wordid == w_name) {
            select_named_item(draft);
        } else if (starts_expression() && !ends_statement()) {
            // The word already belongs to the expression, so getexpr has to read it again.
            put_back();
            compile_select_item({}, {});
        } else {
            outerr(ce_field_name_expected);
            return;
        }
        // Commas are optional between items; one that is there must be passed before the loop
        // reads the next word.
        skip_word(kw_comma);
    } while (getword() != kw_from && !ends_statement());
}

void parse_select_list(select_draft& draft) {
    getword();
    if (wordid == kw_distinct || wordid == kw_distinctrow) {
        add_bits(current_select, select_rec::flags, select_rec::distinct);
        getword();
    } else if (wordid == kw_all) {
        getword();
    }
    if (wordid == kw_star) {
        add_bits(current_select, select_rec::flags, select_rec::all_fields);
        getword();
        // Nothing but * was listed. Otherwise the word just read starts further items, such as
        // expressions with a receiving field.
        if (is_clause_word()) return put_back();
    }
    // As words, commas end an expression; if they were passed over, A, -B would read as A - B. The
    // setting ends with this function.
    const scoped_value commas_are_words(gw_return_comma, true);
    select_items(draft);
    // Gives back FROM, or the word at which the list stopped, to whoever reads the next clause.
    put_back();
}
