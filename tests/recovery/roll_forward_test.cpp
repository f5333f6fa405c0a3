// A backup and the log of programs that ended in order, with the options that lead to other places.
#include "tests/recovery/firm.h"

using roll_forward = logged_firm;

// The files as three programs leave them are the measure. Each case then removes them and has the
// log alone make them again, in the database itself or in another place.
TEST_F(roll_forward, makes_the_same_files_in_place_and_elsewhere) {
    ASSERT_EQ(wait_for(start_program([&] { return ledgers(data).create(); })), 0);
    std::vector<pid_t> programs;
    // The child reads programs.size() before its own pid has been added, so the three programs
    // work as numbers 0, 1 and 2.
    while (programs.size() < 3)
        programs.push_back(start_program([&] { return ledgers(data).work(programs.size(), 100); }));
    for (const pid_t program : programs) ASSERT_EQ(wait_for(program), 0);
    // No folder is passed, so the current one is read. The loop below therefore changes into each
    // place before it compares.
    const stored_files books = ledgers::contents();
    set_locked(true);
    setenv("TMPDIR", folder.path.c_str(), 1);  // chosen for its room, as the data's place was

    const std::string copy = folder.file("copy");
    // Each pair has the options and the folder where the files must appear. With -p the whole
    // absolute path is put behind the prefix, so the last place is copy followed by all of data.
    const std::pair<std::string, std::string> cases[] = {
        {"-F", data}, {"-F -d " + data + '/', data}, {"-Fsd " + data, copy}, {"-F -p " + copy, copy + data}};
    for (const auto& [options, place] : cases) {
        fs::create_directories(place);
        fs::current_path(place);
        // The settings must lie in the target too, or it would be no locked database. Where the
        // target is data itself, cp refuses to copy a file onto itself; the semicolons let the
        // line go on, and its status is that of zorroll.
        ASSERT_EQ(run("rm -f i* text sfixed; cp " + data + "/.zor_db . ; zorroll " + options), 0) << output;
        EXPECT_TRUE(ledgers::contents() == books) << options;
    }
}

// Modes are changed on both sides of the backup, so that neither the backup nor the defaults of a
// new file can give the right answer for all the files.
TEST_F(roll_forward, makes_no_file_more_open_than_it_was) {
    const auto create = [&] {
        return wait_for(start_program([&] {
            // The mask is set in the child and leaves the test's own alone. It takes everything
            // from others, so a new file gets 660 at most.
            umask(007);
            return ledgers(data).create();
        }));
    };
    const auto modes = [&] {
        run("stat -c '%a %n' i*.dat i*.idx text sfixed");
        return output;
    };
    ASSERT_EQ(create(), 0);
    run("chmod 600 ileft.* text");
    back_up();
    // This comes after the backup, which therefore still has the wider mode. The second create()
    // keeps the 600 and puts the files into the log once more, and from there the roll forward has
    // to learn of it.
    run("chmod 600 iright.*");
    ASSERT_EQ(create(), 0);
    const std::string made = modes();
    EXPECT_HOLDS(made, "600 iright.dat");
    EXPECT_HOLDS(made, "660 sfixed");
    restore();
    // First the restored files are there to be written over, then there are none and each has to
    // be made with the right mode from the start.
    for (const char* before : {"", "rm i* text sfixed; "}) {
        EXPECT_EQ(run(before + std::string("zorroll -F")), 0) << output;
        EXPECT_EQ(modes(), made) << before;
    }
}

