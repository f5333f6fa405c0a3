// A message in memory. Its lines stand in one text, each with its newline; a `mail_line` is a view of one of
// them. Messages read from a file share that file's bytes until they are changed, so that opening a mailbox
// copies nothing.
#pragma once

#include <ctime>
#include <list>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

using mail_line = std::string_view;

inline mail_line first_line(std::string_view text) {
    const std::size_t end = text.find('\n');
    return end == text.npos ? text : text.substr(0, end + 1);
}
// Takes the first line off a text:  while (!rest.empty()) { const mail_line line = take_line(rest); ... }
inline mail_line take_line(std::string_view& text) {
    const mail_line line = first_line(text);
    text.remove_prefix(line.size());
    return line;
}
inline std::string_view without_newline(mail_line line) {
    return line.ends_with('\n') ? line.substr(0, line.size() - 1) : line;
}
// Where a view of a part of a text begins in that text.
inline std::size_t offset_in(std::string_view text, std::string_view part) {
    return static_cast<std::size_t>(part.data() - text.data());
}
std::vector<mail_line> split_lines(std::string_view text);
void end_last_line(std::string& text);               // adds the newline that a text lacks
std::string_view take_word(std::string_view& text);  // with the blanks before it; empty at the end
// The word of a line, counted from 0; empty when it has fewer.
std::string_view word_of(std::string_view line, int index);

enum mail_type {
    type_news = -1,
    type_folder = 0,  // messages begin at form feeds
    type_mailbox = 1  // at separator lines
};

enum mail_flag {
    mail_deleted = 1,
    mail_was_read = 2,  // its status changed in this session
    mail_kept = 4,      // copied, so not to be filed away
    mail_edited = 8
};

struct mail_msg {
    std::string separator;  // the "From " line of a mailbox's message or a news item; empty in a folder
    std::time_t time = 0;   // of a news item
    int flags = 0;
    bool from_daemon = false;

    // Views of the text last until the next `set_text`, `change_status_subject`, `delete_subject` or
    // `read_subject` of this message.
    std::string_view text() const { return changed ? std::string_view(*changed) : stored; }
    void set_text(std::string text) { changed = std::move(text); }

    // The store's.
    std::shared_ptr<const std::string> file;
    std::string_view as_read;  // all its bytes in `file`, by which a merge knows it again
    std::string_view stored;   // those after the separator
    std::optional<std::string> changed;
};

using mail_list = std::list<mail_msg>;  // a message keeps its address while others come and go

// "From SENDER Sat Dec 26 13:52:34 2026\n"
std::string separator_line(std::string_view sender, std::time_t time);
