#include "mail/oldscreen/file_browser.h"

#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <ctime>
#include <vector>

#include "display/character/character.h"
#include "lib/character_columns.h"
#include "lib/site/paths.h"
#include "lib/text.h"
#include "mail/oldscreen/internal.h"
#include "mail/oldscreen/oldscreen.h"

namespace oldscreen {

// --- the files ---

namespace {

struct listed_file {
    std::string name;
    std::time_t changed;
    long long bytes;
    bool is_directory;
};

}  // namespace

static std::string path_in(const std::string& directory, const std::string& name) {
    return directory.ends_with('/') ? directory + name : directory + '/' + name;
}

static std::string parent_of(std::string directory) {
    while (directory.size() > 1 && directory.ends_with('/')) directory.pop_back();
    const std::size_t slash = directory.rfind('/');
    const std::string_view last = base_name(directory);
    if (last == "." || last == "..") return path_in(directory, "..");
    return slash == directory.npos ? "." : directory.substr(0, std::max<std::size_t>(slash, 1));
}

// To `match`, "#P*" would be a '#' and any number of 'P's, anywhere in the name.
static bool fits(const std::string& name, std::string_view pattern) {
    if (pattern.empty()) return true;
    const bool is_prefix = pattern.find_first_of("?*[^~$\\") == pattern.size() - 1 && pattern.ends_with('*');
    return is_prefix ? name.starts_with(pattern.substr(0, pattern.size() - 1)) : match(name, pattern) != 0;
}

static bool comes_before(const listed_file& a, const listed_file& b) {
    if (a.is_directory != b.is_directory) return a.is_directory;
    const int order = strcasecmp(a.name.c_str(), b.name.c_str());
    return order != 0 ? order < 0 : a.name < b.name;
}

static std::vector<listed_file> load_files(const std::string& directory, std::string_view pattern) {
    info_str("Reading...");
    std::vector<listed_file> files;
    if (set_search(directory, "") == 0) {
        while (const auto name = nxt_match()) {
            const std::string path = path_in(directory, *name);
            struct stat status {};
            if (name == "." || (name == ".." && directory == "/") || stat(path.c_str(), &status) != 0)
                continue;
            const bool is_directory = S_ISDIR(status.st_mode);
            if ((is_directory || fits(*name, pattern)) &&
                access(path.c_str(), is_directory ? R_OK | X_OK : R_OK) == 0)
                files.push_back({*name, status.st_mtime, status.st_size, is_directory});
        }
        fin_search();
    }
    info_str("Sorting...");
    std::ranges::sort(files, comes_before);
    clrmsg();
    return files;
}

// --- what is wrong with an entry; empty when nothing is ---

static std::string directory_fault(const std::string& directory) {
    struct stat status {};
    if (stat(directory.c_str(), &status) != 0 || !S_ISDIR(status.st_mode))
        return text_format("'%s' is not a directory", directory.c_str());
    return access(directory.c_str(), R_OK | X_OK) == 0 ? "" : "Access permission denied";
}

static std::string typed_directory_fault(std::string& directory) {
    if (trimmed(directory).empty()) return "A directory name is mandatory";
    if (directory.find(' ') != directory.npos) return "Spaces are not allowed in the directory name";
    std::ranges::replace(directory, '\\', '/');
    return directory_fault(directory);
}

static std::string extension_fault(std::string& extension) {
    if (trimmed(extension).empty()) return "A file extension is mandatory";
    if (extension.find(' ') != extension.npos) return "Spaces are not allowed in the extension";
    return match(extension, "[~A-Za-z0-9]") ? "Only alphanumeric characters are allowed in the extension" : "";
}

// A validator that explains a fault in a box, and gives the field its last good text back.
static auto validator(std::string accepted, std::string (*fault_of)(std::string&)) {
    return [=](std::string& text) mutable {
        const std::string fault = fault_of(text);
        if (fault.empty()) {
            accepted = text;
            return field_verdict::accepted;
        }
        message_box(fault);
        text = accepted;
        return field_verdict::refused;
    };
}

// --- the window ---

namespace {

enum browse_option { opt_select, opt_directory, opt_type, opt_extension, opt_next, opt_previous };
constexpr int window_cols = 75, first_list_row = 8;
constexpr int directory_row = 4, type_row = 5, value_col = 14, value_width = 60;

struct browser {
    browse_request& request;
    WINDOW* window;
    std::vector<listed_file> files = {};

