// Checking the addressee and serving all recipients.
#include "mail/desk/sending/recipients.h"

#include <pwd.h>
#include <sys/utsname.h>

#include <algorithm>
#include <set>
#include <utility>

#include "lib/site/user_registration.h"
#include "mail/oldscreen/oldscreen.h"
#include "mail/store/delivery/delivery.h"
#include "mail/store/services/pick_lists.h"
#include "mail/store/session.h"

// Settles who gets a message and hands out the copies. settle_addressee turns a typed name into a
// mark in user_name_list or a Unix user, or leaves the addressee as he is; deliver_to_all then
// joins him with the marked entries and calls write_mail for each who isn't served yet. Deliveries
// are kept in served across calls, so forget_recipients has to run before the next message, or
// marks and deliveries would carry over.
static bool is_whole_address(std::string_view host) {
    return smtp_host(host) && !host.starts_with('@');
}

// A list or an address-book entry may have a user's name, and is not he.
static pick_entry* entry_of(const addressee& who, bool is_registered) {
    // Without a typed host only a registered user's entry matches, and not one that leads to a
    // whole address; with a host, the entry's address must equal it exactly.
    const auto entry = std::ranges::find_if(user_name_list, [&](const pick_entry& candidate) {
        if (candidate.name != who.name || candidate.is_list()) return false;
        return who.host.empty() ? is_registered && !is_whole_address(candidate.address)
                                : candidate.address == who.host;
    });
    return entry == user_name_list.end() ? nullptr : &*entry;
}

bool settle_addressee(addressee& who) {
    if (who.name.empty()) return true;
    user_entry registration;
    const bool is_local = !smtp_host(who.host.substr(0, 1));
    const bool is_registered = is_local && get_zor_user(who.name, registration) == 0;
    if (pick_entry* const entry = entry_of(who, is_registered)) {
        entry->selected = true;
        // The mark now stands for the addressee; left in who as well, he would be listed twice in
        // deliver_to_all.
        who = {};
    } else if (!is_registered && is_local && getpwnam(who.name.c_str())) {
        who.unix_user = who.name;
    } else if (!is_registered && !smtp_host(who.host)) {
        utsname machine{};
        uname(&machine);
        mail_box_message("User %s is not found on %s", who.name.c_str(), machine.nodename);
        return false;
    }
    return true;
}

static addressee address_of(const pick_entry& entry) {
    if (!is_whole_address(entry.address)) return {entry.name, entry.address, ""};
    const address_parts parts = parts_of_address(entry.address);
    return {parts.name, parts.host, ""};
}

static std::set<std::pair<std::string, std::string>> served;  // the addresses, each with what has reached it

bool deliver_to_all(const addressee& who, std::string_view text, const std::string& written) {
    unix_user = who.unix_user;
    std::vector<addressee> recipients;
    if (!unix_user.empty() || !who.name.empty())
        recipients.push_back({unix_user.empty() ? who.name : unix_user, who.host, ""});
    for (const pick_entry& entry : user_name_list)
        if (entry.selected) recipients.push_back(address_of(entry));
    if (recipients.empty()) message_str("No user names found");

    bool all_served = !recipients.empty();
    // A failure doesn't stop the others. If the second of three fails, the first and third are
    // noted in served, and a retry with the same written text writes to the second alone.
    for (const addressee& recipient : recipients) {
        const std::pair copy(mail_address(recipient.name, recipient.host), written);
        if (served.contains(copy)) continue;
        if (write_mail(recipient.name, recipient.host, text, true)) {
            served.insert(copy);
            info_str("Mail sent");
        } else {
            all_served = false;
        }
    }
    return all_served;
}

void forget_recipients() {
    served.clear();
    unix_user.clear();
    send_reg = false;
    for (pick_entry& entry : user_name_list) entry.selected = false;
}
