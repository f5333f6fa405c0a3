// Header fields, addresses, MIME fields and encodings.
#include <gtest/gtest.h>

#include <random>

#include "lib/scoped_value.h"
#include "lib/site/settings.h"
#include "mail/store/message/charsets.h"
#include "mail/store/message/encodings.h"
#include "mail/store/message/header_fields.h"
#include "mail/store/message/mime.h"
#include "mail/store/message/readable.h"

TEST(header_fields, only_a_dated_from_line_is_a_separator) {
    // Each refused line fails one check: the hour reaches its limit of 24, 'x' is no digit, day 32
    // is past 31, no word follows the time, "on" is no weekday after the sender "here", and '>'
    // stands before "From".
    const std::pair<const char*, bool> cases[] = {
        {"From ann Mon Mar  1 09:00:00 2021\n", true},   {"from ann MONDAY march 31 23:59 CET 2021\n", true},
        {"From ann Mon Mar  1 24:00:00 2021\n", false},  {"From ann Mon Mar  1 12:3x 2021\n", false},
        {"From ann Mon Mar 32 09:00:00 2021\n", false},  {"From ann Mon Mar  1 09:00:00\n", false},
        {"From here on we go by the new list\n", false}, {">From ann Mon Mar  1 09:00:00 2021\n", false}};
    for (const auto& [line, valid] : cases) EXPECT_EQ(is_separator_line(line), valid) << line;
    // The blank and the newline each become '_', so the sender is the one word "two_words_" and
    // the weekday follows where it is expected.
    EXPECT_TRUE(is_separator_line(separator_line("two words\n", 0)));
}

TEST(header_fields, an_empty_line_before_a_status_or_separator_does_not_end_the_header) {
    // The first empty line has a valid status line after it, so the header goes on; the second is
    // followed by "To:", which is neither status nor separator, and ends it. "Subjects" is no
    // match, for 's' stands where a blank or ':' must.
    const std::string text = "Subjects: no\nSubject: one\n\ttwo\n\nStatus: G\n\nTo: body\n";
    EXPECT_EQ(get_unfolded_field(text, "subject", arpa_subject), "Subject: one two\n");
    EXPECT_EQ(status_letter(text), 'G');
    EXPECT_EQ(get_mail_field(text, "to", arpa_to), "");
    // The first empty line comes before a quoted separator, whose '>' is passed over, so the body
    // begins after the second.
    EXPECT_EQ(body_of("A: 1\n\n>From ann Mon Mar  1 09:00:00 2021\n\nbody\n"), "body\n");
}

TEST(header_fields, a_reply_goes_to_the_first_sound_address) {
    // The first Reply-To goes before From, but the second, a bare address in angle brackets, is
    // expected to give way to the folded From. A parenthesis or quote left open spoils the From
    // field, and the sender of the separator is taken.
    const std::pair<const char*, const char*> cases[] = {
        {"From: Ann <ann@a.org>\nReply-To: sales@b.org (Sales)\n", "sales @b.org"},
        {"From: Ann\n <ann@a.org>\nReply-To: <x@b.org>\n", "ann @a.org"},
        {"From: gate!ann\n", "ann @gate"},
        {"From: ann@a.org (Ann\n", "envelope @c.org"},
        {"From: \"Ann <ann@a.org>\n", "envelope @c.org"}};
    for (const auto& [header, expected] : cases) {
        mail_msg message;
        message.separator = separator_line("envelope@c.org", 0);
        message.set_text(header);
        const reply_address found = get_reply_to(message);
        EXPECT_EQ(found.reply_to + ' ' + found.host, expected) << header;
    }
}

