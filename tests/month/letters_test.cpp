// The letters of a whole year: names of customers, towns, titles and forms go through every kind of program,
// on a site with Latin-1 and on one with UTF-8, and come out as they went in, each column in its place.
#include <gtest/gtest.h>

#include "lib/letters.h"
#include "lib/text.h"
#include "tests/month/firm.h"
#include "tests/screens/clerk.h"
#include "tests/support/odbc_client.h"

using namespace keys;

namespace {

constexpr int sql_port = 27033;

// The limits are those of the PIC clauses below and count bytes, not letters: the Polish name has
// 15 characters but fills all 24 bytes.
struct letter_customer {
    std::string name, town;  // of at most 24 and 12 bytes
};
// mode is the byte written into zorctrl, code the name of the same character set for iconv.
struct language_site {
    char mode;
    const char* code;
    std::vector<letter_customer> customers;
    std::string title, form;
};

// The texts stand here in UTF-8 and are converted on their way to the site. The Polish names are
// missing from the first site because Latin-1 has no letters for them.
const language_site sites[] = {
    {'S',
     "LATIN1",
     {{"Jörg Süß & Söhne", "Köln"}, {"Hélène Lefèvre", "Besançon"}},
     "Außenstände",
     "Überweisung"},
    {'M',
     "UTF-8",
     {{"Jörg Süß & Söhne", "Köln"}, {"Hélène Lefèvre", "Besançon"}, {"Żółć Gęślą Jaźń", "Łódź"}},
     "Zaległości",
     "Księga główna"},
};

// Put in front of each program, so that form, create and listing agree on the record.
constexpr char definitions[] = R"(
FIELD cu-no PIC 99  FIELD cu-name PIC X(24)  FIELD town PIC X(12)  FIELD owed PIC 999.99
OBJECT custs TYPE INDEXED FILE "custs" RECORD cu-no cu-name town owed END-RECORD KEY cu-no UNIQUE
)";

// One language's turn on the shared firm. It keeps only references, so the firm and the language
// must outlive it.
class office {
  public:
    office(const firm& a_firm, const language_site& a_language) : site(a_firm), language(a_language) {
        // Clears away what the language before has left, then overwrites a single byte of zorctrl;
        // conv=notrunc keeps the rest of the file. Of the two printers only `forms` writes to the
        // paper file that is read later.
        site.run(
            "cd .. && rm -f data/custs* data/reports/* programs/firm* lib/formtype && install -m 666 "
            "/dev/null paper && "
            "printf " +
            std::string(1, language.mode) + R"( | dd of=lib/zorctrl bs=1 seek=232 conv=notrunc 2> /dev/null
                 printf 'lp, dev=/dev/null\nforms, dev=%s/paper\n' $TALVEN > lib/printers)");
        // Ties the form's name to the printer `forms`. A report reaches the paper only if the name
        // in the program matches this one, letter for letter.
        write("lib/forms", "1," + language.form + ",forms,,Y\n");
        write("programs/form.spl", std::string(definitions) + R"(
            SCREEN main PRIMARY custs ALLOW entry
            DETAIL ACCEPT cu-no @ 5,30  ACCEPT cu-name @ 7,30  ACCEPT town @ 9,30  ACCEPT owed @ 11,30  CONFIRM END-CONFIRM
            END-SCREEN)");
        write("programs/create.spl",
              definitions + std::string("PROCEDURE main OPEN custs CREATE END-PROCEDURE"));
        write("programs/listing.spl", std::string(definitions) + R"(
            PROCEDURE main
              REPORT ")" + language.title +
                                          R"(" FORM ")" + language.form + R"("
              EXTRACT custs ALL PRINT cu-name town owed END-EXTRACT
            END-PROCEDURE)");
        // No customer lives in a town called Ä, so the condition holds for all of them; it is
        // there to send such a letter through a comparison.
        write("programs/owing.enq",
              "SELECT cu-name town owed FROM custs WHERE town <> \"Ä\" FORMAT IS LST "
              "TITLE LINE 1 \"" +
                  language.title + "\"\n");
        write("programs/export.enq", "SELECT cu-name town FROM custs WHERE owed = 100\n");
        // Runs last, as it compiles the sources written above and creates the empty file that the
        // form fills.
        site.as(
            "carl",
            "(cd ../programs && for name in create form listing; do zorcmp -ln $name || exit; done) && "
            "zordict create $ZORDICT && zordict load $ZORDICT ../programs/form.op6 && zorspl -b 0 create");
    }

