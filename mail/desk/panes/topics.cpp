// The order of a folder's subjects and the text of their lines.
#include "mail/desk/panes/topics.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <functional>
#include <utility>

#include "lib/character_columns.h"
#include "lib/letter_case.h"
#include "lib/text.h"
#include "lib/values/dates.h"
#include "mail/store/message/charsets.h"
#include "mail/store/message/header_fields.h"
#include "mail/store/message/mail_text.h"
#include "mail/store/session.h"

namespace {

enum from_line_word { sender_word = 1, weekday_word, month_word, day_word, time_word, year_word };

}  // namespace

// Seconds from 1970 by the clock of the message's "From" line, 0 without one.
static std::int64_t sorting_time(const mail_msg& message) {
    using namespace std::chrono;
    const mail_line from = from_line_of(message);
    if (from.empty()) return 0;
    const auto number = [&](int word, std::size_t start = 0) {
        const std::string_view text = word_of(from, word);
        return leading_number(text.substr(std::min(start, text.size())));
    };
    // Some programs put the time zone before the year.
    const int in_year = number(year_word) > 0 ? number(year_word) : number(year_word + 1);
    const year_month in_month = year(std::clamp(in_year, 0, 9999)) / english_month(word_of(from, month_word));
    const sys_seconds time = sys_days(in_month / 1) + days(number(day_word) - 1) + hours(number(time_word)) +
                             minutes(number(time_word, 3)) + seconds(number(time_word, 6));
    return time.time_since_epoch().count();
}

std::vector<topic_entry> topics_of(mailbox& box) {
    const int direction = uo.sort_order.starts_with('A') ? 1 : -1;
    std::vector<std::pair<std::int64_t, mail_msg*>> dated;
    for (mail_msg& message : box.messages)
        dated.emplace_back(box.type == type_folder ? direction * sorting_time(message) : 0, &message);
    if (box.type == type_folder)
        std::ranges::stable_sort(dated, {}, [](const auto& one) { return one.first; });
    std::vector<topic_entry> topics;
    for (const auto& one : dated) topics.push_back({one.second});
    return topics;
}

bool check_if_read(const mailbox& box, const mail_msg& message) {
    return box.type == type_folder || status_letter(message.text()) == status_read;
}

std::string_view subject_line_of(const mail_msg& message) {
    return get_mail_field(message.text(), "subject", arpa_subject);
}

std::string subject_text(const mail_msg& message) {
    std::string line = decode_mail_words(get_unfolded_field(message.text(), "subject", arpa_subject));
    line.erase(0, std::string_view("Subject:").size());
    return line.substr(line.starts_with(' '), line.find('\n') - line.starts_with(' '));
}

std::string size_text(std::size_t bytes, bool at_least_one) {
    const std::size_t kilobytes = std::max<std::size_t>(bytes / 1024, at_least_one);
    return kilobytes > 9999 ? text_format("%4zuMB", kilobytes / 1024) : text_format("%4zuKB", kilobytes);
}

static std::string_view first_addressee(const mail_msg& message) {
    const std::string_view word =
        word_of(find_mail_field_body(get_mail_field(message.text(), "to", arpa_to)), 0);
    return word.substr(0, word.find(','));
}

std::string topic_line(const mail_msg& message, bool shows_addressee) {
    const mail_line from = from_line_of(message);
    const std::string day(word_of(from, day_word).substr(0, 2));
    return fitted(word_of(from, month_word), 3) + text_format("%2s ", day.c_str()) +
           fitted(word_of(from, time_word), 5) + ' ' +
           fitted_columns(shows_addressee ? first_addressee(message) : word_of(from, sender_word), 8) + ' ' +
           size_text(message.text().size(), true) + ' ' + fitted_columns(subject_text(message), 34);
}

static std::size_t body_hash(const mail_msg& message) {
    return std::hash<std::string_view>()(strip_trail(body_of(message.text())));
}

subject_mark mark_of(const mail_msg& message) {
    return {std::string(from_line_of(message)), std::string(subject_line_of(message)), body_hash(message)};
}

int find_marked(const std::vector<topic_entry>& topics, const subject_mark& mark, int expected) {
    const auto fits = [&](int at) {
        const mail_msg& message = *topics[at].message;
        return !(message.flags & mail_deleted) && from_line_of(message) == mark.from_line &&
               subject_line_of(message) == mark.subject_line && body_hash(message) == mark.body_hash;
    };
    const int count = static_cast<int>(topics.size());
    if (expected >= 0 && expected < count && fits(expected)) return expected;
    for (int at = 0; at < count; at++)
        if (fits(at)) return at;
    return -1;
}
