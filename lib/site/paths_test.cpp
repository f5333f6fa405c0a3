#include "lib/site/paths.h"

#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include "lib/site/given_names.h"
#include "tests/support/installation_fixture.h"

namespace {

struct paths : installation {};

}  // namespace

TEST_F(paths, dots_are_resolved) {
    const struct {
        const char* path;
        const char* resolved;
        bool at_segment_start;
    } cases[] = {{"./a/./b/../c", "a/c", false}, {"/a/../b", "/b", false},  {"/a/..", "/", true},
                 {"/../a", "a", false},          {"../a", "a", false},      {"a\\b", "a/b", false},
                 {"a//b/..", "a/", true},        {"a/...", "a/...", false}, {"", "", true}};
    for (const auto& c : cases) {
        std::string path = c.path;
        EXPECT_EQ(strip_dots(path), c.at_segment_start) << c.path;
        EXPECT_EQ(path, c.resolved) << c.path;
    }
}

TEST_F(paths, variables_are_expanded_and_relative_paths_lie_in_the_data_directory) {
    setenv("ZZ_HOME", "/u/ann", 1);
    unsetenv("ZZ_NONE");
    const struct {
        const char* directory;
        const char* text;
        const char* path;
    } cases[] = {{"", "$ZZ_HOME/x", "/u/ann/x"},
                 {"", "$(ZZ_HOME)y", "/u/anny"},
                 {"", "${ZZ_HOME}/y  ", "/u/ann/y"},
                 {"", "$$ZZ_HOME", "$ZZ_HOME"},
                 {"", "x$ZZ_HOME.csv", "x/u/ann.csv"},
                 {"/d", "$ZZ_NONE/x", "/d/x"},
                 {"", "$ZZ_NONE/x", "x"},
                 {"/d", "x$ZZ_NONE-1.csv", "/d/x-1.csv"},
                 {"/d", "$ZZ_NONE.csv", "/d/.csv"},
                 {"/d", "a/../b", "/d/b"},
                 {"/d", "host1:data", "host1:data"},
                 {"srv:/d", "b", "srv:/d/b"}};
    for (const auto& c : cases) {
        _zor_cwd = c.directory;
        EXPECT_EQ(swap_environ(c.text), c.path) << c.directory << " " << c.text;
    }
    _zor_cwd.clear();
    EXPECT_EQ(swap_environ("/" + std::string(5000, 'x')).size(), 5001u);
    EXPECT_EQ(swap_environ(R"(a\..\b)"), "b");
}

TEST_F(paths, a_name_that_others_may_have_chosen_stays_as_it_is) {
    setenv("ZZ_HOME", "/u/ann", 1);
    for (const std::string name : {R"(..\..\u)", "x$ZZ_HOME", "x${ZZ_HOME}", "US$.csv", "x$$", R"(\x)", "x$",
                                   R"($\..\x)", "$$x", "$ZZ_HOME"}) {
        EXPECT_EQ(swap_environ(as_it_stands(name)), name);
        _zor_cwd = "/d";
        EXPECT_EQ(swap_environ("in/" + part_as_it_stands(name, false)), "/d/in/" + name);
        _zor_cwd.clear();
    }
    EXPECT_EQ(swap_environ(as_it_stands("$ZZ_HOME/x")), "/u/ann/x");
    EXPECT_EQ(swap_environ("./srv:x"), "./srv:x");  // no host
    const std::pair<const char*, const char*> beginnings[] = {{"x$ZZ_HOME", "x${ZZ_HOME}"},
                                                              {"x$$ZZ", "x$$ZZ"},
                                                              {"$$$ZZ", "$$${ZZ}"},
                                                              {"$ZZ/x", "$ZZ/x"},
                                                              {"x$", "x$"}};
    for (const auto& [text, closed] : beginnings) EXPECT_EQ(with_closed_variable(text), closed);
}

TEST_F(paths, files_are_found_along_the_path_then_in_the_installation) {
    write_file("a/prog", "");
    write_file("bin/tool", "");
    const std::string a = directory + "/a";
    EXPECT_EQ(findfile("prog", "/nowhere:" + a), a + "/prog");
    EXPECT_EQ(findfile("prog", "/nowhere"), "");
    EXPECT_EQ(findfile("tool", a), directory + "/bin/tool");
    EXPECT_EQ(findfile(a + "/prog", "/nowhere"), a + "/prog");
    setenv("KVX", a.c_str(), 1);
    EXPECT_EQ(findfile("prog", ""), a + "/prog");
    unsetenv("KVX");
}

