/*
 * Turns a program's name into a runnable table in the current program record, prg. loadop searches
 * ZORPATH, can have the table compiled when it is missing, outdated or unusable, reads it into an
 * image in memory, and checks that fields and records lie inside their storage before it sets up
 * the areas for the run. Language texts, screen customisations and the database follow only when
 * that has succeeded. Programs that load the same path share one image, which lives as long as one
 * of them holds it.
 */
#include "runtime/program/table_loader.h"
#include "runtime/screens/custom/customisation.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <span>

#include "dbaccess/dbaccess.h"
#include "display/display.h"
#include "lib/descriptor.h"
#include "lib/file_rights.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/site/session_table.h"
#include "lib/site/settings.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"
#include "lib/values/value_format.h"
#include "runtime/program/compile_on_demand.h"
#include "runtime/program/errors.h"
#include "runtime/program/run_statistics.h"

// --- files in memory ---

static std::vector<std::weak_ptr<table_image>> open_files;

// The span in bytes covers the file alone, while area goes on with 4096 zeros from resize. It is
// taken after resize, which may move the memory. A file that gives fewer bytes than fstat promised
// counts as unreadable.
static bool fill_image(table_image& image, int file) {
    constexpr std::size_t zeros = 4096;
    struct stat status {};
    if (fstat(file, &status) != 0) return false;
    const auto length = static_cast<std::size_t>(status.st_size);
    image.area.resize(length + zeros);
    image.bytes = {image.area.data(), length};
    return read_at(file, 0, std::span(image.area).first(length)) == status.st_size;
}

std::shared_ptr<table_image> read_image(const std::string& path) {
    // Expired entries go first, so that lock() in the loop gives an image for each one left. The
    // list holds weak pointers: it finds an image that some program still uses but doesn't keep it
    // alive.
    std::erase_if(open_files, [](const auto& known) { return known.expired(); });
    for (const auto& known : open_files)
        if (auto image = known.lock(); image->path == path) return image;
    auto image = std::make_shared<table_image>(path);
    const file_descriptor file(path, O_RDONLY);
    if (!file || !fill_image(*image, file.get())) return nullptr;
    open_files.push_back(image);
    return image;
}

// --- the search path ---

static std::vector<std::string> path_elements() {
    // A ZORPATH of "/a::b" gives "/a/", "" and "b/"; the empty element stands for the current
    // directory. The loop runs at least once, so an empty path still yields one empty element.
    std::vector<std::string> elements;
    const std::string path = environment_text("ZORPATH");
    std::size_t start = 0;
    do {
        const std::size_t end = std::min(path.find(':', start), path.size());
        std::string element = path.substr(start, end - start);
        if (!element.empty() && element.back() != '/' && element.back() != '\\') element += '/';
        elements.push_back(std::move(element));
        start = end + 1;
    } while (start < path.size());
    return elements;
}

int find_on_path(std::string& path, const std::string& name, int first) {
    const std::vector<std::string> elements = path_elements();
    const bool absolute =
        name.starts_with('/') || name.starts_with('\\') || (name.size() > 1 && name[1] == ':');
    // The name is taken as it stands, without a look whether the file exists. The number is that
    // of the first element that begins the name, or 0: with "/a:/b", "/b/x.op6" gives 1.
    if (absolute) {
        path = name;
        const auto holds_it = [&](const std::string& element) { return name.starts_with(element); };
        const auto found = std::find_if(elements.begin(), elements.end(), holds_it);
        return found == elements.end() ? 0 : static_cast<int>(found - elements.begin());
    }
    for (std::size_t i = static_cast<std::size_t>(std::max(first, 0)); i < elements.size(); ++i) {
        const std::string candidate = elements[i] + name;
        if (access(candidate.c_str(), F_OK) != 0) continue;
        path = candidate;
        return static_cast<int>(i);
    }
    return -1;
}

// --- loading ---

// A field may only lie where its storage is. Fields that the program never uses have none.
static void check_fields(const table_view& table, std::uint32_t first, std::size_t storage) {
    for (const auto link : table_list(table, first, field_rec::f_next)) {
        if (table.get(link, field_rec::f_addr) == 0) continue;
        const std::size_t bytes =
            std::size_t{table.get(link, field_rec::f_occurs)} * table.get(link, field_rec::f_size);
        const field_desc desc = table.get(link, field_rec::f_desc);
        // A field at 100 with 10 occurrences of 8 bytes ends at 180 and needs at least that much
        // storage. The second test keeps a value of the described type from running past its
        // field.
        if (table.get(link, field_rec::f_addr) + bytes > storage ||
            table.get(link, field_rec::f_size) < bytesize(desc))
            throw bad_table_link(link);
    }
}

// Global fields and object records must fit in the data area, a routine's local fields in the size
// that the routine gives for them. A throw from here makes loadop refuse the table before any run
// area is made.
static void check_storage(const table_view& table) {
    check_fields(table, table.header(op_header::h_fields), table.data_length);
    for (const auto routine : table_list(table, table.header(op_header::h_screens), screen_rec::s_next))
        check_fields(table, table.get(routine, screen_rec::s_locals),
                     table.get(routine, screen_rec::s_locsize));
    for (const auto object : table_list(table, table.header(op_header::h_objects), object_rec::o_next))
        if (table.get(object, object_rec::o_record) + table.get(object, object_rec::o_recsize) >
            table.data_length)
            throw bad_table_link(object);
}

