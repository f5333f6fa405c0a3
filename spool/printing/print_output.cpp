// Bytes on their way to the printer: the job's buffer, attributes, the ends of lines and pages, forms files.
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

#include "curses/pass_through.h"
#include "curses/terminfo.h"
#include "lib/file_writers.h"
#include "lib/pipe_signal.h"
#include "lib/program_hooks.h"
#include "lib/rightful_names.h"
#include "spool/printing/internal.h"

// Past the buffer, and also while pages are skipped.
static bool send(print_pc& job, std::string_view bytes) {
    if (bytes.empty()) return true;
    // Writing to a pipe whose reader has gone would raise SIGPIPE and could end the program; this
    // way it is an ordinary failed write.
    const auto write = [&] { return write_all(job.output.get(), bytes); };
    if (job.path.empty() ? wrt_slave_sz(bytes) : without_pipe_signal(write)) return true;
    // print_abort works on the current context, so the job given here must be that one.
    print_abort(true);
    return false;
}

bool flush_job(print_pc& job) {
    // Skipped text counts as sent, so callers go on as usual.
    const bool sent = job.pages_to_skip > 0 || send(job, job.buffer);
    job.buffer.clear();
    return sent;
}

static int flush_when_full(print_pc& job) {
    constexpr std::size_t reserve = 8;
    // The text is in the buffer already, so the size is a threshold and no limit: with 512, 504
    // bytes may stay and 505 are sent.
    return job.buffer.size() + reserve <= job.buffer_size || flush_job(job) ? 0 : -1;
}

int print_out_char(char character, int count) {
    print_pc* job = running_job();
    if (!job) return -1;
    // A count below one flushes, whatever the character; others here call print_out_char(0, 0) for
    // that.
    if (count < 1) return flush_job(*job) ? 0 : -1;
    job->buffer.append(count, character);
    return flush_when_full(*job);
}

int print_out_str(std::string_view text, int times) {
    print_pc* job = running_job();
    if (!job) return -1;
    while (times-- > 0) job->buffer += text;
    return flush_when_full(*job);
}

// --- Attributes ---

static void put(const cap_string& text) {
    if (text) print_out_str(*text, 1);
}

static void put_expanded(const std::string& text, report_attr attributes) {
    const auto has = [attributes](report_attr attribute) { return (attributes & attribute) != 0; };
    // The order is that of terminfo's sgr parameters. The places for blinking, invisible and
    // protected text carry italic, superscript and subscript.
    print_out_str(tparm(text, {0, has(attr_underline), 0, has(attr_italic), has(attr_dim), has(attr_bold),
                               has(attr_superscript), has(attr_subscript), has(attr_line_drawing)}),
                  1);
}

// A font that the printer lacks is the next one below it.
static void put_font(const printer_description& cap, report_attr attributes) {
    // If font 3 is asked for and only 0 and 1 exist, 1 is taken. Without a font 0 the search can
    // end with nothing to send.
    int font = attributes & attr_font;
    while (font > 0 && !cap.font[font]) --font;
    if (cap.font[font]) put_expanded(*cap.font[font], attributes);
}

report_attr overprinted_attributes(const printer_description& cap) {
    return cap.sgr ? 0 : (cap.und.on ? 0 : attr_underline) | (cap.bold.on ? 0 : attr_bold);
}

report_attr print_set_attr(report_attr attributes) {
    print_pc* job = running_job();
    if (!job) return 0;
    const printer_description& cap = job->cap;
    // The record is replaced even while pages are skipped and the texts get dropped, which is why
    // count_page repeats them afterwards.
    const report_attr changed = attributes ^ std::exchange(job->attributes, attributes);
    const auto switch_to = [&](report_attr attribute, const printer_description::on_off& texts) {
        if (changed & attribute) put(attributes & attribute ? texts.on : texts.off);
    };
    put(cap.sgr0);
    if ((changed & attr_font) || !cap.sgr) put_font(cap, attributes);
    switch_to(attr_underline, cap.und);
    switch_to(attr_bold, cap.bold);
    if (!(changed & attr_bold)) switch_to(attr_dim, cap.dim);
    switch_to(attr_italic, cap.italic);
    switch_to(attr_subscript, cap.sub);
    switch_to(attr_superscript, cap.super);
    switch_to(attr_line_drawing, cap.altchar);
    if (cap.sgr) put_expanded(*cap.sgr, attributes & ~attr_underline);
    // Tells the caller which attributes have just begun that only overprinting can show. Bold that
    // was on before is not among them.
    return changed & attributes & overprinted_attributes(cap);
}

