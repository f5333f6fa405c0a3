// Cut and paste: text of the screen goes into the cut buffer, and to whoever asks for the primary selection.
#include <X11/Xatom.h>

#include <algorithm>
#include <utility>

#include "curses/x11/x11.h"
#include "curses/x11/x_window.h"
#include "lib/ascii.h"

// Holds two texts: cut, which this window offers to others, and pasted, which waits to be read as
// keys. cut_text fills the first from the rectangle in x_term.selection, which the pointer or
// cut_word has set, and answer_selection_request hands it out. paste_text fills the second from
// the cut buffer; next_pasted_key then gives it to the reader of keys byte by byte, until it ends
// or x_drop_paste discards it.
static std::string cut, pasted;
static std::size_t pasted_keys = 0;  // so much of it has become keys

static bool is_text(cell character) {
    return !(character & A_ALTCHARSET) && (character & A_CHARTEXT) >= ' ';
}

void cut_text() {
    constexpr std::size_t longest = 1023;
    if (!x_term.selection) return;
    const auto [first, last] = *x_term.selection;
    cut.clear();
    for (int row = first.row; row <= last.row; ++row) {
        // Stands between rows, not after the last one: two rows give "ab\ncd".
        if (row > first.row) cut += '\n';
        for (int col = first.col; col <= last.col; ++col)
            if (is_text(curscr->line[row][col])) cut += latin_letter(curscr->line[row][col]);
    }
    cut.resize(std::min(cut.size(), longest));
    // Stored in both ways: paste_text and older programs read the buffer, others ask the owner of
    // the selection.
    XStoreBytes(x_term.display, cut.data(), static_cast<int>(cut.size()));
    XSetSelectionOwner(x_term.display, XA_PRIMARY, x_term.window, CurrentTime);
}

void cut_word(cell_place place) {
    const cell* const line = curscr->line[place.row];
    const auto belongs = [&](int col) {
        // The bounds are tested first, so the loops below stop at either edge without reading
        // outside the line. A word also ends where the attributes change.
        return col >= 0 && col < std::min<int>(x_term.font->columns, curscr->cols) && is_text(line[col]) &&
               (line[col] & A_CHARTEXT) != ' ' &&
               (line[col] & A_ATTRIBUTES) == (line[place.col] & A_ATTRIBUTES);
    };
    if (!belongs(place.col)) return x_beep();
    cell_rectangle word{place, place};
    while (belongs(word.first.col - 1)) --word.first.col;
    while (belongs(word.last.col + 1)) ++word.last.col;
    x_term.selection = word;
    cut_text();
}

void paste_text() {
    int length = 0;
    char* const bytes = XFetchBytes(x_term.display, &length);
    // There are no bytes when the buffer is empty, and a string must not be made from a null
    // pointer.
    pasted.assign(bytes ? bytes : "", static_cast<std::size_t>(bytes ? length : 0));
    // Up to anything that would act as a key of its own.
    pasted.erase(std::ranges::find_if(pasted, is_control), pasted.end());
    // The new text is read from its start. Of "ab\ncd" just "ab" is left by now.
    pasted_keys = 0;
    XFree(bytes);
    // After a paste this window gives up the selection if it had it; the highlight goes in either
    // case.
    if (XGetSelectionOwner(x_term.display, XA_PRIMARY) == x_term.window)
        XSetSelectionOwner(x_term.display, XA_PRIMARY, None, CurrentTime);
    x_term.selection.reset();
}

// Zero when nothing is left, which the readers take as no key.
int next_pasted_key() {
    return pasted_keys < pasted.size() ? static_cast<unsigned char>(pasted[pasted_keys++]) : 0;
}

// Returns the part that hasn't become keys yet, and leaves both variables as at the start.
std::string x_drop_paste() {
    return std::exchange(pasted, {}).substr(std::exchange(pasted_keys, 0));
}

void answer_selection_request(const XSelectionRequestEvent& request) {
    Display* const display = x_term.display;
    const Atom targets = XInternAtom(display, "TARGETS", False);
    // Older programs name no property; the target then serves as its name.
    Atom property = request.property != None ? request.property : request.target;
    if (request.target == targets) {
        // For format 32 the library expects an array of longs, which is what Atom is.
        const Atom offered[] = {targets, XA_STRING};
        XChangeProperty(display, request.requestor, property, XA_ATOM, 32, PropModeReplace,
                        reinterpret_cast<const unsigned char*>(offered), std::size(offered));
    } else if (request.target == XA_STRING || request.target == XInternAtom(display, "TEXT", False)) {
        XChangeProperty(display, request.requestor, property, XA_STRING, 8, PropModeReplace,
                        reinterpret_cast<const unsigned char*>(cut.data()), static_cast<int>(cut.size()));
    } else {
        property = None;  // the asker then tries another form
    }
    XEvent answer{};
    // Sent after the property is written, as the asker reads it on this notice. A refusal is sent
    // too, or he would go on waiting.
    answer.xselection = {
        SelectionNotify, 0,        True,        display, request.requestor, request.selection,
        request.target,  property, request.time};
    XSendEvent(display, request.requestor, False, NoEventMask, &answer);
    XFlush(display);
}
