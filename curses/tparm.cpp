// Parameterised terminal capabilities: expansion into the bytes to send, and sending with padding delays.
#include <algorithm>
#include <array>
#include <cstring>

#include "curses/terminfo.h"

// The line's speed code, an index into do_delay's table. gettmode sets it, and a code outside 1 to
// 14 means no padding.
int ospeed = 0;
// The character that do_delay sends as padding.
char PC = 0;

namespace {

constexpr std::size_t stack_size = 47;

// One expansion: the format's position, the value stack and the variables. Values wrap around like the
// machine's integers, whatever a description asks for.
struct expansion {
    std::string_view format;
    std::array<int, 9> parameters{};
    std::array<int, 26> variables{};
    std::vector<int> stack{};
    std::string output{};

    // A value that finds the stack full is dropped without notice. The cast keeps the low bits,
    // which gives the wrap-around.
    void push(std::int64_t value) {
        if (stack.size() < stack_size) stack.push_back(static_cast<int>(value));
    }
    // An empty stack yields 0, so a faulty description can't underflow it. The 64-bit result lets
    // callers add or multiply two values without overflow.
    std::int64_t pop() {
        if (stack.empty()) return 0;
        int value = stack.back();
        stack.pop_back();
        return value;
    }
    // Past the end this gives a zero character, so callers can look ahead without checking the
    // length.
    char peek(std::size_t at = 0) const { return at < format.size() ? format[at] : '\0'; }
    // The limit matters because remove_prefix is undefined beyond the end of the view.
    void skip(std::size_t count = 1) { format.remove_prefix(std::min(count, format.size())); }

    // Negative values become 0. Higher digits are cut off: 7 gives "07", 123 gives "123" even in
    // the two-digit form, and 1234 gives "234".
    void put_digits(std::int64_t value, bool three) {
        value = std::max<std::int64_t>(value, 0);
        if (three || value > 99) output += static_cast<char>('0' + value / 100 % 10);
        output += static_cast<char>('0' + value / 10 % 10);
        output += static_cast<char>('0' + value % 10);
    }

    // Goes on behind the %; of this condition, or behind its %e when one is allowed.
    void skip_branch(bool stop_at_else) {
        for (int depth = 0; !format.empty();) {
            char first = peek(), second = peek(1);
            // A '%' goes together with its code, so the second half of "%%" isn't taken for the
            // start of another command.
            skip(first == '%' ? 2 : 1);
            if (first != '%') continue;
            if (second == '?') depth++;
            // The count drops at each %; and the one met at depth 0 closes our own condition. An
            // inner %e is passed over because depth is above 0 there.
            if (second == ';' && depth-- == 0) return;
            if (second == 'e' && depth == 0 && stop_at_else) return;
        }
    }

    // The forms %2d, %02d, %3d and %03d; `code` is the character after the '%'.
    bool fixed_width(char code) {
        // Behind '0' the width is still unread and the 'd' is one further on. Nothing is consumed
        // before the form is certain, so a mismatch such as "%2x" comes out as "2x".
        char width = code == '0' ? peek() : code;
        std::size_t length = code == '0' ? 2 : 1;
        if ((width != '2' && width != '3') || peek(length - 1) != 'd') return false;
        skip(length);
        put_digits(pop(), width == '3');
        return true;
    }

    void binary(char code) {
        // The right operand was pushed last, so it comes off first: %p1%{10}%/ with 47 gives 47 /
        // 10 = 4.
        std::int64_t b = pop(), a = pop();
        switch (code) {
            case '+': push(a + b); break;
            case '-': push(a - b); break;
            case '*': push(a * b); break;
            // Division by zero gives 0 instead of a trap. In 64 bits the smallest int divided by
            // -1 is fine too, and push wraps it.
            case '/': push(b ? a / b : 0); break;
            case 'm': push(b ? a % b : 0); break;
            case '&': push(a & b); break;
            case '|': push(a | b); break;
            case '^': push(a ^ b); break;
            case '=': push(a == b); break;
            case '<': push(a < b); break;
            case '>': push(a > b); break;
        }
    }

    void push_number() {
        // Unsigned, so that too many digits wrap instead of overflowing. "%{}" pushes 0, and a
        // missing '}' is tolerated.
        unsigned value = 0;
        for (; peek() >= '0' && peek() <= '9'; skip()) value = value * 10 + (peek() - '0');
        if (peek() == '}') skip();
        push(static_cast<int>(value));
    }