void repeat_attributes(report_attr attributes) {
    // The complement differs from the wanted value in every bit, so print_set_attr takes each
    // attribute as changed, those to be switched off included.
    if (print_pc* job = running_job()) job->attributes = static_cast<report_attr>(~attributes);
    print_set_attr(attributes);
}

// --- Lines and pages ---

page_fate count_page(print_pc& job) {
    if (job.pages_to_skip > 0) {
        job.buffer.clear();
        // The buffer was emptied first, and the count is zero by now, so these texts do reach the
        // printer, ahead of the first page wanted.
        if (--job.pages_to_skip == 0) repeat_attributes(job.attributes);
        return page_fate::skipped;
    }
    // Zero or less sets no limit. With 2, the first page is printed and the second is the last;
    // range_done then stays set.
    if (job.pages_to_print > 0 && --job.pages_to_print == 0) job.range_done = true;
    return job.range_done ? page_fate::last : page_fate::printed;
}

static std::string_view line_end(const print_pc& job) {
    return job.cap.lf ? std::string_view(*job.cap.lf) : "\r\n";
}

int print_out_lf() {
    print_pc* job = running_job();
    if (!job || print_out_str(line_end(*job), 1) != 0) return -1;
    if (job->path.empty() && !flush_job(*job)) return -1;  // the screen may want the line at any moment
    // Only a negative depth can match: -60 ends the page at the 60th line, without a form feed.
    // With zero or a positive depth, lines are just counted.
    if (++job->line_count != -job->depth) return 0;
    job->line_count = 0;
    return count_page(*job) == page_fate::last ? print_range_done : 0;
}

int print_out_ff() {
    print_pc* job = running_job();
    if (!job) return -1;
    int lines = std::exchange(job->line_count, 0);
    const bool endless_paper = job->depth > 0 && !job->printer.sheet_feed;
    if (endless_paper && !job->cap.form) {  // the printer doesn't know where this page ends
        while (lines > job->depth) lines -= job->depth;
        // With a depth of 66, 70 lines leave 4 on the second page, so 62 line ends follow. After
        // exactly 66 or 132 lines there are none.
        print_out_str(line_end(*job), job->depth - lines);
    } else if (!endless_paper || lines != job->depth) {  // a full page has ended by itself
        print_out_str(job->cap.ff.value_or("\f"), 1);
    }
    // Flushes, and gives -1 if a write above failed, since the job is no longer running then.
    return print_out_char(0, 0);
}

// --- Forms files ---

// Others can have given its name to a private file of the user's, to read that on the paper.
static file_descriptor open_letterhead(const std::string& path) {
    file_descriptor file(open_rightly_named(path, O_RDONLY));
    if (!file || may_all_who_replace(S_IROTH, file.get(), path)) return file;
    file.close();
    errno = EACCES;
    return file;
}

static bool open_forms_file(print_pc& job) {
    static bool has_complained = false;
    if (!job.forms) job.forms = open_letterhead(job.printer.form);
    // Only the first of several failures in a row is reported, across all jobs; a success in
    // between makes the next one count again.
    if (!std::exchange(has_complained, !job.forms) && !job.forms)
        format_message2("PRINTERS: can't open forms file '%s' (errno=%d)", job.printer.form.c_str(), errno);
    return static_cast<bool>(job.forms);
}

int print_form_file() {
    print_pc* job = running_job();
    if (!job) return -1;
    if (job->printer.form.empty() || !open_forms_file(*job)) return 0;
    const report_attr attributes = job->attributes;
    if (attributes) print_set_attr(0);
    // The forms file goes past the buffer, so text still waiting there must leave first or it
    // would come out after the letterhead.
    if (print_out_char(0, 0) != 0) return -1;
    // The file stays open from page to page and was read to its end last time.
    lseek(job->forms.get(), 0, SEEK_SET);
    read_blocks(job->forms.get(), [job](std::string_view block) { return send(*job, block); });
    // The file's own bytes may have changed the printer's state, so the record can't be relied on.
    repeat_attributes(attributes);
    put(job->cap.home);
    return job->running ? 0 : -1;
}
