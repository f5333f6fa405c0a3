// Several sessions of the file server over one connection.
#include "dbutil/server/multiplexer.h"

#include "tests/support/server_fixture.h"

namespace {

// Speaks the server's multiplexed protocol by hand, with several sessions over one socket. The
// connection announces itself with one word and then wraps each message in a frame with size, tag
// and session number. A session replaces the sending and reading of bytes of raw_client, so that
// login, open and request run through frames unchanged. Incoming frames are not sorted by session,
// so a reply must be read before another session asks.
struct shared_connection : raw_client {
    shared_connection() : raw_client(unconnected{}) {
        fd = open_server("127.0.0.1", net_port, net_service);
        send_word(net_multiplexed);
    }
    void send_word(int value) const {
        net_bytes word;
        net_put_word(word, value);
        send_bytes(word);
    }
    void send_frame(std::uint32_t tag, std::uint32_t session, const_bytes body) const {
        net_bytes frame(isam_mux_frame::head_size);
        net_put(frame, body);
        // The size counts the head too, so it is known only after the body has been appended.
        put(frame.data(), isam_mux_frame::size, static_cast<unsigned>(frame.size()));
        put(frame.data(), isam_mux_frame::tag, tag);
        put(frame.data(), isam_mux_frame::session, session);
        send_bytes(frame);
    }
    bool has_ended() {
        // Waits until a byte arrives or the connection ends, and only the end sets lost.
        read_bytes(1);
        return lost;
    }
};

// Only one of a connection waits for a reply at a time.
struct session : raw_client {
    explicit session(shared_connection& over, int first_word = net_multiplexed)
        : raw_client(unconnected{}), line(over) {
        log_in(first_word);
        // Login has two answers here: the one log_in takes and, if that was good, one more word.
        if (login_status == 0) login_status = read_word();
    }
    void send_bytes(const_bytes bytes) const override { line.send_frame(++tag, number, bytes); }
    net_bytes read_bytes(std::size_t count) override {
        while (unread.size() < count && !line.lost) take_frame();
        lost = line.lost;
        // After a loss the missing bytes are filled up, so the caller gets the count it asked for
        // and must look at lost. The maximum keeps bytes beyond count for the next call.
        unread.resize(std::max(unread.size(), count));
        const net_bytes bytes(unread.begin(), unread.begin() + static_cast<std::ptrdiff_t>(count));
        unread.erase(unread.begin(), unread.begin() + static_cast<std::ptrdiff_t>(count));
        return bytes;
    }
    void take_frame() {
        const net_bytes head = line.read_bytes(isam_mux_frame::head_size);
        const std::size_t size = get(head.data(), isam_mux_frame::size);
        ASSERT_TRUE(size > isam_mux_frame::head_size && size <= isam_mux_frame::longest) << size;
        // The server chooses the number. Until its first frame arrives the session sends 0,
        // afterwards every frame must carry the number learned then.
        if (number == 0) number = get(head.data(), isam_mux_frame::session);
        EXPECT_EQ(get(head.data(), isam_mux_frame::session), number);
        // All frames of a reply repeat the tag of the request, which is the last one sent.
        EXPECT_EQ(get(head.data(), isam_mux_frame::tag), tag);
        net_put(unread, line.read_bytes(size - head.size()));
    }

    shared_connection& line;
    // Raised before use, so the first frame carries 0x80000001, a tag that does not fit a signed
    // 32-bit number.
    mutable std::uint32_t tag = 0x80000000;
    std::uint32_t number = 0;
    net_bytes unread;
};

}  // namespace

TEST_F(file_server, keeps_multiplexed_sessions_apart) {
    shared_connection line;
    session first(line), second(line);
    ASSERT_EQ(first.login_status, 0);
    ASSERT_EQ(second.login_status, 0);
    ASSERT_EQ(first.open("cust", 8, mode_create), 1);
    EXPECT_EQ(first.request(io_op::write, 1, 0, 1, "0001 old"), 0);
    EXPECT_EQ(first.request(io_op::read, 1, mode_lock, 1, "0001"), 0);
    // Handles are counted for each session, so this one gets 1 as well.
    ASSERT_EQ(second.open("cust", 8, 0), 1);
    EXPECT_EQ(second.request(io_op::begin, 0), 0);
    EXPECT_EQ(second.request(io_op::read, 1, mode_lock | mode_in_trans, 1, "0001"), -1);
    EXPECT_EQ(second.error, ISERR_LOCKED);

    net_bytes leave(net_request_head::size);
    put(leave.data(), net_request_head::operation, static_cast<unsigned>(io_op::disconnect));
    first.send_bytes(leave);
    // Nobody reads an answer to the disconnect, so the lock of the first session may last a little
    // longer; any error but a locked record fails.
    while (second.request(io_op::read, 1, mode_lock | mode_in_trans, 1, "0001") != 0)
        ASSERT_EQ(second.error, ISERR_LOCKED);
    first.send_bytes(leave);  // for nobody
    EXPECT_EQ(second.request(io_op::rewrite, 1, mode_in_trans, 1, "0001 new"), 0);

    line.send_word(isam_mux_frame::goodbye);
    EXPECT_TRUE(line.has_ended());
    raw_client later;
    ASSERT_EQ(later.open("cust", 8, 0), 1);
    EXPECT_EQ(later.request(io_op::read, 1, mode_lock, 1, "0001"), 0);
    // The second session never committed its rewrite, so the goodbye must have undone it and freed
    // the record.
    EXPECT_EQ(later.reply, "0001 old");
}

TEST_F(file_server, sends_a_long_reply_in_several_frames) {
    std::string text;
    while (text.size() < 3 * isam_mux_frame::longest) text += std::to_string(text.size()) + ',';
    std::ofstream(data / "long") << text << '\n';
    shared_connection line;
    session reader(line);
    ASSERT_EQ(reader.open("long", 8, mode_read_only, 'E'), 1);
    EXPECT_EQ(reader.request(io_op::read, 1, mode_next), 0);
    EXPECT_EQ(reader.reply.c_str(), text);
}

TEST_F(file_server, judges_each_multiplexed_session_by_the_shared_connection) {
    const pid_t child = fork();
    if (child == 0) {
        // Must come before connecting, since it is the user behind the connection that is refused.
        if (setuid(getpwnam(session_user)->pw_uid - 1) != 0) _exit(99);
        shared_connection line;
        _exit(session(line).login_status);
    }
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_EQ(WEXITSTATUS(status), EACCES);

    shared_connection line;
    EXPECT_EQ(session(line, net_default_server).login_status, EINVAL);
    EXPECT_EQ(session(line).login_status, 0);
}

TEST_F(file_server, ends_a_multiplexed_connection_at_a_frame_of_a_wrong_size) {
    for (const int size : {10, 4123, -2}) {
        shared_connection line;
        // Nobody has logged in as session 1 yet. An answer to these frames would be taken for the
        // login's and fail its tag check.
        for (const std::size_t body : {1, 4112}) line.send_frame(0, 1, net_bytes(body));
        EXPECT_EQ(session(line).login_status, 0);
        // Only the size is sent, so the server must end the connection without waiting for the
        // rest of a frame.
        line.send_word(size);
        EXPECT_TRUE(line.has_ended()) << size;
    }
}
