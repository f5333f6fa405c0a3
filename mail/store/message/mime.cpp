/*
 * Reads a message's MIME fields into codes, parameters and names, finds the boundaries between its
 * parts, and writes such fields back. A field is unfolded and validated, cut into its pieces, and
 * its names become codes by their place in the lists here, so the lists and the codes must keep
 * one order. read_mime_content starts from defaults that hold where a field says nothing usable.
 * On the way out, names and descriptions are cleaned and encoded before set_field puts them in the
 * header.
 */
#include "mail/store/message/mime.h"

#include <sys/utsname.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <random>
#include <utility>

#include "lib/ascii.h"
#include "lib/letters.h"
#include "lib/text.h"
#include "mail/store/message/charsets.h"
#include "mail/store/message/encodings.h"
#include "mail/store/message/header_fields.h"
#include "mail/store/message/mail_text.h"

// A name's code is its place in its list, counted from `first_code`.
constexpr int first_code = 2;
using name_list = std::vector<std::string_view>;

const name_list type_names = {"text", "multipart", "message", "application", "image", "audio", "video"};
const name_list encoding_names = {"7bit", "quoted-printable", "base64", "8bit", "binary"};

// The range is tested before the list is chosen; a type that is unknown or an extension has no
// subtype names.
static const name_list& subtype_names(int type) {
    static const name_list none;
    static const name_list of_type[] = {{"plain"},
                                        {"mixed", "alternate", "parallel", "digest"},
                                        {"rfc822", "partial", "external-body"},
                                        {"octet-stream", "postscript"},
                                        {"jpeg", "gif"},
                                        {"basic"},
                                        {"mpeg"}};
    return type >= mime_text && type <= mime_video ? of_type[type - first_code] : none;
}

// "base64" has place 2 in encoding_names and so code 4. The comparison is exact, so callers pass
// names in small letters.
static int code_of(std::string_view name, const name_list& names) {
    if (name.starts_with("x-")) return mime_extension;
    const auto found = std::ranges::find(names, name);
    return found == names.end() ? mime_unknown : first_code + static_cast<int>(found - names.begin());
}

static std::string name_of(int code, const name_list& names) {
    return std::string(code >= first_code && code - first_code < std::ssize(names) ? names[code - first_code]
                                                                                   : "");
}

// Takes the start off a text, up to one of these characters.
static std::string_view take_until(std::string_view& text, std::string_view ends) {
    // The character itself stays at the front of `text`; when there is none, everything is taken.
    const std::string_view taken = text.substr(0, text.find_first_of(ends));
    text.remove_prefix(taken.size());
    return taken;
}

static void skip(std::string_view& text, std::string_view characters) {
    // When all characters are to be skipped, nothing is found and the size is used instead, since
    // remove_prefix must not go past the end.
    text.remove_prefix(std::min(text.find_first_not_of(characters), text.size()));
}

// File names and descriptions must not end their field or its quotes. In letters beyond ASCII they say their
// code.
static std::string in_quotes_safely(std::string text) {
    for (char& c : text)
        if (is_control(c) || c == '"') c = '_';
    return '"' + encode_mail_words(text) + '"';
}

static void set_field(std::string& text, std::string_view name, field_validator valid,
                      const std::string& value) {
    const std::string line = std::string(name) + ": " + value + '\n';
    const mail_line old = get_mail_field(text, name, valid);
    if (old.empty()) return append_mail_field(text, line);
    // The place is noted before the old field is erased, as `old` is no longer valid after that.
    // The new line goes there, so the order of the fields is kept.
    const std::size_t place = offset_in(text, old);
    free_mail_field(text, old);
    text.insert(place, line);
}

bool arpa_mime_version(std::string_view field) {
    return !trimmed(find_mail_field_body(field)).empty();
}

std::string arpa_mime_version_line(std::string_view field) {
    const std::string_view value = find_mail_field_body(field);
    // A remark in parentheses is cut off: "1.0 (x)" gives "1.0".
    return std::string(trimmed(value.substr(0, value.find('('))));
}

bool arpa_mime_check_version(std::string_view version) {
    // strtod reads the number at the start and gives 0 when there is none, so such a version
    // passes as well.
    return std::strtod(std::string(version).c_str(), nullptr) <= 1.0;
}

// "text" and "text/plain" are valid, "text/" and "/plain" are not. A type without a subtype passes
// here but gets no codes from arpa_mime_ctype_code.
bool arpa_mime_ctype(std::string_view field) {
    std::string_view value = find_mail_field_body(field);
    const std::string_view token = take_until(value, " \t;\n");
    const std::size_t slash = token.find('/');
    return !token.empty() && (slash == token.npos || (slash > 0 && slash + 1 < token.size()));
}

