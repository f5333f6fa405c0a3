// A file server of the test's own: an installation and a data directory in a temporary folder, and a network
// that nobody else sees, so that the server has its usual port. All of that takes the super-user.
#pragma once

#include <gtest/gtest.h>
#include <pwd.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>

#include "dbaccess/remote/server_format.h"
#include "dbaccess/remote/sockets.h"
#include "tests/support/file_text.h"
#include "tests/support/own_network.h"

// SetUp enters this user in the installation's lib/zoruser, and raw_client logs in with it unless
// a test names another.
inline constexpr char session_user[] = "nobody";

// GoogleTest calls TearDown even when SetUp skips or fails, so folder doubles as the sign that
// there is something to stop and remove: it is empty until mkdtemp has made the directory.
struct file_server : testing::Test {
    std::filesystem::path folder, data;

    void SetUp() override {
        // Static, so the first SetUp of the process makes the network and later tests use the same
        // one.
        static const own_network network;
        if (!network.ready) GTEST_SKIP() << "needs the super-user";
        std::string name = "/var/tmp/servertest.XXXXXX";  // recovery passes over /tmp
        folder = mkdtemp(name.data());
        data = folder / "data";
        std::filesystem::create_directory(data);
        // mkdtemp opens the folder to its owner alone, and the umask trims what create_directory
        // grants; chmod is bound by neither.
        for (const auto& path : {folder, data}) chmod(path.c_str(), 0777);
        ASSERT_EQ(run({configuration_script, folder.c_str()}), 0);
        std::ofstream(folder / "lib/zoruser", std::ios::app) << session_user << ":9:E\n";
        // The environment passes through fork and execv, so these variables must be set before the
        // server starts. The 1 replaces the folder of an earlier test.
        setenv("TALVEN", folder.c_str(), 1);
        setenv("APP_PASSWORD", "secret", 1);
        std::filesystem::create_directory(folder / "roots");
        chmod((folder / "roots").c_str(), 0700);
        setenv("TMPDIR", (folder / "roots").c_str(), 1);  // no user of the server can enter it
        ASSERT_EQ(run({server_program, data.c_str()}), 0);
        unsetenv("TMPDIR");
    }
    void TearDown() override {
        if (folder.empty()) return;
        EXPECT_EQ(run({server_program, "-s"}), 0);
        const std::string text = file_text(messages());
        EXPECT_EQ(text.find("Sanitizer"), text.npos) << text;
        std::filesystem::remove_all(folder);
    }
    std::filesystem::path messages() const { return folder / "messages"; }

    // Returns the raw status from waitpid, not the exit code: 0 means a normal exit with 0, while
    // the 99 of a failed execv arrives as 99 * 256 = 25344.
    int run(std::vector<const char*> arguments) const {
        arguments.push_back(nullptr);
        const pid_t child = fork();
        if (child == 0) {
            if (!std::freopen(messages().c_str(), "a", stderr)) _exit(99);
            execv(arguments[0], const_cast<char* const*>(arguments.data()));
            _exit(99);
        }
        int status = 0;
        waitpid(child, &status, 0);
        return status;
    }
};

inline std::string bytes_of(const net_bytes& bytes) {
    return {bytes.begin(), bytes.end()};
}

// A client that speaks to the server byte by byte.
class raw_client {
  public:
    explicit raw_client(int level = 0, std::string_view user = session_user) {
        fd = open_server("127.0.0.1", net_port, net_service);
        log_in(net_default_server, level, user);
    }
    virtual ~raw_client() { hang_up(); }
    raw_client(const raw_client&) = delete;
    raw_client& operator=(const raw_client&) = delete;

    // Sends the first word and then each text behind its length, so "nobody" goes as 6 and its six
    // bytes. The answer is one word; a level other than 0 follows as a request of its own.
    void log_in(int first_word, int level = 0, std::string_view user = session_user) {
        net_bytes login;
        net_put_word(login, first_word);
        for (const std::string_view text :
             std::initializer_list<std::string_view>{user, "group", "node!pts/0"}) {
            net_put_word(login, static_cast<int>(text.size()));
            login.insert(login.end(), text.begin(), text.end());
        }
        send_bytes(login);
        login_status = read_word();
        if (level != 0) request(io_op::level, 0, level);
    }
    void hang_up() {
        if (fd >= 0) close(fd);
        fd = -1;
    }
    // MSG_NOSIGNAL turns a write to a closed connection into an error; otherwise SIGPIPE would end
    // the test process.
    virtual void send_bytes(const_bytes bytes) const { ::send(fd, bytes.data(), bytes.size(), MSG_NOSIGNAL); }
    // MSG_WAITALL holds recv until count bytes are there, so a shorter count is taken for a lost
    // connection. Nothing here resets lost, so later requests return -99 as well.
    virtual net_bytes read_bytes(std::size_t count) {
        net_bytes bytes(count);
        if (count > 0 && recv(fd, bytes.data(), count, MSG_WAITALL) != static_cast<ssize_t>(count))
            lost = true;
        return bytes;
    }
    int read_word() { return static_cast<std::int16_t>(get_be16(read_bytes(2).data())); }

    // The result; error and payload stay.
    int request(io_op op, int handle, int mode = 0, int key = 0, std::string_view payload = "") {
        net_bytes message(net_request_head::size);
        put(message.data(), net_request_head::operation, static_cast<unsigned>(op));
        put(message.data(), net_request_head::handle, static_cast<unsigned>(handle));
        put(message.data(), net_request_head::mode, static_cast<unsigned>(mode));
        put(message.data(), net_request_head::key, static_cast<unsigned>(key));
        net_add_payload(message, net_request_head::length,
                        {reinterpret_cast<const std::uint8_t*>(payload.data()), payload.size()});
        send_bytes(message);
        const int result = read_word();
        error = read_word();
        const int length = read_word();
        // A negative length marks a packed payload, and its absolute value counts the bytes on the
        // line: -120 means read 120 and unpack them. Left unread, they would be taken for the next
        // reply.
        const net_bytes bytes = read_bytes(static_cast<std::size_t>(std::abs(length)));
        net_bytes unpacked;
        if (length < 0) net_unpack(bytes, net_max_payload, unpacked);
        reply = bytes_of(length < 0 ? unpacked : bytes);
        return lost ? -99 : result;
    }
    // Opens a file; its key is the first four bytes.
    int open(const std::string& name, int length, int mode, char type = 'I') {
        // Four words come first (type, length, size of the key, size of the name), then the key
        // and the name, whose ends only these sizes tell.
        net_bytes payload, key;
        net_put_key(key, {.flags = 0, .parts = 1, .part = {{0, 4, CHARTYPE}}});
        for (const int value :
             {int{type}, length, static_cast<int>(key.size()), static_cast<int>(name.size())})
            net_put_word(payload, value);
        net_put(payload, key);
        payload.insert(payload.end(), name.begin(), name.end());
        return request(io_op::open, 0, mode, 1, bytes_of(payload));
    }

    int fd = -1;
    int login_status = -1;
    int error = 0;
    std::string reply;
    bool lost = false;

  protected:
    // For derived classes that start without connection or login: fd stays -1, so send_bytes and
    // read_bytes are of use only if overridden.
    struct unconnected {};
    explicit raw_client(unconnected) {}
};
