// The daemon, passwords and the log-in.
#include <chrono>
#include <csignal>

#include "lib/file_contents.h"
#include "lib/site/passwords.h"
#include "lib/text.h"
#include "tests/sql_server/sql_fixture.h"

using namespace std::string_literals;

// Requests and replies start with six bytes, three numbers with the high byte first. A request has
// operation, statement and length of the data, a reply has status, value and length.
TEST_F(sql_server, speaks_these_bytes_and_leaves_sessions_alone_when_stopped) {
    const auto ann = log_in();
    const auto exchange = [&](const std::string& sent, const std::string& expected) {
        ann->send_bytes(sent);
        EXPECT_EQ(ann->read_bytes(expected.size()), expected);
    };
    // The suffix s is needed, since the zero bytes would end a plain literal. The value 2 in the
    // reply is the number of the new statement, which the next requests carry.
    exchange("\0\3\0\0\0\0"s, "\0\0\0\2\0\0"s);
    // The text has 32 characters, hence the length \x20. The value 2 in the reply counts the
    // columns.
    exchange("\0\7\0\2\0\x20select cu_no, cu_name from custs"s, "\0\0\0\2\0\0"s);
    // One request brings a reply for each column, numbered 1 and 2, and then one with value 0 as
    // the end.
    exchange("\0\x09\0\2\0\0"s,
             "\0\0\0\1\0\x0c\x20\x80\0\2\0\0Ncu_no\0\0\0\2\0\x0e\0\6\0\6\0\2Acu_name\0\0\0\0\0\0"s);
    const std::string fetch = "\0\x08\0\2\0\0"s, end = "\xff\xff\0\x6e\0\0"s;
    // Eight bytes of data: cu_no in two, then the name filled up to six.
    exchange(fetch, "\0\0\0\0\0\x08\0\1Abel  "s);

    // The name of the pid file ends in the port in hexadecimal: 27040 is 69a0.
    const int daemon = leading_number(read_file("../lib/zordbc69a0.pid"));
    EXPECT_EQ(output_of("zordbc -s -p 27040"), text_format("zordbc: server (pid %d) killed\r\n=0", daemon));
    // Only when nobody accepts on the port any more do the next lines show that a session lives on
    // without the daemon.
    wait_until([] { return !odbc_client(test_port).is_connected(); });
    // Three requests sent at once are answered in order, and a fetch after the end gives the end
    // again.
    exchange(fetch + fetch + fetch, "\0\0\0\0\0\x08\0\2Baker "s + end + end);
    // Two requests again: operation 11 is refused with status -1, and the session still answers
    // operation 2 after it.
    exchange("\0\x0b\0\0\0\0\0\2\0\0\0\0"s, "\xff\xff\0\0\0\0\0\0\0\0\0\0"s);

    shell("setsid -w sh -c 'zordbc -p 27040; kill -HUP 0'");  // the terminal of who starts it hangs up
    // Succeeds only if the daemon just started has outlived the hang-up.
    log_in();
}

TEST_F(sql_server, refuses_bad_command_lines) {
    // The number behind "=" is the exit status. With -c 3 the pid file is that of port 27036,
    // hexadecimal 699c, so -c counts on from 27033.
    const std::pair<const char*, std::string> cases[] = {
        {"zordbc -p", "Usage: zordbc [-p <port>] [-s] [-c #]\r\n=255"},
        {"zordbc -c 101", "zordbc: Illegal connection/port number (101)\r\n=255"},
        {"zordbc -p x1", "zordbc: Illegal connection/port number (x1)\r\n=255"},
        {"zordbc -p 70000", "zordbc: Illegal connection/port number (70000)\r\n=255"},
        {"zordbc -s -c 3", "zordbc: can't open '" + folder + "/lib/zordbc699c.pid' (errno=2)\r\n=255"},
        {"ZORDICT= zordbc", "\nzordbc: ZORDICT environment not set!\r\n\n=255"},
        {"ZORDICT=/none zordbc", "zordbc: Can't open/access dictionary '/none' error 2\r\n=255"},
        {"cp -L ../bin/zordbc . && setpriv --reuid 7001 ./zordbc",
         "./zordbc: must run as super-user\r\n=255"},
    };
    for (const auto& [line, expected] : cases) EXPECT_EQ(output_of(line), expected);
}

