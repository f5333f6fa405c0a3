/*
 * Shows an XML report in the workstation's viewer, even while the program is still writing it. The
 * writer's calls at each page note file offsets in the report's xml_view; from the second page on,
 * update_xml_view starts the viewer or tells it the new page count, and answers what it asks for
 * in return. end_xml_view makes the last update and then serves requests until the user closes the
 * viewer. Pages are read through a descriptor of their own. A failed start clears sf_viewed, after
 * which no more pages are noted or sent.
 */
#include "spool/view/xml_view.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <span>

#include "display/client/services.h"
#include "lib/descriptor.h"
#include "lib/held_file.h"
#include "lib/program_hooks.h"
#include "spool/view/page_search.h"
#include "spool/writer/output.h"
#include "spool/xml/stylesheets.h"

// --- the viewer's requests

constexpr int discard_request = di_viewer_request(1), search_request = di_viewer_request(2);

// Empty while the last of them is being written.
static file_range range_of(const xml_view& view, int first, int last) {
    // The entry after a page's own is its end: with offsets 100, 900 and 1500, pages 1 to 2 are
    // bytes 100 to 1500, and page 3 has no end yet. `first` must be at least 1.
    if (last >= std::ssize(view.page_offsets)) return {};
    return {view.page_offsets[first - 1], view.page_offsets[last]};
}

static bool read_range(int file, file_range range, std::string& bytes) {
    bytes.clear();
    // An empty range counts as a failure, which ends a search at a page that is still being
    // written.
    return range.length() > 0 && read_blocks(file, range.begin, range.length(), [&](std::string_view block) {
               bytes += block;
               return true;
           });
}

// The page that matches, 0 for none.
static int search_xml_pages(const xml_view& view, int file, std::string_view text) {
    const std::optional<xml_search_req> request = xml_parse_search(text);
    if (view.page_count < 2 || !request) return 0;
    // One page back is page_count - 1 pages forward in the ring: of 5 pages, the one before page 1
    // is (0 + 4) % 5 + 1 = 5.
    const int step = request->direction == xml_search_req::previous ? view.page_count - 1 : 1;
    const auto following = [&](int page) { return (page - 1 + step) % view.page_count + 1; };
    // A search for the first match starts at page 1; the others start beside the page sent last
    // and stop before they come back to it.
    const int stop = request->direction == xml_search_req::first ? 1 : view.last_page_sent;
    int page = request->direction == xml_search_req::first ? 1 : following(stop);
    for (std::string bytes; read_range(file, range_of(view, page, page), bytes);) {
        if (xml_search_buf(*request, bytes)) return page;
        if ((page = following(page)) == stop) break;
    }
    return 0;
}

// Offsets are taken before the tag that parts two pages, so a range can begin with it. A tag of
// seven letters and one line feed move the begin on by 8.
static file_range without_leading_break(int file, file_range range) {
    std::string start;
    read_range(file, {range.begin, std::min(range.end, range.begin + 32)}, start);
    for (const std::string_view tag : {"<page/>", "<soft_page/>"})
        if (start.starts_with(tag))
            range.begin += std::min(start.find_first_not_of("\r\n", tag.size()), start.size());
    return range;
}

// --- a report that is being written

static bool has_viewer(const spool_ctx& report) {
    return (report.flags & sf_viewed) && zorclient_mode && must_backout <= 0 && report.write_error == 0;
}

static void set_xml_page_location(spool_ctx& report) {
    if (!report.view) report.view = std::make_shared<xml_view>();
    // Buffered lines must reach the file first, or its end would lie before the page's real place.
    flush_sf(report);
    report.view->page_offsets.push_back(lseek(report.fd, 0, SEEK_END));
}

// True when it was out of date.
static bool renew_stylesheet(spool_ctx& report) {
    if (!(report.flags & sf_stale_stylesheet) || (report.flags & sf_custom_stylesheet)) return false;
    report.flags& sf_full_xml ? xml_gen_xsl(report) : gen_basic_xsl(report);
    return true;
}