TEST(mime, parameters_are_read_from_the_unfolded_field) {
    // "flag" has no value and must not swallow the parameter after it; the ';' in quotes ends
    // nothing, and just the first '=' of "boundary=b=1" parts name from value. Capitals and the
    // blank after "BASE64" must not matter.
    const mime_content content = read_mime_content(
        "Content-Type: Image/JPEG; filename=x; flag;\n\tNAME=\"a; b.jpg\" ;boundary=b=1\n"
        "Content-Transfer-Encoding: BASE64 \nContent-Description: \"a cat\"\n");
    EXPECT_EQ(std::tuple(content.type, content.subtype, content.encoding, content.description),
              std::tuple(mime_image, image_jpeg, encoding_base64, "a cat"));
    EXPECT_EQ(content.parameter("name"), "a; b.jpg");
    EXPECT_EQ(content.parameter("boundary"), "b=1");
}

TEST(mime, nobody_can_foretell_a_boundary_by_the_one_before) {
    const auto chance = [] {
        const std::string boundary = arpa_mime_build_boundary();
        // The host's name in the boundary may hold dots itself, so the random number is sought
        // from the end.
        return std::stoull(boundary.substr(boundary.rfind('.') + 1));
    };
    // The braces matter: this form of std::minmax returns values, while the one with two arguments
    // would return references to numbers that are already gone.
    const auto [less, more] = std::minmax({chance(), chance()});
    // Two random numbers of 64 bits practically never lie so close, whereas a counter's next value
    // would.
    EXPECT_GT(more - less, 1000U);
}

TEST(mime, a_file_is_named_in_either_field_and_in_any_letters) {
    // The expected names are in UTF-8, which the data holds in this mode. The old value comes back
    // at the end of the scope.
    const scoped_value<char> mode(_multi_byte_data, 'M');
    // "name" wins over "filename". In the name that comes in pieces, the first alone gives the
    // charset, the second is decoded by it too, and the third, without a final '*', is taken as it
    // stands.
    const std::pair<std::string, std::string> cases[] = {
        {"Content-Type: a/b; name=x.pdf\nContent-Disposition: attachment; filename=y.pdf\n", "x.pdf"},
        {"Content-Disposition: attachment; filename=\"=?utf-8?q?=C3=B6?=.pdf\"\n", "ö.pdf"},
        {"Content-Disposition: attachment; filename*=UTF-8''%CE%A4%CE%B9%CE%BC%CE%AE.pdf\n", "Τιμή.pdf"},
        {"Content-Disposition: attachment;\n filename*0*=iso-8859-7'el'%D4%E9;\n filename*1*=%EC%DE;\n"
         " filename*2=\".pdf\"\n",
         "Τιμή.pdf"},
        {"Content-Disposition: inline\n", ""},
    };
    for (const auto& [header, name] : cases) EXPECT_EQ(read_mime_content(header).file_name(), name) << header;
}

TEST(mime, a_program_reads_texts_and_not_their_codes) {
    const scoped_value<char> mode(_multi_byte_data, 'M');
    const std::string version = "Mime-Version: 1.0\n",
                      type = "Content-Type: text/plain; charset=windows-1255\n",
                      coded = type + "Content-Transfer-Encoding: base64\n\n+ezl7Q==\n",
                      file = "--b\nContent-Type: a/b\nContent-Transfer-Encoding: base64\n\nT05F\n--b--\n",
                      parts = "Content-Type: multipart/mixed; boundary=b\n\n";
    // The four bytes in base64 are "שלום" in windows-1255. A decoded text loses its encoding field
    // and ends in a newline, while the attached file keeps both its field and its code. The last
    // message names no charset, and its byte F6 is still read as "ö".
    const std::pair<std::string, std::string> cases[] = {
        {"Subject: =?koi8-r?q?=FA=C1=CB=C1=DA?= 7\n" + version + coded,
         "Subject: Заказ 7\n" + version + type + "\nשלום\n"},
        {version + parts + "--b\n" + coded + file, version + parts + "--b\n" + type + "\nשלום\n" + file},
        {"Subject: a\n\nK\xf6ln\n", "Subject: a\n\nKöln\n"},
    };
    for (const auto& [stored, read] : cases) EXPECT_EQ(readable_message(stored), read) << stored;
}

