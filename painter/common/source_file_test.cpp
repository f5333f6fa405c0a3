/*
 * Saves real files in a temporary folder and reads them back, to hold the code to the rules in its
 * header: bytes outside the range, modes and links, a second writer, and failures halfway. Two
 * tests save in a child process, so that dropped rights or a forced fault don't reach the test
 * program itself.
 */
#include "painter/common/source_file.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <filesystem>
#include <fstream>

#include "tests/support/system_call_faults.h"

using namespace painter;
namespace fs = std::filesystem;

namespace {

struct saving : testing::Test {
    std::string folder = fs::temp_directory_path() / "saving.XXXXXX", path;

    // `mkdtemp` writes the final name over the X's in `folder` itself, so `folder` must be set
    // before `path`.
    saving() { path = mkdtemp(folder.data()) + std::string("/a.spl"); }
    ~saving() override { fs::remove_all(folder); }

    source_file written(const std::string& text) const {
        // The stream is a temporary, so it is closed, and the text written out, before the next
        // line reads the file.
        std::ofstream(path) << text;
        return *read_source(path);
    }
    static std::string text_of(const std::string& name) { return read_source(name).value().text; }
};

}  // namespace

TEST(source_range, lines_outside_are_copied_as_bytes) {
    // The first line holds a zero byte and a carriage return, which handling as a C string or by
    // line endings would damage. The last has no line feed.
    const std::string first = std::string(600, 'x') + '\0' + "\r\n", source = first + "b\nc\nlast";
    EXPECT_EQ(cut_range(source, 2, 4)->with("new\n"), first + "new\nlast\n");
    EXPECT_EQ(cut_range(source, 2, 4)->with("b\nc\n"), source);
    EXPECT_EQ(cut_range(source, 4)->with("last\n"), source);
    EXPECT_FALSE(cut_range(source, 5));
}

TEST_F(saving, a_pipe_is_no_source) {
    // Nobody opens the other end, so an ordinary blocking open for reading would hang here.
    ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);
    EXPECT_FALSE(read_source(path));
}

TEST_F(saving, the_file_keeps_its_mode_and_its_link) {
    written("old\n");
    fs::permissions(path, fs::perms(0640));
    fs::create_symlink(path, folder + "/link.spl");
    source_file link = *read_source(folder + "/link.spl");
    EXPECT_EQ(save_source(link, "old\n").status, save_status::unchanged);
    // The second save uses the same `link`, so it passes only if the first left it matching the
    // file just written.
    for (const char* text : {"new\n", "newer\n"})
        EXPECT_EQ(save_source(link, text).status, save_status::saved);
    EXPECT_EQ(text_of(path), "newer\n");
    EXPECT_EQ(fs::status(path).permissions(), fs::perms(0640));
}

// By a colleague who could read it before it was closed.
TEST_F(saving, a_closed_file_stays_closed_when_an_open_copy_took_its_place) {
    source_file source = written("old\n");
    fs::permissions(path, fs::perms(0600));
    fs::rename(path, folder + "/kept");
    written("old\n");
    fs::permissions(path, fs::perms(0666));
    // Text and name are as they were when read, but the file is another one with mode 0666. The
    // mode must come from the one that was read.
    EXPECT_EQ(save_source(source, "earns 4711\n").status, save_status::saved);
    EXPECT_EQ(fs::status(path).permissions(), fs::perms(0600));
}

TEST_F(saving, a_file_whose_folder_is_closed_is_written_over) {
    source_file source = written("old text\n");
    fs::permissions(path, fs::perms(0666));
    fs::permissions(folder, fs::perms(0555));
    if (fork() == 0) {
        constexpr uid_t nobody = 65534;
        // A closed folder doesn't stop root, so a child running as root first becomes an ordinary
        // user.
        const bool is_ordinary = geteuid() != 0 || setresuid(nobody, nobody, nobody) == 0;
        // `_exit` skips the destructors; that of the fixture would remove the folder under the
        // parent.
        _exit(is_ordinary && save_source(source, "new\n").status == save_status::saved ? 0 : 1);
    }
    int status = 0;
    wait(&status);
    // Opened again so that the fixture can empty and remove it.
    fs::permissions(folder, fs::perms(0755));
    EXPECT_EQ(status, 0);
    EXPECT_EQ(text_of(path), "new\n");
}

TEST_F(saving, another_writers_text_stays_and_every_refused_one_is_kept) {
    source_file source = written("old\n");
    written("his\n");
    // The second refusal must find a name of its own and leave the first text alone.
    const save_result first = save_source(source, "one\n"), second = save_source(source, "two\n");
    EXPECT_EQ(first.status, save_status::changed_by_another);
    EXPECT_EQ(text_of(path), "his\n");
    EXPECT_EQ(text_of(first.kept_in), "one\n");
    EXPECT_EQ(text_of(second.kept_in), "two\n");
    // A given holder is handed back as it is, and no further file is made.
    EXPECT_EQ(save_source(source, "three\n", "a.pnt").kept_in, "a.pnt");
}

TEST_F(saving, a_fault_at_any_system_call_leaves_the_old_text_or_the_new) {
    enum ending { untouched, said_saved, said_failed, kept_wrongly, cannot_try };
    const std::string old_text(3000, 'o'), new_text(5000, 'n');
    for (const call_fault fault : {call_fault::death, call_fault::error, call_fault::disk_failure}) {
        // Each round lets a later call fail, until the save gets through without meeting the
        // fault. `end` starts as any value but `untouched`, to enter the loop.
        for (int at_call = 1, end = said_saved; end != untouched; at_call++) {
            source_file source = written(old_text);
            if (fork() == 0) {
                if (!system_call_faults::start(fault, at_call)) _exit(cannot_try);
                const save_result result = save_source(source, new_text);
                if (!system_call_faults::stop()) _exit(untouched);
                // A file that is named to the user must hold the whole text, even after a fault.
                if (!result.kept_in.empty() && text_of(result.kept_in) != new_text) _exit(kept_wrongly);
                _exit(result ? said_saved : said_failed);
            }
            int status = 0;
            wait(&status);
            // A child that died could report nothing, so it counts as failed: either text may then
            // be there.
            end = WIFEXITED(status) ? WEXITSTATUS(status) : int{said_failed};
            if (end == cannot_try) GTEST_SKIP() << "system calls can't be made to fail here";
            ASSERT_NE(end, kept_wrongly) << at_call;
            const std::string now = text_of(path);
            // The old text is accepted only with a failure, so a save that claims success must
            // have written. A mixture of the two equals neither and fails.
            ASSERT_TRUE(now == new_text || (now == old_text && end == said_failed)) << at_call;
        }
    }
}
