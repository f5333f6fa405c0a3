// What is settled before a delivery: the status and recipient lines, the host, and forwarding.
#include <fcntl.h>
#include <pwd.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <algorithm>
#include <vector>

#include "dbaccess/remote/sockets.h"
#include "lib/site/mailbox_path.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"
#include "mail/store/delivery/delivery.h"
#include "mail/store/message/header_fields.h"
#include "mail/store/message/mail_text.h"
#include "mail/store/services/pick_lists.h"
#include "mail/store/session.h"
#include "mail/store/store_files.h"
#include "spool/mail/recipients.h"

std::string unix_user, sender_name;
bool send_reg = false;
bool not_to_self = false;
bool check_for_host = true;

// Without a subject field nothing is added. The Status line goes right behind the whole subject
// field, folded lines included.
void add_in_status(std::string& text) {
    if (get_mail_field(text, "subject", arpa_subject).empty()) return;
    end_last_line(text);
    // The subject is looked up again because end_last_line may change the text, which would leave
    // a view taken before it dangling.
    const std::size_t subject = offset_in(text, get_mail_field(text, "subject", arpa_subject));
    const std::size_t place = subject + whole_field(std::string_view(text).substr(subject)).size();
    const mail_line next = first_line(std::string_view(text).substr(place));
    // A length of 0 makes this an insertion. When a valid Status line already follows, its length
    // is replaced instead, so a second call leaves one such line and not two.
    text.replace(place, find_mail_field(next, "status") && arpa_status(next) ? next.size() : 0,
                 text_format("Status: %c\n", send_reg ? status_registered : status_new));
}

// Packs the names into lines of at most 75 characters, the 2 being for ", ". A line of 60 still
// takes a name of 13, while one of 14 begins the next line. A name that is too long by itself is
// not cut.
static std::string name_lines(const std::vector<std::string>& names, const char* first, const char* further) {
    constexpr std::size_t longest_line = 75;
    std::string lines, line;
    for (const std::string& name : names) {
        if (line.empty()) {
            line = first + name;
        } else if (line.size() + 2 + name.size() > longest_line) {
            lines += line + '\n';
            line = further + name;
        } else {
            line += ", " + name;
        }
    }
    end_last_line(lines += line);
    return lines;
}

// The selected names, led by unix_user if it is set. Otherwise the given name leads, unless a
// selected entry already stands for it, so that it isn't listed twice.
std::string gen_to(std::string_view name, std::string_view host) {
    std::vector<std::string> names;
    bool is_selected = false;
    for (const pick_entry& entry : user_name_list) {
        if (!entry.selected) continue;
        names.push_back(entry.name);
        is_selected |= entry.name == name && (host.empty() || entry.address == host);
    }
    if (!unix_user.empty() || (!name.empty() && !is_selected))
        names.insert(names.begin(), mail_address(unix_user.empty() ? name : unix_user, host));
    return name_lines(names, "To: ", "    ");
}

// The recipient is left out by name and by full address, since he has the letter already.
std::string gen_cc(std::string_view recipient, std::string_view host) {
    std::vector<std::string> names;
    if (!unix_user.empty() && unix_user != recipient) names.push_back(unix_user);
    for (const pick_entry& entry : user_name_list)
        if (entry.selected && entry.name != recipient && entry.address != mail_address(recipient, host))
            names.push_back(entry.name);
    // The newline in front lets the result follow a line that has no end yet.
    return '\n' + name_lines(names, "Cc: ", "Cc: ");
}

address_parts parts_of_address(const std::string& address) {
    const std::size_t mark = std::min(address.find_first_of("@!."), address.size());
    return {address.substr(0, mark), address.substr(mark)};
}

bool smtp_host(std::string_view text) {
    return is_mail_address(text);
}

// Three kinds of host: one that is empty or brings its own mark is appended as it is; one with @
// or ! further on is a whole address, and the name is dropped; a plain one is joined with "@".
std::string mail_address(std::string_view name, std::string_view host) {
    if (host.empty() || smtp_host(host.substr(0, 1))) return std::string(name).append(host);
    if (host.find_first_of("@!") != host.npos) return std::string(host);
    return std::string(name).append("@").append(host);
}

static bool is_other_machine(const std::string& host) {
    utsname machine{};
    uname(&machine);
    std::string own = machine.nodename, other = host;
    if (equal_cis(own, other)) return false;
    // The names differ, but both may mean this machine, so the addresses decide. A host whose
    // address can't be found counts as another machine.
    const std::int64_t address = rhost(other);
    return address < 0 || address != rhost(own);
}

// Works on the host in place: another machine's name is kept in small letters, while this
// machine's own name, or any name without a network, is emptied. An empty host thus means local
// delivery.
bool check_host(std::string& host) {
    if (smtp_host(host)) return true;
    host = lower_case(host);
    if (has_network && !host.empty() && is_other_machine(host)) return true;
    host.clear();
    return false;
}

// Unless the host is an SMTP one, what it held is overwritten by the user's registered host. The
// result of check_host isn't needed, as an emptied host tells the same.
void get_default_host(std::string_view user, std::string& host) {
    if (smtp_host(host)) return;
    user_entry entry;
    host = get_zor_user(std::string(user), entry) == 0 ? entry.mail_host : "";
    check_host(host);
}

static std::string first_mailbox_line(const std::string& user) {
    constexpr std::size_t longest = 4096;  // his mailbox may have no line's end at all
    std::string start;
    const file_descriptor file = open_mail_file(find_mail_dir(user), O_RDONLY);
    // The ownership check is made on the open descriptor, so it concerns the very file that is
    // read.
    if (file && is_mailbox_of(file.get(), user))
        read_blocks(file.get(), [&](std::string_view block) {
            start += first_line(block);
            // Returning false ends the reading, at the line's end or once the limit is reached.
            return !start.ends_with('\n') && start.size() < longest;
        });
    return start;
}

bool is_smtp_forward(std::string_view line) {
    return equal_cis(word_of(line, 0), "forward") && equal_cis(word_of(line, 1), "to") &&
           !word_of(line, 2).empty();
}

// The home directory is asked first, and the mailbox is opened only if no .forward is there. An
// unknown user has no account entry, but his mailbox is still looked at.
bool has_forward_file(const std::string& user) {
    const passwd* account = getpwnam(user.c_str());
    if (account && access((account->pw_dir + std::string("/.forward")).c_str(), F_OK) == 0) return true;
    return is_smtp_forward(first_mailbox_line(user));
}

std::string check_forward(const std::string& user) {
    constexpr std::string_view forward_mark = "Forward to ";
    const std::string line = first_mailbox_line(user);
    if (line.starts_with(forward_mark)) return std::string(trimmed(line.substr(forward_mark.size())));
    return std::string(find_mail_field(line, "reply-to") ? trimmed(find_mail_field_body(line)) : "");
}
