// The first step of the walker: all words of the line store, and where its conditional lines are.
#pragma once

#include <algorithm>
#include <initializer_list>

#include "painter/common/text/walker.h"

namespace painter {

void read_words(outline& text);  // fills `words` and `conditionals`

inline bool is_any(word_id id, std::initializer_list<word_id> ids) {
    return std::ranges::find(ids, id) != ids.end();
}

// The words behind ON that open a block.
bool opens_on_block(word_id id);

}  // namespace painter
