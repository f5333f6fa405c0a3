/*
 * Decides whether the user may handle a report, and reads and writes the access list that has a
 * say in it. The owner is tried first, then the security level and last the list, so a list is
 * read only when the other two have refused. Reading and changing take the same two ways, one for
 * text reports and one for XML.
 */
#include "printmgr/reports/access.h"

#include <algorithm>
#include <filesystem>

#include "lib/new_file.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"
#include "printmgr/texts.h"
#include "spool/mail/recipients.h"

int level_of_user(const std::string& name) {
    user_entry entry;
    return get_zor_user(name, entry) == 0 ? std::min(leading_number(entry.security), highest_level) : 0;
}

// Of all users whom a cut name may mean, the highest counts.
static int level_of_owner(const file_status& status) {
    if (!status.owner_cut) return level_of_user(status.owner_text());
    int level = 0;
    // All users whose names fit the cut one are gone through, so the guess errs towards a higher
    // level, which lets fewer people in.
    for (const mail_help_entry& user : create_mail_help(mail_help_users))
        if (status.belongs_to(user.name)) level = std::max(level, level_of_user(user.name));
    return level;
}

bool check_security(const report_facts& report) {
    // A report of a level 3 owner is open to users of level 3 and above. An owner who isn't
    // registered counts as level 0.
    return report.status.belongs_to(user_name) || level_of_owner(report.status) <= security ||
           check_user_security(user_name, user_access_of(report));
}

bool check_user_security(std::string_view user, std::string_view list) {
    // Whole names are compared without regard to case: "BOB" is found in "anna,Bob", but "bo"
    // isn't. An empty user passes with any list.
    return user.empty() || std::ranges::count(words_of(lower_case(list), ","), lower_case(user)) > 0;
}

std::string user_access_of(const report_facts& report) {
    if (!report.is_xml) return report.user_access;
    stored_file file(sibling_name(report.name, ".acl"), stored_file::for_reading);
    std::string start;  // the file itself may be endless
    if (!file || !file.read(start)) return {};
    // Only the first line counts. Without a line end, find gives the largest number there is, and
    // the limit of 80 characters applies.
    return start.substr(0, std::min(start.find('\n'), longest_access_list));
}

static bool write_access_file(const std::string& name, const std::string& content) {
    std::error_code missing;  // a link would lead the list into any file that its maker chose
    if (!directory_is_remote())
        return !std::filesystem::is_symlink(name, missing) && replace_or_overwrite_file(name, content);
    stored_file file(name, stored_file::emptied);
    return file && file.write_at(0, content);
}

bool change_access(const std::string& name, const std::string& list) {
    report_file report(name);
    // A text report ends here with the result of its own writing. The message below is for XML
    // reports and for those that couldn't be opened.
    if (report && !report.facts.is_xml) return report.write_access_line(list);
    if (report && write_access_file(sibling_name(name, ".acl"), list + '\n')) return true;
    mess(txt::cannot_reopen, in_quotes(name));
    return false;
}
