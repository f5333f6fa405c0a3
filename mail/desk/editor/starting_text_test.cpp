/*
 * Builds small messages, turns them into editor lines and writes them out again with text_of,
 * comparing the whole result. The cases cover replies, forwards, notes and files, with long lines,
 * encoded subjects and wide letters on the way. Where the cursor matters, place_cursor runs first,
 * and it may add a line to the text.
 */
#include "mail/desk/editor/starting_text.h"

#include <gtest/gtest.h>

#include "lib/scoped_value.h"
#include "lib/site/settings.h"

// The separator is set apart from the text, because replies and forwards copy it separately, ahead
// of the header.
static mail_msg message_of(const std::string& text) {
    mail_msg message;
    message.separator = "From bob Mon Mar  1 09:00:00 2021\n";
    message.set_text(text);
    return message;
}

TEST(starting_text, a_reply_quotes_every_character) {
    // With the > before them, 79 letters fill a row exactly, so whatever follows must go behind a
    // tab.
    const std::string x79(79, 'x');
    const struct {
        std::string original;
        quoting quoted;
        std::string text;
    } cases[] = {
        {"Subject: Lunch\n\nAt one?\n", quoting::nothing, "Subject: Re: Lunch\n\n\n"},
        {"Subject: RE: Lunch\n\n indented\n", quoting::body, "Subject: RE: Lunch\n\n>\n>indented\n\n"},
        {"To: ann\n\nhi\n", quoting::header_and_body,
         "\n\n>From bob Mon Mar  1 09:00:00 2021\n>To: ann\n>\n>hi\n\n"},
        {"Subject: =?utf-8?q?=C3=B6?=\nMime-Version: 1.0\nContent-Type: text/plain; charset=utf-8\n"
         "Content-Transfer-Encoding: quoted-printable\n\nat =C3=B6ne=\n?\n",
         quoting::body, "Subject: Re: \xf6\n\n>\n>at \xf6ne?\n\n"},
        {"\n" + x79 + "y\n", quoting::body, "\n\n>\n>" + x79 + "\n>\ty\n\n"},
        {"\n" + x79 + " two words\n", quoting::body, "\n\n>\n>" + x79 + "\n>\ttwo words\n\n"},
    };
    for (const auto& [original, quoted, text] : cases)
        EXPECT_EQ(text_of(reply_text(message_of(original), quoted)), text) << original;
}

TEST(starting_text, an_answered_subject_keeps_letters_that_the_data_can_t_hold) {
    const std::string words = "=?iso-2022-jp?b?GyRCOl84S0pzOXAbKEI=?=";
    const mail_msg original = message_of("Subject: " + words + "\n " + words + "\n\nbody\n");
    const std::string reply = text_of(reply_text(original, quoting::nothing));
    // The two encoded words show as eight question marks without a blank, since white space
    // between adjacent encoded words isn't part of the text.
    EXPECT_EQ(reply, "Subject: Re: ????????\n\n\n");
    // The original encoding is back, its fold now a tab instead of a blank.
    EXPECT_EQ(with_original_subject(reply, original), "Subject: Re: " + words + "\n\t" + words + "\n\n\n");
    // An edited subject no longer matches and stays as typed.
    EXPECT_EQ(with_original_subject("Subject: Re: Stock\n", original), "Subject: Re: Stock\n");
}

TEST(starting_text, a_forward_keeps_the_fields_that_the_body_needs) {
    const mail_msg original =
        message_of("To: ann\nSubject: Plan\nStatus: R\nContent-Type: text/plain;\n\tcharset=x\n\nbody\n");
    text_buffer bare = forward_text(original, false);
    place_cursor(bare, edit_kind::forward);
    // The second empty line comes from place_cursor; the forward below, where it isn't called, has
    // one.
    EXPECT_EQ(text_of(bare), "Subject: Plan\nContent-Type: text/plain;\n\tcharset=x\n\n\nbody\n\n");
    // The header takes rows 0 to 2 and the gap row 3, so the inserted line is row 4.
    EXPECT_EQ(bare.row, 4);
    EXPECT_EQ(
        text_of(forward_text(original, true)),
        original.separator + "To: ann\nSubject: Plan\nContent-Type: text/plain;\n\tcharset=x\n\nbody\n\n");
}

TEST(starting_text, a_subject_of_several_lines_leaves_as_one) {
    const scoped_value<char> utf_8(_multi_byte_data, 'M');
    std::string words, tea90;
    for (int i = 0; i < 30; i++) words += "Łódź ";
    // A trailing blank would be trimmed by text_of, and the comparison would fail.
    words.pop_back();
    // Ninety wide letters take 180 columns with no blank to break at, so rows must divide the run.
    for (int i = 0; i < 90; i++) tea90 += "茶";
    for (const std::string& subject : {words, tea90, "Re: " + tea90 + ' ' + words, std::string(200, 'x')}) {
        const std::string line = "Subject: " + subject + '\n';
        text_buffer buffer = subject_only();
        place_cursor(buffer, edit_kind::new_message);
        bool in_word = false;
        for (std::string_view rest = subject; !rest.empty();
             rest.remove_prefix(first_character(rest).size())) {
            buffer.type(first_character(rest), in_word);
            // Tells the next type() whether the key before it was a blank, as a word crossing the
            // margin has to be followed down.
            in_word = !rest.starts_with(' ');
        }
        // Finds the end of the typed subject again, so that Enter splits nothing off it and the x
        // starts a line of its own.
        place_cursor(buffer, edit_kind::again);
        buffer.enter();
        buffer.type("x", false);
        EXPECT_EQ(text_of(buffer), line + "x\n");
        EXPECT_EQ(text_of(edited_file_text(line + "body\n")), line + "body\n\n");
        EXPECT_EQ(text_of(note_text(line + "body\n")), line + "body\n\n");
        EXPECT_EQ(text_of(forward_text(message_of(line + "\nbody\n"), false)), line + "\nbody\n\n");
    }
}
