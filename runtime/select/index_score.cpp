/*
 * Adds up points from the leading key parts and stops at the first that is unnamed, free or a
 * range, so only a walk through all parts can make the score exact.
 */
#include "runtime/select/index_score.h"

index_score score_index(std::span<const part_use> parts, bool unique, bool join_ends_constant) {
    index_score score;
    bool first = true;
    for (const part_use use : parts) {
        if (use == part_use::unnamed) return score;
        if (use == part_use::free || use == part_use::range) {
            if (use == part_use::range) score.points += first ? 200 : 10;
            score.limited |= use == part_use::range;
            score.constant = false;
            return score;
        }
        score.points += first ? 400 : 20;
        if (use == part_use::joined) {
            score.joined = true;
            score.constant &= !join_ends_constant;
        } else {
            score.limited = true;
            score.constant |= first;
        }
        first = false;
    }
    score.exact = unique && !parts.empty();
    // Two equalities on a unique index give 400 + 20 + 10100 = 10520; a joined first part makes
    // that 520.
    if (score.exact) score.points += score.constant ? 10100 : 100;
    return score;
}
