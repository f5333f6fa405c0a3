/*
 * Hands a print job to a server over a connected socket, in steps that must run in the order of
 * the `steps` table. send_print_job() runs them until one fails; each builds on server_link, which
 * sends and receives whole numbers, strings and files and traces the outcome. Ordinary failures
 * come back as false with the reason in errno, while a silent server is reported by throwing
 * timed_out, which ends the job from any depth.
 */
#include "reports/convert/print_server_link.h"

#include <poll.h>
#include <sys/socket.h>

#include <array>
#include <cerrno>
#include <cstdio>
#include <limits>

#include "lib/descriptor.h"
#include "lib/site/local_peer.h"
#include "lib/text.h"

namespace {

// Goes out high byte first, as the letters XPRN.
constexpr std::uint32_t magic_number = 0x5850524E;
constexpr const char* client_version = "1.0.0";
// Limits each single wait, not the exchange as a whole.
constexpr int patience_seconds = 60;

struct timed_out {
    const char* direction;
};

// Borrows the socket and never closes it. One is made anew for every step, so it can't carry
// anything from step to step.
struct server_link {
    int socket;
    bool tracing;

    void trace(const std::string& text, std::FILE* stream = stderr) const {
        if (tracing) std::fprintf(stream, "%s\n", text.c_str());
    }
    // Traces a step either way, and gives its outcome.
    bool traced(bool done, const std::string& success, const std::string& failure, std::FILE* stream) const {
        // Success is traced to the error output, failure to `stream`. errno is read here, so it
        // must still be that of the failed call.
        done ? trace(success) : trace(text_format("Error in %s. Error(%d)", failure.c_str(), errno), stream);
        return done;
    }

    void wait_until(short ready) const {
        pollfd wanted{socket, ready, 0};
        // Only a timeout throws. If a signal interrupts poll(), the caller's non-blocking call
        // fails with EAGAIN at worst and the wait begins afresh.
        if (poll(&wanted, 1, patience_seconds * 1000) == 0)
            throw timed_out{ready == POLLIN ? "read" : "write"};
    }
    static bool may_retry() { return errno == EINTR || errno == EAGAIN; }

    bool write_net(std::string_view bytes) const;
    bool read_net(std::size_t length, std::string& bytes) const;
    bool write_number(std::uint32_t value, std::size_t size) const;
    bool write_str(const std::string& text) const { return write_number(text.size(), 2) && write_net(text); }
    bool write_file(const file_pieces& file, const char* kind) const;
    std::optional<std::uint16_t> read_short() const;
    bool accepts() const;
};

}  // namespace

