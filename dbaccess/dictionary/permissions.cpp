/*
 * Decides whether a user may reach a table, from the rules in an indexed permission file.
 * db_perm_check opens the file at its first use, loads the rules for four pairs of user and
 * database, and takes the verdict of the first list with a fitting rule. The file's state, its
 * handle and the lists already read stay in one static structure until db_perm_close, so a rule
 * changed meanwhile is not seen in a loaded list. A missing file grants access; one that can't be
 * read refuses it.
 */
#include "dbaccess/dictionary/permissions.h"

#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <fstream>
#include <map>
#include <optional>
#include <vector>

#include "dbaccess/dictionary/dictionary_layouts.h"
#include "dbaccess/system_files.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"

namespace {

constexpr std::size_t name_width = 14, table_width = 30, access_codes = 10;
// User at 0, database at 14, type at 28, table at 29, codes at 59, 69 bytes in all; the fields in
// define_file have to add up to the same.
constexpr std::size_t type_at = 2 * name_width, table_at = type_at + 1;
constexpr std::size_t record_size = table_at + table_width + access_codes;

// The first two are what db_perm_check returns; undecided sends it on to the next list.
enum verdict { refused = -1, granted = 0, undecided = 1 };

struct perm_rule {
    char type;
    std::string pattern;  // a table's name, or its start and "*"
};
using perm_list = std::vector<perm_rule>;

}  // namespace

static struct permission_file {
    enum { untried, readable, missing, unreadable } state = untried;
    std::optional<object_layout> layout;
    std::vector<is_key_desc> keys;
    int handle = -1;
    std::map<std::string, perm_list> lists;  // by user and database, as the key has them
} file;

static bool define_file(const std::string& path) {
    static gen_object object{"db_permissions", 'I', '0'};
    static gen_field fields[] = {{"db_user_name", name_width, column_type::alpha},
                                 {"db_database_name", name_width, column_type::alpha},
                                 {"db_rec_type", 1, column_type::alpha},
                                 {"db_object_name", table_width, column_type::alpha},
                                 {"db_access_codes", 1, column_type::alpha, access_codes}};
    static const gen_key keys[] = {
        {.parts = {{{"db_user_name"}, {"db_database_name"}, {"db_rec_type"}, {"db_object_name"}}}},
        {.parts = {{{"db_database_name"}, {"db_user_name"}, {"db_rec_type"}, {"db_object_name"}}}}};
    file.layout = gen_ob(path, object, fields, keys);
    if (file.layout) file.keys = gen_ob_kd(*file.layout);
    if (!file.keys.empty()) return true;
    format_message2("Internal error defining '%s'", path.c_str());
    hooks.press_return();
    return false;
}

static int call_file(io_op op, io_mode mode, char* record = nullptr) {
    return io_gen_ob({.op = op,
                      .mode = mode | mode_local,
                      .handle = file.handle,
                      .path = file.layout->file,
                      .record = reinterpret_cast<std::uint8_t*>(record),
                      .keys = file.keys,
                      .key = 1},
                     *file.layout);
}

// A link that leads nowhere counts as there, as does a path that can't be looked at, so neither
// gives the free access of a missing file.
static bool is_missing(const std::string& path) {
    struct stat status {};
    return lstat(path.c_str(), &status) != 0 && errno == ENOENT;
}

// Filled up or cut to 14 characters, so that two parts make the start of a key, and "ann" with its
// blanks doesn't match "anna".
static std::string key_part(std::string_view name) {
    std::string part(name.empty() ? "*" : name);
    part.resize(name_width, ' ');
    return part;
}

// In the order of the key. A read that fails makes the file unreadable: the lost rule may be a denial.
static const perm_list& perm_list_load(std::string_view user, std::string_view database) {
    const std::string pair = key_part(user) + key_part(database);
    // Entered before the read, so an empty list is not read twice either. A map leaves its
    // elements in place, which db_perm_check needs for its four pointers.
    const auto [place, is_new] = file.lists.try_emplace(pair);
    perm_list& list = place->second;
    if (!is_new) return list;
    std::string record = pair;
    // Zeros for type and table put the position before the pair's first rule.
    record.resize(record_size, '\0');
    int result = call_file(io_op::position, 0, record.data());
    while (result == 0 && (result = call_file(io_op::read, mode_next, record.data())) == 0 &&
           record.starts_with(pair)) {
        const std::string_view table = strip_trail(std::string_view(record).substr(table_at, table_width));
        list.push_back({record[type_at], std::string(table.substr(0, table.find(' ')))});
    }
    if (result != 0 && iserrno != ISERR_END && iserrno != ISERR_NOT_FOUND)
        file.state = permission_file::unreadable;
    return list;
}

