// Two programs that work on one file take turns, statement by statement: in every order of some pairs, and in
// random ones. Each answer, the file and the log must be what a model says, also where one waits for the
// other's lock.
//
// TURNS_RANDOM is the number of random pairs, TURNS_SEED their seed.
#include <fcntl.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/syscall.h>

#include "lib/descriptor.h"
#include "tests/recovery/firm.h"
#include "tests/support/own_network.h"
#include "tests/support/storm_setting.h"
#include "tests/turns/model.h"

// Does what its standard input says, one statement at a time, and answers with its error and what it has
// read.
static std::string program_source() {
    // A statement comes as three fields of two characters, such as "m1k5s1": the verb with its
    // index, then the values for both keys. Each one is answered by one record. The end of
    // standard input gives error 110, which leaves the loop and ends the program.
    std::string source = R"(
FIELD verb PIC XX  FIELD to-k PIC XX  FIELD to-s PIC XX
FIELD k PIC XX  FIELD s PIC XX  FIELD n PIC 999 TYPE ZONED
FIELD failure PIC 99999 TYPE ZONED  FIELD seen PIC X(20)
OBJECT steps TYPE PIPE FILE ":/dev/stdin" RECORD verb to-k to-s END-RECORD
OBJECT answers TYPE PIPE FILE ":/dev/fd/3" RECORD failure k n seen END-RECORD
OBJECT od TYPE INDEXED FILE "iod" RECORD k s n END-RECORD KEY IS k UNIQUE KEY IS s

PROCEDURE fail SET failure = file-status END-PROCEDURE
PROCEDURE count-one SET seen = str_concat(seen, k) SET n += 1 UPDATE od END-PROCEDURE

PROCEDURE drop-one SET seen = str_concat(seen, k) DELETE od EXTRACT od SET n += 0 END-EXTRACT END-PROCEDURE

PROCEDURE restart SET n = 0 POSITION od FIRST END-PROCEDURE

PROCEDURE refill
  EXTRACT od DELETE od NO-WARNINGS END-EXTRACT
  DO restart
  SET k = "k1" SET s = "s0" INSERT od
  SET k = "k2" SET s = "s0" INSERT od
  SET k = "k4" SET s = "s1" INSERT od
  POSITION od FIRST
END-PROCEDURE

PROCEDURE do-step
  SWITCH ASCII verb
    CASE "R1" DO refill
    CASE "q1" TRANSACTION ROLL-BACK UNLOCK od DO restart
    CASE "x1" UNLOCK od
    CASE "b1" TRANSACTION BEGIN ON ERROR DO fail END-ON
    CASE "t1" TRANSACTION COMMIT ON ERROR DO fail END-ON
    CASE "r1" TRANSACTION ROLL-BACK ON ERROR DO fail END-ON
    CASE "u1" SET n += 1 UPDATE od NO-WARNINGS ON ERROR DO fail END-ON
    CASE "m1" SET k = to-k SET s = to-s UPDATE od NO-WARNINGS ON ERROR DO fail END-ON
    CASE "d1" DELETE od NO-WARNINGS ON ERROR DO fail END-ON
    CASE "i1" SET k = to-k SET s = to-s INSERT od ON ERROR DO fail END-ON
    CASE "E1" EXTRACT od LOCK DO count-one END-EXTRACT DO restart
    CASE "E2" EXTRACT od ON INDEX 2 LOCK DO count-one END-EXTRACT DO restart
    CASE "Y1" EXTRACT od PREVIOUS LOCK DO count-one END-EXTRACT DO restart
    CASE "Y2" EXTRACT od ON INDEX 2 PREVIOUS LOCK DO count-one END-EXTRACT DO restart
    CASE "W1" SELECT * FROM od FOR UPDATE DETAIL DO count-one END-SELECT DO restart
    CASE "W2" SELECT * FROM od ORDER BY s FOR UPDATE DETAIL DO count-one END-SELECT DO restart
    CASE "V1" SELECT * FROM od ORDER BY k DESCENDING FOR UPDATE DETAIL DO count-one END-SELECT DO restart
    CASE "V2" SELECT * FROM od ORDER BY s DESCENDING FOR UPDATE DETAIL DO count-one END-SELECT DO restart
    CASE "O1" SELECT * FROM od ORDER BY n, k FOR UPDATE DETAIL DO count-one END-SELECT DO restart
    CASE "Z1" EXTRACT od LOCK DO drop-one END-EXTRACT DO restart
    CASE "H2" EXTRACT od ON INDEX 2 KEY IS to-s PREVIOUS SAME s LOCK DO count-one END-EXTRACT DO restart
    CASE "S2" EXTRACT od ON INDEX 2 KEY IS to-s NEXT SAME s LOCK DO count-one END-EXTRACT DO restart
)";
    // Six ways to read, each with and without a lock and by either index, make 24 cases.
    const std::pair<const char*, const char*> places[] = {
        {"g1", "KEY IS to-k"}, {"n1", "NEXT"}, {"p1", "NO-WARNINGS PREVIOUS"},
        {"f1", "FIRST"},       {"l1", "LAST"}, {"c1", "CURRENT"}};
    for (const auto& [verb, place] : places)
        for (const bool lock : {false, true})
            for (const char index : {'1', '2'}) {
                // A capital stands for a lock: 'n' less 0x20 is 'N', so the second index gives
                // "N2" and the statement GET od ON INDEX 2 NEXT LOCK.
                std::string name{lock ? static_cast<char>(verb[0] - 0x20) : verb[0], index}, clause = place;
                if (index == '2' && verb[0] == 'g') clause = "KEY IS to-s";
                source += "    CASE \"" + name + "\" GET od ON INDEX " + index + ' ' + clause +
                          (lock ? " LOCK" : "") + " ON ERROR DO fail END-ON\n";
            }
    // Failure and `seen` are cleared before each step, or an answer would repeat the error of an
    // earlier statement.
    return source + R"(
  END-SWITCH
