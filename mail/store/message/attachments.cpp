/*
 * Turns files on disk into text inside a message, as MIME parts, uuencoded blocks or plain text.
 * Each form gets its bytes from load, which tells the user why a file is refused, and then encodes
 * them. Uuencoded and plain files are appended at once, while MIME parts are collected and handed
 * to add_parts together, so that the multipart structure is made or extended a single time. The
 * identity that file_for_input notes is compared in load, when the file is really read.
 */
#include "mail/store/message/attachments.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <optional>
#include <vector>

#include "lib/descriptor.h"
#include "lib/open_to_others.h"
#include "lib/rightful_names.h"
#include "lib/text.h"
#include "mail/store/message/encodings.h"
#include "mail/store/message/header_fields.h"
#include "mail/store/message/mime.h"
#include "mail/store/session.h"
#include "mail/store/store_files.h"

namespace {

struct loaded_file {
    std::string bytes;
    int mode = 0;
};

}  // namespace

// A colleague's file can be longer than the memory, and take no room on the disk.
constexpr off_t longest_file = 1 << 28;

// Nothing is returned unless the whole file was read, so callers can load first and change their
// text afterwards.
static std::optional<loaded_file> load(const outgoing_file& named) {
    const std::string& path = named.path;
    if (access(path.c_str(), R_OK) != 0) {
        mail_message("ERROR - %s file does not exist", path.c_str());
        return std::nullopt;
    }
    // From here on the size, identity and content are taken from this descriptor, and so belong to
    // one file even if the name changes hands meanwhile.
    const file_descriptor file(open_rightly_named(path, O_RDONLY));
    loaded_file loaded;
    struct stat status {};
    if (file && fstat(file.get(), &status) == 0 && status.st_size > longest_file) {
        mail_message("ERROR - The %s file is too long", path.c_str());
        return std::nullopt;
    }
    // Without a noted identity this test is skipped. A changed file is still accepted in the
    // user's own place, where editors often replace a file on saving.
    if (file && named.chosen && file_identity(file.get()) != named.chosen && !is_in_users_place(path)) {
        mail_message("ERROR - Another file is called %s now: attach it again", path.c_str());
        return std::nullopt;
    }
    // A failed opening passes the two tests above and is reported here.
    if (!file || !read_rest(file.get(), loaded.bytes)) {
        mail_message("ERROR - Cannot open the %s file", path.c_str());
        return std::nullopt;
    }
    loaded.mode = static_cast<int>(status.st_mode);
    return loaded;
}

outgoing_file file_for_input(const std::string& path) {
    outgoing_file file{.path = path};
    // O_PATH is enough to identify a file and needs no right to read it; that is checked in load.
    const file_descriptor found(isatty(STDIN_FILENO) ? path : "", O_PATH);
    if (found) file.chosen = file_identity(found.get());
    return file;
}

// A name given for the recipient also loses its directories.
static std::string name_of(const outgoing_file& file) {
    return std::string(base_name(file.name.empty() ? file.path : file.name));
}

// Tab to carriage return (9 to 13) count as text, and so do bytes above 127. The parameter must be
// unsigned, or those would be negative and look binary.
static bool is_binary(std::string_view bytes) {
    return std::ranges::any_of(bytes, [](unsigned char c) { return c < '\t' || (c > '\r' && c < ' '); });
}

// Whether every mailbox and transfer program leaves the text as it is.
static bool travels_unchanged(std::string_view text) {
    constexpr std::size_t longest_line = 79;
    if (text.find_first_of("\t\v\f\r") != text.npos) return false;
    while (!text.empty()) {
        const mail_line line = without_newline(take_line(text));
        // In SMTP a line with only a dot ends the message, and in a mailbox "From " begins the
        // next one.
        if (line.size() > longest_line || line == "." || line.starts_with("From ") ||
            is_separator_line(line) || line.starts_with(attached_note_mark))
            return false;
    }
    return true;
}

// Base64 adds a third to the size, quoted-printable triples each byte it encodes. With 10 high
// bytes in 100 the quotient is 10, below 16, and base64 is taken; with 10 in 1000 it is 100, and
// the text stays mostly readable. Testing high first also avoids a division by zero.
static mime_encoding encoding_for_text(std::string_view text) {
    constexpr std::size_t mostly_ascii = 16;  // bytes for each one that isn't
    const auto high =
        static_cast<std::size_t>(std::ranges::count_if(text, [](unsigned char c) { return c > 127; }));
    if (high > 0 && text.size() / high < mostly_ascii) return encoding_base64;
    if (!travels_unchanged(text)) return encoding_quoted;
    return high > 0 ? encoding_8bit : encoding_7bit;
}

