// An XML report in the workstation's viewer, which gets the first page and asks for the others.
#include <fcntl.h>

#include "curses/curses.h"
#include "display/client/services.h"
#include "lib/rightful_names.h"
#include "printmgr/actions/actions.h"
#include "printmgr/reports/work_files.h"
#include "printmgr/texts.h"
#include "spool/view/xml_view.h"

// Early clients can't start their viewer before they have the files.
static bool has_older_viewer() {
    constexpr double version = 4.0;
    constexpr int first_newer_minor = 10;
    // Only 4.0 with a minor version below 10 counts as older: 9 does, 10 doesn't.
    return di_cmp_fp(di_serv_version(), version) == 0 && _zorclient_minor_ver < first_newer_minor;
}

static bool index_pages(xml_view& view) {
    const std::optional<xml_pages> pages = view.document ? scan_xml_pages(view.document.get()) : std::nullopt;
    if (!pages || !pages->info_end) {
        mess(pages ? txt::no_report_info : txt::cannot_open_xml);
        return false;
    }
    // Page n runs from page_offsets[n - 1] to page_offsets[n]. With info_end 500, breaks at 300,
    // 2000 and 5000 and a length of 9000, the offsets are 500, 2000, 5000 and 9000, which makes 3
    // pages. The pages are therefore counted before the length is added.
    view.page_offsets = {*pages->info_end};
    for (const file_range& tag : pages->breaks)
        if (tag.begin >= *pages->info_end) view.page_offsets.push_back(tag.begin);
    view.page_count = static_cast<int>(view.page_offsets.size());
    view.page_offsets.push_back(pages->file_length);
    view.last_page_sent = 1;
    return true;
}

static viewing show_document(xml_view& view, const std::string& stylesheet) {
    const bool is_older = has_older_viewer();
    if (const char* failure = open_workstation_files(view.files, !is_older)) {
        mess(failure);
        return viewing::failed;
    }
    const int transfer = view.files.xml_transfer;
    // Offset 1 is the end of the first page, and exists even for a single page, where it is the
    // file's length. This is why last_page_sent starts at 1.
    if (!send_document(view.files, view.document.get(), view.page_offsets[1])) return viewing::failed;
    if (!send_stylesheet(view.files, stylesheet)) {
        mess(txt::cannot_open_file, in_quotes(base_name(stylesheet)));
        return viewing::failed;
    }
    if (is_older && di_serv_start_xml_view(transfer, view.page_count) < 0) return viewing::failed;
    const int request = di_serv_set_xml_view_pages(transfer, view.page_count, !is_older);
    // A positive request is answered before serve_xml_viewer takes over. A failure in either
    // yields to_be_discarded instead of failed, which makes type_file call rem_marked with false.
    const bool keeps = (request <= 0 || send_xml_pages(view, request, {})) && serve_xml_viewer(view);
    return keeps ? viewing::done : viewing::to_be_discarded;
}

viewing type_xml_file(report_file& report) {
    if (!zorclient_mode) {
        mess(txt::client_required);
        return viewing::failed;
    }
    work_files files;
    const std::string path = files.local_report(report);
    if (path.empty()) return viewing::failed;
    xml_view view;
    view.document = file_descriptor(open_rightly_named(path, O_RDONLY));
    const viewing result =
        index_pages(view) ? show_document(view, sibling_name(path, ".xsl")) : viewing::failed;
    // Reached after a failure too, so transfers opened before it are closed as well.
    close_xml_transfers(view);
    return result;
}
