// The debugger's full-screen windows: its help, the back trace, and the lists of the ";l" commands.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <utility>

#include "curses/curses.h"
#include "display/display.h"
#include "display/text_width.h"
#include "lib/text.h"
#include "runtime/debugger/session.h"
#include "runtime/field_addressing.h"
#include "runtime/program/table_access.h"

namespace {

// Draws the debugger's lists as rows of text pieces at fixed columns, a page at a time. A list
// function gives its heading to begin and then its rows to add, which turns the page when it is
// full; whoever opened the window confirms the last page. After a cancelled page, or when no
// window could be opened, further drawing does nothing, so the list functions run to their end
// without checking. debug_info picks the list by a letter, while the help and the back trace open
// windows of their own. What is listed comes from the current program, the main program, the shown
// routine and the chain of running frames.
struct placed_text {
    int column;
    std::string text;
};
using list_row = std::vector<placed_text>;

// Shows rows below a heading, a page at a time. The user confirms every page; once he has cancelled one, rows
// are no longer taken.
class paged_window {
  public:
    // A failure is reported here and leaves window null and wanted false, so callers may use the
    // object as usual. A window that can't be activated is destroyed at once, and the pointer is
    // cleared so that the destructor doesn't destroy it again.
    paged_window(const char* kind, const char* title) : window(define_window(main_win, 0, 23, 80, 0, 0)) {
        if (!window) {
            message("Can't create debug %s window", kind);
        } else if (activate_window(window, title) < 0) {
            message("Can't activate debug %s window", kind);
            destroy_window(std::exchange(window, nullptr));
        }
        wanted = window != nullptr;
    }
    ~paged_window() {
        if (window) destroy_window(window);
    }
    paged_window(const paged_window&) = delete;
    paged_window& operator=(const paged_window&) = delete;

    // The heading is kept because every new page draws it again. Rows start at first: 1 is
    // directly below the heading, 2 leaves a blank row between them.
    void begin(list_row titles, int first = 1, std::uint32_t flags = di_fld_underline) {
        heading = std::move(titles);
        heading_flags = flags;
        first_row = first;
        new_page();
    }
    void add(const list_row& texts) {
        // The last row is left to the footer and the button. With a height of 23, rows up to 21
        // are filled and a text for row 22 turns the page first. That may end in a cancellation,
        // so wanted is tested again before writing.
        if (wanted && row > window->height - 2) next_page();
        if (wanted) write(row++, 0, texts);
    }
    // Writes on the current page only, and a page turn clears it. It therefore has to come after
    // the last row has been added.
    void set_footer(const std::string& text) {
        if (wanted)
            write(window->height - 1, 0, {{0, std::string(text_of_width(text, 70))}});  // beside the button
    }
    void confirm() {
        // A negative answer is a cancellation. wanted never becomes true again after that, so the
        // user isn't asked twice.
        if (wanted) wanted = press_return(window) >= 0;
    }
    void next_page() {
        confirm();
        new_page();
    }

  private:
    void write(int at, std::uint32_t flags, const list_row& texts) {
        for (const auto& [column, text] : texts)
            disp_text(window, flags, at, column,
                      text_of_width(text, static_cast<std::size_t>(window->width - column)));
    }
    void new_page() {
        if (!wanted) return;
        disp_clear(window);
        write(0, heading_flags, heading);
        row = first_row;
    }

    // Owned; null when the window could not be opened.
    di_window* window;
    // Implies that window is not null, so the other methods test only this.
    bool wanted;
    list_row heading;
    std::uint32_t heading_flags = 0;
    int first_row = 0, row = 0;
};

}  // namespace

static std::string number(std::int64_t value) {
    return std::to_string(value);
}

static std::string routine_name(op_link routine) {
    const std::string_view name = table_text(table_get(routine, screen_rec::s_name));
    return std::string(name.starts_with('~') ? std::string_view() : name);  // the compiler's own have no name
}

// An element of a routine's array gives "main.total[3]", a program's plain field just "total".
// Routine 0 and element 0 leave out their parts.
static std::string element_name(const field_element& place) {
    std::string name = place.routine ? routine_name(place.routine) : "";
    if (!name.empty()) name += '.';
    name += field_name(place.field);
    return place.element ? name + text_format("[%d]", place.element) : name;
}

