// Fields, the end of the header, and the separator and status lines.
#include "mail/store/message/header_fields.h"

#include <algorithm>
#include <span>

#include "lib/text.h"
#include "lib/values/dates.h"
#include "mail/store/message/mail_text.h"

// The size test comes first, so that the character after the name exists. That character keeps
// "Subjects:" from passing for "subject"; a blank is allowed there so that a "From ann" line is
// found too.
bool find_mail_field(mail_line line, std::string_view name) {
    return line.size() > name.size() && (line[name.size()] == ':' || line[name.size()] == ' ') &&
           begins_cis(line, name);
}

// The first blank, newline or ':' must be a ':' with a name before it, so "From ann 09:00" is no
// field although a colon follows later.
bool is_field_line(mail_line line) {
    const std::size_t end = line.find_first_of(": \t\n");
    return end != line.npos && end > 0 && line[end] == ':';
}

// "To:  ann\n" gives "ann\n". An empty line, a continuation, a line without blank or ':' and a
// value of nothing but blanks all give an empty view.
std::string_view find_mail_field_body(mail_line line) {
    if (line.starts_with('\n') || is_continuation(line)) return {};
    std::size_t at = line.find_first_of(" :");
    if (at == line.npos) return {};
    at = line.find_first_not_of(" \t", at + 1);
    return at == line.npos || line[at] == '\n' ? std::string_view() : line.substr(at);
}

std::string_view whole_field(std::string_view text) {
    std::string_view rest = text;
    // The first line is taken whatever it begins with; the later ones must be continuations.
    do take_line(rest);
    while (is_continuation(rest));
    return text.substr(0, text.size() - rest.size());
}

std::string unfold_mail_field(std::string_view text) {
    std::string field(without_newline(take_line(text)));
    // A continuation keeps its leading blank, which parts its words from those before: "Subject:
    // one\n\ttwo\n" becomes "Subject: one two\n".
    while (is_continuation(text))
        for (const char c : without_newline(take_line(text))) field += c == '\t' ? ' ' : c;
    end_last_line(field);
    return field;
}

// The word need only begin with an entry, so "MONDAY" passes for "mon"; an empty word matches none
// of the weekdays.
static bool is_one_of(std::string_view word, std::span<const std::string_view> starts) {
    return std::ranges::any_of(starts, [&](std::string_view start) { return begins_cis(word, start); });
}

static bool is_time_of_day(std::string_view word) {
    int parts = 0;
    // `start` may equal the size, so that the empty part after a last ':' is seen and refused. In
    // "23:59" the parts are 23, below 24, and 59, below 60; then `start` is 6 and the loop ends
    // with two parts.
    for (std::size_t start = 0; start <= word.size(); parts++) {
        const std::size_t end = std::min(word.find(':', start), word.size());
        const int limit = parts == 0 ? 24 : 60;
        int value = 0;
        // Testing the limit after each digit also keeps a long row of digits from overflowing
        // `value`.
        for (const char digit : word.substr(start, end - start))
            if (digit < '0' || digit > '9' || (value = value * 10 + digit - '0') >= limit) return false;
        if (end == start) return false;
        start = end + 1;
    }
    return parts == 2 || parts == 3;
}

// One in quotes may hold blanks.
std::string_view take_sender(std::string_view& text) {
    const std::string_view rest = without_leading_blanks(text);
    // An unquoted sender puts `end` at the size, so the search below finds no blank and take_word
    // does the work. A quoted one is scanned to its closing quote, stepping over escaped
    // characters, and then runs to the next blank: `"a b"@c.org Mon` yields `"a b"@c.org`. Without
    // a closing quote it is taken as a plain word.
    std::size_t end = rest.starts_with('"') ? 1 : rest.size();
    while (end < rest.size() && rest[end] != '"') end += rest[end] == '\\' ? 2 : 1;
    end = rest.find(' ', end);
    if (end == rest.npos) return take_word(text);
    text = rest.substr(end);
    return rest.substr(0, end);
}

// Each call takes its word off `field`, so the checks must stay in the order of the line's words.
// The first word is dropped unexamined; is_separator_line looks at it.
bool arpa_from_date(std::string_view field) {
    static constexpr std::string_view weekdays[] = {"mon", "tue", "wed", "thu", "fri", "sat", "sun"};
    take_word(field);
    take_sender(field);
    if (!is_one_of(take_word(field), weekdays) || english_month(take_word(field)) == 0) return false;
    const int day = leading_number(take_word(field));
    if (day < 1 || day > 31 || !is_time_of_day(take_word(field))) return false;
    const std::string_view year = take_word(field);  // or a time zone's name
    return !year.empty() && leading_number(year) >= 0;
}

bool arpa_status(std::string_view field) {
    // Word 0 is the field's name. A missing value leaves an empty string, in which nothing is
    // found, so the field is refused.
    return word_of(field, 1).substr(0, 1).find_first_of("nrgNRG") == 0;
}

bool arpa_any(std::string_view) {
    return true;
}

bool validate_arpa_line(std::string_view text, field_validator valid) {
    const mail_line line = first_line(text);
    if (line.empty()) return false;
    // Unfolding makes a new string, so it is done just for a field that has continuation lines.
    return is_continuation(text.substr(line.size())) ? valid(unfold_mail_field(text)) : valid(line);
}

