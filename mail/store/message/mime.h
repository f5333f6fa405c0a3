// The MIME fields of a message or a part: their codes, parsers and builder, and boundaries.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "mail/store/message/message.h"

// In every list of codes.
inline constexpr int mime_unknown = -1, mime_none = 0, mime_extension = 1;  // the last: "x-..."

enum mime_type {
    mime_text = 2,
    mime_multipart,
    mime_message,
    mime_application,
    mime_image,
    mime_audio,
    mime_video
};
enum mime_subtype {
    text_plain = 2,
    multipart_mixed = 2,
    multipart_alternate,
    multipart_parallel,
    multipart_digest,
    message_rfc822 = 2,
    message_partial,
    message_external_body,
    application_octet_stream = 2,
    application_postscript,
    image_jpeg = 2,
    image_gif,
    audio_basic = 2,
    video_mpeg = 2
};
enum mime_encoding { encoding_7bit = 2, encoding_quoted, encoding_base64, encoding_8bit, encoding_binary };

// Validators and parsers take an unfolded field.
bool arpa_mime_version(std::string_view field);
std::string arpa_mime_version_line(std::string_view field);  // without its comment
bool arpa_mime_check_version(std::string_view version);
bool arpa_mime_ctype(std::string_view field);
struct content_type {
    std::string type, subtype;  // lower case
    std::string parameters;     // all after the first ';'
};
content_type arpa_mime_ctype_line(std::string_view field);
bool arpa_mime_ctype_code(const content_type& names, int& type, int& subtype);  // false when a name is empty
std::optional<std::string> arpa_mime_ctype_parm_line(std::string_view parameters, std::string_view name);
int arpa_mime_ct_encoding_code(std::string_view field);
bool arpa_mime_content_desc(std::string_view field);
std::string arpa_mime_content_desc_line(std::string_view field);

// What the header of a message or a part says of its content.
struct mime_content {
    int type = mime_text, subtype = text_plain, encoding = encoding_7bit;
    std::string parameters, description;
    std::string disposition;  // the whole field

    std::string parameter(std::string_view name) const;  // empty when there is none
    std::string file_name() const;                       // in either field
};
mime_content read_mime_content(std::string_view text, mime_content defaults = {});
bool is_mime_message(std::string_view text);  // it names a version that this program knows

std::string arpa_mime_build_boundary();
enum boundary_kind { closing_boundary = -1, no_boundary = 0, opening_boundary = 1 };
boundary_kind arpa_mime_is_boundary(mail_line line, std::string_view boundary);  // an empty one fits no line
std::string_view up_to_boundary(std::string_view text, std::string_view boundary);    // of either kind
std::size_t find_closing_boundary(std::string_view text, std::string_view boundary);  // its offset, or npos

struct mime_header {
    bool with_version = false;
    int type = mime_text, subtype = text_plain, encoding = encoding_7bit;
    const char* charset = "us-ascii";
    std::string boundary = {}, name = {}, description = {};
    std::string subtype_name = {};  // for a subtype that has no code
};
mime_header plain_text_header(std::string_view text);  // its encoding is for `encoded_content`
// Puts the fields at the end of the header of `text`, or in place of those that it has.
void add_in_mime_hdr(std::string& text, const mime_header& header);
