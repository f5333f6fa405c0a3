// Display lines, and the attachments found on the way.
#include "mail/desk/message/display_lines.h"

#include <gtest/gtest.h>

#include <random>

#include "lib/scoped_value.h"
#include "mail/desk/message/extraction.h"
#include "mail/store/boxes/mail_format.h"
#include "mail/store/message/header_fields.h"
#include "mail/store/session.h"

// The parts are separate constants so that a test can write what is left after a removal as the
// sum of the others. In `nested` the attachments count as 0 and 1 for the two texts of `letter`, 2
// for `note` and 3 for `photo`.
const std::string header = "Subject: s\nMime-Version: 1.0\nContent-Type: multipart/mixed;\n boundary=out\n\n";
const std::string letter =
    "--out\nContent-Type: multipart/alternative; boundary=in\n\n"
    "--in\nContent-Transfer-Encoding: quoted-printable\n\ncaf=E9 au=\n lait\n"
    "--in\nContent-Type: text/html\n\n<p>\n--in--\n";
// The body has a line that looks like a header field, which must come through as text.
const std::string note = "--out\nContent-Type: text/plain; name=\"../a b\"\n\n\nStatus: new\n\n";
// The base64 is broken in the middle of its group of four, `Q2F0`, so it gives "Cat" only when the
// lines are joined before decoding.
const std::string photo =
    "--out\nContent-Type: image/jpeg;\n name=p.jpg\nContent-Description: \"A cat\"\n"
    "Content-Transfer-Encoding: base64\n\nQ2\nF0\n";
const std::string nested = header + letter + note + photo + "--out--\n\n";
// `#` stands for three bytes, and `0V%T` is "Cat".
const std::string uuencoded = "Subject: s\n\nsee\nbegin 4755 cat\n#0V%T\n`\nend\nbye\n";

// The result has strings and offsets but no views, so it may outlive the message made here.
static shown_message shown(const std::string& text) {
    mail_msg message;
    message.set_text(text);
    return build_display_lines(message);
}

// Each line ends in a bar, so an empty line shows as two bars in a row.
static std::string screen(const std::string& text) {
    std::string all;
    for (const std::string& line : shown(text).lines) all.append(without_newline(line)) += '|';
    return all;
}

TEST(display_lines, show_text_and_a_marker_for_each_attachment) {
    const std::string x80(80, 'x');
    // The first case drops a field with its continuation line, wraps 160 letters into two full
    // lines and blanks a tab. In `nested`, the second plain text shows without a marker although
    // it has a name, while the HTML text gets one.
    const std::pair<std::string, std::string> cases[] = {
        {"\f\nX-Mailer: m\n more\nTo: a\n\n" + x80 + x80 + "y\tz\n\n", "To: a||" + x80 + '|' + x80 + "|y z|"},
        {"\n " + x80 + "x  end\n", "| " + x80.substr(1) + "|xx  end|"},
        {uuencoded, "Subject: s||see||*** Unix-to-Unix attachment ***|*** cat ***|bye|"},
        {"Subject: s\n\nBegin 10 am\n\nBring the books\n", "Subject: s||Begin 10 am||Bring the books|"},
        {nested,
         "Subject: s|caf\xe9 au lait||*** Unknown Text attachment ***|<p>|Status: new||"
         "*** JPEG Image attachment ***|*** p.jpg ***|*** A cat ***|"},
        {"Subject: =?utf-8?q?K=C3?=\n =?utf-8?q?=B6ln?=\nMime-Version: 1.0\nContent-Type: text/plain; "
         "charset=\"UTF-8\"\n"
         "Content-Transfer-Encoding: base64\n\nxYHDs2TFuiDDpAo=\n",
         "Subject: K\xf6ln|?\xf3"
         "d? \xe4|"},
        {"Mime-Version: 1.0\nContent-Type: message/partial; number=1; total=2\n\nx\n",
         "|*** Part 1 of 2 ***|"}};
    for (const auto& [text, expected] : cases) EXPECT_EQ(screen(text), expected + "*** End of Message ***|");

    // Now the first text is shown and the second has only its markers. They give the name as the
    // message has it; the cleaned one is for the file.
    const scoped_value<std::string> first_text_only(uo.expand_text, "N");
    EXPECT_EQ(screen(header + "--out\n\none\n" + note),
              "Subject: s|one||*** Text attachment ***|*** ../a b ***|*** End of Message ***|");
}

TEST(display_lines, find_the_sender_and_the_first_report) {
    // Both kinds of report stand in one line, and "#P" goes before ".xml" there.
    const shown_message found = shown("From: Ann <a@b>\n\nsee #P1234, or 7.xml\n");
    EXPECT_EQ(found.full_name + found.email_address + found.spool_file, "Anna@b#P1234");
    // "a.xml" has no number, so the search goes on to the next line; the zeros in front are kept.
    EXPECT_EQ(shown("\na.xml\nin 00012.xml\n").spool_file, "00012.xml");
}

