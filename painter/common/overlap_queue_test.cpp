/*
 * Three objects in one row, each sharing a column with the next, check the order of a queue and
 * what a lift uncovers.
 */
#include "painter/common/overlap_queue.h"

#include <gtest/gtest.h>

using namespace painter;

// They cover columns 0 to 4, 4 to 6, and 6 onwards, which a grid of 10 columns cuts off after 9.
const overlap_node a{{1, 0}, 2, 0, 5}, b{{1, 600}, 2, 4, 3}, c{{2, 0}, 2, 6, 50};

TEST(overlap_queue, an_object_is_queued_once_and_comes_round_again) {
    overlap_queue queue;
    EXPECT_FALSE(top_queue(queue));
    for (const overlap_node& node : {a, b, a}) add_queue_unique(queue, node, queue_end::head);
    add_queue(queue, c, queue_end::tail);
    for (const overlap_node& node : {b, a, c, b}) {
        EXPECT_EQ(top_queue(queue), node.value);
        // The queue holds three, so 4 turns move it one step.
        rotate_queue(queue, 4);
    }
}

TEST(overlap_queue, lifting_an_object_shows_those_that_are_then_wholly_on_top) {
    overlap_grid grid(3, 10);
    for (const overlap_node& node : {a, b, c}) grid.enter(node);
    EXPECT_FALSE(grid.is_all_top_queue(2, 0));
    EXPECT_TRUE(grid.is_all_top_queue(2, 9));

    grid.lift(b);
    EXPECT_TRUE(grid.is_all_top_queue(2, 0));
    EXPECT_EQ(top_queue(grid.at(2, 4)), a.value);
    EXPECT_FALSE(grid.is_overlaid(a));
    // Column 5 was covered by `b` alone and is now empty.
    EXPECT_FALSE(grid.is_all_top_queue(2, 5));
}