TEST_F(paths, a_directory_walk_goes_on_where_it_was_saved) {
    for (const char* name : {"d/1.enq", "d/2.enq", "d/3.spl", "d/4.enq"}) write_file(name, "");
    std::vector<std::string> names;
    ASSERT_EQ(set_search(directory + "/d", "\\.enq$"), 0);
    names.push_back(nxt_match().value());
    const long position = save_search();
    EXPECT_FALSE(nxt_match());
    ASSERT_EQ(restart_search(directory + "/d", "\\.enq$", position), 0);
    while (auto name = nxt_match()) names.push_back(*name);
    std::sort(names.begin(), names.end());
    EXPECT_EQ(names, (std::vector<std::string>{"1.enq", "2.enq", "4.enq"}));
    EXPECT_EQ(set_search(directory + "/none", ""), -1);
}

// A child, because the temporary directory is settled once for each process.
TEST_F(paths, temporary_files_are_private_and_their_folder_goes_with_the_process) {
    setenv("TMPDIR", directory.c_str(), 1);
    const pid_t child = fork();
    if (child == 0) {
        std::string name, other, memory;
        struct stat status = {};
        bool good =
            get_tmp_name_ext(name, "", ".txt", true) == 0 && get_tmp_name(other, 'I') == 0 && name != other;
        good &= stat(name.c_str(), &status) == 0 && (status.st_mode & 0777) == 0600;
        good &= stat(private_tmp_dir().c_str(), &status) == 0 && (status.st_mode & 0777) == 0700;
        good &= get_tmp_name(memory, 'M') == 0 && memory == "/mem/tmp1_";
        unlink(name.c_str());
        const std::string before = private_tmp_dir();  // cleaned away, and made by another user
        good &= rmdir(before.c_str()) == 0 && mkdir(before.c_str(), 0700) == 0 &&
                chmod(before.c_str(), 0777) == 0 && private_tmp_dir() != before;
        rmdir(before.c_str());
        std::exit(good ? 0 : 1);
    }
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(directory), {}), 1) << "only lib is left";
    EXPECT_EQ(get_tmp_dir(), directory);
    std::filesystem::permissions(directory, std::filesystem::perms{0777});
    EXPECT_EQ(get_tmp_dir(), "/tmp") << "where others could exchange what lies there";
    unsetenv("TMPDIR");

    std::string name = "unchanged";
    EXPECT_EQ(get_tmp_name_ext(name, directory + "/none", "", true), -1);
    EXPECT_EQ(errno, ENOENT);
    EXPECT_EQ(name, "unchanged");
}

TEST_F(paths, menus_run_for_the_current_module) {
    static std::vector<std::string> started;
    hooks.do_child = [](const std::vector<std::string>& arguments) {
        started = arguments;
        return 0;
    };
    hooks.di_curr_module_code = [] { return std::string("SALES"); };
    hooks.di_curr_function_code = [] { return std::string("F1"); };
    run_talven_favourites();
    EXPECT_EQ(started, (std::vector<std::string>{talvenbin + "zorspl", "favourites", "SALES", "F1"}));
}

TEST_F(paths, a_variable_that_may_hold_a_password_is_known_by_its_name_or_its_look) {
    for (const char* name : {"MYSQL_PWD", "PgPassword", "DATABASE_URL", "DATABASE_URI", "PG_DSN",
                             "MYSQL_CONN", "REDISCLI_AUTH", "AWS_SECRET_ID", "https_proxy", "GITHUB_PAT",
                             "DB_PWD_OLD", "MAIL_AUTH_WORD", "Bank_Cred", "DB_URL_2"})
        EXPECT_TRUE(is_secret_variable(name, "x")) << name;
    for (const char* value : {"ftp://ann:word@host/x", "a http://b/ https://token@host", "ann/tiger@db",
                              "host=db password=tiger", "{'user': 'ann', \"Pwd\" : 'x'}"})
        EXPECT_TRUE(is_secret_variable("SHOP", value)) << value;
    for (const char* place : {"/", "/usr/bin", "turkey:/data"})
        EXPECT_FALSE(is_secret_variable("KEY_FOLDER", place)) << place;
    EXPECT_TRUE(is_secret_variable("KEY", "/wJalrXUtnFEMI"));
    for (const char* name : {"XAUTHORITY", "ZORPATH", "HOME", "CREDITORS"})
        EXPECT_FALSE(is_secret_variable(name, "http://host/ann@host")) << name;
    for (const char* value : {"/firm/key:/usr/bin", "ann@host", "/home/ann@host/x", "=", "di=34:ln=35", ":0"})
        EXPECT_FALSE(is_secret_variable("SHOP", value)) << value;
}
