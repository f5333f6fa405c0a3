// zorwrite [-a]: a conversation with a user at another terminal, or with -a one line to all of them. A
// session whose user accepts a call starts this program too, which then answers.
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <deque>
#include <utility>

#include "display/backend.h"
#include "display/display.h"
#include "display/process/notifications.h"
#include "lib/ascii.h"
#include "lib/character_columns.h"
#include "lib/program_hooks.h"
#include "lib/site/settings.h"
#include "lib/site/user_registration.h"
#include "lib/standard_files.h"
#include "lib/text.h"
#include "mail/talk/call.h"
#include "spool/user_interface.h"

// The question and the conversation can share row 2, because show_title clears the window between
// them.
constexpr int title_row = 0, question_row = 2, first_line_row = 2;
constexpr std::chrono::seconds time_to_answer{20};
constexpr std::size_t longest_name = 32;

// Not local, so that the end of the program hangs up, wherever it comes.
static std::vector<std::unique_ptr<call>> calls;

// main makes this the tidy_up hook. Hanging up comes first and may take up to three seconds for a
// call whose other end is still reading.
static void end_program(int status) {
    calls.clear();
    end_utab();
    std::exit(status);
}

// The calls go before the message is shown, so no request is left waiting at the other session
// meanwhile.
[[noreturn]] static void fail(const std::string& text) {
    calls.clear();
    message_str(text);
    tidy_up(EXIT_FAILURE);
}

static void show_title(const std::string& title) {
    disp_clear(std_win);
    disp_text(std_win, di_fld_reverse, title_row, 0, title);
}

// Without an answer the program ends.
static std::string ask(std::string_view question, std::size_t longest) {
    // The field is measured in columns but longest in bytes, and a UTF-8 letter takes up to four.
    // A name field of 32 columns thus gets a buffer of 129 bytes; 32 letters of two bytes fit the
    // field, but their 64 bytes are over the limit, so the loop reports it and asks again with the
    // text kept.
    constexpr std::size_t longest_letter = 4;
    const int col = static_cast<int>(question.size()) + 1;
    const int width = std::min(static_cast<int>(longest), std_win->width - col - 1);
    disp_text(std_win, di_fld_dim, question_row, 0, question);
    for (std::string text;;
         message("A line has room for %zu bytes, and this one has %zu", longest, text.size())) {
        text.resize(static_cast<std::size_t>(width) * longest_letter + 1);
        const int length = di_input_ex(std_win, 0, question_row, col, text, width, di_in_by_columns);
        // A negative length counts as empty input, which ends the program just as a blank answer
        // does.
        text = trimmed(std::string_view(text).substr(0, static_cast<std::size_t>(std::max(length, 0))));
        if (text.empty()) tidy_up(EXIT_SUCCESS);
        if (text.size() <= longest) return text;
    }
}

// A queue can't be waited for together with the keyboard, so no wait for a key lasts longer than a second.
static int key_or_tick() {
    temp_timeout = 1;
    return di_input_char(std_win);
}

// False when the time is over first, or the user cancels.
template <class Condition>
static bool wait_until(Condition done) {
    // The condition is tested once more after the last wait, so an answer that comes in the final
    // second still counts. Other keys than Cancel only bring the next test forward.
    const auto deadline = std::chrono::steady_clock::now() + time_to_answer;
    while (!done())
        if (std::chrono::steady_clock::now() >= deadline || key_or_tick() == di_key_cancel) return false;
    return true;
}

// --- the conversation ---

static int typing_row() {
    return std_win->height - 1;
}

namespace {

// What has been said, as far as the screen has room.
class transcript {
  public:
    void add(const std::string& speaker, const std::string& line) {
        const std::size_t width = std_win->width - 1;
        // Control characters become blanks, so that a partner's line can't disturb the screen. The
        // loop then cuts the text into rows by columns, and drops from rest the bytes each row
        // took.
        std::string text = speaker + ": " + line;
        std::ranges::replace_if(text, is_below_blank, ' ');
        for (std::string_view rest = text; !rest.empty(); rest.remove_prefix(rows.back().size()))
            rows.emplace_back(text_in_columns(rest, width));
        while (std::ssize(rows) > std::max(typing_row() - 1 - first_line_row, 1)) rows.pop_front();
        // In a window of 24 lines the typing row is 23, so at most 20 rows are kept. They fill
        // rows 2 to 21, and row 22 stays free.
        int row = first_line_row;
        for (const std::string& shown : rows)
            disp_text_sz(std_win, 0, row++, 0, shown, static_cast<int>(width));
    }

  private:
    // Rows of the screen, not messages: a long line takes several, and the oldest go first.
    std::deque<std::string> rows;
};

}  // namespace

