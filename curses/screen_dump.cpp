// Screen dumps: the file with which one program hands its screen image to another.
//
// "curses dump", lines and columns as 16-bit numbers, then the cells line by line, 16 bits each; all numbers
// big-endian.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "curses/internal.h"
#include "lib/bytes.h"

WINDOW* restwin = nullptr;

namespace {

constexpr std::string_view mark = "curses dump";
constexpr std::size_t lines_at = mark.size(), cols_at = lines_at + 2, cells_at = cols_at + 2;

bool have_dump = false;  // this process has written or restored one

struct dump_file {
    int descriptor;
    explicit dump_file(const char* path, int flags) : descriptor(open(path, flags | O_CLOEXEC, 0600)) {}
    ~dump_file() {
        if (descriptor >= 0) close(descriptor);
    }
    dump_file(const dump_file&) = delete;
    dump_file& operator=(const dump_file&) = delete;

    bool read_all(std::uint8_t* to, std::size_t size) {
        for (ssize_t count; size > 0; to += count, size -= count)
            if ((count = read(descriptor, to, size)) <= 0) return false;
        return true;
    }
    bool write_all(const std::uint8_t* from, std::size_t size) {
        for (ssize_t count; size > 0; from += count, size -= count)
            if ((count = write(descriptor, from, size)) <= 0) return false;
        return true;
    }
};

std::vector<std::uint8_t> screen_image() {
    std::vector<std::uint8_t> image(cells_at + 2 * curscr->cells.size());
    std::copy(mark.begin(), mark.end(), image.begin());
    put_be16(&image[lines_at], curscr->lines);
    put_be16(&image[cols_at], curscr->cols);
    std::uint8_t* to = &image[cells_at];
    for (const cell* line : curscr->line)
        for (int col = 0; col < curscr->cols; col++, to += 2) put_be16(to, line[col]);
    return image;
}

// Reads a dump into a window of its own size, or of the screen's when the dump is larger.
WINDOW* read_dump(const char* path) {
    dump_file file(path, O_RDONLY);
    std::uint8_t head[cells_at];
    if (file.descriptor < 0 || !file.read_all(head, sizeof head)) return nullptr;
    if (std::memcmp(head, mark.data(), mark.size()) != 0) return nullptr;
    int lines = get_be16(head + lines_at), cols = get_be16(head + cols_at);
    if (lines == 0 || cols == 0) return nullptr;
    bool larger = lines > curscr->lines || cols > curscr->cols;
    WINDOW* window = larger ? newwin(curscr->lines, curscr->cols, 0, 0) : newwin(lines, cols, 0, 0);
    if (!window) return nullptr;

    std::vector<std::uint8_t> cells(2 * static_cast<std::size_t>(cols));
    for (int row = 0; row < std::min<int>(lines, window->lines); row++) {
        if (!file.read_all(cells.data(), cells.size())) {
            delwin(window);
            return nullptr;
        }
        for (int col = 0; col < std::min<int>(cols, window->cols); col++)
            window->line[row][col] = get_be16(&cells[2 * static_cast<std::size_t>(col)]);
    }
    return window;
}

}  // namespace

int dump_screen(const char* path) {
    if (!curscr) return 0;
    have_dump = true;
    // Never through a link that somebody has put in its place.
    dump_file file(path, O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW);
    if (file.descriptor < 0 || fchmod(file.descriptor, 0600) != 0) return 0;
    std::vector<std::uint8_t> image = screen_image();
    if (!file.write_all(image.data(), image.size())) return 0;
    if (geteuid() != getuid() && fchown(file.descriptor, getuid(), getgid()) != 0) return 0;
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
    dump_file file(path, O_RDWR);
    struct stat status;
    if (file.descriptor < 0 || fstat(file.descriptor, &status) != 0) return 0;
    std::vector<std::uint8_t> blank(1024);
    for (std::size_t i = 1; i < blank.size(); i += 2) blank[i] = 'X';
    off_t left = status.st_size - static_cast<off_t>(cells_at);
    if (left > 0 && lseek(file.descriptor, cells_at, SEEK_SET) < 0) return 0;
    for (; left > 0; left -= static_cast<off_t>(blank.size()))
        if (!file.write_all(blank.data(), std::min<std::size_t>(left, blank.size()))) return 0;
    return 1;
}