    bool has_listed_type() const { return request.type >= 0 && request.type < std::ssize(request.types); }
    void show_line(int subscript, int row) const;
    void load_and_show();
    int select();
    bool ask_directory();
    bool ask_type();
    bool ask_extension();
    int handle(int choice);
};

}  // namespace

void browser::show_line(int subscript, int row) const {
    constexpr int name_width = 46;
    const listed_file& file = files[subscript];
    std::tm when{};
    char changed[20] = "";
    if (localtime_r(&file.changed, &when)) std::strftime(changed, sizeof changed, " %b %e %H:%M", &when);
    const std::string name = file.is_directory ? file.name + '/' : file.name;
    const std::string line =
        fitted_columns(name, name_width) + text_format(" %-12s %10lld", changed, file.bytes);
    wsdisplay(window, norm_attr(), window->beg_row + row, window->beg_col + 3, line, window_cols - 3);
    if (_draw_data_borders)
        for (const int col : {1, 50, 63})
            put_cell(window, row - 1, col, window->line[row - 1][col] | A_LEFT_BORDER);
    wmove(window, row - 1, 0);
}

void browser::load_and_show() {
    const file_type type =
        has_listed_type()
            ? request.types[request.type]
            : file_type{"?*." + request.extension, "User Defined Extension (*." + request.extension + ")"};
    files = load_files(request.directory, type.pattern);
    wsdisplay(window, norm_attr(), window->beg_row + directory_row, window->beg_col + value_col,
              request.directory, value_width);
    wsdisplay(window, norm_attr(), window->beg_row + type_row, window->beg_col + value_col, type.description,
              value_width);
    start_rev_array(window, first_list_row, LINES - 4, static_cast<int>(files.size()),
                    [this](int subscript, int row, WINDOW*) { show_line(subscript, row); });
    rev_disp_scr(0, 1);
}

int browser::select() {
    if (rev_subscript() < 0 || files.empty()) {
        message_box("You are not positioned on a record");
        return stay;
    }
    const listed_file& chosen = files[rev_subscript()];
    if (!chosen.is_directory) {
        request.file = chosen.name;
        return 0;
    }
    const std::string directory =
        chosen.name == ".." ? parent_of(request.directory) : path_in(request.directory, chosen.name);
    if (const std::string fault = directory_fault(directory); !fault.empty()) {
        message_box(fault);
    } else {
        request.directory = directory;
        load_and_show();
    }
    return stay;
}

bool browser::ask_directory() {
    wscreen_field field[] = {{directory_row, value_col, &request.directory, value_width,
                              validator(request.directory, typed_directory_fault),
                              "Name of the directory to browse"}};
    centre_fields(window, field);
    return wget_screen(window, field, false) != key_escape;
}

bool browser::ask_type() {
    if (request.types.size() < 2) {
        message_str("The current file type is the only type available");
        return false;
    }
    std::size_t longest = 0;
    for (const file_type& type : request.types) longest = std::max(longest, type.description.size());
    const auto padded = [&](std::string text) {
        return text.append(longest - std::min(longest, text.size()), ' ');
    };
    std::vector<menu_option> options;
    for (const file_type& type : request.types)
        options.push_back({static_cast<int>(options.size()) + 4, 3, padded(type.description)});
    const form_text title[] = {{1, 2, A_UNDERLINE, padded("File Type")}};
    const int rows = static_cast<int>(options.size()) + 4, width = static_cast<int>(longest);
    const int choice =
        get_popup({rows, width + 4, LINES - rows - 4, COLS - width - 9}, title, options, {}, request.type);
    if (choice >= 0) request.type = choice;
    return choice >= 0;
}

bool browser::ask_extension() {
    std::string extension = request.extension;
    const form_text texts[] = {{1, 1, A_UNDERLINE, "User Defined Extension"}, {3, 2, 0, "Extension :"}};
    wscreen_field field[] = {{4, 15, &extension, 4, validator(extension, extension_fault),
                              "Enter a file extension (e.g. 'enq' for *.enq files)"}};
    menu_option menu[] = {{6, 0, "Accept", "Accept the current values"},
                          {6, 0, "Correct", "Correct the current values"}};
    const int result = get_form({7, 40}, texts, field, menu, default_form_proc, form_input_first);
    if (result == key_escape || extension.empty()) return false;
    request.extension = extension;
    request.type = own_extension;
    return true;
}

int browser::handle(int choice) {
    bool changed = false;
    switch (choice) {
        case key_mouse_click: return rev_mouse() >= 0 ? select() : choice;
        case opt_select: return select();
        case opt_directory: changed = ask_directory(); break;
        case opt_type: changed = ask_type(); break;
        case opt_extension: changed = ask_extension(); break;
        case opt_next: move_review(key_finish); break;
        case opt_previous: move_review(key_back); break;
        default: move_review(choice);
    }
    if (changed) load_and_show();
    return choice == key_escape ? key_escape : stay;  // Select is offered again
}

int file_browser(browse_request& request) {
    need_screen();
    const popup_window window(double_border, {LINES - 1, window_cols});
    if (!window.get()) return -1;
    if (request.directory.empty()) request.directory = current_directory();
    const form_text texts[] = {
        {1, 1, A_UNDERLINE, request.title.empty() ? "File System Browser" : request.title},
        {3, 2, A_DIM, "Directory:"},
        {4, 2, A_DIM, "File Type:"},
        {6, 2, A_DIM, "Name"},
        {6, 50, A_DIM, "Date/Time"},
        {6, 68, A_DIM, "Bytes"},
    };
    print_screen_text(window.get(), texts);
    const int row = LINES - 2;
    menu_option menu[] = {
        {row, 3, "Select", "Select a file from the list"},
        {row, 10, "Directory", "Change the current browser directory"},
        {row, 20, "Type", "Change the current file type"},
        {row, 25, "Extension", "Change the extension file type"},
        {row, 35, "Next-scr", "Next screen"},
        {row, 44, "Prev-scr", "Previous screen"},
    };
    auto outer = rev_save();
    browser walk{request, window.get()};
    walk.load_and_show();
    const int result = wget_review(
        window.get(), menu, [&](int choice) { return walk.handle(choice); }, true);
    rev_restore(std::move(outer));
    return result;
}

}  // namespace oldscreen