TEST(mime, fields_take_the_place_of_old_ones_and_a_name_adds_none) {
    std::string text = "Content-Type: text/html;\n charset=x\nSubject: s\n\n indented\n";
    // The quote and the newline in the name each become '_', so "Bcc" stays inside the quotes and
    // starts no field.
    add_in_mime_hdr(text, {.with_version = true, .name = "a\"\nBcc: x"});
    EXPECT_EQ(
        text,
        "Content-Type: text/plain; charset=us-ascii; name=\"a__Bcc: x\"\nSubject: s\nMime-Version: 1.0\n"
        "Content-Transfer-Encoding: 7bit\n\n indented\n");
}

TEST(mime, a_text_beyond_ascii_says_its_code) {
    // FC alone is "ü" in iso-8859-1, C3 BC is the same letter in UTF-8, and 80 is the euro sign of
    // windows-1252, where iso-8859-1 has no printable character.
    for (const auto& [text, charset] : {std::pair("M\xfcller", "iso-8859-1"),
                                        {"M\xc3\xbcller", "utf-8"},
                                        {"\x80 5 f\xfcr", "windows-1252"}}) {
        std::string fields;
        add_in_mime_hdr(fields, plain_text_header(text));
        EXPECT_EQ(fields, "Content-Type: text/plain; charset=" + std::string(charset) +
                              "\nContent-Transfer-Encoding: 8bit\n");
    }
}

TEST(mime, one_half_letter_leaves_the_others_readable) {
    const scoped_value<char> utf_8(_multi_byte_data, 'M');
    EXPECT_STREQ(plain_text_header("Łódź \xc5").charset, "utf-8");
    // C9 BB would be a sound letter in UTF-8, but FC and E9 are not, so one chance pair must not
    // decide for it.
    EXPECT_STREQ(plain_text_header("M\xfcller \xc9\xbb \xe9").charset, "iso-8859-1");  // an old list
}

TEST(charsets, letters_of_any_mail_program_become_those_of_the_data) {
    // Some texts are split after "\xf3" because the 'd' that follows is a hexadecimal digit and
    // would be read as part of the escape.
    const struct {
        std::string text, charset, latin_1, utf_8;
    } cases[] = {
        {"Köln – Łódź", "UTF-8",
         "K\xf6ln - ?\xf3"
         "d?",
         "Köln – Łódź"},
        {"\xa3\xf3"
         "d\xbc",
         "iso-8859-2",
         "?\xf3"
         "d?",
         "Łódź"},
        {"K\xf6ln", "", "K\xf6ln", "Köln"},
        {"5 €", "utf-8", "5 \x80", "5 €"},
        {"\x93K\xf6ln\x94 5 \x80", "windows-1252", "\"K\xf6ln\" 5 \x80", "“Köln” 5 €"},
        {"Köln", "iso-8859-1", "K\xf6ln", "Köln"},    // labelled wrongly
        {"Łódź \xc5", "", "Łódź \xc5", "Łódź \xc5"},  // a letter cut in half
        {"K\xf6ln", "x-unknown", "K\xf6ln", "Köln"},
        {"a\xc3", "utf-8", "a?", "a\xc3"},
        {"\xe7\xf9\xe1\xe5\xf0\xe9\xfa", "windows-1255", "???????",
         "חשבונית"},  // a point may follow the last
        {"\xf9\xec\xe5\xed", "iso-8859-8-I", "????", "שלום"},
        {"\x1b$B@A5a=q\x1b(B", "ISO-2022-JP", "???", "請求書"},
    };
    for (const auto& [text, charset, latin_1, utf_8] : cases) {
        // The first check runs in the mode for one byte per letter, where a letter without a place
        // becomes '?'; the second switches to UTF-8 until the end of this round.
        EXPECT_EQ(data_from_mail(text, charset), latin_1) << text;
        const scoped_value<char> mode(_multi_byte_data, 'M');
        EXPECT_EQ(data_from_mail(text, charset), utf_8) << text;
    }
}