// --- the lists

static void list_routines(paged_window& list, const std::string& prefix) {
    list.begin({{0, "Screens"},
                {29, "References"},
                {40, "Gets"},
                {47, "Positions"},
                {56, "Inserts"},
                {64, "Updates"},
                {72, "Deletes"}});
    for (const auto routine : table_list(prg->table, get(head, op_header::h_screens), screen_rec::s_next)) {
        const std::string name = routine_name(routine);
        const std::size_t index = table_get(routine, screen_rec::s_number);
        // Unnamed routines are skipped, and so is a number for which the program keeps no
        // counters, as it would index beyond them. An empty prefix matches every name.
        if (name.empty() || !name.starts_with(prefix) || index >= prg->screens.size()) continue;
        const auto& [runs, io] = prg->screens[index];
        list.add({{0, name.substr(0, 30)},
                  {32, number(runs)},
                  {40, number(io.gets)},
                  {48, number(io.positions)},
                  {56, number(io.inserts)},
                  {64, number(io.updates)},
                  {72, number(io.deletes)}});
    }
}

static void add_fields(paged_window& list, const std::string& prefix, op_link first, op_link routine) {
    for (const auto field : table_list(prg->table, first, field_rec::f_next)) {
        // The prefix is compared with the bare field name, not with the "routine." that is shown
        // before it.
        if (!field_name(field).starts_with(prefix)) continue;
        const int count = element_count(field);
        for (int element = 1; element <= count; ++element) {
            // A field with a count of 1 gets element 0 and is shown without a subscript; a count
            // of 3 gives the elements 1 to 3, each in its own row.
            const field_element place{field, routine, frame_of(routine), count > 1 ? element : 0};
            // Null when the field has no storage at present, as with a local whose routine isn't
            // running. Its row then has a blank value.
            const std::uint8_t* const value = storage_of(place);
            list.add({{0, element_name(place)}, {35, value ? value_text(field, value) : ""}});
        }
    }
}

static void list_fields(paged_window& list, const std::string& prefix) {
    list.begin({{0, "Fields:"}, {35, "Value:"}});
    // Locals are those of the shown routine, which need not be the one where the program stands.
    // The program's own fields follow.
    if (deb_scr) add_fields(list, prefix, table_get(deb_scr, screen_rec::s_locals), deb_scr);
    add_fields(list, prefix, get(head, op_header::h_fields), 0);
}

static void list_breakpoints(paged_window& list, const std::string&) {
    list.begin({{0, "Break Points:"}});
    for (const breakpoint& point : prg->debug->breakpoints) {
        // build_debug_line looks for the marker among the statements of deb_scr, so the routine
        // has to be set first. It leaves its line in debstatbuf and makes each breakpoint in turn
        // the shown statement.
        deb_scr = point.routine;
        build_debug_line(point.marker, 0);
        list.add({{0, debstatbuf}});
    }
}

static void list_watches(paged_window& list, const std::string&) {
    // Twenty columns are just the distance between the columns 35 and 55, so the saved value can't
    // run into the current one.
    const auto short_text = [](const field_element& place, const std::uint8_t* value) {
        return std::string(text_of_width(value_text(place.field, value), 20));
    };
    list.begin({{0, "Watch Points:"}, {35, "Watch"}, {55, "Field"}});
    for (const watch_entry& watch : prg->debug->watches) {
        const field_element& place = watch.watched;
        list.add(
            {{0, element_name(place) + (watch.condition ? ' ' + std::string(watch.condition->text) : "")},
             {35, short_text(place, watch.saved.data())},
             {55, short_text(place, storage_of(place))}});
    }
    // Set after the rows, so it stands on the last page.
    list.set_footer(prg->debug->watch_line);
}

// The pointers refer to the runtime's own object records, in the order of the program's chain;
// nothing is copied.
static std::vector<const object_info*> objects_named(const std::string& prefix) {
    std::vector<const object_info*> objects;
    for (const auto link : table_list(prg->table, get(head, op_header::h_objects), object_rec::o_next))
        if (object_at(link).layout.name.starts_with(prefix)) objects.push_back(&object_at(link));
    return objects;
}

