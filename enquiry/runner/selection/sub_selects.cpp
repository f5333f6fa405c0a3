// Sub-selects as operands. One that names no outer field runs once.
#include <deque>
#include <optional>

#include "enquiry/runner/run.h"
#include "enquiry/runner/runner_texts.h"
#include "enquiry/runner/selection/selection.h"
#include "enquiry/runner/selection/values.h"
#include "lib/values/value_stack.h"

namespace {

// Leaves in the head what pushselect() needs: the number of rows, the first value and, for ALL and
// ANY, the set of values, which is built in finish().
class collected_values final : public row_output {
  public:
    explicit collected_values(query_head& statement) : head(statement), column(*head.selected[0]) {
        head.result_rows = 0;
        if (head.mode == select_mode::all || head.mode == select_mode::any) values.emplace(column.desc);
    }
    void write(const std::uint8_t* row) override {
        // Copies from the start of the row, so the selected column must stand at offset 0.
        if (head.result_rows++ == 0) head.first_result.assign(row, row + column.length);
        if (values) values->add(row);
    }
    void finish() override {
        if (values) head.result = value_set(*values, column.desc);
    }

  private:
    query_head& head;
    const query_field& column;
    std::optional<distinct_values> values;
};

struct saved_entry {
    stack_entry value;
    field_desc desc;
    column_type type;
};

}  // namespace

// The sub-select's own expressions use the stack, and the space in which functions make texts.
static std::vector<saved_entry> save_stack(query_head& head) {
    std::vector<saved_entry> saved;
    // A deque, because its strings stay in place while others are added, and the saved entries
    // point into them.
    std::deque<std::string> texts;
    for (int entry = 0; entry <= sp; ++entry) {
        saved.push_back({stack[entry], st_desc[entry], st_type[entry]});
        if (is_numeric(st_desc[entry])) continue;
        saved.back().value.text =
            reinterpret_cast<const std::uint8_t*>(texts.emplace_back(stack_text(entry)).data());
    }
    // The head takes over the texts, so that the restored entries can still point to them after
    // sub_query() has returned. Swapping leaves the strings where they are.
    head.waiting_texts.swap(texts);
    sp = -1;  // reading a text file stores values, too
    return saved;
}

static void sub_query(query_head& head) {
    const std::vector<saved_entry> saved = save_stack(head);
    collected_values values(head);
    row_stages stages(head, values);
    // EXISTS is settled by the first row, so the count may be 1 where more would match. A grouped
    // enquiry reads on, since its groups are complete only at the end and HAVING can reject them.
    const bool one_will_do = head.mode == select_mode::exists && !head.is_grouped();
    read_objects(head, [&] {
        fill_row(head);
        stages.first().write(head.row.data());
        return !one_will_do;
    });
    stages.first().finish();
    head.has_result = true;
    sp = -1;
    for (const saved_entry& entry : saved) {
        stack[++sp] = entry.value;
        st_desc[sp] = entry.desc;
        st_type[sp] = entry.type;
    }
}

// Takes the place of the comparison that follows the sub-select.
static code_link compare_with_rows(query_head& head, code_link comparison) {
    if (comparison == 0 || get_code(comparison, op_record::code) != op_compare || sp < 0)
        fail(text_of(runner_text::error_in_pushselect));
    const plain_value left = is_numeric(st_desc[sp]) ? plain_value{true, compared_number(sp)}
                                                     : plain_value{false, 0, stack_text(sp)};
    // ANY needs one wanted relation, ALL allows no other. With members equal to the left value and
    // others below it, a test for equality is true for ANY but false for ALL. An empty set has no
    // relations, which makes ALL true and ANY false.
    const int found = head.result.relations_of(left), wanted = get_code(comparison, op_condition::flags);
    const bool truth = head.mode == select_mode::all ? (found & ~wanted) == 0 : (found & wanted) != 0;
    sp = -1;
    push_number(truth);
    return skip_op(comparison, truth);
}

// ALL and ANY also use up the comparison that follows, so they answer with a later operation. A
// sub-select that stands for a value must give exactly one row: none is refused just as several
// are.
code_link pushselect(code_link operation) {
    if (get_code(operation, op_record::code) != op_select) operror();
    query_head& head = enquiry.heads[get_code(operation, op_select_operands::select) - 1];
    if (!head.has_result || head.is_correlated) sub_query(head);
    if (head.mode == select_mode::exists) {
        push_number(static_cast<double>(head.result_rows));
    } else if (head.mode != select_mode::value) {
        return compare_with_rows(head, get_code(operation, op_record::next));
    } else if (head.result_rows == 1) {
        push_column(head.first_result.data(), head.selected[0]->desc, head.selected[0]->type);
    } else {
        fail(text_format("%s %zu %s, %s", text_of(runner_text::sub_query_returned), head.result_rows,
                         text_of(runner_text::records), text_of(runner_text::use_all_or_any)));
    }
    return operation;
}
