/*
 * Checks the message format by round trips and by cutting messages short, and the login proofs and
 * key file that go with it. Packed bytes are compared literally, because programs and servers must
 * agree on them and not just each with itself. The proof tests start from one case that is
 * accepted and change a single circumstance at a time, so that a refusal can be put down to that
 * one.
 */
#include "dbaccess/remote/server_format.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <fstream>

#include "dbaccess/remote/server_proof.h"

// Round brackets are needed: braces would make a list of two elements.
static net_bytes run(std::size_t count, std::uint8_t byte) {
    return net_bytes(count, byte);
}

TEST(server_format, packs_runs_when_that_makes_a_payload_shorter) {
    net_bytes alternating;
    // Six of the eleven bytes are marks and would take two bytes each, 17 in all, so packing is
    // given up.
    for (int i = 0; i < 11; ++i) alternating.push_back(i % 2 ? 'x' : 0x80);
    // 13 bytes become 3 + 2 + 3 = 8: a run, a mark that stands for itself, and three equal bytes,
    // too few for a run.
    net_bytes mixed = run(9, 'a');
    mixed.insert(mixed.end(), {0x80, 'b', 'b', 'b'});
    struct {
        net_bytes payload, packed;  // nothing packed: it travels as it is
    } const cases[] = {
        {run(10, 'a'), {}},
        {run(11, 'a'), {0x80, 11, 'a'}},
        {run(11, 0x80), {0x80, 11, 0x80}},
        {run(300, 'a'), {0x80, 255, 'a', 0x80, 45, 'a'}},
        {mixed, {0x80, 9, 'a', 0x80, 0, 'b', 'b', 'b'}},
        {alternating, {}},
    };
    for (const auto& [payload, packed] : cases) {
        net_bytes result, back;
        EXPECT_EQ(net_pack(payload, result), !packed.empty());
        if (packed.empty()) continue;
        EXPECT_EQ(result, packed);
        EXPECT_TRUE(net_unpack(packed, payload.size(), back));
        EXPECT_EQ(back, payload);
        EXPECT_FALSE(net_unpack(packed, payload.size() - 1, back)) << "more than there is room for";
        // The first byte of each packed case is a mark, so this ends before its count.
        EXPECT_FALSE(net_unpack(const_bytes(packed).first(1), payload.size(), back)) << "cut";
    }
}

TEST(server_format, a_message_that_is_cut_is_a_bad_one) {
    const is_key_desc key{.flags = ISDUPS, .parts = 2, .part = {{0, 4, CHARTYPE}, {4, 2, INTTYPE}}};
    const io_range fields[] = {{4, 6}, {20, 1}};
    net_bytes message;
    net_put_key(message, key);
    net_put_fields(message, fields);
    net_put_text(message, "end");
    // Tries each cut of the 34 bytes: 16 of the key, 14 of the fields and 4 of the text. Only the
    // whole message may pass.
    for (std::size_t length = 0; length <= message.size(); ++length) {
        net_reader reader(const_bytes(message).first(length));
        const is_key_desc key_read = reader.key();
        const auto fields_read = reader.fields();
        const auto text = reader.text();
        ASSERT_EQ(reader.good, length == message.size());
        // A bad message may have yielded fewer than two fields, so `fields_read[1]` must not be
        // touched.
        if (!reader.good) continue;
        EXPECT_EQ(key_read.part[1].type, INTTYPE);
        EXPECT_EQ(fields_read[1].offset, 20);
        EXPECT_EQ(text, "end");
    }
}

static sockaddr_in end(const char* address, int port) {
    sockaddr_in result{};
    inet_pton(AF_INET, address, &result.sin_addr);
    result.sin_port = htons(static_cast<std::uint16_t>(port));
    return result;
}

// Made at 1000, the proof holds at 1060 but no longer at 1061, and not at 939 either, 61 seconds
// before. Another port of the client is enough to refuse it.
TEST(server_proof, fits_one_user_one_connection_and_one_minute) {
    const std::string key(32, 'k');
    const auto client = end("10.0.0.2", 40000), server = end("10.0.0.1", 6996);
    const std::string proof = make_login_proof(key, "anna", 1000, client, server);
    EXPECT_TRUE(is_login_proof(proof, key, "anna", 1060, client, server));
    EXPECT_FALSE(is_login_proof(proof, key, "anna", 1061, client, server));
    EXPECT_FALSE(is_login_proof(proof, key, "anna", 939, client, server));
    EXPECT_FALSE(is_login_proof(proof, key, "otto", 1000, client, server));
    EXPECT_FALSE(is_login_proof(proof, std::string(32, 'x'), "anna", 1000, client, server));
    EXPECT_FALSE(is_login_proof(proof, key, "anna", 1000, end("10.0.0.2", 40001), server));
    EXPECT_FALSE(is_login_proof(proof, key, "anna", 1000, client, end("10.0.0.3", 6996)));
    // Exchanging the first four characters must spoil the proof.
    EXPECT_FALSE(is_login_proof("1001" + proof.substr(4), key, "anna", 1000, client, server));
    EXPECT_FALSE(
        is_login_proof(make_login_proof("", "anna", 1000, client, server), "", "anna", 1000, client, server));
}

// Of two lines for the same host the later one counts, and a key that is too short is treated as
// none.
TEST(server_proof, needs_a_key_that_only_its_owner_can_read) {
    const std::string path = testing::TempDir() + "server_keys", key(32, 'k');
    std::ofstream(path) << "# host key\nother short\nhost " << std::string(32, 'o') << "\nhost " << key
                        << '\n';
    // Sets the mode explicitly, since that of a new file depends on the umask.
    chmod(path.c_str(), 0600);
    EXPECT_EQ(find_server_key(path, getuid(), "host"), key);
    EXPECT_EQ(find_server_key(path, getuid(), "other"), "");
    // The file belongs to somebody other than the user asked for.
    EXPECT_EQ(find_server_key(path, getuid() + 1, "host"), "");
    // Being readable for the group is enough to have the file refused.
    chmod(path.c_str(), 0640);
    EXPECT_EQ(find_server_key(path, getuid(), "host"), "");
    unlink(path.c_str());
}