    void command(char code) {
        // Characters below 'a', and the zero at the end of the format, wrap to huge numbers, so
        // one comparison with the array's size rejects both sides.
        std::size_t variable = static_cast<unsigned char>(peek()) - std::size_t{'a'};
        switch (code) {
            case 'd': output += std::to_string(pop()); return;
            case 'c': {
                char byte = static_cast<char>(pop());
                // A zero byte would end the string for tputs, so 0x80 goes out in its place.
                output += byte ? byte : '\x80';
                return;
            }
            case 'p':
                // Leaving the switch prints the code itself and leaves the next character unread:
                // "%p0" gives "p0".
                if (peek() < '1' || peek() > '9') break;
                push(parameters[peek() - '1']);
                skip();
                return;
            case 'P':
            case 'g':
                if (variable >= variables.size()) break;
                if (code == 'P') variables[variable] = static_cast<int>(pop());
                if (code == 'g') push(variables[variable]);
                skip();
                return;
            case '\'':
                push(static_cast<unsigned char>(peek()));
                skip(peek(1) == '\'' ? 2 : 1);
                return;
            case '{': push_number(); return;
            case '!': push(!pop()); return;
            case '~': push(~pop()); return;
            case 'i':
                parameters[0]++;
                parameters[1]++;
                return;
            case '?':
            case ';': return;
            case 't':
                // Zero moves on to the text behind the matching %e, or behind %; when there is no
                // else part.
                if (!pop()) skip_branch(true);
                return;
            // Reaching %e while expanding means that the branch before it has just been carried
            // out, so the rest of the condition is skipped.
            case 'e': skip_branch(false); return;
            default:
                if (std::strchr("+-*/m&|^=<>", code)) return binary(code);
                if (fixed_width(code)) return;
        }
        // Unknown codes stand for themselves, which is also how "%%" becomes "%".
        output += code;
    }
};

}  // namespace

// Reads a padding marker behind "$<": tenths of milliseconds for all lines, or -1 when it isn't one.
static int read_padding(const char*& at, int affected_lines) {
    const char* next = at;
    int delay = 0;
    auto digit = [&next] { return *next >= '0' && *next <= '9'; };
    if (!digit()) return -1;
    // The cap keeps the later products within an int: at most 100,000 * 10 + 9 tenths, times 1000
    // lines.
    for (; digit(); next++) delay = std::min(delay * 10 + (*next - '0'), 100'000);
    delay *= 10;
    if (*next == '.') {
        next++;
        // One decimal counts and further ones are read over: "2.57" gives 25 tenths.
        if (digit()) delay += *next - '0';
        while (digit()) next++;
    }
    if (*next == '*') {
        delay *= std::clamp(affected_lines, 0, 1000);
        next++;
    }
    if (*next != '>') return -1;
    // The caller's position moves only on success, so a rejected marker can still be sent as text.
    at = next + 1;
    return delay;
}

std::string tparm(std::string_view format, std::initializer_list<int> parameters) {
    expansion run{.format = format};
    // Parameters beyond the ninth are ignored, and those not given stay 0.
    std::copy_n(parameters.begin(), std::min(parameters.size(), run.parameters.size()),
                run.parameters.begin());
    while (!run.format.empty()) {
        char character = run.peek();
        run.skip();
        if (character != '%') {
            run.output += character;
        } else if (!run.format.empty()) {
            char code = run.peek();
            run.skip();
            run.command(code);
        }
    }
    return std::move(run.output);
}

// The buffer needs at least one byte, for the terminator. Longer text is cut to fit.
char* tparmb(std::span<char> buffer, std::string_view format, std::initializer_list<int> parameters) {
    std::string text = tparm(format, parameters);
    std::size_t length = std::min(text.size(), buffer.size() - 1);
    *std::copy_n(text.begin(), length, buffer.begin()) = '\0';
    return buffer.data();
}

void tputs(const char* string, int affected_lines, int (*output)(int)) {
    if (!string) return;
    while (*string) {
        if (string[0] == '$' && string[1] == '<') {
            const char* marker = string + 2;
            int delay = read_padding(marker, affected_lines);
            if (delay >= 0) {
                do_delay(delay, output);
                string = marker;
                continue;
            }
        }
        // Through unsigned char, bytes above 127 reach the callback as positive numbers.
        output(static_cast<unsigned char>(*string++));
    }
}

void do_delay(int tenths_of_milliseconds, int (*output)(int)) {
    // Tenths of a millisecond that one character takes, by the line's speed code.
    constexpr std::array tenths = {0, 2000, 1333, 909, 743, 666, 500, 333, 166, 83, 55, 41, 20, 10, 5};
    // This also keeps the table's zero entry from becoming a divisor.
    if (tenths_of_milliseconds <= 0 || ospeed < 1 || ospeed >= static_cast<int>(tenths.size())) return;
    // Rounds to the nearest character. At speed code 13 one takes 10 tenths, so 150 tenths give
    // 155 / 10 = 15 characters, and 4 tenths give none.
    int count = (tenths_of_milliseconds + tenths[ospeed] / 2) / tenths[ospeed];
    while (count-- > 0) output(PC);
}