END-PROCEDURE

PROCEDURE main
  OPEN steps READ-ONLY
  OPEN answers
  WHILE TRUE
    GET steps NEXT ON ERROR 110 EXIT END-ON
    SET failure = 0 SET seen = " "
    DO do-step
    INSERT answers
  END-WHILE
END-PROCEDURE
)";
}

namespace {

// What a program answers, or that it waits.
struct answer {
    // When this is set, the program has not answered yet and the other members mean nothing.
    bool waits = false;
    int failure = 0, k = 0, n = 0;
    std::string seen = {};
};

constexpr uid_t server_user = 65534;  // nobody

// A program at work. While it waits for a lock it sleeps by a clock of its own: the system tells the test,
// which wakes it.
class clerk {
  public:
    // Starts the program with pipes for statements and answers, and gets from it the descriptor
    // that tells of its sleeps. With `there` it reaches the file through a server, as another
    // user.
    explicit clerk(bool there) {
        int to[2], from[2], pass[2];
        // Closed on exec, so that a clerk started later doesn't inherit the writing end of this
        // one's input. With that still open somewhere, closing the input would not end the
        // program.
        if (pipe2(to, O_CLOEXEC) != 0 || pipe2(from, O_CLOEXEC) != 0 ||
            socketpair(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0, pass) != 0)
            std::abort();
        child = start_child([&] {
            dup2(to[0], 0);
            dup2(open("messages", O_WRONLY | O_CREAT | O_APPEND, 0666), 1);
            if (there) setenv("ZORSERVER", ("localhost:" + fs::current_path().string()).c_str(), 1);
            // The program opens its pipes by name, which takes permission as the new user, so they
            // change hands first. The group goes before the user, since afterwards the right to
            // change it is gone.
            if (there && (fchown(to[0], server_user, server_user) != 0 ||
                          fchown(from[1], server_user, server_user) != 0 || setgid(server_user) != 0 ||
                          setuid(server_user) != 0))
                return 98;
            // The filter outlasts the exec, but its descriptor is needed here, outside the process
            // that it watches.
            send_descriptor(pass[1], tell_of_sleeps());
            // Number 3 may belong to one of the descriptors opened above, which this closes. So it
            // comes after the last use of them.
            dup2(from[1], 3);
            execl((std::string(getenv("TALVEN")) + "/bin/zorspl").c_str(), "zorspl", "-b", "steps", nullptr);
            return 99;
        });
        // While this process held the writing end of the answers, the death of the program would
        // not show as a hang-up.
        close(to[0]);
        close(from[1]);
        input = file_descriptor(to[1]);
        output = file_descriptor(from[0]);
        sleeps = file_descriptor(receive_descriptor(pass[0]));
        close(pass[0]);
        close(pass[1]);
    }
    // Closing the input lets the program run to its end, and sleeps on the way are cut short until
    // it gets there. After a failure it may be waiting for a lock that nobody will release, so it
    // is killed.
    ~clerk() {
        input.close();
        if (testing::Test::HasFailure()) kill(child, SIGKILL);
        while (waits_for_lock()) let_go();
        const int status = wait_for(child);
        EXPECT_TRUE(testing::Test::HasFailure() || status == 0) << status;
    }
    clerk(const clerk&) = delete;
    clerk& operator=(const clerk&) = delete;

