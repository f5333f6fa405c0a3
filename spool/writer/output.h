// Between the parts of the report writer. They append bytes to `out_buf`; these send them on their way.
#pragma once

#include "spool/spool.h"

int sf_status(const spool_ctx& report);  // 0, or -1 with the `errno` of the first loss
int sf_note_loss(spool_ctx& report);     // takes `errno` as that; -1

// A line, or a page, is complete. Numbered files hold lines back.
int sf_line_done(spool_ctx& report);
inline int sf_page_done(spool_ctx& report) {
    return flush_sf(report);
}

void watch_report(spool_ctx& report);  // for `flush_reports`
void forget_report(spool_ctx& report);
void close_report_file(spool_ctx& report);

// Puts a figure over the zeros that the head has at `place`. One that is too large becomes all nines.
void patch_figure(spool_ctx& report, std::size_t place, int digits, std::int32_t figure);
void patch_status(spool_ctx& report, char status);

// Opens the file of `path`, or a new numbered one.
int create_report_file(spool_ctx& report);
int take_up_report_file(spool_ctx& report);
void note_written_report(const spool_ctx& report);
// Whether others have since given the private file that was `found` the name of a report that this program
// has written.
bool is_exchanged_report(int found, const std::string& path);

int used_columns(const spool_ctx& report);  // of the current line: behind them it is as `reset_sf` leaves it
void change_attr(spool_ctx& report, report_attr attributes);
void write_buffered_page(spool_ctx& report);
