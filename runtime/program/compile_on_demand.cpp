/*
 * Offers to compile a program whose table can't be used as it is, and hands the work to the
 * compiler as a child process. A request first needs a readable source and a writable place for
 * the table, then a yes from the user in a window that also tells the reason. Only a compiler that
 * ends with exit code 0 makes the result true. The language file of the current program follows
 * the same pattern, and is loaded at once when the extractor succeeds.
 */
#include "runtime/program/compile_on_demand.h"

#include <sys/wait.h>
#include <unistd.h>

#include <string>

#include "display/display.h"
#include "display/process/child_process.h"
#include "display/widgets/dialogs.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/text.h"
#include "runtime/program/runtime_texts.h"
#include "runtime/program/table_loader.h"
#include "runtime/screens/routine_windows.h"

static bool writable(const std::string& path) {
    return access(path.c_str(), R_OK | W_OK) == 0;
}

// The source to compile, or an empty text when there is none or the table could not be written.
static std::string source_of(const std::string& table, compile_reason reason) {
    std::string source = table;
    // An outdated or unusable table has its source beside it, since only the extension is changed;
    // for a missing one this name is just what the search starts from.
    change_ext(source, ".spl");
    if (reason == compile_reason::missing) {
        source = findfile(source, environment_text("ZORPATH"));
        if (source.empty()) return {};
        // The new table needs a writable directory: for "app/order.spl" that is "app/", for a name
        // without a slash the current one.
        const std::size_t slash = source.rfind('/');
        if (!writable(slash == std::string::npos ? "." : source.substr(0, slash + 1))) return {};
    } else if (!writable(table)) {
        return {};
    }
    return access(source.c_str(), R_OK) == 0 ? source : std::string();
}

// Such a program defines its objects by itself, though the dictionary may have them too: with that it would
// be refused.
static bool was_compiled_without_dictionary(const std::string& table) {
    const auto image = read_image(table);
    table_view view;
    if (!image || view_table(image->bytes, view) == table_status::not_a_table) return false;
    // The size is checked first because a file too short for the header has no such entry to read.
    // A header entry of 0 selects "-sn" instead of "-s".
    return image->bytes.size() >= op_header::size && get(image->bytes.data(), op_header::h_dict1) == 0;
}

static const char* reason_text(compile_reason reason) {
    switch (reason) {
        case compile_reason::unusable: return text_of(runtime_text::table_unusable);
        case compile_reason::outdated: return text_of(runtime_text::table_outdated);
        default: return text_of(runtime_text::table_missing);
    }
}

static bool user_agrees(const std::string& source, compile_reason reason) {
    // A batch run has nobody to ask, so nothing is compiled there.
    if (_batched) return false;
    need_ref_all = -1;
    di_window* const window = define_window(main_win, di_win_dialog, 23, 80, 0, 0);
    if (!window) return false;
    di_drop_typed_ahead();
    activate_window(window);
    disp_text(window, di_fld_bold, 0, 0, reason_text(reason));
    disp_text(window, di_fld_dim, 4, 0, "PROGRAM : ");
    disp_text(window, 0, 4, 10, source);
    const bool agreed = confirm_box(source, 0, text_of(runtime_text::compile_question), false, false) == 1;
    destroy_window(window);
    return agreed;
}

bool compile_on_demand(const std::string& table, compile_reason reason) {
    const std::string source = source_of(table, reason);
    if (source.empty() || !user_agrees(source, reason)) return false;
    tmp_end_disp_int();
    const std::string compiler = talvendir + "bin/zorcmp";
    const int status =
        fexecw(compiler, {compiler, was_compiled_without_dictionary(table) ? "-sn" : "-s", source});
    if (status == -1) {
        message("Can't execute TALVEN-4GL compiler");
        return false;
    }
    // Past the check for -1 this is a wait status, not an exit code, hence the macros. A compiler
    // killed by a signal ends the whole run, while one that merely fails lets the caller go on
    // with false.
    if (WIFSIGNALED(status)) {
        message("Compiler terminated with signal %d", WTERMSIG(status));
        tidy_up(-1);
    }
    return status == 0;
}

void compile_nls() {
    // Nothing is offered in a batch run, to a program without a system name in its header, or
    // where ZORLANGDIR is empty.
    if (_batched || table_text(get(head, op_header::h_sysname)).empty()) return;
    if (environment_text("ZORLANGDIR").empty()) return;
    disp_clear(nullptr);
    di_drop_typed_ahead();
    if (confirm_box(text_of(runtime_text::no_language_file), 0, text_of(runtime_text::make_language_file),
                    false, false) != 1)
        return;
    const std::string extractor = talvendir + "bin/zorcmpnls";
    if (run_child({extractor, prg->path}, DISP_LINES - 1, DISP_COLS, 0, 0, 0) == 0) load_nls();
}
