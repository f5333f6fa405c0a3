// Sub-selects as operands. One that names no outer field runs once. The values are kept in rising order, so
// that a comparison with all of them needs the two ends and one search.
#include <algorithm>
#include <deque>

#include "enquiry/runner/run.h"
#include "enquiry/runner/runner_texts.h"
#include "enquiry/runner/selection/selection.h"
#include "enquiry/runner/selection/values.h"
#include "lib/values/value_stack.h"

namespace {

class collected_values final : public row_output {
  public:
    explicit collected_values(query_head& statement) : head(statement), column(*head.selected[0]) {
        head.result_bytes.clear();
        head.result.clear();
    }
    void write(const std::uint8_t* row) override {
        head.result_bytes.insert(head.result_bytes.end(), row, row + column.length);
    }
    void finish() override {
        for (std::size_t at = 0; at < head.result_bytes.size(); at += static_cast<std::size_t>(column.length))
            head.result.push_back(value_in(&head.result_bytes[at], column.desc));
        std::ranges::sort(head.result, [](const plain_value& a, const plain_value& b) {
            return a.numeric ? a.number < b.number : cmp_values(a, b) < 0;
        });
    }

  private:
    query_head& head;
    const query_field& column;
};

struct saved_entry {
    stack_entry value;
    field_desc desc;
    char type;
};

// The sub-select's own expressions use the stack, and the space in which functions make texts.
std::vector<saved_entry> save_stack(query_head& head) {
    std::vector<saved_entry> saved;
    std::deque<std::string> texts;
    for (int entry = 0; entry <= sp; ++entry) {
        saved.push_back({stack[entry], st_desc[entry], st_type[entry]});
        if (is_numeric(st_desc[entry])) continue;
        saved.back().value.text =
            reinterpret_cast<const std::uint8_t*>(texts.emplace_back(stack_text(entry)).data());
    }
    head.waiting_texts.swap(texts);
    return saved;
}

void sub_query(query_head& head) {
    const std::vector<saved_entry> saved = save_stack(head);
    collected_values values(head);
    row_stages stages(head, values);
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

// The relations in which the value stands to one or another of the values.
int relations_to(const plain_value& value, const std::vector<plain_value>& values) {
    if (values.empty()) return 0;
    const auto is_less = [](const plain_value& a, const plain_value& b) { return cmp_values(a, b) < 0; };
    return (is_less(value, values.back()) ? cmp_less : 0) |
           (is_less(values.front(), value) ? cmp_greater : 0) |
           (std::ranges::binary_search(values, value, is_less) ? cmp_equal : 0);
}

// Takes the place of the comparison that follows the sub-select.
code_link compare_with_rows(const query_head& head, code_link comparison) {
    if (comparison == 0 || get_code(comparison, op_record::code) != op_compare || sp < 0)
        fail(text_of(runner_text::error_in_pushselect));
    const plain_value left =
        is_numeric(st_desc[sp]) ? plain_value{true, stack[sp].number} : plain_value{false, 0, stack_text(sp)};
    const int found = relations_to(left, head.result), wanted = get_code(comparison, op_condition::flags);
    const bool truth = head.mode == select_mode::all ? (found & ~wanted) == 0 : (found & wanted) != 0;
    sp = -1;
    push_number(truth);
    return skip_op(comparison, truth);
}

}  // namespace

code_link pushselect(code_link operation) {
    if (get_code(operation, op_record::code) != op_select) operror();
    query_head& head = enquiry.heads[get_code(operation, op_select_operands::select) - 1];
    if (!head.has_result || head.is_correlated) sub_query(head);
    if (head.mode == select_mode::exists) {
        push_number(static_cast<double>(head.result.size()));
    } else if (head.mode != select_mode::value) {
        return compare_with_rows(head, get_code(operation, op_record::next));
    } else if (head.result.size() == 1) {
        pushfld(head.result_bytes.data(), head.selected[0]->desc, head.selected[0]->type);
    } else {
        fail(text_format("%s %zu %s, %s", text_of(runner_text::sub_query_returned), head.result.size(),
                         text_of(runner_text::records), text_of(runner_text::use_all_or_any)));
    }
    return operation;
}
