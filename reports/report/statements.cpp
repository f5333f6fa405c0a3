// The statements of a section: page control, assignments, branches and loops.
#include <algorithm>
#include <optional>
#include <utility>

#include "compiler/expressions/expressions.h"
#include "enquiry/common/evaluator.h"
#include "lib/scoped_value.h"
#include "reports/report/parsing.h"

namespace rpt {

// --- page control ---

static void doskip(statements& block) {
    if (skip_word(kw_to)) {
        skip_word(kw_line);
        block.push_back({skip_to_line{get_whole_number(1).value_or(1)}});
    } else if (next_is(w_number)) {
        block.push_back({skip_lines{get_whole_number(1).value_or(1)}});
        skip_word(kw_lines);
    } else {
        block.push_back({skip_lines{1}});
    }
}

static void doneed(statements& block) {
    // In a page header or footer the page check is off, and NEED would have no effect.
    if (in_page_section()) text_fault(report_text::need_in_page_section);
    if (!next_is(w_number)) return void(unexpected_word(ce_syntax));
    block.push_back({need_lines{get_whole_number(1).value_or(1)}});
    skip_word(kw_lines);
}

static void dopage(statements& block) {
    // page would run this section, and the section would call page again.
    if (in_page_section()) text_fault(report_text::page_in_page_section);
    // What is printed from here on no longer counts as the report's title, so doprint leaves
    // `have_rep_title` alone.
    in_title = false;
    new_page page;
    // NO takes one of the two words. FOOTER is tried when HEADER doesn't follow, and NO with
    // neither is an error.
    if (skip_word(kw_no) && !(page.no_header = skip_word(kw_header)) &&
        !(page.no_footer = skip_word(kw_footer)))
        unexpected_word(ce_syntax);
    block.push_back({page});
}

// --- assignments ---

static bool get_operator(assignment& set) {
    // Two kinds of nothing: an empty optional means the word is no assignment operator, a null
    // operation inside it means plain assignment.
    const std::optional<stack_operation> operation = assignment_operation(getword());
    if (!operation) return statement_fault(ce_syntax) == 0;
    set.apply = *operation;
    return !set.apply || is_numeric(set.target->desc) || statement_fault(ce_operator_invalid) == 0;
}

// A value of the field's kind. False after an error, and the statement is skipped.
static bool get_value_for(const rpt_column& field, code_link& chain) {
    if (value_chain(chain, field.type) != 0) return nextstat() == 0;
    const reports_behind place;
    // Equal means a mismatch: a text for a numeric field, or a number for a text field. The words
    // are still well formed, so the rest of the statement is read.
    if (shape.alpha() == is_numeric(field.desc)) outerr(ce_mixed_operands);
    return true;
}

static bool get_assignment(assignment& set) {
    getword();
    if (!(set.target = named_column())) return false;
    if (set.target->is_extracted) text_fault(report_text::extracted_field);
    // The subscript stands between the name and the operator, and has to be read in that order.
    set.subscript = subscript(set.target->occurs);
    if (!get_operator(set) || !get_value_for(*set.target, set.value)) return false;
    const reports_behind place;
    // Here unequal means that the kinds match. A mismatch has already been reported, and the
    // literal is then not checked against a form it can't have.
    if (!set.apply && shape.alpha() != is_numeric(set.target->desc))
        check_literal(set.value, set.target->desc);
    if (!set.apply) check_taken(set.target->type, set.target->name);
    return true;
}

static void doset(statements& block) {
    if (assignment set; get_assignment(set)) block.push_back({set});
}

// --- branches and loops ---

static code_link get_condition() {
    code_link condition;
    // After an error the rest of the line is passed over, but the caller still compiles the block.
    // Its END is matched that way, and errors in it are found too.
    if (condition_chain(condition) != 0) nextstat();
    return condition;
}

static bool take_end(word_id own_word) {
    return skip_word(own_word) || skip_word(kw_end);
}

static void last_block(statements& body, word_id own_word) {
    compile_block(body, {own_word, kw_end});
    // The block also stops at a section head or the end of the text, which is how a forgotten END
    // shows.
    if (!take_end(own_word)) outerr(ce_end_missing);
}

static void doif(statements& block) {
    if_statement choice;
    do {
        choice.branches.push_back({get_condition(), {}});
        // The reference into `branches` stays good during the call, because a nested IF fills a
        // list of its own.
        compile_block(choice.branches.back().body, {kw_else_if, kw_else, kw_end_if, kw_end});
    } while (skip_word(kw_else_if));
    if (skip_word(kw_else)) choice.branches.push_back({0, {}});
    // Compiles the ELSE body. Without an ELSE it gets the last branch again; its block stops at
    // once at the END word, so that just the END is taken.
    last_block(choice.branches.back().body, kw_end_if);
    block.push_back({std::move(choice)});
}

static void dowhile(statements& block) {
    while_statement loop{get_condition(), {}};
    last_block(loop.body, kw_end_while);
    block.push_back({std::move(loop)});
}

static void get_range(for_statement& loop) {
    // An error leaves the range half filled. dofor compiles the body all the same, up to its END
    // FOR.
    if (!get_assignment(loop.start)) return;
    const rpt_column& counter = *loop.start.target;
    if (!is_numeric(counter.desc)) return void(statement_fault(ce_mixed_operands));
    loop.down = skip_word(kw_down);
    if (!skip_word(kw_to)) return void(unexpected_word(ce_syntax));
    // The step is written without a sign, as the run turns it round for DOWN: from 10 DOWN TO 1
    // STEP 2 gives 10, 8, 6, 4 and 2.
    if (get_value_for(counter, loop.limit) && skip_word(kw_step)) get_value_for(counter, loop.step);
}

static void dofor(statements& block) {
    for_statement loop;
    get_range(loop);
    last_block(loop.body, kw_end_for);
    block.push_back({std::move(loop)});
}

static void get_case_values(switch_statement::choice& choice, bool of_texts) {
    do {
        getword();
        const bool is_text = wordid == w_string;
        // Dates and times are compared as numbers, so their values go into the same list.
        if (!is_text && wordid != w_number && wordid != w_date && wordid != w_time)
            return void(statement_fault(ce_literal_expected));
        if (is_text != of_texts) outerr(ce_case_value_not_compatible);
        is_text ? choice.texts.push_back(word) : choice.numbers.push_back(word_num);
    } while (!(peek_word() & (endstat | endclause)));
}

static void doswitch(statements& block) {
    switch_statement choice;
    skip_word(kw_on);
    // Without ASCII or COLLATE, texts are compared by the sort order.
    if (!(choice.by_bytes = skip_word(kw_ascii))) skip_word(kw_collate);
    if (value_chain(choice.value) != 0) nextstat();
    // Kept now, because the expressions inside the cases overwrite `shape`.
    const bool of_texts = shape.alpha();
    while (skip_word(kw_case)) {
        get_case_values(choice.cases.emplace_back(), of_texts);
        compile_block(choice.cases.back().body, {kw_case, kw_else, kw_end_switch, kw_end});
    }
    if (skip_word(kw_else)) compile_block(choice.otherwise, {kw_end_switch, kw_end});
    // A missing END here stops the whole compilation at the next section head, where last_block
    // would just report it.
    if (starts_section()) aborterr(ce_end_missing);
    if (!take_end(kw_end_switch)) text_fault(report_text::end_switch_missing);
    block.push_back({std::move(choice)});
}

// --- blocks ---

namespace {

struct command {
    word_id id;
    void (*compile)(statements& block);
};
constexpr command commands[] = {{kw_print, doprint}, {kw_skip, doskip}, {kw_need, doneed},
                                {kw_page, dopage},   {kw_set, doset},   {kw_if, doif},
                                {kw_while, dowhile}, {kw_for, dofor},   {kw_switch, doswitch}};
// Words that end or divide a block. Met where no open block expects them, they are reported as
// wrong nesting and not as unknown statements.
constexpr word_id block_ends[] = {kw_end,       kw_end_if,  kw_else, kw_else_if,
                                  kw_end_while, kw_end_for, kw_case, kw_end_switch};

}  // namespace

static void compile_statement(statements& block) {
    if (compile_option()) return;
    const command* const found = std::ranges::find(commands, wordid, &command::id);
    consume();
    if (found == std::end(commands))
        statement_fault(std::ranges::count(block_ends, wordid) ? ce_conditional_nesting
                                                               : ce_statement_unknown);
    else if (!open_section)
        statement_fault(ce_only_in_command_group);
    else
        found->compile(block);
}

void compile_block(statements& block, std::initializer_list<word_id> ends) {
    static int depth;
    // Counts the blocks open inside each other, since each level is another call of this function.
    // The old count comes back on return, and too deep a source is given up before the calls use
    // up the stack.
    const scoped_value deeper(depth, depth + 1);
    if (depth > most_levels) aborterr(ce_operations_too_deep);
    // A section head ends each open block, whatever words it waits for. With an empty list the
    // block is a section's body, or the part before the first section.
    while (getword() != w_end && !starts_section() && std::ranges::count(ends, wordid) == 0)
        compile_statement(block);
}

}  // namespace rpt
