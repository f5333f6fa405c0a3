// The requests of a client that is logged in, and its statements. Each statement has its own query with its
// own files, or its own scan of the catalogue.
#include <algorithm>
#include <array>
#include <cerrno>
#include <memory>
#include <unordered_map>

#include "dbaccess/isam/isam.h"
#include "dbaccess/lock_waits.h"
#include "runtime/select/select.h"
#include "sqlengine/catalog/catalog.h"
#include "sqlengine/query/query.h"
#include "sqlengine/return_point.h"
#include "sqlengine/server/connection.h"
#include "sqlengine/server/server.h"
#include "sqlengine/server/trace.h"

// fetch compares iserrno with one name and its error with the other, and sends this value to the
// client as the end of the rows.
static_assert(odbc_no_more_rows == ISERR_END);

namespace {

// What a handler gives back for serve to send. The data is only a view, so it must point to
// something that outlives the handler: a literal, the static row, odbc_err_msg or a text kept in
// the statement.
struct reply {
    int status = 0, value = 0;
    std::string_view data = {};
};
constexpr reply refusal{odbc_failed}, end_of_rows{odbc_failed, odbc_no_more_rows};

struct odbc_stat {
    std::vector<result_column> columns;
    std::unique_ptr<sql_query> query;
    catalog_scan scan;
    // A query that has lost a row must not go on as if all was well: each further Fetch gets the same answer.
    std::optional<int> failure;
    // A copy, because odbc_err_msg may hold another message by the time of the next Fetch.
    std::string failure_text;
};

}  // namespace

static std::unordered_map<std::int16_t, odbc_stat> statements;
static std::uint16_t next_stat_id = 1;

static odbc_stat* select_statement(int id) {
    const auto found = statements.find(static_cast<std::int16_t>(id));
    return found == statements.end() ? nullptr : &found->second;
}

// --- statements

static reply new_statement(const odbc_request&, odbc_stat*) {
    // There are 65536 different numbers. Once all are taken, the loop below would never end.
    if (statements.size() > UINT16_MAX) return {ENOMEM};
    for (;;) {
        // Number 40000 is kept as -25536. select_statement and drop_statement make the same
        // conversion, so either spelling finds the statement. After 65535 the counter goes on from
        // 0, and try_emplace passes over numbers still in use.
        const auto id = static_cast<std::int16_t>(next_stat_id++);
        if (statements.try_emplace(id).second) return {0, id};
    }
}

static reply close_statement(const odbc_request&, odbc_stat* statement) {
    // Drops the query, its columns and a kept failure but leaves the number in use; only a Drop
    // frees that. A number that is unknown is no error in either.
    if (statement) *statement = {};
    return {};
}

static reply drop_statement(const odbc_request& request, odbc_stat*) {
    statements.erase(static_cast<std::int16_t>(request.statement));
    return {};
}

static reply acknowledge(const odbc_request&, odbc_stat*) {
    return {};
}

static reply refuse(const odbc_request&, odbc_stat*) {
    return refusal;
}

// --- results

static reply execute(const odbc_request& request, odbc_stat* statement) {
    if (!statement) return {odbc_failed, 0, "Internal error - lost statement"};
    *statement = {};
    if (request.too_long) return {odbc_failed, 0, "Query is too large"};
    if (request.data.empty()) return {odbc_failed, 0, "No statement passed"};
    const std::string text(request.text());
    write_trace("query='%s'\n", text.c_str());

    compiled_query compiled;
    const bool is_sound = attempt([&] { compiled = parse_stat(text); });
    write_trace("query status=%d %s\n", is_sound ? 0 : odbc_failed, odbc_err_msg.c_str());
    if (!is_sound) return {odbc_failed, 0, odbc_err_msg};
    // If this fails, query stays null, and a later Fetch finds neither a query nor a scan and
    // answers with the end of the rows.
    if (!attempt([&] { statement->query = start_query(std::move(compiled)); })) {
        write_trace("start query status=%d %s\n", odbc_failed, odbc_err_msg.c_str());
        return {odbc_failed, 0, odbc_err_msg};
    }
    statement->columns = statement->query->columns();
    // The value tells the client how many columns to expect: 3 for a query of three.
    return {0, static_cast<int>(statement->columns.size())};
}

static reply start_catalog(const odbc_request& request, odbc_stat* statement) {
    if (!statement) return refusal;
    *statement = {};
    const auto operation = static_cast<odbc_op>(request.operation);
    statement->columns = catalog_columns(operation);
    // A failure is not reported. The scan stays empty, so the client gets the right columns and
    // then no rows.
    attempt([&] { statement->scan = scan_catalog(operation, request.text()); });
    return {0, static_cast<int>(statement->columns.size())};
}

static reply fetch_from_catalog(odbc_stat& statement) {
    // Static because the reply only points to it and is sent after this function has returned.
    static std::string row;
    row.clear();
    if (statement.scan) attempt([&] { row = catalog_fetch(statement.scan, statement.columns); });
    if (!row.empty()) return {0, 0, row};
    // An error while fetching ends the list in the same way as its last row. Without the scan,
    // each further Fetch ends at once.
    statement.scan = nullptr;
    return end_of_rows;
}

