// A small client of the SQL server, for tests and the benchmark.
#pragma once

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "lib/descriptor.h"
#include "lib/scrambler.h"
#include "sqlengine/odbc_format.h"
#include "sqlengine/result_column.h"

// Talks to a server on this machine over one connection, with a request and its reply at a time.
// `request` sends a head with its data and waits for `reply`, which takes head and data out of a
// buffer shared by all reads. A failed connect or a lost connection shows in `is_connected` or in
// the status `lost`. `log_in` comes before the statements, whose numbers `new_statement` gives.
struct odbc_reply {
    static constexpr int lost = -9999;  // as status: the connection has ended
    int status = lost, value = 0;
    std::string_view data = {};  // good until the next reply

    // Both must match, so that another failure isn't taken for the end of the rows.
    bool is_end() const { return status == odbc_failed && value == odbc_no_more_rows; }
};

class odbc_client {
  public:
    explicit odbc_client(int port) : server(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
        const int on = 1;
        setsockopt(server.get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(static_cast<std::uint16_t>(port));
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        if (connect(server.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
            hang_up();
    }
    bool is_connected() const { return static_cast<bool>(server); }
    void hang_up() { server.close(); }

    // --- messages

    static std::string message(int operation, int statement = 0, std::string_view data = {}) {
        std::uint8_t head[odbc_msg_head::size];
        put(head, odbc_msg_head::operation, static_cast<unsigned>(operation));
        put(head, odbc_msg_head::statement, static_cast<unsigned>(statement));
        put(head, odbc_msg_head::length, static_cast<unsigned>(data.size()));
        return std::string(std::begin(head), std::end(head)).append(data);
    }
    // With MSG_NOSIGNAL, a server that has hung up doesn't kill the test by SIGPIPE; the next
    // reply shows the loss.
    void send_bytes(std::string_view bytes) { send(server.get(), bytes.data(), bytes.size(), MSG_NOSIGNAL); }

    // Fewer when the connection has ended.
    std::string_view read_bytes(std::size_t count) {
        // Unread bytes move to the front to make room, which spoils earlier views. With 10 filled,
        // 8 taken and 12 wanted, 2 move and at least 10 more are awaited. What comes beyond that
        // stays for the next call. `count` must not exceed the buffer.
        if (filled - taken < count) {
            std::memmove(buffer.data(), buffer.data() + taken, filled - taken);
            filled -= std::exchange(taken, 0);
            for (ssize_t more = 1; filled < count && more > 0; filled += std::max<ssize_t>(more, 0))
                more = recv(server.get(), &buffer[filled], buffer.size() - filled, 0);
            count = std::min(count, filled);
        }
        return {buffer.data() + std::exchange(taken, taken + count), count};
    }

    odbc_reply reply() {
        const std::string_view bytes = read_bytes(odbc_msg_head::size);
        if (bytes.size() < odbc_msg_head::size) return {};
        const auto* const head = reinterpret_cast<const std::uint8_t*>(bytes.data());
        // Braces evaluate from left to right: status and value are out of the head before
        // `read_bytes` may move the buffer under it.
        return {static_cast<std::int16_t>(get(head, odbc_msg_head::status)), get(head, odbc_msg_head::value),
                read_bytes(get(head, odbc_msg_head::length))};
    }
    odbc_reply request(int operation, int statement = 0, std::string_view data = {}) {
        send_bytes(message(operation, statement, data));
        return reply();
    }

    // --- conversations

    odbc_reply log_in(const std::string& settings, const std::string& password) {
        const int seed = request(odbc_get_seed).value;
        // The first letter tells the length, such as 'G' for six characters, and is scrambled
        // along with the password. The seed has to be asked for first.
        const std::string scrambled =
            zor_text_encrypt(seed, static_cast<char>('A' + password.size()) + password);
        return request(odbc_connect, 0, settings + ";PWD=" + scrambled);
    }
    int new_statement() { return request(odbc_new_statement).value; }

    std::vector<result_column> columns(int statement) {
        using info = odbc_column_info_rec;
        std::vector<result_column> all;
        // One request brings a reply for each column, up to one without data, as a lost connection
        // gives too. The name is copied, since the next reply overwrites it.
        for (odbc_reply one = request(odbc_column_info, statement); !one.data.empty(); one = reply()) {
            const auto* const form = reinterpret_cast<const std::uint8_t*>(one.data.data());
            all.push_back({std::string(one.data.substr(info::name)), get(form, info::type),
                           get(form, info::desc), get(form, info::width), get(form, info::offset)});
        }
        return all;
    }

  private:
    file_descriptor server;
    std::string buffer = std::string(128 * 1024, '\0');
    std::size_t taken = 0, filled = 0;
};
