/*
 * Brings messages and questions to the user and makes small pieces of text for them. The same call
 * serves both ways of running: in batch mode a message is a line on the standard error, otherwise
 * a box on the screen.
 */
#include "printmgr/texts.h"

#include <unistd.h>

#include <cstdio>

#include "curses/curses.h"
#include "display/widgets/dialogs.h"
#include "lib/program_hooks.h"
#include "lib/terminal_text.h"
#include "lib/text.h"

void mess_str(const std::string& text) {
    if (_no_output) return;
    if (_batched)  // titles are other users'
        std::fprintf(stderr, "%s\n", (isatty(STDERR_FILENO) ? terminal_text(text) : text).c_str());
    else
        message_box(text_of(txt::prog_title), text);
}

void show_progress(const std::string& text) {
    // In batch mode progress is an ordinary line, so a caller that repeats it in a loop prints it
    // again each time.
    if (_batched) return mess_str(text);
    info_str(text);
    disp_flush();
}

bool user_confirms(txt question) {
    constexpr int yes_button = 0, no_button = 1;
    // Any result but the yes button counts as a refusal.
    return yes_no_box(text_of(txt::prog_title), no_button, text_of(question)) == yes_button;
}

std::string in_quotes(std::string_view name) {
    return '\'' + std::string(name) + '\'';
}

std::string errno_note(int error) {
    return text_format("(%s=%d)", text_of(txt::errno_word), error);
}

std::string time_text(std::time_t when) {
    std::tm parts{};
    char text[64] = "";
    // The text stays empty if the time can't be converted.
    if (localtime_r(&when, &parts)) std::strftime(text, sizeof text, "%a %b %e %H:%M:%S %Y", &parts);
    return text;
}

std::string no_form_name() {
    return '<' + phrase(txt::none) + '>';
}

void tell_count(int done, txt what_was_done, int not_owned, txt what_was_not) {
    mess(done, done == 1 ? txt::report_word : txt::reports_word, what_was_done);
    if (not_owned > 0) mess(not_owned, what_was_not);
}

std::vector<std::string> words_of(std::string_view text, std::string_view separators) {
    // The last word is the one being built. Blanks and control characters separate too, and
    // separators in a row make no empty words: "a:, b" gives "a" and "b".
    std::vector<std::string> words(1);
    for (const char byte : text) {
        if (static_cast<unsigned char>(byte) > ' ' && separators.find(byte) == std::string_view::npos)
            words.back() += byte;
        else if (!words.back().empty())
            words.emplace_back();
    }
    // Removes the word begun after a final separator, or the first one if the text had none, so
    // empty text gives no words.
    if (words.back().empty()) words.pop_back();
    return words;
}
