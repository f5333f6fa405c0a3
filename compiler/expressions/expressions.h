// Expressions and conditions. Each compiles from the words that follow into the current chain and leaves the
// first word behind it for the next getword. Results are 0, or not 0 after an error that was reported; the
// words are then skipped up to the next clause or statement.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "compiler/output/emission.h"
#include "lib/values/column_type.h"

// What a calculation leaves unsure about a moment: its time zone, then also whether it counts from midnight
// or from 1970, and at last whether it counts seconds or days.
enum class unsure { nothing, zone, start, unit };

// The kind and size of the value compiled last.
struct value_shape {
    int size = 0;  // largest alpha length, 0 for a number
    int ints = 0;  // most integer digits
    int decs = 0;  // most decimal places
    column_type type = column_type::numeric;
    column_type subject = column_type::numeric;  // of what stands before it: dates are compared with dates
    column_type target = column_type::none;      // of the field that takes the value, if that is known
    unsure about = unsure::nothing;
    std::string moment = {};                       // the first field that is one
    std::vector<code_link> local_timestamps = {};  // each {ts '...'}, while no DATE-TIME has been named
    std::string short_date = {};                   // without a year, where a number may be meant
    std::string year = {};                         // 2005 or YEAR, which is no day

    bool alpha() const { return size != 0; }
    bool numeric() const { return ints != 0 || decs != 0; }
    bool mixed() const { return alpha() && numeric(); }
    void add(field_desc desc);  // widens it to hold a field or literal of that kind
    void add_field(std::string_view name, field_desc desc, column_type its_type);
};
extern value_shape shape;

// A value. Its {ts '...'} is the local time where a DATE-TIME takes the value or stands beside it.
int getexpr(column_type target = column_type::none);
// A value whose first word, a field name, is read already.
int getexpr1(std::string_view first_name, column_type target = column_type::none);
int getlog();  // a condition

// The same, complete with the end of the expression, in a chain of their own. `chain` becomes its first
// operation, also after an error.
int value_chain(code_link& chain, column_type target = column_type::none);
int condition_chain(code_link& chain);
int condition_clause(std::uint8_t* operand);  // a condition, linked from a 3-byte operand

// Why a moment of one type is no value for another, or null.
const char* moment_fault(column_type a, column_type b, unsure about);
// Warns of that, and is true then. One of the two has the name.
bool check_moments(column_type a, column_type b, std::string_view name, unsure about = unsure::nothing);
// Warns of the value compiled last when no field of this type should take it.
void check_taken(column_type target, std::string_view name);

// The link of the only operation in a chain when that pushes a literal, else 0.
code_link single_literal(code_link chain);
double literal_value(code_link literal);  // of a number
// Warns when the chain is one literal that a field of this kind can't hold.
void check_literal(code_link chain, field_desc target);
void check_literal_for(code_link field, code_link chain);

// Compiles a number into a 3-byte operand: the value itself, or a chain for run time. Limits: 1 or more is
// the highest value a literal may have; any_literal takes what the operand can hold; chain_large also keeps
// negative and large literals, as chains, and chain_fraction fractions too.
inline constexpr int any_literal = 0, chain_large = -1, chain_fraction = -2;
int put_nexpr(std::uint8_t* operand, int limit);
// `literal` tells whether the number was one literal, and `value` is then that literal's value.
int put_nexpr_ex(std::uint8_t* operand, int limit, bool& literal, double& value);

int putfield(std::string_view name);  // pushes a field, its subscript included

// An optional subscript: the chain that computes it, or 0. `subscript` checks it against the field's
// occurrences.
code_link getsub();
code_link subscript(int occurs);

// Makes a literal of a word that names a constant, such as RED or SPACE, in the scanner's state.
void getspecial(word_id id);

// A program that compiles expressions over names of its own, as those of enquiries do, supplies them here.
// The numbers that it gives, never 0, come back as operands of the chain.
struct operand_supplier {
    // Sees every operand that is no literal first, as the current word. It must take the names, and may take
    // more: 0, not 0 after an error, or none for a word that it leaves to the compiler.
    std::optional<int> (*put_operand)(std::uint32_t mode);
    // For a function whose argument is a field, which `shape` must take in. 0 after an error.
    std::uint32_t (*field_reference)(std::string_view name);
    // `shape` is the argument's; there is none when rows are counted. Null: the program has no aggregates.
    std::uint32_t (*put_aggr)(word_id function, bool distinct, code_link argument) = nullptr;
    bool counts_expressions = false;                    // count(x) is taken, and counts rows
    int (*put_field)(std::string_view name) = nullptr;  // for getexpr1
    int (*put_select_set)() = nullptr;                  // behind "IN (", with SELECT as the current word
    bool (*changes_records)() = nullptr;                // so a date beside a moment is an error
};
extern const operand_supplier* supplied_operands;  // null in the 4GL and in SQL

inline bool is_aggregate(word_id function) {
    return function == kw_average || function == kw_count || function == kw_max || function == kw_min ||
           function == kw_sum;
}

// What the caller allows, or is told.
extern bool allow_all_sub;   // the next subscript may be [*] or missing, for the whole array
extern bool have_all_sub;    // it was
extern bool use_sel_fields;  // names are columns of the SELECT being compiled
extern bool aggregate_ok;
extern bool in_aggregate;
extern bool in_if_value;  // the condition of an IF-THEN-ELSE value is being compiled

// The fields of the program that statements name, noted while a list is given.
struct field_mention {
    code_link field;
    int line;
    bool assigned;
};
extern std::vector<field_mention>* mentioned_fields;

// The parts of the expression compiler, for the SQL compiler.
enum expression_mode : std::uint32_t {
    em_numeric = 0x0001,       // after a unary minus
    em_value = 0x0002,         // no conditions
    em_compared = 0x0004,      // a comparison was compiled
    em_order_given = 0x10000,  // COLLATE or ASCII was read, its comparison not yet
};
int expr(std::uint32_t mode);
int get_operand(std::uint32_t mode);
int put_constant();