TEST_F(sql_server, answers_each_log_in_with_its_status) {
    // bob gets a proper password. eve gets a line in both files, but with a stored form that was
    // never made by zorpwd.
    shell("echo bobs | zorpwd bob; echo 'eve:9' >> ../lib/zoruser; echo eve:abc >> ../lib/zordbc.passwords");
    const struct {
        std::string settings, password;
        int status, value = login_reply_value;
    } cases[] = {
        {" ; DSN=;UID=eve;UID=ANN;OTHER=1;DNO=1", ann_password, 0},
        {"DSN=x;UID=ann;DNO=2", "Open sesame; 4 and no more count", 0},
        {"UID=ann", ann_password, 2, 0},
        {"DSN=x;uid=ann", ann_password, 2, 0},
        {"DSN=x;UID=ann;DIR=/none", ann_password, 2},
        {"DSN=x;UID=ann;DNO=5", ann_password, 9998},
        {"DSN=x;UID=bob", "bobs", 1},
        {"DSN=x;UID=ann;DNO=5", "Open sesame", 13},
        {"DSN=x;UID=ann", ann_password + std::string(30, 'x'), 13},
        {"DSN=x;UID=nobody", "x", 13},
        {"DSN=x;UID=root", "", 13},
        {"DSN=x;UID=eve", "abc", 13},
    };
    for (const auto& [settings, password, status, value] : cases) {
        const auto start = std::chrono::steady_clock::now();
        const odbc_reply reply = sql_session().log_in(settings, password);
        EXPECT_EQ(std::pair(reply.status, reply.value), std::pair(status, value)) << settings;
        // A refusal takes about a second, whatever its reason.
        if (status == login_denied) {
            EXPECT_GT(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(900));
        }
    }
    // The client gets the same status for a wrong password and an unknown user; only the log tells
    // which it was.
    const std::string log = read_file("../lib/error.log");
    for (const char* reason : {"'ann' from 127.0.0.1 refused: the password is wrong",
                               "'nobody' from 127.0.0.1 refused: he has no line in lib/zoruser"})
        EXPECT_NE(log.find(reason), log.npos) << reason << "\n" << log;
    // A dictionary that ann can't read has a status of its own, other than that for DNO=5 above.
    shell("chmod 600 own*");
    EXPECT_EQ(sql_session().log_in("DSN=x;UID=ann;DNO=1", ann_password).status, 9997);
}

TEST_F(sql_server, runs_a_session_as_its_user) {
    const auto ann = log_in(";HOST=desk7");
    // The daemon itself is not in the list, so the one entry is ann's session. The host from the
    // settings stands in the place of a terminal.
    ASSERT_EQ(sessions().size(), 1u);
    const utab_entry session = sessions()[0];
    EXPECT_EQ(session.user + ' ' + session.tty + ' ' + session.directory, "ann <sql>desk7 " + data);
    const std::string status = file_contents(text_format("/proc/%d/status", session.pid)).value();
    // Real, effective and saved ids all have to be ann's, or the process could turn back into
    // root. Group 7010 is the one that lists her as a member in the group file.
    for (const char* line : {"Uid:\t7001\t7001\t7001", "Gid:\t7001\t7001\t7001", "Groups:\t7001 7010 \n"})
        EXPECT_NE(status.find(line), status.npos) << status;
    // Both variables were set before the daemon started. The session passes on the colour, but the
    // password comes out empty.
    EXPECT_EQ(
        ann->sql(
            "select login_id, get_env('APP_COLOUR'), get_env('APP_PASSWORD') from custs where cu_no = 1"),
        "ann|green|");
    kill(session.pid, SIGTERM);
    EXPECT_EQ(ann->reply().status, odbc_reply::lost);
}

TEST_F(sql_server, traces_no_password_and_writes_through_no_link) {
    // The name of the log is taken beforehand by a link to "target". The daemon runs in a mount
    // namespace where the test's tmp stands for /tmp, so the log of the machine is not touched.
    ASSERT_EQ(shell("echo kept > target && ln -s $PWD/target ../tmp/zordbc.log && cp -L ../bin/zordbc . && "
                    "unshare -m sh -c 'mount --bind ../tmp /tmp && ./zordbc -t -c 8' >> ../messages 2>&1"),
              0);
    odbc_client ann(odbc_port + 8);
    EXPECT_EQ(ann.log_in("DSN=x;UID=ann;DIR=" + data, ann_password).status, 0);
    EXPECT_EQ(
        ann.request(odbc_execute, ann.new_statement(), "select cu_no from custs order by cu_name").status, 0);
    // The daemon is stopped before its trace is read.
    shell("zordbc -s -c 8 2> /dev/null");
    const std::string trace = read_file("../tmp/zordbc.log");
    for (const char* part :
         {"/data;PWD=\n", "Operation = Execute (7), Stat ID=1\n", "Sort required\n", "op=7,st=0/1\n"})
        EXPECT_NE(trace.find(part), trace.npos) << trace;
    // stat doesn't follow links, so mode 600 shows that a plain file has taken the place of the
    // link, and "kept" that nothing went through it.
    EXPECT_EQ(output_of("cat target; stat -c %a ../tmp/zordbc.log"), "kept\n600\n=0");
}

