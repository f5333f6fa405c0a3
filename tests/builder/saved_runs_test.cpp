// Random enquiries, put together with the operations that the builder's screens use. What is only picked from
// menus must pass the check before saving, and run. Where something wrong was typed, the check must say what
// a real run says. STORM_ROUNDS is their number, STORM_SEED picks others.
#include <random>

#include "dbaccess/dictionary/dictionary.h"
#include "enquiry/builder/model/reader.h"
#include "enquiry/builder/model/writer.h"
#include "enquiry/builder/program/program.h"
#include "enquiry/builder/program/trial_run.h"
#include "enquiry/builder/where/condition_grid.h"
#include "enquiry/builder/where/typed_words.h"
#include "enquiry/builder/wizards/questions.h"
#include "lib/program_hooks.h"
#include "lib/text.h"
#include "tests/builder/builder_fixture.h"
#include "tests/support/storm_setting.h"

using namespace zorenq;

namespace {

// Works on the global enq: build() empties it and fills it anew, and type_something_wrong() may
// then spoil it. All choices are drawn from one generator, so a seed that failed can be used again
// to repeat its enquiries.
struct clerk {
    std::mt19937 random;
    bool with_inputs = false;

    bool one_in(unsigned cases) { return random() % cases == 0; }
    // The collection must not be empty, as the remainder would then be a division by zero. The
    // same holds for any_selected(), which needs at least one selected field.
    template <class Things>
    auto any(const Things& things) {
        return *std::next(things.begin(), random() % things.size());
    }
    std::string one_of(const text_lines& texts) { return any(texts); }
    enq_field& any_selected() {
        std::vector<enq_field*> selected;
        for (enq_field& field : enq.fields)
            if (field.selected) selected.push_back(&field);
        return *any(selected);
    }

    // What the question or the dialog behind a choice may give.
    std::string answer_to(choice id, column_type type) {
        const auto item = [&] { return wizard(wizard_form::string_item, type); };
        const bool counts =
            id == choice::arithmetic_literal || id == choice::abs || id == choice::arithmetic_abs;
        const std::string literal =
            *literal_of(is_text_type(type) ? "D%" : one_of({"1", "2", "7"}), type,
                        counts ? literal_place::in_calculation : literal_place::alone);
        const field_table fields = fields_of_type(enquiry_fields(), type);
        switch (id) {
            case choice::field:
            // An enquiry may have no field of the wanted type; a literal of that type then takes
            // its place.
            case choice::arithmetic_field: return fields.empty() ? literal : any(fields).name;
            case choice::input: return std::string(type_word(type)) + " prompt is \"Which\"";
            case choice::in: return "{ " + literal + ", " + wizard(wizard_form::value_item, type) + " }";
            case choice::substring: return "( " + answer_to(choice::field, type) + ", 1, 2)";
            case choice::concat: return "( " + literal + ", " + item() + " )";
            case choice::abs:
            case choice::arithmetic_abs: return "( " + answer_to(choice::field, type) + " )";
            default: return literal;
        }
    }

    // Division is left alone: by zero it would end a run that no check of the text can foresee.
    std::string wizard(wizard_form form, column_type type) {
        wizard_steps steps(form, type);
        // Picks from whatever menu the steps offer next until the text is complete. A choice that
        // is passed over adds no step, so the same menu is drawn from again.
        while (!steps.complete()) {
            const choice id = any(steps.menu());
            if (id == choice::divide || id == choice::remainder || id == choice::multiply) continue;
            if (id == choice::input && !with_inputs) continue;
            steps.add({id, {needs_answer(id) ? answer_to(id, type) : ""}});
        }
        const std::string text = joined(steps.pieces());
        // A calculated value is bracketed so that it stays one item within a list, as in { 1, ( 2
        // + 7 ) }.
        return form == wizard_form::value_item && steps.has_operator() ? "( " + text + " )" : text;
    }

    void pick_fields() {
        const text_lines chain{"customers", "orders", "order-lines", "items"};
        const std::size_t first = random() % chain.size();
        // Takes one object or two neighbours of the chain, for instance orders with order-lines.
        // The last has no neighbour after it, so first must be below 3 for a pair.
        for (const std::string& object : std::span(chain).subspan(first, first < 3 && one_in(2) ? 2 : 1)) {
            // The length keeps aliases with the same first letter apart: orders becomes o6 and
            // order-lines o11.
            const std::string alias = one_in(4) ? object.substr(0, 1) + std::to_string(object.size()) : "";
            add_object(object, alias);
            const auto fields = *fields_to_offer(any_dictionary, object, false);
            // A name drawn twice is passed over, so three draws may add fewer fields. The very
            // first draw meets an empty selection and is always added, which any_selected() relies
            // on later.
            for (int count = 0; count < 3; count++)
                if (const std::string name = any(fields).name; !selected_names().contains(name))
                    add_field(name, one_in(3) ? "" : alias, true);
        }
    }

    void calculate(enq_field& field, column_type type) {
        field.expression = {wizard(wizard_form::calculation, type)};
        field.selected = true;
        field.type = type;
    }

    void fill_grid() {
        const field_table fields = enquiry_fields();
        condition_grid grid(fields.size());
        // Places up to two conditions, each made for the type of its row's field. The two columns
        // are alternatives, while conditions within one column must hold together.
        for (int count = random() % 3; count > 0; count--) {
            const std::size_t row = random() % fields.size();
            grid[row][random() % 2].push_back(wizard(wizard_form::condition, fields[row].type));
        }
        enq.where = condition_of(grid, fields).value_or(text_lines{});
    }

