// Logs that are written by hand, for what real programs do only rarely, or never. RECOVERY_EVERY_BYTE
// damages one at each of its bytes.
#include "dbaccess/log/log_writer.h"
#include "tests/recovery/firm.h"

namespace {

using records = std::map<std::int32_t, std::string>;
// The flags are 0, so two records can't begin with the same letter. Several cases rest on this: a
// record can't return while another has its key.
constexpr is_key_desc first_letter{0, 1, {{0, 1, CHARTYPE}}};

// Records have two bytes, and the first is their key. A log is told as words "WRITER TYPE ITEMS", such as
// "1UP3:a1:a2", in which process 1 rewrites record 3. All use one handle, but with a + before the items
// another, for the file "iother".
struct told_log : logged_firm {
    void SetUp() override {
        // The skip leaves the function at once, before the base class has set anything up.
        if (getuid() != 0) GTEST_SKIP() << "needs the super-user";
        logged_firm::SetUp();
        set_locked(true);
    }

    // Gives each record exactly its number. First all numbers up to the highest are filled, then
    // the unwanted ones are deleted. For records 1 and 3 it writes "1.", "2." and "3.", rewrites
    // the first and third and deletes the second. Deleting while still inserting could let a freed
    // number be used again.
    static void make_file(const std::string& name, const records& content, std::int16_t key_flags = 0) {
        is_key_desc key = first_letter;
        key.flags = key_flags;
        ASSERT_EQ(iscreate(name, 2, {&key, 1}, {.replaces = true}), 0);
        const int handle = isopen(name, ISINOUT + ISEXCLLOCK);
        const int last = content.empty() ? 0 : content.rbegin()->first;
        // The fillers begin with digits, which can't collide with the letters that serve as keys
        // in the tests.
        for (int number = 1; number <= last; ++number) iswrcurr(handle, text_format("%d.", number).c_str());
        for (int number = 1; number <= last; ++number)
            content.contains(number) ? isrewrec(handle, number, content.at(number).data())
                                     : isdelrec(handle, number);
        isclose(handle);
    }
    static records found(const std::string& name = "ifile") { return stored_files({name}).records[name]; }

    // Turns one word into a record at the end of the log. The items begin with the record number,
    // a single digit, and the images follow with colons between them.
    void add_record(tr_records& to, const std::string& type, const std::string& items) const {
        // The word is added as if it had no plus, then the handle in the finished record is
        // changed from 0 to 1. An open takes the name "iother" instead, since its items would be a
        // path.
        if (items.starts_with('+')) {
            add_record(to, type, type == "FO" ? "iother" : items.substr(1));
            return put(&to.bytes[to.last], tr_file_record::handle, 1);
        }
        const auto letters = static_cast<tr_rec_type>(tr_letters(type[0], type[1]));
        std::string images = items.substr(std::min(items.size(), std::size_t{1}));
        // Both images of an update stand together in the record: "3:a1:a2" becomes "a1a2", and the
        // length of 2 set below tells where the first ends.
        std::erase(images, ':');
        const const_bytes bytes{reinterpret_cast<const std::uint8_t*>(images.data()), images.size()};
        const bool updates = type[0] == 'U';
        // An absolute path among the items replaces data altogether, which is how a test names a
        // file outside the database.
        if (type == "FO")
            return to.add_open(0, (fs::path(data) / (items.empty() ? "ifile" : items)).string(), 'I');
        if (type == "FC") return to.add_close(0, 'I');
        if (type == "MR") return to.add_map(0, items[0] - '0', items[2] - '0');
        if (type == "ER") return void(to.add_with_path(letters, tr_path_record::path, data + '/' + items));
        // BW, CW, RW and EN consist of the head alone, and so does an unknown type such as XY.
        if (items.empty()) return void(to.add(letters, tr_rec_head::size));
        std::uint8_t* record =
            to.add(letters, updates ? tr_update_record::image : tr_image_record::image, bytes);
        put(record, tr_image_record::number, items[0] - '0');
        if (updates) put(record, tr_update_record::image_length, 2);
    }

