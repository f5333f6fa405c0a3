// Environment variables that programs read and set. What a program sets is inherited by everything that it
// starts, and taken back when the program ends inside a process that goes on.
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <memory>

#include "lib/site/paths.h"
#include "lib/text.h"
#include "runtime/functions/built_in.h"

namespace {

// The process's environment refers to `text` until the variable is set again or its scope ends. A `before`
// that an outer program set belongs to that program's entry.
struct set_variable {
    std::string name;
    std::unique_ptr<char[]> text;  // "NAME=value"
    char* before;                  // the same of the variable's former value, none if it wasn't set
};

}  // namespace

static std::vector<set_variable> variables;
static std::size_t own_variables = 0;  // where those of the running program begin

static char* environment_entry(const std::string& name) {
    char* value = std::getenv(name.c_str());
    return value ? value - name.size() - 1 : nullptr;
}

static void take_back(const set_variable& variable) {
    if (variable.before)
        putenv(variable.before);
    else
        unsetenv(variable.name.c_str());
}

static void get_env(int at, int) {
    const std::string name(name_text(at));
    const std::string value = environment_text(name.c_str());  // the same expression may set the variable
    give_copy(at, fn_hooks.hides_secrets && is_secret_variable(name, value) ? "" : value);
}

// A name is one word; blanks behind it don't count.
static bool is_name(std::string_view name) {
    if (name.empty()) return false;
    return std::none_of(name.begin(), name.end(),
                        [](char c) { return c == '=' || static_cast<std::uint8_t>(c) <= ' '; });
}

static void set_env(int at, int) {
    const std::string name(strip_trail(text_to_nul(at)));
    const std::string_view value = strip_trail(text_to_nul(at + 1));
    if (!is_name(name)) return give_number(at, 0, float_desc(1));

    auto text = std::make_unique<char[]>(name.size() + value.size() + 2);
    std::memcpy(text.get(), name.data(), name.size());
    text[name.size()] = '=';
    std::memcpy(text.get() + name.size() + 1, value.data(), value.size());

    fn_hooks.environment_changes();
    char* const before = environment_entry(name);
    if (putenv(text.get()) != 0) return give_number(at, 0, float_desc(1));
    const auto known =
        std::find_if(variables.begin() + static_cast<std::ptrdiff_t>(own_variables), variables.end(),
                     [&](const set_variable& variable) { return variable.name == name; });
    if (known == variables.end())
        variables.push_back({name, std::move(text), before});
    else
        known->text = std::move(text);
    fn_hooks.environment_changed(name);
    give_number(at, 1, float_desc(1));
}

constexpr built_in list[] = {{fn_get_env, get_env}, {fn_set_env, set_env}};

constinit const std::span<const built_in> environment_functions = list;

function_scope::function_scope()
    : outer_search(std::exchange(file_search, {})),
      outer_variables(std::exchange(own_variables, variables.size())) {
    if (outer_search.started) outer_search.position = save_search();
}

function_scope::~function_scope() {
    while (variables.size() > own_variables) {
        take_back(variables.back());
        variables.pop_back();
    }
    own_variables = outer_variables;
    fin_search();
    file_search = std::move(outer_search);
    if (file_search.started) restart_search(file_search.directory, file_search.pattern, file_search.position);
}
