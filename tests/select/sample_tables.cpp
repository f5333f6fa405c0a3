/*
 * Makes four random tables and writes them out as 4GL definitions and as a procedure that fills
 * them. Cells are kept as literals in column order, so the same rows can go into SET statements
 * here and into SQL elsewhere. Each table begins with an id that is distinct in its rows and ends
 * with the tie, a column of the same name and definition in all four; keys and definitions depend
 * on those two places.
 */
#include "tests/select/sample_tables.h"

#include <numeric>

#include "lib/text.h"

std::string random_text(dice& random, int longest) {
    std::string text;
    // One text in twelve is empty. Three different letters in short texts let values from
    // different rows and tables meet often.
    for (int length = random.one_in(12) ? 0 : random.between(1, longest); length > 0; length--)
        text += "aabz"[random.between(0, 3)];
    return text;
}

std::string quoted(const std::string& text) {
    // An empty text becomes one blank between quotes. Quotes inside the text are not doubled, so
    // it must not contain any.
    return "'" + (text.empty() ? " " : text) + "'";
}

std::string joined(const std::vector<std::string>& words, const std::string& between) {
    std::string all;
    for (const std::string& word : words) all += (all.empty() ? "" : between) + word;
    return all;
}

// --- making tables ---

static sample_column number_column(dice& random, std::string name) {
    sample_column column{.name = std::move(name),
                         .type = "NNNZPF"[random.between(0, 5)],
                         .size = random.one_in(4) ? 6 : 2,
                         .decimals = random.one_in(3) ? 1 : 0,
                         .is_signed = random.one_in(2)};
    // A shorter one has single precision, in which no tenth equals its literal.
    if (column.type == 'F' && column.decimals > 0) column.size = 6;
    return column;
}

static std::string random_value(dice& random, const sample_column& column) {
    // At most three characters, even where the column has five, so longer columns hold padded
    // values.
    if (column.is_text()) return quoted(random_text(random, std::min(column.size, 3)));
    // 99 is a rare outlier that still fits two digits; with a tenth added the largest value is
    // 99.9.
    double value = random.one_in(15) ? 99 : random.between(0, 6);
    if (column.decimals > 0 && random.one_in(2)) value += random.pick(std::vector{0.2, 0.3, 0.8, 0.9});
    // Zero keeps its sign, or it would be printed as "-0".
    if (column.is_signed && value != 0 && random.one_in(3)) value = -value;
    return text_format("%.*f", column.decimals, value);
}

static sample_key random_key(dice& random, int columns, bool unique) {
    // Holds the columns from 1 on; column 0, the id, is left for unique keys.
    std::vector<int> others(columns - 1);
    std::iota(others.begin(), others.end(), 1);
    std::vector<int> chosen = random.some(others, random.between(unique ? 0 : 1, unique ? 2 : 3));
    // Only the id is sure to differ between rows, so a unique key has to contain it. Others {3, 1}
    // give {3, 1, 0} or, one time in four, {0, 3, 1}.
    if (unique) chosen.insert(random.one_in(4) ? chosen.begin() : chosen.end(), 0);
    sample_key key{{}, unique};
    for (int column : chosen) key.parts.push_back({column, random.one_in(3)});
    return key;
}

