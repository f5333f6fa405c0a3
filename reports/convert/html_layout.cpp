// The tag before a text says where it goes: a DIV's style, a table's cell, the lines of a PRE block. BR and
// TR begin a line, and a rule in a CENTER element ends the page.
#include "reports/convert/html_layout.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "reports/convert/html_reader.h"
#include "reports/convert/text_page.h"

namespace {

using enum html_name;

struct element {
    html_name name = none;
    html_place place = {};
};

struct pre_block {
    html_place place;
    marked_text text = {};
    bool has_begun = false;
};

// What is known between two tokens. `previous` holds the tag whose place the next text gets, and
// `open` what it falls back to when an element ends. `line` counts from 0 on each page and serves
// texts without a top of their own.
struct layout {
    bool plain;
    text_page page = {};
    std::string finished = {};  // pages that wait to be written
    int line = 0;

    element previous = {};
    html_name before_previous = none;
    std::vector<element> open = {};  // DIV, TABLE and TD
    int hidden_depth = 0, bold = 0, underlined = 0, italic = 0;
    bool in_body = false;
    // Cells are placed by their right edge, which starts at the table's left side and grows by
    // each cell's width until the next TR sets it back.
    int table_left = 0, cell_right = 0;
    std::optional<pre_block> block = {};

    marked_text marked(std::string_view text) const {
        return with_marks(text, (bold > 0 ? attr_bold : 0) | (underlined > 0 ? attr_underline : 0) |
                                    (italic > 0 ? attr_italic : 0));
    }
    int* depth_of(html_name name) {
        return name == b ? &bold : name == u ? &underlined : name == i ? &italic : nullptr;
    }
    element innermost() const { return open.empty() ? element{} : open.back(); }
    void remember(const html_token& tag) {
        before_previous = std::exchange(previous, {tag.name, tag.place}).name;
    }

    void place_block();
    void end_page();
    void start_element(const html_token& tag);
    void start_tag(const html_token& tag);
    void end_tag(html_name name);
    void put_text(const std::string& text);
    void add_to_block(std::string_view text);
};

}  // namespace

static int column_in_box(const html_place& box, int length) {
    // Text is set to the right unless the box says otherwise: left 1, width 5 and two letters give
    // column 1 + 5 - 2 = 4. Text that fills the box or is longer starts at its left side.
    return box.aligned_left || length >= box.width ? box.left : box.left + box.width - length;
}

static int column_in_cell(const html_place& cell, int right_edge, int length) {
    // In a table at 2, a first cell of width 4 ends at 6, so a single digit stands at column 5. A
    // left-aligned cell of width 3 behind it ends at 9 and starts at 9 - 3 = 6.
    const int column = right_edge - (cell.aligned_left ? cell.width : length);
    return column > 0 ? column : right_edge;
}

void layout::place_block() {
    // This is a view of the block's own text, which may therefore be cleared only after the loop.
    // The line moves on for each line end and not after the last piece, so that what follows can
    // continue there.
    std::u32string_view rest = block->text;
    for (;; ++line) {
        const std::u32string_view piece = rest.substr(0, rest.find(U'\n'));
        page.put(line, column_in_box(block->place, visible_length(piece)), piece);
        if (piece.size() == rest.size()) break;
        rest.remove_prefix(piece.size() + 1);
    }
    block->text.clear();
}

void layout::end_page() {
    if (block) {
        // A break inside PRE places what has been gathered and leaves the block open for the next
        // page. The added line end moves `line` below the last text before the break is put there.
        block->text += U'\n';
        place_block();
    }
    page.put_break(line);
    finished += page.take(plain);
    line = 0;
    previous = {};
    before_previous = none;
}

void layout::start_element(const html_token& tag) {
    constexpr int widest_table = 1000000;
    remember(tag);
    // `previous` is already this tag, as remember has just run; the order of the two lines
    // matters.
    if (tag.name == html_name::div || tag.name == table || tag.name == td) open.push_back(previous);
    // Inside a hidden DIV the visible ones are counted too, otherwise the end of an inner one
    // would show the rest of the outer one.
    if (tag.name == html_name::div && (hidden_depth > 0 || tag.place.hidden)) ++hidden_depth;
    if (tag.name == table) table_left = cell_right = std::max(tag.place.left, 0);
    // The limit keeps the sum within an int however many cells a row has.
    if (tag.name == td) cell_right = std::min(cell_right + std::max(tag.place.width, 0), widest_table);
    if (hidden_depth > 0) return;
    if (tag.name == br || tag.name == tr) ++line;
    if (tag.name == tr) cell_right = table_left;
}

void layout::start_tag(const html_token& tag) {
    if (int* depth = depth_of(tag.name)) {
        ++*depth;
    } else if (tag.name == sup && previous.name == html_name::div) {
        return;  // its text stands where the element around it does
    } else if (block) {
        // Inside PRE tags are remembered only so that a page break can be recognized; they neither
        // open elements nor move the line, and end_tag likewise closes none.
        remember(tag);
    } else if (tag.name == body) {
        in_body = true;
    } else if (tag.name == pre) {
        block = pre_block{previous.place};
    } else {
        start_element(tag);
    }
}

void layout::end_tag(html_name name) {
    if (int* depth = depth_of(name)) {
        *depth = std::max(*depth - 1, 0);
    } else if (name == center) {
        if (previous.name == hr && before_previous == center) end_page();
    } else if (!block) {
        if (name == html_name::div && hidden_depth > 0) --hidden_depth;
        if (!open.empty() && open.back().name == name) open.pop_back();
        // Text behind an end tag belongs to the element still open around it, so that one's place
        // counts again.
        previous = innermost();
    } else if (name == pre) {
        place_block();
        block.reset();
    }
}

void layout::put_text(const std::string& text) {
    if (text.find_first_not_of("\r\n") == text.npos) return;
    const marked_text marked_letters = marked(text);
    const int length = visible_length(marked_letters);
    const html_place place = previous.name == a ? innermost().place : previous.place;
    if (previous.name == html_name::div || previous.name == a) {
        page.put(place.top.value_or(line), column_in_box(place, length), marked_letters);
    } else if (previous.name == td) {
        page.put(place.top.value_or(line), column_in_cell(place, cell_right, length), marked_letters);
    } else if (previous.name >= br && in_body) {
        page.replace(line, marked_letters);
    }
}

void layout::add_to_block(std::string_view text) {
    // A line end directly behind the PRE tag is not part of the text. The flag is set by the first
    // text whatever it holds, so later line ends stay.
    if (!std::exchange(block->has_begun, true) && text.starts_with('\n')) text.remove_prefix(1);
    if (!text.empty()) block->text += marked(text);
}

bool html_to_text(std::istream& input, bool plain, const std::function<bool(std::string_view)>& write) {
    layout state{plain};
    while (const std::optional<html_token> token = read_html(input)) {
        if (token->kind == html_token::start_tag) {
            state.start_tag(*token);
        } else if (token->kind == html_token::end_tag) {
            state.end_tag(token->name);
        } else if (state.hidden_depth == 0) {
            state.block ? state.add_to_block(token->contents) : state.put_text(token->contents);
        }
        // Each page is handed on as soon as it has ended, so pages do not pile up, and a failed
        // write stops the reading.
        if (!state.finished.empty() && !write(std::exchange(state.finished, {}))) return false;
    }
    // A PRE block that the input leaves open has not been placed yet.
    if (state.block) state.place_block();
    return write(state.page.take(plain));
}
