// Coded report lines as a printer wants them. One that has no bold or underline gets the line again after a
// carriage return, with only those columns filled.
#include "lib/character_columns.h"
#include "lib/site/settings.h"
#include "spool/printing/internal.h"

namespace {

enum class pass { normal, bold, underline };

struct pass_result {
    std::size_t length = 0;        // of the text that it went through
    std::optional<line_item> end;  // of the line or the page, which stopped it
    report_attr shown = 0;         // all attributes that a column had
};

}  // namespace

static char box_character(const print_pc& job, int code) {
    constexpr std::string_view letters = "lkmjwvtunxq+q";  // from box_upper_left on
    if (code < box_upper_left || code > box_horizontal || code == box_diamond) return '+';
    return job.line_drawing[letters[code - box_upper_left]];
}

static char shown_for(const print_pc& job, const line_item& item, pass kind) {
    if (item.kind == line_item::control) return kind == pass::normal ? box_character(job, item.value) : ' ';
    if (kind == pass::underline) return job.line.attributes & attr_underline ? '_' : ' ';
    return kind == pass::normal || (job.line.attributes & attr_bold) ? static_cast<char>(item.value) : ' ';
}

// What stands for a letter in an overprinted line has its columns, not its bytes.
static void print_over(const line_item& item, char shown, utf8_reader& letters) {
    const char byte = static_cast<char>(item.value);
    const bool is_byte_shown = shown == byte || _multi_byte_data != 'M' || item.kind == line_item::control;
    if (is_byte_shown) print_out_char(shown, item.count);
    if (item.kind == line_item::control) return;
    for (const unsigned letter : letters.take(byte))
        if (!is_byte_shown) print_out_char(shown, item.count * columns_of_letter(letter));
}

static void change_attributes(print_pc& job, report_attr attributes) {
    job.line.attributes = attributes;
    if (attributes != job.attributes) print_set_attr(attributes);
}

static pass_result print_pass(print_pc& job, std::string_view text, pass kind) {
    pass_result result;
    utf8_reader letters;
    while (result.length < text.size() && !result.end) {
        const std::optional<line_item> item = job.line.decoder.take(text[result.length++]);
        if (!item) continue;
        switch (item->kind) {
            case line_item::character:
            case line_item::literal: result.shown |= job.line.attributes; [[fallthrough]];
            case line_item::control:
                if (kind == pass::normal)
                    print_out_char(shown_for(job, *item, kind), item->count);
                else
                    print_over(*item, shown_for(job, *item, kind), letters);
                break;
            case line_item::tab: print_out_char('\t', item->count); break;
            case line_item::attributes:
                change_attributes(job, (job.line.attributes & attr_font) | item->value);
                break;
            case line_item::font: job.line.attributes = item->value; break;  // attributes follow
            case line_item::reset: change_attributes(job, 0); break;
            case line_item::level: job.line.level = static_cast<std::uint8_t>(item->value); break;
            case line_item::line_end:
            case line_item::page_end: result.end = item; break;
        }
    }
    return result;
}

// Up to the first end of a line or page, which is left to the caller.
static pass_result print_with_overprints(print_pc& job, std::string_view text) {
    const print_line_state start = job.line;
    const report_attr told_at_start = job.attributes;
    const pass_result result = print_pass(job, text, pass::normal);
    const report_attr missing = result.shown & overprinted_attributes(job.cap);
    for (const pass kind : {pass::bold, pass::bold, pass::underline}) {
        if (!(missing & (kind == pass::bold ? attr_bold : attr_underline))) continue;
        print_out_char('\r', 1);
        change_attributes(job, told_at_start);
        job.line = start;
        print_pass(job, text, kind);
    }
    return result;
}

// The form feed behind the last page of a range comes with the job's end.
static void end_page(print_pc& job) {
    switch (count_page(job)) {
        case page_fate::last: break;
        case page_fate::skipped: job.line_count = 0; break;
        case page_fate::printed:
            print_out_ff();
            print_form_file();
            break;
    }
}

int print_fmt(std::string_view line) {
    print_pc* job = running_job();
    if (!job) return -1;
    if (line.empty() && !job->range_done) {
        job->line = {};
        flush_job(*job);
    }
    const auto goes_on = [job] { return job->running && !job->range_done; };
    while (!line.empty() && goes_on()) {
        const pass_result printed = print_with_overprints(*job, line);
        line.remove_prefix(printed.length);
        for (int left = printed.end ? printed.end->count : 0; left > 0 && goes_on(); --left) {
            if (printed.end->kind == line_item::line_end) {
                print_out_lf();
            } else {
                end_page(*job);
            }
        }
    }
    return !job->running ? -1 : job->range_done ? print_range_done : 0;
}
