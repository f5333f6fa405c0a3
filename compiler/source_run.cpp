// One source: preprocess, compile, write the table.
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>

#include "compiler/compiler.h"
#include "compiler/definitions/objects.h"
#include "compiler/driver.h"
#include "display/process/child_process.h"
#include "language/compile_messages.h"
#include "language/error_file.h"
#include "language/scanner.h"
#include "lib/ascii.h"
#include "lib/file_rights.h"
#include "lib/held_file.h"
#include "lib/new_file.h"
#include "lib/rightful_names.h"
#include "lib/site/paths.h"
#include "lib/site/release.h"
#include "lib/text.h"

// With the output directory out, src/a.spl gives out/a.op6 and out/a.err; without one both stay
// beside the source. A name without a slash is kept whole, as npos + 1 is 0.
source_paths paths_of(const std::string& source) {
    std::string base = source;
    if (const std::string& directory = cmp_options.output_directory; !directory.empty()) {
        base = source.substr(source.find_last_of('/') + 1);
        base.insert(0, directory.ends_with('/') || directory.ends_with('\\') ? directory : directory + '/');
    }
    source_paths paths{base, base};
    change_ext(paths.table, ".op6");
    change_ext(paths.errors, ".err");
    return paths;
}

// A program of the system with its output in a window, or on standard output in line mode: its exit status.
static int run_tool(const std::vector<std::string>& arguments) {
    if (access(arguments[0].c_str(), X_OK) != 0) {
        show_report(text_format("Can't run '%s' (err=%d)", arguments[0].c_str(), errno));
        return -1;
    }
    // What is still buffered here must get out before the tool writes, or it would appear after
    // the tool's output.
    std::fflush(stdout);
    const int status = cmp_options.use_disp_int ? run_child(arguments, DISP_LINES - 4, DISP_COLS, 3, 0, 0)
                                                : fexecw(arguments[0], arguments);
    // A tool that was ended by a signal gives -1, like one that couldn't be run, so callers need
    // only compare with 0.
    return status >= 0 && WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

// --- preprocessing ---

// Macros by which sources tell the releases apart.
static std::vector<std::string> release_macros() {
    // The word is expected at offset 16 and takes 8 characters, so the digits start at 24. A
    // mismatch is reported, but the digits are still taken from there.
    std::string_view text(release);
    if (text.substr(16, 8) != "Release ") show_report("Can't determine TALVEN-4GL release number");
    text.remove_prefix(24);
    const std::string major(take_digits(text));
    std::string minor;
    if (text.starts_with('.')) {
        text.remove_prefix(1);
        minor = take_digits(text);
    }
    // If the digits read 7.25, the macros are =72, with just the first digit of the minor number,
    // then _7, _7_25 and the fixed _4 and _5.
    const std::string macro = "-DTALVEN_RELEASE";
    return {macro + "=" + major + minor.substr(0, 1), macro + "_" + major,
            macro + "_" + major + (minor.empty() ? "" : "_" + minor), macro + "_4", macro + "_5"};
}

static void show_include_directories() {
    if (cmp_options.include_directories.empty()) return;
    show_informational("Custom include path:");
    for (const std::string& directory : cmp_options.include_directories) show_informational("  " + directory);
    if (include_directories_ignored)
        show_informational("Too many include directories specified, some have been ignored");
}

// The temporary name is made for the first source that needs it and used again for later ones; the
// file itself is removed after each.
std::string preprocessed;
static held_file held_source{"", {}};  // what is compiled, whatever has its name by now

bool preprocess(const source_paths& paths) {
    held_source = held_file(filename);
    keep_messages_as_private_as(held_source.path());
    std::vector<std::string> arguments = release_macros();
    // Goes in front of the macros because run_tool executes the first argument.
    arguments.insert(arguments.begin(), {talvendir + "bin/zorpp", pass_source(held_source)});
    for (const std::string& directory : cmp_options.include_directories)
        arguments.push_back("-I" + directory);
    // The error path belongs to -o; the last argument is the text that compile_text opens
    // afterwards.
    arguments.insert(arguments.end(), {"-o", paths.errors, filename, preprocessed});
    show_include_directories();
    if (run_tool(arguments) == 0) return true;
    show_report("Errors during preprocessing");
    return false;
}

// --- compiling ---

static void translate_texts(const std::string& table) {
    // Runs only with both variables set. A failure is reported but leaves errflg alone, so the
    // source still counts as compiled.
    if (environment_text("ZORLANGUAGE").empty() || environment_text("ZORLANGDIR").empty()) return;
    if (run_tool({talvenbin + "zorcmpnls", table}) != 0) show_report("Errors during NLS processing");
}

static void compile_text(const source_paths& paths) {
    if (open_spec(preprocessed) != 0) {
        show_report(text_format("Can't open '%s' (err=%d)", preprocessed.c_str(), errno));
        errflg = -1;
        return;
    }
    // The scanner reads the temporary file, so the name of the real source is set here.
    gw_source = '"' + filename + '"';
    compiling_source = true;
    try {
        parse();
        // This check may itself raise errflg, which is why it is tested again before anything is
        // written.
        if (errflg == 0) check_file_names();
        close_spec(0);
        if (errflg == 0 && !cmp_options.test_compile) {
            register_program();
            // Lives to the end of the block, so it covers the table and also the files that
            // translate_texts has made.
            const narrower_mask mask(mode_of_copy(held_source.path(), behind_links(paths.table)));
            write_optable(paths.table, held_source.path());
            translate_texts(paths.table);
        }
    } catch (const source_abandoned&) {
        // When the exception leaves parse, the close_spec above has been skipped.
        close_spec(0);
    }
    compiling_source = false;
}

void compile_source(const std::string& source) {
    // These globals still hold the state of the previous source, so they are reset before anything
    // can report an error.
    opt_version = oldest_table_version;
    errflg = 0;
    error_cnt = 0;
    filename = source;
    change_ext(filename, ".spl");
    close_err_file();
    gw_err_file.clear();
    gw_source.clear();
    lineno = prev_lineno = 0;
    show_title();
    if (access(filename.c_str(), F_OK) != 0) {
        err_msg("Can't open source file", filename);
        return;
    }
    const source_paths paths = paths_of(filename);
    // Messages of an earlier run must not remain beside a source that now compiles without any.
    unlink_rightly_named(paths.errors);
    gw_err_file = paths.errors;
    if (preprocessed.empty() && get_tmp_name(preprocessed) != 0) {
        show_report(
            text_format("Can't make a temporary file in '%s' (err=%d)", get_tmp_dir().c_str(), errno));
        errflg = -1;
        error_cnt = 1;
        return;
    }
    if (preprocess(paths))
        compile_text(paths);
    else
        errflg = -1;
    // Done after success and failure alike; the name stays in preprocessed for the next source.
    unlink(preprocessed.c_str());
    // A failed preprocessing or an unopened file sets errflg without counting an error, so the
    // count is raised to 1 to agree with it.
    if (errflg != 0 && error_cnt == 0) error_cnt = 1;
}
