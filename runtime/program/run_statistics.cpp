/*
 * Measures what a run costs and appends it to one file as lines of fields separated by '|'.
 * `start_cpu_stats` stores the starting times in a block of the main program, and
 * `write_cpu_stats` takes the differences at the end, while the libraries are still loaded. Each
 * program is made current in turn, because the line builders read `prg`, `head` and `oi_tab`. A
 * negative level gives one compact line for the main program; from 0 on, it and each library get a
 * start and an end line, and levels 1, 2 and 3 add objects, screens and the environment. The
 * settings must be read before the first start, which already consults the level.
 */
#include "runtime/program/run_statistics.h"

#include <sys/times.h>
#include <unistd.h>

#include <algorithm>
#include <ctime>

#include "dbaccess/dbaccess.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/site/statistics_file.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"
#include "lib/values/dates.h"
#include "runtime/select/select.h"
#include "runtime/statements/statements.h"

std::string cpu_stats_file;
int run_stats_level = 0;

constexpr std::size_t longest_line = 2048;

// Processor times are in clock ticks. Those of the process's first program count from the process's start.
struct statistics {
    std::int64_t started = 0;
    std::clock_t clock = 0;
    std::clock_t user = 0, system = 0;
    std::clock_t children_user = 0, children_system = 0;
};

void read_statistics_settings() {
    // ZORRUNSTATS wins when both variables are set, and only then does ZORRUNSTATSLEVEL count.
    // Otherwise the level is -1, also when neither is set and the file name stays empty.
    cpu_stats_file = environment_text("ZORRUNSTATS");
    if (!cpu_stats_file.empty()) {
        run_stats_level = leading_number(environment_text("ZORRUNSTATSLEVEL"));
        return;
    }
    cpu_stats_file = environment_text("ZORCPUSTATS");
    run_stats_level = -1;
}

static void append(const std::string& line) {
    append_statistics(cpu_stats_file, std::string_view(line).substr(0, longest_line));
}

// --- the parts of a line ---

static const char* build_letter() {
    const int flags = get(head, op_header::h_flags);
    if (!(flags & op_header::source_known)) return "U";
    return flags & op_header::official ? "S" : "C";
}

// User, directory, kind of program, mode of the run, build and path.
static std::string identity() {
    return user_name + '|' + prg_main->directory + (prg == prg_main ? "|P|" : "|L|") +
           (_batched ? "B|" : "I|") + build_letter() + '|' + prg->path + '|';
}

static std::string parameters(std::size_t used) {
    const std::span<const std::string> words = prg_main->arguments;
    // The first word, the program's name, is left out; `!words.empty()` is 0 for an empty list, so
    // `subspan` stays in range. One byte is kept for the newline, and `std::min` keeps the
    // unsigned difference from wrapping: 200 bytes used leave 1847, 3000 leave 0.
    return parameter_fields(words.subspan(!words.empty()), longest_line - std::min(used + 1, longest_line));
}

static std::string counter_fields(const io_counters& counts) {
    return text_format("%d|%d|%d|%d|%d|%d", counts.gets, counts.reads, counts.positions, counts.inserts,
                       counts.updates, counts.deletes);
}

static bool any_counted(const io_counters& counts) {
    return (counts.gets | counts.reads | counts.positions | counts.inserts | counts.updates |
            counts.deletes) != 0;
}

// --- detail lines ---

static void write_objects(io_counters& total) {
    // The sums are made at every level, as the closing line needs them; only the object lines
    // depend on the level. `total` is added to and not cleared, so the caller passes a fresh one.
    for (const object_info& object : oi_tab) {
        const io_counters& counts = object.count;
        if (run_stats_level >= 1 && any_counted(counts))
            append(text_format("%d|1|", getpid()) + object.layout.name + '|' + counter_fields(counts) + '\n');
        total.gets += counts.gets;
        total.reads += counts.reads;
        total.positions += counts.positions;
        total.inserts += counts.inserts;
        total.updates += counts.updates;
        total.deletes += counts.deletes;
    }
}

static void write_screens() {
    for (const auto link : table_list(prg->table, get(head, op_header::h_screens), screen_rec::s_next)) {
        const std::string name(table_text(table_get(link, screen_rec::s_name)));
        const std::size_t number = table_get(link, screen_rec::s_number);
        if (name.empty() || name[0] == '~' || number >= prg->screens.size()) continue;
        const screen_counts& counts = prg->screens[number];
        if (counts.runs == 0) continue;
        append(text_format("%d|2|%s|%d|", getpid(), name.c_str(), counts.runs) + counter_fields(counts.io) +
               '\n');
    }
}

