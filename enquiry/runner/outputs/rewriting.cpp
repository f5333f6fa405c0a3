// The text of an enquiry with the user's answers in place of its INPUTs. Everything else stays as it was
// written, so pictures, dates and parameters mean in the queue what they meant here.
#include <algorithm>
#include <sstream>

#include "enquiry/runner/outputs/batch_queue.h"
#include "language/scanner.h"

namespace {

struct text_place {
    std::size_t line, column;
};
struct text_range {
    text_place from, to;
};

}  // namespace

// Without the preprocessor's line marks, so that the scanner's line numbers count these lines.
static std::vector<std::string> lines_of(const std::string& text) {
    std::vector<std::string> lines;
    std::istringstream stream(text);
    for (std::string line; std::getline(stream, line);)
        if (!line.starts_with('#')) lines.push_back(line + '\n');
    return lines;
}

static std::string joined(const std::vector<std::string>& lines) {
    std::string text;
    for (const std::string& line : lines) text += line;
    return text;
}

static word_id next_word() {
    gwflag = 0;
    return getword();
}

static text_place place_at(int column) {
    return {static_cast<std::size_t>(lineno - 1), static_cast<std::size_t>(column)};
}

// An INPUT ends with its prompt, which is the first string that is not its help text.
static bool skip_to_prompt() {
    for (bool is_help = false; next_word() != w_end;) {
        if (wordid == w_string && !is_help) return true;
        is_help = wordid == kw_help || (is_help && wordid == kw_is);
    }
    return false;
}

static std::vector<text_range> find_inputs(const std::vector<std::string>& lines) {
    std::vector<text_range> inputs;
    open_text({}, joined(lines));
    while (next_word() != w_end && wordid != kw_format) {
        if (wordid != kw_input) continue;
        const text_place from = place_at(word_column);
        if (skip_to_prompt()) inputs.push_back({from, place_at(word_end)});
    }
    close_spec(0);
    return inputs;
}

// A text that no literal can hold, or that the preprocessor might change, becomes an argument.
static std::string sub_op_input(const input_answer& answer, std::vector<std::string>& arguments) {
    if (answer.is_numeric) return answer.text;
    const std::string& text = answer.text;
    const char quote = text.find('"') == text.npos ? '"' : '\'';
    const auto is_awkward = [&](char c) {
        return c == quote || c == '\\' || static_cast<unsigned char>(c) < ' ';
    };
    if (!text.empty() && std::ranges::none_of(text, is_awkward)) return quote + text + quote;
    arguments.push_back(text);
    return '$' + std::to_string(arguments.size());
}

static void replace(std::vector<std::string>& lines, const text_range& range, const std::string& value) {
    const auto& [from, to] = range;
    const std::string rest = lines[to.line].substr(to.column);
    lines[from.line].replace(from.column, std::string::npos, value);
    if (to.line != from.line) lines[from.line] += '\n';
    for (std::size_t line = from.line + 1; line <= to.line; ++line) lines[line] = line < to.line ? "\n" : "";
    lines[to.line] += rest;
}

std::string rewrite_query(const std::string& text, const std::vector<input_answer>& answers,
                          std::vector<std::string>& arguments) {
    std::vector<std::string> lines = lines_of(text), values;
    const std::vector<text_range> inputs = find_inputs(lines);
    for (const input_answer& answer : answers) values.push_back(sub_op_input(answer, arguments));
    // From the end, so that the places before it stay true.
    for (std::size_t i = std::min(inputs.size(), values.size()); i-- > 0;)
        replace(lines, inputs[i], values[i]);
    return joined(lines);
}
