// Reads the text of a customisation file: blocks of screens, in them blocks of entries, in those lines of
// "key = value".
#include "runtime/screens/custom/customisation_text.h"

#include <algorithm>
#include <cctype>
#include <utility>

#include "display/display.h"
#include "lib/text.h"
#include "lib/values/colours.h"
#include "runtime/program/runtime_texts.h"

namespace {

struct cust_reader {
    std::string_view rest;
    const std::string& path;
    cust_origin origin;
    int line = 0;
    bool reported = false;
};

}  // namespace

// The next line that says something; empty at the end.
static std::string_view read_cust_line(cust_reader& reader) {
    const bool plain = reader.origin == cust_origin::plain_file;
    while (!reader.rest.empty()) {
        const std::size_t length = std::min(reader.rest.find('\n'), reader.rest.size() - 1) + 1;
        const std::string_view line = trimmed(reader.rest.substr(0, length));
        reader.rest.remove_prefix(length);
        reader.line += plain;
        if (!line.empty() && line[0] != '#') return line;
    }
    return {};
}

static void report(const cust_reader& reader, runtime_text text, std::string_view what) {
    dispmsg("(line %d) %s: %s", reader.line, text_of(text), std::string(what).c_str());
}

static void cust_line_error(cust_reader& reader, std::string_view line) {
    if (!std::exchange(reader.reported, true)) report(reader, runtime_text::invalid_customisation, line);
}

// --- words and values ---

namespace {

struct named_number {
    std::string_view word;
    std::uint32_t number;
};

}  // namespace

// 0 for a word that isn't in the table.
static std::uint32_t number_of(std::span<const named_number> table, std::string_view word) {
    const auto found = std::ranges::find(table, word, &named_number::word);
    return found == table.end() ? 0 : found->number;
}

constexpr named_number entry_types[] = {
    {"accept", cust_accept}, {"display", cust_display}, {"option", cust_option},
    {"mode", cust_mode},     {"confirm", cust_confirm}, {"trigger", cust_trigger},
    {"window", cust_window}, {"box", cust_box},         {"message", cust_message}};

constexpr named_number switches[] = {{"suppress", cust_suppress},
                                     {"readonly", cust_read_only},
                                     {"read_only", cust_read_only},
                                     {"add", cust_added},
                                     {"currency", cust_currency}};

constexpr named_number value_lists[] = {{"allowed", cust_allowed},
                                        {"allow", cust_allowed},
                                        {"disallowed", cust_disallowed},
                                        {"disallow", cust_disallowed}};

constexpr named_number points[] = {{"screen_load", trigger_screen_load},
                                   {"screen_exit", trigger_screen_exit},
                                   {"before_accept", trigger_before_accept},
                                   {"after_accept", trigger_after_accept},
                                   {"on_help", trigger_on_help},
                                   {"before_confirm", trigger_before_confirm},
                                   {"confirmed", trigger_confirmed},
                                   {"not_confirmed", trigger_not_confirmed},
                                   {"option", trigger_option},
                                   {"before_option", trigger_before_option},
                                   {"validate_mode", trigger_validate_mode},
                                   {"display", trigger_display}};

constexpr named_number trigger_types[] = {{"windows", trigger_runs_on_workstation | trigger_without_status},
                                          {"windows_with_status", trigger_runs_on_workstation},
                                          {"unix", trigger_runs_command | trigger_without_status},
                                          {"command", trigger_runs_command | trigger_without_status},
                                          {"unix_with_status", trigger_runs_command},
                                          {"command_with_status", trigger_runs_command},
                                          {"talven", trigger_runs_4gl},
                                          {"export_data_grid", trigger_exports_grid}};

using look = display_item_rec;
constexpr named_number looks[] = {{"underline", look::underline}, {"underlined", look::underline},
                                  {"prompt", look::prompt},       {"data", look::data},
                                  {"inverse", look::inverse},     {"bold", look::bold},
                                  {"italic", look::italic},       {"flash", look::blink},
                                  {"fixed", look::fixed_width},   {"sunken", look::sunken},
                                  {"background", look::dim},      {"center", look::centre},
                                  {"right", look::right},         {"left", look::left}};

constexpr named_number colours[] = {
    {"aqua", 0x83FF},   {"black", 0x8000}, {"blue", 0x801F},   {"fushia", 0xFC1F},
    {"green", 0x8200},  {"grey", 0xC210},  {"lime", 0x83E0},   {"maroon", 0xC000},
    {"navy", 0x8010},   {"olive", 0xC200}, {"purple", 0xC010}, {"red", 0xFC00},
    {"silver", 0xE318}, {"teal", 0x8210},  {"white", 0xFFFF},  {"yellow", 0xFFE0}};

