/*
 * Builds a small tree in a fresh temporary directory and asks `is_in_users_place` about paths
 * through it. One folder is closed to others, one may be written by everybody, and one has the
 * sticky bit as well. Each row pairs a path below the top with the expected answer.
 */
#include "lib/open_to_others.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>

#include "lib/descriptor.h"

TEST(open_to_others, only_closed_folders_on_the_way_make_a_place_the_users_own) {
    namespace fs = std::filesystem;
    std::string top = testing::TempDir() + "place.XXXXXX";
    ASSERT_NE(mkdtemp(top.data()), nullptr);
    fs::create_directories(top + "/own/below");
    for (const auto& [folder, mode] : {std::pair{"/shared", 0777}, {"/sticky", 01777}}) {
        fs::create_directories(top + folder + "/below");
        // The mask cuts the mode of a folder when it is made, so only `chmod` surely gives others
        // the right to write.
        ASSERT_EQ(chmod((top + folder).c_str(), mode), 0);
        file_descriptor(top + folder + "/list", O_WRONLY | O_CREAT).close();
        fs::create_directory_symlink(top + "/own", top + folder + "/link");
    }
    file_descriptor(top + "/own/list", O_WRONLY | O_CREAT).close();
    // Others can't have moved a folder that they may not write, so `below` counts even under the
    // sticky bit, while a plain file there doesn't.
    file_descriptor(top + "/sticky/below/list", O_WRONLY | O_CREAT).close();
    fs::create_directory_symlink(top + "/own/below", top + "/own/link");
    // The link itself lies in a closed folder; what fails is the place it leads to.
    fs::create_symlink(top + "/shared/list", top + "/own/leads_out");
    for (const auto& [path, expected] : {std::pair{"/own/list", true},
                                         {"/own/link/.", true},
                                         {"/own/missing", false},
                                         {"/own/leads_out", false},
                                         {"/shared/list", false},
                                         {"/shared/link/list", false},  // or to whatever they exchange it for
                                         {"/sticky/.", true},
                                         {"/sticky/below/list", true},
                                         {"/sticky/list", false},  // others can have moved it there
                                         {"/sticky/link/list", false}})
        EXPECT_EQ(is_in_users_place(top + path), expected) << path;
    fs::remove_all(top);
}
