#pragma once

#include <span>

#include "lib/site/message_texts.h"

extern const std::span<const message_text> runtime_texts;
