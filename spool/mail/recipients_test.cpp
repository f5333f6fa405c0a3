#include "spool/mail/recipients.h"

#include "lib/scoped_value.h"
#include "lib/site/settings.h"
#include "lib/site/user_registration.h"
#include "tests/support/installation_fixture.h"

namespace {

struct recipients : installation {
    mail_help_list list;
    void SetUp() override {
        installation::SetUp();
        user_name = "Lee";
        write_file("lib/zoruser", "Lee:9\n\nbob:1::::::@far\nann:1:::pager\n");
        // No account of the machine is called like one of these.
        write_file("diary/.internet",
                   "carl.x: carl@x.example:y\nhidden:h@x.example:N\nbob:carl@x.example:Y\n");
        write_file("diary/Lee/.internet", "dora::x!dora:Y\n");
        write_file("diary/Lsales", "");
        write_file("diary/Lee/Lempty", "");
        write_file("diary/Lann", "carl.x\n");
        write_file("diary/LBob", "ann\n");  // people write names with a capital
        list = create_mail_help(mail_help_everything);
    }
};

}  // namespace

TEST_F(recipients, all_sources_stand_in_one_list_and_are_found_by_name_or_address) {
    std::string names;
    for (const mail_help_entry& entry : list) names += get_email_name(entry) + (entry.pager ? "+ " : " ");
    EXPECT_EQ(names, "ann+ bob@far carl@x.example x!dora empty Lee sales ");
    const std::pair<const char*, int> cases[] = {
        {"bob", 1},     {"bob@far", 1}, {"carl.x", 2}, {"carl@x.example", 2},
        {"hidden", -1}, {"lee", -1},    {"ann@", -1}};
    for (const auto& [text, index] : cases) EXPECT_EQ(find_mail_help(list, text), index) << text;
    EXPECT_EQ(find_first_mail_help(list, "l"), 5);
    EXPECT_EQ(find_first_mail_help(list, "zz"), 6);
    const scoped_value utf8(_multi_byte_data, 'M');
    EXPECT_EQ(find_first_mail_help({{.name = "Ψαράς"}, {.name = "Щукин"}}, "ψ"), 0);
    EXPECT_EQ(split_email_name("a!b!dora").host, "@a!b");
    EXPECT_EQ(split_email_name("a!bob@far").name, "a!bob");
}

TEST_F(recipients, no_public_list_stands_in_for_a_person_in_other_letters) {
    write_file("lib/zoruser", "zoe:1:::Ζωή Κυρίου\n");
    const scoped_value utf8(_multi_byte_data, 'M');
    for (const char* name : {"Zoe", "Ζωή Κυρίου", "ζωή ΚΥΡΊΟΥ", "Dora"})
        EXPECT_FALSE(may_name_public_list(name)) << name;
    EXPECT_TRUE(may_name_public_list("Ζωή"));
}

TEST_F(recipients, a_list_tags_and_untags_its_members) {
    const std::size_t sales = list.size() - 1;
    // Only a list that is chosen is read, and none without end: anybody can make them.
    write_file("diary/Lsales", std::string(2 << 20, '\n') + "ann\n");
    tag_mail_help(list, list[sales], true);
    EXPECT_EQ(count_mail_help_marked(list), 0);
    write_file("diary/Lsales", "ann\ncarl.x\nnobody\nDr. No Such Man\nbob\nsales\nempty\nzoe@x.example\n");
    tag_mail_help(list, list[sales], true);
    EXPECT_EQ(count_mail_help_marked(list), 5);                         // with the two who stand nowhere else
    EXPECT_TRUE(list[1].tagged && !list[3].tagged && !list[4].tagged);  // a list is no member
    tag_mail_help(list, list[sales], false);
    EXPECT_EQ(count_mail_help_marked(list), 0);

    write_file("diary/Lee/Lempty", "bob\n");  // his own one, whatever others call theirs
    write_file("diary/Lempty", "ann\n");
    tag_mail_help(list, list[4], true);
    EXPECT_TRUE(list[1].tagged && !list[0].tagged);

    // Nor does a public entry stand in for an address, or for an own one of its name.
    write_file(
        "diary/.internet",
        "dora:ann@x.example:Y\nbank:ann@x.example:Y\nzoe@x.example:ann@x.example:Y\nzoe:x.example:Y\n");
    write_file("diary/Lee/.internet", "dora:x!dora:Y\nbank:bank@x.example:N\n");
    write_file("diary/Lee/Lempty", "dora\nbank\nzoe@x.example\n");
    list = create_mail_help(mail_help_everything);
    tag_mail_help(list, list[find_mail_help(list, "empty")], true);
    std::string tagged;
    for (const mail_help_entry& entry : list)
        if (entry.tagged) tagged += get_email_name(entry) + ' ';
    EXPECT_EQ(tagged, "x!dora empty zoe@x.example ");
}