    // The path counts from the installation, one level above the data directory where root's lines
    // run. iconv refuses a letter that the site's character set lacks.
    void write(const std::string& path, const std::string& text) const {
        site.write_file("../text", text);
        site.run("iconv -f UTF-8 -t " + std::string(language.code) + " ../text > ../" + path);
    }
    // The braces send the output of the whole line through iconv, not just that of its last
    // command.
    std::string output(const std::string& line) const {
        return site.as("carl", "{ " + line + "; } | iconv -f " + language.code + " -t UTF-8");
    }
    // Each customer has his line, and all amounts stand below each other.
    void expect_lines(const std::string& text, const std::string& where) const {
        std::set<std::size_t> places;
        for (const letter_customer& each : language.customers) {
            // When the name is missing, start is npos and the search for the amount fails too, so
            // both expectations report it.
            const std::size_t start = text.find(each.name), amount = text.find("100.00", start);
            // On the first line rfind finds nothing, and npos + 1 is 0, the start of the text.
            const std::string line = start == text.npos ? "" : text.substr(text.rfind('\n', start) + 1);
            EXPECT_HOLDS(line.substr(0, line.find('\n')), each.town) << where << text;
            EXPECT_NE(amount, text.npos) << where << text;
            // Notes how many letters stand before the amount. "Jörg Süß & Söhne" has 16 letters in
            // 20 bytes, "Hélène Lefèvre" 14 in 17: a program that pads by bytes would put their
            // amounts in different columns, and the set would get a second member.
            places.insert(letters_in(line.substr(0, line.find("100.00"))));
        }
        EXPECT_EQ(places.size(), 1u) << where << text;
    }

    const firm& site;
    const language_site& language;

  private:
    // Skips the continuation bytes of UTF-8, which have the form 10xxxxxx: "Köln" has 5 bytes and
    // counts 4.
    static std::size_t letters_in(const std::string& text) {
        return static_cast<std::size_t>(
            std::ranges::count_if(text, [](char byte) { return (byte & 0xC0) != 0x80; }));
    }
};

}  // namespace

static void enter_customers(const office& here) {
    // A zero-width and a wide blank of three bytes each. Behind the 7 bytes of Łódź they make 13,
    // more than the field's 12, so they have to be dropped for the town to come out right.
    const std::string unseen = here.language.mode == 'M' ? "\u200B\u3000" : "";  // behind pasted names
    terminal carl = here.site.at_terminal("carl", "zorspl form");
    const std::string first_field = "cu-no - Positive";
    int number = 0;
    for (const letter_customer& each : here.language.customers) {
        carl.wait_for(first_field);
        // Customers are numbered from 1 in the order of the list, which the SQL statement in `ask`
        // relies on when it sorts by number. The 100 is what expect_lines looks for as 100.00.
        press(carl, std::to_string(++number) + "\r" + each.name + "\r" + each.town + unseen + "\r100\r",
              "Confirm (Y/N)?");
        press(carl, "y\r", first_field);
    }
    leave(carl);
}