bool is_separator_line(mail_line line) {
    return find_mail_field(line, "from") && arpa_from_date(line);
}

std::string quote_separators(std::string_view text) {
    std::string quoted;
    while (!text.empty()) {
        const mail_line line = take_line(text);
        // With '>' in front the line no longer begins with "from", so is_separator_line refuses it
        // from then on.
        if (is_separator_line(line)) quoted += '>';
        quoted += line;
    }
    return quoted;
}

std::string quote_header_separators(std::string_view text) {
    const mail_line subject = get_mail_field(text, "subject", arpa_subject);
    // An empty result points nowhere into `text`, so its offset must not be taken; the whole
    // header is gone through instead.
    std::string_view before = subject.empty() ? header_of(text) : text.substr(0, offset_in(text, subject));
    const std::string_view rest = text.substr(before.size());
    std::string quoted;
    while (!before.empty()) {
        const mail_line line = take_line(before);
        // from_line_of looks for ">>From" as well, so the date and sender in such a line can still
        // be found.
        if (is_separator_line(line)) quoted += ">>";
        quoted += line;
    }
    return quoted += rest;
}

// Looks at the line after the empty one. One '>' is passed over, so a quoted separator continues
// the header too; a status line without a valid letter does not.
bool validate_arpa_separator(std::string_view text) {
    take_line(text);
    const mail_line next = first_line(text);
    if (find_mail_field(next, "status")) return !arpa_status(next);
    return !is_separator_line(next.substr(next.starts_with('>') ? 1 : 0));
}

static bool ends_header(std::string_view text) {
    return text.starts_with('\n') && validate_arpa_separator(text);
}

mail_line get_mail_separator(std::string_view text) {
    while (!text.empty() && !ends_header(text)) take_line(text);
    // Without a separator this is an empty view at the end of `text`, not a null one, so header_of
    // can still take its offset and gets the whole text.
    return text.substr(0, 1);
}

std::string_view header_of(std::string_view text) {
    return text.substr(0, offset_in(text, get_mail_separator(text)));
}

std::string_view body_of(std::string_view text) {
    // Without a separator the header is the whole text, and one more would lie beyond its end,
    // where substr throws.
    return text.substr(std::min(header_of(text).size() + 1, text.size()));
}

mail_line get_mail_field(std::string_view text, std::string_view name, field_validator valid) {
    // The name is tested on the rest of the text, since just its start matters. A field that its
    // validator refuses is passed over, and a later one of the same name may still be found.
    for (; !text.empty() && !ends_header(text); take_line(text))
        if (find_mail_field(text, name) && validate_arpa_line(text, valid)) return first_line(text);
    return {};
}

std::string get_unfolded_field(std::string_view text, std::string_view name, field_validator valid) {
    const mail_line line = get_mail_field(text, name, valid);
    // The line is a view into `text`, so its offset leads back to the field with the continuations
    // that get_mail_field left out.
    return line.empty() ? std::string() : unfold_mail_field(text.substr(offset_in(text, line)));
}

mail_line from_line_of(const mail_msg& message) {
    if (!message.separator.empty()) return message.separator;
    // The names are tried in turn through the whole header, so a dated "From" wins over a ">From"
    // that stands above it.
    for (const std::string_view name : {"from", ">from", ">>from"})
        if (const mail_line line = get_mail_field(message.text(), name, arpa_from_date); !line.empty())
            return line;
    return {};
}

char status_letter(std::string_view text) {
    const mail_line line = get_mail_field(text, "status", arpa_status);
    // arpa_status has made sure that there is a second word, so front() has a character to return.
    return line.empty() ? '\0' : word_of(text.substr(offset_in(text, line)), 1).front();
}

void append_mail_field(std::string& text, std::string_view lines) {
    // Without a separator the new lines go to the very end, where an unfinished last line would
    // run into them. `lines` must bring their own newline.
    if (get_mail_separator(text).empty()) end_last_line(text);
    text.insert(header_of(text).size(), lines);
}

void free_mail_field(std::string& text, mail_line field) {
    if (field.empty()) return;
    // The offset is taken before the erasure, which leaves `field` and other views of the text
    // invalid.
    const std::size_t start = offset_in(text, field);
    text.erase(start, whole_field(std::string_view(text).substr(start)).size());
}

// Judges one line by itself: a continuation begins with a blank, matches no hidden name and is
// reported as shown, even below a hidden field.
bool keepheader(mail_line line) {
    static constexpr std::string_view hidden[] = {"in-reply-to",
                                                  "references",
                                                  "path",
                                                  "keywords",
                                                  "comments",
                                                  "encrypted",
                                                  "newsgroups",
                                                  "received",
                                                  "apparently-to",
                                                  "message-id",
                                                  "resent-message-id",
                                                  "mime-version",
                                                  "content-type",
                                                  "content-transfer-encoding",
                                                  "content-length",
                                                  "content-id",
                                                  "content-description",
                                                  "content-disposition",
                                                  "status"};
    if (line.starts_with('\f') || begins_cis(line, "x-")) return false;
    return std::ranges::none_of(hidden, [&](std::string_view name) { return find_mail_field(line, name); });
}
