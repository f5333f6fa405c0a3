// Runs both programs on an xterm and counts the bytes of each step. Fails when a step costs more than 1.2
// times what it costs with ncurses.
#include <cstdio>
#include <iterator>

#include "tests/support/terminal_harness.h"

namespace {

const struct {
    const char* keys;
    const char* name;  // null: not compared
} steps[] = {
    {"f", "form of 18 fields"},
    {"e", "first field is entered"},
    {"x", "one typed character"},
    {"\r", "next field"},
    {"\r", nullptr},
    {"r", "new record in ten fields"},
    {"m", "menu box opens"},
    {"c", "menu box closes"},
    {"l", "list of 16 lines"},
    {"s", "list scrolls by one"},
};
constexpr int step_count = std::size(steps);

// A step is over when the program has been silent for a while.
void measure(const char* program, std::size_t (&bytes)[step_count]) {
    terminal line({program}, {.term = "xterm"});
    line.wait_for("ready");
    line.wait_for_silence();
    for (int i = 0; i < step_count; i++) {
        std::size_t before = line.bytes().size();
        line.type(steps[i].keys);
        if (steps[i].name) line.wait_until([&] { return line.bytes().size() > before; }, steps[i].name);
        line.wait_for_silence();
        bytes[i] = line.bytes().size() - before;
    }
    line.type("q");
    line.wait_for_end();
}

}  // namespace

int main() {
    std::size_t own[step_count], other[step_count];
    measure(own_program, own);
    measure(ncurses_program, other);
    int status = 0;
    std::printf("%-26s %8s %8s\n", "bytes sent", "ncurses", "here");
    for (int i = 0; i < step_count; i++) {
        if (!steps[i].name) continue;
        bool more = own[i] * 10 > other[i] * 12;
        std::printf("%-26s %8zu %8zu%s\n", steps[i].name, other[i], own[i], more ? "  too many" : "");
        if (more) status = 1;
    }
    return status;
}
