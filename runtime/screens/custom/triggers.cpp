// Runs the triggers of a customisation. Their words become the arguments of a program as they are: no shell
// sees a field's value.
#include "runtime/screens/custom/triggers.h"

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <map>
#include <utility>

#include "display/client/client_info.h"
#include "display/client/services.h"
#include "display/process/child_process.h"
#include "lib/character_columns.h"
#include "lib/file_contents.h"
#include "lib/program_hooks.h"
#include "lib/scoped_value.h"
#include "lib/site/paths.h"
#include "lib/text.h"
#include "lib/values/dates.h"
#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"
#include "runtime/field_addressing.h"
#include "runtime/program/command_words.h"
#include "runtime/program/runtime_texts.h"
#include "runtime/screens/custom/customiser.h"
#include "runtime/screens/entry/accept_desc.h"
#include "runtime/screens/entry/field_input.h"
#include "runtime/screens/grids/grid_export.h"

constexpr std::size_t most_arguments = 100, most_argument_bytes = 5000;

// What running a trigger comes to: its program's exit code, or one of these.
constexpr int not_run = -1, succeeded = 0, failed = 1;

cust_entry* find_trigger(scr_cust* screen, cust_flag point, std::string_view name, std::string_view orig_text,
                         int tag) {
    if (!screen) return nullptr;
    const auto first = [&](auto matches) -> cust_entry* {
        for (cust_entry& entry : screen->entries)
            if (entry.type == cust_trigger && (entry.flags & trigger_points) == point && matches(entry))
                return &entry;
        return nullptr;
    };
    cust_entry* found = nullptr;
    if (point == trigger_screen_load || point == trigger_screen_exit)
        found = first([](const cust_entry&) { return true; });
    if (!found && tag != 0) found = first([&](const cust_entry& entry) { return entry.tag == tag; });
    if (!found && !name.empty()) found = first([&](const cust_entry& entry) { return entry.name == name; });
    if (!found && !orig_text.empty())
        found = first([&](const cust_entry& entry) { return entry.orig_text == orig_text; });
    return found && !found->run.empty() ? found : nullptr;
}

// --- the command line ---

namespace {

struct command_word {
    std::string text;
    bool quoted = false;  // in part at least
};

}  // namespace

static std::vector<command_word> split_command(std::string_view command) {
    std::vector<command_word> words;
    bool in_word = false;
    char quote = 0;
    for (const char c : command) {
        const bool separates = quote == 0 && (c == ' ' || c == '\t');
        if (!separates && !in_word) words.emplace_back();
        in_word = !separates;
        if (separates) continue;
        if (quote == 0 && (c == '"' || c == '\'')) {
            quote = c;
            words.back().quoted = true;
        } else if (c == quote) {
            quote = 0;
        } else {
            words.back().text += c;
        }
    }
    return words;
}

// As 4GL programs pass each other dates, whatever the site calls its months.
static std::string date_word(double day_number) {
    push_number(day_number, column_type::date);
    return cmd_move(0);
}

static std::optional<std::string> value_of_field(std::string name, bool for_4gl) {
    map2lower(name);
    const named_field named = find_field_by_name(name);
    if (!named) {
        dispmsg("%s %s", text_of(runtime_text::unknown_field), name.c_str());
        return std::nullopt;
    }
    const std::uint8_t* const storage = named.storage();
    if (!storage) return "";
    const field_desc desc = descriptor(named.field);
    const column_type type = type_letter(named.field);
    if (for_4gl && type == column_type::date) {
        double day = 0;
        get_val(storage, desc, day);
        return date_word(day);
    }
    std::string value = fmt_fld(storage, desc, type);
    return strip_trail(value);
}

namespace {

// Where a 4GL program leaves its answer. No file outlives its trigger.
class return_file_of_trigger {
  public:
    explicit return_file_of_trigger(bool wanted) {
        if (wanted && get_tmp_name_ext(name, {}, {}, true) != 0) name.clear();
    }
    ~return_file_of_trigger() {
        if (!name.empty()) unlink(name.c_str());
    }
    return_file_of_trigger(const return_file_of_trigger&) = delete;
    return_file_of_trigger& operator=(const return_file_of_trigger&) = delete;