// "Image/JPEG; name=x\n" gives "image", "jpeg" and " name=x\n". The parameters keep their case,
// since file names and boundaries depend on it.
content_type arpa_mime_ctype_line(std::string_view field) {
    std::string_view value = find_mail_field_body(field);
    std::string_view names = take_until(value, ";");
    const std::string_view type = take_until(names, "/");
    skip(names, "/");
    skip(value, ";");
    return {lower_case(trimmed(type)), lower_case(trimmed(names)), std::string(value)};
}

bool arpa_mime_ctype_code(const content_type& names, int& type, int& subtype) {
    // `type` and `subtype` are left as they were, so that a caller's defaults stay in force.
    if (names.type.empty() || names.subtype.empty()) return false;
    type = code_of(names.type, type_names);
    subtype = code_of(names.subtype, subtype_names(type));
    return true;
}

// The first parameter of that name wins. A present but empty value gives an empty string, which
// differs from none at all.
std::optional<std::string> arpa_mime_ctype_parm_line(std::string_view parameters, std::string_view name) {
    constexpr std::string_view separators = "; \t\r\n";
    for (skip(parameters, separators); !parameters.empty(); skip(parameters, separators)) {
        const std::string_view key = trimmed(take_until(parameters, "=;"));
        // A word without '=' has no value; the loop skips the ';' after it and goes on.
        if (!parameters.starts_with('=')) continue;
        parameters.remove_prefix(1);
        skip(parameters, " \t");
        const bool in_quotes = parameters.starts_with('"');
        if (in_quotes) parameters.remove_prefix(1);
        // Within quotes, blanks and ';' belong to the value, so "a; b.jpg" stays whole; a line's
        // end stops it even if the quote is not closed.
        const std::string_view value = take_until(parameters, in_quotes ? "\"\n" : separators);
        if (equal_cis(key, name)) return std::string(value);
        // The closing quote must go, or it would become part of the next key.
        skip(parameters, "\"");
    }
    return std::nullopt;
}

int arpa_mime_ct_encoding_code(std::string_view field) {
    return code_of(lower_case(trimmed(find_mail_field_body(field))), encoding_names);
}

bool arpa_mime_content_desc(std::string_view field) {
    // A value that begins with a quote must have a second one.
    const std::string_view value = find_mail_field_body(field);
    return !value.starts_with('"') || value.find('"', 1) != value.npos;
}

std::string arpa_mime_content_desc_line(std::string_view field) {
    std::string_view value = without_newline(find_mail_field_body(field));
    const std::size_t quote = value.find('"');
    // Without a quote the whole value counts; otherwise the part between the first quote and the
    // next, or the end.
    if (quote == value.npos) return std::string(value);
    value.remove_prefix(quote + 1);
    return std::string(take_until(value, "\""));
}

// "NAME*=utf-8''K%C3%B6ln", also in pieces: "NAME*0*=utf-8''K%C3", "NAME*1*=%B6ln", "NAME*2=.txt".
static std::string parameter_with_code(std::string_view parameters, const std::string& name) {
    std::string charset, bytes;
    // Adds one piece to `bytes` and tells whether anything has been collected so far. The name
    // with a final '*' is tried first, as its value is in percent codes; the plain name's value is
    // added as it is.
    const auto take = [&](const std::string& piece) {
        std::optional<std::string> value = arpa_mime_ctype_parm_line(parameters, piece + '*');
        if (!value) {
            value = arpa_mime_ctype_parm_line(parameters, piece);
            return value && !bytes.append(*value).empty();
        }
        std::string_view text = *value;
        // The charset and language stand before the first piece alone. "utf-8''K%C3" gives the
        // charset "utf-8"; then both quotes are removed and "K%C3" is left.
        if (bytes.empty() && std::ranges::count(text, '\'') >= 2) {
            charset = take_until(text, "'");
            text.remove_prefix(text.find('\'', 1) + 1);
        }
        std::string escaped(text);
        // With '=' for '%', the codes are those of quoted-printable, and its decoder can read
        // them.
        std::ranges::replace(escaped, '%', '=');
        return !bytes.append(decode_quoted_printable(escaped)).empty();
    };
    constexpr int most_pieces = 100;
    // A name in one piece goes first; otherwise the pieces are taken from 0 upwards until a number
    // is missing.
    if (!take(name))
        for (int piece = 0; piece < most_pieces && take(name + '*' + std::to_string(piece));) piece++;
    // The charset is applied after joining, since a letter's bytes may be divided between two
    // pieces.
    std::string letters = data_from_mail(bytes, charset);
    // A percent code may have brought in a newline or another control character.
    std::ranges::replace_if(letters, is_control, ' ');
    return letters;
}

static std::string parameter_in(std::string_view parameters, std::string_view name) {
    const std::optional<std::string> plain = arpa_mime_ctype_parm_line(parameters, name);
    // The forms with '*' are read when the plain parameter is absent; the plain one may hold
    // encoded words.
    return plain ? decode_mail_words(*plain) : parameter_with_code(parameters, std::string(name));
}

std::string mime_content::parameter(std::string_view name) const {
    return parameter_in(parameters, name);
}

