// What the fields of the print manager's forms accept, what they say to the rest, and what they make of it.
#include "printmgr/screens/validators.h"

#include <gtest/gtest.h>

#include "lib/program_hooks.h"
#include "lib/scoped_value.h"
#include "printmgr/texts.h"

// Runs one table of cases through the checks, so a new rule needs a new row rather than new code.
// A case passes when the message, the verdict and the text left in the field are all as the row
// says.
TEST(validators, tell_what_is_wrong_and_keep_what_is_right) {
    const scoped_value texts(hooks.texts, print_manager_texts);
    const scoped_value in_batch(_batched, std::uint8_t{1});  // messages go to the standard error
    // The report has 3 pages here, so "3" passes, while "4" is refused and the field is set back
    // to "3".
    const auto from = [](std::string& value) { return fromval(value, 3); };
    // With 0 pages there is no upper limit to test against: the "4" that was refused above is
    // accepted.
    const auto from_unknown = [](std::string& value) { return fromval(value, 0); };
    // The FROM page is 2, which makes "2" the lowest TO page that passes and "1" too low.
    const auto to = [](std::string& value) { return toval(value, 2); };
    const struct {
        // A plain function pointer, so a lambda can stand here as long as it captures nothing.
        field_verdict (*check)(std::string&);
        std::vector<std::string> accepted;               // and kept as they are
        // An empty message means that the value is accepted but rewritten, as "y" becomes "Y". A
        // refused value may be rewritten too: "u" as a form size leaves "N".
        std::vector<std::array<std::string, 3>> others;  // what is typed, what stays of it, what is said
    } fields[] = {
        {dayval, {"", "0", "12"}, {{"-1", "-1", "Invalid number of days"}}},
        {copyval,
         {"1", "999"},
         {{"0", "0", "Number of copies must be between 1 and 999"},
          {"1000", "1000", "Number of copies must be between 1 and 999"},
          {"x", "x", "Number of copies must be numeric"}}},
        {skipval, {"-5", "7"}, {{"+5", "+5", "Page to skip must be numeric"}}},
        {lineval,
         {"0", "20"},
         {{"21", "21", "Must be in range from 0 to 20 inclusive"},
          {"a", "a", "Invalid starting line number"}}},
        {scalval,
         {"50", "100"},
         {{"49", "49", "Scale factor must be between 50 and 100"},
          {"101", "101", "Scale factor must be between 50 and 100"},
          {"a", "a", "scale factor must be numeric"}}},
        {lengthval,
         {"1", "66"},
         {{"0", "0", "Length must be greater than 0"}, {"-1", "-1", "Page length must be numeric"}}},
        {from,
         {"0", "3"},
         {{"4", "3", "Must be in range from 0 to 3 inclusive"}, {"a", "a", "From page must be numeric"}}},
        {from_unknown, {"4"}, {}},
        {to,
         {"2", "9"},
         {{"1", "1", "TO page must be greater than or equal to the FROM page"},
          {"0", "0", "To page must be greater than zero"},
          {"a", "a", "To page must be numeric"}}},
        {yesnoval, {"", "Y", "N"}, {{"y", "Y", ""}, {"x", "X", "Enter a 'Y' or 'N' only"}}},
        {xmltxtval, {"X", "H", "T"}, {{"h", "H", ""}, {"y", "Y", "X - XML, H - HTML, T - Text"}}},
        {sortbyval, {"U", "D"}, {{"d", "D", ""}, {"n", "N", "Enter a 'U'ser or 'D'ate only"}}},
        {formsizeval, {"N", "W"}, {{"w", "W", ""}, {"u", "N", "Enter a 'N'ormal or 'W'ide only"}}},
        {preformval, {"", "/"}, {{"/no ne", "/no ne", "Pre-Printed form '/no ne' does not exist"}}},
        {pcfileval,
         {"a.txt"},
         {{"c:\\tmp\\a", "c:/tmp/a", ""},
          {"", "", "PC file name is mandatory"},
          {"a b", "a b", "Spaces are not allowed in the PC file name"}}},
        {hpformval,
         {"/etc/passwd"},
         {{"", "", "File name is mandatory"},
          {"/none", "", "HP PCL file '/none' does not exist"},
          {"/", "", "'/' is a directory"}}},
    };
    for (const auto& [check, accepted, others] : fields) {
        std::vector<std::array<std::string, 3>> cases = others;
        // Accepted values become triples that expect no change and no message, so one loop tests
        // both kinds.
        for (const std::string& value : accepted) cases.push_back({value, value, ""});
        for (const auto& [typed, kept, said] : cases) {
            // The check edits its argument, so it gets a copy and the typed text stays whole for
            // the failure notes.
            std::string value = typed;
            testing::internal::CaptureStderr();
            const field_verdict found = check(value);
            // Fetching the text also ends the capture, which must happen before the next case
            // starts another. The line end is the one that mess_str adds.
            EXPECT_EQ(testing::internal::GetCapturedStderr(), said.empty() ? "" : said + '\n') << typed;
            EXPECT_EQ(found, said.empty() ? field_verdict::accepted : field_verdict::refused) << typed;
            EXPECT_EQ(value, kept);
        }
    }
}
