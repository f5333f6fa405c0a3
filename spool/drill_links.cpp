/*
 * Turns a field's drill-down text into a link and ties that link to printed columns. add_link
 * splits the text into arguments and stores the link in the report, find_link gets it back by name
 * and place, and mark_link writes its pointer over the columns of a text. All three work with the
 * same link objects, which stay in report.links.
 */
#include "spool/drill_links.h"

#include <algorithm>

#include "lib/text.h"
#include "spool/spool.h"

// Both sides cut the name to 39 bytes, so longer names match on their beginning. New links go in
// at the front, so of two with the same name and place the later one is found.
report_link* find_link(spool_ctx& report, std::string_view name, bool as_span) {
    name = name.substr(0, report_link::longest_name);
    for (report_link& link : report.links)
        if (link.as_span == as_span && link.name == name) return &link;
    return nullptr;
}

// The word must not be empty. With own name "order-no", "%order-no%" is the own value, "%branch%"
// the other field "branch", and "%5" without a second percent sign a literal.
static link_argument argument_of(std::string_view word, std::string_view own_name) {
    const std::size_t end = word.find('%', 1);
    if (word[0] != '%' || end == word.npos) return {link_argument::literal, std::string(word)};
    const std::string_view name = word.substr(1, end - 1);
    if (name == own_name) return {link_argument::own_value, {}};
    return {link_argument::other_field, std::string(name)};
}

report_link& add_link(spool_ctx& report, std::string_view name, std::string_view drill_text, bool as_span) {
    report_link& link = report.links.emplace_front();
    link.name = name.substr(0, report_link::longest_name);
    link.as_span = as_span;
    bool has_own_value = false;
    std::string_view rest = without_leading_blanks(drill_text);
    while (!rest.empty() && link.arguments.size() < report_link::most_arguments) {
        const std::string_view word = rest.substr(0, rest.find(' '));
        const link_argument& argument = link.arguments.emplace_back(argument_of(word, name));
        if (argument.kind == link_argument::own_value) has_own_value = true;
        if (argument.kind == link_argument::other_field) link.other_name = argument.word;
        rest = without_leading_blanks(rest.substr(word.size()));
    }
    // A text that does not mention the field itself gets its value as the last argument:
    // "show_order %branch%" becomes three arguments. Four arguments leave no room for it.
    if (!has_own_value && link.arguments.size() < report_link::most_arguments)
        link.arguments.push_back({link_argument::own_value, {}});
    report.flags |= sf_stale_stylesheet;
    return link;
}

void mark_link(std::span<report_link*> links, std::span<const column_letter> text, report_link* link) {
    const std::u32string_view letters(text.data(), text.size());
    // For a text of blanks both are npos, which no column reaches, so its columns get no link.
    const std::size_t first = letters.find_first_not_of(U' '), last = letters.find_last_not_of(U' ');
    for (std::size_t at = 0; at < std::min(links.size(), text.size()); ++at)
        links[at] = at >= first && at <= last ? link : nullptr;
}
