/*
 * Turns an open report into text or HTML at the end of a caller's string, and delivers finished
 * content to a file or a PC. convert_report picks the way: a text report is decoded line by line,
 * while an XML report goes through converter programs whose result is read back from work files.
 * Delivery is separate and takes the content as a whole. The reason for a failure travels in
 * errno, so it is saved before other calls can change it, and 0 means that there is nothing to
 * add.
 */
#include "printmgr/output/conversion.h"

#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <utility>

#include "curses/pc_transfer.h"
#include "display/process/child_process.h"
#include "lib/file_contents.h"
#include "lib/html_head.h"
#include "lib/new_file.h"
#include "lib/site/paths.h"
#include "lib/text.h"
#include "lib/text_direction.h"
#include "printmgr/reports/work_files.h"
#include "printmgr/texts.h"
#include "spool/line_code.h"

bool has_a_body(const report_facts& text_report) {
    if (!text_report.has_head) mess(txt::header_ends_early, in_quotes(text_report.name));
    return text_report.has_head;
}

// A reading loop ends in the same way at the end of the report and at an error, so this is asked
// after the loop to tell them apart.
bool was_read_whole(const report_file& report) {
    if (report.read_error != 0)
        mess(txt::cannot_read_report, in_quotes(report.facts.name), errno_note(report.read_error));
    return report.read_error == 0;
}

// --- Text reports ---

// Hands on the characters of a line, and its changes of attributes.
template <class Characters, class Attributes>
static void decode(std::string_view coded, Characters characters, Attributes attributes) {
    // An item can take several bytes, so the decoder keeps its state between them. A new one for
    // each line keeps an unfinished code from reaching into the next.
    line_decoder decoder;
    for (const char byte : coded) {
        const std::optional<line_item> item = decoder.take(static_cast<std::uint8_t>(byte));
        if (!item) continue;
        // Unsigned, so that bytes from 128 up pass the test for printable characters instead of
        // being negative where char is signed.
        const auto value = static_cast<std::uint8_t>(item->value);
        switch (item->kind) {
            case line_item::character:
            case line_item::literal:
            case line_item::control:
            case line_item::tab:
                characters(value >= ' '           ? static_cast<char>(value)
                           : value == box_diamond ? '+'
                                                  : plain_character(value),
                           item->count);
                break;
            case line_item::attributes:
            case line_item::reset: attributes(item->value); break;
            default: break;
        }
    }
}

std::string re_format(std::string_view coded) {
    std::string text;
    decode(
        coded, [&](char character, int count) { text.append(count, character); }, [](report_attr) {});
    return text;
}

// The remaining choice gives an empty text, so page breaks vanish.
static std::string_view page_break(page_breaks breaks) {
    return breaks == page_breaks::form_feeds ? "\f" : breaks == page_breaks::empty_lines ? "\n" : "";
}

static void send2stream(report_file& report, page_breaks breaks, std::string& output) {
    for (report_line line; report.get_next_line(line);) {
        // No break goes before the very first page. When output already holds something, such as
        // an earlier report, the break separates the two.
        if (line.coded[0] == '\f' && !output.empty()) output += page_break(breaks);
        (output += re_format(line.coded)) += '\n';
    }
}

namespace {

struct html_text {
    std::string& output;
    char open_tag = 0;  // one at a time

    void add(char character, int count = 1) { output += html_escaped(std::string(count, character)); }
    void change(report_attr attributes) {
        if (open_tag) output += {'<', '/', open_tag, '>'};
        // The first match wins, so text that is both underlined and bold gets U alone, and one
        // closing tag is enough at the next change.
        open_tag = attributes & attr_underline ? 'U'
                   : attributes & attr_bold    ? 'B'
                   : attributes & attr_italic  ? 'I'
                                               : '\0';
        if (open_tag) output += {'<', open_tag, '>'};
    }
};

}  // namespace

static void send2stream_html(report_file& report, std::string& output) {
    std::string page;
    html_text html{page};
    page += "<HTML>\n<HEAD><TITLE>";
    for (const char character : report.facts.title()) html.add(character);
    page += "</TITLE>" + html_character_set() + "</HEAD>\n<BODY><PRE>\n";
    report_line line;
    for (bool is_first = true; report.get_next_line(line); is_first = false) {
        if (line.coded[0] == '\f' && !is_first) page += "<BR>\n<BR>\n<BR>\n";
        decode(
            line.coded, [&](char character, int count) { html.add(character, count); },
            [&](report_attr attributes) { html.change(attributes); });
        page += '\n';
    }
    // A tag may stay open from line to line, so the last one has to be closed before PRE ends.
    html.change(0);
    output += with_texts_ended(page += "</PRE></BODY>\n</HTML>\n");
}

