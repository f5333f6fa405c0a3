// What both painters leave behind when a save goes wrong, or the line is lost.
#include <signal.h>
#include <sys/resource.h>

#include "tests/painters/painter_fixture.h"

namespace {

// The tests run once for each painter, named by the parameter. A test starts the painter on the
// old text, makes one small change, disturbs the save or the line, and then looks at the source
// and at the files left over.
struct save_faults : painter_test, testing::WithParamInterface<const char*> {
    // The comparison needs a std::string, as two char pointers would be compared by address. This
    // member stands before the texts because their initialisers read it.
    const bool paints_screens = GetParam() == std::string("zorpaint");

    // Its comment is longer than all else that a painter writes, so that a limit on files hits only the
    // source.
    static constexpr rlim_t padding = 100000;
    std::string source(const std::string& statement) const {
        return "// " + std::string(padding, '-') + "\nprocedure main\n\t" + statement + "\nend_procedure\n";
    }
    const std::string old_text = source(paints_screens ? "display 'Hello' @1,1" : "print 'Hello'");
    // What the source must be once the keys of change() are saved: the screen text moves one
    // column to the right, while the report text loses its first letter.
    const std::string new_text = source(paints_screens ? "display 'Hello' @1,2" : "print 'ello'");

    terminal start() {
        book.write_file("test.spl", old_text);
        return paints_screens ? start_screen_painter({"-I", "test"}) : start_report_painter("test.spl");
    }
    void change(terminal& user) const {
        user.wait_for("Hello");
        user.type(paints_screens ? "tlt" : "x");
        wait_for_change(user);
    }
    // Columns count from 0. The "ello" of "Hello" starts in column 1; moving the text brings it to
    // 2, and deleting the H brings it to 0.
    void wait_for_change(terminal& user) const {
        user.wait_until([&] { return user.find("ello").col == (paints_screens ? 2 : 0); }, "the change");
    }

    // Only the soft limit on file size is lowered. The hard one stays infinite, so that a test can
    // raise the limit again. With the core size at 0, a death by signal leaves no core file.
    static void limit_files(const terminal& user, rlim_t bytes) {
        const rlimit size{bytes, RLIM_INFINITY}, no_core{0, 0};
        ASSERT_EQ(prlimit(user.process(), RLIMIT_FSIZE, &size, nullptr), 0);
        ASSERT_EQ(prlimit(user.process(), RLIMIT_CORE, &no_core, nullptr), 0);
    }

    // The listing takes in hidden files among the temporaries, so a backup or a work file left in
    // either place makes the output longer than the one name.
    void expect_only(const std::string& text) const {
        EXPECT_TRUE(file("test.spl") == text);
        EXPECT_EQ(book.run("echo test.*; ls -A \"$TMPDIR\""), "test.spl\n");
    }
};

}  // namespace

TEST_P(save_faults, a_death_behind_a_failed_save_leaves_the_old_source_to_be_painted_again) {
    terminal killed = start();
    change(killed);
    // 50000 bytes are half of the padding, so the source can't be written in full, while shorter
    // files still can.
    limit_files(killed, padding / 2);
    press(killed, "ZZ", "Can't create new file");
    // SIGKILL can't be caught, so the painter has no chance to tidy up. What it leaves must not
    // hinder the next start.
    kill(killed.process(), SIGKILL);
    killed.wait_for_end();
    EXPECT_TRUE(file("test.spl") == old_text);

    terminal user = start();
    change(user);
    save(user);
    expect_only(new_text);
}

TEST_P(save_faults, a_full_disk_leads_back_to_the_canvas_with_the_changes) {
    // An ignored signal stays ignored in a program started from here. A write beyond the limit
    // then fails with "File too large" instead of ending the painter. The former handling is put
    // back right after the start, for the test's own process.
    const auto former = signal(SIGXFSZ, SIG_IGN);
    terminal user = start();
    signal(SIGXFSZ, former);
    change(user);
    limit_files(user, padding / 2);
    press(user, "ZZ", "Can't create new file");
    user.wait_for("File too large");
    EXPECT_TRUE(file("test.spl") == old_text);

    // With the limit gone, the same session has to be able to save what it kept.
    limit_files(user, RLIM_INFINITY);
    leave(user, "\r", "Can't create new file");
    wait_for_change(user);
    save(user);
    expect_only(new_text);
}

TEST_P(save_faults, a_source_changed_meanwhile_stays_and_the_new_text_is_named) {
    terminal user = start();
    change(user);
    // Written behind the painter's back, after it has read the source and before it saves.
    book.write_file("test.spl", source("exit"));
    const std::string kept = paints_screens ? "test.pnt" : "test.spl.kept";
    press(user, "ZZ", "File changed by someone else");
    user.wait_for(kept);
    user.type("\r");
    user.wait_for_end();
    EXPECT_TRUE(file("test.spl") == source("exit"));
    EXPECT_TRUE(file(kept) == new_text);
}

TEST_P(save_faults, a_hang_up_on_the_canvas_or_in_the_editor_leaves_no_file) {
    use_editor("cp \"$1\" \"$1~\"; echo Editing; read answer");
    for (const bool in_editor : {false, true}) {
        terminal user = start();
        change(user);
        if (in_editor) press(user, "E", "Editing");
        user.hang_up();
        user.wait_for_end();
        expect_only(old_text);
    }
}

// The parameter becomes part of the test's name, where GoogleTest takes letters, digits and
// underscores.
INSTANTIATE_TEST_SUITE_P(painters, save_faults, testing::Values("zorpaint", "zorr_pnt"),
                         [](const auto& painter) { return std::string(painter.param); });
