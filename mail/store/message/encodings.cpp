/*
 * Converts content to and from quoted-printable, base64 and uuencode. The encoders produce short
 * lines, and encoded_content picks between the two that MIME uses. The decoders report no errors:
 * they skip or keep what they can't read and go on, as mail may be damaged on its way. For
 * uuencode, uu_header recognises the first line, uu_lines finds where the block ends, and
 * uu_decode works on those lines.
 */
#include "mail/store/message/encodings.h"

#include <cctype>
#include <charconv>
#include <cstdint>

#include "lib/base64.h"
#include "lib/text.h"
#include "mail/store/message/header_fields.h"
#include "mail/store/message/mail_text.h"
#include "mail/store/message/mime.h"

// A file's mode also holds its type: 0100644 becomes 0644.
constexpr int permission_bits = 0777;

// Mailboxes and transfer programs act on lines that begin so.
static bool must_not_begin_line(std::string_view bytes) {
    return bytes.starts_with('.') || begins_cis(bytes, "From ") || begins_cis(bytes, "From:") ||
           bytes.starts_with(attached_note_mark);
}

// "a=b" becomes "a=3Db=" and a newline, which decodes to "a=b" again.
std::string encode_quoted_printable(std::string_view bytes) {
    constexpr std::size_t longest_line = 73;
    constexpr std::string_view hex_digits = "0123456789ABCDEF";
    std::string text;
    std::size_t line_start = 0;
    for (; !bytes.empty(); bytes.remove_prefix(1)) {
        const auto byte = static_cast<unsigned char>(bytes.front());
        // A blank before a newline is encoded because it could be stripped on the way. At the
        // start of a line, one encoded character is enough to hide a dangerous beginning: "From "
        // becomes "=46rom ".
        const bool is_plain = byte >= ' ' && byte < 128 && byte != '=' && !bytes.starts_with(" \n") &&
                              !(text.size() == line_start && must_not_begin_line(bytes));
        if (is_plain || byte == '\n')
            text += bytes.front();
        else
            text += {'=', hex_digits[byte >> 4], hex_digits[byte & 0xF]};
        if (byte != '\n' && text.size() - line_start > longest_line) text += "=\n";
        // Holds for soft breaks too, so the byte after one is again tested as the start of a line.
        if (text.back() == '\n') line_start = text.size();
    }
    // A text without a final newline ends in a soft break, or decoding would add a line end.
    if (text.size() > line_start) text += "=\n";
    return text;
}

// All the digits must be used up. As value is unsigned, from_chars refuses a minus sign too.
static std::optional<int> number_in_base(std::string_view digits, int base) {
    unsigned value = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value, base);
    if (error != std::errc() || end != digits.data() + digits.size()) return std::nullopt;
    return static_cast<int>(value);
}

std::string decode_quoted_printable(std::string_view text) {
    std::string bytes;
    while (!text.empty()) {
        mail_line line = take_line(text);
        for (std::size_t sign; (sign = line.find('=')) != line.npos;) {
            bytes += line.substr(0, sign);
            line.remove_prefix(sign + 1);
            // A "=" with nothing but blanks behind it joins this line to the next.
            if (line.size() < 2 || strip_trail(line).empty()) {
                line = {};  // a soft break
            } else if (const std::optional<int> byte = number_in_base(line.substr(0, 2), 16)) {
                bytes += static_cast<char>(*byte);
                line.remove_prefix(2);
            } else {
                // No hex digits follow, so the sign stands for itself, and the search goes on
                // behind it.
                bytes += '=';
            }
        }
        bytes += line;
    }
    return bytes;
}

std::string encode_base64_lines(std::string_view bytes) {
    // 57 is a multiple of 3, so only the last line can need padding.
    constexpr std::size_t bytes_per_line = 57;  // 76 characters
    std::string text;
    for (std::size_t at = 0; at < bytes.size(); at += bytes_per_line)
        text.append(base64_encode(bytes.substr(at, bytes_per_line))) += '\n';
    return text;
}

std::string encoded_content(std::string_view bytes, int encoding) {
    return encoding == encoding_base64   ? encode_base64_lines(bytes)
           : encoding == encoding_quoted ? encode_quoted_printable(bytes)
                                         : std::string(bytes);
}

