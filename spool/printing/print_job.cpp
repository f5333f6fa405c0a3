// Start and end of print jobs, and which of them is current.
//
// 1. A job holds its output open to its end: by its path, another file could be there meanwhile.
// 2. A job removes the print file that it made and the lock file that it holds, and no others.
// 3. What prepares the printer is sent before pages are skipped, what resets it after that has stopped.
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <list>
#include <thread>
#include <utility>

#include "curses/pass_through.h"
#include "curses/terminfo.h"
#include "lib/letter_case.h"
#include "lib/program_hooks.h"
#include "lib/rightful_names.h"
#include "lib/site/capability_file.h"
#include "lib/site/paths.h"
#include "spool/printing/device_lock.h"
#include "spool/printing/internal.h"

// Takes a print job from the printer's name to its closed output. print_set_ex loads the printer's
// entry, opens a print file, a device or the terminal's own printer (known later by its empty
// path), and sends the setup text. Report text then comes through functions that ask running_job
// for the job. print_end sends the reset text, runs the spooler on a print file and releases
// everything; print_abort releases it after a failure. All work on the current context, so a
// second job can stand beside the first only after print_save_pc.
constexpr int usual_buffer_size = 512;

static print_pc built_in;
static std::list<print_pc> saved;
static print_pc* current = nullptr;

print_pc& current_or_built_in() {
    if (!current) current = &built_in;
    return *current;
}

// A job that has ended or failed gives null too, so later output calls return early.
print_pc* running_job() {
    return current && current->running ? current : nullptr;
}

// Harmless when repeated: owns_file is cleared as it is read, and only a held lock's file is
// removed. The lock goes last, so that nobody gets the device while this output is open. The path
// stays, for later messages.
static void release(print_pc& job) {
    job.running = false;
    job.output.close();
    job.forms.close();
    job.buffer.clear();
    if (std::exchange(job.owns_file, false)) unlink(job.path.c_str());
    release_device_lock(job.lock, job.printer.lock);
}

static void show_write_error(const print_pc& job) {
    format_message2("Error writing to print file/device '%s' (errno=%d)", job.path.c_str(), errno);
}

// Gives -1 in every case, so that callers can return it directly. errno is put back twice, as both
// the release and the message may change it.
int print_abort(bool with_message) {
    if (!current) return -1;
    const int error = errno;
    current->abandoned = true;
    release(*current);  // first: the user may look at the message for long
    errno = error;
    if (with_message) show_write_error(*current);
    errno = error;
    return -1;
}

// --- The start ---

// "slave" may be a printer of the list, to give it a type.
static bool names_no_printer(const std::string& name) {
    return name.empty() || name == "zorclient" || (name == "slave" && !has_cap_entry(name, "lib/printers"));
}

static bool choose_printer(print_pc& job, const std::string& name, std::string_view other_type) {
    std::string type;
    if (names_no_printer(name)) {
        type = environment_text("ZORSLAVE");
    } else {
        if (printers(name) != 0) return false;
        type = job.printer.type.empty() ? "dumb" : lower_case(job.printer.type);
        // With an empty device, open_output turns to the terminal's printer, as it does for a job
        // without a printer's name.
        if (is_terminal_printer(job.printer.dev)) job.printer.dev.clear();
    }
    if (!other_type.empty()) type = other_type;
    return type.empty() || printcap(type) == 0;
}

static bool failed(const char* what, const std::string& path) {
    format_message2("%s '%s' (errno=%d)", what, path.c_str(), errno);
    return false;
}

// A spooler that reads the file later couldn't enter this process's private directory.
static bool create_print_file(print_pc& job) {
    if (get_tmp_name_ext(job.path, job.printer.leave ? get_tmp_dir() : "", "", false) != 0) {
        format_message2("Can't get temp. spool name (errno=%d)", errno);
        return false;
    }
    job.output = file_descriptor(job.path, O_WRONLY | O_CREAT | O_EXCL);
    job.owns_file = static_cast<bool>(job.output);
    return job.output || failed("Can't create", job.path);
}

// A pipe waits for its reader, but no longer than a printer that is in use: the program may hold locks.
static file_descriptor open_for_job(const std::string& path, int flags) {
    constexpr int checks = 5;
    std::error_code ignored;
    if (!std::filesystem::is_fifo(path, ignored)) return file_descriptor(path, flags);
    file_descriptor pipe;
    // Without a reader, a non-blocking open for writing fails with ENXIO. That allows six tries
    // with five pauses between them; any other error ends the loop at once.
    for (int i = 0; !(pipe = file_descriptor(path, flags | O_NONBLOCK)) && errno == ENXIO && i < checks; ++i)
        std::this_thread::sleep_for(device_lock_pause);
    // From now on a full pipe makes writes wait, where they would fail with EAGAIN.
    if (pipe) fcntl(pipe.get(), F_SETFL, flags);
    return pipe;
}

// No colleague's link leads what is printed into a file of its user's. A pipe may well be somebody else's: a
// spooler's.
static bool open_to_add(print_pc& job) {
    job.output = open_for_job(job.path, O_WRONLY | O_APPEND | O_NOCTTY);
    // Asked of the open descriptor, so that the answer is about the very file that will be
    // written.
    if (!job.output || is_rightly_named(job.output.get(), job.path)) return static_cast<bool>(job.output);
    job.output.close();
    errno = EACCES;
    return false;
}

static bool open_device(print_pc& job, const std::string& name) {
    if (!job.printer.lock.empty()) {
        job.lock = lock_device(name, job.printer);
        if (!job.lock) return false;
    }
    job.path = job.printer.dev;
    return open_to_add(job) || failed("Can't open printer device", job.path);
}

