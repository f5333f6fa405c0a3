#include "lib/site/profile.h"

#include <sys/resource.h>
#include <sys/stat.h>

#include <csignal>
#include <filesystem>

#include "lib/file_contents.h"
#include "lib/site/paths.h"
#include "tests/support/installation_fixture.h"

namespace {

struct profile : installation {
    std::string path() const { return talvendir + "profile"; }
    void start_with(const std::string& content) {
        write_file("profile", content);
        setenv("TALVENPROFILE", path().c_str(), 1);
        flush_profile_cache();
    }
    ~profile() override { unsetenv("TALVENPROFILE"); }
};

}  // namespace

TEST_F(profile, a_value_is_found_in_its_own_section_only) {
    start_with("[A]\nx = 1\n  y=2=3\r\n[B]\nz=4\n\nw=5\n[C\nv=6\n");
    EXPECT_EQ(get_profile_string("A", "x", "none"), "none");
    EXPECT_EQ(get_profile_string("A", "y"), "2=3");
    EXPECT_EQ(get_profile_string("A", "z"), "4");  // only an empty line ends a section
    EXPECT_EQ(get_profile_string("B", "w"), "");
    EXPECT_EQ(get_profile_string("a", "y"), "");
    EXPECT_EQ(get_profile_string("C", "v"), "");
}

TEST_F(profile, a_change_leaves_the_other_lines_alone) {
    const struct {
        const char* before;
        profile_text key, value;
        const char* after;
    } cases[] = {{"", "k", "v", "[A]\nk=v\n"},
                 {"[B]\nk=1", "k", "v\n[C]", "[B]\nk=1\n\n[A]\nk=v\n"},
                 {"[A]\n# note\n\n[B]\nk=1\n", "k", "v", "[A]\n# note\nk=v\n\n[B]\nk=1\n"},
                 {"[A]\n k=1\nj=2\n\n\n", "k", "v", "[A]\nk=v\nj=2\n"},
                 {"[A]\nk=1\nj=2\n", "k", {}, "[A]\nj=2\n"},
                 {"[A]\nk=1\n\n[B]\nk=2\n", {}, {}, "[B]\nk=2\n"}};
    for (const auto& c : cases) {
        start_with(c.before);
        write_profile_string("A", c.key, c.value);
        EXPECT_TRUE(write_profile_cache());
        EXPECT_EQ(file_contents(path()), c.after);
    }
    EXPECT_FALSE(write_profile_cache());
}

TEST_F(profile, a_commit_keeps_mode_and_link_and_a_failed_one_the_old_file) {
    start_with("[A]\nk=1\n");
    chmod(path().c_str(), 0640);
    std::filesystem::create_symlink("profile", path() + ".link");
    write_profile_string("A", "k", "2");
    ASSERT_TRUE(write_profile_cache(path() + ".link"));
    EXPECT_EQ(std::filesystem::status(path()).permissions(), std::filesystem::perms(0640));

    write_profile_string("A", "k", std::string(100, 'x'));
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    const rlimit little{20, before.rlim_max};
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &little);
    const bool written = write_profile_cache();
    setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, handler);
    EXPECT_FALSE(written);
    EXPECT_EQ(file_contents(path()), "[A]\nk=2\n");
}

TEST(profile_tokens, quotes_hide_separators) {
    const char* tokens[] = {"a b", "b,c", "it's", "", "d", ""};
    for (int number = 0; number < 6; ++number)
        EXPECT_EQ(get_token_string(" a b,'b,c',\"it's\",,d\ne", ',', number), tokens[number]);
}