// Stops at the first "=", which is padding, and drops line ends and all else outside the alphabet.
// Letters above 'z', which isalnum may accept in some locales, go as well.
std::string decode_base64_lines(std::string_view text) {
    std::string letters(text.substr(0, text.find('=')));
    std::erase_if(letters,
                  [](unsigned char c) { return (c > 'z' || !std::isalnum(c)) && c != '+' && c != '/'; });
    return base64_decode(letters);
}

// Zero would be a blank, which can get lost at a line's end, so a backquote is written. uu_to_char
// turns both into 0: 96 - 32 is 64, and the mask clears it.
static char char_to_uu(std::uint32_t value) {
    return (value & 0x3F) == 0 ? '`' : static_cast<char>((value & 0x3F) + ' ');
}

static std::uint32_t uu_to_char(char c) {
    return static_cast<std::uint32_t>(c - ' ') & 0x3F;
}

std::string uu_encode(std::string_view bytes, int mode, std::string_view name) {
    constexpr std::size_t bytes_per_line = 45;
    std::string text = text_format("begin %03o ", mode & permission_bits);
    // A blank would split the name, and uu_header accepts just one word there.
    for (const char c : name) text += c == ' ' || is_control(c) ? '_' : c;
    text += '\n';
    do {
        std::string line(bytes.substr(0, bytes_per_line));
        bytes.remove_prefix(line.size());
        // The line begins with its number of bytes: "Cat" becomes "#0V%T", where '#' is 3 + 32.
        text += static_cast<char>(line.size() + ' ');
        // Zero bytes fill the last group of three; the count in front tells the decoder to drop
        // them.
        line.resize((line.size() + 2) / 3 * 3);
        for (std::size_t at = 0; at < line.size(); at += 3) {
            const std::uint32_t group = get_be24(reinterpret_cast<const std::uint8_t*>(&line[at]));
            for (const int shift : {18, 12, 6, 0}) text += char_to_uu(group >> shift);
        }
        text += '\n';
    } while (!bytes.empty());
    return text += "end\n";
}

// Being strict keeps prose out: "begin 644 files now" has a fourth word and is refused.
std::optional<std::string> uu_header(mail_line line) {
    constexpr std::size_t most_digits = 4;
    if (!begins_cis(line, "begin")) return std::nullopt;
    const std::string_view digits = word_of(line, 1), name = word_of(line, 2);
    const std::optional<int> mode = number_in_base(digits, 8);
    if (!mode || digits.size() > most_digits || name.empty() || !word_of(line, 3).empty())
        return std::nullopt;
    return std::string(name);
}

bool uu_trailer(mail_line line) {
    return equal_cis(line, "end\n");
}

// The code has no small letters.
bool is_prose(std::string_view text) {
    while (text.starts_with('\n')) text.remove_prefix(1);
    const mail_line line = first_line(text);
    // An empty text counts as prose; a line without any small letter doesn't.
    return line.empty() || (!uu_trailer(line) && upper_case(line) != line);
}

// The result includes the "end" line but stops before another "begin" line. The text must
// therefore start behind its own header, or nothing is returned.
std::string_view uu_lines(std::string_view text) {
    std::string_view rest = text;
    while (!rest.empty() && !uu_header(first_line(rest))) {
        const mail_line line = take_line(rest);
        // A backquote line closes the block, unless "end" follows, which is then taken too.
        if (uu_trailer(line) || (line.starts_with('`') && !uu_trailer(first_line(rest)))) break;
    }
    return text.substr(0, text.size() - rest.size());
}

std::string uu_decode(std::string_view text) {
    std::string bytes;
    for (text = uu_lines(text); !text.empty();) {
        const mail_line whole = take_line(text);
        if (uu_trailer(whole)) break;
        if (whole == "\n") continue;
        // 'M' stands for 45 bytes. The mask keeps even a damaged count to 63 at most.
        const std::size_t end = bytes.size() + uu_to_char(whole.front());
        const std::string_view line = without_newline(whole);
        // Blanks at the end of a line, which stand for zero bits, may have been lost on the way.
        for (std::size_t at = 1; bytes.size() < end; at += 4) {
            std::uint32_t group = 0;
            for (std::size_t i = at; i < at + 4; i++)
                group = group << 6 | (i < line.size() ? uu_to_char(line[i]) : 0);
            for (const int shift : {16, 8, 0}) bytes += static_cast<char>(group >> shift);
        }
        // Groups yield three bytes each, so a count of 1 leaves two too many, which are cut off
        // here.
        bytes.resize(end);
    }
    return bytes;
}
