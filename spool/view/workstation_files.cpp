/*
 * Brings an XML report and its stylesheet to the user's workstation through the display client's
 * file transfers, to be viewed or printed there. open_workstation_files comes first: it fills in
 * the two transfer numbers and the stylesheet's name, which the sending functions then use. Files
 * go out in chunks read at explicit places, and send_chunks closes the transfer after the last
 * one. print_xml_on_workstation runs the whole course and ends both transfers whatever happened.
 */
#include "spool/view/workstation_files.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>

#include "display/client/services.h"
#include "display/display.h"
#include "lib/descriptor.h"
#include "lib/rightful_names.h"
#include "lib/text.h"
#include "spool/xml/document.h"
#include "spool/xml/stylesheets.h"

namespace {

constexpr std::int64_t usual_chunk = 4000;

// Acknowledgements keep the host from running far ahead of a slow workstation.
struct pace {
    std::int64_t chunk = usual_chunk;
    int chunks_to_an_acknowledgement = 4;
};

}  // namespace

// A short read counts as a failure, so a file that shrank meanwhile is not sent with filler at its
// end.
static bool read_piece(int file, std::int64_t place, std::int64_t length, std::string& bytes) {
    bytes.resize(static_cast<std::size_t>(length));
    return read_at(file, place, {reinterpret_cast<std::uint8_t*>(bytes.data()), bytes.size()}) == length;
}

static bool send_chunk(int transfer, std::string_view bytes, bool acknowledged) {
    return di_serv_file_trans(transfer, acknowledged ? di_ft_acknowledged_text : di_ft_text, bytes) >= 0;
}

// With the usual pace 20,000 bytes make five chunks, of which the fourth and the last ask for an
// acknowledgement. An empty range sends no chunk and is just closed.
static bool send_chunks(int transfer, int file, file_range range, pace speed = {}) {
    std::string bytes;
    bool sent = true;
    for (int count = 1; sent && range.length() > 0; ++count) {
        sent = read_piece(file, range.begin, std::min(speed.chunk, range.length()), bytes);
        range.begin += std::ssize(bytes);
        sent = sent && send_chunk(transfer, bytes,
                                  range.length() == 0 || count % speed.chunks_to_an_acknowledgement == 0);
    }
    // The close stands first in the condition so that it is sent even after a chunk has failed.
    return di_serv_file_trans(transfer, di_ft_close) >= 0 && sent;
}

const char* open_workstation_files(workstation_files& files, bool start_viewer) {
    // A failed open becomes 0, the mark of a transfer that is not there; the clean-up after
    // printing relies on it.
    files.xml_transfer = std::max(di_serv_file_trans(0, di_ft_open, ".xml"), 0);
    if (files.xml_transfer == 0) return "Could not create XML file on workstation";
    if (start_viewer) di_serv_start_xml_view(files.xml_transfer, 0);
    std::string path;
    if (di_serv_file_trans(files.xml_transfer, di_ft_ask_path, {}, &path) < 0 || path.empty())
        return "Error communicating with workstation";
    // The stylesheet gets the document's name with another ending. The document is told the base
    // name alone, so the two must lie in the same directory.
    change_ext(path, ".xsl");
    files.stylesheet_name = base_name(path);
    files.xsl_transfer = std::max(di_serv_file_trans(0, di_ft_open_named, path), 0);
    return files.xsl_transfer == 0 ? "Could not create XSL file on workstation" : nullptr;
}

bool send_range(int transfer, int file, file_range range) {
    return send_chunks(transfer, file, range);
}

// What a document says before its report could name another stylesheet, or be a page itself.
bool send_document(const workstation_files& files, int file, std::int64_t length) {
    std::string start;
    if (!read_piece(file, 0, std::min(usual_chunk - 1, length), start)) return false;
    const std::size_t report = start.find("<report>");
    if (report == start.npos) return false;
    // The last call is needed even when the first piece was the whole document, because it closes
    // the transfer.
    return send_chunk(files.xml_transfer, xml_start(files.stylesheet_name), false) &&
           send_chunk(files.xml_transfer, start.substr(report), std::ssize(start) == length) &&
           send_chunks(files.xml_transfer, file, {std::ssize(start), length});
}

bool send_stylesheet(const workstation_files& files, const std::string& path, bool again) {
    const file_descriptor file = open_harmless_stylesheet(path);
    // The local file is tested first, so the transfer is not started again when there is nothing
    // to send.
    if (!file || (again && di_serv_file_trans(files.xsl_transfer, di_ft_again) < 0)) return false;
    return send_chunks(files.xsl_transfer, file.get(), {0, lseek(file.get(), 0, SEEK_END)},
                       again ? pace{1000, 1} : pace{});
}

static const char* send_for_printing(workstation_files& files, const std::string& report, int opened) {
    if (const char* const failure = open_workstation_files(files)) return failure;
    std::string stylesheet = report;
    if (access(change_ext(stylesheet, ".xsl").c_str(), R_OK) != 0) return "Could not open XSL file";
    // Owns just a file opened here. A descriptor from the caller is borrowed and stays open.
    const file_descriptor named(opened < 0 ? open_rightly_named(report, O_RDONLY) : -1);
    const int document = opened < 0 ? named.get() : opened;
    if (document < 0) return "Could not open XML file";
    // The stylesheet goes first, and the document is not begun if that fails.
    const bool sent =
        send_stylesheet(files, stylesheet) && send_document(files, document, lseek(document, 0, SEEK_END));
    return sent ? nullptr : "Error communicating with workstation";
}

int print_xml_on_workstation(const std::string& report, const std::string& queue, int first_page,
                             int last_page, int copies, int opened) {
    workstation_files files;
    const char* const failure = send_for_printing(files, report, opened);
    if (!failure) di_serv_xml_print(files.xml_transfer, first_page, last_page, copies, queue);
    // If the stylesheet's transfer could not be opened, its number is 0 and the document's alone
    // is abandoned.
    for (const int transfer : {files.xml_transfer, files.xsl_transfer})
        if (transfer != 0) di_serv_file_trans(transfer, failure ? di_ft_abandon : di_ft_control);
    if (failure) message_str(failure);
    return failure ? -1 : 0;
}
