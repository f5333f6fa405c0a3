// The installation's directories, search paths, and paths with environment variables in them.
#include "lib/site/paths.h"

#include <sys/auxv.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <vector>

#include "lib/program_hooks.h"
#include "lib/site/data_directory.h"
#include "lib/site/given_names.h"
#include "lib/text.h"

std::string talvendir;
std::string talvenbin;
std::string talvenlib;
std::string nettalvendir;
std::string nettalvenlib;
std::string _zor_cwd;

static bool is_separator(char c) {
    return c == '/' || c == '\\';
}

static std::string with_separator(std::string directory) {
    if (!directory.empty() && !is_separator(directory.back())) directory += '/';
    return directory;
}

std::string environment_text(const char* name) {
    const char* value = std::getenv(name);
    return value ? value : "";
}

std::string terminal_type() {
    const std::string name = environment_text("ZORTERM");
    return name.empty() ? environment_text("TERM") : name;
}

// As in "https://ann:word@host" or "https://token@host".
static bool has_address_with_login(std::string_view value) {
    for (std::size_t at; (at = value.find("://")) != value.npos;) {
        value.remove_prefix(at + 3);
        if (value.substr(0, value.find_first_of("/?# ")).find('@') != value.npos) return true;
    }
    return false;
}

static bool is_secret_name(std::string_view name) {
    std::string words = '_' + std::string(name) + '_';
    map2upper(words);
    // The last ones name addresses, some of which hold a password.
    constexpr std::string_view marks[] = {
        "PASS",  "PWD",   "PW_",  "SECRET", "TOKEN", "KEY",   "CREDENTIAL",  "_CRED_", "_CREDS_", "_PAT_",
        "AUTH_", "OAUTH", "URL_", "URI_",   "DSN_",  "CONN_", "CONNECTION_", "PROXY_", "COOKIE"};
    return std::ranges::any_of(marks, [&](std::string_view mark) { return words.find(mark) != words.npos; });
}

// As in "host=db password=tiger" or "{'token': 'x'}".
static bool holds_secret_setting(std::string_view value) {
    constexpr std::string_view of_names = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_-";
    for (std::size_t sign = 0; (sign = value.find_first_of("=:", sign)) != value.npos; ++sign) {
        std::string_view before = value.substr(0, sign);
        before = before.substr(0, before.find_last_not_of(" \"'") + 1);
        const std::size_t start = before.find_last_not_of(of_names) + 1;
        const bool is_of_path = start > 0 && (before[start - 1] == '/' || before[start - 1] == '.');
        if (!is_of_path && is_secret_name(before.substr(start))) return true;
    }
    return false;
}

// As in "ann/word@database".
static bool has_login(std::string_view value) {
    const std::size_t at = value.find('@'), slash = value.find('/');
    return slash != value.npos && slash > 0 && at != value.npos && slash < at &&
           value.substr(0, at).find_first_of(" :./", slash + 1) == value.npos;
}

// A file or folder that exists, or "host:/folder".
static bool is_place(const std::string& value) {
    const std::size_t slash = value.find('/');
    if (slash == 0) return access(value.c_str(), F_OK) == 0;
    return slash != value.npos && value.find(':') == slash - 1 && value.compare(slash, 2, "//") != 0 &&
           value.find_first_of("@= ") == value.npos;
}

bool is_secret_variable(std::string_view name, std::string_view value) {
    return !is_place(std::string(value)) && (is_secret_name(name) || has_address_with_login(value) ||
                                             has_login(value) || holds_secret_setting(value));
}

bool runs_with_raised_rights() {
    return getauxval(AT_SECURE) != 0 || geteuid() != getuid() || getegid() != getgid();
}

// The folder above the folder of the running program; empty when the system can't tell.
static std::string installation_of_program() {
    std::string program(PATH_MAX, '\0');
    const ssize_t length = readlink("/proc/self/exe", program.data(), program.size());
    if (length <= 0) return {};
    program.resize(static_cast<std::size_t>(length));
    for (int levels = 0; levels < 2; ++levels) program.resize(std::min(program.rfind('/'), program.size()));
    return program.empty() ? "/" : program;
}

void get_talven() {
    std::string directory =
        runs_with_raised_rights() ? installation_of_program() : environment_text("TALVEN");
    if (directory.empty()) directory = "/usr/talven";
    talvendir = with_separator(directory);
    talvenbin = talvendir + "bin/";
    talvenlib = talvendir + "lib/";
    nettalvendir = talvendir;
    nettalvenlib = talvenlib;
}

std::string current_directory() {
    std::string path(PATH_MAX, '\0');
    while (!getcwd(path.data(), path.size())) {
        if (errno != ERANGE) return {};
        path.resize(path.size() * 2);
    }
    path.resize(path.find('\0'));
    return path;
}

std::string whole_path(const std::string& path) {
    return path.starts_with('/') ? path : current_directory() + '/' + path;
}

