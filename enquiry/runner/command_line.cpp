// The command line of zorsql: clusters of option letters, the enquiry, and the enquiry's own arguments.
#include <cctype>
#include <optional>

#include "enquiry/runner/run.h"
#include "enquiry/runner/runner_texts.h"
#include "lib/program_hooks.h"

namespace {

// The words not yet used. next() looks without taking and gives an empty text at the end, so
// callers can test it without asking whether a word is left.
struct word_list {
    const std::vector<std::string>& words;
    std::size_t at = 0;

    std::string_view next() const { return at < words.size() ? words[at] : std::string_view(); }
    bool take(std::string& value) {
        if (at == words.size()) return false;
        value = words[at++];
        return true;
    }
};

}  // namespace

static void send_to(destination to) {
    run.to = to;
    run.ask_to_screen = false;
}

// Output that nobody watches: no pauses, and no handing over to batch, since this run is already
// the unattended one.
static void run_unattended(destination to) {
    send_to(to);
    _batched = 1;
    run.no_pause = true;
    run.send_to_batch = false;
}

static bool html_option(html_form form, word_list& rest) {
    run_unattended(destination::spool_file);
    run.html = form;
    if (!rest.take(run.html_file)) return false;
    // The format file is optional, but once -f stands directly behind the output file its name
    // must follow.
    if (rest.next() != "-f") return true;
    ++rest.at;
    return rest.take(run.html_format_file);
}

static bool take_option(char letter, word_list& rest) {
    // Upper and lower case differ only for h. Since e and l are matched here and not below, -E and
    // -L are refused, while -D means the same as -d.
    switch (letter) {
        case 'e': run_unattended(destination::bars_on_output); return true;
        case 'l': run_unattended(destination::commas_on_output); return true;
        case 'h': return html_option(html_form::plain, rest);
        case 'H': return html_option(html_form::table, rest);
        default: break;
    }
    switch (std::tolower(static_cast<unsigned char>(letter))) {
        case 'b':
            run_unattended(destination::spool_file);
            // A number behind -b is passed over without being used.
            if (!rest.next().empty() && rest.next().find_first_not_of("0123456789") == std::string::npos)
                ++rest.at;
            return true;
        // A check also does what s and n do: it goes to the screen and not to batch.
        case 'c': run.check_only = run.develop_mode = true; [[fallthrough]];
        case 's': send_to(destination::screen); [[fallthrough]];
        case 'n': run.send_to_batch = false; return true;
        case 'd': run.develop_mode = true; return true;
        case 'a': return rest.take(run.authors);
        case 'f': return rest.take(run.display_name);
        case 'p': run.no_pause = true; [[fallthrough]];
        case 'r': send_to(destination::spool_file); return true;
        case 'x':
            run.is_debug = true;
            run.send_to_batch = false;
            return true;
        default: return false;
    }
}

bool read_command_line(const std::vector<std::string>& words) {
    word_list rest{words};
    // The position moves past the cluster before its letters are read, so values come from the
    // words behind it, in the order of the letters: -af X Y gives X to `authors` and Y to
    // `display_name`.
    while (rest.next().starts_with('-'))
        for (const char letter : words[rest.at++].substr(1))
            if (!take_option(letter, rest)) return false;
    if (!rest.take(run.filename)) return false;
    run.arguments.assign(words.begin() + static_cast<std::ptrdiff_t>(rest.at), words.end());
    // Decided after the last option, so that -de and -ed come to the same.
    if (run.is_filter()) run.develop_mode = false;
    return true;
}

void show_enquiry_usage() {
    for (const char* more :
         {"", " [-[H|h] output-file-name]", " [-[H|h] output-file-name] [-f html_format_file]"})
        dispmsg("%s: %s [-elsrdcb]%s %s.enq [args]", text_of(runner_text::usage), run.whoami.c_str(), more,
                text_of(runner_text::usage_file));
    end_enquiry(-1);
}
