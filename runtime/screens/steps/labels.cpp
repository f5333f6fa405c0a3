/*
 * Turns a label's operand into text, cut at its first NUL.
 */
#include "runtime/screens/steps/labels.h"

#include "runtime/dispatch.h"

std::string eval_text(op_link operand, int width) {
    constexpr int longest = 511;
    if (operand == 0) return {};
    const std::string_view value = chain_text(operand);
    std::string text(value.substr(0, std::min<std::size_t>(value.find('\0'), longest)));
    // A text already wider than `width` gets no blanks.
    if (width > 0) text.append(std::max(std::min(width, longest) - buttonlen(text), 0), ' ');
    return text;
}