static void list_objects(paged_window& list, const std::string& prefix) {
    list.begin({{0, "Objects:"}});
    for (const object_info* object : objects_named(prefix)) {
        // A negative descriptor means closed. Index, current record and locks are shown for open
        // objects only.
        const bool is_open = object->o_fd >= 0;
        list_row row{{0, object->layout.name}, {35, is_open ? "Open" : "Closed"}};
        if (is_open && object->layout.file_type == 'I') row.push_back({40, "Idx-" + number(object->o_index)});
        if (is_open && !(object->o_flags & ob_no_current)) row.push_back({47, "Curr-Rec"});
        const int locks = is_open ? object->lock_state : 0;
        // Several lock bits may be set, and the widest lock is named: file before application, and
        // whatever else is set counts as a record lock.
        if (locks)
            row.push_back({56, locks & lock_file          ? "File-Lck"
                               : locks & lock_application ? "App-Lck"
                                                          : "Rec-Lck"});
        list.add(row);
    }
}

static void list_accesses(paged_window& list, const std::string& prefix) {
    std::vector<const object_info*> objects = objects_named(prefix);
    // Most used objects come first. The stable sort leaves objects with equal sums in the order of
    // the program's chain.
    std::ranges::stable_sort(objects, std::greater(), [](const object_info* object) {
        const io_counters& count = object->count;
        // Widening the first operand makes the whole sum 64 bits wide: two counts of 2,000,000,000
        // give 4,000,000,000, which a signed 32-bit sum can't hold.
        return std::int64_t{count.gets} + count.positions + count.inserts + count.updates + count.deletes;
    });
    list.begin({{0, "Objects:"},
                {34, "Gets"},
                {43, "Positions"},
                {53, "Inserts"},
                {62, "Updates"},
                {71, "Deletes"}});
    for (const object_info* object : objects) {
        const io_counters& count = object->count;
        list.add({{0, object->layout.name.substr(0, 30)},
                  {34, number(count.gets)},
                  {43, number(count.positions)},
                  {53, number(count.inserts)},
                  {62, number(count.updates)},
                  {71, number(count.deletes)}});
    }
}

static void list_libraries(paged_window& list, const std::string&) {
    list.begin({{0, "Loaded component libraries (and controlling program):"}}, 2, 0);
    // The controlling program heads the list, followed by the libraries loaded for it, whichever
    // of them is current.
    list.add({{4, prg_main->path}});
    for (const auto& library : prg_main->loaded) list.add({{4, library->path}});
}

static void list_process(paged_window& list, const std::string&) {
    constexpr std::size_t most = 200;
    std::vector<int> descriptors;
    // Counts free descriptors by taking them: standard input is duplicated until that fails or 200
    // are held. Each call returns the lowest free descriptor, so the first one is also the first
    // available.
    for (int next; descriptors.size() < most && (next = fcntl(STDIN_FILENO, F_DUPFD_CLOEXEC, 0)) >= 0;)
        descriptors.push_back(next);
    // All are given back before anything is drawn, or the process would be left with few or no
    // descriptors.
    for (const int descriptor : descriptors) close(descriptor);

    list.begin({{0, "Extra information:"}}, 2);
    // A count of 200 only says that the search stopped there, hence "200+".
    for (const std::string& line : std::initializer_list<std::string>{
             "Characters output to screen:", number(di_chars_output), "",
             "Available FDs:", descriptors.size() == most ? "200+" : std::to_string(descriptors.size())})
        list.add({{0, line}});
    if (descriptors.empty()) return;
    list.add({{0, "First available FD:"}});
    list.add({{0, number(descriptors[0])}});
}

