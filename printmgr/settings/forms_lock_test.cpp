// All users can write to lib/forms.lok.
#include "printmgr/settings/forms_lock.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "lib/descriptor.h"
#include "lib/lock_wait.h"
#include "lib/program_hooks.h"
#include "lib/scoped_value.h"
#include "lib/site/paths.h"

TEST(forms_lock, whoever_keeps_it_stops_writers_only_for_a_while) {
    const std::filesystem::path directory = testing::TempDir() + "forms" + std::to_string(getpid());
    std::filesystem::create_directories(directory / "lib");
    const scoped_value place(nettalvenlib, (directory / "lib/").string());
    const scoped_value batch(_batched, std::uint8_t{1});
    const scoped_value patience(lock_patience, std::chrono::milliseconds(20));

    // The system's lock on the record; or a writer is noted, and somebody shows the sign of his life.
    for (const off_t locked : {0, 32}) {
        std::ofstream(directory / "lib/forms.lok") << std::string("\0\0\0\1", 4) + std::string(28, '\0');
        const file_descriptor other(directory / "lib/forms.lok", O_RDWR);
        struct flock byte {
            .l_type = F_WRLCK, .l_whence = SEEK_SET, .l_start = locked, .l_len = 1, .l_pid = 0
        };
        ASSERT_EQ(fcntl(other.get(), F_OFD_SETLK, &byte), 0);
        EXPECT_FALSE(forms_lock(forms_lock::writing)) << locked;
    }
    std::filesystem::remove_all(directory);
}
