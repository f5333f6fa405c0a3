/*
 * Builds a log and a file for each case, in two folders under a fresh one, and asks whether all
 * who can write or replace the log can write the file, too. `make` gives them owner, group and
 * modes, then `let_write` adds access lists, and links may lead to the log by a detour. The
 * question goes to one `file_writers` that looked at the log itself and to another that knows only
 * the first one's text; both must give the expected answer.
 */
#include "lib/file_writers.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <filesystem>

#include "lib/descriptor.h"

namespace {

constexpr uid_t owner = 7001, colleague = 7002;
constexpr gid_t firm = 7100, others = 7200, all_users = 7300;

// User and group hold for both the file and its folder; `mode` is the file's, `folder` the
// folder's.
struct place {
    uid_t user;
    gid_t group;
    mode_t mode, folder;
};

}  // namespace

static void make(const std::string& path, const place& how) {
    // Only this one level is created, so what lies above must be there.
    const std::string folder = path.substr(0, path.rfind('/'));
    std::filesystem::create_directory(folder);
    file_descriptor(path, O_RDWR | O_CREAT).close();
    for (const auto& [name, mode] : {std::pair{folder, how.folder}, {path, how.mode}})
        ASSERT_EQ(chown(name.c_str(), how.user, how.group) | chmod(name.c_str(), mode), 0) << name;
}

constexpr auto unnamed = static_cast<std::uint32_t>(ACL_UNDEFINED_ID);

// The owner and one colleague may write, the group may only read; the mode shows what any of them may.
static void let_write(const std::string& path, uid_t user) {
    // The kernel reads the version, then the entries in this order of tags, and wants a mask as
    // soon as a user is named. The mask also becomes the group's part of the mode: 0600 turns into
    // 0660, though the group may only read. So this comes after `make`, whose chmod would set the
    // mask anew.
    const struct {
        posix_acl_xattr_header head{POSIX_ACL_XATTR_VERSION};
        posix_acl_xattr_entry entries[5];
    } list{.entries = {{ACL_USER_OBJ, 6, unnamed},
                       {ACL_USER, 6, user},
                       {ACL_GROUP_OBJ, 4, unnamed},
                       {ACL_MASK, 6, unnamed},
                       {ACL_OTHER, 0, unnamed}}};
    ASSERT_EQ(setxattr(path.c_str(), "system.posix_acl_access", &list, sizeof list, 0), 0) << errno;
}

TEST(file_writers, all_who_can_get_at_one_file_can_or_cannot_write_another) {
    if (geteuid() != 0) GTEST_SKIP() << "needs the super-user";
    // With the log at 0600 in a folder of 0770, the group can't write it but can put another in
    // its place, so a file of 0600 gives false. In a folder of 01777 the sticky bit prevents that,
    // hence true. Where only the file has a list, its mode shows 0660 like the log's, yet the
    // group may only read it: false.
    const struct {
        const char* what;
        place log, file;
        bool expected;
        uid_t in_log_list = 0, in_file_list = 0;
        mode_t door = 0;  // a folder with a link to the log, to which another link leads
    } cases[] = {
        {"a common group", {owner, firm, 0660, 0770}, {colleague, firm, 0660, 0770}, true},
        {"a file that the group may only read", {owner, firm, 0660, 0770}, {owner, firm, 0640, 0770}, false},
        {"a private file", {owner, firm, 0660, 0770}, {owner, firm, 0600, 0770}, false},
        {"a file in a private folder", {owner, firm, 0660, 0770}, {owner, firm, 0660, 0700}, false},
        {"another group", {owner, firm, 0660, 0770}, {owner, others, 0660, 0770}, false},
        {"a private log", {owner, firm, 0600, 0700}, {owner, firm, 0600, 0700}, true},
        {"a log that a private folder guards", {owner, firm, 0666, 0700}, {owner, others, 0600, 0700}, true},
        {"somebody else's private log", {colleague, firm, 0600, 0700}, {owner, firm, 0600, 0770}, false},
        {"a log that others can exchange", {owner, firm, 0600, 0770}, {owner, firm, 0600, 0770}, false},
        {"one that they can't", {owner, firm, 0600, 01777}, {owner, firm, 0600, 0770}, true},
        {"a log for everybody in the group's folder",
         {owner, others, 0666, 0770},
         {owner, others, 0660, 0770},
         true},
        {"a log for everybody", {owner, firm, 0666, 0755}, {owner, firm, 0660, 0770}, false},
        {"a listed writer of the log",
         {owner, firm, 0600, 0755},
         {owner, firm, 0600, 0770},
         false,
         colleague},
        {"the file's only other writer",
         {owner, firm, 0660, 0770},
         {owner, firm, 0600, 0777},
         false,
         0,
         colleague},
        {"the same one for both",
         {owner, firm, 0600, 0755},
         {owner, firm, 0600, 0777},
         true,
         colleague,
         colleague},
        {"a link on the way that others can exchange",
         {owner, firm, 0600, 0700},
         {owner, firm, 0600, 0770},
         false,
         0,
         0,
         0770},
        {"one that they can't", {owner, firm, 0600, 0700}, {owner, firm, 0600, 0770}, true, 0, 0, 0750},
    };
    for (const auto& [what, log, file, expected, in_log_list, in_file_list, door] : cases) {
        SCOPED_TRACE(what);
        std::string top = testing::TempDir() + "writers.XXXXXX";
        ASSERT_NE(mkdtemp(top.data()), nullptr);
        // mkdtemp leaves 0700, which would keep all of them out, whatever the modes below say.
        ASSERT_EQ(chown(top.c_str(), 0, all_users) | chmod(top.c_str(), 0750), 0);  // above both
        make(top + "/log/books", log);
        make(top + "/data/wages", file);
        if (in_log_list != 0) let_write(top + "/log/books", in_log_list);
        if (in_file_list != 0) let_write(top + "/data/wages", in_file_list);
        std::string way = top + "/log/books";
        // First door/link leads to the log, then hall/link to door/link, and the way starts at
        // hall/link. With `door` at 0770 the group can exchange the middle link, with 0750 it
        // can't.
        for (const std::string folder : {"/door", "/hall"}) {
            if (door == 0) break;
            make(top + folder + "/old", {owner, firm, 0600, folder == "/door" ? door : 0750});
            std::filesystem::create_symlink(way, top + folder + "/link");
            way = top + folder + "/link";
        }
        file_writers writers;
        EXPECT_TRUE(writers.add_file_and_folder(way));
        file_writers told;
        EXPECT_TRUE(told.add_text(writers.text())) << writers.text();
        for (const file_writers* who : {&writers, &told})
            EXPECT_EQ(who->may_all_write(file_descriptor(top + "/data/wages", O_PATH).get()), expected);
        std::filesystem::remove_all(top);
    }
}
