// Finding, checking and changing the header fields of a message's text. Nothing is parsed in advance, and
// results are views of the text that was given: an empty one means none.
#pragma once

#include <string>
#include <string_view>

#include "mail/store/message/message.h"

// The line begins with this name, in any case, and a blank or ':'.
bool find_mail_field(mail_line line, std::string_view name);
bool is_field_line(mail_line line);
inline bool is_continuation(mail_line line) {
    return line.starts_with(' ') || line.starts_with('\t');
}
std::string_view find_mail_field_body(mail_line line);  // the value, with the line's end

// Of a text that begins with a field: the field with its continuation lines, and the same as one line.
std::string_view whole_field(std::string_view text);
std::string unfold_mail_field(std::string_view text);

// Validators judge an unfolded field.
using field_validator = bool (*)(std::string_view field);
bool arpa_from_date(std::string_view field);  // From, sender, weekday, month, day, time, year
bool arpa_status(std::string_view field);
bool arpa_from(std::string_view field);  // an address
bool arpa_any(std::string_view field);
inline constexpr field_validator arpa_subject = arpa_any, arpa_to = arpa_any, arpa_cc = arpa_any,
                                 arpa_reply_to = arpa_any;
bool validate_arpa_line(std::string_view text, field_validator valid);  // the field that begins the text
bool is_separator_line(mail_line line);                                 // "From " with a valid date

// Puts '>' before each such line, so that a mailbox takes the text as one message.
std::string quote_separators(std::string_view text);
// The text as it is stored: separator lines in the header, before the subject, get ">>" in front.
std::string quote_header_separators(std::string_view text);

// Whether the empty line that begins this text ends a header: not when a separator or status line follows.
bool validate_arpa_separator(std::string_view text);
// The empty line that ends the header; the text before it, all when there is none; the text after it.
mail_line get_mail_separator(std::string_view text);
std::string_view header_of(std::string_view text);
std::string_view body_of(std::string_view text);

// The first line of the first valid field of that name in the header.
mail_line get_mail_field(std::string_view text, std::string_view name, field_validator valid);
std::string get_unfolded_field(std::string_view text, std::string_view name, field_validator valid);
// A message's separator; in a folder its first dated "From", ">From" or ">>From" line.
mail_line from_line_of(const mail_msg& message);
inline constexpr char status_new = 'N', status_registered = 'G', status_read = 'R';
char status_letter(std::string_view text);  // 0 without a valid status line

void append_mail_field(std::string& text, std::string_view lines);  // at the end of the header
void free_mail_field(std::string& text, mail_line field);           // a line of `text`, and its continuations

std::string_view take_sender(std::string_view& text);  // off what follows the "From "
struct sender_and_date {
    std::string sender, date;
};
sender_and_date arpa_from_date_line(mail_line separator);

struct address_and_name {
    std::string address, name;
};
address_and_name arpa_from_line(std::string_view field);

struct reply_address {
    std::string reply_to;      // the user; empty when the message names none
    std::string host;          // "@host", the user's home mail host, or empty
    std::string subject_line;  // the whole line
};
reply_address get_reply_to(const mail_msg& message);

// A body line that begins so announces a message inside the message, whose separator splits nothing.
inline constexpr std::string_view attached_note_mark = "<< attached note >>";

bool keepheader(mail_line line);  // whether a reader is shown this header line
