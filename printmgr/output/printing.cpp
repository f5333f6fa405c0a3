/*
 * Prints one report, or in a run all that wait for it, each of which takes the same path as a
 * single one. A text report is sent line by line in a job that is set up, filled and ended here,
 * while an XML report is handed over as a path. The claim must be told before a job can be out,
 * and it has to outlive the mark. The result tells whether pages were left out, because a run
 * marks only what was printed whole.
 */
#include "printmgr/output/printing.h"

#include <algorithm>
#include <ctime>

#include "display/display.h"
#include "lib/file_rights.h"
#include "lib/site/paths.h"
#include "lib/site/user_registration.h"
#include "printmgr/output/conversion.h"
#include "printmgr/reports/report_directory.h"
#include "printmgr/reports/work_files.h"
#include "printmgr/settings/forms.h"
#include "printmgr/texts.h"
#include "spool/printing/printing.h"

namespace {

struct page_range {
    int from, to;  // from 0: with a banner page; to 0: to the end
};

}  // namespace

static std::string banner_page(const report_facts& report) {
    constexpr int bars = 3, bar_width = 80, gap = 7, indent = 20;
    std::string page;
    for (int bar = 0; bar < bars; ++bar) page += std::string(bar_width, 'X') + '\n';
    page.append(gap, '\n');
    for (const auto& [label, value] : {std::pair(txt::banner_title, report.full_title),
                                       {txt::banner_file, report.name},
                                       {txt::banner_user, user_name},
                                       {txt::banner_time, time_text(std::time(nullptr))}})
        page += std::string(indent, ' ') + coded_text(phrase(label) + value) + '\n';
    // This form feed parts the banner from page 1, whose own form feed send_pages cuts off.
    return page + "\n\f";
}

static bool start_job(const report_file& file, const print_setup& setup, page_range range) {
    const report_facts& report = file.facts;
    if (!setup.preform.empty() && !is_open_to_administrators(setup.preform)) {
        mess(txt::cannot_open_file, in_quotes(setup.preform));
        return false;
    }
    // Pages 3 to 5 give 2 to skip and 3 to print. From 0 to 2 gives 3 to print, as the banner
    // counts as a page, and a range that ends before it starts still prints one page. A report
    // without form feeds takes its depth from the setup, as a negative number.
    const print_options options{
        .depth = report.has_form_feeds ? report.length : -leading_number(setup.page_length),
        .width = report.width,
        .pages_to_skip = std::max(range.from - 1, 0),
        .pages_to_print = range.to > 0 ? std::max(range.to - range.from + 1, 1) : 0,
        .form_type = setup.form,
        .printcap = setup.printcap,
        .forms_file = setup.preform};
    // A spooler's file lies where all can see it.
    const narrower_mask mask(file.mode_of_copy(get_tmp_dir() + '/'));
    if (print_set_ex(setup.printer, options) == 0) return true;
    mess(txt::print_setup_error, report.name, txt::report_word);
    return false;
}

// The paper stands at the top of a page, so the form feed before page 1 is left out.
static print_result send_pages(report_file& report, page_range range) {
    // A result other than 0 stops the sending: print_range_done is the regular end of a range, any
    // other value a failure.
    int result = range.from == 0 ? print_fmt(banner_page(report.facts)) : 0;
    report.goto_page(1);
    report_line line;
    // The comparison gives the number of characters to cut, 1 for a form feed at the start of the
    // first line and 0 for all else.
    for (bool is_first = true; result == 0 && report.get_next_line(line); is_first = false)
        result = print_fmt(std::string_view(line.coded).substr(is_first && line.coded[0] == '\f'));
    // The line that ends a range is the first one left out, or without form feeds the last one printed.
    const bool leaves_out_pages =
        range.from > 1 ||
        (result == print_range_done && (line.coded.starts_with('\f') || report.get_next_line(line)));
    // The loop ends in the same way after the last line and at a read error, so the two are told
    // apart here.
    if (report.read_error != 0) print_abort(false);
    if (!was_read_whole(report) || (result != 0 && result != print_range_done)) return print_result::failed;
    return leaves_out_pages ? print_result::in_part : print_result::whole;
}