// Cuts what stands before the first of the separators, and that one, off the text.
static std::string_view take_until(std::string_view& text, std::string_view separators) {
    const std::size_t end = std::min(text.find_first_of(separators), text.size());
    const std::string_view taken = text.substr(0, end);
    text.remove_prefix(std::min(end + 1, text.size()));
    return trimmed(taken);
}

static std::uint16_t colour_of(std::string_view word) {
    if (word.empty() || !std::isdigit(static_cast<unsigned char>(word[0])))
        return static_cast<std::uint16_t>(number_of(colours, word));
    return colour_word(leading_number(word));
}

static bool is_quoted(std::string_view value) {
    return value.starts_with('"') || value.starts_with('\'');
}

static std::string unquoted(std::string_view value) {
    if (!is_quoted(value)) return std::string(value);
    std::string text;
    for (std::size_t at = 1; at < value.size(); ++at) {
        if (value[at] == value[0] && (++at == value.size() || value[at] != value[0])) break;
        text += value[at];
    }
    return text;
}

static bool names_a_field(std::string_view value) {
    const auto of_a_name = [](unsigned char c) {
        return std::isalnum(c) ||
               std::string_view("_-$%[].").find(static_cast<char>(c)) != std::string_view::npos;
    };
    return std::ranges::all_of(value, of_a_name) && value.find_first_not_of("0123456789.-") != value.npos;
}

static std::int16_t short_number(std::string_view text) {
    return static_cast<std::int16_t>(leading_number(text));
}

static void read_pair(std::string_view value, std::int16_t& row, std::int16_t& col) {
    row = short_number(take_until(value, ","));
    col = short_number(value);
}

// --- properties ---

namespace {

struct property {
    std::string_view key, other_spelling;
    void (*set)(cust_entry& entry, std::string_view value);
};

constexpr property properties[] = {
    {"name", {}, [](cust_entry& entry, std::string_view value) { entry.name = value; }},
    {"orig_text", {}, [](cust_entry& entry, std::string_view value) { entry.orig_text = value; }},
    {"text", {}, [](cust_entry& entry, std::string_view value) { entry.text = value; }},
    {"title", {}, [](cust_entry& entry, std::string_view value) { entry.title = value; }},
    {"helpline", {}, [](cust_entry& entry, std::string_view value) { entry.helpline = value; }},
    {"filter", {}, [](cust_entry& entry, std::string_view value) { entry.filter = value; }},
    {"picture", {}, [](cust_entry& entry, std::string_view value) { map2lower(entry.picture = value); }},
    {"tag", {}, [](cust_entry& entry, std::string_view value) { entry.tag = short_number(value); }},
    {"column_number",
     {},
     [](cust_entry& entry, std::string_view value) { entry.column_number = short_number(value); }},
    {"coordinates", "coordinate",
     [](cust_entry& entry, std::string_view value) { read_pair(value, entry.row, entry.col); }},
    {"orig_coordinates", "orig_coordinate",
     [](cust_entry& entry, std::string_view value) { read_pair(value, entry.orig_row, entry.orig_col); }},
    {"title_coordinates", "title_coordinate",
     [](cust_entry& entry, std::string_view value) { read_pair(value, entry.title_row, entry.title_col); }},
    {"colour", "color",
     [](cust_entry& entry, std::string_view value) {
         entry.foreground = colour_of(take_until(value, "/"));
         entry.background = colour_of(trimmed(value));
     }},
    {"attributes", "attr",
     [](cust_entry& entry, std::string_view value) {
         while (!value.empty()) entry.attributes |= number_of(looks, take_until(value, ","));
     }},
};

}  // namespace

static void set_value_list(cust_entry& entry, std::uint32_t kind, std::string_view values) {
    if (entry.flags & (cust_allowed | cust_disallowed))
        return dispmsg("Screen cust: Can't have both allowed and disallowed for same field");
    entry.flags |= kind;
    entry.run = values;
}

static void set_scale(const cust_reader& reader, cust_entry& entry, int percent) {
    constexpr int smallest = 50, largest = 1000;
    const bool valid = percent >= smallest && percent <= largest;
    entry.scale = static_cast<std::int16_t>(valid ? percent : 0);
    if (!valid) report(reader, runtime_text::invalid_scale, reader.path);
}

static bool add_flags(cust_entry& entry, std::span<const named_number> table, std::string_view word) {
    const std::uint32_t flags = number_of(table, word);
    entry.flags |= flags;
    return flags != 0;
}