TEST_F(sql_server, zorpwd_changes_one_line_or_nothing) {
    shell("cp -L ../bin/zorpwd .");
    const std::string before = read_file("../lib/zordbc.passwords");
    // Refused are a user without a line in zoruser, an empty password, one with a tab, one of 39
    // characters, a caller who isn't root, and an unknown name with control characters, which must
    // not reach the terminal as they are.
    for (const char* line : {"echo x | zorpwd eve", "echo | zorpwd ann", "printf 'a\\tb' | zorpwd ann",
                             "printf %039d 1 | zorpwd ann", "echo x | setpriv --reuid 7002 ./zorpwd ann",
                             "echo x | zorpwd \"$(printf '\\033]0;odd\\007')\""}) {
        const std::string output = output_of(line);
        EXPECT_TRUE(output.starts_with("zorpwd: ") && output.ends_with("\n=1")) << line << output;
        EXPECT_EQ(output.find('\033'), output.npos) << line;
    }
    EXPECT_EQ(read_file("../lib/zordbc.passwords"), before);
    // 38 characters are still accepted. The stored form, ten characters, is replaced by a star as
    // it isn't known beforehand. That stat prints a single line shows that no second file is left
    // beside the first.
    EXPECT_EQ(
        output_of("echo one | zorpwd bob && printf %038d 2 | zorpwd ann && cd ../lib && "
                  "stat -c '%U %a' zordbc.passwords* && sed -E 's/[[:alnum:]]{10}$/*/' zordbc.passwords"),
        "root 600\nbob:*\nann:*\n=0");
}

// Whoever reads a stored form finds a password that fits.
TEST_F(sql_server, keeps_the_stored_passwords_of_older_versions_from_all_users) {
    const std::string stored = zor_pwd_encrypt(4711, ann_password), others = zor_pwd_encrypt(4711, "others");
    // Here the stored password is still a field of the user's line. The last line has no line end,
    // which must stay so.
    const auto write_as_before = [&](const std::string& password) {
        write_file("../lib/zoruser", "root:9\nann:8:E::Ann:::::2:" + password + ":more\nbob");
    };
    write_as_before(stored);
    const std::string restart = "zordbc -s -p 27040 2> /dev/null; zordbc -p 27040";
    // Without zordbc.passwords the daemon, when it starts, takes the stored forms over from
    // zoruser.
    ASSERT_EQ(shell("rm ../lib/zordbc.passwords; chown bob:books ../lib/zoruser; chmod 640 ../lib/zoruser"),
              0);
    EXPECT_EQ(output_of(restart),
              "zordbc: all users could read the passwords in lib/zoruser: give new ones with zorpwd\r\n=0");
    log_in();
    // Only the password has gone from zoruser: owner, group, mode and the other fields are as
    // before. The new file belongs to root alone.
    EXPECT_EQ(output_of("cd ../lib; stat -c '%U %G %a' zoruser zordbc.passwords; cat zoruser"),
              "bob books 640\nroot root 600\nroot:9\nann:8:E::Ann:::::2::more\nbob=0");

    // Now zordbc.passwords exists, so a form put into zoruser is not taken over, and ann's own
    // password still holds.
    write_as_before(others);  // by bob, who would like to be ann
    shell(restart);
    EXPECT_EQ(sql_session().log_in("DSN=x;UID=ann", "others").status, login_denied);
    log_in();
    // Once the group can read the stored forms, even the right password is refused.
    shell("chmod 640 ../lib/zordbc.passwords");
    EXPECT_EQ(sql_session().log_in("DSN=x;UID=ann", ann_password).status, login_denied);
}

TEST(passwords, keep_their_stored_form_and_depend_on_each_character) {
    // Stored forms lie in files already, so the same salt and password must go on giving this one.
    EXPECT_EQ(zor_pwd_encrypt(12345, "sesame"), "LbEZmcs97P");
    const std::string password = "Fourteen chars";
    for (int salt = 0; salt < 0x8000; salt += 37) {
        const std::string stored = zor_pwd_encrypt(salt, password);
        ASSERT_EQ(zor_pwd_cmp(password, stored), 0);
        std::string other = password;
        // Flips one of the lower seven bits of one character. Salt 37 takes index 9 and bit 2, so
        // "c" becomes "g". As 37 and 98 have no common divisor, the loop gets to all 98 pairs of
        // 14 characters and 7 bits.
        other[salt % other.size()] ^= static_cast<char>(1 << salt / 14 % 7);
        ASSERT_EQ(zor_pwd_cmp(other, stored), -1);
    }
}
