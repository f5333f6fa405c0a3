// The commands that change one cell of the grid. Each is true when the cell has changed.
#pragma once

#include "enquiry/builder/where/condition_grid.h"

namespace zorenq {

struct cell_editor {
    grid_cell& cell;
    const offered_field& field;  // of its row
    const field_table& fields;

    bool add();
    bool correct();
    bool remove();

  private:
    bool choose_part();
    bool replace(std::size_t part, const std::string& text);
};

}  // namespace zorenq