    // Sends a statement as the program's record of six characters: verb 'm', index 1 and key 5
    // become "m1k5s1", where the second key is 5 / 3 = 1. Use it only when the program isn't
    // waiting; one that waits needs `wake`.
    answer ask(const turn& what) {
        const std::string step{what.verb, static_cast<char>('0' + what.index),
                               'k',       static_cast<char>('0' + what.k),
                               's',       static_cast<char>('0' + what.k / 3)};
        if (write(input.get(), step.data(), step.size()) != static_cast<ssize_t>(step.size())) return lost();
        return listen();
    }
    // Ends the sleep at once, after which the program tries again. It may find the lock still
    // held, and then the answer is once more that it waits.
    answer wake() {
        let_go();
        return listen();
    }

  private:
    // The widths of failure, k, n and `seen` in the program's record of answers, 30 in all; they
    // must change together.
    static constexpr std::size_t answer_length = 5 + 2 + 3 + 20;
    pid_t child;
    file_descriptor input, output, sleeps;
    // The latest sleep that was reported. Its id is what a reply must name.
    seccomp_notif asleep{};

    static int tell_of_sleeps() {
        // Loads the number of the system call. If it is clock_nanosleep the next instruction hands
        // it to the listener; otherwise one instruction is skipped and the call goes ahead.
        sock_filter filter[] = {BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
                                BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_clock_nanosleep, 0, 1),
                                BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_USER_NOTIF),
                                BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW)};
        const sock_fprog program{std::size(filter), filter};
        // Without this the kernel refuses a filter from a process that lacks privileges, as this
        // one does once it has become another user.
        prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0);
        return static_cast<int>(
            syscall(SYS_seccomp, SECCOMP_SET_MODE_FILTER, SECCOMP_FILTER_FLAG_NEW_LISTENER, &program));
    }
    // The head points to the members beside it, so a message must stay where it was made: a copy
    // would still point into the first one.
    struct descriptor_message {
        char byte = 0;
        iovec data{&byte, 1};
        alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))] = {};
        msghdr head{nullptr, 0, &data, 1, control, sizeof control, 0};
    };
    // The kernel gives the receiver a descriptor of its own for the same open file; the number
    // alone would mean nothing in another process. The one byte of data is what the receiver
    // checks for.
    static void send_descriptor(int socket, int descriptor) {
        descriptor_message message;
        cmsghdr* const part = CMSG_FIRSTHDR(&message.head);
        *part = {CMSG_LEN(sizeof descriptor), SOL_SOCKET, SCM_RIGHTS};
        std::memcpy(CMSG_DATA(part), &descriptor, sizeof descriptor);
        sendmsg(socket, &message.head, 0);
    }
    // Returns -1 if nothing came with the message. The descriptor is closed on exec, so later
    // clerks don't inherit it.
    static int receive_descriptor(int socket) {
        descriptor_message message;
        int descriptor = -1;
        if (recvmsg(socket, &message.head, MSG_CMSG_CLOEXEC) == 1 && CMSG_FIRSTHDR(&message.head))
            std::memcpy(&descriptor, CMSG_DATA(CMSG_FIRSTHDR(&message.head)), sizeof descriptor);
        return descriptor;
    }

    // Reports what is left in the pipe and the program's messages. The pipe no longer blocks by
    // then, since a program that still runs might never write more; a read that fails counts as no
    // text.
    answer lost(std::string text = "") const {
        fcntl(output.get(), F_SETFL, O_NONBLOCK);
        std::string rest(2000, ' ');
        rest.resize(std::max<ssize_t>(read(output.get(), rest.data(), rest.size()), 0));
        ADD_FAILURE() << "no answer: " << text << rest << file_text("messages");
        return {};
    }
    // Without flags the sleep returns 0 at once, as if its time were over. With the flag to
    // continue, the kernel carries out the call as it was made.
    void let_go(std::uint32_t flags = 0) {
        seccomp_notif_resp reply{asleep.id, 0, 0, flags};
        ioctl(sleeps.get(), SECCOMP_IOCTL_NOTIF_SEND, &reply);
    }
    // Returns when it does, has answered or ends. It also sleeps where others are at work for a moment.
    bool waits_for_lock() {
        for (;;) {
            pollfd ends[] = {{output.get(), POLLIN, 0}, {sleeps.get(), POLLIN, 0}};
            poll(ends, 2, -1);
            // The answer is looked at first. Any event counts, a hang-up too, so a program that
            // has died ends the loop and the read that follows reports it.
            if (ends[0].revents != 0) return false;
            // The kernel takes only a structure full of zeros here, so what the last sleep left
            // must go.
            asleep = {};
            // The sleeper may have been killed since the poll; then there is nothing to receive
            // and the loop looks again.
            if (ioctl(sleeps.get(), SECCOMP_IOCTL_NOTIF_RECV, &asleep) != 0) continue;
            // The first argument is the clock. The monotonic one marks a wait for a lock; a sleep
            // by another clock is short and runs its course.
            if (asleep.data.args[0] == CLOCK_MONOTONIC) return true;
            let_go(SECCOMP_USER_NOTIF_FLAG_CONTINUE);
        }
    }
    answer listen() { return waits_for_lock() ? answer{.waits = true} : read_answer(); }
    // Takes "00000k2001k1k2", filled up with blanks, as failure 0, k 2, n 1 and "k1k2" seen. The
    // first character that is no digit must be at place 5, just behind the failure. A `seen` of
    // blanks becomes the empty string, which is what the model has.
    answer read_answer() const {
        std::string text(answer_length, ' ');
        if (read(output.get(), text.data(), text.size()) != answer_length ||
            text.find_first_not_of("0123456789") != 5)
            return lost(text);
        const std::string seen = text.substr(10);
        return {false, std::stoi(text.substr(0, 5)), text[6] - '0', std::stoi(text.substr(7, 3)),
                seen.substr(0, seen.find_last_not_of(' ') + 1)};
    }
};

}  // namespace