    const std::string& path() const { return name; }
    // None from a program that returns nothing.
    std::optional<std::string> answer() const {
        constexpr std::size_t longest = 511;
        const std::string text = file_contents(name).value_or("");
        if (text.empty()) return std::nullopt;
        return std::string(
            fitting_text(std::string_view(text).substr(0, text.find_first_of("\r\n")), longest));
    }

  private:
    std::string name;
};

}  // namespace

// Empty after a message.
static arg_vector build_trigger_args(const cust_entry& trigger, const std::string* text, std::size_t length,
                                     const std::string& return_file) {
    const bool runs_4gl = (trigger.flags & trigger_runs_4gl) != 0;
    arg_vector arguments;
    if (runs_4gl) arguments.push_back(talvendir + "bin/zorspl");
    if (runs_4gl && _batched)
        arguments.insert(arguments.end(), {"-b", "0"});  // alone it takes a name like "100"
    if (!return_file.empty()) arguments.insert(arguments.end(), {"-p", return_file});
    bool is_program = true;
    for (const command_word& word : split_command(trigger.run)) {
        const auto argument =
            std::exchange(is_program, false) || word.quoted ? word.text : value_of_field(word.text, runs_4gl);
        if (!argument) return {};
        arguments.push_back(*argument);
    }
    if (text) arguments.emplace_back(strip_trail(std::string_view(*text).substr(0, length)));
    if (runs_4gl && prg_main->arguments.size() > 1) {
        arguments.push_back("-params");
        arguments.insert(arguments.end(), prg_main->arguments.begin() + 1, prg_main->arguments.end());
    }
    arguments.resize(std::min(arguments.size(), most_arguments));
    std::size_t bytes = 0;
    for (const std::string& argument : arguments) bytes += argument.size() + 1;
    if (bytes <= most_argument_bytes) return arguments;
    dispmsg("%s", text_of(runtime_text::trigger_too_large));
    return {};
}

// --- on the workstation ---

// The command that opens files of this extension there; empty, after one message, when there is none.
static const std::string& shell_open_command(const std::string& extension) {
    constexpr std::size_t longest_type = 99;
    static std::map<std::string, std::string> commands;
    const auto [known, is_new] = commands.try_emplace(extension);
    if (!is_new) return known->second;
    const std::string type = workstation_setting("HKEY_CLASSES_ROOT/" + extension, longest_type);
    if (!type.empty())
        known->second = workstation_setting("HKEY_CLASSES_ROOT/" + type + "/Shell/Open/Command");
    if (known->second.empty()) dispmsg("%s %s", text_of(runtime_text::unknown_extension), extension.c_str());
    return known->second;
}

static arg_vector shell_open_args(const std::string& extension, const arg_vector& document) {
    arg_vector arguments;
    for (const command_word& word : split_command(shell_open_command(extension))) {
        if (word.text == "%*")
            arguments.insert(arguments.end(), document.begin() + 1, document.end());
        else
            arguments.push_back(word.text == "%1" ? document[0] : word.text);
    }
    arguments.resize(std::min(arguments.size(), most_arguments - 1));
    return arguments;
}

static int run_on_workstation(arg_vector arguments) {
    if (!zorclient_mode) {
        dispmsg("%s", text_of(runtime_text::trigger_not_run));
        return not_run;
    }
    std::string& program = arguments[0];
    const std::size_t point = std::min(program.rfind('.'), program.size());
    map2lower(std::span(program).subspan(point));
    const std::string extension = program.substr(point);
    const bool is_document = !extension.empty() && extension != ".exe";
    if (is_document) arguments = shell_open_args(extension, arguments);
    if (arguments.empty()) return not_run;
    // The client's answer only tells whether the program was started; it is no exit code.
    if (di_serv_exec_task(arguments, {}, false) >= 0) return succeeded;
    report_not_run(arguments[0]);
    return is_document ? not_run : failed;
}

// --- running ---