// --- XML reports ---

// A converter says itself why it fails, and `errno` has nothing to add.
static bool has_converted(const arg_vector& command) {
    const bool done = do_converter(command) == 0;
    if (!done) errno = 0;
    return done;
}

// Whoever gets the text was judged by the report that is open here: its name may be another one's by now.
static std::optional<std::string> run_converters(report_file& report, converted_form format) {
    if (format == converted_form::as_stored) return report.contents();
    work_files files;
    const std::string &name = report.facts.name, path = files.local_report(report);
    const std::string html = path.empty() ? "" : files.path_for(sibling_name(name, ".tmphtm"));
    const file_descriptor opened = report.for_children();
    arg_vector command = {talvenbin + "xsltpage", "-Q", "-IN", path, "-OUT", html};
    if (opened) command.insert(command.end(), {"-OPEN", std::to_string(opened.get())});
    if (html.empty() || !has_converted(command)) return std::nullopt;
    // Plain text takes a second step, made from the HTML. Either result is read into memory before
    // files is destroyed.
    if (format == converted_form::html) return file_contents(html);
    const std::string text = files.path_for(sibling_name(name, ".tmptxt"));
    if (!has_converted({talvenbin + "pagetext", "-t", html, text})) return std::nullopt;
    return file_contents(text);
}

static bool send2stream_xml(report_file& report, converted_form format, page_breaks breaks,
                            std::string& output) {
    const std::optional<std::string> converted = run_converters(report, format);
    if (!converted) {
        // Saved before the calls that build the message can change it. After a converter's own
        // message it is 0 and no reason is added.
        const int error = errno;
        mess_str(phrase(txt::cannot_send, in_quotes(report.facts.name)) +
                 (error != 0 ? ' ' + errno_note(error) : ""));
        return false;
    }
    for (const char byte : *converted) {
        if (byte == '\f')
            output += page_break(breaks);
        else
            output += byte;
    }
    return true;
}

bool convert_report(report_file& report, converted_form format, page_breaks breaks, std::string& output) {
    if (report.facts.is_xml) return send2stream_xml(report, format, breaks, output);
    if (!has_a_body(report.facts)) return false;
    // After a read error output is cut back to this size, so what it held before stays and half a
    // report isn't passed on.
    const std::size_t size_before = output.size();
    report.goto_page(1);
    if (format == converted_form::html)
        send2stream_html(report, output);
    else
        send2stream(report, breaks, output);
    if (report.read_error != 0) output.resize(size_before);
    return was_read_whole(report);
}

// --- Destinations ---

// `zorprint -t *.xml out` names the second report as the output.
static bool holds_a_report(const std::string& path) {
    // canonical follows links and fails for a path that doesn't exist, so a new file is no
    // obstacle. The file is opened only when its name is that of a report.
    std::error_code missing;
    const std::string target = std::filesystem::canonical(path, missing);
    return !missing && !directory_is_remote() && is_report_name(base_name(target)) &&
           report_file(target).facts.has_head;
}

bool write_output_file(const std::string& path, std::string_view content) {
    if (holds_a_report(path)) {
        mess(phrase(txt::sorry) + ',', txt::report_word, in_quotes(path), txt::may_not_overwrite);
        return false;
    }
    if (write_named_output(path, content)) return true;
    const int error = errno;
    // These four errors arise while content is being written, so the file itself could be opened.
    // Other errors are told as a failure to create it.
    const bool was_created = error == ENOSPC || error == EDQUOT || error == EFBIG || error == EIO;
    mess(was_created ? txt::error_writing : txt::cannot_create, in_quotes(path) + note_on_obstacle(path),
         errno_note(error));
    return false;
}

bool send_to_pc(const std::string& name, std::string content) {
    tmp_end_disp_int();
    // Waiting output must leave before the transfer starts, or the two could mix. The message
    // comes after the screen is redrawn, with the errno saved before that.
    std::fflush(stdout);
    const bool sent = transfer_to_pc(name, std::move(content));
    const int error = errno;
    disp_refresh_all(1);
    if (!sent) mess(txt::error_writing, in_quotes(name), errno_note(error));
    return sent;
}
