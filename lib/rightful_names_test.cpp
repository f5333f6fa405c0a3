/*
 * Sets up files, links, folders, pipes and a terminal with chosen owners as the super-user, makes
 * the calls under test mostly as an ordinary user, and compares the outcome with expected results.
 * A round clears the old names, lays new ones, lowers the effective user id, calls, raises the id
 * again and looks at what is on the disk. Raising works because `seteuid` leaves the saved id
 * alone. The id belongs to the whole process, so set-up and clean-up have to stay outside the
 * lowered stretch. Giving files away needs the super-user, without whom the tests are skipped.
 */
#include "lib/rightful_names.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <tuple>

#include "lib/descriptor.h"
#include "lib/held_file.h"
#include "lib/new_file.h"

// Each case lays a chain, `link` to `second` to `file`, and opens it as user 7001. One link in it
// that doesn't count is enough to refuse the whole, wherever it stands.
TEST(rightful_names, only_the_user_root_and_the_owner_of_the_file_can_lay_a_link_to_it) {
    if (geteuid() != 0) GTEST_SKIP() << "needs the super-user";
    std::string folder = testing::TempDir() + "names.XXXXXX";
    ASSERT_NE(mkdtemp(folder.data()), nullptr);
    // `mkdtemp` leaves the folder closed to everybody but root. It is opened without the sticky
    // bit, because in a sticky folder that all can write to Linux may itself refuse a stranger's
    // link, and the refusal would prove nothing about the function.
    ASSERT_EQ(chmod(folder.c_str(), 0777), 0);
    const std::string file = folder + "/file", link = folder + "/link", second = folder + "/second";
    constexpr uid_t root = 0, user = 7001, clerk = 7002, nobody_there = 9999;
    // With {clerk, clerk, root} the clerk's link leads to the clerk's own file and counts; with
    // {user, clerk, root} the same link leads to the user's file and gives EACCES. Where there is
    // no file, there is no owner to vouch for the clerk: with O_CREAT that is EACCES, without it
    // plain ENOENT.
    const struct {
        uid_t file_owner, link_maker, second_maker;
        int flags, error;
    } cases[] = {
        {user, root, root, O_RDWR, 0},
        {clerk, user, user, O_RDWR, 0},
        {clerk, clerk, root, O_RDWR, 0},
        {user, clerk, root, O_RDWR, EACCES},
        {user, root, clerk, O_RDONLY, EACCES},
        {root, clerk, clerk, O_RDONLY, EACCES},
        {user, clerk, clerk, O_RDWR | O_TRUNC, EACCES},
        {clerk, clerk, clerk, O_RDWR | O_TRUNC, 0},
        {nobody_there, clerk, root, O_RDWR | O_CREAT, EACCES},
        {nobody_there, user, root, O_RDWR | O_CREAT, 0},
        {nobody_there, clerk, root, O_RDWR, ENOENT},
    };
    for (const auto& [file_owner, link_maker, second_maker, flags, error] : cases) {
        SCOPED_TRACE(testing::Message()
                     << file_owner << ' ' << link_maker << ' ' << second_maker << ' ' << flags);
        // The file goes too, so that a case with `nobody_there` finds none left by the case
        // before. `unlink` removes a link itself and not what it leads to.
        for (const std::string& name : {file, link, second}) unlink(name.c_str());
        if (file_owner != nobody_there) {
            std::ofstream(file) << "text";
            // Each call returns 0 or -1, so the results joined by `|` are 0 only if both
            // succeeded.
            ASSERT_EQ(chmod(file.c_str(), 0666) | chown(file.c_str(), file_owner, 0), 0);
        }
        // `lchown` changes the owner of the link itself, where `chown` would follow it. This
        // target is relative to the link's folder and the next one is absolute, so both kinds are
        // walked.
        ASSERT_EQ(symlink("second", link.c_str()) | lchown(link.c_str(), link_maker, 0), 0);
        ASSERT_EQ(symlink(file.c_str(), second.c_str()) | lchown(second.c_str(), second_maker, 0), 0);
        ASSERT_EQ(seteuid(user), 0);
        // The failed `unlink` calls above may have left ENOENT here. As `errno` is compared after
        // a success as well, the function must then leave it at 0.
        errno = 0;
        const file_descriptor opened(open_rightly_named(link, flags));
        EXPECT_EQ(errno, error);
        EXPECT_EQ(static_cast<bool>(opened), error == 0);
        if (file_owner != nobody_there) {
            // A plain open follows the links whoever made them. The check afterwards, on the open
            // file and the name, must come to the same verdict as the careful open above.
            const file_descriptor followed(link, O_RDONLY);
            EXPECT_EQ(is_rightly_named(followed.get(), link), error == 0);
        }
        ASSERT_EQ(seteuid(root), 0);
        std::error_code missing;
        const bool emptied = error == 0 && (flags & (O_TRUNC | O_CREAT));
        // A refused call must not have emptied or created anything: {user, clerk, clerk} with
        // O_TRUNC still finds the 4 bytes of "text", and a refused O_CREAT finds no file, for
        // which `file_size` with an error code returns UINTMAX_MAX instead of throwing. A
        // permitted O_TRUNC or O_CREAT gives 0.
        EXPECT_EQ(std::filesystem::file_size(file, missing), emptied                      ? 0
                                                             : file_owner == nobody_there ? UINTMAX_MAX
                                                                                          : 4);
    }

    // What the process has open is no way round.
    std::ofstream(file) << "text";
    // `/proc/self/fd` leads whoever follows it to his own open descriptors. The file was made by
    // root just now, so the clerk's link to it doesn't count, although the process already holds
    // the file open.
    const file_descriptor own(file, O_RDONLY);
    for (const uid_t maker : {user, clerk}) {
        unlink(link.c_str());
        ASSERT_EQ(symlink(("/proc/self/fd/" + std::to_string(own.get())).c_str(), link.c_str()) |
                      lchown(link.c_str(), maker, 0),
                  0);
        ASSERT_EQ(seteuid(user), 0);
        EXPECT_EQ(static_cast<bool>(file_descriptor(open_rightly_named(link, O_RDONLY))), maker == user);
        ASSERT_EQ(seteuid(root), 0);
    }

    // Nor is a file that is replaced, not written to.
    ASSERT_EQ(chown(file.c_str(), user, 0), 0);
    // The clerk has to come first: his turn expects the 4 bytes of "text" untouched, and the
    // user's turn then replaces them by the 6 of "longer".
    for (const uid_t maker : {clerk, user}) {
        unlink(link.c_str());
        ASSERT_EQ(symlink(file.c_str(), link.c_str()) | lchown(link.c_str(), maker, 0), 0);
        ASSERT_EQ(seteuid(user), 0);
        EXPECT_EQ(write_named_output(link, "longer"), maker == user);
        // Opened and dropped at once. The size is looked at after this, so it also shows that such
        // an output leaves the existing file as it was.
        EXPECT_EQ(named_output().open(link), maker == user);
        ASSERT_EQ(seteuid(root), 0);
        EXPECT_EQ(std::filesystem::file_size(file), maker == user ? 6 : 4);
    }

    // Nor a folder's link, or a pipe that nobody reads.
    const std::string inner = folder + "/inner", way = folder + "/way", pipe = folder + "/pipe";
    std::filesystem::create_directory(inner);
    std::ofstream(inner + "/file") << "text";
    ASSERT_EQ(mkfifo(pipe.c_str(), 0666), 0);
    // The file inside is root's throughout; only the owner of `inner` and the maker of `way`
    // change. So {clerk, clerk} counts by the folder's owner, and {user, clerk} doesn't.
    const struct {
        uid_t folder_owner, link_maker;
        bool counts;
    } folders[] = {{user, clerk, false},
                   {clerk, clerk, true},
                   {root, clerk, true},
                   {user, user, true},
                   {clerk, root, true}};
    for (const auto& [folder_owner, link_maker, counts] : folders) {
        SCOPED_TRACE(testing::Message() << folder_owner << ' ' << link_maker);
        unlink(way.c_str());
        ASSERT_EQ(chown(inner.c_str(), folder_owner, 0) | symlink("inner", way.c_str()) |
                      lchown(way.c_str(), link_maker, 0),
                  0);
        ASSERT_EQ(seteuid(user), 0);
        EXPECT_EQ(static_cast<bool>(file_descriptor(open_rightly_named(way + "/file", O_RDONLY))), counts);
        ASSERT_EQ(seteuid(root), 0);
    }
    constexpr uid_t of_the_host = 65534;  // as a container shows it
    for (const uid_t owner : {clerk, user, of_the_host}) {
        ASSERT_EQ(chown(pipe.c_str(), owner, 0) | chmod(pipe.c_str(), 0666), 0);
        // Opening one end of a pipe waits for the other. A descriptor with O_RDWR holds both ends,
        // so the permitted opens below return at once. For the clerk's pipe nobody holds an end,
        // and a call that really opened it would hang the test.
        const file_descriptor reader(owner == clerk ? "/dev/null" : pipe, O_RDWR);
        ASSERT_EQ(seteuid(user), 0);
        for (const int flags : {O_RDONLY, O_WRONLY}) {
            const file_descriptor opened(open_rightly_named(pipe, flags));
            EXPECT_EQ(static_cast<bool>(opened), owner != clerk);
            // A caller expects reads and writes that wait, so a non-blocking flag must not be left
            // on the descriptor it gets.
            EXPECT_FALSE(opened && fcntl(opened.get(), F_GETFL) & O_NONBLOCK);
            const held_file held(pipe);
            EXPECT_EQ(static_cast<bool>(file_descriptor(open_rightly_named(held.path(), flags))),
                      owner != clerk);
        }
        ASSERT_EQ(seteuid(root), 0);
    }
    std::filesystem::remove_all(folder);
}