// Takes what describes the body out of a message's header, to head the part that the body becomes.
static std::string take_content_fields(std::string& header) {
    std::string fields;
    for (const std::string_view name :
         {"content-type", "content-transfer-encoding", "content-description", "content-disposition"}) {
        // The field is copied before it is removed from the header.
        fields += get_unfolded_field(header, name, arpa_any);
        free_mail_field(header, get_mail_field(header, name, arpa_any));
    }
    return fields;
}

// Makes the message a multipart whose only part is its body.
static void make_multipart(std::string& text, const std::string& boundary) {
    std::string header(header_of(text));
    // A MIME message's own content fields move to the part, and its body stays encoded as they
    // say. If there are none, the body is described as plain text and encoded to match.
    std::string part = is_mime_message(header) ? take_content_fields(header) : "";
    std::string body(body_of(text));
    if (part.empty()) {
        const mime_header described = plain_text_header(body);
        add_in_mime_hdr(part, described);
        body = encoded_content(body, described.encoding);
    }
    add_in_mime_hdr(
        header,
        {.with_version = true, .type = mime_multipart, .subtype = multipart_mixed, .boundary = boundary});
    // The newline before a boundary belongs to the boundary, not to the content ahead of it. The
    // one after part is the empty line that ends the part's header.
    text = header + "\n--" + boundary + '\n' + part + '\n' + body + "\n--" + boundary + "--\n";
}

static void add_parts(std::string& text, const std::vector<std::string>& parts) {
    const mime_content content = is_mime_message(text) ? read_mime_content(text) : mime_content();
    std::string boundary = content.parameter("boundary");
    // Only a multipart/mixed message with a known boundary can take more parts; any other is
    // wrapped first.
    if (content.type != mime_multipart || content.subtype != multipart_mixed || boundary.empty()) {
        boundary = arpa_mime_build_boundary();
        make_multipart(text, boundary);
    }
    std::size_t closing = find_closing_boundary(text, boundary);
    if (closing == text.npos) {
        // The old end is noted before the closing boundary is added, so the new parts go in front
        // of it.
        closing = text.size();
        text += "--" + boundary + "--\n";
    }
    std::string added;
    for (const std::string& part : parts) added.append("--" + boundary + '\n').append(part) += '\n';
    text.insert(closing, added);
}

bool add_in_mime_attachment(std::string& text, const outgoing_file& file) {
    const std::optional<loaded_file> loaded = load(file);
    if (!loaded) return false;
    const std::string& bytes = loaded->bytes;
    const bool binary = is_binary(bytes);
    mime_header header = binary ? mime_header{} : plain_text_header(bytes);
    // Replaces the encoding that plain_text_header chose, since an attached file has its own
    // rules.
    header.encoding = binary ? encoding_base64 : encoding_for_text(bytes);
    header.name = name_of(file);
    header.description = file.description;
    if (file.is_html) {
        header.subtype_name = "html";
    } else if (binary) {
        header.type = mime_application;
        header.subtype = application_octet_stream;
    }
    std::string fields;
    add_in_mime_hdr(fields, header);
    text += fields + '\n';
    text += encoded_content(bytes, header.encoding);
    return true;
}

bool add_in_u2u_attachment(std::string& text, const outgoing_file& file) {
    const std::optional<loaded_file> loaded = load(file);
    if (loaded) text += '\n' + uu_encode(loaded->bytes, loaded->mode, name_of(file));
    return loaded.has_value();
}

bool add_in_text_attachment(std::string& text, const outgoing_file& file) {
    const std::optional<loaded_file> loaded = load(file);
    if (!loaded) return false;
    // Checked before anything is appended, so a refused file leaves the text as it was.
    if (is_binary(loaded->bytes)) {
        mail_message("ERROR - The %s file is not a text file", file.path.c_str());
        return false;
    }
    text += '\n' + quote_separators(loaded->bytes);
    end_last_line(text);
    return true;
}

bool add_in_attachments(std::string& text, std::span<const outgoing_file> files, int encoding,
                        const std::function<void(const outgoing_file&)>& announce) {
    if (files.empty()) return true;
    end_last_line(text);
    // A text without the empty line between header and body gets one, or the files would land in
    // the header.
    if (get_mail_separator(text).empty()) text += '\n';
    if (is_mime_message(text)) encoding = attach_as_mime;  // readers look for nothing else in it
    std::vector<std::string> parts;
    std::size_t attached = 0;
    for (const outgoing_file& file : files) {
        if (announce) announce(file);
        // Each call adds 1 or 0. Any encoding other than these two is treated as MIME, where a
        // refused file's empty part is taken off again.
        if (encoding == attach_as_uuencode)
            attached += add_in_u2u_attachment(text, file);
        else if (encoding == attach_as_text)
            attached += add_in_text_attachment(text, file);
        else if (!add_in_mime_attachment(parts.emplace_back(), file))
            parts.pop_back();
    }
    // If every file was refused, the message isn't made a multipart for nothing.
    if (!parts.empty()) add_parts(text, parts);
    return attached + parts.size() == files.size();
}