// Three files of one log lie in the database, in a folder whose name merely begins like the
// database's, and in a folder under /tmp. Comparing paths as plain text would take the second for
// a part of the first.
TEST_F(roll_forward, touches_only_locked_databases_that_are_wanted) {
    const scratch_directory temporary("/tmp");
    const std::string kept = data + "/text", neighbour = data + "x/text", passing = temporary.file("text");
    fs::create_directory(data + 'x');
    const auto write_lines = [&] {
        for (const std::string& name : {kept, neighbour, passing})
            if (driver_file file{name, 9};
                file.open(mode_create) | file.open_for_changes() | file.write("new"))
                return 1;
        return 0;
    };
    ASSERT_EQ(wait_for(start_program(write_lines)), 0);
    // Each file is set back to "old" before the run, so "new" in the result shows exactly which
    // files were rolled forward. The order is kept, neighbour, passing.
    const auto lines_after = [&](const std::string& line, int status) {
        for (const std::string& name : {kept, neighbour, passing}) std::ofstream(name) << "old\n";
        EXPECT_EQ(run(line), status) << output;
        return file_text(kept) + file_text(neighbour) + file_text(passing);
    };
    // A database asked for by name must be locked, or the run ends before it touches a file.
    // Without -d, as below, unlocked places are passed over and the run still succeeds.
    EXPECT_EQ(lines_after("zorroll -Fd " + data, 255), "old\nold\nold\n");
    EXPECT_HOLDS(output, "Database '" + data + "' not locked - ABORTING!!");
    set_locked(true);
    EXPECT_EQ(lines_after("zorroll -F", 0), "new\nold\nold\n");
    EXPECT_HOLDS(output, "Database '" + data + "x' not locked - IGNORING!!");
    EXPECT_EQ(lines_after("zorroll -Fd " + data + "y", 1), "old\nold\nold\n");
    EXPECT_HOLDS(output, "No file in the log");
    // With settings that name this log the neighbour counts as a database of its own. Passing it
    // over unlocked now gives 1, where a folder without settings gave 0.
    std::ofstream(data + "x/.zor_db") << "logging=yes\nlogfile=" << log << '\n';
    EXPECT_EQ(lines_after("zorroll -F", 1), "new\nold\nold\n") << "a database is left behind";
    // fs::copy doesn't replace an existing file but throws, so the unlocked settings have to go
    // first.
    fs::remove(data + "x/.zor_db");
    for (const std::string& directory : {data + 'x', temporary.file("")}) fs::copy(".zor_db", directory);
    // The neighbour is locked by now, yet -d keeps the run to the one database that it names.
    EXPECT_EQ(lines_after("zorroll -Fd " + data, 0), "new\nold\nold\n");
    EXPECT_EQ(lines_after("zorroll -F", 0), "new\nnew\nold\n");
    // The current folder has locked settings and a file of the same name as the one in the
    // database, and still nothing is written into it.
    EXPECT_EQ(lines_after("cd " + temporary.file("") + " && zorroll -Fsd " + data + ' ' + log, 1),
              "old\nold\nold\n");
}

// Files at three depths share the settings at the top. What lies in a subfolder can change that,
// depending on who owns it and on whether the subfolder is a link.
TEST_F(roll_forward, takes_a_folder_without_settings_with_the_database_around_it) {
    const auto write_lines = [&] {
        int result = 0;
        for (const std::string name : {"/text", "/sub/text", "/sub/deep/text"}) {
            fs::create_directories(fs::path(data + name).parent_path());
            driver_file file{data + name, 9};
            result |= file.open(mode_create) | file.open_for_changes() | file.write("new");
        }
        return result;
    };
    ASSERT_EQ(wait_for(start_program(write_lines)), 0);
    // The database isn't locked yet, so its subfolders aren't either, and nothing is restored.
    EXPECT_EQ(run("zorroll -F"), 1) << output;
    const std::string lines = "cat text sub/text sub/deep/text";
    set_locked(true);
    // The first pattern matches just sub/text, one level down, and leaves the folders. The second
    // takes the whole tree, so that sub and sub/deep have to be made again before their files.
    for (const char* lost : {"*/text", "text sub"}) {
        EXPECT_EQ(run("rm -r " + std::string(lost) + "; zorroll -F"), 0) << output;
        EXPECT_EQ(run(lines), 0);
        EXPECT_EQ(output, "new\nnew\nnew\n") << lost;
    }
    fs::create_directory("../copy");
    EXPECT_EQ(run("cd ../copy; echo locked=x > .zor_db; zorroll -Fsd " + data + ' ' + log + " && " + lines),
              0)
        << output;
    // Owned by nobody, such settings neither lock the subfolder nor make it a database of another
    // log. It still belongs to the locked one around it, and the status stays 0.
    for (const std::string settings : {"locked=x", "logfile=/none"}) {  // a clerk's
        EXPECT_EQ(run("rm text */text */*/text; echo " + settings +
                      " > sub/.zor_db; chown nobody sub/.zor_db; zorroll -F"),
                  0)
            << output;
        EXPECT_EQ(run(lines), 0) << settings;
    }
    // Its own settings count, and where a link leads is another place.
    fs::remove("sub/.zor_db");
    fs::copy_file(".zor_db", "sub/.zor_db");
    // Without its locked line the subfolder is an unlocked database inside a locked one, so its
    // files are passed over.
    EXPECT_EQ(run("sed -i /locked/d sub/.zor_db; zorroll -F"), 1) << output;
    // The paths in the log still begin with the database's, but they now end in ../moved, which
    // has no settings.
    EXPECT_EQ(run("rm sub/.zor_db; mv sub ../moved; ln -s ../moved sub; zorroll -F"), 1) << output;
}

