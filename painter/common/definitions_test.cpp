/*
 * Runs the definition readers and the text walk on short sources, and checks the recorded fields,
 * the reports and the word at which reading stops. The fixture selects the painter's dialect and
 * gathers reports in one string. `start` must come before each reader, as it empties the results
 * of the last run, stores the new text and reads its first word.
 */
#include "painter/common/definitions.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "language/compile_messages.h"
#include "lib/text.h"
#include "painter/common/parse_errors.h"
#include "painter/common/text/reader.h"
#include "painter/common/text/walker.h"

using namespace painter;

// Static, so that the handler set in the fixture can append to it without a capture.
static std::string reports;

namespace {

struct reading : testing::Test {
    const reporting_errors errors{error_reports::then_ask};

    reading() {
        use_language(painter_dialect, spl_classes);
        collect_macros("test.spl", true);
        err_print = [](std::string_view text) { reports += text; };
        gw_source.clear();
    }

    // The reader stands on the first word.
    static void start(std::string_view source) {
        reports.clear();
        scal.clear();
        atext = line_store(source, 10);
        text_start();
        getword();
    }

    // Writes each field as name, type letter, descriptor in hexadecimal and occurrences.
    // `a:A:28:1` is an alpha of length 40 that occurs once.
    static std::string described(const field_list& fields) {
        std::string text;
        for (const pnt_calc_field& field : fields)
            text += text_format("%s:%c:%x:%d ", field.name.c_str(), static_cast<char>(field.type), field.desc,
                                field.occurs);
        return text;
    }
};

}  // namespace

TEST_F(reading, field_statements_give_type_size_and_occurrences) {
    const struct {
        const char *source, *fields, *report = "";
    } cases[] = {
        {"field a type alpha b type is date c type money", "a:A:28:1 b:D:40c0:1 c:1:45c4:1 "},
        {"field a occurs 10 times type string b like a c occurs 2 like a", "a:S:28:10 b:S:28:10 c:S:28:2 "},
        {"field a pic x(5) upper-case db-column-name is 'A' b type packed occurs MANY",
         "a:A:5:1 b:P:45c4:1 "},
        {"field a AMOUNT b pic x", "a:N:4020:1 b:A:1:1 "},
        {"field a", ""},
        {"field a occurs 0 pic x b pic x", "", "line 10: ERROR  Duplicate or incompatible clause - '0'"},
        {"field a pic x(2)\ntype tall", "a:A:2:1 ", "line 11: ERROR  Invalid TYPE - 'tall'"},
        {"field 5 pic x", "", "Name invalid or reserved word - '5'"},
    };
    for (const auto& [source, fields, report] : cases) {
        // The added `exit` ends the FIELD statement. It must still be there to read afterwards,
        // even where an error skipped the rest.
        start(source + std::string(" exit"));
        painter::dofield();
        EXPECT_EQ(described(scal), fields) << source;
        // With a report expected, only the end of the text is compared; otherwise there must be
        // none at all.
        EXPECT_TRUE(*report ? reports.ends_with(report) : reports.empty()) << source << reports;
        EXPECT_EQ(getword(), kw_exit) << source;
    }
}

TEST_F(reading, locals_and_records_end_at_the_next_clause) {
    start(
        "object o type indexed record is a pic x(3) known b type string end key a unique\n"
        "local field is a type numeric occurs 3 c like a window");
    const std::optional<pnt_object> object = painter::doobject();
    // `known` has neither type nor picture, so it isn't recorded, and the list goes on to `b`
    // behind it.
    EXPECT_EQ(described(object->fields), "a:A:3:1 b:S:28:1 ");

    field_list locals;
    // Goes to the second line, just behind the word `local`.
    set_text({1, 5});
    dolocalfield(locals);
    // `c` takes type and occurrences from the local `a`, not from the x(3) field of the same name
    // in the record.
    EXPECT_EQ(described(locals), "a:N:45c4:3 c:N:45c4:3 ");
    EXPECT_EQ(getword(), kw_window);
    EXPECT_EQ(getfield("a", locals).where, defined_in::unit);
    EXPECT_EQ(getfield("o.b", locals).where, defined_in::source);
    EXPECT_FALSE(getfield("known", locals));
    EXPECT_EQ(reports, "");
}

TEST_F(reading, errors_beyond_the_limit_are_only_counted_and_a_bad_word_counts_once) {
    std::string source = "exit\n";
    for (int line = 0; line < 50; line++) source += "display 'open\n";
    start(source);
    walk_text();
    // The second walk meets the same 50 words again and must add nothing to the count.
    walk_text();
    EXPECT_EQ(parse_errors, 50);
    EXPECT_TRUE(reports.ends_with("line 50: ERROR  Invalid alpha literal string - 'open'")) << reports;
}

TEST_F(reading, macro_names_come_from_the_source_and_from_files_that_include_each_other) {
    std::string folder = std::filesystem::temp_directory_path() / "macros.XXXXXX";
    // `mkdtemp` writes the real name over the X's in the string itself, so `folder` is right from
    // here on.
    ASSERT_TRUE(mkdtemp(folder.data()));
    std::filesystem::create_directory(folder + "/inner");
    // The two files include each other, so collecting must not go round in circles. They also vary
    // the spacing, quotes, line ends and a comment right behind a name.
    std::ofstream(folder + "/inner/one.inc") << "# DEFINE ONE(x) x\n#include '../two.inc'\nfield a pic x\n";
    std::ofstream(folder + "/two.inc") << "#define TWO// comment\r\n#include \"inner/one.inc\"\n";
    for (const bool skip : {false, true}) {
        collect_macros(folder + "/test.spl", skip);
        // The definition of `Own` runs over two lines, so the first word read is its use in the
        // fifth, at index 4.
        start("#include \"inner/one.inc\"\n#include \"none.inc\"\n#define Own \\\n exit\nOwn");
        EXPECT_EQ(wordid, w_macro);
        EXPECT_EQ(word_span(), (text_span{{4, 0}, {4, 3}}));
        EXPECT_EQ(macro_lit("ONE") && macro_lit("TWO"), !skip);
        // `start` empties the reports after the macros were collected, so this one comes from
        // reading the text itself.
        EXPECT_EQ(reports.ends_with("'none.inc'"), !skip);
    }
    std::filesystem::remove_all(folder);
}