std::string findfile(std::string_view name, std::string_view search_path) {
    if (name.empty()) return {};
    const bool complete = is_separator(name[0]) || (name.size() > 1 && name[1] == ':');
    if (complete) search_path = {};

    std::string candidate;
    auto exists_in = [&](std::string_view directory) {
        candidate = with_separator(std::string(directory)).append(name);
        return access(candidate.c_str(), F_OK) == 0;
    };
    do {  // an empty path still tests the name itself, a ':' at the very end adds nothing
        const std::size_t end = std::min(search_path.find(':'), search_path.size());
        if (exists_in(search_path.substr(0, end))) return candidate;
        search_path.remove_prefix(std::min(end + 1, search_path.size()));
    } while (!search_path.empty());

    if (talvendir.empty()) get_talven();
    std::vector<std::string> directories = {talvenbin, talvendir + "lbin"};
    for (const char* variable : {"CUS", "KVX"})
        if (std::string directory = environment_text(variable); !directory.empty())
            directories.push_back(std::move(directory));
    for (const std::string& directory : directories)
        if (exists_in(directory)) return candidate;
    return {};
}

std::string find_program_file(std::string_view name, const std::string& path) {
    return findfile(name, path.empty() ? "/usr/bin:/bin" : path);
}

// A plain $NAME runs to the next separator; where nothing is called so, as in orders$YEAR.csv, to its last
// letter, also while YEAR isn't set.
static std::string_view plain_name(std::string_view source) {
    const std::string_view whole = source.substr(0, source.find_first_of("/\\"));
    if (!environment_text(std::string(whole).c_str()).empty()) return whole;
    const auto end = std::ranges::find_if_not(whole, is_in_plain_name);
    return whole.substr(0, static_cast<std::size_t>(end - whole.begin()));
}

// Takes a '$' reference off the source and appends its value. A plain one that stands first and has no value
// means the data directory.
static void expand_variable(std::string_view& source, std::string& path) {
    source.remove_prefix(1);
    if (!source.empty() && source[0] == '$') {
        path += '$';
        source.remove_prefix(1);
        return;
    }
    const bool plain = source.empty() || (source[0] != '(' && source[0] != '{');
    std::string_view name;
    if (plain) {
        name = plain_name(source);
        source.remove_prefix(name.size());
    } else {
        const char closing = source[0] == '(' ? ')' : '}';
        source.remove_prefix(1);
        name = source.substr(0, source.find(closing));
        source.remove_prefix(std::min(name.size() + 1, source.size()));
    }
    if (name.empty()) return;
    const std::string value = environment_text(std::string(name).c_str());
    const bool is_folder = source.empty() || is_separator(source[0]);
    if (value.empty() && plain && path.empty() && is_folder)
        path = _zor_cwd.empty() ? "." : data_directory();
    else
        path += value;
}

// Of a host, as in "srv:/data", or of this machine, as in ":/tmp/x".
static bool has_place(std::string_view path) {
    const std::size_t mark = path.find_first_of(":/\\");
    return mark != path.npos && path[mark] == ':';
}

static bool resolve_dots(std::string& path);

std::string swap_environ(std::string_view text) {
    std::string path;
    while (!text.empty()) {
        if (text.starts_with("$\\")) {
            path += '\\';
            text.remove_prefix(2);
        } else if (text[0] == '$') {
            const std::size_t start = path.size();
            expand_variable(text, path);
            std::replace(path.begin() + static_cast<std::ptrdiff_t>(start), path.end(), '\\', '/');
        } else {
            path += text[0] == '\\' ? '/' : text[0];
            text.remove_prefix(1);
        }
    }
    strip_trail(path);
    const bool names_place = has_place(path);
    if (!_zor_cwd.empty() && !path.starts_with('/')) {
        if (names_place) return path;
        path = data_directory() + "/" + path;
    }
    resolve_dots(path);
    if (!names_place && has_place(path) && !has_place(_zor_cwd)) path.insert(0, "./");
    return path;
}

// Drops the last segment of a path that ends in a separator; a path without a segment becomes empty.
static void drop_last_segment(std::string& path) {
    const std::size_t last = path.find_last_not_of('/');
    if (last == std::string::npos) {
        path.clear();
        return;
    }
    const std::size_t separator = path.rfind('/', last);
    if (separator == std::string::npos) {
        path.clear();
        return;
    }
    const std::size_t before = path.find_last_not_of('/', separator);
    path.resize(before == std::string::npos ? 1 : before + 2);
}

static bool resolve_dots(std::string& path) {
    std::string result;
    std::string_view rest = path;
    bool at_start = true;
    while (!rest.empty()) {
        const std::size_t length = std::min(rest.find('/'), rest.size());
        const std::string_view segment = rest.substr(0, length);
        const bool separated = length < rest.size();
        rest.remove_prefix(length + separated);
        if (segment == "." || segment == "..") {
            if (segment == "..") drop_last_segment(result);
            at_start = true;
            continue;
        }
        result += segment;
        if (separated) result += '/';
        at_start = separated;
    }
    path = std::move(result);
    return at_start;
}

bool strip_dots(std::string& path) {
    std::replace(path.begin(), path.end(), '\\', '/');
    return resolve_dots(path);
}

int put_env(std::string_view name, const std::string& value) {
    std::string variable(name);
    map2upper(variable);
    return setenv(variable.c_str(), value.c_str(), 1);
}

// Runs a menu program of the runtime for the current module and function.
static int run_menu(const char* program) {
    if (talvendir.empty()) get_talven();
    std::vector<std::string> arguments = {talvenbin + "zorspl", program};
    const std::string module = hooks.di_curr_module_code();
    if (!module.empty() && module[0] != ' ') {
        arguments.push_back(module);
        arguments.push_back(hooks.di_curr_function_code());
    }
    return hooks.do_child(arguments);
}

int run_talven_menu() {
    return run_menu("shortcut");
}

int run_talven_favourites() {
    return run_menu("favourites");
}