// False when the user ends the conversation.
static bool take_key(const call& line, std::string& typed, utf8_reader& reader, transcript& said) {
    // Two columns go to the prompt and one to the cursor. With 80 columns 77 can be typed, and the
    // cursor then stands in the last one, 79.
    const int width = std_win->width - 3;
    disp_text_sz(std_win, 0, typing_row(), 0, "> " + typed, width + 2);
    di_cursor_pos(std_win, typing_row(), text_columns(typed) + 2);
    const int key = key_or_tick();
    // typed is emptied only once the line is in the queue.
    if (key == di_key_enter && line.say(typed)) {
        said.add(user_name, std::exchange(typed, {}));
    } else if ((key == di_key_left || key == di_key_backspace) && !typed.empty()) {
        while (typed.size() > 1 && continues_character(typed.back())) typed.pop_back();
        // The loop took the bytes that continue a UTF-8 letter, and this takes its first: for é,
        // A9 goes there and C3 here.
        typed.pop_back();
    } else if (key >= ' ') {
        // The reader outlives this call, since a letter of several bytes can arrive over several
        // keys. The result must fit both the message, in bytes, and the row, in columns.
        const std::string longer = typed + completed_letters(reader, static_cast<char>(key));
        if (longer.size() <= longest_conv_text && text_columns(longer) <= width)
            typed = longer;
        else
            disp_beep();
    } else if (key != di_key_timeout && key != di_key_cancel) {
        disp_beep();
    }
    return key != di_key_cancel;
}

static void converse(call& line) {
    // A copy, because clearing calls below destroys the call that line refers to, and the name is
    // still needed after that.
    const std::string partner = line.partner();
    show_title("Conversation with " + partner + " - Cancel ends it");
    transcript said;
    bool ended = false;
    utf8_reader reader;
    for (std::string typed;;) {
        // Asked before the lines are read: once the end is seen, all that the partner said before
        // it is already in the queue and gets shown. The other way round, a line that came in
        // between would be lost.
        ended = line.has_ended();
        while (const auto heard = line.next_line()) said.add(partner, *heard);
        if (ended || !take_key(line, typed, reader, said)) break;
    }
    calls.clear();
    if (!ended) return;
    // On the message line, since a box would hide the last words.
    info_str(partner + " has ended the conversation");
    disp_refresh(std_win);
    press_return(nullptr);
}

static void call_a_user() {
    show_title("Conversation");
    const std::string user = get_full_name(ask("User to talk to:", longest_name));
    bool is_there = false;
    std::string other_caller;
    for (const utab_entry& session : other_terminal_sessions()) {
        // A user may have several sessions. They are tried in the table's order until one can be
        // rung, and the rest are passed over.
        if (session.user != user || !calls.empty()) continue;
        is_there = true;
        if (auto made = call::ring(session, user_name)) calls.push_back(std::move(made));
        // Only the first caller found is remembered, to tell the user who has the line.
        if (calls.empty() && other_caller.empty()) other_caller = call::caller_of(session);
    }
    if (calls.empty() && !other_caller.empty())
        fail(user + " can't be called now: " + other_caller + " has the line");
    if (calls.empty())
        fail(user + (is_there ? " can't be called now" : " is not working at another terminal"));
    disp_text(std_win, 0, question_row + 2, 0, "Waiting for " + user + " to answer");
    std::optional<bool> accepted;
    // Reading the answer takes it from the queue, so the lambda stores it outside: false is a
    // refusal, and nothing means that no answer came.
    if (!wait_until([&] { return (accepted = calls.front()->accepted()).has_value(); }))
        fail(user + " has not answered");
    if (!*accepted) fail(user + " has refused the conversation");
    converse(*calls.front());
}

static void tell_everybody() {
    show_title("Notice to all users");
    // One byte less than a message holds, to leave room for the mark by which answer() tells a
    // notice from a call.
    const std::string notice = conv_notice_mark + ask("Notice:", longest_conv_text - 1);
    for (const utab_entry& session : other_terminal_sessions())
        if (auto made = call::ring(session, notice)) calls.push_back(std::move(made));
    if (calls.empty()) fail("Nobody is working at another terminal");
    const std::size_t rung = calls.size();
    const bool all_have_it = wait_until([] {
        // Dropping a call whose notice was read removes its queue without a wait, as nobody is
        // talking.
        std::erase_if(calls, [](const auto& one) { return one->request_was_read(); });
        return calls.empty();
    });
    // What remains in calls wasn't read: with 5 rung and 2 left, the text says 3 of 5. It is built
    // before fail clears calls and so withdraws the unread notices.
    if (!all_have_it)
        fail(text_format("The notice has reached %zu of %zu sessions", rung - calls.size(), rung));
}

int main(int argc, char** argv) {
    fill_standard_files();
    const bool to_all = argc == 2 && std::string_view(argv[1]) == "-a";
    if (argc > 1 && !to_all) {
        std::fputs("Usage: zorwrite [-a]\n", stderr);
        return EXIT_FAILURE;
    }
    // Set before the display starts, so that leaving through tidy_up hangs up from then on.
    hooks.tidy_up = end_program;
    install_user_interface();
    zor_ctrl();
    zor_user();
    init_disp_int();
    if (!di_get_std_win()) return EXIT_FAILURE;
    zor_utab("zorwrite", "");
    if (to_all) {
        tell_everybody();
    } else if (auto answered = call::answer()) {
        calls.push_back(std::move(answered));
        converse(*calls.front());
    } else {
        // Also reached when answer() found only a notice and has shown it.
        call_a_user();
    }
    tidy_up(EXIT_SUCCESS);
}
