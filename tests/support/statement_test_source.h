// What the tests of statements share: messages as a text, and the operations of a compiled procedure.
#pragma once

#include "lib/text.h"
#include "tests/support/test_source.h"

struct message_case {
    const char *source, *messages;
};

// The messages of a source, separated by "; " and without their lines.
inline std::string messages_of(const std::string& text) {
    test_source source(text);
    std::string shown;
    for (std::size_t at = 0; at < test_messages.size();) {
        const std::size_t end = std::min(test_messages.find('\n', at), test_messages.size());
        std::string line = test_messages.substr(at, end - at);
        if (const std::size_t colon = line.find(": "); line.starts_with("line ")) line.erase(0, colon + 2);
        if (!line.empty()) shown += (shown.empty() ? "" : "; ") + line;
        at = end + 1;
    }
    return shown;
}

// The operation of that code that comes first in a program's first section.
inline std::uint32_t find_operation(const test_source& source, int code) {
    for (std::uint32_t operation : table_list(source.table, source.body(), op_record::next))
        if (source.table.get(operation, op_record::code) == code) return operation;
    return 0;
}

inline std::uint32_t find_named(const table_view& table, be24_at list, be24_at next, be24_at name,
                                std::string_view wanted) {
    for (std::uint32_t record : table_list(table, table.header(list), next))
        if (table.text(table.get(record, name)) == wanted) return record;
    return 0;
}
inline std::uint32_t find_object(const test_source& source, std::string_view name) {
    return find_named(source.table, op_header::h_objects, object_rec::o_next, object_rec::o_name, name);
}
inline std::uint32_t find_field(const test_source& source, std::string_view name) {
    return find_named(source.table, op_header::h_fields, field_rec::f_next, field_rec::f_name, name);
}
inline std::uint32_t find_routine(const test_source& source, std::string_view name) {
    return find_named(source.table, op_header::h_screens, screen_rec::s_next, screen_rec::s_name, name);
}

// Objects of all kinds: `cust` is indexed by code and by town, code (descending) and zip.
inline std::string with_objects(const std::string& statements) {
    return "OBJECT cust TYPE INDEXED RECORD code PIC 9999 town PIC X(10) zip PIC X(5) END-RECORD "
           "KEY code UNIQUE KEY town code DESC zip\n"
           "OBJECT log1 TYPE SEQUENTIAL RECORD txt PIC X(20) END-RECORD\n"
           "OBJECT temp1 TYPE MEMORY NO-JOINS RECORD code zip END-RECORD KEY code\n"
           "FIELD n PIC 9999\n"
           "PROCEDURE main SET n = 0\n" +
           statements + "\nEND-PROCEDURE\n";
}
