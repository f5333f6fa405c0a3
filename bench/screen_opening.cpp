// Opening a form and a list, Find and paging, in a file of a thousand records and in one of a million. Fails
// when the large file takes more reads, twice the processor time, or 2 MB more private memory.
//   screen_opening [RECORDS]    with another size for the large file only the reads are compared
#include <algorithm>
#include <cstdio>
#include <fstream>
#include <limits>

#include "bench/clerk_screens.h"

namespace {

struct cost {
    long reads = 0;
    // Starts at the largest value so that the first visit replaces it in best_of.
    long microseconds = std::numeric_limits<long>::max();
    long private_kb = 0;
};

}  // namespace

// The first number in schedstat is the time spent on the processor, in nanoseconds. The process
// must still exist when this is read.
static long processor_microseconds(pid_t process) {
    long nanoseconds = 0;
    std::ifstream("/proc/" + std::to_string(process) + "/schedstat") >> nanoseconds;
    return nanoseconds / 1000;
}

static long private_kb(pid_t process) {
    std::ifstream status("/proc/" + std::to_string(process) + "/status");
    long size = 0;
    // Goes through the file word by word, and the number behind the label is in kB. Without the
    // label the result stays 0.
    for (std::string word; status >> word;)
        if (word == "RssAnon:") status >> size;
    return size;
}

// Types the keys and waits until the customer's number is on the screen. Where the word "Customer"
// is shown, " 516" is enough; elsewhere the firm must follow, as in " 516  Firm", so that another
// number can't end the wait early.
static void reach(terminal& user, const std::string& typed, int customer) {
    user.type(typed);
    user.wait_for(" " + std::to_string(customer) + (user.find("Customer").row < 0 ? "  Firm" : ""));
}

// Both files are searched in their middle.
static cost visit(const screen_program& site, const std::string& program, int records) {
    // One page moves the list by 16 customers and the form by one. With 1000 records the middle is
    // 500, so the first page down must show 516 or 501, and the tenth 660 or 510.
    const int page = program == "list" ? 16 : 1, middle = records / 2;
    // Counts left by an earlier visit must not be taken for those of this one.
    site.run("rm -f statistics");
    terminal user =
        site.start(program, {.environment = {{"ZORRUNSTATS", "statistics"}, {"ZORRUNSTATSLEVEL", "1"}}});
    user.wait_for("Correct");
    reach(user, "f" + std::to_string(middle) + keys::enter + keys::finish, middle + page);
    for (int pages = 2; pages <= 10; ++pages) reach(user, keys::finish, middle + pages * page);
    // These keys are sent without waiting for each page; the next `reach` waits for the result of
    // them all.
    for (int pages = 1; pages <= 15; ++pages) user.type(keys::page_up);
    reach(user, "f7" + keys::enter + keys::down + "c", 8);
    user.wait_until([&] { return user.cursor().row < 22; }, "the correction");

    // Taken before the program is told to end, since its entries in /proc vanish with it.
    cost used{.microseconds = processor_microseconds(user.process()),
              .private_kb = private_kb(user.process())};
    user.type(keys::cancel + keys::cancel);
    user.wait_for_end();
    // Adds up three counters from the line for "cust", after the program has ended. Without such a
    // line stol throws, which ends the benchmark.
    used.reads = std::stol(site.run("awk -F'|' '$3 == \"cust\" { print $4 + $5 + $6 }' statistics"));
    return used;
}

static cost best_of(int runs, const screen_program& site, const std::string& program, int records) {
    cost best;
    // Whole visits are compared by time alone, so the reads and the memory returned are those of
    // the fastest run, not the lowest of each.
    for (int run = 0; run < runs; ++run)
        best = std::min(best, visit(site, program, records),
                        [](const cost& a, const cost& b) { return a.microseconds < b.microseconds; });
    return best;
}

int main(int count, char** arguments) {
    // Any argument turns off the limits on time and memory, and one run is then enough.
    const bool timed = count < 2;
    const int few = 1000, many = timed ? 1000000 : std::stoi(arguments[1]), runs = timed ? 5 : 1;
    screen_program small_site, large_site;
    make_clerk_screens(small_site, few);
    make_clerk_screens(large_site, many);
    bool good = true;
    std::printf("%-6s %9s %7s %9s %11s\n", "", "records", "reads", "time, us", "private, kB");
    for (const char* program : {"form", "list"}) {
        const cost small = best_of(runs, small_site, program, few),
                   large = best_of(runs, large_site, program, many);
        for (const auto& [records, used] : {std::pair(few, small), std::pair(many, large)})
            std::printf("%-6s %9d %7ld %9ld %11ld\n", program, records, used.reads, used.microseconds,
                        used.private_kb);
        // The reads must be equal, not just no higher. Zero reads count as a failure, or two empty
        // measurements would pass as equal.
        good &= small.reads > 0 && large.reads == small.reads;
        if (timed)
            good &=
                large.microseconds <= 2 * small.microseconds && large.private_kb <= small.private_kb + 2048;
    }
    return good ? 0 : 1;
}
