// The columns of the catalogue's results, and the bytes of their rows.
#include <span>

#include "lib/text.h"
#include "lib/values/value_format.h"
#include "sqlengine/catalog/catalog.h"

namespace {

// Describes one column. The descriptor decides about the value too: a numeric one needs an int in
// the row, any other a string.
struct spec_col {
    const char* name;
    field_desc desc;  // for a text its length
};
// catalog_fetch writes a small number in 2 bytes and a large one in 4, so the sizes of these two
// descriptors must agree with that.
constexpr field_desc small = binary_desc(4), large = binary_desc(8);

// TABLE_TYPE has room for "TABLE", the one type that odbc_tables gives.
constexpr spec_col spec_tables_cols[] = {
    {"TABLE_QUALIFIER", 1}, {"TABLE_OWNER", 1}, {"TABLE_NAME", 30}, {"TABLE_TYPE", 6}, {"REMARKS", 40}};
// COLUMN_NAME has 8 characters more than TABLE_NAME, which leaves room for the suffix that
// column_rows adds to the elements of an array.
constexpr spec_col spec_columns_cols[] = {{"TABLE_QUALIFIER", 1}, {"TABLE_OWNER", 1},   {"TABLE_NAME", 30},
                                          {"COLUMN_NAME", 38},    {"DATA_TYPE", small}, {"TYPE_NAME", 20},
                                          {"PRECISION", large},   {"LENGTH", large},    {"SCALE", small},
                                          {"RADIX", small},       {"NULLABLE", small},  {"REMARKS", 40}};
// These names come from the parts of a key and get no suffix, so 30 characters do here.
constexpr spec_col spec_spec_columns[] = {{"SCOPE", small},  {"COLUMN_NAME", 30},     {"DATA_TYPE", small},
                                          {"TYPE_NAME", 20}, {"PRECISION", large},    {"LENGTH", large},
                                          {"SCALE", small},  {"PSEUDO_COLUMN", small}};
// INDEX_NAME holds "index_" and up to four digits.
constexpr spec_col spec_stats_cols[] = {{"TABLE_QUALIFIER", 1}, {"TABLE_OWNER", 1},      {"TABLE_NAME", 30},
                                        {"NON_UNIQUE", small},  {"INDEX_QUALIFIER", 1},  {"INDEX_NAME", 10},
                                        {"TYPE", small},        {"SEQ_IN_INDEX", small}, {"COLUMN_NAME", 30},
                                        {"COLLATION", 1},       {"CARDINALITY", large},  {"PAGES", large},
                                        {"FILTER_CONDITION", 1}};
constexpr spec_col spec_prim_keys[] = {{"TABLE_QUALIFIER", 1}, {"TABLE_OWNER", 1}, {"TABLE_NAME", 30},
                                       {"COLUMN_NAME", 38},    {"KEY_SEQ", small}, {"PK_NAME", 1}};
// The first four columns tell of the table that is referred to, the next four of the one that
// refers to it. KEY_SEQ counts the pairs of columns from 1.
constexpr spec_col spec_foreign_keys[] = {{"PKTABLE_QUALIFIER", 1},
                                          {"PKTABLE_OWNER", 1},
                                          {"PKTABLE_NAME", 30},
                                          {"PKCOLUMN_NAME", 38},
                                          {"FKTABLE_QUALIFIER", 1},
                                          {"FKTABLE_OWNER", 1},
                                          {"FKTABLE_NAME", 30},
                                          {"FKCOLUMN_NAME", 38},
                                          {"KEY_SEQ", small},
                                          {"UPDATE_RULE", small},
                                          {"DELETE_RULE", small},
                                          {"FK_NAME", 1},
                                          {"PK_NAME", 1}};
// One character is enough for the prefix and suffix of a literal: odbc_type_info gives a single
// quote for CHAR and nothing for the other types.
constexpr spec_col spec_type_info[] = {{"TYPE_NAME", 20},       {"DATA_TYPE", small},
                                       {"PRECISION", large},    {"LITERAL_PREFIX", 1},
                                       {"LITERAL_SUFFIX", 1},   {"CREATE_PARAMS", 1},
                                       {"NULLABLE", small},     {"CASE_SENSITIVE", small},
                                       {"SEARCHABLE", small},   {"UNSIGNED_ATTRIBUTE", small},
                                       {"MONEY", small},        {"AUTO_INCREMENT", small},
                                       {"LOCAL_TYPE_NAME", 20}, {"MINIMUM_SCALE", small},
                                       {"MAXIMUM_SCALE", small}};

}  // namespace

// A request that isn't one of the seven has no columns, and scan_catalog gives no rows for it.
static std::span<const spec_col> columns_of(odbc_op request) {
    switch (request) {
        case odbc_list_tables: return spec_tables_cols;
        case odbc_list_columns: return spec_columns_cols;
        case odbc_list_special_columns: return spec_spec_columns;
        case odbc_list_statistics: return spec_stats_cols;
        case odbc_list_primary_keys: return spec_prim_keys;
        case odbc_list_foreign_keys: return spec_foreign_keys;
        case odbc_list_types: return spec_type_info;
        default: return {};
    }
}

std::vector<result_column> catalog_columns(odbc_op request) {
    std::vector<result_column> columns;
    // The columns lie in the row without gaps: those of the table list have 1, 1, 30, 6 and 40
    // characters and so begin at 0, 1, 2, 32 and 38.
    int offset = 0;
    for (const auto& [name, desc] : columns_of(request)) {
        columns.push_back({name, is_numeric(desc) ? column_type::numeric : column_type::alpha, desc,
                           bytesize(desc), offset});
        offset += columns.back().width;
    }
    return columns;
}

// Needs the columns of the same request as the scan. A row with fewer values, or with a string
// where an int belongs, ends in an exception from at or std::get.
std::string catalog_fetch(catalog_scan& scan, const std::vector<result_column>& columns) {
    const catalog_row values = scan();
    // This test must come before columns.back(): for an unknown request the columns are empty as
    // well, and there is no last one to ask.
    if (values.empty()) return {};
    // The last column ends the row, so its offset and width give the length. The bytes start as
    // zeros.
    std::vector<std::uint8_t> row(columns.back().offset + columns.back().width);
    for (std::size_t i = 0; i < columns.size(); ++i) {
        const byte_span place = byte_span(row).subspan(columns[i].offset, columns[i].width);
        if (!is_numeric(columns[i].desc))
            put_text(place, std::get<std::string>(values.at(i)));
        else if (columns[i].desc == small)
            put_be16(place.data(), static_cast<std::uint16_t>(std::get<int>(values.at(i))));
        else
            put_be32(place.data(), static_cast<std::uint32_t>(std::get<int>(values.at(i))));
    }
    // Numbers may put zero bytes into the row, so its end is known from the length of the string
    // and not from a zero.
    return {row.begin(), row.end()};
}
