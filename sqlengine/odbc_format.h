// What the SQL server and its clients send each other. A message is a head and up to 4096 bytes of data; all
// integers are big-endian. Each request has one reply, and Get Col Info one more for each column before it.
#pragma once

#include <cstdint>

#include "lib/records.h"
#include "lib/values/column_type.h"

inline constexpr int odbc_port = 27033;

struct odbc_msg_head {
    static constexpr int size = 6;
    static constexpr be16_at operation{0}, statement{2};  // of a request
    static constexpr be16_at status{0}, value{2};         // of a reply
    static constexpr be16_at length{4};                   // of the data; all three are signed
};
inline constexpr int odbc_longest_request = 4095, odbc_longest_row = 4096, odbc_longest_error = 199;

enum odbc_op : std::int16_t {
    odbc_connect = 1,  // the second request of a connection: "DSN=...;UID=...;PWD=..."
    odbc_disconnect = 2,
    odbc_new_statement = 3,
    odbc_close = 4,
    odbc_drop = 5,
    odbc_prepare = 6,
    odbc_execute = 7,
    odbc_fetch = 8,
    odbc_column_info = 9,
    odbc_list_tables = 10,  // the catalogue; arguments have commas between them
    odbc_list_columns = 12,
    odbc_list_special_columns = 14,
    odbc_list_statistics = 15,
    odbc_list_primary_keys = 16,
    odbc_list_foreign_keys = 17,
    odbc_list_types = 18,
    odbc_get_seed = 19,  // the first request
};

// A failed request may have a text as its data. The value of a failed Fetch is an error number, or this.
inline constexpr int odbc_failed = -1;
inline constexpr int odbc_no_more_rows = 110;

// The reply to the connect string. Other statuses are error numbers of the system.
enum odbc_login_status {
    login_accepted = 0,
    login_no_right = 1,
    login_incomplete = 2,  // with the value 0
    login_no_directory = 2,
    login_denied = 13,
    login_no_dictionary = 9997,
    login_bad_dictionary_number = 9998,
};
inline constexpr int login_reply_value = 32;

// The data of a column's description, whose value is the column's number from 1.
struct odbc_column_info_rec {
    static constexpr be16_at desc{0}, width{2}, offset{4};
    static constexpr column_type_at type{6};
    static constexpr int name = 7;  // to the end of the data
};