static void make_run_areas() {
    const table_view& table = prg->table;
    if (!prg->data.fill(table.data, table.data_length))
        execerror("Can't allocate data area for program (errno=%d)", errno);
    prg->db.table = &table;
    prg->db.data = prg->data.data();
    load_objects(prg->db);
    prg->copies.assign(prg->db.objects.size(), {});
    prg->formulas = nullptr;
    prg->statements = nullptr;
    prg->packed_fields.clear();
    prg->screens.assign(table.header(op_header::h_nscreens), {});
    prg->reports.resize(table.header(op_header::h_nreports));
    constexpr int first_with_libraries = 6;
    if (table.version() >= first_with_libraries)
        prg->mappings.assign(table.header(op_header::h_nexports) + 1u, {});
    // Keeps a record that is loaded again from being listed twice.
    if (std::find(db_programs.begin(), db_programs.end(), &prg->db) == db_programs.end())
        db_programs.push_back(&prg->db);
}

static int refuse(bool quiet, const std::string& why) {
    if (!quiet) execerror("%s", why.c_str());
    return -1;
}

// Component libraries come with the path where their caller found them.
static bool find_table(const std::string& name) {
    if (!prg->path.empty()) return true;
    prg->path_element = find_on_path(prg->path, name, 0);
    if (prg->path_element >= 0) return true;
    // After a compile the search runs again, since it supplies both the path and the element's
    // number.
    if (!compile_on_demand(name, compile_reason::missing)) return false;
    prg->path_element = find_on_path(prg->path, name, 0);
    return prg->path_element >= 0;
}

// Only developers at a terminal are asked about tables older than their source.
static void offer_newer_compile() {
    if (security < highest_level || _batched) return;
    std::string source = prg->path;
    change_ext(source, ".spl");
    struct stat table {
    }, text{};
    if (stat(prg->path.c_str(), &table) != 0 || stat(source.c_str(), &text) != 0) return;
    // Equal times count as up to date. The result is ignored, as the old table can still be tried
    // when the compile fails.
    if (table.st_mtime < text.st_mtime) compile_on_demand(prg->path, compile_reason::outdated);
}

// The view refers to the image's bytes, so both go together. Letting go of the image also lets
// read_image read the file anew after a compile, unless another program still holds it.
static void forget_image() {
    prg->image = nullptr;
    prg->table = {};
}

// The table's bytes, checked. False when the load must be refused; the reason is then given.
static bool view_image(std::string& why) {
    prg->image = read_image(prg->path);
    if (!prg->image) {
        why = text_format("Can't open %s (errno=%d)", prg->path.c_str(), errno);
        return false;
    }
    switch (view_table(prg->image->bytes, prg->table)) {
        case table_status::good: return true;
        case table_status::wrong_version: why = "Op. table version incorrect - recompile"; break;
        case table_status::not_a_table:
            message("Not the correct operation table format - '%s'", prg->path.c_str());
            [[fallthrough]];
        default: why = "Error reading op.table - '" + prg->path + "'";
    }
    forget_image();
    return false;
}

// Tries twice at most: a table that can't be viewed is compiled once and read again. The second
// round finds prg->path already set and skips the search.
static int load_table(const std::string& name, bool quiet) {
    constexpr int not_found = -3;
    for (int attempt = 0;; ++attempt) {
        if (!find_table(name)) {
            exit_status = not_found;
            return refuse(quiet, "Can't find '" + name + "'");
        }
        if (attempt == 0) offer_newer_compile();
        std::string why;
        if (view_image(why)) return 0;
        if (attempt > 0 || !compile_on_demand(prg->path, compile_reason::unusable)) return refuse(quiet, why);
    }
}

int loadop(const std::string& program, bool quiet, bool is_main) {
    std::string name = program;
    change_ext(name, ".op6");
    prg->name = name;
    if (load_table(name, quiet) != 0) return -1;
    try {
        check_storage(prg->table);
        make_run_areas();
    } catch (const std::exception&) {  // a link or a number that leads out of the table
        forget_image();
        return refuse(quiet, "Error reading op.table - '" + prg->path + "'");
    }
    prg->stamp = prg->table.header(op_header::h_time);
    set_prg_ptrs(prg);
    if (!zor_language.empty() && load_nls() != 0) compile_nls();
    load_scr_cust();
    if (!cpu_stats_file.empty() && prg == prg_main) start_cpu_stats();
    zor_utab(program, prg_main->directory);
    // A program that isn't the main one is ready here. For the main one a locked database gives -1
    // although its table is loaded.
    if (!is_main) return 0;
    zor_db();
    return ck_db_locked();
}

// Passwords are typed, too.
void open_log(const std::string& program) {
    std::string name = program;
    change_ext(name, ".log");
    // The call to release hands the descriptor over to log_file, so that it stays open after this
    // function.
    log_file = create_for_user_alone(name).release();
    if (log_file >= 1) return;
    message("Can't create input log file '%s'", name.c_str());
    tidy_up(-1);
}
