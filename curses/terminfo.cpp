// The compiled terminal description: read with every count and offset checked, and written.
#include "curses/terminfo.h"

#include <cstring>

// The sign matters: the bytes FF FF give -1, the mark of an absent number or string. The caller
// makes sure that at + 1 lies within the file.
static int get_short(std::span<const std::uint8_t> file, std::size_t at) {
    return static_cast<std::int16_t>(file[at] | file[at + 1] << 8);
}

// Low byte first; higher bits are dropped. Sizes and offsets too big for 16 bits can't get out,
// because write_terminfo refuses results above 4096 bytes.
static void put_short(std::vector<std::uint8_t>& file, std::size_t value) {
    file.push_back(static_cast<std::uint8_t>(value));
    file.push_back(static_cast<std::uint8_t>(value >> 8));
}

// Stops at the end of the table when a string has no NUL. The offset mustn't exceed the table's
// size.
static std::string text_at(std::span<const std::uint8_t> table, std::size_t offset) {
    const char* start = reinterpret_cast<const char*>(table.data()) + offset;
    return {start, strnlen(start, table.size() - offset)};
}

std::optional<terminfo_file> read_terminfo(std::span<const std::uint8_t> file) {
    if (file.size() < terminfo_header_size || get_short(file, 0) != terminfo_magic) return std::nullopt;
    std::array<int, 5> sizes;
    for (std::size_t i = 0; i < sizes.size(); i++) {
        sizes[i] = get_short(file, 2 + 2 * i);
        // A negative count would turn into a huge unsigned position below.
        if (sizes[i] < 0) return std::nullopt;
    }
    auto [names, booleans, numbers, strings, table_size] = sizes;
    // The numbers start at an even position. With 27 bytes of names and 24 booleans, one byte of
    // padding puts them at 12 + 51 + 1 = 64.
    std::size_t numbers_at = terminfo_header_size + names + booleans + (names + booleans) % 2;
    std::size_t strings_at = numbers_at + 2 * numbers;
    std::size_t table_at = strings_at + 2 * strings;
    // This one check covers the reads of all sections below, since the table comes last.
    if (file.size() < table_at + table_size) return std::nullopt;

    std::optional<terminfo_file> result(std::in_place);
    terminfo_entry& entry = result->entry;
    if (names > 0) result->names = text_at(file.subspan(terminfo_header_size, names), 0);
    // The positions follow the file's own counts, the loops stop at the shorter list: surplus
    // capabilities are ignored, lacking ones stay absent.
    for (int i = 0; i < std::min<int>(booleans, boolean_names.size()); i++)
        entry.booleans[i] = file[terminfo_header_size + names + i] == 1;
    for (int i = 0; i < std::min<int>(numbers, number_names.size()); i++)
        entry.numbers[i] = static_cast<std::int16_t>(get_short(file, numbers_at + 2 * i));
    for (int i = 0; i < std::min<int>(strings, string_names.size()); i++) {
        int offset = get_short(file, strings_at + 2 * i);
        if (offset < 0) continue;
        // One offset outside the table makes the whole file invalid.
        if (offset >= table_size) return std::nullopt;
        entry.strings[i] = text_at(file.subspan(table_at, table_size), offset);
    }
    return result;
}

std::optional<std::vector<std::uint8_t>> write_terminfo(const terminfo_file& file) {
    const terminfo_entry& entry = file.entry;
    std::vector<std::uint8_t> offsets;
    std::string table;
    // Offsets and table grow together, because the header needs the table's size before either is
    // written. After "ab" at offset 0 the next string starts at 3. An empty string still takes its
    // NUL and so stays distinct from an absent one.
    for (auto& text : entry.strings) {
        put_short(offsets, text ? table.size() : 0xFFFF);
        if (text) table.append(*text).push_back('\0');
    }

    std::vector<std::uint8_t> result;
    for (std::size_t value : {std::size_t{terminfo_magic}, file.names.size() + 1, entry.booleans.size(),
                              entry.numbers.size(), entry.strings.size(), table.size()})
        put_short(result, value);
    result.insert(result.end(), file.names.c_str(), file.names.c_str() + file.names.size() + 1);
    result.insert(result.end(), entry.booleans.begin(), entry.booleans.end());
    // The same padding rule as in read_terminfo; the header's 12 bytes don't change the parity.
    if (result.size() % 2) result.push_back(0);
    for (std::int16_t number : entry.numbers) put_short(result, static_cast<std::uint16_t>(number));
    result.insert(result.end(), offsets.begin(), offsets.end());
    result.insert(result.end(), table.begin(), table.end());
    if (result.size() > terminfo_max_size) return std::nullopt;
    return result;
}