// Three copies are one job ended with the number 3 where the spooler makes copies, and otherwise
// three jobs of one copy each. A failure in any round ends the loop and makes the whole result a
// failure.
static print_result qprint(report_file& report, const print_setup& setup, page_range range, int copies,
                           print_claim& claim) {
    print_result sent = print_result::failed;
    for (int copy = 0; copy < copies; ++copy) {
        if (!start_job(report, setup, range)) return print_result::failed;
        const bool spooler_copies = spooler_makes_copies();
        const bool passes_through = print_get_pc()->path.empty();
        sent = send_pages(report, range);
        // Stands before print_end, so that a first signal can't end the program between the job's
        // release and the mark. A job that failed needs no such delay.
        if (sent != print_result::failed) claim.hand_over();
        const bool printed = sent != print_result::failed && print_end(spooler_copies ? copies : 1) == 0;
        if (passes_through) disp_refresh_all(1);
        if (!printed) return print_result::failed;
        if (spooler_copies) break;
    }
    return sent;
}

void announce(txt doing, const report_facts& report) {
    show_progress(phrase(doing, report.name, "-", report.title()));
}

print_result print_report(report_file& report, const print_setup& setup, print_claim& claim) {
    if (setup.printer.empty()) {
        mess(txt::no_printer_given);
        return print_result::failed;
    }
    // Fewer than one copy counts as one, and a negative start as 0, which asks for the banner. The
    // value to_the_end becomes 0, which start_job and the XML branch below take as no limit.
    const int to = leading_number(setup.to), copies = std::max(leading_number(setup.copies), 1);
    const page_range range{std::max(leading_number(setup.from), 0), to == to_the_end ? 0 : to};
    if (!report.facts.is_xml)
        return has_a_body(report.facts) ? qprint(report, setup, range, copies, claim) : print_result::failed;
    // Its converter opens it by its name, which another one may have got while the user chose a printer.
    const std::optional<file_status> named = status_without_opening(report.facts.name);
    // No status, as for a remote directory, lets the printing go on. A status that shows another
    // file under the name ends it.
    if (named && !is_chosen_report(report.facts, *named)) return print_result::failed;
    work_files files;
    const std::string path = files.local_report(report);
    const file_descriptor opened = report.for_children();
    // Converting and printing are a single call here, so the claim has to hand over before it and
    // not between the two.
    claim.hand_over();
    if (path.empty() ||
        print_xml(path, setup.printer, setup.form, range.from, range.to, copies, opened.get()) != 0)
        return print_result::failed;
    // Of 10 pages, a range to 9 is a part, while a range to 10 or to 0 is the whole, provided that
    // it starts at page 1 or before.
    const bool leaves_out_pages = range.from > 1 || (range.to > 0 && range.to < report.facts.pages);
    return leaves_out_pages ? print_result::in_part : print_result::whole;
}

bool do_print_all(report_list& list, const print_setup& setup, bool batched_only) {
    int printed = 0, not_owned = 0, in_use = 0;
    bool all_went_well = true;
    // Gives a report only if it could be opened and still waits to be printed. It is asked twice
    // in each round, before the claim and again under it.
    const auto open_waiting = [&](report_list_entry& entry) {
        std::optional<report_file> report = open_listed(entry, not_owned);
        if (report && !is_taken_by_run(report->facts, batched_only)) report.reset();
        return report;
    };
    for (report_list_entry* entry : list.all()) {
        // What isn't printed here isn't claimed either, not even for a moment: its owner's run would miss it.
        if (!open_waiting(*entry)) continue;
        // Lives to the end of the round and so past change_mode. Only then is a signal that has
        // waited raised, and the report is free for others again.
        print_claim claim(entry->facts.name);
        in_use += claim.is_anothers();
        if (claim.is_anothers()) continue;
        std::optional<report_file> report = open_waiting(*entry);  // or somebody else has just printed it
        if (!report) continue;
        announce(txt::now_printing, report->facts);
        // A copy for each report, so that the form chosen for one doesn't carry over to the next.
        print_setup own = setup;
        own.to = "0";
        own.use_form_on_this_printer(report->facts.form);
        const print_result done = print_report(*report, own, claim);
        printed += done != print_result::failed;
        // A report printed in part is no failure but stays unmarked. One printed whole counts as
        // done only if the mark could be set too.
        all_went_well &=
            done == print_result::in_part || (done == print_result::whole && report->change_mode(true));
        entry->facts = report->facts;
    }
    clrmsg();
    tell_count(printed, txt::printed_word, not_owned, txt::not_owned_not_printed);
    if (in_use > 0) mess(in_use, txt::in_use_not_printed);
    return all_went_well && not_owned == 0;
}
