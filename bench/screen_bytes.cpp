// Runs the same screens on an xterm, drawn by this system and with ncurses, and counts the bytes of each
// step. Fails when a step costs more than 1.2 times what it costs with ncurses.
#include <cstdio>

#include "bench/clerk_screens.h"

namespace {

struct step {
    std::string keys;
    const char* name;  // null: not compared
};

}  // namespace

// A step is over when the program has been silent for a while.
static std::size_t bytes_of(terminal& line, const step& step) {
    const std::size_t before = line.bytes().size();
    line.type(step.keys);
    if (step.name) line.wait_until([&] { return line.bytes().size() > before; }, step.name);
    line.wait_for_silence();
    return line.bytes().size() - before;
}

static bool compare(terminal own, terminal other, const std::string& ready,
                    std::initializer_list<step> steps) {
    for (terminal* line : {&own, &other}) {
        line->wait_for(ready);
        line->wait_for_silence();
    }
    bool good = true;
    for (const step& step : steps) {
        const std::size_t here = bytes_of(own, step), there = bytes_of(other, step);
        if (!step.name) continue;
        const bool more = here * 10 > there * 12;
        std::printf("%-26s %8zu %8zu%s\n", step.name, there, here, more ? "  too many" : "");
        good &= !more;
        if (own.screen() == other.screen()) continue;
        std::printf("The screens differ:\n%s%s", other.screen().c_str(), own.screen().c_str());
        good = false;
    }
    return good;
}

int main() {
    std::printf("%-26s %8s %8s\n", "bytes sent", "ncurses", "here");
    bool good = compare(terminal({own_program}), terminal({ncurses_program}), "ready",
                        {{"f", "form of 18 fields"},
                         {"e", "first field is entered"},
                         {"x", "one typed character"},
                         {"\r", "next field"},
                         {"\r", nullptr},
                         {"r", "new record in ten fields"},
                         {"m", "menu box opens"},
                         {"c", "menu box closes"},
                         {"l", "list of 16 lines"},
                         {"s", "list scrolls by one"}});

    screen_program site;
    make_clerk_screens(site, 100);
    good &= compare(site.start("form"), terminal({clerk_ncurses_program, "form"}), "Correct",
                    {{keys::down, "4GL: next record"},
                     {"c\r", nullptr},
                     {"\r", "4GL: next field"},
                     {"x", "4GL: one typed character"}});
    // The page down brings the marker to the last line.
    good &= compare(site.start("list"), terminal({clerk_ncurses_program, "list"}), "Correct",
                    {{keys::finish, nullptr}, {keys::down, "4GL: list scrolls by one"}});
    return good ? 0 : 1;
}
