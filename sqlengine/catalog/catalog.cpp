// The rows of each catalogue request. Their values stand in the order of the columns in catalog_columns.cpp.
#include "sqlengine/catalog/catalog.h"

#include <algorithm>
#include <array>
#include <deque>
#include <utility>

#include "lib/text.h"
#include "sqlengine/catalog/described_tables.h"
#include "sqlengine/sql_names.h"

namespace {

using catalog_rows = std::deque<catalog_row>;

// --- arguments

using arguments = std::array<std::string, 6>;  // in the dictionary's form
// The places of the arguments in the client's text. Place 3 has two meanings: the foreign keys
// take it as the qualifier of the second table, the other requests as their detail.
enum { qualifier, owner, table_name, detail };
enum { foreign_qualifier = 3, foreign_owner, foreign_table_name };

}  // namespace

// Cuts the text at its commas: ",,ORDERS,U" gives an empty qualifier and owner, the table ORDERS
// and the detail U. Places without text stay empty, and what follows a sixth argument is ignored.
static arguments split(std::string_view text) {
    arguments all;
    for (std::string& one : all) {
        const std::size_t end = std::min(text.find(','), text.size());
        one = map_to_hyphens(text.substr(0, end));
        const bool is_table = &one == &all[table_name] || &one == &all[foreign_table_name];
        // Names are taken with hyphens first. The form with underscores replaces it only for a
        // table, and only if the dictionaries know that form and not the other.
        if (const std::string other = map_to_underscores(text.substr(0, end));
            is_table && other != one && !find_table(one) && find_table(other))
            one = other;
        // Behind the last argument there is no comma to skip, so the step is limited to what is
        // left.
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return all;
}

static bool takes_all(const std::string& pattern) {
    return pattern.empty() || pattern == "%";
}

// Tables have neither qualifiers nor owners.
static bool of_anybody(const arguments& given) {
    // A pattern that takes everything also takes tables without qualifier and owner. The requests
    // that go by of_nobody accept no pattern here, not even "%".
    return takes_all(given[qualifier]) && takes_all(given[owner]);
}
static bool of_nobody(const arguments& given) {
    return given[qualifier].empty() && given[owner].empty();
}

// --- types

namespace {

struct sql_type {
    char selector;  // by which a client asks for it; a moment's is the letter of the column type
    const char* name;
    int code, precision, length;  // the code is that of the ODBC standard
};
constexpr sql_type sql_char{'A', "CHAR", 1, 255, 255}, sql_double{'N', "DOUBLE", 8, 15, 8},
    sql_integer{1, "INTEGER", 4, 8, 4}, sql_smallint{2, "SMALLINT", 5, 4, 2},
    sql_date{'D', "DATE", 9, 10, 10}, sql_time{'T', "TIME", 10, 8, 8},
    sql_timestamp{'J', "TIMESTAMP", 11, 19, 19};

}  // namespace

static sql_type sql_type_of_field(const described_field& field) {
    // The descriptor of a text is its length, so it serves as precision and length in place of the
    // general 255.
    if (!is_numeric(field.desc))
        return {sql_char.selector, sql_char.name, sql_char.code, field.desc, field.desc};
    // Dates and times are numeric fields too, so they must be recognised before the digits are
    // looked at.
    for (const sql_type& moment : {sql_date, sql_time, sql_timestamp})
        if (static_cast<char>(field.type) == moment.selector) return moment;
    // The smaller type comes first: 4 digits without decimals give SMALLINT, 5 to 8 give INTEGER,
    // and 9 digits or a decimal place fall through to DOUBLE.
    for (const sql_type& whole : {sql_smallint, sql_integer})
        if (decimals(field.desc) == 0 && integer_digits(field.desc) <= whole.precision) return whole;
    return sql_double;
}

static catalog_rows odbc_type_info(std::string_view data) {
    constexpr int case_sensitive = 1, searchable = 3;
    // Texts can be asked for with 'S' as well as 'A'. No selector means all types, and one that
    // matches no type gives no rows.
    const char selector = data.empty() ? '\0' : data[0] == 'S' ? sql_char.selector : data[0];
    catalog_rows rows;
    for (const sql_type& type :
         {sql_char, sql_double, sql_integer, sql_smallint, sql_date, sql_time, sql_timestamp}) {
        if (selector != 0 && selector != type.selector) continue;
        const char* const quote = type.code == sql_char.code ? "'" : "";
        rows.push_back({type.name, type.code, type.precision, quote, quote, "", 0, case_sensitive, searchable,
                        0, 0, 0, type.name, 0, 0});
    }
    return rows;
}

// --- tables and columns

static catalog_row take_first(catalog_rows& rows) {
    // The empty row is the sign for the end, so a scan may be called again after it and gives the
    // same.
    if (rows.empty()) return {};
    catalog_row row = std::move(rows.front());
    rows.pop_front();
    return row;
}

// The rows move into the function, which takes one from the front with each call; nothing is read
// from the dictionaries any more.
static catalog_scan scan_of(catalog_rows all) {
    return [rows = std::move(all)]() mutable { return take_first(rows); };
}

static catalog_scan odbc_tables(arguments given) {
    const auto only_percent = [&](int place) {
        // True if the place holds "%" and the other three of the first four are empty. In ODBC
        // this asks for the list of qualifiers, owners or table types instead of tables.
        arguments alone;
        alone[place] = "%";
        return std::equal(given.begin(), given.begin() + detail + 1, alone.begin());
    };
    // This must come before takes_all looks at the detail, which would take the same "%" as a wish
    // for all tables.
    if (only_percent(detail)) return scan_of({{"", "", "", "TABLE", ""}});
    map2upper(given[detail]);
    const bool wants_tables = takes_all(given[detail]) || given[detail].find("TABLE") != std::string::npos;
    // The lists of qualifiers and owners are empty here. They need their own test, because
    // of_anybody accepts a lone "%" in either place.
    if (only_percent(qualifier) || only_percent(owner) || !of_anybody(given) || !wants_tables)
        return scan_of({});
    // The walk belongs to the function and goes on by one table with each call, so a long list is
    // not gathered beforehand.
    return [tables = table_walk(given[table_name])]() mutable -> catalog_row {
        const auto table = tables.next();
        if (!table) return {};
        return {"", "", map_to_sql_name(table->name), "TABLE", table->description};
    };
}

static catalog_rows column_rows(const described_table& table, const std::string& prefix) {
    constexpr int decimal_radix = 10;
    catalog_rows rows;
    for (const described_field& field : fields_of(table)) {
        // Both sides are compared in their SQL form, since odbc_columns has mapped the prefix too.
        if (!map_to_sql_name(field.name).starts_with(prefix)) continue;
        const sql_type type = sql_type_of_field(field);
        // An array gives a column for each element: with occurs 3 there are three, told apart by
        // their suffix. With occurs 0 or 1 there is one without a suffix.
        for (int element = 1; element <= std::max(field.occurs, 1); ++element)
            rows.push_back(
                {"", "", map_to_sql_name(table.name),
                 map_to_sql_name(field.name) + (field.occurs > 1 ? sub_suffix(element, field.occurs) : ""),
                 type.code, type.name, type.precision, type.length, 0,
                 type.code == sql_double.code ? decimal_radix : 0, 0, field.description});
    }
    return rows;
}

static catalog_scan odbc_columns(const arguments& given) {
    if (!of_anybody(given)) return scan_of({});
    std::string start = given[detail];
    // column_rows tests the start of names, so the "%" itself must not be part of the prefix.
    if (start.ends_with('%')) start.pop_back();
    return [tables = table_walk(given[table_name]), prefix = map_to_sql_name(start),
            rows = catalog_rows()]() mutable {
        // Goes on past tables without a matching column. Stopping at one would return an empty
        // row, which the caller takes for the end of the result.
        for (std::optional<described_table> table; rows.empty() && (table = tables.next());)
            rows = column_rows(*table, prefix);
        return take_first(rows);
    };
}

// --- keys

static std::vector<described_key> keys_of_named(const arguments& given) {
    // An unknown table and one that the user may not read look the same here: no keys.
    const auto table = find_table(given[table_name]);
    return table ? keys_of(*table) : std::vector<described_key>();
}

static std::vector<described_field> primary_key(const arguments& given) {
    const std::vector<described_key> keys = keys_of_named(given);
    // The keys are listed from number 1, so the front one is the table's first key.
    return keys.empty() ? std::vector<described_field>() : keys.front().parts;
}

// The columns that identify a row best.
static catalog_rows odbc_special_columns(const arguments& given) {
    constexpr int for_the_session = 2, not_pseudo = 1;
    catalog_rows rows;
    if (!of_nobody(given) || !given[detail].starts_with('R')) return rows;
    for (const described_key& key : keys_of_named(given)) {
        // Stops once a key has given its columns. If key 1 allows duplicates and keys 2 and 3
        // don't, the result is the parts of key 2.
        if (key.database_only || !rows.empty()) break;
        if (key.duplicates) continue;
        for (const described_field& part : key.parts) {
            const sql_type type = sql_type_of_field(part);
            rows.push_back({for_the_session, map_to_sql_name(part.name), type.code, type.name, type.precision,
                            type.length, 0, not_pseudo});
        }
    }
    return rows;
}

static catalog_rows odbc_statistics(const arguments& given) {
    constexpr int other_index = 3;
    catalog_rows rows;
    if (!of_nobody(given)) return rows;
    for (const described_key& key : keys_of_named(given)) {
        if (key.database_only) break;
        // With 'U' the client wants unique indexes only.
        if (key.duplicates && given[detail].starts_with('U')) continue;
        // The position starts again with each key: a second key of two parts gives two rows named
        // index_2, numbered 1 and 2.
        int number = 0;
        for (const described_field& part : key.parts)
            rows.push_back({"", "", map_to_sql_name(given[table_name]), int{key.duplicates}, "",
                            text_format("index_%d", key.number), other_index, ++number,
                            map_to_sql_name(part.name), part.descending ? "D" : "A", 0, 0, ""});
    }
    return rows;
}

static catalog_rows odbc_primary_keys(const arguments& given) {
    catalog_rows rows;
    if (!of_anybody(given)) return rows;
    int number = 0;
    for (const described_field& part : primary_key(given))
        rows.push_back(
            {"", "", map_to_sql_name(given[table_name]), map_to_sql_name(part.name), ++number, ""});
    return rows;
}

// A table refers to another by holding the leading fields of that one's first key.
static catalog_rows odbc_foreign_keys(const arguments& given) {
    catalog_rows rows;
    if (!of_nobody(given) || !given[foreign_qualifier].empty() || !given[foreign_owner].empty()) return rows;
    const auto foreign = find_table(given[foreign_table_name]);
    int number = 0;
    for (const described_field& part : primary_key(given)) {
        // Only an unbroken start of the key counts. If the key is A, B, C and the other table
        // holds A and C, the result is A alone.
        if (!foreign || !holds_field(*foreign, part.name)) break;
        const std::string column = map_to_sql_name(part.name);
        // The column has the same name on both sides, because holds_field looks for the key's own
        // field name.
        rows.push_back({"", "", map_to_sql_name(given[table_name]), column, "", "",
                        map_to_sql_name(foreign->name), column, ++number, 0, 0, "", ""});
    }
    return rows;
}

// The tables and columns are read while the client fetches; the other requests gather their rows
// before this returns.
catalog_scan scan_catalog(odbc_op request, std::string_view text) {
    const arguments given = split(text);
    switch (request) {
        case odbc_list_tables: return odbc_tables(given);
        case odbc_list_columns: return odbc_columns(given);
        case odbc_list_special_columns: return scan_of(odbc_special_columns(given));
        case odbc_list_statistics: return scan_of(odbc_statistics(given));
        case odbc_list_primary_keys: return scan_of(odbc_primary_keys(given));
        case odbc_list_foreign_keys: return scan_of(odbc_foreign_keys(given));
        // Takes the text as it came, because the selector is its first byte and may be a number
        // rather than a letter.
        case odbc_list_types: return scan_of(odbc_type_info(text));
        default: return scan_of({});
    }
}
