// Screen dumps: the file with which one program hands its screen image to another.
//
// "curses dump", lines and columns as 16-bit numbers, then the cells line by line, 16 bits each; all numbers
// big-endian. Where the data is UTF-8, 48 bits for each follow with the further bytes of its letter.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <string>

#include "curses/internal.h"
#include "lib/bytes.h"
#include "lib/descriptor.h"
#include "lib/file_contents.h"

WINDOW* restwin = nullptr;

constexpr std::string_view mark = "curses dump";
constexpr std::size_t lines_at = mark.size(), cols_at = lines_at + 2, cells_at = cols_at + 2;

constexpr std::size_t further_bytes = 6;

static bool have_dump = false;  // this process has written or restored one

static bool write_bytes(const file_descriptor& file, const_bytes bytes) {
    return write_all(file.get(), {reinterpret_cast<const char*>(bytes.data()), bytes.size()});
}

static std::vector<std::uint8_t> screen_image() {
    std::vector<std::uint8_t> image(cells_at + 2 * curscr->cells.size());
    std::copy(mark.begin(), mark.end(), image.begin());
    put_be16(&image[lines_at], curscr->lines);
    put_be16(&image[cols_at], curscr->cols);
    std::uint8_t* to = &image[cells_at];
    for (const cell* line : curscr->line)
        for (int col = 0; col < curscr->cols; col++, to += 2)
            put_be16(to, static_cast<std::uint16_t>(line[col]));
    if (output_encoding() != character_output::data_is_utf8) return image;
    image.resize(image.size() + further_bytes * curscr->cells.size());
    to = &image[cells_at + 2 * curscr->cells.size()];
    for (const cell* line : curscr->line)
        for (int col = 0; col < curscr->cols; col++, to += further_bytes) {
            put_be16(to, static_cast<std::uint16_t>(line[col] >> 48));
            put_be32(to + 2, static_cast<std::uint32_t>(line[col] >> 16));
        }
    return image;
}

// Reads a dump into a window of its own size, or of the screen's when the dump is larger.
static WINDOW* read_dump(const char* path) {
    const std::string dump = file_contents(path).value_or("");
    if (dump.size() < cells_at || !dump.starts_with(mark)) return nullptr;
    const auto* const bytes = reinterpret_cast<const std::uint8_t*>(dump.data());
    const int lines = get_be16(bytes + lines_at), cols = get_be16(bytes + cols_at);
    const std::size_t line_bytes = 2 * static_cast<std::size_t>(cols);
    const int rows = std::min<int>(lines, curscr->lines);
    if (lines == 0 || cols == 0 || dump.size() < cells_at + rows * line_bytes) return nullptr;
    bool larger = lines > curscr->lines || cols > curscr->cols;
    WINDOW* window = larger ? newwin(curscr->lines, curscr->cols, 0, 0) : newwin(lines, cols, 0, 0);
    if (!window) return nullptr;

    const std::size_t count = static_cast<std::size_t>(lines) * static_cast<std::size_t>(cols);
    const bool has_letters = dump.size() >= cells_at + (2 + further_bytes) * count;
    for (int row = 0; row < rows; row++)
        for (int col = 0; col < std::min<int>(cols, window->cols); col++) {
            const std::size_t at = static_cast<std::size_t>(row * cols + col);
            cell& character = window->line[row][col] = get_be16(bytes + cells_at + 2 * at);
            if (!has_letters) continue;
            const std::uint8_t* const further = bytes + cells_at + 2 * count + further_bytes * at;
            character |= cell{get_be16(further)} << 48 | cell{get_be32(further + 2)} << 16;
        }
    return window;
}

int dump_screen(const char* path) {
    if (!curscr || curscr->clear_ok) return 0;  // it still shows what the shell has left there
    have_dump = true;
    // Never through a link that somebody has put in its place.
    const file_descriptor file(path, O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW, 0600);
    if (!file || fchmod(file.get(), 0600) != 0) return 0;
    if (!write_bytes(file, screen_image())) return 0;
    if (geteuid() != getuid() && fchown(file.get(), getuid(), getgid()) != 0) return 0;
    return 1;
}

int restore_screen(const char* path) {
    if (!curscr) return 0;
    WINDOW* window = read_dump(path);
    if (!window) {
        curscr->clear_ok = true;
        wrefresh(curscr);
        return 0;
    }
    bool background = !have_dump && !restwin;
    have_dump = true;
    overwrite(window, curscr);
    curscr->clear_ok = false;
    record_cursor(LINES - 1, 0);  // where the program before has left it
    // The terminal still shows the image, unless it changes screens whenever a program takes it.
    _screen_lost = cur_term->str("smcup") != nullptr;
    if (background) {
        restwin = window;
    } else {
        delwin(window);
    }
    return 1;
}

int erase_restore_screen(const char* path) {
    const file_descriptor file(path, O_RDWR);
    struct stat status;
    if (!file || fstat(file.get(), &status) != 0) return 0;
    std::vector<std::uint8_t> blank(1024);
    for (std::size_t i = 1; i < blank.size(); i += 2) blank[i] = 'X';
    off_t left = status.st_size - static_cast<off_t>(cells_at);
    if (left > 0 && lseek(file.get(), cells_at, SEEK_SET) < 0) return 0;
    for (; left > 0; left -= static_cast<off_t>(blank.size()))
        if (!write_bytes(file, {blank.data(), std::min<std::size_t>(left, blank.size())})) return 0;
    return 1;
}