// False for a key or a word that isn't known. `written` is the value with its quotes.
static bool set_property(const cust_reader& reader, cust_entry& entry, std::string_view key,
                         std::string_view written) {
    const std::string value = unquoted(written);
    if (key == "trigger_point") return add_flags(entry, points, value);
    if (key == "type" || key == "trigger_type") return add_flags(entry, trigger_types, value);
    if (key == "window_size" && entry.type == cust_window) key = "orig_coordinates";
    const auto known = std::ranges::find_if(
        properties, [&](const property& row) { return row.key == key || row.other_spelling == key; });
    if (known != std::end(properties)) {
        known->set(entry, value);
    } else if (key == "run") {
        entry.run = written;
    } else if (const std::uint32_t kind = number_of(value_lists, key)) {
        set_value_list(entry, kind, written);
    } else if (const std::uint32_t flag = number_of(switches, key)) {
        if (value != "false") entry.flags |= flag;
    } else if (key == "scale") {
        set_scale(reader, entry, leading_number(value));
    } else if (key == "default") {
        entry.default_text = value;
        if (!is_quoted(written) && names_a_field(value)) entry.flags |= cust_default_is_field;
    } else {
        return false;
    }
    return true;
}

static void parse_cust_property(cust_reader& reader, cust_entry& entry, std::string_view line) {
    std::string_view value = line;
    const std::string_view key = take_until(value, "=");
    const bool is_assignment = !key.empty() && line.find('=') != line.npos;
    if (!is_assignment || !set_property(reader, entry, key, trimmed(value))) cust_line_error(reader, line);
}

// --- blocks ---

static bool block_opens(cust_reader& reader) {
    const std::string_view line = read_cust_line(reader);
    if (!line.empty() && line[0] != '{') cust_line_error(reader, line);
    return line.starts_with('{');
}

// The next line of a block; empty at its end.
static std::string_view line_of_block(cust_reader& reader) {
    const std::string_view line = read_cust_line(reader);
    return line.starts_with('}') ? std::string_view() : line;
}

static void read_entries(cust_reader& reader, scr_cust& screen) {
    for (std::string_view line; !(line = line_of_block(reader)).empty();) {
        const auto type = static_cast<cust_type>(number_of(entry_types, take_until(line, " \t")));
        cust_entry* entry = type == cust_window ? find_window_override(&screen) : nullptr;
        if (!entry) entry = &screen.entries.emplace_back();
        entry->type = type;
        if (!block_opens(reader)) continue;
        while (!(line = line_of_block(reader)).empty()) parse_cust_property(reader, *entry, line);
    }
}

// --- what triggers need of other entries ---

// What such a trigger returns is kept in its field's entry.
static void provide_accept_entry(scr_cust& screen, const cust_entry& trigger) {
    cust_entry* field = find_override(&screen, cust_accept, trigger.name, {}, trigger.tag);
    if (!field) {
        field = &screen.entries.emplace_front();
        field->type = cust_accept;
        field->tag = trigger.tag;
        field->name = trigger.name;
    }
    if ((trigger.flags & trigger_before_accept) && !field->default_text) field->default_text = " ";
}

// An added display without a value of its own shows what the trigger returns. A tag links the two.
static void link_added_display(scr_cust& screen, cust_entry& trigger, std::int16_t& free_tag) {
    if (trigger.row == 0 && trigger.col == 0) {
        trigger.row = trigger.orig_row;
        trigger.col = trigger.orig_col;
    }
    for (cust_entry& shown : screen.entries) {
        if (shown.type != cust_display || !(shown.flags & cust_added) || !shown.name.empty() || shown.text)
            continue;
        if (trigger.tag != 0 ? shown.tag != trigger.tag
                             : shown.row != trigger.row || shown.col != trigger.col)
            continue;
        shown.flags |= trigger_display;
        if (shown.tag == 0) shown.tag = free_tag--;
        trigger.tag = shown.tag;
        return;
    }
}

static void resolve_scr_cust(scr_cust& screen) {
    std::int16_t free_tag = -10000;
    for (cust_entry& entry : screen.entries) {
        if (entry.type != cust_trigger) continue;
        const std::uint32_t point = entry.flags & trigger_points;
        if ((point == trigger_before_accept || point == trigger_on_help) && !entry.name.empty())
            provide_accept_entry(screen, entry);
        if (point == trigger_display && !entry.run.empty() && (entry.flags & trigger_runs_4gl))
            link_added_display(screen, entry, free_tag);
    }
}

std::vector<std::shared_ptr<scr_cust>> parse_customisations(std::string_view text, const std::string& path,
                                                            cust_origin origin) {
    cust_reader reader{text, path, origin};
    std::vector<std::shared_ptr<scr_cust>> screens;
    for (std::string_view line; !(line = read_cust_line(reader)).empty();) {
        std::string_view name = line;
        const std::string_view kind = take_until(name, " \t");
        if (kind == "screen" ? name.empty() : kind != "menu" && kind != "procedure") {
            cust_line_error(reader, line);
            continue;
        }
        scr_cust& screen = *screens.emplace_back(std::make_shared<scr_cust>());
        screen.name = trimmed(name);
        if (block_opens(reader)) read_entries(reader, screen);
        resolve_scr_cust(screen);
    }
    return screens;
}