// The table's own name comes before any prefix, a longer prefix before a shorter one.
static verdict perm_list_match(const perm_list& list, std::string_view table) {
    verdict result = undecided;
    std::size_t best = 0;  // the length of a pattern, its star included
    for (const auto& [type, pattern] : list) {
        const bool exact = pattern == table;
        // An empty pattern is never longer than the best, so back() has a character to look at.
        // For "customers", "cust*" (5) beats "c*" (2) in either order, and "*" fits each table.
        const bool longer_prefix = pattern.size() > best && pattern.back() == '*' &&
                                   table.starts_with(std::string_view(pattern).substr(0, pattern.size() - 1));
        if (!exact && !longer_prefix) continue;
        if (type == 'G' || type == 'g') result = granted;
        if (type == 'D' || type == 'd') result = refused;
        if (exact) break;
        best = pattern.size();
    }
    return result;
}

static std::string_view take_field(std::string_view& line) {
    const std::string_view field = line.substr(0, line.find('|'));
    line.remove_prefix(std::min(field.size() + 1, line.size()));
    return strip_trail(field);
}

std::string current_database() {
    // Kept for the rest of the run, even when no line names this directory; only a list that can't
    // be opened is tried again. An empty name becomes "*" in key_part.
    static std::optional<std::string> name;
    if (name) return *name;
    if (talvendir.empty()) get_talven();
    std::ifstream databases(talvenlib + "databases");
    if (!databases) return {};
    const std::string directory = current_directory();
    for (std::string line; !name && std::getline(databases, line);) {
        std::string_view rest = line;
        const std::string_view listed = take_field(rest);
        if (take_field(rest) == directory) name = listed.substr(0, name_width);
    }
    if (!name) name.emplace();
    return *name;
}

int db_perm_open() {
    if (file.state == permission_file::untried) {
        if (talvendir.empty()) get_talven();
        const std::string path = talvendir + "sysinfo/DBPERM0";
        if (is_missing(path + ".dat") && is_missing(path + ".idx")) {
            file.state = permission_file::missing;
        } else {
            if (define_file(path)) file.handle = call_file(io_op::open, mode_read_only);
            // Without its names nobody knows which rules are for this database.
            const std::string names = talvenlib + "databases";
            const bool has_names = std::ifstream(names) || is_missing(names);
            file.state = file.handle >= 0 && has_names ? permission_file::readable : permission_file::unreadable;
        }
    }
    return file.state == permission_file::readable ? 0 : -1;
}

void db_perm_close() {
    if (file.handle >= 0) call_file(io_op::close, 0);
    // Back to untried with no lists, so the next check reads the rules afresh.
    file = {};
}

int db_perm_check(std::string_view user, std::string_view given_database, std::string_view table) {
    if (db_perm_open() != 0) return file.state == permission_file::missing ? granted : refused;
    if (user.empty()) user = user_name;
    const std::string database = given_database.empty() ? current_database() : std::string(given_database);
    // From the nearest to the most general: the first list with a fitting rule decides, so a grant
    // for the user beats a denial for "*".
    const std::array lists{&perm_list_load(user, database), &perm_list_load(user, "*"),
                           &perm_list_load("*", database), &perm_list_load("*", "*")};
    // Asked again because loading a list can make the file unreadable.
    if (file.state != permission_file::readable) return refused;
    // Without a rule for these pairs everything is open; a single one, on "orders", closes the
    // tables that no rule fits.
    if (std::ranges::all_of(lists, &perm_list::empty)) return granted;
    // An old version holds the rows of its table, but no rule for that table would match its name.
    if (table.starts_with(old_version_mark)) return refused;
    for (const perm_list* list : lists)
        if (const verdict found = perm_list_match(*list, table); found != undecided) return found;
    return refused;
}