static reply fetch(const odbc_request&, odbc_stat* statement) {
    if (!statement) return refusal;
    if (!statement->query) return fetch_from_catalog(*statement);
    if (!statement->failure) {
        std::string_view row;
        // Otherwise an old error could be reported below when iserrno gives none.
        errno = 0;
        const bool went_through = attempt([&] { row = statement->query->fetch(); });
        if (!row.empty()) return {0, 0, row};
        if (went_through && iserrno == ISERR_END) return end_of_rows;
        const int error = iserrno != 0 ? iserrno : errno;
        // The client would take this number for the ordinary end of the rows and believe his
        // result complete. With 0 it stays a failure, since the status is still odbc_failed.
        statement->failure = error == odbc_no_more_rows ? 0 : error;  // left from an inner table of a join
        statement->failure_text = odbc_err_msg;
    }
    return {odbc_failed, *statement->failure, statement->failure_text};
}

static reply send_columns(const odbc_request&, odbc_stat* statement) {
    using info = odbc_column_info_rec;
    if (!statement) return refusal;
    int number = 0;
    for (const result_column& column : statement->columns) {
        std::array<std::uint8_t, info::name> form{};
        put(form.data(), info::desc, column.desc);
        put(form.data(), info::width, static_cast<unsigned>(column.width));
        put(form.data(), info::offset, static_cast<unsigned>(column.offset));
        put(form.data(), info::type, column.type);
        // One reply goes out for each column, numbered from 1: the fixed fields first, then the
        // name. The answer that serve sends afterwards, with value 0, closes the list, and is the
        // only one if there are no columns.
        write_status(0, ++number, std::string(form.begin(), form.end()) + column.name);
    }
    return {};
}

// --- the loop

namespace {

struct request_kind {
    int operation;
    const char* name;  // in the trace
    reply (*answer)(const odbc_request& request, odbc_stat* statement);
};
// A new operation needs just a line here. Prepare keeps nothing of its text, so the Execute must
// bring the whole statement.
constexpr request_kind request_kinds[] = {
    {odbc_fetch, "Fetch", fetch},
    {odbc_disconnect, "Disconnect", acknowledge},
    {odbc_new_statement, "New Statement", new_statement},
    {odbc_close, "Close", close_statement},
    {odbc_drop, "Drop statement", drop_statement},
    {odbc_prepare, "Prepare", acknowledge},
    {odbc_execute, "Execute", execute},
    {odbc_column_info, "Get Col Info", send_columns},
    {odbc_list_tables, "Tables", start_catalog},
    {odbc_list_columns, "Columns", start_catalog},
    {odbc_list_special_columns, "Spec Columns", start_catalog},
    {odbc_list_statistics, "Statistics", start_catalog},
    {odbc_list_primary_keys, "Primary keys", start_catalog},
    {odbc_list_foreign_keys, "Foreign keys", start_catalog},
    {odbc_list_types, "Type Info", start_catalog},
};
constexpr request_kind unsupported{0, "Unsupported", refuse};

}  // namespace

// False after a Disconnect.
static bool serve(const odbc_request& request) {
    const request_kind* kind = std::ranges::find(request_kinds, request.operation, &request_kind::operation);
    if (kind == std::end(request_kinds)) kind = &unsupported;
    const bool traced = is_tracing();
    if (traced)
        write_trace("Operation = %s (%d), Stat ID=%d\n", kind->name, request.operation, request.statement);
    // An Execute that is refused must not leave the rows of the one before to be fetched.
    const bool refused = request.too_long && request.operation != odbc_execute;
    const reply answer = refused ? refusal : kind->answer(request, select_statement(request.statement));
    if (traced) write_trace("op=%d,st=%d/%d\n", request.operation, answer.status, answer.value);
    write_status(answer.status, answer.value, answer.data);
    // A Disconnect that was too long has been refused, so the loop goes on.
    return refused || request.operation != odbc_disconnect;
}

static void watch_queries() {
    before_lock_wait = keep_in_touch;
    sel_hooks.serve_signals = [] {
        constexpr unsigned records_between_looks = 1 << 15;
        static unsigned records = 0;
        // Looks after the client at each 32768th record only. The counter may overflow, as its
        // range is a multiple of that number.
        if (++records % records_between_looks == 0) keep_in_touch();
    };
    if (!is_tracing()) return;
    sel_hooks.plan_begin = [] { return select_hooks::all_plans; };
    sel_hooks.plan_line = [](const std::string& line) { write_trace("%s\n", line.c_str()); };
}

void odbc_requests() {
    write_trace("Starting ODBC server mode\n");
    install_query_hooks();
    watch_queries();
    bool connected = true;
    try {
        // Ends with connected false after a Disconnect. If the client just goes, it stays true,
        // whether read_head returns nothing or throws, and the last trace line shows 1.
        for (std::optional<odbc_request> request; connected && (request = read_head());)
            connected = serve(*request);
    } catch (const connection_lost&) {
    }
    // Ends the queries here, while the dictionary is still open: end_process closes it later.
    statements.clear();
    write_trace("Server loop terminated (connected=%d)\n", connected);
}
