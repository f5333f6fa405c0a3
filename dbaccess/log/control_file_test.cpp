/*
 * Writes one control file after another into the current folder, lets `zor_db` read it, and
 * compares the result with the globals that it sets. The cases build on each other only in that
 * each file replaces the last.
 */
#include "lib/site/user_registration.h"
#include "tests/support/test_program.h"

namespace {

class control_file : public record_layer {};

}  // namespace

TEST_F(control_file, says_what_is_locked_and_logged) {
    struct file_case {
        const char* text;
        int result;
        int locked, real_lock;
        const char* reason;
        const char* log;  // none: no log
    };
    // The lock for otto, who is the user here, is lifted in `_db_locked` but stays visible in
    // `_db_real_lock`.
    const file_case cases[] = {
        {"LOGFILE = /l/log \nLOGGING= On\n", 0, 0, 0, "", "/l/log"},
        {"logfile=log\nlogging=maybe\n", -1, 0, 0, "", nullptr},
        {"logging=yes\n", -1, 0, 0, "", nullptr},
        {"# locked=no\n  locked = back-up runs \nlockuser=anna\n", 0, 1, 1, "back-up runs", nullptr},
        {"readonly=archive\nlockuser=otto\n", 0, 0, 2, "archive", nullptr},
        {"speed=high\nlocked=x\n", -1, 1, 1, "x", nullptr},
    };
    user_name = "otto";
    for (const auto& file : cases) {
        SCOPED_TRACE(file.text);
        std::ofstream(".zor_db") << file.text;
        EXPECT_EQ(zor_db(), file.result);
        EXPECT_EQ(_db_locked, file.locked);
        EXPECT_EQ(_db_real_lock, file.real_lock);
        EXPECT_EQ(_db_lck_reason, file.reason);
        EXPECT_EQ(_trans_def ? _trans_def->path : "", file.log ? file.log : "");
    }
    // Reading stops beyond 65536 bytes with an error, and `zor_db` then answers with read-only,
    // which is 2.
    std::filesystem::resize_file(".zor_db", std::uintmax_t{1} << 40);  // it would fill the memory
    EXPECT_EQ(zor_db(), -1);
    EXPECT_EQ(_db_locked, 2);
    // A missing file means no lock. The name must also be free for the folder made next.
    std::filesystem::remove(".zor_db");
    EXPECT_EQ(zor_db(), 0);
    EXPECT_EQ(_db_locked, 0);

    std::filesystem::create_directory(".zor_db");  // nobody knows what it would say
    EXPECT_EQ(zor_db(), -1);
    EXPECT_EQ(_db_locked, 2);
}