TEST_F(roll_forward, leaves_the_database_by_no_folder_that_it_has_to_make) {
    // Both tails have 16 characters, so the forged path fits into the record without changing a
    // length. It leads through the folder s, which doesn't exist, and then up and out of the
    // database.
    const std::string written = data + "/sub/longer/text", forged = data + "/s/../../made.tx";
    fs::create_directories("sub/longer");
    const auto write_line = [&] {
        driver_file file{written, 9};
        return file.open(mode_create) | file.open_for_changes() | file.write("new");
    };
    ASSERT_EQ(wait_for(start_program(write_line)), 0);
    fs::remove_all("sub");
    std::string text = file_text(log);
    const std::size_t place = text.find(written);
    ASSERT_NE(place, text.npos);
    std::ofstream(log) << text.replace(place, forged.size(), forged);  // as a clerk can
    set_locked(true);
    run("zorroll -F");
    // The path has to be judged by where it ends, the folder above the database, before s is made
    // for it.
    EXPECT_HOLDS(output, "Database '" + folder.path.string() + "' not locked");
    EXPECT_FALSE(fs::exists("../made.tx"));
}

// The three places differ in one thing each from what is believed: the second has open permissions
// but settings of the super-user, the sticky one has the sticky bit, and in the last the settings
// belong to uid 65534.
TEST_F(roll_forward, believes_no_clerk_who_calls_a_folder_with_others_in_it_a_locked_database) {
    struct {
        std::string path;
        int mode;
        uid_t settings_of;
    } const places[] = {{"../second", 0777, 0}, {"../sticky", 01777, 0}, {"../clerks", 0777, 65534}};
    for (const auto& place : places) {
        fs::create_directories(place.path + "/mine");
        // The mode is set apart from the creation, where the umask would have cut it down.
        fs::permissions(place.path, fs::perms(place.mode));
        std::ofstream(place.path + "/mine/text");
    }
    const auto write_lines = [&] {
        int result = 0;
        for (const auto& place : places) {
            // The log should have a path without "..", as a program working there would write it.
            driver_file file{fs::canonical(place.path).string() + "/mine/text", 9};
            result |= file.open_for_changes() | file.write("new");
        }
        return result;
    };
    ASSERT_EQ(wait_for(start_program(write_lines)), 0);
    for (const auto& place : places) {
        // Opening the file empties it again, so a "new" found afterwards was put there by the roll
        // forward.
        std::ofstream(place.path + "/mine/text");
        std::ofstream(place.path + "/.zor_db") << "locked=x\n";
        ASSERT_EQ(chown((place.path + "/.zor_db").c_str(), place.settings_of, 0), 0);
    }
    set_locked(true);
    run("zorroll -F");
    for (const auto& place : places)
        EXPECT_EQ(file_text(place.path + "/mine/text"), place.path == "../second" ? "new\n" : "")
            << place.path << '\n' << output;
}

