// The engine behind SELECT, as the SELECT loop calls it. A program without one ends at its first SELECT with
// a report.
#pragma once

#include "runtime/program/program_state.h"

struct selection_engine {
    screen_selection* (*sel_start)(op_link select);
    int (*sel_fetch)(screen_selection* selection, int direction);  // 0, or -1 behind the last row
    bool (*sel_cmp_field)(screen_selection* selection, op_link item,
                          const std::uint8_t* value);  // they differ
    void (*sel_mv_fields)(screen_selection* selection);
    void (*sel_proc_aggr)(screen_selection* selection, op_link aggregates);
    void (*sel_reset_aggr)(screen_selection* selection, op_link aggregates);
    void (*sel_flag_nocurr)(screen_selection* selection);
    void (*sel_flag_curr)(screen_selection* selection);
    void (*sel_finish)(screen_selection* selection);
    // Where an item's value stands in the row of the selection that is being evaluated.
    const std::uint8_t* (*item_value)(op_link item);
};
extern const selection_engine* sel_engine;
