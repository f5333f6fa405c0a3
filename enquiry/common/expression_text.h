// Reads an expression without compiling it, for the programs that edit sources: checks its syntax, copies its
// words with even spacing, and works out how wide its value is when shown. The words come from `getword`.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "language/scanner.h"
#include "lib/values/column_type.h"
#include "lib/values/field_desc.h"

struct operand_size {
    field_desc desc = 0;
    column_type type = column_type::numeric;  // `numeric` and `none` leave the expression's type as it is
    int follows_from = 0;  // of a function: its result is as wide as its arguments from this one on, from 1
};

// The widest of what was met.
struct expression_size {
    column_type type = column_type::numeric;
    int ints = 0, decs = 0, alphasize = 0;
    bool is_signed = false;
    int terms = 0;    // operands and operators, without strings
    int numbers = 0;  // numeric literals
    double last_number = 0;
    bool has_string = false;

    bool numeric() const { return ints > 0 || decs > 0; }
    void add(field_desc desc);  // a numeric descriptor's digits, or an alpha length
    void add_type(column_type letter) {
        type = letter == column_type::numeric || letter == column_type::none ? type : letter;
    }
    void add(const operand_size& operand) {
        add(operand.desc);
        add_type(operand.type);
    }
};

// What can be told of a function's argument before it is calculated.
struct known_argument {
    int length = 0;                // of a text
    std::optional<double> number;  // when it is just one number
    std::string text;              // when it is just one string
};

operand_size size_of_function(word_id function);

class expression_reader;

struct expression_host {
    operand_size (*field)(std::string_view name);
    operand_size (*function)(word_id function);
    operand_size (*number)() = [] { return operand_size{word_desc}; };  // the current word, a literal
    // Sees each keyword that stands as an operand, before it is copied. None when it isn't the host's, else
    // whether the expression goes on.
    std::optional<bool> (*operand)(expression_reader& reader);
    // Both are about the current word.
    void (*fault)(int compile_error);
    void (*ends_early)();
    int quotient_decimals = 0;  // the least that a division gives
};

// Calls that return false have reported an error. The word behind what was read stays to be read.
class expression_reader {
  public:
    static constexpr std::size_t line_width = 99;  // a longer line is continued before a word
    static constexpr int no_subscript = 0, computed_subscript = -1;

    explicit expression_reader(const expression_host& its_host) : host(its_host) {}

    bool read();
    // The rest of an expression whose first word, a field's name on that source line, is read already.
    bool read_behind(const std::string& name, int line);
    // The value when it is one whole number above 0. None after an error.
    std::optional<int> read_subscript();
    // For a host whose language has IF-THEN-ELSE(condition, value, value), when that is the current word.
    bool choice();

    void copy(std::string_view text, int line = lineno);  // as it stands
    void copy_word();                                     // the current one, and a blank
    int brackets() const { return open_brackets; }

    std::vector<std::string> lines;  // a new one starts where the source's does
    expression_size size;
    bool in_allowed = true;
    bool in_aggregate = false;
    // May know better than `host.function` how long a function's text is, once its arguments are read.
    std::optional<int> (*text_length)(word_id function, std::span<const known_argument>) = nullptr;

  private:
    bool operand();
    bool operators();
    bool field(const std::string& name);
    bool bracketed();
    bool set();
    bool constant();
    bool function();
    bool argument(known_argument& known);
    bool arguments(word_id function, operand_size& result);
    bool closed_by(word_id bracket, int compile_error);
    void remove_blank();

    const expression_host& host;
    int source_line = 0, open_brackets = 0, depth = 0;
};
