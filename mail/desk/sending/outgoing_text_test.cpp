#include "mail/desk/sending/outgoing_text.h"

#include <gtest/gtest.h>

#include "mail/store/message/header_fields.h"

TEST(outgoing_text, header_and_body_are_set_apart) {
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
    for (const auto& [typed, sent] : cases)
        EXPECT_EQ(quote_separators(tidy_header_blocks(with_header_end(typed), false)), sent);
}