TEST(rightful_names, a_link_to_a_folder_counts_by_the_folders_owner) {
    if (geteuid() != 0) GTEST_SKIP() << "needs the super-user";
    std::string folder = testing::TempDir() + "names.XXXXXX";
    ASSERT_NE(mkdtemp(folder.data()), nullptr);
    constexpr uid_t root = 0, user = 7001, clerk = 7002;
    const std::string home = folder + "/home", link = folder + "/link";
    // Everybody can write in both folders, so a refusal below comes from the link's maker and not
    // from the modes.
    ASSERT_EQ(chmod(folder.c_str(), 0777) | mkdir(home.c_str(), 0777) | chmod(home.c_str(), 0777), 0);
    for (const auto& [owner, maker, error] :
         {std::tuple{user, clerk, EACCES}, {clerk, clerk, 0}, {clerk, user, 0}, {user, root, 0}}) {
        SCOPED_TRACE(testing::Message() << owner << ' ' << maker);
        unlink(link.c_str());
        ASSERT_EQ(
            chown(home.c_str(), owner, 0) | symlink("home", link.c_str()) | lchown(link.c_str(), maker, 0),
            0);
        std::ofstream(home + "/old") << "text";
        ASSERT_EQ(seteuid(user), 0);
        errno = 0;
        // `..` is taken from where the link led: from `home` back to `folder`, then through the
        // link a second time to `home/new`. A link in the middle of a path is thus judged like one
        // at its end.
        const file_descriptor opened(open_rightly_named(link + "/../link/new", O_RDWR | O_CREAT));
        EXPECT_EQ(errno, error);
        EXPECT_EQ(replace_file(link + "/other", "text"), error == 0);
        EXPECT_EQ(rename_rightly_named(link + "/old", link + "/older") == 0, error == 0);
        // After a refused rename the file is still called `old`. Naming the one that exists makes
        // sure that a refusal is due to the link and not to a missing file.
        EXPECT_EQ(unlink_rightly_named(link + (error == 0 ? "/older" : "/old")) == 0, error == 0);
        ASSERT_EQ(seteuid(root), 0);
        EXPECT_EQ(std::filesystem::exists(home + "/new"), error == 0);
        EXPECT_EQ(std::filesystem::exists(home + "/other"), error == 0);
        for (const char* name : {"/new", "/other"}) unlink((home + name).c_str());
    }
    std::filesystem::remove_all(folder);
}

