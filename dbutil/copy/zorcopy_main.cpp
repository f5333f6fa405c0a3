// zorcopy: its start, what it refuses, and the copy of one file. See copy_run.h and
// docs/operator/moving_data.md.
#include <sys/stat.h>

#include <new>
#include <optional>
#include <utility>

#include "dbaccess/dbaccess.h"
#include "dbaccess/dictionary/dictionary.h"
#include "dbaccess/log/trans_log.h"
#include "dbaccess/remote/server_link.h"
#include "dbutil/copy/children.h"
#include "dbutil/copy/copy_run.h"
#include "dbutil/copy/record_copy.h"
#include "dbutil/copy/versions.h"
#include "display/display.h"
#include "lib/program_hooks.h"
#include "lib/site/given_names.h"
#include "lib/site/paths.h"
#include "lib/site/session_table.h"
#include "lib/site/settings.h"
#include "lib/site/user_registration.h"
#include "lib/standard_files.h"
#include "spool/user_interface.h"

using namespace zorcopy;

[[noreturn]] static void refuse(tx reason) {
    mess("%s", text_of(reason));
    end_run(level_error);
}

// Each text takes two rows. One that fits leaves its second row empty; a longer one is broken at
// its last blank, which then indents the rest. On 80 columns the line with [num-procs] has 81
// characters, so [objects] moves to the row below.
[[noreturn]] static void show_usage() {
    disp_clear(std_win);
    int row = 0;
    for (const std::string_view line :
         {text_of(tx::copy_usage), "zorcopy [-d dict] [-w dir] [-c <n>] [-rstmnNpb] [-] <source> [-] <dest>",
          "zorcopy [-d dict] [-w dir] [-c <n>] [-tspvb] [-u|y|Y|i|x|l] [num-procs] [objects]",
          "zorcopy [-d dict] [-w dir] [-c <n>] -z [src-dir] dest-dir"}) {
        const bool fits = _batched || line.size() <= std_win->width;
        const std::size_t end = fits ? line.size() : line.rfind(' ');
        disp_text(std_win, 0, row++, 0, line.substr(0, end));
        disp_text(std_win, 0, row++, 0, line.substr(end));
    }
    settings.dontstop = pausing::always;
    end_run(level_error);
}

[[noreturn]] static void refuse_while_logging() {
    disp_text(std_win, 0, 7, 32, text_of(tx::error_heading));
    disp_box(std_win, 0, 9, 5, 9, 69);
    int row = 11;
    for (const tx line : {tx::logging_1, tx::logging_2, tx::logging_3, tx::logging_4, tx::logging_5})
        disp_text(std_win, 0, row++, 9, text_of(line));
    end_run(level_error);
}

// --- one file

namespace {

// An object, or behind a "-" a flat file.
struct named_side {
    std::string object;
    // Filled only when the object is "-".
    std::string flat_file;

    bool is_flat() const { return object == "-"; }
    std::string name() const { return as_it_stands(flat_file); }  // a shell's *.csv may have found it
    // Points into this side, so it holds only as long as the side lives and is not changed.
    const char* shown() const { return (is_flat() ? flat_file : object).c_str(); }
};

}  // namespace

// Takes its words off the front of the arguments, so a second call goes on where the first one
// stopped. From "orders - out.csv" the first call takes orders, the second "-" and out.csv. If a
// word is missing, the usage is shown and the run ends.
static named_side take_side(std::vector<std::string>& arguments) {
    constexpr std::size_t longest_name = 30;
    const auto take = [&] {
        if (arguments.empty()) show_usage();
        const std::string word = arguments.front();
        arguments.erase(arguments.begin());
        return word;
    };
    // Only the object's name is cut to 30 characters; the name of a flat file is kept whole.
    named_side side{take().substr(0, longest_name), {}};
    if (side.is_flat()) side.flat_file = take();
    return side;
}