// "G2 d i9" and the like: a verb, a dash for the second index, a key.
static std::vector<turn> parse(const std::string& text) {
    std::vector<turn> turns;
    std::istringstream words(text);
    for (std::string word; words >> word;) {
        const bool second = word.size() > 1 && word[1] == '-';
        // "S-2" is verb S by the second index with key 2. In "d" or "N-" the last character is no
        // digit, so the key is 0.
        turns.push_back({word[0], second ? 2 : 1, std::isdigit(word.back()) ? word.back() - '0' : 0});
    }
    return turns;
}

static std::string random_program(std::mt19937& random) {
    // Statements that stand here twice are drawn twice as often.
    static constexpr std::string_view statements[] = {
        "g", "G", "G", "G-", "n", "N", "N-", "P",  "P-", "F", "F-", "L", "c",  "C",  "u",  "u", "m",
        "m", "d", "d", "i",  "i", "E", "E-", "S-", "W",  "V", "x",  "Y", "Y-", "W-", "V-", "O", "H-"};
    std::string text;
    // Half of the programs are one transaction: they begin with "b" and end with "t" or "r".
    // Between them come two to four statements.
    const bool works = random() % 2;
    if (works) text = "b ";
    for (auto left = 2 + random() % 3; left > 0; --left) {
        text += statements[random() % std::size(statements)];
        // Each gets a key from 1 to 9, also those that make no use of it.
        text += std::to_string(1 + random() % 9) + ' ';
    }
    return text + (!works ? "" : random() % 2 ? "t" : "r");
}