// The program ends with its transaction open, so the roll forward has to undo it in the copy. A
// mark in the log would say the same of the original files, which nobody has undone.
TEST_F(roll_forward, marks_no_transaction_that_it_has_undone_in_a_copy) {
    const auto die_at_work = [&] {
        ledgers files(data);
        return files.create() | files.left.open_for_changes() | begin_work() |
               files.left.write("7777    1000");
    };
    ASSERT_EQ(wait_for(start_program(die_at_work)), 0);
    const std::string before = file_text(log);
    fs::create_directory("../copy");
    fs::current_path("../copy");
    EXPECT_EQ(run("echo locked=x > .zor_db; zorroll -Fsd " + data + ' ' + log), 0) << output;
    // The transfer was half done, so the total is right only if the changed account is back at its
    // opening amount.
    EXPECT_EQ(ledgers::total(), ledgers::accounts * ledgers::opening_amount);
    EXPECT_TRUE(file_text(log) == before);
}

TEST_F(roll_forward, adds_no_line_twice_to_a_text_file_that_was_not_restored) {
    const auto write_lines = [&](std::initializer_list<const char*> texts) {
        driver_file file{data + "/text", 9};
        // The file is created on the first call only; the second adds to what is there.
        int result = fs::exists(file.name) ? 0 : file.open(mode_create) | file.close();
        result |= file.open_for_changes();
        for (const char* text : texts) result |= file.write(text);
        return result;
    };
    ASSERT_EQ(wait_for(start_program([&] { return write_lines({"same", "same"}); })), 0);
    back_up();
    // The log is emptied after the backup, so it has just the three later lines, while the file
    // already has two that look like some of them.
    std::ofstream{log};
    ASSERT_EQ(wait_for(start_program([&] { return write_lines({"same", "new", "same"}); })), 0);
    const std::string written = file_text("text");
    set_locked(true);
    // The file is complete here, with five lines of which four are equal. Searching for each line
    // by its text couldn't tell which of them are there already.
    EXPECT_EQ(run("zorroll -F"), 0) << output;
    EXPECT_EQ(file_text("text"), written);
    // Two bytes less leave "sam" as the last line, which has to be completed and not followed by a
    // second one.
    fs::resize_file(data + "/text", written.size() - 2);  // as a power cut can leave it
    EXPECT_EQ(run("zorroll -F"), 0) << output;
    EXPECT_EQ(file_text("text"), written);
    restore();
    EXPECT_EQ(run("zorroll -F"), 0) << output;
    EXPECT_EQ(file_text("text"), written);
}

TEST_F(roll_forward, tells_of_a_transaction_that_it_can_undo_only_in_part) {
    fs::create_directory(data + 'x');
    const auto die_at_work = [&] {
        driver_file here{data + "/ihere", 12}, there{data + "x/ithere", 12};
        int result = 0;
        for (driver_file* file : {&here, &there})
            result |= file->open(mode_create) | file->open_for_changes();
        return result | begin_work() | here.write("half") | there.write("half");
    };
    ASSERT_EQ(wait_for(start_program(die_at_work)), 0);
    set_locked(true);
    // This must follow set_locked, so that the copied settings are locked as well.
    fs::copy(".zor_db", data + 'x');
    // The transaction changed a file in each database. With one of them passed over, only a half
    // can be taken back, and the status has to say so; the next run covers both.
    EXPECT_EQ(run("zorroll -Fd " + data), 1) << output;
    EXPECT_HOLDS(output, "is left open in files that were passed over");
    EXPECT_EQ(run("zorroll -F"), 0) << output;
}

