/*
 * Checks that half an answer isn't waited for beyond the given second; the other end stays open,
 * so the deadline ends the read, not a hang-up.
 */
#include "dbutil/roll/log_shipping.h"

#include <gtest/gtest.h>
#include <sys/socket.h>

#include <cerrno>

#include "lib/descriptor.h"

TEST(log_shipping, waits_no_longer_than_told_for_the_rest_of_an_answer) {
    int ends[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
    const file_descriptor own(ends[0]), master(ends[1]);
    ASSERT_EQ(send(master.get(), "1", 1, 0), 1);
    std::uint8_t answer[2];
    EXPECT_EQ(ship_read(own.get(), answer, {}, 1), ETIMEDOUT);
}
