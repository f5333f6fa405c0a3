/*
 * Replaces what a terminal would obey by '?', judging bytes by the locale and by the mode of the
 * data. terminal_text does this for one piece of text, and terminal_lines calls it for the pieces
 * between line ends. print_plainly puts streams in place of stdout and stderr whose output passes
 * through terminal_lines before it reaches the descriptor.
 */
#include "lib/terminal_text.h"

#include <sys/types.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>

#include "lib/descriptor.h"
#include "lib/letter_case.h"
#include "lib/letters.h"
#include "lib/site/paths.h"
#include "lib/site/settings.h"
#include "lib/text_direction.h"

bool terminal_is_utf8() {
    for (const char* name : {"LC_ALL", "LC_CTYPE", "LANG"}) {
        const std::string locale = lower_case(environment_text(name));
        // The first variable that is not empty decides alone: with LC_ALL=C, a LANG of de_DE.UTF-8
        // no longer counts.
        if (!locale.empty()) return locale.find("utf-8") != locale.npos || locale.find("utf8") != locale.npos;
    }
    return false;
}

std::string data_from_utf8(std::string_view text) {
    if (_multi_byte_data != 'S') return std::string(text);
    std::string data;
    while (!text.empty()) {
        const coded_letter letter = first_utf8_letter(text);
        append_data(data, letter.code);
        // The loop ends only because each letter takes at least one byte off the text.
        text.remove_prefix(letter.bytes);
    }
    return data;
}

static bool shows_utf8() {
    return _multi_byte_data == 'M' || terminal_is_utf8();
}

std::string terminal_text(std::string_view text) {
    const auto is_high_control = [](unsigned char byte) { return byte >= 0x80 && byte < 0xA0; };
    const bool is_utf8 = shows_utf8();
    std::string shown;
    for (std::size_t at = 0; at < text.size(); ++at) {
        const auto byte = static_cast<unsigned char>(text[at]);
        if (is_utf8 && byte >= 0x80)
            if (const coded_letter letter = first_utf8_letter(text.substr(at));
                turns_direction(letter.code)) {
                shown += '?';
                // One '?' stands for the whole letter. U+202E has three bytes, so this skips two
                // and the loop's own step the third.
                at += letter.bytes - 1;
                continue;
            }
        // The second byte may begin the next text.
        const bool begins_control = byte == 0xC2 && (at + 1 == text.size() || is_high_control(text[at + 1]));
        // In UTF-8 a byte from 0x80 to 0x9F can be the later part of a letter, as in C3 9F, so
        // there only the pair that begins with C2 counts.
        const bool is_obeyed = byte < ' ' || byte == 0x7F ||
                               (is_utf8 ? begins_control : is_high_control(byte) && _multi_byte_data != 'D');
        shown += is_obeyed ? '?' : text[at];
        // Skips the second byte of the pair, so C2 9B gives one '?'. After a C2 at the very end,
        // `at` passes the size, which the loop's `<` allows for.
        at += is_utf8 && begins_control;
    }
    return shown;
}

std::string terminal_lines(std::string_view text) {
    constexpr std::string_view of_lines = "\n\r\t\f";
    std::string shown;
    while (!text.empty()) {
        const std::size_t words = std::min(text.find_first_of(of_lines), text.size());
        // Never 0 for a text that is not empty: if `words` is 0, the text starts with a line
        // character and `end` lies behind it. So each round removes something.
        const std::size_t end = std::min(text.find_first_not_of(of_lines, words), text.size());
        shown.append(terminal_text(text.substr(0, words))).append(text.substr(words, end - words));
        text.remove_prefix(end);
    }
    return shown;
}

// A control character of two bytes may come in two blocks: its first byte, which ends no text, waits for the
// second.
template <int file>
static ssize_t write_plainly(void*, const char* bytes, std::size_t count) {
    // Each value of `file` has its own copy of this function and so its own flag; a byte held back
    // for stdout can't turn up on stderr.
    static bool is_waiting = false;
    std::string text = is_waiting ? "\xC2" : "";
    text.append(bytes, count);
    // Without the wait, a C2 at the end of a block would become '?' and the 9B or A3 that starts
    // the next block would go out alone.
    is_waiting = shows_utf8() && text.ends_with('\xC2');
    if (is_waiting) text.pop_back();
    // The stream wants to know how many of its own bytes were taken, not how many were written,
    // which differs when pairs shrink to '?'. 0 reports an error.
    return write_all(file, terminal_lines(text)) ? static_cast<ssize_t>(count) : 0;
}

template <int file>
static void make_plain(std::FILE*& stream, int buffering) {
    // Files and pipes keep the original stream and get their bytes unchanged.
    if (!isatty(file)) return;
    std::FILE* const plain = fopencookie(
        nullptr, "w", {.read = nullptr, .write = write_plainly<file>, .seek = nullptr, .close = nullptr});
    if (!plain) return;
    std::setvbuf(plain, nullptr, buffering, BUFSIZ);
    stream = plain;
}

void print_plainly() {
    // The new stream writes straight to the descriptor, so text still buffered in the old one must
    // go out first to keep its place.
    std::fflush(stdout);
    make_plain<STDOUT_FILENO>(stdout, _IOLBF);
    make_plain<STDERR_FILENO>(stderr, _IONBF);
}
