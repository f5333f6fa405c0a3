// zorsendmail: the mail sender of programs, reports and batch jobs. The first line of the input is the
// subject and all the rest is the body. The status is 0 only when every recipient got the message.
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <filesystem>
#include <optional>
#include <set>
#include <span>

#include "lib/program_hooks.h"
#include "lib/site/settings.h"
#include "lib/standard_files.h"
#include "mail/store/delivery/delivery.h"
#include "mail/store/message/attachments.h"
#include "mail/store/message/header_fields.h"
#include "mail/store/message/mail_text.h"
#include "mail/store/session.h"
#include "mail/store/store_files.h"
#include "spool/mail/recipients.h"

namespace {

struct request {
    std::vector<outgoing_file> files;
    std::vector<std::string> recipients;
};

}  // namespace

static void add_recipients(request& asked, std::string names) {
    std::ranges::replace(names, ',', ' ');
    std::string_view rest = names;
    for (std::string_view name; !(name = take_word(rest)).empty();) asked.recipients.emplace_back(name);
}

// By any of its names: programs hand over an open file as /proc/self/fd/7.
static bool is_html(const outgoing_file& file) {
    std::error_code no_link;
    const std::string own_name = std::filesystem::read_symlink(file.path, no_link);
    return std::ranges::any_of(std::array{file.path, file.name, own_name},
                               [](const std::string& name) { return lower_case(name).ends_with(".html"); });
}

static std::optional<request> read_arguments(std::span<char*> arguments) {
    request asked;
    for (std::size_t at = 0; at < arguments.size(); at++) {
        const std::string word = arguments[at];
        const bool has_value = at + 1 < arguments.size();
        if (word == "-g") {
            send_reg = true;
        } else if ((word == "-a" || word == "-b") && has_value) {
            asked.files.push_back(file_for_input(arguments[++at]));
        } else if (word == "-n" && has_value && !asked.files.empty()) {
            asked.files.back().name = arguments[++at];
        } else if (word.starts_with('-')) {
            return std::nullopt;
        } else {
            add_recipients(asked, word);
        }
    }
    for (outgoing_file& file : asked.files) file.is_html = is_html(file);
    return asked.recipients.empty() ? std::nullopt : std::optional(asked);
}

static std::string compose(std::string_view input) {
    constexpr std::string_view field = "Subject:";
    const std::string subject(without_newline(take_line(input)));
    std::string text(field);
    text += (begins_cis(subject, field) ? subject.substr(field.size()) : ' ' + subject) + "\n\n";
    add_in_status(text);
    const std::string body = quote_separators(input);
    // Readers would take a first line that looks like a status or a separator for more of the header.
    if (!validate_arpa_separator('\n' + std::string(first_line(body)))) text += '\n';
    end_last_line(text += body);
    return text;
}

namespace {

// Gives each person one copy, by however many names he is meant.
class mailing {
  public:
    explicit mailing(std::string_view message) : text(message) {}

    // Anybody can make a public list or entry, so none stands in for a user, a login or what the sender himself
    // calls so.
    bool send_to(const std::string& name, bool may_be_list = true) {
        std::string host;
        if (is_user_or_login(name)) {
            get_default_host(name, host);
            return deliver(name, host);
        }
        const mail_help_entry* entry = nullptr;
        for (const list_scope scope : {list_scope::own, list_scope::everybody}) {
            if (std::vector<std::string> members; may_be_list && read_list(name, scope, members))
                return send_to_all(name, members);
            if ((entry = find_in_book(name, scope))) break;
        }
        const std::string address = entry ? get_email_name(*entry) : name;
        if (const address_parts to = parts_of_address(address); !to.host.empty())
            return deliver(to.name, to.host);
        if (entry && !entry->host.empty()) return deliver(name, entry->host);
        mail_message("User '%s' is not found", name.c_str());
        return false;
    }

  private:
    static bool read_list(const std::string& name, list_scope scope, std::vector<std::string>& members) {
        return name.find('/') == name.npos && (scope == list_scope::own || may_name_public_list(name)) &&
               read_mail_list(mail_list_directory(scope) + mail_list_prefix + name, members);
    }

    const mail_help_entry* find_in_book(const std::string& name, list_scope scope) {
        std::optional<mail_help_list>& book = scope == list_scope::own ? own_book : public_book;
        // Anybody can make the public one long: a user's mail doesn't wait for it.
        if (!book) get_email_lists(book.emplace(), scope, false);
        const auto entry = std::ranges::find(*book, name, &mail_help_entry::name);
        return entry == book->end() ? nullptr : &*entry;
    }

    bool send_to_all(const std::string& list, const std::vector<std::string>& members) {
        if (members.empty()) mail_message("No names found in list '%s'", list.c_str());
        bool all_got_it = !members.empty();
        for (const std::string& member : members) all_got_it &= send_to(member, false);
        return all_got_it;
    }

    bool deliver(const std::string& name, const std::string& host) {
        return !served.insert(mail_address(name, host)).second || write_mail(name, host, text, false);
    }

    std::string_view text;
    std::optional<mail_help_list> own_book, public_book;
    std::set<std::string> served;
};

}  // namespace

int main(int count, char** arguments) {
    fill_standard_files();
    const std::optional<request> asked = read_arguments({arguments + 1, arguments + count});
    if (!asked) {
        std::fputs("Usage: zorsendmail [-g] [-b FILE]... [-a FILE [-n NAME]]... RECIPIENTS\n", stderr);
        return 2;
    }
    _batched = 1;
    zor_ctrl();
    start_command_line_session();

    std::string input;
    if (!read_rest(STDIN_FILENO, input)) {
        mail_message("Can't read the message");
        return 1;
    }
    std::string text = compose(input);
    if (!add_in_attachments(text, asked->files, attach_as_mime)) return 1;
    mailing post(text);
    bool all_got_it = true;
    for (const std::string& name : asked->recipients) all_got_it &= post.send_to(name);
    return all_got_it ? 0 : 1;
}
