// The colours that stand for the attributes of cells, and ZORCOLOUR, which changes them:
// "rev=yellow/blue,bold=green".
#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "curses/x11/x_window.h"

// Keeps one pair of foreground and background pixels for each slot in x_term.colours, and finds
// the pair for a cell. x_choose_colours fills the table, first with black and white, then with
// named colours, and at last lets zor_color change entries from the environment. colours_of reads
// the table when a cell is drawn: slot_of picks a slot by the cell's attributes, and bold or dim
// may lend its foreground. Pixels are numbers of the server, so the display and screen must be set
// before anything here runs.
static unsigned long white() {
    return WhitePixel(x_term.display, x_term.screen);
}
static unsigned long black() {
    return BlackPixel(x_term.display, x_term.screen);
}

// Gives the pixel of the nearest colour that the screen can show, not the exact one. Nothing comes
// back when the server doesn't know the name or has no room in the colour map.
static std::optional<unsigned long> allocate(const std::string& name) {
    XColor nearest{}, exact{};
    if (!XAllocNamedColor(x_term.display, DefaultColormap(x_term.display, x_term.screen), name.c_str(),
                          &nearest, &exact))
        return std::nullopt;
    return nearest.pixel;
}

// Equal colours would hide the text, so the foreground gives way: blue on blue becomes white on
// blue, and white on white becomes black on white.
static void set_color(colour_slot slot, unsigned long foreground, unsigned long background) {
    if (foreground == background) foreground = foreground == white() ? black() : white();
    x_term.colours[slot] = {foreground, background};
}

// Three letters of a name are enough.
static bool abbreviates(std::string_view given, std::string_view name) {
    // The length is tested because an empty text is a prefix of every name: "rev" stands for
    // "reverse", "re" for nothing.
    return given.size() >= 3 && name.starts_with(given);
}

// Two names may share a slot. Their first three letters all differ, so the order of the rows
// doesn't matter; a new name must keep that so, or come after the one that is to win.
constexpr std::pair<std::string_view, colour_slot> slot_names[] = {
    {"normal", slot_normal},     {"foreground", slot_normal}, {"background", slot_background},
    {"bold", slot_bold},         {"dim", slot_dim},           {"underline", slot_underline},
    {"reverse", slot_reverse},   {"inverse", slot_reverse},   {"blinking", slot_blinking},
    {"flashing", slot_blinking}, {"box", slot_box},           {"alternate", slot_box}};

// The order decides what a short name means: "gre" is gray, since "grey" is tried first, and
// "gree" is green. What abbreviates none of these goes to the server as it was given.
static std::optional<unsigned long> colour_named(const std::string& given) {
    if (abbreviates(given, "grey")) return allocate("gray");
    for (const char* name : {"white", "black", "red", "blue", "yellow", "green", "magenta", "gray"})
        if (abbreviates(given, name)) return allocate(name);
    return allocate(given);
}

namespace {

struct colour_list {
    std::string_view rest;

    // Control characters count as blanks. Without the cast, letters above 0x7F would be negative
    // where char is signed, and be skipped too.
    void skip_blanks() {
        while (!rest.empty() && static_cast<unsigned char>(rest[0]) <= ' ') rest.remove_prefix(1);
    }
    // A word of more than 39 characters is cut, and its remainder stays in the list. There it is
    // neither a sign nor the end, so take_entry reports the entry.
    std::string name() {
        constexpr std::size_t longest = 39;
        skip_blanks();
        const auto end = std::ranges::find_if(
            rest, [](unsigned char c) { return c <= ' ' || c == '=' || c == '/' || c == ','; });
        const std::string word(rest.begin(), std::min(end, rest.begin() + std::min(longest, rest.size())));
        rest.remove_prefix(word.size());
        skip_blanks();
        return word;
    }
    bool take(char sign) {
        const bool found = rest.starts_with(sign);
        // Takes off one character or none, as the bool becomes 1 or 0; on an empty list it is 0.
        rest.remove_prefix(found);
        return found;
    }
};

}  // namespace

static bool complain(const char* what, const std::string& name) {
    std::fprintf(stderr, "ZORCOLOUR: %s '%s'\n", what, name.c_str());
    return false;
}

