// The first step of the walker: all words of the line store, and where its conditional lines are.
#pragma once

#include "painter/common/text/walker.h"

namespace painter {

void read_words(outline& text);  // fills `words` and `conditionals`

// The words behind ON that open a block.
bool opens_on_block(word_id id);

}  // namespace painter