namespace {

// Holds the three programs at work, a model of the file, and a handle of the test's own to read
// the real one. The programs live through the whole test, so each order of turns must leave them
// without locks, transactions or a place in the file.
struct turns : logged_firm {
    // Two characters each for k and s, and three digits for n.
    static constexpr int record_length = 7;
    static constexpr is_key_desc keys[] = {{0, 1, {{0, 2, CHARTYPE}}}, {ISDUPS, 1, {{2, 2, CHARTYPE}}}};
    int own_handle = -1;
    // The models of the clerks point to this object. It may be given a new value, but must not be
    // moved or replaced by another.
    file_model file;
    std::unique_ptr<clerk> clerks[3];
    std::string story;
    int orders = 0;

    void start(bool there) {
        std::ofstream("steps.spl") << program_source();
        ASSERT_EQ(run("zorcmp -ln steps"), 0) << output;
        // The file must be there before the programs start, and is opened here for reading, with
        // locks only on request, so that comparing doesn't get in their way.
        ASSERT_EQ(iscreate("iod", record_length, keys, {.replaces = true}), 0);
        own_handle = isopen("iod", ISINPUT + ISMANULOCK);
        if (there) {
            static const own_network network;
            if (!network.ready) GTEST_SKIP() << "needs the super-user";
            std::ofstream(home + "/lib/zoruser", std::ios::app) << "nobody:9:E\n";
            ASSERT_EQ(run("chmod -R a+rwX .. && zorserver " + data), 0) << output;
        }
        for (auto& one : clerks) one = std::make_unique<clerk>(there);
    }
    // The programs end first, while the server can still answer them.
    void stop(bool there) {
        for (auto& one : clerks) one.reset();
        EXPECT_EQ(there ? run("zorserver -s") : 0, 0);
    }

    // Key 5 with n 2 is "k5s1002".
    static std::string text(const order_record& record) {
        return text_format("k%ds%d%03d", record.k, record.k / 3, record.n);
    }
    // Compares by record numbers as well as by content: a new record that took another number than
    // the model's is a difference.
    void compare_file() {
        std::map<std::int32_t, std::string> expected;
        for (const auto& [number, record] : file.records) expected[number] = text(record);
        std::map<std::int32_t, std::string> found;
        std::string record(record_length, ' ');
        isstart(own_handle, &keys[0], 0, nullptr, ISFIRST);
        while (isread(own_handle, record.data(), ISNEXT) == 0) found[isrecnum] = record;
        EXPECT_EQ(found, expected);
    }

    static bool is_expected(outcome expected, const answer& got) {
        // When either side waits, the other must too; there is no error to compare yet.
        if (got.waits || expected == outcome::waits) return got.waits == (expected == outcome::waits);
        // The program may get any of three errors for a record that isn't there, while the model
        // has only 112.
        const bool absent = got.failure >= 110 && got.failure <= 112;
        return static_cast<int>(expected) == (absent ? 112 : got.failure);
    }
    bool compare(const turn& what, const clerk_model& model, outcome expected, const answer& got) {
        story += text_format(" -> %s%d", got.waits ? "waits " : "", got.failure);
        EXPECT_TRUE(is_expected(expected, got)) << "expected " << static_cast<int>(expected);
        // After an error or a wait the fields are not compared; the outcome has been checked
        // above.
        if (expected != outcome::done || got.waits || got.failure != 0) return !HasFailure();
        // Setting the bit 0x20 turns 'G' into 'g', so reads with and without a lock are found
        // alike.
        const bool reads =
            std::string("gnpflc").find(static_cast<char>(what.verb | 0x20)) != std::string::npos;
        EXPECT_TRUE(!reads || order_record(got.k, got.n) == model.fields) << got.k << ' ' << got.n;
        EXPECT_EQ(got.seen,
                  std::string("esvwzyoh").find(static_cast<char>(what.verb | 0x20)) != std::string::npos
                      ? model.seen
                      : "");
        return !HasFailure();
    }

