/*
 * Puts messages, or display lines that are ready made, into one spool report. The public functions
 * pass print_report a function that fills the report; it opens the report, runs that function,
 * gives the file to the user and finishes it. Each line goes through outline, which also minds the
 * page's end. The result is true only when both opening and finishing worked.
 */
#include "mail/desk/message/message_print.h"

#include <algorithm>
#include <functional>

#include "lib/file_rights.h"
#include "mail/desk/message/display_lines.h"
#include "mail/oldscreen/message_line.h"
#include "mail/oldscreen/services.h"
#include "mail/store/session.h"
#include "spool/spool.h"

static void outline(spool_ctx& report, std::string_view text) {
    // The page is changed before a line that would not fit, not after the last one that did, so a
    // full page at the end brings no empty page after it.
    if (report.line_no > report.depth) page_sf(report);
    put_letters(report.line.first(static_cast<std::size_t>(report.width)), without_newline(text));
    put_sf(report);
    skip_sf(report, 1);
}

static bool print_report(mail_type type, const std::function<void(spool_ctx&)>& fill) {
    spool_ctx report;
    const narrower_mask for_user_alone(0600);  // from the first moment: who has it open would read on
    if (oldscreen::open_report(report, type == type_folder    ? "NOTES"
                                       : type == type_mailbox ? "MAIL"
                                                              : "NEWS") == 0) {
        fill(report);
        give_to_user(report.fd);
        if (fin_sf(report) == 0) {
            info_msg("Spool file '%s' created", report.path.c_str());
            return true;
        }
    }
    // Reached when the report could not be opened and also when it was filled but could not be
    // finished.
    dialogue.acknowledged("Can't create spool file '" + report.path + "'");
    return false;
}

bool print_the_mail(mail_type type, std::span<const mail_msg* const> messages) {
    return print_report(type, [&](spool_ctx& report) {
        for (const mail_msg* message : messages) {
            // The gap goes before each message but the first, so none trails at the end. The
            // pointers are compared, not the messages.
            if (message != messages.front()) skip_sf(report, 2);
            for (const std::string& line : build_display_lines(*message).lines) outline(report, line);
        }
    });
}

bool print_the_mail(mail_type type, const mail_msg& message) {
    return print_display_lines(type, build_display_lines(message).lines);
}

bool print_display_lines(mail_type type, std::span<const std::string> lines) {
    return print_report(type, [&](spool_ctx& report) {
        for (const std::string& line : lines) outline(report, line);
    });
}