// False at the end of the list, and after an error.
static bool take_entry(colour_list& list) {
    const std::string attribute = list.name();
    if (attribute.empty()) return false;
    if (!list.take('=')) return complain("error for attribute", attribute);
    const auto* const slot = std::ranges::find_if(
        slot_names, [&](const auto& known) { return abbreviates(attribute, known.first); });
    if (slot == std::end(slot_names)) return complain("unknown attribute", attribute);
    // Starts from the pair in force, so "bold=green" changes the foreground and keeps the
    // background.
    colour_pair pair = x_term.colours[slot->second];
    for (unsigned long* const colour : {&pair.foreground, &pair.background}) {
        const std::string name = list.name();
        // The blanks after the name are gone by now, so anything but a sign here is a second word,
        // as in "bold=green blue".
        if (!list.rest.empty() && list.rest[0] != ',' && list.rest[0] != '/')
            return complain("error for attribute", attribute);
        const std::optional<unsigned long> pixel = colour_named(name);
        if (!pixel) return complain("unknown colour", name);
        *colour = *pixel;
        if (!list.take('/')) break;
    }
    // Stored after both colours are known: a wrong entry changes nothing, while those before it
    // stay in force.
    set_color(slot->second, pair.foreground, pair.background);
    return list.take(',');
}

static void zor_color() {
    // ZORCOLOUR wins whenever it is set, even to an empty text.
    const char* const value = std::getenv(std::getenv("ZORCOLOUR") ? "ZORCOLOUR" : "ZORCOLOR");
    for (colour_list list{value ? value : ""}; take_entry(list);) continue;
}

// The first row that matches wins, so a cell that is both reverse and bold is in slot_reverse. The
// last row catches the attributes that no row before it names.
static colour_slot slot_of(cell character) {
    static constexpr std::pair<cell, colour_slot> slots[] = {{A_ALTCHARSET, slot_box},
                                                             {A_REVERSE, slot_reverse},
                                                             {A_UNDERLINE, slot_underline},
                                                             {A_BOLD, slot_bold},
                                                             {A_DIM, slot_dim},
                                                             {A_BLINK, slot_blinking},
                                                             {A_ATTRIBUTES, slot_background}};
    for (const auto& [attribute, slot] : slots)
        if (character & attribute) return slot;
    return slot_normal;
}

void x_choose_colours() {
    x_term.colours.fill({black(), white()});
    set_color(slot_reverse, white(), black());
    const int visual = DefaultVisual(x_term.display, x_term.screen)->c_class;
    // A gray screen keeps black on white, with reverse the other way round, and ZORCOLOUR isn't
    // read.
    if (visual == StaticGray || visual == GrayScale) return;

    // A colour that can't be had becomes white; set_color then keeps the text visible if both
    // sides end up alike.
    const auto pixel = [](const char* name) { return allocate(name).value_or(white()); };
    const unsigned long gray = pixel("gray"), yellow = pixel("yellow"), blue = pixel("blue");
    set_color(slot_normal, black(), gray);
    set_color(slot_background, yellow, gray);
    set_color(slot_bold, white(), black());
    set_color(slot_dim, yellow, gray);
    set_color(slot_reverse, white(), pixel("red"));
    set_color(slot_blinking, yellow, black());
    set_color(slot_box, blue, gray);
    // Equality with the normal pair is a sign to x_putchar, which then draws a real line under the
    // letters.
    x_term.colours[slot_underline] = x_term.colours[slot_normal];
    // Blue could not be had: underlined cells keep their line, and ZORCOLOUR is not read.
    if (blue == white()) return;
    set_color(slot_underline, white(), blue);
    zor_color();
}

colour_pair colours_of(cell character) {
    const colour_slot slot = slot_of(character);
    colour_pair pair = x_term.colours[slot];
    // These two slots hide bold and dim, so the foreground is borrowed from there, bold before
    // dim. With the colours set above, underlined and dim is yellow on blue in place of white on
    // blue. A foreground equal to the background is not taken.
    if ((slot == slot_reverse || slot == slot_underline) && (character & (A_BOLD | A_DIM))) {
        const unsigned long foreground = x_term.colours[character & A_BOLD ? slot_bold : slot_dim].foreground;
        if (foreground != pair.background) pair.foreground = foreground;
    }
    return pair;
}
