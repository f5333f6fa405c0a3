// The tags of a generated web page, and its format file.
#include "enquiry/common/html_writer.h"

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <map>

#include "display/display.h"
#include "lib/file_contents.h"
#include "lib/html_head.h"
#include "lib/letter_case.h"
#include "lib/program_hooks.h"
#include "lib/text.h"
#include "lib/text_direction.h"

// --- the format file ---

static std::string_view without_quotes(std::string_view value) {
    // Only a matching pair is cut off: "Arial" in double quotes becomes Arial, while a lone quote
    // or two different ones stay.
    const bool quoted = value.size() > 1 && (value[0] == '"' || value[0] == '\'') && value.back() == value[0];
    return quoted ? value.substr(1, value.size() - 2) : value;
}

// A colleague may have written the file: its values bring no tags or attributes of their own into the page.
static std::string harmless_value(const std::string& key, std::string_view value) {
    const auto is_of_colour = [](unsigned char c) { return c == '#' || std::isalnum(c); };
    // Colours are written without quotes, where a blank would end the attribute. The value is
    // therefore cut at the first other character: `#FF0000 SIZE=7` becomes `#FF0000`.
    if (key.ends_with("_color")) return {value.begin(), std::ranges::find_if_not(value, is_of_colour)};
    std::string font = html_escaped(value);
    // The face stands between double quotes in its tag, so it must not contain any.
    std::erase(font, '"');
    return font;
}

static bool apply_setting(html_writer& page, std::string_view line) {
    const std::map<std::string, std::string*> texts{
        {"page_color", &page.page_colour},       {"heading_font", &page.heading.face},
        {"heading_color", &page.heading.colour}, {"table_font", &page.table.face},
        {"table_color", &page.table_colour},     {"table_text_color", &page.table.colour},
        {"footer_font", &page.footer.face},      {"footer_color", &page.footer.colour}};
    const std::map<std::string, int*> numbers{{"heading_size", &page.heading.size},
                                              {"table_border", &page.table_border},
                                              {"table_size", &page.table.size},
                                              {"footer_size", &page.footer.size}};
    const std::size_t equals = line.find('=');
    // Keys may be written in either case. Without an equals sign the whole line is the key and the
    // value is empty.
    const std::string key = lower_case(line.substr(0, equals));
    const std::string_view value = equals == line.npos ? "" : without_quotes(line.substr(equals + 1));
    if (const auto text = texts.find(key); text != texts.end())
        *text->second = harmless_value(key, value);
    else if (const auto number = numbers.find(key); number != numbers.end())
        *number->second = leading_number(value);
    else
        return false;
    return true;
}

void html_format(html_writer& page, const std::string& path) {
    constexpr std::size_t longest_piece = 78;  // what is left of a longer line counts as the next one
    const std::string contents = file_contents(path).value_or("");
    for (std::string_view rest = contents; !rest.empty();) {
        // The limit is applied before adding 1, so a missing line end cannot overflow. A line of
        // 100 characters is taken as 78 and then 22. A piece has at least one character, so the
        // loop comes to its end.
        const std::string_view piece = rest.substr(0, std::min(rest.find('\n'), longest_piece - 1) + 1);
        rest.remove_prefix(piece.size());
        const std::string line(piece.substr(0, piece.find_first_of("\r\n")));
        // An empty line has an empty key and so counts as unknown.
        if (apply_setting(page, line)) continue;
        dispmsg("%s--%s", "Unsupported attribute format", line.c_str());
        tidy_up(-1);
    }
}

// --- the file ---

static void html_flush(html_writer& page) {
    // After a failure the held text is dropped unwritten, which keeps the first `errno` and stops
    // `held` from growing.
    if (page.file && page.write_error == 0 && !write_all(page.file.descriptor(), page.held))
        page.write_error = errno;
    page.held.clear();
}

void html_markup(html_writer& page, std::string_view markup) {
    constexpr std::size_t most_held = 64 << 10;
    page.held += markup;
    // Markup is collected up to 65536 bytes, so a failed write may show in `write_error` only many
    // rows after the text that caused it.
    if (page.held.size() >= most_held) html_flush(page);
}

int html(html_writer& page, std::string_view title) {
    if (!page.file.open(page.path)) return -1;
    page.font_open = page.preformatted_open = page.table_open = false;
    html_markup(page, "<HTML>\n<HEAD>\n<TITLE>" + html_escaped(title) + "</TITLE>\n" + html_character_set() +
                          "\n</HEAD>\n");
    // The page colour is written at once, so `html_format` has to come before this call.
    html_markup(page, "<BODY BGCOLOR=" + page.page_colour + ">\n");
    return 0;
}

void html_end_table(html_writer& page) {
    if (page.table_open) html_markup(page, "</TABLE>\n</CENTER>\n");
    page.table_open = false;
}

int html_end(html_writer& page) {
    // Open elements are closed from the inside out, and the rest is flushed before the file is
    // finished. After a failed write `finish` is not called.
    html_end_table(page);
    if (page.preformatted_open) html_markup(page, "</PRE>\n");
    html_markup(page, "</BODY>\n</HTML>\n");
    html_flush(page);
    if (page.write_error == 0 && !page.file.finish()) page.write_error = errno;
    // Calls in between may have changed `errno`, and the caller reads it for its message.
    errno = page.write_error;
    return page.write_error == 0 ? 0 : -1;
}

// --- texts and tags ---

void html_text(html_writer& page, std::string_view text) {
    html_markup(page, with_texts_ended(html_escaped(strip_trail(text))) + '\n');
}

void html_newline(html_writer& page) {
    html_markup(page, "<BR>");
}

void html_setfont(html_writer& page, const html_font& font) {
    // `html_end` closes no font, so each call needs its own `html_fin_font`.
    html_markup(page, text_format("<FONT COLOR=%s FACE=\"%s\" SIZE=%d >\n", font.colour.c_str(),
                                  font.face.c_str(), font.size));
    page.font_open = true;
}

void html_fin_font(html_writer& page) {
    html_markup(page, "</FONT>\n");
    page.font_open = false;
}

void html_set_fixwidth(html_writer& page) {
    // Only the default face is replaced; one from the format file stays. This therefore belongs
    // after `html_format`, and before the first use of these fonts.
    for (html_font* font : {&page.heading, &page.table})
        if (font->face == html_font().face) font->face = "Courier New,monospace";
    html_markup(page, "<PRE>\n");
    page.preformatted_open = true;
}

// The larger the size, the lower the level.
static int heading_level(int size) {
    // The default heading size 2 gives level 4, size 0 gives 6, and sizes from 5 up give 1.
    return size > 5 ? 1 : size >= 0 ? 6 - size : size;
}

void html_title_line(html_writer& page, std::string_view text) {
    const int level = heading_level(page.heading.size);
    html_markup(page, "<CENTER>\n");
    html_setfont(page, page.heading);
    html_markup(page, text_format("<H%d>\n", level));
    html_text(page, text);
    html_markup(page, text_format("</H%d>\n", level));
    html_fin_font(page);
    html_markup(page, "</CENTER>\n");
}

void html_table_row(html_writer& page, std::string_view cells) {
    // The first row begins the table and later rows join it, until `html_end_table` resets the
    // flag. Other text has to wait for that call, or it would land inside the table.
    if (!page.table_open)
        html_markup(page, "<CENTER>\n<TABLE BORDER= 1 CELLSPACING= 1 BGCOLOR= " + page.table_colour + " >\n");
    page.table_open = true;
    html_markup(page, "<TR>\n");
    html_markup(page, cells);
    html_markup(page, "\n</TR>\n");
}