static sample_table random_table(dice& random, const std::string& name, const sample_column& tie) {
    // Six in nine tables are indexed, two in memory and one sequential; the last kind gets no
    // keys.
    sample_table table{name, "IIIIIIMMS"[random.between(0, 8)]};
    // The table's name in front makes column names differ between tables, so a bare name is clear
    // in a join; the tie is the exception.
    table.columns = {{name + "id", 'N', 2},
                     number_column(random, name + "n1"),
                     number_column(random, name + "n2"),
                     {name + "t1", 'A', random.between(1, 2)},
                     {name + "t2", 'A', random.between(3, 5)},
                     tie};
    const int columns = static_cast<int>(table.columns.size());
    for (int keys = table.file_type == 'S' ? 0 : random.between(2, 5); keys > 0; keys--) {
        const sample_key key = random_key(random, columns, random.one_in(2));
        const auto same = [&](const sample_key& other) { return other.parts == key.parts; };
        // A key with the same columns and directions is dropped even if one is unique and the
        // other not, so a table may end with fewer than two.
        if (std::ranges::none_of(table.keys, same)) table.keys.push_back(key);
    }
    std::vector<int> ids(30);
    std::iota(ids.begin(), ids.end(), 0);
    // Ids are drawn from 0 to 29 without repeats, and one table in twenty stays empty.
    for (int id : random.some(ids, random.one_in(20) ? 0 : random.between(8, 24))) {
        // The row starts with its id as its one cell. The reference holds because no row is added
        // to the table until the next round.
        std::vector<std::string>& row = table.rows.emplace_back(1, std::to_string(id));
        for (int column = 1; column < columns; column++)
            row.push_back(random_value(random, table.columns[column]));
    }
    return table;
}

sample_tables make_sample_tables(dice& random) {
    // Drawn once, before the tables, so that a single field definition fits them all.
    const sample_column tie = number_column(random, "tie");
    sample_tables tables;
    for (const char* name : {"ta", "tb", "tc", "td"}) tables.push_back(random_table(random, name, tie));
    return tables;
}

// --- in the 4GL ---

static std::string field_definition(const sample_column& column) {
    if (column.is_text()) return text_format("FIELD %s PIC X(%d)\n", column.name.c_str(), column.size);
    const char* const type = column.type == 'Z'   ? "ZONED"
                             : column.type == 'P' ? "PACKED"
                             : column.type == 'F' ? "FLOAT"
                                                  : "NUMERIC";
    // Six signed packed digits with a decimal give "TYPE PACKED PIC S9(6).9"; one 9 after the
    // point is enough, as columns have at most one decimal.
    return text_format("FIELD %s TYPE %s PIC %s9(%d)%s\n", column.name.c_str(), type,
                       column.is_signed ? "S" : "", column.size, column.decimals > 0 ? ".9" : "");
}

std::string object_definitions(const sample_tables& tables) {
    // The tie is defined once, from the first table; the loop below leaves out the last column of
    // each table for that reason.
    std::string text = field_definition(tables.front().columns.back());
    for (const sample_table& table : tables) {
        for (std::size_t i = 0; i + 1 < table.columns.size(); i++) text += field_definition(table.columns[i]);
        text += "OBJECT " + table.name + " TYPE " +
                (table.file_type == 'I'   ? "INDEXED"
                 : table.file_type == 'M' ? "MEMORY"
                                          : "SEQUENTIAL") +
                " FILE '" + table.name + "' RECORD";
        for (const sample_column& column : table.columns) text += ' ' + column.name;
        text += " END-RECORD\n";
        for (const sample_key& key : table.keys) {
            text += "  KEY";
            // Gives lines such as "  KEY tan1 DESC taid UNIQUE".
            for (const auto& [column, descending] : key.parts)
                text += ' ' + table.columns[column].name + (descending ? " DESC" : "");
            text += key.unique ? " UNIQUE\n" : "\n";
        }
    }
    return text;
}

std::string fill_procedure(const sample_tables& tables) {
    std::string text = "PROCEDURE fill-tables\n";
    for (const sample_table& table : tables) {
        text += "  OPEN " + table.name + " TRUNCATE PERMANENT\n";
        for (const std::vector<std::string>& row : table.rows) {
            // Every field of the record is set before INSERT, so nothing remains from the row
            // before, nor in the tie from another table.
            for (std::size_t i = 0; i < row.size(); i++)
                text += "  SET " + table.columns[i].name + " = " + row[i];
            text += "  INSERT " + table.name + '\n';
        }
    }
    return text + "END-PROCEDURE\n";
}
