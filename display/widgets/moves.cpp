/*
 * Picks the place that an arrow key or a hot letter leads to in a table of screen places, without
 * drawing or keeping state. One search goes by index and one by row and then column; the two
 * vertical moves share next_row, which hands over to the reading order when there is no usable
 * current place. Unusable places are passed over, and the searches wrap round.
 */
#include "display/widgets/moves.h"

#include <climits>
#include <cstdlib>
#include <utility>

#include "display/widgets/menus.h"

static int count_of(entry_places places) {
    return static_cast<int>(places.size());
}

static bool is_usable(entry_places places, int index) {
    return index >= 0 && index < count_of(places) && places[index].usable;
}

int next_in_table(entry_places places, int current, int direction) {
    const int count = count_of(places);
    // With nothing current, a step back must reach the last place: from 0 it gives count - 1,
    // while from -1 it would give count - 2.
    int index = current < 0 && direction < 0 ? 0 : current;
    for (int tries = 0; tries < count; tries++) {
        index = (index + direction + count) % count;
        if (places[index].usable) return index;
    }
    return current;
}

int next_in_reading_order(entry_places places, int current, int direction) {
    const auto before = [&](int a, int b) {  // a comes before b in the direction
        const auto place = [&](int index) { return std::pair(places[index].row, places[index].col); };
        return direction > 0 ? place(a) < place(b) : place(b) < place(a);
    };
    const bool has_current = is_usable(places, current);
    // first collects the place to wrap to, nearest the closest one beyond current.
    int nearest = -1, first = has_current ? current : -1;
    for (int index = 0; index < count_of(places); index++) {
        if (!places[index].usable) continue;
        if (first < 0 || before(index, first)) first = index;
        if (has_current && before(current, index) && (nearest < 0 || before(index, nearest))) nearest = index;
    }
    return nearest >= 0 ? nearest : first >= 0 ? first : current;
}

static int next_row(entry_places places, int current, int direction, bool same_column) {
    if (!is_usable(places, current)) return next_in_reading_order(places, current, direction);
    const entry_place& from = places[current];
    int best = current;
    // Ranks compare by row, then by column offset. Going down from row 2, row 3 ranks 1, row 0
    // INT_MAX / 2 - 2 and row 1 INT_MAX / 2 - 1, so the wrap prefers row 0.
    std::pair<int, int> best_rank{INT_MAX, 0};
    for (int index = 0; index < count_of(places); index++) {
        const int distance = (places[index].row - from.row) * direction;
        const int aside = std::abs(places[index].col - from.col);
        if (!places[index].usable || distance == 0 || (same_column && aside != 0)) continue;
        // Rows behind come after all rows ahead, the farthest first.
        const std::pair rank{distance > 0 ? distance : INT_MAX / 2 + distance, aside};
        if (rank < best_rank) {
            best_rank = rank;
            best = index;
        }
    }
    return best;
}

int next_in_column(entry_places places, int current, int direction) {
    return next_row(places, current, direction, true);
}

int next_by_row(entry_places places, int current, int direction) {
    return next_row(places, current, direction, false);
}

hot_letter_match find_hot_letter(entry_places places, int current, int key) {
    hot_letter_match match;
    // Ends on current itself, so its own label counts too but is found last; from -1 the search
    // starts at index 0.
    for (int distance = 1; distance <= count_of(places); distance++) {
        const int index = (current + distance) % count_of(places);
        if (!places[index].usable || !has_hot_letter(places[index].label, key)) continue;
        if (match.count++ == 0) match.first = index;
    }
    return match;
}
