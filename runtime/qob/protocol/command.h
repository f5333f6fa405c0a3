// A request of the broker, "api-list (program="shop")", and its reply, "status=0 (api[0]="price")".
#pragma once

#include <string>
#include <string_view>

#include "runtime/qob/protocol/properties.h"

inline constexpr std::string_view qob_first_version = "1.0", qob_own_version = "1.1";

struct ZorAPICommand {
    bool is_call = false;  // the line has the word "call" before the name
    std::string name;
    ZorAPIProperties request;

    int status = 0;
    std::string message;
    ZorAPIProperties response;
};

bool ZorAPICommand_SetRequestLine(ZorAPICommand& command, std::string_view line);  // false for an empty one
std::string ZorAPICommand_GetResponseLine(const ZorAPICommand& command);           // with its line feed

// The whole reply line to a request that has failed.
std::string refusal(std::string_view message, int status = -1);