static bool open_output(print_pc& job, const std::string& name, std::string_view form_type) {
    const printer_entry& printer = job.printer;
    if (!printer.sysname && printer.dev.empty()) {
        if (slave_on()) return true;
        errno = ENODEV;
        return failed("Can't open printer device", "slave");
    }
    if (!printer.no_form_type && !stationery_is_loaded(printer.sysname.value_or(printer.dev), form_type))
        return false;
    return printer.sysname ? create_print_file(job) : open_device(job, name);
}

static void set_line_drawing(print_pc& job) {
    job.line_drawing.fill('+');
    // Pairs of a letter and its printed character, of which later ones win. Without acs, q is '-',
    // x is '|' and the corners stay '+'; an acs of "q=" makes q '='. An odd letter at the end is
    // ignored.
    const std::string pairs = "Q-o-q-s-X|x|`*~." + job.cap.acs;
    for (std::size_t at = 0; at + 1 < pairs.size(); at += 2) {
        const auto letter = static_cast<unsigned char>(pairs[at]);
        if (letter < job.line_drawing.size()) job.line_drawing[letter] = pairs[at + 1];
    }
}

static bool prepare_printer(print_pc& job, const print_options& options) {
    // A negative depth stays only if the printer has no default length; print_out_lf then ends a
    // page after that many lines, 60 for -60.
    job.depth = options.depth < 1 && job.printer.def_length > 0 ? job.printer.def_length : options.depth;
    if (job.cap.sheet_feed) job.printer.sheet_feed = 1;
    if (!options.forms_file.empty()) job.printer.form = options.forms_file;

    if (job.cap.is1) print_out_str(tparm(*job.cap.is1), 1);
    if (job.cap.form && job.depth > 0) print_out_str(tparm(*job.cap.form, {job.depth, options.width}), 1);
    repeat_attributes(0);
    // If pages are skipped, this letterhead serves the first page that is printed, as skipped ones
    // get none.
    print_form_file();
    // Results above are ignored because a failed write ends the job, which shows here.
    return job.running && flush_job(job);
}

int print_set_ex(std::string_view printer, const print_options& options) {
    current = &built_in;
    // Must come before the context is overwritten, which would forget the print file and lock file
    // of a job that never ended.
    release(built_in);
    print_pc& job = built_in = {};
    const std::string name = lower_case(printer);
    if (!choose_printer(job, name, options.printcap)) return -1;
    if (!open_output(job, name, options.form_type)) return print_abort(false);
    job.running = true;
    job.buffer_size = options.buffer_size > 0 ? options.buffer_size : usual_buffer_size;
    job.caller_value = options.caller_value;
    set_line_drawing(job);
    if (!prepare_printer(job, options)) return -1;
    job.pages_to_skip = options.pages_to_skip;
    job.pages_to_print = options.pages_to_print;
    return 0;
}

int print_set(std::string_view printer, int depth, int width, int pages_to_skip, int pages_to_print,
              std::string_view form_type) {
    return print_set_ex(printer, {.depth = depth,
                                  .width = width,
                                  .pages_to_skip = pages_to_skip,
                                  .pages_to_print = pages_to_print,
                                  .form_type = form_type});
}

// --- The end ---

static bool finish_output(print_pc& job) {
    // A report of two pages, of which three should be skipped, comes here with one left. Its rest
    // is dropped, the zero line count prevents a form feed, and the reset text can go out again.
    if (job.pages_to_skip > 0) {
        job.pages_to_skip = job.line_count = 0;
        job.buffer.clear();
    }
    if (!job.printer.no_ff && job.line_count > 0) print_out_ff();
    print_set_attr(0);
    if (job.cap.rs1) print_out_str(*job.cap.rs1, 1);
    if (!job.running || !flush_job(job)) return false;
    if (job.path.empty()) slave_off();
    // Closing can bring up a late write error. print_abort gives -1, which makes the result false.
    return job.output.close() || print_abort(true) == 0;
}

bool spooler_makes_copies() {
    return current->printer.sysname && prt_is_slave == prt_ordinary;
}

int print_end(int copies, bool only_copy) {
    print_pc* job = running_job();
    if (!job || !finish_output(*job)) return -1;
    job->running = false;
    const bool taken = !job->printer.sysname || run_spooler(*job, copies);
    // The print file is kept if the spooler took it and the printer's entry says leave, or if it
    // was not taken and is the only copy. Otherwise release removes it.
    if (taken ? job->printer.leave : only_copy) job->owns_file = false;
    release(*job);
    if (!taken && only_copy) format_message2("The report is kept in '%s'", job->path.c_str());
    return taken ? 0 : -1;
}

// --- Several jobs ---

print_pc* print_get_pc() {
    return current;
}

print_pc* print_save_pc() {
    // The job moves with its open files into a list, whose elements keep their addresses, and
    // leaves the built-in context empty for the next print_set_ex. A context already saved is
    // returned as it is.
    if (current == &built_in) current = &saved.emplace_back(std::exchange(built_in, {}));
    return current;
}

// A context whose job has ended becomes current all the same, although the result is -1.
int print_set_pc(print_pc* context) {
    if (!context) return -1;
    current = context;
    return context->running ? 0 : -1;
}

// Sends no reset text and runs no spooler, so a report that is wanted needs print_end first. The
// built-in context is not in the list and is only released.
void print_free_pc(print_pc* context) {
    if (!context) return;
    if (current == context) current = nullptr;
    release(*context);
    saved.remove_if([context](const print_pc& job) { return &job == context; });
}
