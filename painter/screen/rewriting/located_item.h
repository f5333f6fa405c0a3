// What the parts of the rewriter share: the item at a place of the text, as the text is now.
#pragma once

#include <optional>

#include "painter/common/text/items.h"
#include "painter/screen/rewriting/rewriter.h"

namespace painter::screen {

using painter::text_span;

// It holds until the next splice.
struct located_item : painter::item {
    explicit located_item(text_position place);  // refuses the change when there is none

    painter::outline text;
    painter::statement statement;
    bool alone = true;                  // its statement has no other item
    std::optional<painter::item> next;  // in its statement
};

// The two expressions behind an `@`.
struct written_position {
    text_span row, column;
};
// The first in the span.
std::optional<written_position> position_in(const painter::outline& text, text_span span);
// The item's own. A confirm's may also stand behind its prompt.
std::optional<written_position> own_position(const located_item& item);
std::string position_text(const written_position& written);

// On a line of its own: behind the last clause, or below the first line of a confirm.
void add_clause(const located_item& item, const std::string& text);

// The walk's entry for the unit being painted; refuses the change when the text holds none.
int painted_unit(const painter::outline& text);

}  // namespace painter::screen