    // The lists hold pointers to nodes in enq.fields, so those nodes must stay where they are;
    // take_a_field_out() deselects fields and does not erase them.
    void set_list_options() {
        if (one_in(2)) enq.ordlist = {{&any_selected()}};
        if (one_in(3)) enq.newpage = {{&any_selected()}};
        if (one_in(4)) enq.unirec = {{&any_selected()}};
        any_selected().unique = one_in(3);
        // Totals and subtotals are set only where the drawn field yields a number.
        if (enq_field& summed = any_selected(); yields_number(summed)) {
            summed.total = one_in(2);
            summed.subtotal = true;
            summed.breaks = {{&any_selected()}};
        }
        enq.tlines = {{.text = "\"Of\" " + any_selected().name + ' ' + any_selected().name}};
        if (one_in(4)) enq.format = any(std::array{output_format::external, output_format::spreadsheet});
    }

    void take_a_field_out() {
        // The names are noted before anything is deselected, because the titles are cleaned up by
        // comparing with them.
        const std::set<std::string> before = selected_names();
        const enq_field& gone = any_selected();
        // The only selected name must stay, or the select would have nothing to show; calculations
        // are left in as well.
        if (before.size() < 2 || gone.is_calculation()) return;
        for (enq_field& node : enq.fields)
            if (node.name == gone.name) deselect(node);
        drop_deselected_from_titles(before);
    }

    void build_select() {
        pick_fields();
        if (one_in(2)) {
            enq_field worth;
            calculate(worth, one_in(2) ? column_type::alpha : column_type::numeric);
            worth.name = "worth";
            append_field(enq.fields, worth);
        }
        set_list_options();
        // Comes after the options, so that the field taken out may be one that the order, breaks
        // or titles already mention.
        take_a_field_out();
    }

    void build() {
        enq = {};
        with_inputs = one_in(5);
        // Four in five are selects; of the rest a third delete and two thirds update, which is 1
        // and 2 in 15 of all.
        enq.kind = !one_in(5)  ? statement_kind::select
                   : one_in(3) ? statement_kind::remove
                               : statement_kind::update;
        // The cast gives both branches the type void, as the conditional needs. Changes go to
        // items alone, the object whose files the fixture can put back.
        enq.kind == statement_kind::select ? build_select() : void(add_object("items"));
        if (enq.kind == statement_kind::update)
            calculate(add_field("item-name", {}, false), column_type::alpha);
        fill_grid();
    }

    void type_something_wrong() {
        const std::string wrong = one_of({"no-such > 1", "1 + \"a\" > 1", "5 like \"5%\""});
        // Only a select can have the mistake in HAVING or in a field, so other kinds get it in
        // WHERE. For a select the three places are equally likely.
        if (enq.kind != statement_kind::select || one_in(3))
            enq.where = {wrong};
        else if (one_in(2))
            enq.having = {wrong};
        else
            add_field("typed", {}, true).expression = {one_of({"no-such", "1 + \"a\""})};
    }
};

// Here the builder's code runs inside the test process, so the directory and the environment must
// point to the book before the dictionary is opened. The former directory is noted before the
// constructor's body changes it.
struct saved_enquiries : builder_test {
    const std::filesystem::path former_directory = std::filesystem::current_path();

    saved_enquiries() {
        std::filesystem::current_path(book.directory);
        setenv("TALVEN", book.installation.c_str(), 1);
        setenv("TMPDIR", book.temporaries.c_str(), 1);
        setenv("ZORDICT", "firm", 1);
        unsetenv("ZORUSRDICT");
        hooks.texts = builder_texts;
        _batched = 1;  // nobody acknowledges a message
        builder.runner = book.installation / "bin/zorsql";
        open_dict({}, true);
        // Updates and deletes change the items files; complaint_of_a_run() copies these back after
        // each run, so that every enquiry meets the same records.
        book.run("mkdir kept && cp items.* kept");
    }
    ~saved_enquiries() override {
        close_dict();
        std::filesystem::current_path(former_directory);
    }

    // Empty when it runs, or gets as far as its first INPUT.
    std::string complaint_of_a_run(const std::string& text) const {
        book.write_file("saved.enq", text);
        // The echo comes only after a successful run, while the copying back follows a failed one
        // too.
        const std::string output = run_enquiry("-h page.html saved && echo has run; cp kept/* .");
        const bool runs = output.find("has run") != output.npos || output.find("INPUT can't") != output.npos;
        return runs ? "" : output;
    }
};

}  // namespace

TEST_F(saved_enquiries, run_unless_the_check_before_saving_objects) {
    clerk user{std::mt19937(setting("STORM_SEED", 1))};
    for (int round = 0; round < setting("STORM_ROUNDS", 30); round++) {
        user.build();
        // Every fifth enquiry is spoiled: rounds 4, 9, 14 and so on, which makes 6 of the usual
        // 30.
        const bool is_wrong = round % 5 == 4;
        if (is_wrong) user.type_something_wrong();
        const std::string text = enquiry_text();
        SCOPED_TRACE(text);
        EXPECT_TRUE(is_readable(text, error_reports::none));
        // No objection at all counts like a mere warning: either way the enquiry may be saved and
        // has to run.
        const objection found = runner_objection().value_or(objection{"", true});
        EXPECT_EQ(!found.is_warning, is_wrong) << found.text;
        if (!found.is_warning)
            EXPECT_PRED_FORMAT2(testing::IsSubstring, found.text, complaint_of_a_run(text));
        else
            EXPECT_EQ(complaint_of_a_run(text), "");
    }
    // Neither the checks nor the runs may leave temporary files behind.
    EXPECT_EQ(book.run("find \"$TMPDIR\" -type f"), "");
}