// What a clerk has mounted there would get other names, and a folder of root's has those of others below.
TEST(rightful_names, a_strangers_link_leads_to_no_process_and_to_nobody_elses_files) {
    if (geteuid() != 0) GTEST_SKIP() << "needs the super-user";
    std::string folder = testing::TempDir() + "names.XXXXXX";
    ASSERT_NE(mkdtemp(folder.data()), nullptr);
    constexpr uid_t root = 0, user = 7001, clerk = 7002;
    // `here` reaches the same folder by way of `/proc/self/root`, so the cases with it differ from
    // the plain one only in the way taken.
    const std::string home = folder + "/home", link = folder + "/link", here = "/proc/self/root" + folder;
    ASSERT_EQ(chmod(folder.c_str(), 0755) | mkdir(home.c_str(), 0755), 0);
    std::ofstream(home + "/file") << "text";
    // A clerk's link to root's folder serves only for what lies below and is root's or the clerk's
    // own: with `home` and the file both the clerk's it counts, but a file of the user's is
    // refused even where `home` is root's. The user's own link to the same folder has no such
    // limit.
    const struct {
        std::string target;
        uid_t maker, folder_owner, file_owner, reader;
        bool counts;
    } cases[] = {
        {home, clerk, clerk, clerk, root, true},          {here + "/home", clerk, clerk, clerk, root, false},
        {here + "/home", root, clerk, clerk, root, true}, {folder, clerk, user, user, user, false},
        {folder, clerk, root, user, user, false},         {folder, clerk, clerk, clerk, user, true},
        {folder, user, user, user, user, true},
    };
    for (const auto& [target, maker, folder_owner, file_owner, reader, counts] : cases) {
        SCOPED_TRACE(testing::Message() << target << ' ' << maker << ' ' << folder_owner << ' ' << reader);
        unlink(link.c_str());
        ASSERT_EQ(symlink(target.c_str(), link.c_str()) | lchown(link.c_str(), maker, 0) |
                      chown(home.c_str(), folder_owner, 0) | chown((home + "/file").c_str(), file_owner, 0),
                  0);
        ASSERT_EQ(seteuid(reader), 0);
        // Both forms end at `home/file`; a link to the outer folder just needs one more step.
        const std::string name = link + (target == folder ? "/home/file" : "/file");
        errno = 0;
        EXPECT_EQ(static_cast<bool>(file_descriptor(open_rightly_named(name, O_RDONLY))), counts);
        EXPECT_EQ(errno, counts ? 0 : EACCES);
        ASSERT_EQ(seteuid(root), 0);
    }
    std::filesystem::remove_all(folder);
}