namespace {

// Any of an entry's letters selects it, so "s" and "p" both list the routines. No letter may stand
// in two entries, as debug_info would then fill both lists into one window.
constexpr struct {
    std::string_view letters;
    void (*fill)(paged_window& list, const std::string& prefix);
} lists[] = {{"sp", list_routines}, {"f", list_fields},   {"b", list_breakpoints}, {"w", list_watches},
             {"o", list_objects},   {"a", list_accesses}, {"l", list_libraries},   {"x", list_process}};

// --- help

struct help_row {
    const char *command, *description;
};
// These 21 rows exactly fill the rows 1 to 21 of a window of height 23. One more would get a page
// of its own, because show_debug turns the page after this table anyway.
constexpr help_row first_help_page[] = {
    {";g", "Go - start/continue execution"},
    {";q", "Quit the debugger (and terminate program)"},
    {";b", "Set a breakpoint at statement"},
    {";bt", "Set temporary breakpoint"},
    {";c", "Clear breakpoint at statement"},
    {";ca", "Clear all breakpoints set"},
    {";cs", "Clear all object/screen counts"},
    {";w field <op> <var>", "Set a watch on a field"},
    {";wt field <op> <var>", "Set temporary watch on a field"},
    {";z field", "Clear watch on a field"},
    {";za", "Clear all watches set"},
    {"<n>;s", "Step/execute <n> statements"},
    {"<n>;sp", "Step over procedure/statement"},
    {";t", "Give a procedure trace back"},
    {";tf", "Turn on/off the program trace file (create/truncate)"},
    {";tfa", "Turn on/off the program trace file (create/append)"},
    {";la <prefix>", "List object access statistics"},
    {";lo <prefix>", "List objects defined & status"},
    {";lf <prefix>", "List fields defined"},
    {";ls <prefix>", "List screens/menus/procedures defined"},
    {";ll", "List all loaded component libraries"},
};
constexpr help_row second_help_page[] = {
    {";lb", "List all breakpoints set"},
    {";lw", "List all watches set"},
    {";is", "Toggle SELECT information window"},
    {";m", "Show the current screen mode"},
    {";e", "Show the escape flag value"},
    {";", "Perform last command again"},
    {"<screen-name>", "Display first statement for screen"},
    {"<screen-name>+<n>", "Display statement <n> for screen"},
    {"<down-arrow>", "Display next statement"},
    {"<up-arrow>", "Display previous statement"},
    {"+<n>", "Move forward <n> statements"},
    {"-<n>", "Move backwards <n> statements"},
    {"<n>", "Go to statement <n>"},
    {".", "Redisplay current statement"},
    {"<field-name>", "Display current value of field"},
    {"<field-name>=<value>", "Set field to value given"},
};

}  // namespace

void debug_info(std::string_view text) {
    // Without a letter the routines are listed. The cast is needed because tolower is undefined
    // for negative char values.
    const char letter =
        text.empty() ? 's' : static_cast<char>(std::tolower(static_cast<unsigned char>(text[0])));
    paged_window window("information", "TALVEN-4GL Debugger Information Window");
    // The rest behind the letter is the prefix, brought into the form that names have in the
    // tables. substr starts at 1, or at 0 for an empty text, where 1 would throw.
    for (const auto& list : lists)
        if (list.letters.find(letter) != text.npos)
            list.fill(window, stored_name(without_leading_blanks(text.substr(!text.empty()))));
    window.confirm();
}

void show_back_trace() {
    paged_window list("trace", "TALVEN-4GL Debugger Trace Window");
    list.begin({{0, "BACK TRACE:"}});
    // Starting with the main program means that its routines get no path line unless another
    // program's frames come before them.
    const prg_rec* program = prg_main;
    for (const scr_frame* frame = scr; frame; frame = frame->caller) {
        // Going from the innermost frame outwards, a path is shown wherever the program changes.
        // Two library frames called from the main program give the library's path, two names, the
        // main program's path and its names.
        if (std::exchange(program, frame->program) != frame->program) list.add({{2, program->path + ':'}});
        // The name has to be read from the table of the frame's own program, as a record's links
        // mean nothing in another one.
        list.add({{4, std::string(program->table.text(get(frame->record(), screen_rec::s_name)))}});
    }
    list.confirm();
}

void show_debug() {
    stop_exit_all();
    paged_window help("help", "TALVEN-4GL Interactive Debugger Help");
    help.begin({});
    for (const help_row& row : first_help_page) help.add({{2, row.command}, {25, row.description}});
    // Turns the page even if there is room left. When the user cancels here, the second table's
    // rows are ignored.
    help.next_page();
    for (const help_row& row : second_help_page) help.add({{2, row.command}, {25, row.description}});
    help.confirm();
}
