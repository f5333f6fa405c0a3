// Where the rows of a SELECT go. Outputs are chained: sorting and DISTINCT hand their rows on to another one.
// A row holds the visible columns from offset 0, then the hidden ones.
//
// A file that can't be made or written shows a message and ends the program with `tidy_up(-1)`.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "enquiry/common/extract.h"
#include "enquiry/common/row_sort.h"

class row_output {
  public:
    virtual ~row_output() = default;
    virtual void write(const std::uint8_t* row) = 0;
    virtual void finish() = 0;  // after the last row: hands on what was held back, then finishes what follows
};

using xtr_columns = std::vector<xtr_column>;  // the visible columns, with their offsets
int record_length(const xtr_columns& columns);

// Holds all rows back; `finish` is the sort phase.
std::unique_ptr<row_output> sorted_rows(int row_length, std::vector<sort_key> order, row_output& next);

// Drops every row whose visible columns have the values of an earlier one. The others keep their order, but
// beyond `memory` they are held back until `finish`. Only the visible columns are handed on.
std::unique_ptr<row_output> distinct_rows(const xtr_columns& columns, row_output& next,
                                          std::size_t memory = row_sort::usual_memory / 2);

// The extract. `name` becomes a new temporary name before the file is made: the caller removes that file at
// the end.
std::unique_ptr<row_output> make_xtr(const xtr_columns& columns, std::string& name);

// A line of text for each row: on standard output, or in the current directory in a file that is named after
// the enquiry, ".txt" with bars and ".prn" with commas.
enum class separated_by { bars, commas };
std::string extern_file(separated_by separator, const std::string& enquiry_name);
std::unique_ptr<row_output> text_lines(const xtr_columns& columns, separated_by separator);
std::unique_ptr<row_output> make_extern(const xtr_columns& columns, separated_by separator,
                                        const std::string& enquiry_name);

// The cells of a spreadsheet on the workstation; the name may be empty. When the spreadsheet can't be
// reached, a message says so, the rows go nowhere, and `errflg` is -1.
std::unique_ptr<row_output> initiate_excel(const xtr_columns& columns, const std::string& sheet_name);
void close_excel();  // for a run that ends early: the sheet must not stay minimised

// One occurrence of a column as these lines and cells show it: a number without its leading blanks, a text
// without its trailing ones, but never empty.
std::string field_text(const std::uint8_t* field, const xtr_column& column);

enum class runner_text;
[[noreturn]] void file_failure(runner_text what, const std::string& name);  // goes by `errno`