static void print_and_mail(const office& here) {
    here.site.as("carl", "zorspl -b 0 listing && zorprint -t -q '*' ~/listing");
    here.expect_lines(here.output("cat ~/listing"), "text of a report");
    terminal carl = here.site.at_terminal("carl", "zorprint");
    carl.wait_for("Enter a spool file name");
    press(carl, "\r\r", "Printer        :  forms");
    EXPECT_HOLDS(carl.screen(), here.language.title);
    EXPECT_HOLDS(carl.screen(), here.language.form);
    press(carl, "p", "Remove the report ?");
    // The report has to stay, because it is mailed from the spool further down.
    press(carl, "n", "Print Show");
    leave(carl);
    here.expect_lines(here.output("tr -d '\\r\\f' < ../paper"), "paper");
    // No conversion here, unlike in output(): Ghostscript's txtwrite gives UTF-8 on both sites.
    const std::string postscript =
        here.site.as("carl", "pclconv ../paper | gs -q -dBATCH -dNOPAUSE -sDEVICE=txtwrite -sOutputFile=- -");
    for (const letter_customer& each : here.language.customers) EXPECT_HOLDS(postscript, each.town);

    here.site.as("carl", "cd reports && zorprint *.xml -m ann");
    terminal ann = here.site.at_terminal("ann", "-C ~ zormail -r");
    ann.wait_for("End of Message");
    here.expect_lines(ann.screen(), "mail");
    EXPECT_HOLDS(ann.screen(), "Subject: " + here.language.title);
    ann.hang_up();
    ann.wait_for_end();
    // Empties the mailbox but keeps the file and its owner, so that the next language's mail is
    // alone in it.
    here.site.run("> /var/mail/ann");
}

static void ask(const office& here) {
    // The old report has to go first, or '*' would select that as well.
    here.site.as("carl", "rm reports/* && zorsql -b ../programs/owing && zorprint -t -q '*' ~/owing");
    const std::string list = here.output("cat ~/owing");
    here.expect_lines(list, "list");
    EXPECT_HOLDS(list, here.language.title);

    std::string expected, rows;
    for (const letter_customer& each : here.language.customers)
        expected += '"' + each.name + "\",\"" + each.town + "\"\n";
    EXPECT_EQ(here.output("zorsql -l ../programs/export | tr -d '\\r'"), expected);

    here.site.as("root", "zordbc");
    odbc_client client(sql_port);
    ASSERT_EQ(client.log_in("DSN=firm;UID=carl;DIR=" + here.site.directory.string(), "Open sesame").status,
              0);
    const int statement = client.new_statement();
    ASSERT_EQ(
        client.request(odbc_execute, statement, "select cu_name, town from custs order by cu_no").status, 0);
    const std::vector<result_column> columns = client.columns(statement);
    // Each fetch gives one row until the status is no longer 0. The first column ends with a comma
    // and the second with a line end, the form in which zorsql exports.
    for (odbc_reply row; (row = client.request(odbc_fetch, statement)).status == 0;)
        for (const result_column& column : columns)
            rows += '"' + std::string(strip_trail(row.data.substr(column.offset, column.width))) +
                    (&column == &columns[0] ? "\"," : "\"\n");
    // On the Latin-1 site the rows arrive in the site's own bytes and are converted before they
    // are compared.
    EXPECT_EQ(here.language.mode == 'M' ? rows : utf8_from_data(rows), expected);
    // The next office deletes these files and starts a server on the same port.
    here.site.as("root", "zordbc -s");
}

TEST(letters, come_out_as_they_went_in) {
    if (!firm::can_have_own_machine()) GTEST_SKIP() << "needs the super-user";
    const firm site;
    site.run(
        "printf 'ann:5:::Ann Archer\ncarl:9:::Carl Cooper\n' >> ../lib/zoruser && echo 'Open sesame' | "
        "zorpwd carl");
    // The steps build on each other: the customers must be entered before they can be printed, and
    // `ask` clears the spool that print_and_mail has used.
    for (const language_site& language : sites) {
        const office here(site, language);
        enter_customers(here);
        print_and_mail(here);
        ask(here);
    }
}
