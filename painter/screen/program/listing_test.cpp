/*
 * Checks that a listing breaks a wide line by columns, not by bytes.
 */
#include "painter/screen/program/listing.h"

#include "lib/scoped_value.h"
#include "lib/site/settings.h"
#include "painter/screen/model/screen_texts.h"
#include "tests/support/report_fixture.h"

namespace painter::screen {

using listing = report_fixture;

TEST_F(listing, a_line_that_is_wider_than_the_page_goes_on_below) {
    const scoped_value<char> utf8(_multi_byte_data, 'M');
    hooks.texts = screen_texts;
    // The 131 dashes and the first umlaut fill 132 columns, so the second umlaut starts the next
    // line, although each takes two bytes in UTF-8.
    const std::string start(131, '-'), rest(90, '=');
    spool_listing("menu m\n" + start + "\u00fc\u00e4" + rest + "\nend_menu\n", directory);
    std::string listed;
    for (const auto& file : std::filesystem::directory_iterator(directory))
        if (file.is_regular_file()) listed += contents(file.path());
    const std::string between = "</text></line>\r\n<line><text>";
    // The listing writes the umlauts as numeric references, 252 and 228.
    const std::string lines =
        "menu m" + between + start + "&#252;" + between + "&#228;" + rest + between + "end_menu";
    EXPECT_NE(listed.find(lines), listed.npos) << listed;
}

}  // namespace painter::screen