TEST(extraction, gives_each_file_also_after_the_message_was_marked_read) {
    std::string text = nested, files;
    const std::vector<found_attachment> found = shown(text).attachments;
    // The header grows after the offsets were taken, which offsets from the front would not
    // survive.
    append_mail_field(text, "Status: R\n");
    for (const found_attachment& one : found)
        files += (one.extract ? "+" : "-") + one.file_name + '=' + extract_attachment(text, one);
    // The minus is the letter, which is not marked for extraction. The note keeps its leading
    // empty line, which the screen drops, and loses the line end that belongs to the boundary.
    EXPECT_EQ(files, "-=caf\xe9 au lait+=<p>+a_b=\nStatus: new\n+p.jpg=Cat");
    const found_attachment cat = shown(uuencoded).attachments.at(0);
    EXPECT_EQ(extract_attachment(uuencoded, cat), "Cat");
}

TEST(extraction, a_hidden_file_is_written_only_when_the_user_marks_it) {
    // The directory is cut off before the dot is looked for, so `a/.forward` counts as hidden. The
    // second text comes in by way of uuencoding.
    for (const std::string& text : {header + "--out\nContent-Type: image/gif; name=\"a/.forward\"\n\n|sh\n",
                                    std::string("\nbegin 644 .profile\n#0V%T\n`\nend\n")}) {
        const found_attachment found = shown(text).attachments.at(0);
        EXPECT_FALSE(found.extract || found.remove) << text;
    }
}

TEST(extraction, removes_an_attachment_and_nothing_else) {
    const std::string digest =
        "Mime-Version: 1.0\nContent-Type: multipart/digest; boundary=d\n\n--d\n\none\n";
    const std::string image = "Mime-Version: 1.0\nContent-Type: image/gif\n\n";
    // A part in the middle leaves the closing boundary, and the last one takes it along, unless
    // text such as "Cc: bob" follows it or the multipart is a digest. A whole message keeps its
    // header.
    const std::tuple<std::string, std::size_t, std::string> cases[] = {
        {nested, 2, header + letter + photo + "--out--\n\n"},
        {nested, 3, header + letter + note},
        {header + note + photo + "--out--\nCc: bob\n", 1, header + note + "--out--\nCc: bob\n"},
        {digest + "--d\n\ntwo\n--d--\n", 1, digest + "--d--\n"},
        {image + "GIF\n", 0, image},
        {uuencoded, 0, "Subject: s\n\nsee\nbye\n"}};
    for (const auto& [text, index, expected] : cases)
        EXPECT_EQ(delete_attachments(text, {shown(text).attachments.at(index)}), expected);
}

TEST(display_lines, cut_and_shuffled_mailboxes_crash_nothing_and_lose_no_byte) {
    const std::string from = "From a Mon Mar  1 09:00:00 2021\n";
    const std::string sample = from + nested + from + uuencoded +
                               "\f\n<< attached note >>\nFrom: (<\"\nStatus:\n n\n" +
                               "Content-Type: multipart/digest; boundary=out\n";
    const std::vector<mail_line> lines = split_lines(sample);
    // The fixed seed gives the same bytes in each run, so a failure can be repeated.
    std::mt19937 random(1);
    // Rounds up to the size of the sample cut it after each byte in turn, from nothing to the
    // whole; the 1499 after that shuffle the whole sample.
    for (std::size_t round = 0; round < sample.size() + 1500; round++) {
        std::string bytes = sample.substr(0, round);
        if (round > sample.size()) {
            for (int changes = 0; changes < 6; changes++) {
                // Whole lines put in at random places move boundaries and headers about. The
                // sample is far longer than six erasures of at most 8 bytes, so the remainders
                // never divide by zero.
                bytes.insert(random() % bytes.size(), lines[random() % lines.size()]);
                bytes.erase(random() % bytes.size(), random() % 9);
                bytes[random() % bytes.size()] = static_cast<char>(random());
            }
        }
        const stored_mail file = read_the_mail(bytes, round % 3 ? type_mailbox : type_folder);
        std::string joined = file.preamble;
        for (const mail_msg& message : file.messages) {
            joined.append(message.separator).append(message.text());
            const shown_message result = build_display_lines(message);
            // 80 columns and the newline.
            for (const std::string& line : result.lines) ASSERT_LE(line.size(), 81u);
            // The result is not looked at: the call just has to get through odd offsets and broken
            // encodings, as do the last two below.
            for (const found_attachment& one : result.attachments) extract_attachment(message.text(), one);
            ASSERT_LE(delete_attachments(message.text(), result.attachments).size(), message.text().size());
            // Stored as a folder and read again, a text must stay one message, even with separator
            // lines inside it.
            ASSERT_EQ(read_the_mail(folder_form(message.text()), type_folder).messages.size(), 1u);
            status_letter(message.text());
            arpa_from(get_unfolded_field(message.text(), "from", arpa_any));
        }
        // Preamble, separators and texts put together must give the input back, byte for byte.
        ASSERT_EQ(joined, bytes);
    }
}
