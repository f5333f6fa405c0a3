// Senders' addresses in header fields, and the one to which a reply goes.
#include <utility>

#include "lib/site/user_registration.h"
#include "lib/text.h"
#include "mail/store/message/header_fields.h"
#include "spool/mail/recipients.h"

namespace {

constexpr std::size_t nowhere = std::string_view::npos;

// Follows one kind of bracket through a value. A closer before its opener makes the depth
// negative, which is as wrong at the end as a positive one.
struct bracket_pair {
    char opener, closer;
    int depth = 0;
    std::size_t last_open = nowhere, last_close = nowhere;

    // True for the bracket itself, so that the caller doesn't count it as other text.
    bool take(char c, std::size_t at) {
        if (c == opener) depth++, last_open = at;
        if (c == closer) depth--, last_close = at;
        return c == opener || c == closer;
    }
    bool seen() const { return last_open != nowhere; }
    // Something stands before the pair, and nothing behind it.
    bool ends_value(std::size_t last_other) const {
        return last_open > 0 && last_close > last_open && (last_other == nowhere || last_other < last_close);
    }
};

}  // namespace

// Without the closer, find gives npos and the rest of the text is taken.
static std::string_view between(std::string_view text, std::size_t open, char closer) {
    text.remove_prefix(open + 1);
    return trimmed(text.substr(0, text.find(closer)));
}

bool arpa_from(std::string_view field) {
    const std::string_view value = strip_trail(find_mail_field_body(field));
    if (!is_field_line(field) || value.empty()) return false;
    bracket_pair round{'(', ')'}, angle{'<', '>'};
    bool quoted = false;
    std::size_t last_other = nowhere;
    for (std::size_t at = 0; at < value.size(); at++) {
        const char c = value[at];
        // Blanks, brackets and what stands inside them are passed over; last_other is thus the
        // last character outside.
        if (c == ' ' || round.take(c, at) || angle.take(c, at) || round.depth != 0 || angle.depth != 0)
            continue;
        if (c == '"') quoted = !quoted;
        last_other = at;
    }
    if (round.depth != 0 || angle.depth != 0 || quoted) return false;
    if (round.seen()) return value.front() != '"' && round.ends_value(last_other);
    return !angle.seen() || angle.ends_value(last_other);
}

sender_and_date arpa_from_date_line(mail_line separator) {
    std::string_view value = find_mail_field_body(separator);
    // take_sender shortens value, so it must run before the date is read from what is left.
    const std::string_view sender = take_sender(value);
    return {std::string(sender), std::string(trimmed(value))};
}

// Angle brackets are looked for first: the address is inside them and the name before them. With
// round ones it is the other way about.
address_and_name arpa_from_line(std::string_view field) {
    const std::string_view value = find_mail_field_body(field);
    if (const std::size_t angle = value.find('<'); angle != nowhere)
        return {std::string(between(value, angle, '>')), std::string(trimmed(value.substr(0, angle)))};
    const std::size_t round = value.find('(');
    return {std::string(word_of(value.substr(0, round), 0)),
            std::string(round == nowhere ? "" : between(value, round, ')'))};
}

// Tries Reply-To, then From, then the sender in the message's separator line.
reply_address get_reply_to(const mail_msg& message) {
    const std::string_view text = message.text();
    std::string field = get_unfolded_field(text, "reply-to", arpa_from);
    if (field.empty()) field = get_unfolded_field(text, "from", arpa_from);
    auto [user, host] = split_email_name(field.empty() ? arpa_from_date_line(from_line_of(message)).sender
                                                       : arpa_from_line(field).address);
    // A lone "@" counts as no host, so that the user's registered one can be looked up next.
    if (host == "@") host.clear();
    if (user_entry entry; host.empty() && !user.empty() && get_zor_user(user, entry) == 0)
        host = entry.mail_host;
    return {std::move(user), std::move(host), std::string(get_mail_field(text, "subject", arpa_subject))};
}
