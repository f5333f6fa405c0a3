// The start, the output and the end of the list and report generators.
#include "enquiry/common/generator.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <utility>
#include <vector>

#include "compiler/clauses.h"
#include "display/display.h"
#include "display/process/notifications.h"
#include "enquiry/common/exit_status.h"
#include "language/compile_messages.h"
#include "language/error_file.h"
#include "language/scanner.h"
#include "language/screen_messages.h"
#include "lib/file_rights.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/site/settings.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"
#include "lib/values/value_format.h"
#include "spool/user_interface.h"

// Carries one run of a generator from its command line to its exit status. `start_generator` fills
// `generator`, and later steps branch on its form to work with either `sf` or `htm`. Every ending
// shown here passes through `leave`: `end_generator` calls it directly, while failures and signals
// reach it by way of `end_early`, which is installed as the `tidy_up` hook.
generator_run generator;
spool_ctx sf;
html_writer htm;

// Points to the caller's object, which must outlive the run. The messages and `end_early` read it,
// so `start_generator` sets it first.
static const generator_program* program;
static di_window* own_window;  // of a listing that is wider than the screen

// --- the end ---

[[noreturn]] static void leave(int status) {
    static bool is_leaving;  // a signal may come while the user is asked
    // A second entry skips the closing work and goes straight to `end_disp_int` and the exit, with
    // the newer status.
    if (!std::exchange(is_leaving, true)) {
        sf_allow_backout = false;
        close_spec(0);
        fin_sf(sf);
        close_err_file();
        if (errflg != 0 && _batched) err_print("\n");
        // Comes before the screen is cleared, so that the user can still read the errors.
        if (errflg != 0 && main_win) press_return(std_win);
        if (std_win) {
            dclear();
            drefresh();
        }
    }
    end_disp_int();
    std::exit(status);
}

// The libraries give a status above 0 for a signal only.
[[noreturn]] static void end_early(int status) {
    static bool was_told;
    // A status of -1 gets no message here, because the code that failed has shown its own. A
    // second signal is not announced again, but still goes on to `leave` with its number.
    if (status > 0 && !std::exchange(was_told, true)) {
        temp_timeout = seconds_to_read;
        dispmsg("*** %s %d ***", lang_trans(program->terminated), status);
    }
    leave(status);
}

void end_generator() {
    leave(error_status());
}

// --- the start ---

// Options are known in this order only.
static std::vector<std::string> read_options(std::vector<std::string> words) {
    // Looks at the first word only, so an option out of turn stays among the operands: `-c -b src
    // xtr` takes `-c` and leaves `-b` as the source.
    const auto take = [&words](std::string_view one, std::string_view other) {
        if (words.empty() || (words[0] != one && words[0] != other)) return false;
        words.erase(words.begin());
        return true;
    };
    if (take("-b", "-B")) _batched = 1;
    generator.check_only = take("-c", "-C");
    // Case tells these two apart, hence the same spelling twice. When both are given, the table
    // wins.
    if (take("-h", "-h")) generator.form = output_form::html_text;
    if (take("-H", "-H")) generator.form = output_form::html_table;
    if (generator.is_html()) _batched = 1;
    // A `-f` with nothing behind it is dropped, and the empty name then makes this a run by hand.
    if (take("-f", "-F") && !words.empty()) {
        generator.enquiry_name = words[0];
        words.erase(words.begin());
        if (!words.empty() && words[0].starts_with("-f")) {  // see `pass_source`
            // The number stands right behind the letter: `-f5` means descriptor 5.
            generator.enquiry.file = file_descriptor(std::atoi(words[0].c_str() + 2));
            words.erase(words.begin());
        }
    }
    return words;
}

static void take_operands(const std::vector<std::string>& operands) {
    if (operands.size() < 2 || operands.size() > (generator.is_html() ? 4 : 3)) {
        for (const char* line : program->usage)
            dispmsg("%s: %s %s", lang_trans(program->usage_word), generator.whoami.c_str(), line);
        // This must not return, since the operands are indexed below without another check.
        tidy_up(-1);
    }
    generator.source = operands[0];
    generator.extract = held_file(operands[1]);
    if (generator.enquiry_name.empty()) {  // it is run by hand, and on an extract that the runner has left
        // `open_section` takes this equality as the sign of a run by hand.
        generator.enquiry_name = generator.source;
        if (operands.size() > 2) narrow_new_files(mode_of_copy(generator.extract.path(), operands[2]));
    }
    // Two operands mean the screen even after `-h`. That option has set `_batched`, however, so
    // `choose_output` then refuses the run.
    if (operands.size() == 2) {
        generator.form = output_form::screen;
    } else if (generator.is_html()) {
        htm.path = operands[2];
        generator.format_file = operands.size() > 3 ? operands[3] : talvenlib + "html_format1.ini";
    } else {
        generator.form = output_form::spool_file;
        sf.path = operands[2];
        sf.flags |= sf_by_pages;
    }
}

