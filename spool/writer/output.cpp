// The last step of every report: its bytes go to the file or the printer.
//
// 1. After the first failure nothing more is written, so that a report never has a gap in its middle.
// 2. The status in a file's head is written last, and only when nothing was lost.
#include "spool/writer/output.h"

#include <pthread.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "lib/descriptor.h"
#include "lib/program_hooks.h"
#include "lib/text.h"
#include "spool/printing/printing.h"

int sf_status(const spool_ctx& report) {
    if (report.write_error == 0) return 0;
    errno = report.write_error;
    return -1;
}

int sf_note_loss(spool_ctx& report) {
    if (report.write_error == 0) report.write_error = errno ? errno : EIO;
    return sf_status(report);
}

static bool send_buffer(spool_ctx& report) {
    if (report.print_ctx)
        return (print_get_pc() == report.print_ctx || print_set_pc(report.print_ctx) == 0) &&
               print_fmt(report.out_buf) != -1;
    if (report.set_aside && take_up_report_file(report) != 0) return false;
    return write_all(report.fd, report.out_buf);
}

int flush_sf(spool_ctx& report) {
    if (report.write_error == 0 && !report.out_buf.empty() && !send_buffer(report)) sf_note_loss(report);
    report.out_buf.clear();
    return sf_status(report);
}

int sf_line_done(spool_ctx& report) {
    constexpr std::size_t most_held = 32 << 10;  // for reports without pages
    const bool holds = report.numbered || (report.flags & sf_by_pages);
    return holds && report.out_buf.size() < most_held ? sf_status(report) : flush_sf(report);
}

// --- what is held back ---

// Never destroyed, because a static report may end later.
static std::vector<spool_ctx*>& watched() {
    static union lasting {
        std::vector<spool_ctx*> reports;
        lasting() : reports() {}
        ~lasting() {}
    } all;
    return all.reports;
}

void flush_reports() {
    for (spool_ctx* report : watched()) flush_sf(*report);  // a failure shows at the report's next write
}

void watch_report(spool_ctx& report) {
    hooks.write_out_reports = flush_reports;
    [[maybe_unused]] static const int once = pthread_atfork(flush_reports, nullptr, nullptr);
    watched().push_back(&report);
}

void forget_report(spool_ctx& report) {
    std::erase(watched(), &report);
}

// File systems of other machines may tell only now that they are full.
void close_report_file(spool_ctx& report) {
    if (report.fd >= 0 && close(std::exchange(report.fd, -1)) != 0 && errno != EINTR) sf_note_loss(report);
}

// --- the head ---

static void patch(spool_ctx& report, std::size_t place, std::string_view text) {
    if (report.write_error != 0) return;
    const ssize_t written = pwrite(report.fd, text.data(), text.size(), static_cast<off_t>(place));
    if (written != std::ssize(text) && errno != ESPIPE) sf_note_loss(report);  // a pipe has no way back
}

void patch_figure(spool_ctx& report, std::size_t place, int digits, std::int32_t figure) {
    const std::string text = text_format("%0*d", digits, figure);
    patch(report, place, std::ssize(text) > digits ? std::string(digits, '9') : text);
}

void patch_status(spool_ctx& report, char status) {
    patch(report, report.head.status, {&status, 1});
}
