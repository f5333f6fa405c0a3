/*
 * Checks how a line of the registration file becomes the session's globals. Tests of single
 * entries pass a `user_entry` to `store_zor_user_info`, filled by `get_zor_user` or by hand. The
 * test of the login runs `zor_user` instead and looks at its end status, messages and globals.
 */
#include "lib/site/user_registration.h"

#include <pwd.h>
#include <unistd.h>

#include "tests/support/installation_fixture.h"

namespace {

struct users : installation {
    // The account that runs the tests needs a password entry: `getpwuid` gives null without one.
    const std::string login = getpwuid(getuid())->pw_name;
};

}  // namespace

TEST_F(users, rights_follow_the_registration) {
    const struct {
        const char* line;
        int level;
        char group;
        int flags;
    } cases[] = {{"u:12", 0, ' ', 0},           {"u:-1", 0, ' ', 0},      {"u:7:E:::::q", 7, ' ', 0},
                 {"u:8:E:t:c::q", 8, 'Q', 3},   {"u:9:::::1", 9, ' ', 7}, {"u:9::::::::15", 6, ' ', 10},
                 {"u:3::::::::4:pw", 3, ' ', 4}};
    for (const auto& c : cases) {
        // `user` and `uu` only begin like the name sought, and the later `u` would give level 5,
        // which no case expects: the first exact match counts.
        write_file("lib/zoruser", std::string("user:1\nuu:2\n") + c.line + "\nu:5\n");
        user_entry entry;
        ASSERT_EQ(get_zor_user("u", entry), 0);
        store_zor_user_info(entry);
        EXPECT_EQ(security, c.level) << c.line;
        EXPECT_EQ(user_group, c.group) << c.line;
        EXPECT_EQ(zoruser_flags, c.flags) << c.line;
    }
}

TEST_F(users, expert_mode_needs_a_dialogue) {
    user_entry entry;
    entry.mode = "E";
    store_zor_user_info(entry);
    EXPECT_TRUE(expert);
    _batched = 1;
    // The same entry must now clear what the first call set.
    store_zor_user_info(entry);
    _batched = 0;
    EXPECT_FALSE(expert);
}

TEST_F(users, only_registered_users_get_in_whatever_the_length_of_their_name) {
    write_file("lib/zoruser", login + "x:9\n");
    EXPECT_EQ(end_status(zor_user), -1);
    EXPECT_EQ(messages, (std::vector<std::string>{"Sorry, user is not registered in the system - " + login}));
    write_file("lib/zoruser", login + ":4::menu:A user\n");
    EXPECT_EQ(end_status(zor_user), 0);
    EXPECT_EQ(user_name, login);
    EXPECT_EQ(security, 4);
    EXPECT_EQ(def_task, "menu");
    EXPECT_EQ(user_comment, "A user");

    const std::string name(40, 'n');
    // The names differ only in their 41st letter.
    write_file("lib/zoruser", name + "a:1\n" + name + "b:2\n");
    user_entry entry;
    ASSERT_EQ(get_zor_user(name + "b", entry), 0);
    EXPECT_EQ(entry.security, "2");
}

TEST_F(users, an_unreadable_registration_file_is_named) {
    user_entry entry;
    EXPECT_EQ(get_zor_user(login, entry), -1);
    EXPECT_EQ(messages[0], "Can't access user registration file: " + directory + "/lib/zoruser");
}