static bool start_xml_view(spool_ctx& report) {
    xml_view& view = *report.view;
    view.view_time = std::time(nullptr);
    renew_stylesheet(report);
    view.last_page_sent = 1;
    view.document = file_descriptor(system_name(report.fd), O_RDONLY);  // whatever has its name by now
    // Only the first page goes out here, so page_offsets must already hold its end.
    const bool started = !open_workstation_files(view.files) &&
                         send_document(view.files, view.document.get(), view.page_offsets[1]) &&
                         send_stylesheet(view.files, stylesheet_path(report)) &&
                         di_serv_start_xml_view(view.files.xml_transfer, view.page_count) >= 0;
    if (!started) report.flags &= ~sf_viewed;
    return started;
}

static void update_xml_view(spool_ctx& report, bool force) {
    constexpr int seconds_between_updates = 10;
    xml_view& view = *report.view;
    if (view.view_time == 0) return void(start_xml_view(report));
    if (!force && std::time(nullptr) < view.view_time + seconds_between_updates) return;
    view.view_time = std::time(nullptr);
    // The forced update at the end sends any stylesheet but a custom one again, even if it wasn't
    // out of date.
    const bool resend = renew_stylesheet(report) || (force && !(report.flags & sf_custom_stylesheet));
    if (resend) send_stylesheet(view.files, stylesheet_path(report), true);
    const int reply = di_serv_set_xml_view_pages(view.files.xml_transfer, view.page_count, resend);
    // A wish to discard becomes sf_view_only, at which fin_sf removes the files.
    if (reply > 0 && !send_xml_pages(view, reply, {})) report.flags |= sf_view_only;
}

bool send_xml_pages(xml_view& view, int reply, std::string_view text) {
    const int file = view.document.get();
    if (reply == discard_request) return false;
    // The upper 16 bits hold the first page, the lower ones the last: 0x00020004 asks for pages 2
    // to 4.
    int first = static_cast<int>(static_cast<std::uint32_t>(reply) >> 16), last = reply & 0xFFFF;
    if (reply == search_request) first = last = search_xml_pages(view, file, text);
    if (last < first) return true;
    // A search without a match arrives here as page 0, and the viewer still gets an answer.
    if (first < 1 || first > view.page_count) {
        di_serv_send_xml_pages(view.files.xml_transfer, 0, 0, 0);
        return true;
    }
    const int transfer =
        di_serv_file_trans(view.pages_transfer, view.pages_transfer ? di_ft_again : di_ft_open);
    if (transfer <= 0) return true;
    view.pages_transfer = transfer;
    last = std::min(last, view.page_count);
    send_range(transfer, file, without_leading_break(file, range_of(view, first, last)));
    di_serv_send_xml_pages(view.files.xml_transfer, transfer, first, last);
    view.last_page_sent = last;
    return true;
}

bool serve_xml_viewer(xml_view& view) {
    for (;;) {
        // One char more than the viewer may fill, so that the text ends in a zero.
        std::array<char, 2049> text{};
        const int reply =
            di_serv_end_xml_view(view.files.xml_transfer, std::span(text).first(text.size() - 1));
        if (reply == 0 || reply == -1) return true;
        if (!send_xml_pages(view, reply, text.data())) return false;
    }
}

void close_xml_transfers(const xml_view& view) {
    for (const int transfer : {view.files.xml_transfer, view.files.xsl_transfer, view.pages_transfer})
        if (transfer != 0 && zorclient_mode) di_serv_file_trans(transfer, di_ft_abandon);
}

void begin_xml_page(spool_ctx& report) {
    if (!has_viewer(report)) return;
    set_xml_page_location(report);
    // The first page has no end yet, so nothing is shown. The second has_viewer catches a write
    // that failed in the flush just made.
    if (++report.view->page_count > 1 && has_viewer(report)) update_xml_view(report, false);
}

void end_xml_pages(spool_ctx& report) {
    if (has_viewer(report)) set_xml_page_location(report);
}

void end_xml_view(spool_ctx& report) {
    if (!report.view) return;
    xml_view& view = *report.view;
    if (!has_viewer(report)) {
        report.flags &= ~sf_viewed;
    } else if (view.view_time != 0 || start_xml_view(report)) {
        update_xml_view(report, true);
        if (!serve_xml_viewer(view)) report.flags |= sf_view_only;
    }
    close_xml_transfers(view);
    report.view.reset();
}