std::string mime_content::file_name() const {
    const std::string name = parameter("name");
    // "name" comes from the type field and "filename" from the disposition, which is asked when
    // the first is missing or empty.
    return name.empty() ? parameter_in(disposition, "filename") : name;
}

mime_content read_mime_content(std::string_view text, mime_content defaults) {
    mime_content content = std::move(defaults);
    content.description = decode_mail_words(
        arpa_mime_content_desc_line(get_unfolded_field(text, "content-description", arpa_mime_content_desc)));
    const content_type names =
        arpa_mime_ctype_line(get_unfolded_field(text, "content-type", arpa_mime_ctype));
    // If the field is missing or has no subtype, the default codes stay.
    arpa_mime_ctype_code(names, content.type, content.subtype);
    // The parameters are replaced whenever a type is given, even one without a code, so they
    // belong to the message's own field.
    if (!names.type.empty()) content.parameters = names.parameters;
    content.disposition = get_unfolded_field(text, "content-disposition", arpa_any);
    const std::string encoding = get_unfolded_field(text, "content-transfer-encoding", arpa_any);
    // An encoding that is given but not in the list becomes mime_unknown, not the default.
    if (!encoding.empty()) content.encoding = arpa_mime_ct_encoding_code(encoding);
    return content;
}

bool is_mime_message(std::string_view text) {
    const std::string field = get_unfolded_field(text, "mime-version", arpa_mime_version);
    return !field.empty() && arpa_mime_check_version(arpa_mime_version_line(field));
}

// Whoever could foretell it might end a part within its text, and go on with a file of his own.
std::string arpa_mime_build_boundary() {
    std::random_device random;
    // Zeroed, so the host's name is an empty string if uname fails.
    utsname machine{};
    uname(&machine);
    // User, process, host and time could be guessed; the 64 random bits at the end, made of two
    // draws of 32, could not.
    return text_format("%u.%d.%s.%lld.%llu", getuid(), getpid(), machine.nodename,
                       static_cast<long long>(std::time(nullptr)),
                       static_cast<unsigned long long>(random()) << 32 | random());
}

boundary_kind arpa_mime_is_boundary(mail_line line, std::string_view boundary) {
    if (boundary.empty() || !line.starts_with("--") || !line.substr(2).starts_with(boundary))
        return no_boundary;
    line.remove_prefix(2 + boundary.size());
    // Nothing else may follow the boundary, so "--b2\n" is no boundary for "b".
    return line == "\n" ? opening_boundary : line == "--\n" ? closing_boundary : no_boundary;
}

std::string_view up_to_boundary(std::string_view text, std::string_view boundary) {
    // Stops before the first opening or closing line, and without one returns the whole text.
    std::string_view rest = text;
    while (!rest.empty() && arpa_mime_is_boundary(first_line(rest), boundary) == no_boundary) take_line(rest);
    return text.substr(0, text.size() - rest.size());
}

std::size_t find_closing_boundary(std::string_view text, std::string_view boundary) {
    for (std::string_view rest = text; !rest.empty();)
        if (const mail_line line = take_line(rest); arpa_mime_is_boundary(line, boundary) == closing_boundary)
            return offset_in(text, line);
    return text.npos;
}

// Transfer programs refuse longer lines, or cut them anywhere.
static bool has_longer_lines(std::string_view text) {
    constexpr std::size_t longest_line = 998;
    while (!text.empty())
        if (without_newline(take_line(text)).size() > longest_line) return true;
    return false;
}

mime_header plain_text_header(std::string_view text) {
    mime_header header;
    // This replaces the whole header, so it must come before the test for long lines, which
    // changes the encoding and keeps the charset.
    if (!is_ascii(text)) header = {.encoding = encoding_8bit, .charset = charset_of(text)};
    if (has_longer_lines(text)) header.encoding = encoding_quoted;
    return header;
}

void add_in_mime_hdr(std::string& text, const mime_header& header) {
    std::string type = name_of(header.type, type_names) + '/';
    // A subtype given by name goes before the code, so types outside the lists can be written as
    // well.
    type += header.subtype_name.empty() ? name_of(header.subtype, subtype_names(header.type))
                                        : header.subtype_name;
    type += "; charset=" + std::string(header.charset);
    if (!header.boundary.empty()) type += "; boundary=" + in_quotes_safely(header.boundary);
    if (!header.name.empty()) type += "; name=" + in_quotes_safely(header.name);

    // set_field replaces a field at its place or adds it at the end of the header, so new fields
    // appear in the order of these calls.
    if (header.with_version) set_field(text, "Mime-Version", arpa_mime_version, "1.0");
    set_field(text, "Content-Type", arpa_mime_ctype, type);
    set_field(text, "Content-Transfer-Encoding", arpa_any, name_of(header.encoding, encoding_names));
    if (!header.description.empty())
        set_field(text, "Content-Description", arpa_mime_content_desc, in_quotes_safely(header.description));
}
