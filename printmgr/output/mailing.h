// Reports as the text of mail, and whom it goes to. What fails has been told to the user.
#pragma once

#include <string>
#include <vector>

#include "printmgr/reports/report_list.h"
#include "spool/mail/recipients.h"

struct addressees {
    mail_help_list known;            // users, lists and address books; the chosen ones are tagged
    std::vector<std::string> typed;  // outside addresses, and logins that aren't registered

    bool add(const std::string& word);  // false for one that names nobody
    void clear();
    bool empty() const { return typed.empty() && count_mail_help_marked(known) == 0; }
};

bool is_login(const std::string& name);

// These work on the message that `mail_start` has begun.
bool send2mail(report_file& report);
bool mail2user_list(const addressees& to, bool registered);  // a mail for each; false when one of them failed

// Mails each report that waits to be printed by itself, and tells how many. False when one was left out.
bool do_mail_all(report_list& list, const addressees& to, bool batched_only);
