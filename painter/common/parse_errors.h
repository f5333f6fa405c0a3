// Reports of what the painters find wrong in a source. Unlike the compilers they never give up: at the limit
// of errors they stop reporting and go on.
#pragma once

#include <cstdint>
#include <string_view>

namespace painter {

enum class error_reports : std::uint8_t {
    none,          // neither shown nor counted
    counted,       // only that
    then_ask,      // the user is asked afterwards whether to paint all the same
    acknowledged,  // after an edit or an undo
};
extern error_reports reperror;
extern int parse_errors;  // since the latest parse began

// Called before the first report of a parse: the painter makes room on its screen.
extern void (*before_first_report)();

// Errors are reported for as long as this lives, and counted from 0. What the scanner finds in a word is
// reported once, however often the word is read.
class reporting_errors {
  public:
    explicit reporting_errors(error_reports how);
    ~reporting_errors();
    reporting_errors(const reporting_errors&) = delete;
    reporting_errors& operator=(const reporting_errors&) = delete;

  private:
    error_reports before;
};

// A compile error about the current word, and an error with a text of its own. Both return -1.
int merror(int compile_error);
int pmsg(std::string_view text, std::string_view argument = {});

int scanner_error(int compile_error);  // for `gw_outerr`

}  // namespace painter
