/*
 * Splits a request line into the word "call", a name and a list of properties, and writes reply
 * lines; refusal builds a failed reply through the same writer.
 */
#include "runtime/qob/protocol/command.h"

#include "lib/text.h"

static std::string_view take_word(std::string_view& line) {
    skip_blanks(line);
    return take_until(line, " \t(");
}

bool ZorAPICommand_SetRequestLine(ZorAPICommand& command, std::string_view line) {
    if (line.empty()) return false;
    command.name = take_word(line);
    // The word "call" counts only when something follows it; alone on the line it is the name
    // itself.
    command.is_call = !line.empty() && same_word(command.name, "call");
    if (command.is_call) command.name = take_word(line);
    skip_blanks(line);
    // The list reaches to the matching bracket, so a value may contain balanced brackets: "call
    // price (a=f(1))" gives a the value f(1).
    if (const auto list = embraced(line, '(', ')'))
        ZorAPIProperties_AddElementsFromString(command.request, *list);
    else if (!line.empty() && line[0] != '(')
        command.name = strip_trail(line);
    return true;
}

std::string ZorAPICommand_GetResponseLine(const ZorAPICommand& command) {
    std::string line = "status=" + std::to_string(command.status);
    if (!command.message.empty()) line += ",message=" + in_double_quotes(command.message);
    if (!command.response.empty()) line += " (" + ZorAPIProperties_ToString(command.response, ", ") + ')';
    return line + '\n';
}

std::string refusal(std::string_view message, int status) {
    ZorAPICommand reply;
    reply.status = status;
    reply.message = message;
    return ZorAPICommand_GetResponseLine(reply);
}
