#include "mail/store/message/readable.h"

#include <algorithm>

#include "mail/store/message/charsets.h"
#include "mail/store/message/encodings.h"
#include "mail/store/message/header_fields.h"
#include "mail/store/message/mail_text.h"

std::string readable_field(std::string_view field) {
    const bool has_words = field.find("=?") != field.npos;  // which may go on behind a fold
    return has_words ? decode_mail_words(unfold_mail_field(field)) : data_from_mail(field);
}

std::string decoded_text(std::string_view text, int encoding) {
    if (encoding == encoding_quoted) return decode_quoted_printable(text);
    if (encoding != encoding_base64) return std::string(text);
    std::string decoded = decode_base64_lines(text);
    std::erase(decoded, '\r');
    return decoded;
}

static std::string readable_header(std::string_view header, bool is_decoded) {
    std::string text;
    while (!header.empty()) {
        const std::string_view field = whole_field(header);
        header.remove_prefix(field.size());
        if (!is_decoded || !find_mail_field(field, "content-transfer-encoding"))
            text += readable_field(field);
    }
    return text;
}

// The body begins with the empty line that ends the header.
static std::string readable_part(std::string_view header, std::string_view body, int depth);

static std::string readable_parts(std::string_view body, std::string_view boundary, int depth) {
    const std::string_view preamble = up_to_boundary(body, boundary);
    std::string text(preamble);
    body.remove_prefix(preamble.size());
    while (arpa_mime_is_boundary(first_line(body), boundary) == opening_boundary) {
        text += take_line(body);
        const std::string_view part = up_to_boundary(body, boundary);
        const std::size_t header =
            part.starts_with('\n') ? 0 : std::min(part.find("\n\n"), part.size() - 1) + 1;
        text += readable_part(part.substr(0, header), part.substr(header), depth);
        body.remove_prefix(part.size());
    }
    return text.append(body);
}

static std::string readable_part(std::string_view header, std::string_view body, int depth) {
    constexpr int deepest = 50;
    const mime_content content = read_mime_content(header);
    const bool is_text = content.type == mime_text && !body.empty() && content.encoding > mime_extension;
    std::string text = readable_header(header, is_text);
    if (content.type == mime_multipart && depth < deepest)
        return text += readable_parts(body, content.parameter("boundary"), depth + 1);
    if (!is_text) return text.append(body);
    text +=
        '\n' + data_from_mail(decoded_text(body.substr(1), content.encoding), content.parameter("charset"));
    end_last_line(text);
    return text;
}

std::string readable_message(std::string_view text) {
    const std::string_view header = header_of(text), body = text.substr(header.size());
    return is_mime_message(text) ? readable_part(header, body, 0)
                                 : readable_header(header, false) + data_from_mail(body);
}