TEST(charsets, words_of_a_field_are_encoded_where_they_need_it) {
    // The blanks between two encoded words vanish, and "ö" is cut between them, C3 in one and B6
    // in the next, so their bytes must be joined before they are read. In the second field the
    // language "*de" is ignored, the coded newline becomes a blank, and malformed words stay as
    // they are.
    const std::pair<std::string, std::string> cases[] = {
        {"Subject: =?utf-8?b?S8O2bG4=?= =?UTF-8?Q?_K=C3?=\n =?utf-8?q?=B6ln?= 1\n",
         "Subject: K\xf6ln K\xf6ln 1\n"},
        {"=?iso-8859-1*de?q?a=0AB?= =? =?x?y?z?= =?utf-8?b?", "a B =? =?x?y?z?= =?utf-8?b?"},
    };
    for (const auto& [field, decoded] : cases) EXPECT_EQ(decode_mail_words(field), decoded);
    // Both names go into one encoded word with the blank between them, while the address stays
    // readable.
    EXPECT_EQ(encode_mail_words("From: J\xf6rg M\xfcller <jm> x\n"),
              "From: =?iso-8859-1?b?SvZyZyBN/GxsZXI=?= <jm> x\n");
    EXPECT_EQ(encode_mail_words("Subject: 5 \x80\n"), "Subject: 5 =?windows-1252?b?gA==?=\n");
    // The first word has 62 bytes, which are 84 characters in base64, more than the 75 an encoded
    // word may have; it must be split and still come back whole.
    const std::string long_words = "\xc3\xa4" + std::string(60, 'b') + " \xc3\xb6";
    const scoped_value<char> mode(_multi_byte_data, 'M');
    EXPECT_EQ(decode_mail_words(encode_mail_words(long_words)), long_words);
}

TEST(encodings, quoted_printable_leaves_no_line_that_mail_programs_act_on) {
    // Blanks at a line's end, a lone dot and "From " at a line's start are coded, and the missing
    // last newline is marked by a final '='.
    EXPECT_EQ(encode_quoted_printable("a=b.\t\n.\nFrom x \nend"), "a=3Db.=09\n=2E\n=46rom x=20\nend=\n");
    const std::string full(74, 'x');
    // The line break that the encoder puts in after 74 characters moves "From" to the start of a
    // line, so it must be coded there as well.
    EXPECT_EQ(encode_quoted_printable(full + "From x\n"), full + "=\n=46rom x\n");
    // Small hexadecimal digits count, '=' before either kind of line end joins the lines, and
    // "=ZZ" is no code and stays.
    EXPECT_EQ(decode_quoted_printable("caf=e9=\n =ZZ=\r\n!"), "caf\xe9 =ZZ!");
}

TEST(encodings, give_back_any_bytes) {
    // The fixed seed gives the same bytes in every run, so a failure can be repeated.
    std::mt19937 random(1);
    for (std::size_t size = 0; size < 200; size++) {
        std::string bytes;
        // About half the bytes are ones that the encodings treat specially. The literal has five
        // characters, and index 5 picks its closing zero byte.
        while (bytes.size() < size)
            bytes += random() % 2 ? " \n.=\r"[random() % 6] : static_cast<char>(random());
        ASSERT_EQ(decode_quoted_printable(encode_quoted_printable(bytes)), bytes);
        ASSERT_EQ(decode_base64_lines(encode_base64_lines(bytes)), bytes);
        // The text after "end" must not be decoded, and uu_decode starts after the "begin" line.
        const std::string encoded = uu_encode(bytes, 0640, "f") + "more text\n";
        ASSERT_EQ(uu_decode(std::string_view(encoded).substr(first_line(encoded).size())), bytes);
    }
    // '#' is 32 + 3, for three bytes. The bits of "Cat" in sixes are 16, 54, 5 and 52, which with
    // 32 added are "0V%T".
    EXPECT_EQ(uu_encode("Cat", 0644, "a b"), "begin 644 a_b\n#0V%T\nend\n");
    EXPECT_EQ(uu_header("begin 4755 x\n"), "x");
    // A mode is octal, and 9 is no octal digit.
    EXPECT_FALSE(uu_header("begin 9 x\n"));
}
