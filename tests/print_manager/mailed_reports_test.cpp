// Reports on their whole way into a mailbox, through the real mail sender.
#include <gtest/gtest.h>

#include "tests/mail/mail_site.h"

TEST(mailed_reports, reach_the_members_of_a_list_once) {
    mail_site site;
    // The byte \x83 before the dot stands for a run of three, so the mail must show the report
    // unpacked, with "Baker ..." in it.
    site.write_file("#P1", "BDebtors\n66,80\n1\n\n\fBaker \x83. 283.10\n");
    store(site.installation / "diary/Lsales", "bob\ncarl\n");
    site.run_as("ann", "zorprint -b -m bob sales");
    for (const char* user : {"bob", "carl"}) {
        const std::string mail = file_text(site.mailbox(user));
        EXPECT_PRED_FORMAT2(testing::IsSubstring, "Subject: #P1 - Debtors\n", mail);
        EXPECT_PRED_FORMAT2(testing::IsSubstring, "\nBaker ... 283.10\n", mail);
        // Equal first and last positions mean a single copy; the check above rules out that both
        // are npos.
        EXPECT_EQ(mail.find("Baker ..."), mail.rfind("Baker ..."));
    }
    EXPECT_EQ(file_text(site.mailbox("ann")), "");
}
