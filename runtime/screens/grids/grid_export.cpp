// The file has a row of headings and then one for each row of the selection. An element is named after its
// column of the window:
//
//   <datagrid>
//   <row>
//   <col_2 type="numeric" name="code">Code</col_2>
//   </row>
//   <row>
//   <col_2>  10</col_2>
//   </row>
//   </datagrid>
#include "runtime/screens/grids/grid_export.h"

#include <algorithm>
#include <array>
#include <utility>

#include "dbaccess/dbaccess.h"
#include "display/client/services.h"
#include "display/process/child_process.h"
#include "lib/character_columns.h"
#include "lib/site/paths.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"
#include "runtime/screens/grids/export_file.h"
#include "runtime/screens/lists/paging.h"
#include "runtime/screens/lists/row_progress.h"
#include "runtime/screens/lists/screen_rows.h"
#include "runtime/screens/modes/modes.h"
#include "runtime/screens/showing/drawing.h"
#include "runtime/screens/steps/labels.h"
#include "spool/xml/xml_text.h"

namespace {

// The key ties a value to its heading. The flag lets only the first value with a key into a row,
// however often the drawing code offers it.
struct exported_column {
    int key;
    std::string element;
    bool written = false;  // in the current row
};

struct grid_export {
    export_file file;
    std::vector<exported_column> columns;
    std::string line;  // kept for its memory
};

}  // namespace

// Null while nothing is exported, and export_column then does nothing. Only drawing_diverted sets
// it, for as long as its scope lasts.
static grid_export* running = nullptr;

// --- elements ---

static const char* type_attribute(column_type type, bool right_justified) {
    // Text carries an attribute only when it is right justified, and each type not listed here
    // counts as numeric.
    switch (type) {
        case column_type::alpha:
        case column_type::string: return right_justified ? R"( justified="right")" : "";
        case column_type::date: return R"( type="date")";
        case column_type::date_time:
        case column_type::local_date_time: return R"( type="datetime")";
        case column_type::time: return R"( type="time")";
        default: return R"( type="numeric")";
    }
}

// The limit applies to the text before append_xml has worked on it, so the finished line can be
// longer. The line is built in the shared buffer and written whole, so a second element can't be
// begun before this one is written.
static void write_element(const exported_column& column, std::string_view attributes, std::string_view text) {
    constexpr std::size_t longest = 1023;
    std::string& line = running->line;
    line.assign(1, '<').append(column.element).append(attributes).push_back('>');
    append_xml(line, strip_trail(fitting_text(text, longest)));
    line.append("</").append(column.element).append(">\r\n");
    running->file.write(line);
}

// A call with a type makes a heading and enters the column in the list; a call with
// column_type::none looks for its column there. So a heading must come before its values: a value
// whose key has no heading is dropped, and a second heading for a known key is ignored. Key 2 with
// a string type that is not right justified and the name "code" gives <col_2 name="code">.
void export_column(int key, std::string_view text, column_type type, bool right_justified,
                   std::string_view name) {
    if (!running) return;
    const auto column = std::ranges::find(running->columns, key, &exported_column::key);
    const bool has_heading = column != running->columns.end();
    if (type == column_type::none) {
        if (has_heading && !std::exchange(column->written, true)) write_element(*column, {}, text);
    } else if (!has_heading) {
        std::string attributes = type_attribute(type, right_justified);
        if (!name.empty()) attributes.append(" name=\"").append(name).append("\"");
        running->columns.push_back({key, "col_" + std::to_string(key)});
        write_element(running->columns.back(), attributes, text);
    }
}

// --- rows ---

static void write_row(auto show_columns) {
    for (exported_column& column : running->columns) column.written = false;
    scr->review_line = 0;
    running->file.write("<row>\r\n");
    show_columns(scr->routine);
    running->file.write("</row>\r\n");
}

namespace {

// A cancelled export is no failure: export_data_grid then returns 0, but hands the file to no
// report or script.
enum export_outcome { export_whole, export_cancelled, export_failed };

}  // namespace

static export_outcome write_rows(export_file& file) {
    row_progress progress(row_progress::reading);
    // The headings go first because they fill the list of columns, without which no value would be
    // written.
    write_row(show_prompts);
    const scoped_value mode(scr->mode, nullptr);
    mode_np(mode_rec::next_record, true);
    // The error is tested before the fetch, so no row is read after a failed write. A row that was
    // fetched when the user cancels is not written.
    while (file.error() == 0 && scr_fetch(sel_next) && !progress.is_cancelled()) {
        progress.show_when_due();
        write_row(show_row);
    }
    // Kept at once, before the calls below can change iserrno. ISERR_END is the usual end of the
    // rows and no error.
    const int read_error = iserrno;
    file.write("</datagrid>\r\n");
    file.finish();
    // Cancelling comes before both errors and gives no message. A write error comes before the
    // read error, since it ends the loop without the selection having reached its end.
    if (progress.end()) return export_cancelled;
    if (file.error() != 0)
        message("Could not write temporary XML file (errno=%d)", file.error());
    else if (read_error != ISERR_END)
        message("Could not read all rows (%s)", err_desc(read_error));
    else
        return export_whole;
    ackmsg();
    return export_failed;
}