    // Each does his statements when it is his turn. False after a difference. In a rehearsal only the models
    // do: programs that have begun to wait can't be helped when all wait for each other.
    bool take_turns(const std::vector<std::vector<turn>>& work, const std::vector<int>& order,
                    bool rehearses = false) {
        // An order in which the models get stuck is left out: it counts as good, but isn't added
        // to `orders`.
        if (!rehearses && !take_turns(work, order, true)) return true;
        file = {};
        std::vector<clerk_model> models;
        for (std::size_t who = 0; who < work.size(); ++who) models.emplace_back(file, static_cast<int>(who));
        if (!rehearses) clerks[0]->ask({'R'});
        // The same three records that "R" has just put in the real file; they get the numbers 1, 2
        // and 3, so key 4 is record 3.
        for (const int k : {1, 2, 4}) file.put(static_cast<int>(file.records.size()) + 1, {k, 0});
        story.clear();
        orders += !rehearses;
        std::vector<std::size_t> done(work.size());
        std::vector<bool> waits(work.size());
        // Also for a clerk who gives up early. "q" takes back an open transaction, unlocks and
        // returns to the beginning of the file, as `finish` does in the model, so that the others
        // can go on and the next order finds nothing left over.
        const auto end = [&](std::size_t who) {
            done[who] = work[who].size();
            models[who].finish();
            if (!rehearses) clerks[who]->ask({'q'});
        };
        // Follows the chain of those who wait: if A needs B, B needs C and C needs A, it comes
        // back to A. It ends at the first who isn't waiting, since he can still let go.
        const auto waits_for_himself = [&](std::size_t who) {
            auto other = static_cast<std::size_t>(models[who].waits_for);
            while (waits[other] && other != who) other = static_cast<std::size_t>(models[other].waits_for);
            return other == who;
        };
        // One turn of a clerk: a new statement, or another try at the one that waits. The model
        // goes first, because its outcome decides whether the program may be asked at all.
        const auto go_on = [&](std::size_t who) {
            if (done[who] == work[who].size()) return true;
            const turn& what = work[who][done[who]];
            // A loop may have changed several records before it has to wait, so giving up needs
            // both the file and the clerk as they were.
            const file_model file_before = file;
            const clerk_model model_before = models[who];
            const outcome expected = models[who].step(what);
            story +=
                text_format("\n%c %c%d k%d", static_cast<char>('A' + who), what.verb, what.index, what.k);
            if (expected == outcome::waits && waits_for_himself(who)) {
                // He is already waiting inside his statement, and a program in that state can't be
                // told to do something else. The rehearsal finds such orders before a program is
                // stuck in one.
                if (waits[who]) return false;
                story += " gives up, since the others wait for him";
                // The program hasn't been given this statement yet, so undoing the step in the
                // models is enough before he ends.
                file = file_before;
                models[who] = model_before;
                end(who);
                return true;
            }
            const answer got = rehearses    ? answer{expected == outcome::waits, static_cast<int>(expected)}
                               : waits[who] ? clerks[who]->wake()
                                            : clerks[who]->ask(what);
            waits[who] = got.waits;
            if (!rehearses && !compare(what, models[who], expected, got)) return false;
            if (got.waits) return true;
            // An error ends his work, and the rest of his statements are not tried: if "d" fails
            // in "G2 d i9", there is no insert. After the last statement he ends as well, which
            // frees what others wait for.
            if (got.failure != 0 || ++done[who] == work[who].size()) end(who);
            return true;
        };
        for (const int who : order)
            if (!go_on(static_cast<std::size_t>(who))) return false;
        // A turn in which a clerk still waits finishes no statement, so the given order may run
        // out too early. From here they take turns in a circle until each has finished.
        for (bool all_done = false; !all_done;) {
            all_done = true;
            for (std::size_t who = 0; who < work.size(); ++who) {
                if (!go_on(who)) return false;
                all_done = all_done && done[who] == work[who].size();
            }
        }
        if (!rehearses) compare_file();
        return !HasFailure();
    }

