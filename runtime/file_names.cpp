// The names of files that statements put together from a program's own texts, which `swap_environ` expands,
// and from values. A value may be the name that a colleague has given a file, and must not lead to another
// one.
#include "lib/site/given_names.h"
#include "lib/text.h"
#include "runtime/dispatch.h"
#include "runtime/formulas.h"
#include "runtime/functions/functions.h"
#include "runtime/program/table_access.h"

namespace {

// Where a text lands in the finished name decides its treatment: `whole_name` leads to
// `as_it_stands`, the other two to `part_as_it_stands`, which is told whether the value begins the
// name.
enum class place { whole_name, beginning, behind };

}  // namespace

static std::string part_of_name(op_link chain, place at);

static std::string joined_parts(op_link arguments, place at, bool trimmed) {
    std::string name;
    for (const auto link : table_list(prg->table, arguments, op_record::next)) {
        if (table_get(link, op_record::code) != op_argument) break;  // the call itself
        // An empty part leaves the next one at the beginning: after "" a value still counts as
        // `beginning`. When the whole join stands behind something, none of its parts does.
        std::string part =
            part_of_name(table_get(link, op_argument_operands::chain),
                         name.empty() && at != place::behind ? place::beginning : place::behind);
        // A part of nothing but blanks becomes empty, since `npos` + 1 is 0.
        if (trimmed) part.resize(part.find_last_not_of(' ') + 1);
        if (!part.empty() && part.find_first_of("/\\") != 0) name = with_closed_variable(name);
        name += part;
    }
    return name;
}

// Evaluating the argument's chain gives the link of the object, whose own name, if set, goes
// before the file of its layout.
static const std::string& file_of_object(op_link argument) {
    const op_link reference = table_get(argument, op_argument_operands::chain);
    const object_info& object = object_at(static_cast<op_link>(get_dexpr(reference | numeric_is_chain)));
    return object.name ? *object.name : object.layout.file;
}

static std::string part_of_name(op_link chain, place at) {
    op_link last = chain;
    // Operands precede their operation, so the last one tells what the whole chain yields.
    for (const auto link : table_list(prg->table, chain, op_record::next)) last = link;
    const int code = table_get(last, op_record::code);
    if (code == op_choose) {
        using choice = op_choose_operands;
        const bool truth = condition_holds(table_get(last, choice::condition));
        return part_of_name(table_get(last, truth ? choice::when_true : choice::when_false), at);
    }
    const int function = code == op_function ? table_get(last, op_function_operands::function) : 0;
    if (function == fn_concat || function == fn_str_concat)
        return joined_parts(chain, at, function == fn_str_concat);
    if (function == fn_file_name) return file_of_object(chain);

    std::string_view text = chain_whole_text(chain);
    text = text.substr(0, text.find('\0'));
    // These texts pass unchanged, so variables in them can still be expanded; computed ones can't
    // take this way.
    if (code == op_push_literal || code == op_push_text) return std::string(text);
    return at == place::whole_name ? as_it_stands(text) : part_as_it_stands(text, at == place::beginning);
}

std::string chain_file_name(op_link chain) {
    // Has to come first, as `part_of_name` recurses without a limit of its own.
    translate_chain(chain);  // throws when the chain contains itself
    std::string name = part_of_name(chain, place::whole_name);
    strip_trail(name);
    return name;
}