namespace {

// For a scope the screen's drawing code writes to an export.
class drawing_diverted {
  public:
    explicit drawing_diverted(grid_export& to) : target(running, &to) { frame.flags |= frame_exporting; }
    ~drawing_diverted() {
        frame.flags &= ~frame_exporting;
        frame.review_line = 0;
    }

  private:
    // Held by reference from the start, so that the destructor clears the flag on the same frame
    // even if scr points to another by then.
    scr_frame& frame = *scr;
    const scoped_value<grid_export*> target;
    const on_review_line in_detail{true};
};

}  // namespace

static export_outcome write_grid(grid_export& output) {
    // Must outlive write_rows, as both headings and values reach the file only while the drawing
    // is diverted.
    const drawing_diverted diverted(output);
    output.file.write("<datagrid>\r\n");
    if (sel_restart(scr->selection, false) == 0) return write_rows(output.file);
    disp_beep();
    return export_failed;
}

// --- handing the file on ---

static std::string_view screen_name() {
    return table_text(get(scr->record(), screen_rec::s_name));
}

// "sales_orders_main" for the screen main of /apps/sales/orders.op6.
static std::string export_name() {
    constexpr std::string_view separators = "/\\";
    std::string name = prg->path;
    // Keeps the last directory and the file name. In /apps/sales/orders.op6 the last separator is
    // at 11 and the one before it at 5, so six characters go and sales/orders.op6 stays; the steps
    // below make it sales/orders_main and then sales_orders_main. With only one directory the
    // inner search finds nothing, and npos + 1 is 0, so nothing is erased. A separator at 0 is
    // left out because last - 1 would wrap round.
    if (const std::size_t last = name.find_last_of(separators); last != name.npos && last > 0)
        name.erase(0, name.find_last_of(separators, last - 1) + 1);
    remove_ext(name).append("_").append(screen_name());
    std::ranges::replace_if(
        name, [](char c) { return c == '-' || c == '/' || c == '\\'; }, '_');
    return name;
}

static void run_report(const std::string& file, int key, std::span<const std::string> own) {
    constexpr std::size_t most_arguments = 94, longest_view_name = 100;
    arg_vector arguments{talvendir + "bin/zorspl"};
    // The trigger's own words replace the standard report program and its option, and those beyond
    // the 94th are dropped. File, program path and screen name follow in either case; title and
    // view name come last, and only for a screen with a title.
    if (key == di_key_export_custom && !own.empty())
        arguments.insert(arguments.end(), own.begin(), own.begin() + std::min(own.size(), most_arguments));
    else
        arguments.insert(arguments.end(),
                         {"datagrid-rpt", key == di_key_export_custom ? "-custom" : "-report"});
    arguments.insert(arguments.end(), {file, prg->path, std::string(screen_name())});
    // One character longer than the span that is handed over, and filled with zeros, so the name
    // always ends in a zero.
    std::array<char, longest_view_name + 1> view{};
    di_get_current_view_name(scr->window, std::span(view).first(longest_view_name));
    if (must_backout) return;  // the run has been ended during the wait
    if (const op_link title = get(scr->record(), screen_rec::s_title))
        arguments.insert(arguments.end(), {eval_text(title), view.data()});
    do_childw(arguments);
}

static void run_script(const std::string& file) {
    constexpr std::size_t longest_directory = 244;
    std::array<char, longest_directory + 1> directory{};
    const int length =
        di_serv_get_value(nullptr, di_value_installation, std::span(directory).first(longest_directory));
    if (must_backout) return;
    if (length <= 0) message("Could not get ZORCLIENT directory");
    // The scripts lie in Util, beside the directory that the client reports and not below it.
    std::string script = directory.data() + std::string("/../Util/export_xml.vbs");
    strip_dots(script);
    if (di_serv_exec_task(arg_vector{script, file, export_name()}, {}, false) == di_task_not_found)
        message("Export module not found (%s)", script.c_str());
}

static int refuse(const char* why) {
    message_str(why);
    ackmsg();
    return -1;
}

int export_data_grid(int key, std::span<const std::string> arguments) {
    // The missing right doesn't hold back a trigger's own export. All refusals come before a file
    // is opened, so nothing has to be undone.
    if ((zoruser_flags & right_no_grid_export) && key != di_key_export_custom)
        return refuse("Sorry, you do not have Export Columns privilege - see Administrator");
    if (!scr->selection || !is_data_grid(scr->routine))
        return refuse("Sorry, this is not a Data Grid screen");
    const bool to_workstation = key == di_key_export;
    // Lives until the return, so a temporary file still exists when run_report is called with its
    // path.
    grid_export output;
    if (!(to_workstation ? output.file.open_on_workstation() : output.file.open_here())) return -1;
    const export_outcome outcome = write_grid(output);
    if (outcome == export_failed) output.file.abandon();
    if (outcome == export_whole)
        to_workstation ? run_script(output.file.path()) : run_report(output.file.path(), key, arguments);
    return outcome == export_failed ? -1 : 0;
}

void export_and_show_rows(int key, std::span<const std::string> arguments) {
    export_data_grid(key, arguments);
    // Tested again because export_data_grid may have refused for just this reason, and its result
    // is not looked at here. After any other outcome the rows are shown from the first again.
    if (!scr->selection || !is_data_grid(scr->routine)) return;
    sel_restart(scr->selection, false);
    show_rows(scr->routine);
}
