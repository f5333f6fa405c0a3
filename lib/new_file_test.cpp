#include "lib/new_file.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "lib/file_contents.h"

TEST(new_file, a_file_in_a_closed_directory_is_written_over_only_on_request_and_survives_a_full_disk) {
    std::string directory = "/tmp/new_fileXXXXXX";
    ASSERT_TRUE(mkdtemp(directory.data()));
    const std::string path = directory + "/kept";
    std::ofstream(path) << "as it was";
    chmod(path.c_str(), 0666);
    chmod(directory.c_str(), 0555);

    // As an ordinary user, whose files can't grow beyond a few bytes.
    const auto check = [&](auto write, const std::string& content, bool succeeds) {
        const auto attempt = [&] {
            constexpr uid_t nobody = 65534;
            const rlimit little{20, 20};
            std::signal(SIGXFSZ, SIG_IGN);
            if ((geteuid() == 0 && setuid(nobody) != 0) || setrlimit(RLIMIT_FSIZE, &little) != 0) _exit(2);
            _exit(write(path, content, 0666));
        };
        EXPECT_EXIT(attempt(), testing::ExitedWithCode(succeeds), "");
        EXPECT_EQ(file_contents(path), succeeds ? content : "as it was");
    };
    check(replace_file, "new", false);
    check(replace_or_overwrite_file, std::string(100, 'x'), false);
    check(replace_or_overwrite_file, "new", true);

    chmod(directory.c_str(), 0700);
    std::filesystem::remove_all(directory);
}