    // Process 9 is this one, which lives but has nothing to do with the log.
    void write_log(const std::string& words) const {
        tr_records all;
        // For each writer, the place and length of the newest record in its open transaction.
        // Writers are kept apart, as their records may alternate.
        std::map<char, std::pair<std::size_t, std::size_t>> newest;
        std::istringstream stream(words);
        for (std::string word; stream >> word;) {
            const std::string type = word.substr(1, 2);
            add_record(all, type, word.substr(3));
            // The pointer is taken after the record was added, since adding may move the bytes.
            std::uint8_t* head = &all.bytes[all.last];
            // The other numbers lie far above what Linux gives out as process ids: '1' becomes
            // 0x7000031. No such process can be alive, so its transaction counts as left behind.
            tr_put_writer(head, word[0] == '9' ? getpid() : 0x700'0000 + word[0], 0);
            // A begin has nothing before it and is not chained. In "1BW 1IN3:c1 1UP1:a1:a2" the
            // insert points to the begin and the update to the insert. UR and MR are left out, as
            // they belong to no transaction.
            const bool chained =
                newest.contains(word[0]) && std::string("IN DE UP FC RW").find(type) != word.npos;
            if (chained) {
                tr_put_offset(head, newest[word[0]].first);
                put(head, tr_rec_head::previous_length, newest[word[0]].second);
            }
            if (chained || type == "BW") newest[word[0]] = {all.last, all.bytes.size() - all.last};
            // The transaction is over, so a later begin of the same writer starts a new chain.
            if (type == "CW" || type == "RW") newest.erase(word[0]);
        }
        all.note_zeros();
        put_log({all.bytes.begin(), all.bytes.end()});
    }
    // With a dead session that leads to it.
    void put_log(const std::string& bytes) const {
        // The program has to end before the log is written, so that whatever it put there is
        // replaced.
        wait_for(start_program([] { return 0; }));
        fs::remove(log + ".lok");
        std::ofstream(log) << bytes;
    }
};

// One log with the states around it. For "the number was taken", process 1 deletes a1 as record 1
// and dies, and process 2 inserts x1 under that number. Undoing can't put a1 back at 1, so it
// returns as record 2, and the log gets MR records that tell of the new number.
struct undo_case {
    const char* name;
    const char* log;
    // The backup is the file before the log began, crashed is what the programs left, and
    // recovered must come out of both, by recovery from crashed and by roll forward from the
    // backup.
    records backup, crashed, recovered;
    // The types of the records that recovery adds. Without RW no transaction was left to undo.
    const char* appended;
    // It holds for both commands, and is 1 where something could not be undone because others had
    // built on it.
    int status = 0;
};

// clang-format off
const undo_case undo_cases[] = {
    {"all is undone", "1FO 1BW 1IN3:c1 1UP1:a1:a2 1DE2:b1",
     {{1, "a1"}, {2, "b1"}}, {{1, "a2"}, {3, "c1"}}, {{1, "a1"}, {2, "b1"}}, "RW EN "},
    {"half was undone before", "1FO 1BW 1UP1:a1:a2 1UP1:a2:a3 1DE1:a3 1IN1:c1",
     {{1, "a1"}}, {{1, "a2"}}, {{1, "a1"}}, "RW EN "},
    {"two keys were swapped", "1FO 1BW 1UP1:a1:x1 1UP2:b2:a2 1UP1:x1:b1",
     {{1, "a1"}, {2, "b2"}}, {{1, "b1"}, {2, "a2"}}, {{1, "a1"}, {2, "b2"}}, "RW EN "},
    {"another has changed it since", "1FO 1BW 1UP1:a1:a2 1UP2:b1:b2 2FO 2UR1:a9",
     {{1, "a1"}, {2, "b1"}}, {{1, "a9"}, {2, "b2"}}, {{1, "a9"}, {2, "b1"}}, "RW EN ", 1},
    {"another has done the same since", "1FO 1BW 1UP1:a1:a2 1IN2:b1 2FO 2BW 2UP1:a2:a3 2UP1:a3:a2 2CW 2UR2:b1",
     {{1, "a1"}}, {{1, "a2"}, {2, "b1"}}, {{1, "a2"}, {2, "b1"}}, "RW EN ", 1},
    {"another has done so by another name", "1FO 1BW 1UP1:a1:a2 2FOhere/ifile 2BW 2UP1:a2:a3 2UP1:a3:a2 2CW",
     {{1, "a1"}}, {{1, "a2"}}, {{1, "a2"}}, "RW EN ", 1},
    {"it has changed again what others had", "1FO 1BW 1UP1:a1:a2 1DE2:b1 2FO 2UR1:a3 2IN2:x1 2DE2:x1 1UP1:a3:a4 1IN2:b2",
     {{1, "a1"}, {2, "b1"}}, {{1, "a4"}, {2, "b2"}}, {{1, "a1"}, {2, "b1"}}, "RW EN "},
    {"another has rolled that back", "1FO 1BW 1UP1:a1:a2 2FO 2BW 2UP1:a2:a3 2RW",
     {{1, "a1"}}, {{1, "a2"}}, {{1, "a1"}}, "RW EN "},
    {"the number was taken", "1FO 1BW 1DE1:a1 2FO 2IN1:x1",
     {{1, "a1"}}, {{1, "x1"}}, {{1, "x1"}, {2, "a1"}}, "RW MR MR EN "},
    {"it has returned under another already", "1FO 1BW 1DE1:a1 2FO 2IN1:x1",
     {{1, "a1"}}, {{1, "x1"}, {2, "a1"}}, {{1, "x1"}, {2, "a1"}}, "RW MR MR EN "},
    {"one dead program built on another", "1FO 2FO 2BW 1BW 1UP1:a1:a2 2UP1:a2:a3",
     {{1, "a1"}}, {{1, "a3"}}, {{1, "a1"}}, "RW RW EN "},
    {"its writer died while he took it back", "1FO 1BW 1IN1:a1 1DE2:b1 1IN3:c1 2FO 2IN1:a2 2UR2:b2 2IN4:c2",
     {{2, "b1"}}, {{1, "a2"}, {2, "b2"}, {4, "c2"}}, {{1, "a2"}, {2, "b2"}, {4, "c2"}}, "RW EN ", 1},
    {"others have the number that he gave back", "1FO 1BW 1IN1:a1 1UP1:a1:a2 2FO 2IN1:x1",
     {}, {{1, "x1"}}, {{1, "x1"}}, "RW EN "},
    {"others have the number of what had replaced it", "1FO 1BW 1DE1:a1 1IN1:b1 2FO 2IN1:x1",
     {{1, "a1"}}, {{1, "x1"}}, {{1, "x1"}, {2, "a1"}}, "RW MR MR EN "},
    {"others have built on what he inserted", "1FO 1BW 1IN1:a1 2FO 2BW 2UP1:a1:a2 2CW 2DE1:a2 2IN1:x1",
     {}, {{1, "x1"}}, {{1, "x1"}}, "RW EN ", 1},
    {"others have the key that he gave back", "1FO 1BW 1UP2:b1:k1 2FO 2IN3:k2",
     {{2, "b1"}}, {{2, "b1"}, {3, "k2"}}, {{2, "b1"}, {3, "k2"}}, "RW EN "},
    {"others have two keys that he gave back", "1FO 1BW 1UP2:b1:c1 1UP2:c1:k1 2FO 2IN3:k2 2IN4:b2",
     {{2, "b1"}}, {{2, "c1"}, {3, "k2"}, {4, "b2"}}, {{2, "c1"}, {3, "k2"}, {4, "b2"}}, "RW EN ", 1},
    {"others have deleted or renamed what he gave back",
     "1FO 1BW 1DE1:a1 1DE2:b1 1DE3:c1 2FO 2IN1:a1 2DE1:a1 2DE2:b1 2BW 2UP3:c1:k1 2CW 2IN2:x1",
     {{1, "a1"}, {2, "b1"}, {3, "c1"}}, {{2, "x1"}, {3, "k1"}}, {{1, "a1"}, {2, "x1"}, {3, "k1"}}, "RW EN "},
    {"the log doesn't tell what others have deleted or renamed", "1FO 1BW 1DE1:a1 1DE2:b1 1UP3:c1:c2 1DE3:c2 2FO 2UR1:k1 2DE2 2UR3:m3",
     {{1, "a1"}, {2, "b1"}, {3, "c1"}}, {{1, "k1"}, {3, "m3"}}, {{1, "k1"}, {3, "m3"}}, "RW EN ", 1},
    {"others have found it half given back", "1FO 1BW 1UP1:a1:a2 1DE1:a2 2FO 2BW 2UP1:a2:k1 2CW",
     {{1, "a1"}}, {{1, "k1"}}, {{1, "k1"}}, "RW EN "},
    {"a program without this log has put a record there", "1FO 1BW 1DE1:a1 2FO 2BW 2UP1:x1:x2 2CW",
     {{1, "a1"}}, {{1, "x2"}}, {{1, "x2"}, {2, "a1"}}, "RW MR MR EN "},
    {"others have put a record of theirs there", "1FO 1BW 1DE1:a1 2FO 2BW 2DE2:b1 2RW 2MR2:1 2UR1:b9",
     {{1, "a1"}, {2, "b1"}}, {{1, "b9"}}, {{1, "b9"}, {2, "a1"}}, "RW MR MR EN "},
    {"what precedes a close stays", "1FO 1BW 1IN1:a1 1FC 1FO 1IN2:b1",
     {}, {{1, "a1"}, {2, "b1"}}, {{1, "a1"}}, "RW EN "},
    {"the process id came round", "1FO 1BW 1IN1:a1 1FOiother 1BW 1IN1:b1 1CW",
     {}, {{1, "a1"}}, {}, "RW EN "},
    {"a stranger has the process id", "9FO 9BW 9IN1:a1", {}, {{1, "a1"}}, {}, "RW EN "},
    {"handles outlast an end mark", "1FO 2EN 1BW 1IN1:a1", {}, {{1, "a1"}}, {}, "RW EN "},
    {"the file has gone since", "1FOiother 1BW 1IN1:a1 2ERiother", {}, {}, {}, "RW EN "},
    {"the handle is unknown", "1BW 1IN1:a1", {}, {}, {}, "RW EN ", 1},
    {"its writer undid it, whatever others did", "1FO 1BW 1UP1:a1:a2 2FO 2UR1:a9 1RW",
     {{1, "a1"}}, {{1, "a1"}}, {{1, "a1"}}, "EN "},
    {"its writer chose another number", "1FO 1BW 1DE1:a1 2FO 2IN1:x1 2DE2:b1 2DE3:c1 1RW 1MR1:3 2UR3:a2 2UR1:x2",
     {{1, "a1"}, {2, "b1"}, {3, "c1"}}, {{1, "x2"}, {3, "a2"}}, {{1, "x2"}, {3, "a2"}}, "EN "},
    {"a place has another's number", "1FO 1BW 1DE1:a1 2FO 2IN1:x1 1RW 1MR1:5 2IN3:c1 3FO 3BW 3DE3:c1 3IN3:d1 3CW",
     {{1, "a1"}}, {{1, "x1"}, {3, "a1"}, {4, "d1"}}, {{1, "x1"}, {3, "a1"}, {4, "d1"}}, "EN "},
};

}  // namespace

// clang-format on

TEST_F(told_log, recovery_and_a_roll_forward_after_it_come_to_the_same_records) {
    // The link leads to the folder itself, so here/ifile and ifile are two names of one file.
    // Cases with both names check that changes are matched by file and not by path.
    fs::create_symlink(".", "here");
    for (const undo_case& one : undo_cases) {
        SCOPED_TRACE(one.name);
        make_file("ifile", one.crashed);
        make_file("iother", {});
        write_log(one.log);
        // The types are read before the run, which appends to the log.
        const std::string types = record_types(log) + one.appended;
        EXPECT_EQ(run("zorroll -c"), one.status) << output;
        EXPECT_EQ(found(), one.recovered);
        EXPECT_EQ(record_types(log), types);

        // The log now also has what the recovery added. The roll forward must follow these records
        // to the same end, and must add none of its own.
        make_file("ifile", one.backup);
        EXPECT_EQ(run("zorroll -F"), one.status) << file_text("zorroll.log");
        EXPECT_EQ(found(), one.recovered);
        EXPECT_EQ(record_types(log), types);
    }
}

// Process 2 has a transaction over two files, one of which can't be had in the first run. It must
// stay open as a whole, and so must each older transaction whose undoing depends on it; others are
// undone at once.
TEST_F(told_log, what_waits_for_an_operator_keeps_only_what_it_was_built_on) {
    const struct {
        const char *name, *log;
        // What is found after the first run, when iother is out of reach; in_the_end is for the
        // second, when nothing has to wait.
        records crashed, recovered;
        // In "another record" process 1 is undone and marked with RW, but there is no EN while
        // process 2 is open. In "the same record" process 2 made a3 out of the a2 of process 1, so
        // neither can go first and the log stays as it was.
        const char* appended;
        records in_the_end;
    } cases[] = {
        // clang-format off
        {"another record", "1FO 1BW 1UP1:a1:a2 2FO 2FO+ 2BW 2UP2:b1:b2 2IN+1:p1",
         {{1, "a2"}, {2, "b2"}}, {{1, "a1"}, {2, "b2"}}, "RW ", {{1, "a1"}, {2, "b1"}}},
        {"the same record", "1FO 1BW 1UP1:a1:a2 2FO 2FO+ 2BW 2UP1:a2:a3 2IN+1:p1",
         {{1, "a3"}}, {{1, "a3"}}, "", {{1, "a1"}}},
        {"a key that came free", "1FO 1BW 1UP1:a1:c1 2FO 2FO+ 2BW 2IN2:a2 2IN+1:p1",
         {{1, "c1"}, {2, "a2"}}, {{1, "c1"}, {2, "a2"}}, "", {{1, "a1"}}},
        {"a number that came free", "1FO 1BW 1DE1:a1 2FO 2FO+ 2BW 2IN1:x1 2IN+1:p1",
         {{1, "x1"}}, {{1, "x1"}}, "", {{1, "a1"}}},
        {"the same record by another name", "1FO 1BW 1UP1:a1:a2 2FOhere/ifile 2FO+ 2BW 2UP1:a2:a3 2IN+1:p1",
         {{1, "a3"}}, {{1, "a3"}}, "", {{1, "a1"}}},
        {"one between them",
         "1FO 1BW 1UP1:a1:a2 3FO 3BW 3UP1:a2:a3 3UP2:b1:b2 2FO 2FO+ 2BW 2UP2:b2:b3 2IN+1:p1",
         {{1, "a3"}, {2, "b3"}}, {{1, "a3"}, {2, "b3"}}, "", {{1, "a1"}, {2, "b1"}}},
        {"what returns elsewhere leaves it its number",
         "1FO 1BW 1DE1:a1 3FO 3IN1:x1 2FO 2FO+ 2BW 2DE2:b1 2IN+1:p1",
         {{1, "x1"}, {3, "c1"}}, {{1, "x1"}, {3, "c1"}, {4, "a1"}}, "RW MR MR ",
         {{1, "x1"}, {2, "b1"}, {3, "c1"}, {4, "a1"}}},
        // clang-format on
    };
    fs::create_symlink(".", "here");
    for (const auto& one : cases) {
        SCOPED_TRACE(one.name);
        make_file("ifile", one.crashed);
        make_file("iother", {{1, "p1"}});
        write_log(one.log);
        // The mode of iother is what makes process 2 wait. The log and ifile stay open to
        // everyone, so that nothing else holds the run up.
        ASSERT_EQ(run("chmod 666 " + log + " ifile.*; chmod 600 iother.*"), 0);
        const std::string types = record_types(log) + one.appended;
        EXPECT_EQ(run("zorroll -c"), 1) << output;
        EXPECT_EQ(found(), one.recovered) << output;
        EXPECT_EQ(record_types(log), types);
        // The insert into iother is still there, although the run got as far as undoing others.
        EXPECT_EQ(found("iother").size(), 1u);

        // The second run starts from the log and files as the first left them, so what was undone
        // then must not be undone again.
        ASSERT_EQ(run("chmod 666 iother.*"), 0);
        EXPECT_EQ(run("zorroll -c"), 0) << output;
        EXPECT_EQ(found(), one.in_the_end);
        EXPECT_EQ(found("iother").size(), 0u);
    }
}

// Two logs tell of the same transaction over the same files. A file that one log has to leave
// alone must be left alone by the other too.
TEST_F(told_log, a_file_that_must_wait_does_so_in_each_log_of_a_run) {
    const std::string second = folder.file("second");
    fs::create_directory(second);
    // The path is that of the first log with a 2 behind it, and it is this name that the output is
    // searched for.
    std::ofstream(second + "/.zor_db") << "logfile=" << log << "2\nlogging=yes\n";
    const pid_t program = start_child([&] {
        zor_utab("books", second);
        // Stopping keeps the program's session for the second log alive while the files and the
        // first log are prepared.
        return raise(SIGSTOP);
    });
    // WUNTRACED makes the wait return when the program stops, by which time zor_utab has been
    // called.
    waitpid(program, nullptr, WUNTRACED);
    make_file("ifile", {{1, "a2"}});
    make_file("iother", {{1, "p1"}});
    write_log("1FO 1FO+ 1BW 1UP1:a1:a2 1IN+1:p1");
    // A stopped process can still be killed, and leaves its session without an end.
    kill(program, SIGKILL);
    wait_for(program);
    // The copy is made only now, as write_log has to have finished the first log.
    ASSERT_EQ(run("cp ../logs/log ../logs/log2; chmod 666 ../logs/* ifile.*; chmod 600 iother.*"), 0);
    EXPECT_EQ(run("zorroll -c"), 1);
    EXPECT_HOLDS(output, "logs/log2'");
    // Undoing in either log would have given a1. That it is still a2 shows that both have waited.
    EXPECT_EQ(found(), (records{{1, "a2"}})) << output;
}

// A recovery that was killed may have brought the record back already. Only the log tells.
TEST_F(told_log, a_deleted_record_returns_also_beside_one_that_is_equal) {
    const std::string deleted = "1FO 1BW 1DE1:a1 2FO 2IN1:x1";
    // Duplicates are allowed here, so the equal record 2 proves nothing: it may be somebody
    // else's. The deleted one must return as record 3.
    make_file("ifile", {{1, "x1"}, {2, "a1"}}, ISDUPS);
    write_log(deleted);
    EXPECT_EQ(run("zorroll -c"), 0) << output;
    EXPECT_EQ(found(), (records{{1, "x1"}, {2, "a1"}, {3, "a1"}}));
    const std::string whole = file_text(log);
    EXPECT_EQ(record_types(log), "FO BW DE FO IN CP RW MR MR EN ");

    // Cuts the log just before the roll back mark, as if the recovery had been killed after its
    // work on the file. The CP record stays, and through it the next run knows that record 3 is
    // the returned one and adds no fourth.
    put_log(whole.substr(0, whole.find("RW") - 2));
    EXPECT_EQ(run("zorroll -c"), 0) << output;
    EXPECT_EQ(found().size(), 3u);
    // From a backup with two equal records the log deletes the first, puts x1 in its place and
    // brings a1 back as 3, while record 2 is never touched.
    make_file("ifile", {{1, "a1"}, {2, "a1"}}, ISDUPS);
    EXPECT_EQ(run("zorroll -F"), 0) << output;
    EXPECT_EQ(found(), (records{{1, "x1"}, {2, "a1"}, {3, "a1"}}));
}

TEST_F(told_log, a_record_is_followed_where_its_number_is_taken_and_failures_are_reported) {
    make_file("ifile", {{1, "a1"}});
    // Number 1 is taken, so b1 is inserted as 2, and the rewrite of record 1 has to go there as
    // well. The next insert has the key of a1, which is refused as a duplicate, and record 7
    // doesn't exist.
    write_log("1FO 1IN1:b1 1UR1:b2 1IN5:a\1 1DE7:c1");
    EXPECT_EQ(run("zorroll -F"), 1);
    EXPECT_EQ(found(), (records{{1, "a1"}, {2, "b2"}}));
    const std::string report = file_text("zorroll.log"), file = data + "/ifile";
    // Errors 100 and 111 are the ISAM codes for a duplicate key and a record not found. The byte 1
    // can't be printed and is shown as \001.
    EXPECT_HOLDS(report, "*** Error inserting record in '" + file + "' (errno=100)\n    Rec:  a   \\001 \n" +
                             "*** Error deleting record 7 in '" + file + "' (errno=111)\n");
    EXPECT_HOLDS(report, "Roll Backs     = 0\n\nFailed Inserts = 1\nFailed Deletes = 1\n\nFILE NAME");
    EXPECT_HOLDS(report, text_format("%-46s       2       1       1      2\n\n**** ERRORS", file.c_str()));
}

// Where a record can't be undone because others changed it, the report has to give its three
// states, so that a person can decide.
TEST_F(told_log, an_operator_sees_what_others_have_built_on) {
    make_file("ifile", {{1, "a9"}, {2, "c\1"}});
    write_log("1FO 1BW 1UP1:a1:a2 1IN2:c1 2FO 2UR1:a9 2UR2:c\1");
    EXPECT_EQ(run("zorroll -c"), 1);
    const std::string report = file_text(home + "/zorroll.log");
    // Builds a line of the dump: the offset, the bytes in hexadecimal and the same bytes as text,
    // where "c\1" is shown as "63 01" and "c.".
    const auto line = [](const char* bytes, const char* text) {
        return text_format("        0  %-48s %s\n", bytes, text);
    };
    EXPECT_HOLDS(report, "    Before the transaction:\n" + line("61 31 ", "a1") +
                             "    As the transaction left it:\n" + line("61 32 ", "a2") + "    Now:\n" +
                             line("61 39 ", "a9"));
    // The transaction inserted this record, so there is nothing to show for the time before.
    EXPECT_HOLDS(report, "    Before the transaction: no record\n    As the transaction left it:\n" +
                             line("63 31 ", "c1") + "    Now:\n" + line("63 01 ", "c."));
}

TEST_F(told_log, a_locked_database_is_restored_also_below_an_open_folder) {
    make_file("ifile", {});
    // Handle 0 is closed and opened for three files in turn. The first lies in the folder above
    // the database, the second in a folder that doesn't exist, with an escape character as its
    // name.
    write_log("1FO" + folder.file("above") + " 1IN1:x1 1FC 1FO/\x1b/x 1FC 1FO 1IN1:a1");
    EXPECT_EQ(run("zorroll -F"), 1) << "a missing folder may have been moved";
    EXPECT_HOLDS(output, folder.path.string() + "' not locked - IGNORING!!");
    // The escape character is shown as a question mark, so that a name out of the log can't
    // control the terminal of its reader.
    EXPECT_HOLDS(file_text("zorroll.log"), "Folder '/?' is missing - IGNORING!!");
    EXPECT_EQ(found(), (records{{1, "a1"}}));
}

TEST_F(told_log, a_transaction_stays_open_as_a_whole_while_one_of_its_files_is_missing) {
    write_log("1FO 1FO+ 1BW 1IN+1:p1 1IN1:a1");
    make_file("ifile", {{1, "a1"}});
    EXPECT_EQ(run("zorroll -c"), 1);
    // No mark was added, and the insert into ifile stays as well, although that file is there and
    // could have been changed.
    EXPECT_EQ(record_types(log), "FO FO BW IN IN ");
    EXPECT_EQ(found(), (records{{1, "a1"}}));
    // With the second file back the same log can be worked off, and both inserts go.
    make_file("iother", {{1, "p1"}});
    EXPECT_EQ(run("zorroll -c"), 0);
    EXPECT_EQ(found(), records{});
    EXPECT_EQ(found("iother"), records{});
}

TEST_F(told_log, only_a_torn_end_is_mended) {
    make_file("ifile", {{1, "a1"}});
    // The unknown type, whose letters X and Y are 0x58 and 0x59, has a record behind it. So it is
    // no torn end, and nothing after it can be relied on to be what it seems.
    write_log("1FO 1BW 1IN1:a1 1XY 2FO");
    EXPECT_EQ(run("zorroll -c"), 1);
    EXPECT_HOLDS(output, "Unknown log file trans type 0x5859");
    EXPECT_HOLDS(output, "*** No rollbacks attempted ***");
    EXPECT_EQ(record_types(log), "FO BW IN XY FO ");
    EXPECT_EQ(found().size(), 1u);

    write_log("1FO 1BW 1IN1:a1 1CW");
    // One byte less destroys the commit. The transaction counts as unfinished and is undone, and
    // CP stands where the commit was.
    fs::resize_file(log, fs::file_size(log) - 1);
    EXPECT_EQ(run("zorroll -c"), 1);
    EXPECT_HOLDS(output, "An unrecoverable error in the transaction log file was encountered");
    EXPECT_EQ(record_types(log), "FO BW IN CP RW EN ");
    EXPECT_EQ(found().size(), 0u);

    write_log("1FO 1BW 1UP1:a1:a2");
    std::string zeroed = file_text(log);
    // The length is right, but the last byte of the new image is zero, as when a block was never
    // written. The update is dropped like a torn record, and the report names the record that it
    // would have changed.
    zeroed.back() = '\0';
    put_log(zeroed);
    // The status of zorroll is kept in s, as cat would replace it with its own.
    EXPECT_EQ(run("zorroll -c; s=$?; cat $TALVEN/zorroll.log; exit $s"), 1);
    EXPECT_HOLDS(output, "Lost with the log's end: a change of record 1 in '" + data + "/ifile'");
    EXPECT_EQ(record_types(log), "FO BW CP RW EN ");

    // A restore tells of the loss, unless the backup was made behind it.
    const std::string end = std::to_string(fs::file_size(log));
    EXPECT_EQ(run("zorroll -F"), 1);
    EXPECT_HOLDS(file_text("zorroll.log"), "*** The log had lost its end by ");
    // Starting at the end of the mended log skips the place of the loss, as for a backup that was
    // made after it.
    EXPECT_EQ(run("zorroll -F -o " + end), 0) << output;

    write_log("1FO 1BW 1IN1:a1 1CW");
    fs::resize_file(log, fs::file_size(log) - 1);
    // Without its files the transaction can't be undone and gets no RW, but the torn end is still
    // mended, so that later records can follow it.
    EXPECT_EQ(run("rm ifile.*; zorroll -c"), 1);
    EXPECT_EQ(record_types(log), "FO BW IN CP ") << "also beside a transaction that stays open";
}

// Damaged logs may be refused or misread, but the program must end by itself with one of its own
// statuses.
TEST_F(told_log, no_damage_crashes_a_run) {
    write_log("1FO 1BW 1IN2:b1 1UP1:a1:a2 1RW 1MR1:3 1BW 1DE1:a1 1UP2:b1:b2");
    const std::string sound = file_text(log);
    std::mt19937 random(random_seed());
    const std::size_t name_end = sound.find("ifile");  // another name might be that of a real file
    // The step is 1 plus a remainder: with 1 it visits each byte, with 16 it moves on by 1 to 16
    // bytes and keeps the usual run short.
    const unsigned widest_step = std::getenv("RECOVERY_EVERY_BYTE") ? 1 : 16;
    for (std::size_t at = 0; at < sound.size(); at += 1 + random() % widest_step) {
        std::string changed = sound, noise(at, ' ');
        // The shift binds tighter than the exclusive or, so exactly one of the eight bits is
        // turned over.
        changed[at] = static_cast<char>(changed[at] ^ 1 << random() % 8);
        for (char& byte : noise) byte = static_cast<char>(random());
        // The run before may have changed or damaged the file, so each place starts with a fresh
        // one.
        make_file("ifile", {{1, "a1"}});
        // The log is first cut off at this byte. Then it is replaced by random bytes of that
        // length, or has its one bit changed; up to the file's name it is never the changed bit,
        // which could turn the path into another.
        for (const std::string& bytes :
             {sound.substr(0, at), at < name_end || at % 8 == 0 ? noise : changed}) {
            put_log(bytes);
            const int status = run(random() % 2 ? "zorroll -F" : "zorroll -c");
            // A signal or an abort gives a different status from these three, and the position in
            // the message tells which byte was damaged.
            ASSERT_TRUE(status <= 1 || status == 255) << at << output;
            ASSERT_EQ(output.find("Sanitizer"), output.npos) << output;
        }
    }
}