// What is written to a colleague's terminal appears there.
TEST(rightful_names, nobody_writes_to_the_terminal_of_another) {
    if (geteuid() != 0) GTEST_SKIP() << "needs the super-user";
    const file_descriptor screen(posix_openpt(O_RDWR | O_NOCTTY));
    ASSERT_TRUE(screen && grantpt(screen.get()) == 0 && unlockpt(screen.get()) == 0);
    const std::string terminal = ptsname(screen.get()), link = testing::TempDir() + "screen";
    // With these modes the system would let anybody write to the terminal, so a refusal is the
    // function's.
    ASSERT_EQ(chmod(terminal.c_str(), 0666), 0);
    constexpr uid_t root = 0, printer = 7, user = 7001, clerk = 7002;
    const auto is_opened = [&](uid_t owner, int flags) {
        unlink(link.c_str());
        EXPECT_EQ(chown(terminal.c_str(), owner, 0) | symlink(terminal.c_str(), link.c_str()) |
                      lchown(link.c_str(), owner, 0) | seteuid(user),
                  0);
        const file_descriptor named(open_rightly_named(terminal, flags));
        const file_descriptor linked(open_rightly_named(link, flags));
        EXPECT_EQ(seteuid(root), 0);
        // The way through the link must agree with the direct name, except for `printer`: there
        // the right side is true whatever the link gives, so only the direct name is required to
        // open.
        EXPECT_EQ(static_cast<bool>(named), static_cast<bool>(linked) || owner == printer);
        return static_cast<bool>(named);
    };
    // Of the four owners only the clerk is refused, and only for writing: his terminal opens with
    // O_RDONLY but with none of the other three sets of flags.
    for (const uid_t owner : {root, printer, user, clerk})
        for (const int flags : {O_RDONLY, O_WRONLY, O_RDWR | O_CREAT, O_WRONLY | O_NONBLOCK})
            EXPECT_EQ(is_opened(owner, flags), owner != clerk || flags == O_RDONLY) << owner << ' ' << flags;

    // The user has come to this one by `su`.
    const file_descriptor input(fcntl(STDIN_FILENO, F_DUPFD_CLOEXEC, 0));
    const file_descriptor own(terminal, O_RDWR | O_NOCTTY);
    // As the program's own input the clerk's terminal is permitted, with the very owner and flags
    // that were refused in the loop.
    dup2(own.get(), STDIN_FILENO);
    EXPECT_TRUE(is_opened(clerk, O_WRONLY));
    // Standard input belongs to the whole process, so later tests need the former one back.
    dup2(input.get(), STDIN_FILENO);
    unlink(link.c_str());
}