bool server_link::write_net(std::string_view bytes) const {
    while (!bytes.empty()) {
        wait_until(POLLOUT);
        // MSG_NOSIGNAL turns a closed connection into an error instead of a SIGPIPE that would end
        // the process. A partial send just shortens what remains.
        const ssize_t count = send(socket, bytes.data(), bytes.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
        if (count < 0 && !may_retry()) return false;
        if (count > 0) bytes.remove_prefix(count);
    }
    return true;
}

bool server_link::read_net(std::size_t length, std::string& bytes) const {
    bytes.resize(length);
    for (std::size_t have = 0; have < length;) {
        wait_until(POLLIN);
        const ssize_t count = recv(socket, bytes.data() + have, length - have, MSG_DONTWAIT);
        // An orderly close leaves errno as it was; an old EAGAIN there would make may_retry() loop
        // for ever.
        if (count == 0) errno = ECONNRESET;
        if (count <= 0 && !may_retry()) return false;
        if (count > 0) have += count;
    }
    return true;
}

// Sends the last `size` of four big-endian bytes: 5 in two bytes is 00 05. The value must fit in
// them.
bool server_link::write_number(std::uint32_t value, std::size_t size) const {
    std::array<std::uint8_t, 4> bytes;
    put_be32(bytes.data(), value);
    return write_net(std::string(bytes.end() - size, bytes.end()));
}

bool server_link::write_file(const file_pieces& file, const char* kind) const {
    // The length goes ahead of the content, so it is added up first: a start of 100 bytes and
    // pieces of 4000 and 900 give 5000.
    std::int64_t length = std::ssize(file.start);
    for (const file_range& piece : file.pieces) length += piece.length();
    // A file that is too long fails without any system call, so its reason is set beforehand.
    errno = EFBIG;
    bool written = length <= std::numeric_limits<std::int32_t>::max() && write_number(length, 4) &&
                   write_net(file.start);
    for (const file_range& piece : file.pieces)
        written = written && read_blocks(file.file, piece.begin, piece.length(),
                                         [this](std::string_view block) { return write_net(block); });
    const std::string what = text_format("%s file (%s)", kind, file.name.c_str());
    return traced(written, what + " written", "sending " + what, stdout);
}

std::optional<std::uint16_t> server_link::read_short() const {
    std::string bytes;
    if (!read_net(2, bytes)) return std::nullopt;
    return get_be16(reinterpret_cast<const std::uint8_t*>(bytes.data()));
}

bool server_link::accepts() const {
    const std::optional<std::uint16_t> code = read_short();
    traced(code.has_value(),
           text_format("Server return code read (%d)", static_cast<std::int16_t>(code.value_or(0))),
           "receiving the server return code", stderr);
    // An empty optional doesn't equal 0, so a code that couldn't be read counts as a refusal.
    return code == 0;
}

// --- The steps ---

static bool challenge_magic_number(const server_link& link, const print_server_job&) {
    return link.traced(link.write_number(magic_number, 4),
                       text_format("Magic number written (%d)", magic_number), "sending magic number",
                       stderr) &&
           link.accepts();
}

static bool challenge_versions(const server_link& link, const print_server_job&) {
    if (!link.traced(link.write_str(client_version),
                     text_format("Client version number written (%s)", client_version),
                     "sending client version number", stdout))
        return false;
    std::string version;
    // The server's version is only traced; whether the two fit is told by the code after it.
    const std::optional<std::uint16_t> length = link.read_short();
    const bool read = length && link.read_net(*length, version);
    return link.traced(read, "Server version received (" + version + ")",
                       "receiving the server version number", stderr) &&
           link.accepts();
}

static bool send_options(const server_link& link, const print_server_job& job) {
    const std::string options =
        text_format(R"(printer="%s",copies="%d",frompage="%d",topage="%d",orientation="%d")",
                    job.printer.c_str(), job.copies, job.first_page, job.last_page, job.orientation);
    // The server sends no code for the options, so the next one is read after both files.
    return link.traced(link.write_str(options), "Print options written (" + options + ")",
                       "sending printing options", stdout);
}

static bool send_files(const server_link& link, const print_server_job& job) {
    return link.write_file(job.report, "XML") && link.write_file(job.stylesheet, "XSL") && link.accepts();
}

// The check of the server's user stands before the versions, options and files, so a server that
// fails it gets none of them. The last step only waits for the result of the whole job, under the
// same limit of 60 seconds.
constexpr struct {
    bool (*run)(const server_link&, const print_server_job&);
    const char* failure;
} steps[] = {
    {challenge_magic_number, "Magic number challenge failed. Transfer aborted !!!"},
    {[](const server_link& link, const print_server_job&) { return is_rightful_server(link.socket); },
     "The port belongs to a user who may not be the print server. Transfer aborted !!!"},
    {challenge_versions, "Client/Server version challenge failed. Transfer aborted !!!"},
    {send_options, "Error in sending the print options to the server. Transfer aborted !!!"},
    {send_files, "Error in sending print files to the server. Transfer aborted !!!"},
    {[](const server_link& link, const print_server_job&) { return link.accepts(); },
     "Error in receiving transfer results from the server."},
};

bool send_print_job(int socket, const print_server_job& job, bool trace) {
    try {
        for (const auto& step : steps) {
            // The first failure ends the job. The socket stays open for the caller to close.
            if (step.run({socket, trace}, job)) continue;
            std::puts(step.failure);
            return false;
        }
        return true;
    } catch (const timed_out& silence) {
        std::printf("Socket %s has timed out after %d seconds\n", silence.direction, patience_seconds);
        return false;
    }
}
