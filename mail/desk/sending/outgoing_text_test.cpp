/*
 * Checks the way from typed text to a message, and what happens to a forwarded MIME message when
 * the user adds a remark. The first test sends small texts through the same chain of calls and
 * compares the whole result. The second compares whole messages too, after giving the generated
 * boundary a fixed name. The third looks for parts of the result, to show that a remark and an
 * original in different charsets both keep their bytes.
 */
#include "mail/desk/sending/outgoing_text.h"

#include <gtest/gtest.h>

#include "mail/store/message/header_fields.h"
#include "mail/store/message/mime.h"

TEST(outgoing_text, header_and_body_are_set_apart) {
    // What was typed, and what should be sent. Near pairs show where the line is drawn: "X-Job: 7"
    // stays in the header while "Comments: none" becomes body, and "From me" is left alone while
    // the dated line gets a ">".
    const std::pair<std::string, std::string> cases[] = {
        {"Subject: a\nbody\n", "Subject: a\n\nbody\n"},
        {"Subject: a\n\n\n\nbody\n\n\nmore\n", "Subject: a\n\nbody\n\n\nmore\n"},
        {"Subject: a\nReply-To: carl\nbody\n", "Subject: a\nReply-To: carl\n\nbody\n"},
        {"Subject: a\n\tgoes on\n  indented body\n", "Subject: a\n\tgoes on\n\n  indented body\n"},
        {"Subject: a\nReceived: 12 crates\n", "Subject: a\n\nReceived: 12 crates\n"},
        {"Subject: a\nX-Job: 7\nComments: none\n", "Subject: a\nX-Job: 7\n\nComments: none\n"},
        {"Subject: a\n\nStatus: Good\n", "Subject: a\n\n Status: Good\n"},
        {"no subject\n", "\nno subject\n"},
        {"Please hurry. Subject: a\nbody\n", "Subject: a\n\nPlease hurry.\nbody\n"},
        {"Dear Bob,\nSubject: a\n\nbody\n", "Subject: a\n\nDear Bob,\n\nbody\n"},
        {"no subject\n>Subject: a\n", "\nno subject\n>Subject: a\n"},
        {"Subject: a\n\nFrom me\nFrom bob Mon Mar  1 09:00:00 2021\n",
         "Subject: a\n\nFrom me\n>From bob Mon Mar  1 09:00:00 2021\n"},
    };
    // The order matters: the subject is brought to the front and closed off before the blocks are
    // tidied, and separators are quoted last.
    for (const auto& [typed, sent] : cases)
        EXPECT_EQ(quote_separators(tidy_header_blocks(with_header_end(typed), false)), sent);
}

TEST(outgoing_text, a_remark_to_a_forwarded_content_becomes_a_part_of_its_own) {
    const std::string head = "Subject: a\nMime-Version: 1.0\n",
                      seven_bit = "Content-Transfer-Encoding: 7bit\n",
                      remark = "Content-Type: text/plain; charset=us-ascii\n" + seven_bit + "\nLook\n\n",
                      parts = "--in\n\none\n--in--\n", photo = "Content-Type: image/gif\n",
                      choice = "Content-Type: multipart/alternative; boundary=in\n",
                      list = "Content-Type: multipart/mixed; boundary=in\n";
    // The expected wrapping: the remark as the first part, the content with its own fields as the
    // second.
    const auto beside_it = [&](const std::string& content) {
        return "Content-Type: multipart/mixed; charset=us-ascii; boundary=\"out\"\n" + seven_bit +
               "\n--out\n" + remark + "--out\n" + content + "\n--out--\n";
    };
    // The image and the alternatives are wrapped, the mixed message takes the remark in as its
    // first part, and content without a type simply has the remark above it.
    const std::tuple<std::string, std::string, std::string> cases[] = {
        {photo, "GIF\n", beside_it(photo + "\nGIF\n")},
        {choice, parts, beside_it(choice + '\n' + parts)},
        {list, parts, list + "\n--in\n" + remark + parts},
        {"", "Hello\n", "\nLook\nHello\n"},
    };
    for (const auto& [type, content, sent] : cases) {
        const std::string header = head + type + '\n';
        // A forward that the user left alone comes back byte for byte.
        EXPECT_EQ(forwarded_mime_text(header + content, header + content), header + content);
        std::string text = forwarded_mime_text(header + "Look\n" + content, header + content);
        const std::string boundary = read_mime_content(header_of(text)).parameter("boundary");
        // A generated boundary is replaced by "out" wherever it stands. An empty one must be kept
        // out of the loop, because find would report it at 0 without end.
        for (std::size_t at;
             boundary != "in" && !boundary.empty() && (at = text.find(boundary)) != text.npos;)
            text.replace(at, boundary.size(), "out");
        EXPECT_EQ(text, head + sent);
    }
}

TEST(outgoing_text, a_remark_and_a_subject_keep_their_letters_whatever_the_original_s_code) {
    // The body literal is split before its "e", which would otherwise be read as another digit of
    // the hex escape.
    const std::string subject = "Subject: =?iso-2022-jp?b?GyRCOl84S0pzOXAbKEI=?=\n",
                      fields = "Mime-Version: 1.0\n",
                      plain = "Content-Type: text/plain; charset=utf-8\nContent-Transfer-Encoding: 8bit\n",
                      body =
                          "Gr\xc3\xbc\xc3\x9f"
                          "e\n";
    const std::string original = subject + fields + plain + '\n' + body;
    // The subject arrives as question marks and must leave as the original's encoded line. The
    // remark is not valid UTF-8, so it cannot share the body's charset and needs a part of its
    // own.
    const std::string text =
        forwarded_mime_text("Subject: ????\n" + fields + plain + "\nF\xfcr Dich\n" + body, original);
    EXPECT_TRUE(text.starts_with(subject + fields + "Content-Type: multipart/mixed;")) << text;
    EXPECT_NE(text.find("charset=iso-8859-1\nContent-Transfer-Encoding: 8bit\n\nF\xfcr Dich\n"), text.npos)
        << text;
    // The original's content fields must stand directly above its untouched body.
    EXPECT_NE(text.find(plain + '\n' + body), text.npos) << text;
}