// A colleague may have laid it before `chown -R` gave it to him.
TEST(rightful_names, the_users_own_link_among_shared_files_leads_only_to_what_is_shared) {
    if (geteuid() != 0) GTEST_SKIP() << "needs the super-user";
    std::string folder = testing::TempDir() + "names.XXXXXX";
    ASSERT_NE(mkdtemp(folder.data()), nullptr);
    constexpr uid_t user = 7001;
    constexpr gid_t group = 7100;
    const std::string data = folder + "/data", home = folder + "/home", link = data + "/link";
    ASSERT_EQ(chmod(folder.c_str(), 0755) | mkdir(data.c_str(), 0) | mkdir(home.c_str(), 0), 0);
    const std::string folder_link = data + "/folder";
    ASSERT_EQ(symlink("../home/file", link.c_str()) | symlink("../home", folder_link.c_str()), 0);
    std::ofstream(home + "/file") << "text";
    for (const std::string& path : {data, home, link, folder_link, home + "/file"})
        ASSERT_EQ(lchown(path.c_str(), user, group), 0);
    // What counts is who can write in `data` and so may have laid the link, and what the same
    // people can do in `home`. With 02770, 0755, 0660 the group can write to the file but not
    // remove it, hence true, true, false. With 02770, 0700, 0666 it can't get into `home`, so the
    // file's open mode doesn't help. With 02750 nobody else can lay a link in `data`, and the
    // user's own leads anywhere he likes.
    const struct {
        mode_t data, home, file;
        bool is_read, is_written, is_removed;
    } cases[] = {
        {02770, 02770, 0640, true, true, true},  // all moved to another disk
        {02770, 0755, 0660, true, true, false},    {02770, 0755, 0644, true, false, false},
        {02770, 0700, 0666, false, false, false},  {02750, 0700, 0600, true, true, true},
        {01777, 0700, 0600, false, false, false},  // they can have moved it there
        {01777, 0755, 0644, true, false, false},   {0777, 0770, 0660, false, false, false},
        {02770, 01777, 0600, false, false, false},  // where nobody else can remove it
    };
    for (const auto& [data_mode, home_mode, file_mode, is_read, is_written, is_removed] : cases) {
        SCOPED_TRACE(testing::Message() << std::oct << data_mode << ' ' << home_mode << ' ' << file_mode);
        ASSERT_EQ(chmod(data.c_str(), data_mode) | chmod(home.c_str(), home_mode) |
                      chmod((home + "/file").c_str(), file_mode),
                  0);
        ASSERT_EQ(seteuid(user), 0);
        EXPECT_EQ(static_cast<bool>(file_descriptor(open_rightly_named(link, O_RDONLY))), is_read);
        EXPECT_EQ(static_cast<bool>(file_descriptor(open_rightly_named(link, O_RDWR))), is_written);
        // O_PATH by itself gives no right to write, but the added O_RDWR announces it, so the
        // verdict has to be the one for writing.
        EXPECT_EQ(static_cast<bool>(file_descriptor(open_rightly_named(link, O_PATH | O_RDWR))), is_written);
        EXPECT_EQ(replace_file(link, "text"), is_written);
        held_file held(link);
        // Less or equal means "only if": replacing must not succeed where writing is refused, but
        // it isn't required to succeed elsewhere.
        EXPECT_LE(held.file && replace_held_file(held, "text"), is_written);
        const int created = open_rightly_named(folder_link + "/file", O_RDWR | O_CREAT | O_EXCL, 0600);
        EXPECT_LT(created, 0) << "a file that was there passes for a new one";
        // Entering the folder, renaming and removing all go by whether others could change names
        // in `home`, which is stricter than writing to the file.
        EXPECT_EQ(chdir_rightly_named(folder_link) == 0, is_removed);
        EXPECT_EQ(rename_rightly_named(folder_link + "/file", folder_link + "/other") == 0, is_removed);
        EXPECT_EQ(unlink_rightly_named(folder_link + "/other") == 0, is_removed);
        ASSERT_EQ(seteuid(0), 0);
        std::ofstream(home + "/file") << "text";
        // The steps above may have removed the file and moved the process into `home`. The file
        // written anew would then be root's, and relative names would start from a folder that is
        // deleted at the end.
        ASSERT_EQ(chdir("/") | chown((home + "/file").c_str(), user, group), 0);
    }

    // The folder's group has no rights now, but a colleague, whom its access list names.
    constexpr posix_acl_xattr_entry on_list[] = {{ACL_USER_OBJ, 7, 0},
                                                 {ACL_USER, 7, 7002},
                                                 {ACL_GROUP_OBJ, 0, 0},
                                                 {ACL_MASK, 7, 0},
                                                 {ACL_OTHER, 0, 0}};
    // The attribute's value begins with a version number of four bytes, followed by the entries.
    // The length is given because a plain C string would end at the first zero byte.
    std::string list("\2\0\0\0", 4);
    list.append(reinterpret_cast<const char*>(on_list), sizeof on_list);
    for (const std::string& place : {home, home + "/file"}) ASSERT_EQ(chmod(place.c_str(), 0770), 0);
    // The lists add up. First only `data` has one: 7002 can lay links there but has no way into
    // `home`, whose 0770 is for the owner and group, so the link is refused. Then `home` has one
    // too, 7002 could replace the file there, and the link counts.
    for (const std::string& place : {data, home}) {
        // A file system without access lists ends this part quietly instead of failing the test.
        if (setxattr(place.c_str(), "system.posix_acl_access", list.data(), list.size(), 0) != 0) break;
        ASSERT_EQ(seteuid(user), 0);
        EXPECT_EQ(static_cast<bool>(file_descriptor(open_rightly_named(link, O_RDWR))), place == home)
            << place;
        ASSERT_EQ(seteuid(0), 0);
    }
    std::filesystem::remove_all(folder);
}