// The order matters. Options are read before the display starts, because they decide on batch
// mode; the operands wait until after it, because a wrong number of them shows the usage. The
// hooks are set before the settings are read.
void start_generator(const generator_program& which, int argc, char** argv) {
    program = &which;
    generator.whoami = argv[0];
    const std::vector<std::string> operands = read_options({argv + 1, argv + argc});
    hooks.texts = which.texts;
    install_user_interface();
    hooks.tidy_up = end_early;
    get_talven();
    zor_ctrl();
    zor_user();
    end_tidily_on_signals();
    init_disp_int();
    take_operands(operands);
    narrow_new_files(mode_of_new_file());  // the runner's mask leaves what the records allow
    // With the name "sales", errors go to "sales.err" and the enquiry is looked for as
    // "sales.enq".
    gw_err_file = generator.enquiry_name;
    change_ext(gw_err_file, ".err");
    generator.enquiry.name = generator.enquiry_name;
    change_ext(generator.enquiry.name, ".enq");
    keep_messages_as_private_as(generator.enquiry.path());
    if (!_batched) {
        // On a screen of 24 lines `err_end` is at most 22; a smaller value stays.
        err_end = std::min(err_end, DISP_LINES - 2);
        show_reports_on_screen();
    }
}

int open_section() {
    const held_file source(generator.source);
    if (!source.file) return -1;
    // Done before `open_spec`, so the rights are settled before the source is compiled and can
    // give messages.
    if (generator.source == generator.enquiry_name) keep_messages_as_private_as(source.path());
    if (open_spec(source.path()) != 0) return -1;
    gw_source = generator.source;
    return 0;
}

// The enquiry's own words are the runner's, who has checked them and knows its parameters.
void skip_to_section() {
    gw_argc = gw_keep_parameters;
    // The current word is consumed before the next is read, so the loop stops with FORMAT, or the
    // end, still unconsumed.
    do {
        consume();
    } while (getword() != kw_format && wordid != w_end);
    gw_argc = gw_refuse_parameters;
    consume();
    take_is();
    // `getword` sets `wordid`, so both comparisons look at the same word.
    const bool has_section = getword() == kw_lst || wordid == kw_rpt;
    consume();
    // Everything up to the end is passed over, which leaves the caller nothing to compile.
    while (!has_section && wordid != w_end) {  // a web page in place of a spreadsheet
        getword();
        consume();
    }
}

void choose_output() {
    if (generator.is_html()) html_format(htm, generator.format_file);
    if (!generator.on_screen() || !_batched) return;
    dispmsg("%s", lang_trans(program->screen_in_batch));
    tidy_up(-1);
}

bool wants_output() {
    return !generator.check_only && errflg == 0;
}

std::string report_title() {
    // A quoted path such as "dir/sales" loses its opening quote with the directory; the closing
    // one is cut off below.
    std::string title =
        text_format("TALVEN SQL/%s - ", program->kind).append(base_name(generator.enquiry_name));
    while (title.ends_with('"')) title.pop_back();
    return title;
}

// --- the output ---

static const std::string& output_path() {
    return generator.is_html() ? htm.path : sf.path;
}

static di_window* listing_window(const std::string& title) {
    // Needs the final `sf.width`. A listing of 132 columns on a screen of 80 gets its own window,
    // as wide as the listing or `DISP_WCOLS`, whichever is less.
    if (sf.width <= DISP_COLS) return di_get_std_win(title);
    own_window =
        define_window(_curr_win, di_win_hidden, DISP_WLINES - 1, std::min(sf.width, DISP_WCOLS), 0, 0);
    if (!own_window || activate_window(own_window, title) < 0) {
        dispmsg("%s", lang_trans(program->no_window));
        tidy_up(-1);
    }
    return own_window;
}

void open_output(bool titled) {
    const std::string title = report_title();
    if (generator.on_screen()) {
        titled = sf_allow_backout = true;
        sf.margin = 0;
        sf.flags |= sf_view_only;
        if (sf_xml_reports() == 0 || !zorclient_mode)
            sf_window = listing_window(title);  // a terminal shows no XML
    }
    const di_text shown = titled ? di_text(title) : di_text();
    // Just one of the two writers is opened, and both give 0 for success.
    if ((generator.is_html() ? html(htm, shown) : spool(sf, shown)) == 0) return;
    dispmsg("%s '%s'", lang_trans(generator.is_html() ? program->no_html_file : program->no_spool_file),
            output_path().c_str());
    tidy_up(-1);
}

[[noreturn]] static void lose_output(int error) {
    dispmsg("%s '%s' (errno=%d)", lang_trans(common_text::cannot_write), output_path().c_str(), error);
    tidy_up(-1);
}

// The writer that is not in use keeps its error at 0, so both can be tested without asking for the
// form.
void check_output() {
    if (sf.write_error != 0) lose_output(sf.write_error);
    if (htm.write_error != 0) lose_output(htm.write_error);
}

void close_output() {
    // `errno` is read right after the closing call. `html_end` sets it to the first write error,
    // so an earlier failure is reported here too.
    if ((generator.is_html() ? html_end(htm) : fin_sf(sf)) != 0) lose_output(errno);
    if (own_window) destroy_window(std::exchange(own_window, nullptr));
}

// --- drill-down links ---

report_link& drill_link(std::string_view name, std::string_view drill_text) {
    const bool in_heading = sf.flags & sf_in_header;
    // The heading flag is part of the key: one name can have a link in the heading and another in
    // the body. `drill_text` counts only when the link is added; later calls get the link as it
    // was first made.
    report_link* const known = find_link(sf, name, in_heading);
    return known ? *known : add_link(sf, name, drill_text, in_heading);
}

std::string drill_value(const std::uint8_t* field, field_desc desc, column_type type) {
    std::string value = fmt_fld(field, desc, type);
    return strip_trail(value);
}
