// Reads and saves the painted file, and starts the programs that edit, check and run it.
#include "painter/report/program/source.h"
#include "painter/common/text/directives.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

#include "display/process/child_process.h"
#include "display/process/editor.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "painter/common/text/reader.h"
#include "painter/report/dialogs/dialogs.h"
#include "painter/report/model/texts.h"
#include "painter/report/reading/parser.h"

namespace painter::report {

using enum pnt_text;

// The file as last read or saved. The line numbers in `ssect` refer to its text, so the two must
// change together.
source_file source;

// The callers go on as if the read had succeeded, so a failure must not come back to them.
static void read_or_end() {
    if (read_again(source)) return;
    dispmsg("%s '%s' (errno=%d)", text_of(cant_open), source.path.c_str(), errno);
    tidy_up(status_failed);
}

// Has to follow each change of `source.text`, or `lines_of` would cut at old line numbers.
static void list_sections() {
    collect_structure_macros(source.path);
    name_in_reports(source.path);
    if (init_parse(source.text) == source_state::not_a_report) tidy_up(status_failed);
}

void do_init_parse() {
    read_or_end();
    list_sections();
}

// Goes by the text and not by the file's date: a file written again with the same content is not
// parsed again.
bool follow_changes() {
    const std::string before = source.text;
    read_or_end();
    if (source.text == before) return false;
    list_sections();
    return true;
}

// If the new text was kept in another file, its name is added, so the user can find the work.
static void tell_failure(const save_result& result) {
    std::string text = result.status == save_status::changed_by_another
                           ? text_of(changed_by_another)
                           : std::string(text_of(cant_create_new_file)) + ": " + std::strerror(result.reason);
    if (!result.kept_in.empty()) text += "\n'" + result.kept_in + "' " + text_of(contains_new_file);
    dispmsg("%s", text.c_str());
}

// False means that the new text exists only with the caller, who should give the user another try.
// When it was kept in a file nothing is lost: the source is read again as it now stands, and the
// answer is true although the save failed.
bool re_name(std::string_view text) {
    const save_result result = save_source(source, text);
    if (result.status == save_status::saved) list_sections();
    if (result) return true;
    tell_failure(result);
    if (result.kept_in.empty()) return false;
    follow_changes();
    return true;
}

std::optional<source_range> lines_of(const section_range& sections) {
    if (sections.whole) return cut_range(source.text, 1);
    if (sections.first >= std::ssize(ssect)) return std::nullopt;
    const auto first = ssect.begin() + sections.first;
    // The count is cut to the sections that exist: of 4 sections, first 2 and count 5 give 2 and
    // 3. It must be at least 1.
    const auto last = first + std::min<std::ptrdiff_t>(sections.count, ssect.end() - first) - 1;
    // Headings that share a line share their range.
    const auto next = std::find_if(last, ssect.end(), [&](auto& other) { return other.line > last->line; });
    return cut_range(source.text, first->line, next == ssect.end() ? to_the_end : next->line);
}

// What came back from the editor. None when that is the old text, or after a message.
static std::optional<std::string> edited(std::string_view text) {
    edit_result result = edit_text(text, reading_enquiry() ? ".enq" : ".spl");
    if (result.status == edit_status::not_written) dispmsg("%s", text_of(cant_create_work_file));
    if (result.status == edit_status::not_read) dispmsg("%s", text_of(cant_reopen_work_file));
    if (result.status != edit_status::changed) return std::nullopt;
    return std::move(result.text);
}

// An unchanged text skips the loop, so nothing is saved.
void doed(const section_range& sections) {
    const std::optional<source_range> range = lines_of(sections);
    if (!range) return dispmsg("%s", text_of(error_loading_work_file));
    std::optional<std::string> text = edited(range->text);
    // When the save fails there is no canvas to go back to: the user may try again, or return to the editor.
    while (text && !re_name(range->with(*text))) {
        const confirmation again = confirm(text_of(save_changes), true);
        if (again == confirm_no || must_backout) return;
        // Cancel goes back to the editor with the text that couldn't be saved. If it comes back
        // unchanged, `edited` gives none, and the old one is kept for the next try.
        if (again == confirm_cancel) text = edited(*text).value_or(*text);
    }
}

void edit_stat(int first, int end) {
    constexpr int few_lines = 20;
    // This only warns. The text can already be beyond the limit, so the number shown is never
    // below 0.
    if (const int room = most_text_lines + 1 - atext.size(); room <= few_lines)
        dispmsg("%s '%d' %s", text_of(only), std::max(room, 0), text_of(lines_can_be_added));
    const text_span lines{{first, 0}, {std::min(end, atext.size()), 0}};
    const std::optional<std::string> text = edited(atext.text(lines));
    // Set before the test for a text, because the editor has used the screen even when nothing was
    // changed.
    session.clrs = redraw::from_scratch;
    if (!text) return;
    atext.splice(lines, *text);
    session.changed = true;
    // Has to come after the splice, as the layout is to follow the new lines.
    parse(error_reports::acknowledged);
}

// Completes its own copy of the command: the directory goes before the program's name, and the
// file comes last. The program therefore sees the saved file.
static void run_on_source(arg_vector command) {
    command[0].insert(0, talvenbin);
    command.push_back(source.path);
    if (do_childw(command) == -1) ackmsg();
}

void docmp() {
    run_on_source(reading_enquiry() ? arg_vector{"zorsql", "-c"} : arg_vector{"zorcmp", "-s"});
}

void dospl() {
    run_on_source(reading_enquiry() ? arg_vector{"zorsql", "-dn"} : arg_vector{"zorspl"});
}

}  // namespace painter::report