static int run_here(const arg_vector& arguments) {
    const int status = do_childw(arguments);
    if (status == -1) return not_run;
    return WIFEXITED(status) ? WEXITSTATUS(status) : failed;
}

static int run_trigger(const cust_entry& trigger, const arg_vector& arguments) {
    if (trigger.flags & trigger_exports_grid) {
        if (trigger.flags & trigger_confirmed) export_and_show_rows(di_key_export_custom, arguments);
        return succeeded;
    }
    return trigger.flags & (trigger_runs_4gl | trigger_runs_command) ? run_here(arguments)
                                                                     : run_on_workstation(arguments);
}

namespace {

struct trigger_result {
    bool passes = true;
    std::optional<std::string> answer = {};
};

}  // namespace

static trigger_result run_for(const cust_entry& trigger, const std::string* text, std::size_t length) {
    const return_file_of_trigger returned(text && (trigger.flags & trigger_runs_4gl));
    const arg_vector arguments = build_trigger_args(trigger, text, length, returned.path());
    if (arguments.empty()) return {};
    const int status = run_trigger(trigger, arguments);
    return {.passes = status <= 0 || (trigger.flags & trigger_without_status),
            .answer = status == succeeded ? returned.answer() : std::nullopt};
}

bool call_trigger(scr_cust* screen, cust_flag point, std::string_view name, std::string_view orig_text,
                  int tag, std::string* text, std::size_t length) {
    const cust_entry* const trigger = find_trigger(screen, point, name, orig_text, tag);
    if (!trigger) return true;
    const trigger_result result = run_for(*trigger, text, length);
    if (result.answer) *text = result.answer->substr(0, length);
    return result.passes;
}

// --- of fields ---

static std::string name_of(const accept_desc& field) {
    return override_field_name(field.get(accept_rec::field), field.get(accept_rec::subscript));
}

cust_entry* find_accept_trigger(scr_cust* screen, const accept_desc& field, cust_flag point) {
    return screen ? find_trigger(screen, point, name_of(field), {}, field.get(accept_rec::tag)) : nullptr;
}

// Programs write dates and times in a way of their own, which a user's "MAR" or number doesn't mean.
static std::string as_typed(op_link field, const std::string& answer) {
    const field_desc desc = descriptor(field);
    const column_type type = type_letter(field);
    if (!is_numeric(desc)) return std::string(fitting_text(answer, desc));
    if (!is_moment(type) || !fits_field(answer, field)) return answer;
    push_word(answer, desc, type);
    return std::string(trimmed(fmt_val(stack[sp--].number, desc, type)));
}

static void record_answer(cust_entry* field, cust_flag point, const std::string& answer) {
    if (field) (point == trigger_before_accept ? field->triggered_default : field->returned_text) = answer;
}

bool call_accept_trigger(scr_cust* screen, const accept_desc& field, cust_flag point, std::string* text) {
    const std::string name = screen ? name_of(field) : std::string();
    std::string passed = text ? *text : "";
    const int tag = field.get(accept_rec::tag);
    const cust_entry* const trigger = name.empty() ? nullptr : find_trigger(screen, point, name, {}, tag);
    if (!trigger) return true;
    const scoped_value shown_date(def_date);  // what the user leaves out of his own
    if (text && (trigger->flags & trigger_runs_4gl) && type_letter(field.field()) == column_type::date)
        if (const int day = checkdate(*text); day > 0) passed = date_word(day);
    const trigger_result result = run_for(*trigger, text ? &passed : nullptr, longest_input);
    if (result.answer) {
        *text = as_typed(field.field(), *result.answer);
        record_answer(find_override(screen, cust_accept, name, {}, tag), point, *text);
        if (const field_desc desc = descriptor(field.field()); !is_numeric(desc)) text->resize(desc, ' ');
    }
    return result.passes;
}

bool call_menu_trigger(scr_cust* screen, op_link option, cust_flag point) {
    if (!screen) return true;
    const item_identity identity = identify_item(screen, table_get(option, option_rec::text));
    return call_trigger(screen, point, identity.name, identity.text);
}