static void write_environment() {
    const std::string prefix = text_format("%d|3|", getpid());
    for (char** entry = environ; entry && *entry; ++entry) {
        std::string text = *entry;
        const std::size_t equals = text.find('=');
        if (equals != std::string::npos) {
            // `words` looks into `text`, so the check has to come before the replacement changes
            // it. Only the first '=' becomes a separator: `A=b=c` is written as `A|b=c`.
            const std::string_view words = text;
            if (is_secret_variable(words.substr(0, equals), words.substr(equals + 1)))
                text.replace(equals + 1, std::string::npos, "***");
            text[equals] = '|';
        }
        // Shortened here so that the cut in `append` can't take the newline. With a prefix of 7
        // bytes the text keeps at most 2036, and the line has 2044 with its newline.
        if (prefix.size() + text.size() + 5 > longest_line) text.resize(longest_line - 5 - prefix.size());
        append(prefix + text + '\n');
    }
}

// --- a program's lines ---

namespace {

struct processor_time {
    double user = 0, system = 0;
};

}  // namespace

// What this program used, without its children; its own caller hears what it must leave out.
static processor_time processor_seconds(const statistics& block) {
    // Processor time is known only for the process, so a library reports zeros and its share is
    // part of the main program's.
    if (prg != prg_main) return {};
    tms now{};
    times(&now);
    const std::clock_t user = now.tms_utime - block.user, system = now.tms_stime - block.system;
    // The caller is told the full time, with this program's own children in it, and those are
    // subtracted only from the result. If this program took 500 ticks and its child 200 of them,
    // the caller leaves out 500 and this line shows 300. As it adds to the caller's block, this
    // must run once for each run.
    if (prg_main->caller && prg_main->caller->run_statistics) {
        prg_main->caller->run_statistics->children_user += user;
        prg_main->caller->run_statistics->children_system += system;
    }
    return {seconds_of_ticks(user - block.children_user), seconds_of_ticks(system - block.children_system)};
}

static std::string compact_line(const statistics& block, const processor_time& used,
                                const io_counters& total) {
    tms unused{};
    // What `times` returns counts from an arbitrary point, so only the difference from the stored
    // value means anything.
    const double elapsed = seconds_of_ticks(times(&unused) - block.clock);
    return identity() + date_and_time_fields(block.started) +
           text_format("|%g|%g|%g|%d|%d|%d|%d|", elapsed, used.user, used.system, total.gets, total.inserts,
                       total.updates, total.deletes) +
           std::string(14, '|');
}

static std::string end_line(const processor_time& used, const io_counters& total) {
    return text_format("%d|E|", getpid()) + identity() + date_and_time_fields(ztime()) +
           text_format("|%g|%g|", used.user, used.system) + counter_fields(total) + '|';
}

static void write_run_stats() {
    if (!prg_main->run_statistics) return;
    const statistics& block = *prg_main->run_statistics;
    const processor_time used = processor_seconds(block);
    io_counters total;
    // It fills `total`, so it must come before the closing line is built.
    write_objects(total);
    if (run_stats_level >= 2) write_screens();
    if (run_stats_level >= 3) write_environment();
    std::string line = run_stats_level < 0 ? compact_line(block, used, total) : end_line(used, total);
    if (prg == prg_main) line += parameters(line.size());
    append(line + '\n');
}

static void write_start_line() {
    if (run_stats_level < 0) return;
    append(text_format("%d|S|", getpid()) + identity() +
           date_and_time_fields(prg_main->run_statistics->started) + '\n');
}

void start_cpu_stats() {
    auto block = std::make_shared<statistics>();
    tms now{};
    block->started = ztime();
    block->clock = times(&now);
    if (prg_main->caller) {
        block->user = now.tms_utime;
        block->system = now.tms_stime;
    }
    // The block must be in place before the start line is written, which takes its starting time
    // from there.
    prg_main->run_statistics = block;
    write_start_line();
}

// Needs `run_statistics` to be set, since `write_start_line` reads it unchecked, and has to run
// before `free_program` empties `loaded`. Selections and files are closed before any counter is
// read.
void write_cpu_stats() {
    sel_finish_all();
    close_all(true);
    // The compact form has no lines for libraries, so its counts cover the main program's objects
    // only. A library's start line is written here, too, with the starting time of the main
    // program.
    if (run_stats_level >= 0) {
        for (const auto& library : prg_main->loaded) {
            set_prg_ptrs(library.get());
            write_start_line();
            write_run_stats();
        }
    }
    set_prg_ptrs(prg_main);
    write_run_stats();
}
