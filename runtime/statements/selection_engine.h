// The engine behind SELECT, as the SELECT loop calls it. A program without one ends at its first SELECT with
// a report.
#pragma once

#include "runtime/program/program_state.h"

struct selection_engine {
    sel_state* (*sel_start)(op_link select);
    int (*sel_fetch)(sel_state* selection, int direction);  // 0, or -1 behind the last row
    bool (*sel_cmp_field)(sel_state* selection, op_link item,
                          const std::uint8_t* value);  // they differ
    void (*sel_mv_fields)(sel_state* selection);
    void (*sel_proc_aggr)(sel_state* selection, op_link aggregates);
    void (*sel_reset_aggr)(sel_state* selection, op_link aggregates);
    void (*sel_flag_nocurr)(sel_state* selection);
    void (*sel_flag_curr)(sel_state* selection);
    void (*sel_finish)(sel_state* selection);
    // Where an item's value stands in the row of the selection that is being evaluated.
    const std::uint8_t* (*item_value)(op_link item);
};
extern const selection_engine* sel_engine;
