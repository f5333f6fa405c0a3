// An attachment's bytes, and a message's text without its attachments.
#include "mail/desk/message/extraction.h"
#include "mail/store/message/encodings.h"

std::string extract_attachment(std::string_view text, const found_attachment& attachment) {
    // The offsets count back from the end of `text`, so header lines may have changed since they
    // were found, but nothing after the header.
    const std::size_t start = attachment.content_start(text);
    std::string_view content = text.substr(start, attachment.content_end(text) - start);
    if (attachment.type == mime_none) return uu_decode(content);
    if (!attachment.boundary.empty()) content = without_newline(content);  // the boundary's line end
    if (attachment.encoding == encoding_quoted) return decode_quoted_printable(content);
    if (attachment.encoding != encoding_base64) return std::string(content);
    std::string bytes = decode_base64_lines(content);
    if (attachment.text_mode) std::erase(bytes, '\r');
    return bytes;
}

std::string delete_attachments(std::string_view text, const std::vector<found_attachment>& attachments) {
    std::string kept;
    std::size_t done = 0;
    // The attachments must come in the order of the text, since `done` moves forward.
    for (const found_attachment& attachment : attachments) {
        if (!attachment.remove) continue;
        // A whole message has no boundary line before it, so its header stays and the cut starts
        // at the content.
        const bool is_whole_message = attachment.type != mime_none && attachment.boundary.empty();
        const std::size_t start =
            is_whole_message ? attachment.content_start(text) : text.size() - attachment.start_from_end;
        kept += text.substr(done, start - done);
        // The last part takes the closing boundary with it, and the blank rest behind that.
        done = attachment.takes_closing_boundary ? text.size() : attachment.content_end(text);
    }
    return kept += text.substr(done);
}
