// A terminal's description: the capability names in the order of the compiled file, the compiled file format,
// and the loaded entry. The library reads what termcomp writes; both use this list.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// clang-format off
constexpr std::array<std::string_view, 24> boolean_names = {
    "bw", "am", "xsb", "xhp", "xenl", "eo", "gn", "hc", "km", "hs", "in", "da", "db", "mir", "msgr", "os",
    "eslok", "xt", "hz", "ul", "xon",
    "sclr",   // redraw the screen after switching width
    "ackw",   // the emulator can show acknowledge windows
    "confw",  // the emulator can show confirmation windows
};

constexpr std::array<std::string_view, 10> number_names = {
    "cols", "it", "lines", "lm", "xmc", "pb", "vt", "wsl",
    "wcols", "wlines",  // size in wide mode
};

constexpr std::array<std::string_view, 178> string_names = {
    "cbt", "bel", "cr", "csr", "tbc", "clear", "el", "ed", "hpa", "cmdch", "cup", "cud1", "home", "civis",
    "cub1", "mrcup", "cnorm", "cuf1", "ll", "cuu1", "cvvis", "dch1", "dl1", "dsl", "hd", "smacs", "blink",
    "bold", "smcup", "smdc", "dim", "smir", "invis", "prot", "rev", "smso", "smul", "ech", "rmacs", "sgr0",
    "rmcup", "rmdc", "rmir", "rmso", "rmul", "flash", "ff", "fsl", "is1", "is2", "is3", "if", "ich1", "il1",
    "ip", "kbs", "ktbc", "kclr", "kctab", "kdch1", "kdl1", "kcud1", "krmir", "kel", "ked", "kf0", "kf1",
    "kf10", "kf2", "kf3", "kf4", "kf5", "kf6", "kf7", "kf8", "kf9", "khome", "kich1", "kil1", "kcub1", "kll",
    "knp", "kpp", "kcuf1", "kind", "kri", "khts", "kcuu1", "rmkx", "smkx", "lf0", "lf1", "lf10", "lf2", "lf3",
    "lf4", "lf5", "lf6", "lf7", "lf8", "lf9", "rmm", "smm", "nel", "pad", "dch", "dl", "cud", "ich", "indn",
    "il", "cub", "cuf", "rin", "cuu", "pfkey", "pfloc", "pfx", "mc0", "mc4", "mc5", "rep", "rs1", "rs2",
    "rs3", "rf", "rc", "vpa", "sc", "ind", "ri", "sgr", "hts", "wind", "ht", "tsl", "uc", "hu", "iprog",
    "ka1", "ka3", "kb2", "kc1", "kc3", "mc5p",
    // The system's own.
    "acs", "kcancel", "kcmnd", "khelp", "kprint", "kpscr", "kahelp", "knhelp", "kfinish", "kcopy", "krfr",
    "kfind", "kmsg", "ksend", "kent", "swide", "snorm", "kf11", "kf12", "kf13", "kf14", "kf15", "kf16",
    "kpr1", "kmail", "moused1", "mouseu1", "mousec1", "zorterm", "mspaces", "mchar", "krcmnd", "kbt",
};
// clang-format on

// A capability named in the code; a name that the list lacks doesn't compile.
template <const auto& names>
struct capability {
    int index = 0;
    consteval capability(const char* name) {
        while (names[index] != name) index++;
    }
    constexpr explicit capability(int at) : index(at) {}
};

struct terminfo_entry {
    std::array<std::uint8_t, boolean_names.size()> booleans{};
    std::array<std::int16_t, number_names.size()> numbers{};  // -1: absent
    std::array<std::optional<std::string>, string_names.size()> strings;

    terminfo_entry() { numbers.fill(-1); }
    std::uint8_t& flag(capability<boolean_names> name) { return booleans[name.index]; }
    std::int16_t& number(capability<number_names> name) { return numbers[name.index]; }
    std::optional<std::string>& text(capability<string_names> name) { return strings[name.index]; }
    const char* str(capability<string_names> name) const {  // null: absent
        return strings[name.index] ? strings[name.index]->c_str() : nullptr;
    }
};

extern terminfo_entry* cur_term;  // the terminal in use; null before setupterm

// --- The compiled file: little-endian 16-bit numbers, at most 4096 bytes ---
constexpr int terminfo_magic = 0432;
constexpr std::size_t terminfo_header_size = 12;
constexpr std::size_t terminfo_max_size = 4096;

struct terminfo_file {
    std::string names;  // aliases and description, joined by '|'
    terminfo_entry entry;
};
std::optional<terminfo_file> read_terminfo(std::span<const std::uint8_t> file);      // nothing when invalid
std::optional<std::vector<std::uint8_t>> write_terminfo(const terminfo_file& file);  // nothing when too long

// --- Sending capabilities ---

// Expands a parameterised capability. tparmb cuts the result to the buffer and ends it with a NUL.
std::string tparm(std::string_view format, std::initializer_list<int> parameters = {});
char* tparmb(std::span<char> buffer, std::string_view format, std::initializer_list<int> parameters = {});

extern int ospeed;  // speed code of the line, 1 to 14 when padding is needed
extern char PC;     // the pad character

// Sends a capability byte by byte, its padding markers carried out; null sends nothing.
void tputs(const char* string, int affected_lines, int (*output)(int));
void do_delay(int tenths_of_milliseconds, int (*output)(int));
