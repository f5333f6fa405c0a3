// A grid over a few sales, the same rows in a database of sqlite3, and a user of the grid.
#pragma once

#include <gtest/gtest.h>

#include <sstream>

#include "tests/support/scripted_client.h"

using texts = std::vector<std::string>;

// Compiled into both the program that fills the file and the one under test, so that the two agree
// on the record. The sqlite3 table has no due, so rows() does not return it.
inline const std::string sales_file = R"(
    FIELD due TYPE DATE  FIELD twice PIC 999  FIELD i PIC 999
    OBJECT sale TYPE INDEXED FILE "sale"
        RECORD nr PIC 999 town PIC X(12) amount PIC S9999.99 due END-RECORD KEY nr UNIQUE
)";

// The exported_rows() helper of the export test relies on the columns 3, 10 and 25; move a field
// here and its col_ names change.
inline std::string sales_grid(const std::string& header = "OCCURS 16 PRIMARY sale") {
    return "SCREEN main DATA-GRID " + header + R"( ALLOW search remove
        DETAIL
            ACCEPT nr @ 3,3 TITLE "Nr"
            ACCEPT town @ 3,10 TITLE "Town" UPPER-CASE
            DISPLAY amount @ 3,25 TITLE "Amount"
        END-SCREEN)";
}

// A final line feed adds no empty line, and empty text gives no lines at all.
inline texts lines_of(const std::string& text) {
    texts lines;
    std::istringstream stream(text);
    for (std::string line; std::getline(stream, line);) lines.push_back(line);
    return lines;
}

// The constructor puts the same fourteen rows into the indexed file and into sqlite3. A test can
// then state what it expects as an SQL clause for rows() and compare that with what the grid shows
// or exports.
struct sales : screen_program {
    explicit sales(const std::string& routines = sales_grid()) {
        const texts towns = {"ULM", "BONN", "A & B <C>", "KIEL,HAFEN", "BERN"};
        std::string inserts, rows;
        for (int nr = 1; nr <= 14; ++nr) {
            // The towns repeat after five rows: nr 1 gives index 3, nr 2 gives 6 % 5 = 1, nr 6
            // gives 3 again. Equal towns make a second sort key matter.
            const std::string number = std::to_string(nr), &town = towns[nr * 3 % 5];
            // Spreads the amounts out of step with nr, some below zero: nr 1 gives 14 * 10 - 50,
            // so 90.25, and nr 5 gives 1 * 10 - 50, so -40.25.
            const std::string amount = std::to_string(nr * 37 % 23 * 10 - 50) + ".25";
            inserts += "SET nr = " + number + " SET town = \"" + town + "\" SET amount = " + amount +
                       " SET due = 45000 + nr INSERT sale\n";
            rows += "INSERT INTO sale VALUES (" + number + ", '" + town + "', " + amount + ");\n";
        }
        compile("create", sales_file + "PROCEDURE main OPEN sale CREATE\n" + inserts + "END-PROCEDURE");
        compile("main", sales_file + routines);
        write_file("create.sql", "CREATE TABLE sale (nr, town, amount);\n" + rows);
        run("zorspl -b 0 create && sqlite3 peer < create.sql");
    }

    texts query(const std::string& statement) const {
        // Passing the statement in a file spares it the quoting of the shell. Each call overwrites
        // the last one.
        write_file("query.sql", statement + ";\n");
        return lines_of(run("sqlite3 peer < query.sql"));
    }
    texts rows(const std::string& clauses) const { return query("SELECT * FROM sale " + clauses); }

    // Entries of the screen's customisation: each its kind, then its properties, a line for each.
    client_options customised(const texts& entries) const {
        std::string text = "screen main\n{\n";
        // Puts the brace after the kind, so "mode\nname = send" becomes "mode\n{\nname = send". An
        // entry without a line break makes insert() throw.
        for (std::string entry : entries) text += entry.insert(entry.find('\n'), "\n{") + "\n}\n";
        write_file("main.pcs", text + "}\n");
        return {.environment = {{"ZORPCSPATH", directory}}};
    }
    void withhold_rights(int rights) const {
        // Replaces the whole file with one entry for the user who runs the tests. The rights are
        // written in decimal, 0x20 as 32.
        run("echo \"$(id -un):9::::::::" + std::to_string(rights) + "\" > \"$TALVEN/lib/zoruser\"");
    }
};

struct grid_user : scripted_client {
    using scripted_client::scripted_client;

    std::string column(const std::string& heading) { return std::to_string(field(heading).id) + "I"; }

    void sort(std::initializer_list<std::pair<const char*, bool>> order) {
        // The keys go out in one press, the main one first: 1F after a column sorts it upwards, 2F
        // downwards.
        std::string bytes = reply_bytes("o");
        for (const auto& [heading, ascending] : order)
            bytes += reply_bytes("o" + column(heading) + (ascending ? "1F" : "2F"));
        press(bytes + reply_bytes("o1F"));
    }
    void filter(const std::string& heading, int operation, const std::string& values, int highlight_mode = 0,
                const std::string& colours = "") {
        // Needs the qualified name, because this filter() hides the inherited one, which takes the
        // field's id.
        scripted_client::filter(field(heading).id, operation, values, highlight_mode, colours);
    }
    // Those that came since the count of `messages` was `first`.
    std::vector<client_message> sent(const std::string& command, std::size_t first) {
        // Comes before the search so that messages still on their way are counted too.
        request();
        std::vector<client_message> found;
        for (; first < messages.size(); ++first)
            if (messages[first].command == command) found.push_back(messages[first]);
        return found;
    }
    void acknowledge(const std::string& text) {
        wait_for(text);
        press(client_keys::enter);
    }
    void leave() {
        press(client_keys::cancel);
        EXPECT_EQ(wait_for_end(), 0);
    }
};