TEST_F(roll_forward, gets_through_200_files_with_64_descriptors) {
    // Every fourth file is a text file, so 50 of the 200 are and the other 150 have names with an
    // i.
    const auto name = [](int number) { return (number % 4 ? "i" : "text") + std::to_string(number); };
    const auto write_in_turn = [&] {
        std::vector<driver_file> files;
        int result = 0;
        for (int number = 0; number < 200; ++number) {
            // The reference is used before the next emplace_back, which may move the elements.
            driver_file& file = files.emplace_back(data + '/' + name(number), 12);
            result |= file.open(mode_create) | file.close() | file.open_for_changes();
        }
        for (const char* key : {"kept", "gone", "more"}) {
            // One transaction spans all the files, so that the log jumps from file to file with
            // each record. The one that writes "gone" is rolled back, and the last line removes
            // one file of either kind.
            result |= begin_work();
            for (driver_file& file : files) result |= file.write(key);
            result |= key[0] == 'g' ? roll_back_work() : commit_work();
        }
        return result | files[1].close() | files[1].erase() | files[4].erase();
    };
    const auto contents = [&] {
        std::vector<stored_files> all;
        for (int number = 0; number < 200; ++number) all.push_back(stored_files({name(number)}));
        return all;
    };
    // Nothing has been created yet, so after the restore the log has to make all 200 files.
    back_up();
    ASSERT_EQ(wait_for(start_program(write_in_turn)), 0);
    const auto written = contents();
    restore();
    // The limit holds in this shell alone. 64 descriptors can't keep 200 files open, so files have
    // to be closed and opened again on the way.
    ASSERT_EQ(run("ulimit -n 64; zorroll -F"), 0) << output;
    EXPECT_TRUE(contents() == written);
    EXPECT_HOLDS(file_text("zorroll.log"), "File Creates   = 200\nFile Removes   = 2\nRoll Backs     = 1\n");
}

TEST_F(roll_forward, keeps_nine_earlier_run_logs) {
    // Each old log moves up by one: "was" goes to number 1 and "was8" to number 9, and what number
    // 9 had is lost.
    ASSERT_EQ(run("for n in '' 1 2 3 4 5 6 7 8 9; do echo was$n > zorroll.log$n; done; zorroll -F"), 0);
    EXPECT_EQ(file_text("zorroll.log1") + file_text("zorroll.log9"), "was\nwas8\n");
    EXPECT_FALSE(fs::exists("zorroll.log10"));
}

TEST_F(roll_forward, tells_when_its_run_log_found_no_room) {
    // Ignoring XFSZ turns the fatal signal into a failed write with error 27. The pipe to cat
    // carries the messages out, as a pipe has no file size that the limit could stop.
    run("zorroll -F && (trap '' XFSZ; ulimit -f 0; zorroll -F) 2>&1 | cat");
    EXPECT_HOLDS(output, "Error 27 writing to zorroll.log: it is incomplete");
}

TEST_F(roll_forward, is_no_success_where_it_cannot_write_its_run_log) {
    ASSERT_EQ(wait_for(start_program([&] { return ledgers(data).create(); })), 0);
    set_locked(true);
    // Folders that aren't empty can't be replaced by a file or removed simply, so no name is left
    // for the log. The files could be restored, yet the run must not pass for a success.
    EXPECT_EQ(run("for n in '' 1 2 3 4 5 6 7 8 9; do mkdir -p zorroll.log$n/x; done; zorroll -F"), 1)
        << output;
    EXPECT_HOLDS(output, "Can't create zorroll.log");
}

TEST_F(roll_forward, refuses_a_wrong_command_line) {
    // A number with something behind it is a wrong command line, while 22 alone is read and then
    // fails because no record begins there.
    const std::pair<std::string, const char*> cases[] = {{"", "Usage:"},
                                                         {"-fb", "Usage:"},
                                                         {"-F a b", "Usage:"},
                                                         {"-Fd", "Usage:"},
                                                         {"-bp x", "Usage:"},
                                                         {"-bo 22", "Usage:"},
                                                         {"-Fo 22x", "Usage:"},
                                                         {"-Fo 22", "no record that begins"},
                                                         {"-Fsdp x y", "Usage:"},
                                                         {"-Fs", "-s must be specified with -d"},
                                                         {"-F none", "log file does not exist - aborting"}};
    for (const auto& [options, text] : cases) {
        EXPECT_EQ(run("zorroll " + options), 255) << options;
        EXPECT_HOLDS(output, text);
    }
}
