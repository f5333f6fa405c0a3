/*
 * Fills one mail message with a report's text and sends it to each chosen recipient in turn. The
 * choice is kept in two places, as tags on the known entries and as typed words, and the sending
 * goes through both. A run over many reports starts a message, fills it, sends it and cancels it
 * before it takes the next report.
 */
#include "printmgr/output/mailing.h"

#include <pwd.h>

#include <algorithm>
#include <set>
#include <sstream>

#include "printmgr/output/conversion.h"
#include "printmgr/output/printing.h"
#include "printmgr/texts.h"
#include "spool/mail/mail.h"

bool is_login(const std::string& name) {
    return getpwnam(name.c_str()) != nullptr;
}

bool addressees::add(const std::string& word) {
    // A mail address is never looked up among the known names. A known name is only tagged, a
    // login that isn't known is kept as typed, and any other word changes nothing.
    if (const int index = is_mail_address(word) ? -1 : find_mail_help(known, word); index >= 0) {
        tag_mail_help(known, known[index], true);
        return true;
    }
    if (!is_mail_address(word) && !is_login(word)) return false;
    typed.push_back(word);
    return true;
}

void addressees::clear() {
    untag_mail_help(known);
    typed.clear();
}

bool send2mail(report_file& report) {
    std::string text;
    if (!convert_report(report, converted_form::text, page_breaks::nothing, text)) return false;
    if (!report.facts.is_xml) mail_add_line("");
    std::istringstream lines(std::move(text));
    for (std::string line; std::getline(lines, line);) mail_add_line(line);
    return true;
}

bool mail2user_list(const addressees& to, bool registered) {
    bool all_sent = true;
    std::set<std::string> served;
    const auto send = [&](const std::string& name, const std::string& comment) {
        // The name is entered before the mail goes out, so somebody both typed and tagged gets one
        // mail, and a failed name isn't tried twice.
        if (!served.insert(name).second) return;
        show_progress(comment.empty() ? phrase(txt::mailing_to, name)
                                      : phrase(txt::mailing_to, name, "-", comment));
        if (mail_send(name, false, registered) == 0) return;
        mess(txt::cannot_mail, in_quotes(name));
        all_sent = false;
    };
    for (const std::string& name : to.typed) send(name, {});
    // Tagged entries that aren't persons are passed over. If nothing else was chosen, the user is
    // told that there is no recipient.
    for (const mail_help_entry& entry : to.known)
        if (entry.tagged && entry.kind == recipient_kind::person)
            send(is_one_recipient(entry.name) ? entry.name : get_email_name(entry), entry.comment);
    if (served.empty()) mess(txt::no_recipient);
    return all_sent && !served.empty();
}

bool do_mail_all(report_list& list, const addressees& to, bool batched_only) {
    int mailed = 0, failed = 0, not_owned = 0;
    for (report_list_entry* entry : list.all()) {
        std::optional<report_file> report = open_listed(*entry, not_owned);
        if (!report || !is_taken_by_run(report->facts, batched_only)) continue;
        mail_start(phrase(report->facts.name, "-", report->facts.title()));
        announce(txt::now_mailing, report->facts);
        // Exactly one of the two counters grows. A report that can't be converted is mailed to
        // nobody, and one failed recipient makes the whole report count as failed.
        ++(send2mail(*report) && mail2user_list(to, false) ? mailed : failed);
        mail_cancel();
    }
    tell_count(mailed, txt::mailed_word, not_owned, txt::not_owned_not_mailed);
    return failed + not_owned == 0;
}