// At least one side must be an object, which copy_one_file sees to before it calls this.
static std::optional<copy_plan> plan_copy(const named_side& from, const named_side& to) {
    std::optional<copy_side> source, destination;
    if (!from.is_flat()) source = load_obj(from.object, direction::source);
    if (!to.is_flat()) destination = load_obj(to.object, direction::destination);
    // Tested after both loads, so that the troubles of both sides are told in one run. The
    // optionals are used below without a further test, so a load that fails must have set this
    // mark.
    if (troubles.fatal) return std::nullopt;
    if (from.is_flat()) return link_extern(std::move(*destination), from.name(), direction::source);
    if (to.is_flat()) return link_extern(std::move(*source), to.name(), direction::destination);
    return join(std::move(*source), std::move(*destination));
}

[[noreturn]] static void copy_one_file(std::vector<std::string>& arguments) {
    // The first declarator is evaluated before the second, so the source gets the first words.
    const named_side from = take_side(arguments), to = take_side(arguments);
    if (!arguments.empty()) show_usage();
    // A flat file as the destination is allowed here, as no object's file is written then.
    if (!to.is_flat() && tr_permanent()) {
        message("%s", text_of(tx::not_with_logging));
        end_run(level_error);
    }
    show_heading(tx::file_copy);
    mess("%s%s", text_of(from.is_flat() ? tx::flat_source : tx::source), from.shown());
    mess("%s%s", text_of(to.is_flat() ? tx::flat_destination : tx::destination), to.shown());
    blank_line();
    // This also refuses a copy from flat file to flat file, because both objects are "-" then.
    // Names were cut before, so two that differ only behind the 30th character count as equal.
    if (from.object == to.object) refuse(tx::must_differ);
    open_dict(settings.dict, true);
    std::optional<copy_plan> plan = plan_copy(from, to);
    close_dict();
    if (troubles.fatal) refuse(tx::cannot_copy);
    // The plan is there: plan_copy returns none only with a fatal trouble, which has ended the run
    // above.
    end_run(copy_file(*plan) == copy_result::not_begun ? level_error : level_clean);
}

// --- the start

static void install_hooks() {
    install_user_interface();
    db_install_hooks();
    // Set behind the two general installations, so that these values stand whatever those have put
    // there.
    hooks.texts = utility_texts;
    hooks.tidy_up = end_run;
    hooks.miscerror = [](const std::string& text) {
        mess("%s (%s)", text_of(tx::unexpected_call), text.c_str());
        end_run(level_error);
    };
    // The dictionary files that the copies read: definitions, fields, layouts and keys. It has to
    // be set before the first open_dict.
    to_open = dict_opens_objects | dict_opens_fields | dict_opens_records | dict_opens_keys;
}

// The options come first: they tell whether there is a terminal for what the other steps may have to say.
[[noreturn]] static void run(const std::string& program, std::vector<std::string> arguments) {
    // A mistake in the options is only remembered here, since show_usage needs the display that is
    // started next.
    const bool understood = read_settings(program, arguments);
    start_display();
    zor_ctrl();
    zor_user();
    // takes_part later compares the files of objects with this directory.
    home = current_directory();
    zor_utab(program, home);
    zor_db();
    conn_server();
    if (use_network != 0) refuse(tx::not_over_network);
    if (!understood) show_usage();
    // Without print_format, find_old_version would look for an .idx and not for the plain name.
    if (settings.loadrdbms == loading::from_plain_names && !settings.print_format) refuse(tx::i_needs_p);
    if (settings.is_bulk()) {
        if (tr_permanent()) refuse_while_logging();
        // Takes the number off the arguments, so that only names of objects go on to new_version,
        // which does not return.
        take_number_of_children(arguments);
        new_version(arguments);
    }
    if (settings.copy_data_area) refuse(tx::z_needs_rdbms);
    copy_one_file(arguments);
}

int main(int argc, char** argv) {
    fill_standard_files();
    install_hooks();
    catch_signals();
    try {
        run(argv[0], {argv + 1, argv + argc});
    } catch (const stopped& stop) {
        // Children may still be copying when a signal ends the walk; they are waited for before
        // the run ends.
        wait_for_zorcopys(true);
        allow_input_again(stop.signal_number);
        blank_line();
        mess("%s %d", text_of(tx::aborted), stop.signal_number);
    } catch (const std::bad_alloc&) {
        mess("%s", text_of(tx::no_memory));
    }
    // Reached only from the handlers above, since run never returns.
    end_run(level_error);
}
