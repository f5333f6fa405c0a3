// DISPLAY and PRINT: one operation for each item.
#include <vector>

#include "compiler/clauses.h"
#include "compiler/screens/display_clauses.h"
#include "compiler/screens/print_items.h"
#include "compiler/statements/report_statements.h"
#include "compiler/statements/statements.h"

// --- DISPLAY ---

static void display_items() {
    // Shared by all items of the statement, while each item gets a fresh item_to_show.
    display_statement statement;
    for (getword(); !ends_statement(); getword()) {
        // The word was read just to see whether the statement ends here. It belongs to the item,
        // which read_display_item reads from its start.
        put_back();
        item_to_show item;
        if (!read_display_item(statement, item)) return;
        if (conv_disp_to_accept(item)) continue;
        gendeb(kw_display);
        const code_link operation = genop(op_display);
        // A record without the is_long flag is cut to short_size, so whoever reads it must test
        // that flag before using the fields behind.
        const int length = item.has_flag(display_item_rec::is_long) ? display_item_rec::display_size
                                                                    : display_item_rec::short_size;
        put_code(operation, op_display_operands::item, putlit({item.record.data(), std::size_t(length)}));
    }
}

// --- PRINT ---

static void raise_operand(code_link record, be24_at place, std::uint32_t value) {
    const std::uint32_t now = get_code(record, place);
    // An operand that is a chain has no value yet at this point and is left alone. A number is
    // raised and never lowered: 80 becomes 132 for a value of 132, but stays 80 for 60.
    if (!is_chain(now) && now < value) put_code(record, place, value);
}

// Compares what is printed with the report that the statement names, or enlarges one still to be defined.
static void check_report(const display_statement& statement, bool row_given) {
    const reports_behind end;
    const code_link report = statement.report;
    if (report == 0) {
        if (row_given) outerr(ce_at_only_in_full_page);
        return;
    }
    const int flags = get_code(report, report_rec::flags);
    // Such a report has no limits to break yet, so it grows to hold what is printed and the checks
    // below are passed over.
    if (flags & report_rec::undefined) {
        raise_operand(report, report_rec::length, statement.largest_row);
        raise_operand(report, report_rec::width, statement.widest);
        return;
    }
    if (!(flags & report_rec::full_page) && statement.largest_row != 0) outerr(ce_at_only_in_full_page);
    if (exceeds_report(report, statement.largest_row, statement.widest)) warning(ce_print_outside_report);
}

static void print_items() {
    display_statement statement{.printing = true, .newline = true};
    std::vector<code_link> operations, records;
    bool row_given = false;
    for (getword(); !ends_statement(); getword()) {
        // Naming the report or section closes the list, since both apply to the whole statement.
        // In "PRINT txt ON rep txt" the second txt is reported.
        if (statement.report != 0 || statement.section != 0)
            err_msg("No further expressions can be printed", word);
        put_back();
        gendeb(kw_print);
        // Generated before the item is read. When reading fails the function returns at once, so
        // beyond the loop there is one record for each operation.
        operations.push_back(genop(op_print));
        item_to_show item;
        item.add_long_flags();
        if (!read_display_item(statement, item)) return;
        records.push_back(putlit(item.record));
        put_code(operations.back(), op_display_operands::item, records.back());
        row_given = item.get(display_item_rec::row) != 0;
    }
    if (records.empty()) return;
    // The new line belongs to the last item alone, so the earlier ones stay on the same line.
    // NO-NEWLINE leaves the bit out.
    if (statement.newline) add_bits(records.back(), display_item_rec::flags, display_item_rec::new_line);
    // The report and section may come behind the items, so they are filled in once the whole
    // statement is read.
    for (code_link operation : operations) put_code(operation, op_display_operands::report, statement.report);
    for (code_link record : records) put_code(record, display_item_rec::section, statement.section);
    check_report(statement, row_given);
}

void dodisplay() {
    // Must be read first, as skip_word below moves on from the word that began the statement.
    const bool printing = wordid == kw_print;
    // have_pic is global and may change while items are read. It is put back at the end, so a
    // picture in this statement does not affect the one around it.
    const bool saved_have_pic = have_pic;
    if (printing) compiling.need_rep = true;
    const bool box = skip_word(kw_box);
    if (box || skip_word(kw_bitmap)) {
        if (printing) {
            warn_msg("Statement not implemented", word);
            nextstat();
        } else if (box) {
            dobox();
        } else {
            do_display_bitmap();
        }
    } else if (printing) {
        print_items();
    } else {
        display_items();
    }
    have_pic = saved_have_pic;
}
