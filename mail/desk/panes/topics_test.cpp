#include "mail/desk/panes/topics.h"

#include <gtest/gtest.h>

#include "mail/store/session.h"

TEST(topics, a_line_cuts_each_column) {
    mail_msg message;
    message.separator = "From bartholomew Mon Mar  1 09:05:00 2021\n";
    message.set_text("To: ann, carl\nSubject: " + std::string(50, 's') + "\n\nbody\n");
    EXPECT_EQ(topic_line(message, false), "Mar 1 09:05 bartholo    1KB " + std::string(34, 's'));
    EXPECT_EQ(topic_line(message, true).substr(12, 8), "ann     ");
    EXPECT_EQ(size_text(12'000'000, true), "  11MB");
    EXPECT_EQ(size_text(0, false), "   0KB");
}

TEST(topics, a_folder_is_sorted_by_date) {
    mailbox folder{type_folder, "", "", false, {}};
    for (const char* text : {"From a Fri Jan  1 00:00:00 2021\nSubject: c\n", "Subject: a\n",
                             ">>From a Thu Dec 31 23:59:59 2020\nSubject: b\n"})
        folder.messages.emplace_back().set_text(text);
    for (const auto& [order, expected] : {std::pair{"D", "cba"}, {"A", "abc"}}) {
        uo.sort_order = order;
        std::string subjects;
        for (const topic_entry& topic : topics_of(folder)) subjects += subject_text(*topic.message);
        EXPECT_EQ(subjects, expected);
    }
}