    bool take_every_order(const std::string& one, const std::string& two) {
        const std::vector<std::vector<turn>> work{parse(one), parse(two)};
        // Starts in ascending order, which `next_permutation` needs to reach all of them. Three
        // statements against two begin as 0 0 0 1 1 and give 10 orders.
        std::vector<int> order(work[0].size(), 0);
        order.resize(work[0].size() + work[1].size(), 1);
        do {
            if (!take_turns(work, order)) {
                ADD_FAILURE() << '"' << one << "\" and \"" << two << "\":" << story;
                return false;
            }
        } while (std::ranges::next_permutation(order).found);
        return true;
    }
    bool take_random_order(std::mt19937& random) {
        std::vector<std::vector<turn>> work;
        std::vector<int> order;
        for (int who = 0; who < 3; ++who) {
            work.push_back(parse(random_program(random)));
            // Adds as many turns for this clerk as he has statements; shuffling then mixes the
            // three without changing those numbers.
            order.resize(order.size() + work.back().size(), who);
        }
        std::ranges::shuffle(order, random);
        if (take_turns(work, order)) return true;
        ADD_FAILURE() << "random order " << orders << ':' << story;
        return false;
    }
    // Starts from a file with two keys and no records, and lets the log lead to what is stored
    // now. Naming the records is enough to make their empty entry. The programs must have ended
    // before.
    void compare_log() const {
        stored_files at_start({});
        at_start.keys["iod"] = 2;
        at_start.records["iod"];
        EXPECT_EQ(log_model(at_start, log).differences(stored_files({"iod"})), "");
    }
};

// Each statement may meet what the other program has just done: its lock, another key, a new record under an
// old number, a change that is taken back.
constexpr std::pair<const char*, const char*> pairs[] = {
    {"G2 d i9", "g2 d"},
    {"G2 d i9", "g2 C u"},
    {"G2 m9 c u", "g2 c u"},
    {"b G2 m9 r", "G1 N N N"},
    {"b G4 d r", "L P P"},
    {"b G2 m5 r", "E"},
    {"G4 m3 N u", "E"},
    {"b G1 m8 t", "S-2"},
    {"b i3 G2 u r", "F- N- N- N-"},
    {"G2 m5 x", "Z"},
    {"b G2 m5 r", "Z"},
    {"b G2 m5 r", "W"},
    {"b G4 m0 r", "V"},
    {"b G1 m7 G2 m8 r", "E"},
    {"b G1 m7 G2 d r", "N N N N"},
    {"b G4 m0 r", "L P P P"},
    {"G1 m6 G4 u", "g4 m1 g1 d"},
    {"b G1 G2 u t", "b G2 G1 u t"},
    {"b V r", "F- n N-"},
    {"L m6", "V"},
    {"b G2 u G1 m5 t", "W"},
};

struct where_the_file_is : turns, testing::WithParamInterface<bool> {};

}  // namespace

TEST_P(where_the_file_is, every_order_of_two_programs_does_what_it_should) {
    ASSERT_NO_FATAL_FAILURE(start(GetParam()));
    // After the first difference nothing more is tried, since the programs and the models may no
    // longer agree on where they are.
    bool good = true;
    for (const auto& [one, two] : pairs) good = good && take_every_order(one, two);
    // The seed is fixed unless the setting changes it, so a random order that failed comes again
    // in the next run.
    std::mt19937 random(setting("TURNS_SEED", 1));
    for (int left = setting("TURNS_RANDOM", 300); good && left > 0; --left) good = take_random_order(random);
    stop(GetParam());
    compare_log();
    std::cout << orders << " orders\n";
}
INSTANTIATE_TEST_SUITE_P(here_and_on_a_server, where_the_file_is, testing::Bool());
