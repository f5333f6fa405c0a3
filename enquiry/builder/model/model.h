// The enquiry that is being edited. The reader fills it from a file, the screens change it in place, and the
// writer turns it into text again. No text in it is ever cut to a width.
#pragma once

#include <list>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "enquiry/common/picking/dictionary_lists.h"
#include "lib/values/column_type.h"
#include "lib/values/field_desc.h"

namespace zorenq {

using text_lines = std::vector<std::string>;  // without line ends

inline constexpr std::size_t longest_name = 30;
inline constexpr int widest_justify = 60;  // that an INPUT can have when it runs
inline constexpr int any_dictionary = -1;

enum class statement_kind { none, select, insert, update, remove };
enum class output_format { list, report, spreadsheet, external, excel };
enum class letter_case { as_typed, upper, lower };

struct enq_object {
    std::string name;    // what the enquiry calls it: the alias, or else the dictionary's name
    std::string object;  // the dictionary's name when `name` is an alias, else empty
    bool optional = false;
    // The target of an insert that is not read from. Whoever picks a value from it clears this; it is left
    // out of the from list while there is another object.
    bool only_target = false;
    int from_place = 0;  // of such a target that is read from: how many objects stand before it

    const std::string& dictionary_name() const { return object.empty() ? name : object; }
};

struct enq_field;

struct enq_field_ref {
    enq_field* field = nullptr;
    std::string prefix{};  // as the file had it; when empty the field's own is written
    bool whole = false;    // the file had an array without a subscript
};
using field_refs = std::vector<enq_field_ref>;

// One occurrence of a field: an array is as many nodes in a row. It is a plain field, an input field (it has
// a prompt) or a calculation (it has an expression).
struct enq_field {
    std::string name;  // digits for an unnamed expression
    std::string object_qualifier, alias_qualifier;
    int occurrences = 1;
    int occurrence = 1;                    // from 1
    column_type type = column_type::none;  // shown as alpha when it isn't known
    field_desc desc = 0;

    bool selected = false;  // in an update or an insert: it gets a value
    bool target = false;    // a field of the object that an insert fills
    int place = 0;          // among the values of an update or insert as read; those with 0 are written last

    // The item "object.*" that the field came from, and the number of its nodes, when the statement needs it
    // written in that form: it names one of the fields without a prefix elsewhere.
    std::string star;
    int star_nodes = 0;
    // It came from a star, and the statement names it without a prefix, which joins the objects that have it.
    // It must then have none anywhere.
    bool bare = false;

    text_lines expression;
    std::string calculation_name;  // what an insert's select part calls the value
    std::string prompt, help;      // without quotes
    letter_case input_case = letter_case::as_typed;
    int justify = 0;

    bool descending = false;  // where it stands in `ordlist`
    bool suppress = false, total = false, subtotal = false;
    int unique = 0;          // by which UNIQUE, from 1: its fields are shown again together
    field_refs breaks;       // of the subtotal
    text_lines within;       // likewise
    int subtotal_place = 0;  // among the subtotals as read; 0 for a new one, or with new breaks
    text_lines titles;       // without quotes
    column_type display_type = column_type::none;
    std::string picture;
    field_desc picture_desc = 0;

    bool is_input() const { return !prompt.empty(); }
    bool is_calculation() const { return !is_input() && !expression.empty(); }
    bool is_unnamed() const { return !name.empty() && name.find_first_not_of("0123456789") == name.npos; }
    const std::string& qualifier() const {
        return alias_qualifier.empty() ? object_qualifier : alias_qualifier;
    }
    std::string prefix() const { return bare ? "" : qualifier(); }  // as it is written
};
// Nodes never move, so references to them hold. Take a field out by clearing `selected`, or with
// remove_field.
using field_list = std::list<enq_field>;

struct title_line {
    int number = 1;       // 1 to 9
    std::string text;     // its items as source words
    int width = 0;        // of all items when printed; only the reader sets this and the next
    int first_piece = 0;  // how much of `text` is the first item
};

struct enquiry_model {
    statement_kind kind = statement_kind::none;
    bool all_fields = false;  // the select list is "*"
    bool distinct = false;
    text_lines comments;              // without their "//"
    std::vector<enq_object> objects;  // the first is what an update, a delete or an insert changes
    field_list fields;                // of an insert: the target's fields, with their values
    field_list selfields;             // the items of an insert's select part, as last read
    text_lines where, having;
    field_refs group_by, ordlist;
    std::string union_part;  // as it is written, from "union" on; empty when there is none

