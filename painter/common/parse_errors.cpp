#include "painter/common/parse_errors.h"

#include <set>
#include <tuple>
#include <utility>

#include "language/compile_messages.h"
#include "language/scanner.h"
#include "language/screen_messages.h"

namespace painter {

error_reports reperror = error_reports::none;
int parse_errors;
void (*before_first_report)();

static std::set<std::tuple<int, int, int>> faulty_words;  // line, column and error

reporting_errors::reporting_errors(error_reports how) : before(std::exchange(reperror, how)) {
    parse_errors = error_cnt = errflg = 0;
    faulty_words.clear();
}

reporting_errors::~reporting_errors() {
    reperror = before;
}

// Counts an error and says whether to show it. The reporter would end the program, and with it the user's
// unsaved work, beyond its limit, and when Escape is pressed at a full screen while `errflg` is set.
static bool to_be_shown() {
    if (reperror == error_reports::none) return false;
    const bool is_first = parse_errors++ == 0;
    if (reperror == error_reports::counted) return false;
    if (is_first) {
        err_curr = 0;
        if (before_first_report) before_first_report();
    }
    return error_cnt < most_errors;
}

int merror(int compile_error) {
    if (to_be_shown()) outerr(compile_error);
    errflg = 0;
    return -1;
}

int pmsg(std::string_view text, std::string_view argument) {
    if (to_be_shown()) err_msg(text, argument);
    errflg = 0;
    return -1;
}

int scanner_error(int compile_error) {
    if (reperror == error_reports::none) return -1;
    return faulty_words.emplace(lineno, word_column, compile_error).second ? merror(compile_error) : -1;
}

}  // namespace painter