    output_format format = output_format::list;
    std::string excel_sheetname;
    std::string report;  // all that follows the word "rpt", byte for byte; may be empty

    std::vector<title_line> tlines;
    bool labels = false;  // `tlines` are label lines
    bool no_headings = false;
    std::string labwidth, labrepeat, repwidth;  // digits; empty when not set
    field_refs fldorder, unirec, newpage;
    bool list_sorts = false;  // `ordlist` was read there, and so comes behind the groups

    int expr_cnt = 0;  // unnamed expressions so far

    enquiry_model() = default;
    enquiry_model(enquiry_model&&) = default;  // no copies: their references would lead to the original
    enquiry_model& operator=(enquiry_model&&) = default;
};
extern enquiry_model enq;

// The calls that look into the dictionaries need them open. They leave the records in `dict` as they were.

// The entry of an object, or of an alias of it, which is made when there is none. An update and a delete
// have one entry only, which is renamed. The reference holds until the next change of `objects`.
enq_object& add_object(std::string_view object, std::string_view alias = {});
void remove_object(std::string_view object, std::string_view alias = {});
// The first entry, with `only_target` set, and all its fields as unselected targets.
void set_insert_target(std::string_view object);

// The first node of the field, which is appended with all its occurrences unless the enquiry has it: under
// this qualifier, or unselected. Targets of an insert are never found. `select` selects all occurrences.
enq_field& add_field(std::string_view name, std::string_view qualifier, bool select,
                     int dictionary = any_dictionary);
// Appends a node for each occurrence of `form`; the first of them.
enq_field& append_field(field_list& list, enq_field form);
// Name, type and size of a field from the dictionary; no type when that doesn't have it.
enq_field dictionary_field(std::string_view name, int dictionary = any_dictionary);
// The same for all fields of an object, in record order; none when there is no such object.
std::optional<std::vector<enq_field>> dictionary_fields(std::string_view object);
// The same for a list on the screen. Of a record whose fields are not all in the dictionary the user is told
// once, and gets the others.
std::optional<std::vector<browse_field>> fields_to_offer(int dictionary, std::string_view object,
                                                         bool each_occurrence);
// The enquiry's objects that have a field of this name.
std::vector<const enq_object*> objects_with(std::string_view field_name);
// The dictionary that has the object, or `any_dictionary`.
int dictionary_of(std::string_view object);
// Selects all fields of a dictionary object.
void loadfields(std::string_view object);
// Takes out all occurrences, and every reference to them.
void remove_field(const enq_field& field);
int next_unique();  // the number of a further UNIQUE
// Takes one node out of the select list or the assignments, with its value. References to it stay.
void deselect(enq_field& node);
std::set<std::string> selected_names();

// The first node for "name" or "prefix.name"; null when there is none.
enq_field* getfield(std::string_view text, field_list& among = enq.fields);
// The node of another occurrence of the same field; null when there is no such occurrence.
enq_field* occurrence_of(const enq_field& field, int occurrence);

std::string nextname();   // of the next unnamed expression
std::string dummyname();  // "temp-field-N", the first that no field and no value of an insert is called
std::string make_sub(int occurrences, int occurrence);  // "[3]", or nothing for a plain field
std::string subscripted_name(const enq_field& field);   // "sales[3]"
std::string full_name(const enq_field& field);          // "c.sales[3]"
std::string shown_name(const enq_field& field);  // as subscripted_name, but "<expr 2>" when it has none
const char* type_word(column_type type);         // "money" for a money type, and so on; else "alpha"

// In double quotes, or in single ones when it holds a double quote.
std::string quoted(std::string_view text);
// A prompt, title or literal as the user typed it, without the quotes that may enclose it. None when it holds
// both kinds of quotes and so can't be written.
std::optional<std::string> typed_text(std::string_view typed);

}  // namespace zorenq
