// Files made of reports, here and on the user's PC, and form files made of PCL.
#include <cerrno>
#include <utility>

#include "curses/curses.h"
#include "display/client/services.h"
#include "lib/file_contents.h"
#include "lib/file_rights.h"
#include "lib/held_file.h"
#include "printmgr/actions/actions.h"
#include "printmgr/output/pcl_form.h"
#include "printmgr/output/printing.h"
#include "printmgr/screens/validators.h"

// The file is touched only when a report has been converted.
text_result write_text_file(report_list& list, const std::string& path, converted_form format,
                            page_breaks breaks) {
    std::string content;
    mode_t widest = 0666;
    const action_counts converted = for_chosen_reports(list, [&](report_file& report) {
        announce(txt::now_converting, report.facts);
        widest &= report.mode_of_copy(path);
        return convert_report(report, format, breaks, content);
    });
    clrmsg();
    if (converted.done == 0) return text_result::incomplete;
    const narrower_mask mask(widest);
    if (!write_output_file(path, content)) return text_result::not_written;
    if (converted.failed > 0) return text_result::incomplete;
    mess(format == converted_form::html ? txt::html_file : txt::text_file, in_quotes(path), txt::created);
    return text_result::created;
}

void text_file(report_list& list) {
    constexpr int column = 13;
    std::string path, remove_form_feeds("Y"), html("N");
    const option_form form{
        phrase(txt::text_title),
        5,
        70,
        {{txt::text_prompt, 1, column, path, line_width, textval, txt::text_help, {}, nullptr, longest_path},
         {txt::form_feeds_prompt, 2, column, remove_form_feeds, number_width, yesnoval, txt::form_feeds_help},
         {txt::html_prompt, 3, column, html, number_width, yesnoval, txt::html_help}}};
    while (form_accepted(form) && !path.empty()) {
        const converted_form format = html[0] == 'Y' ? converted_form::html : converted_form::text;
        const page_breaks breaks =
            remove_form_feeds[0] == 'Y' ? page_breaks::empty_lines : page_breaks::form_feeds;
        if (write_text_file(list, path, format, breaks) != text_result::not_written) return;
    }
}

void send2zorterm(report_list& list) {
    constexpr double last_version_without_transfers = 2.0;
    const double version = zorclient_mode ? di_serv_version() : zorclient_version();
    if (version <= last_version_without_transfers && !user_confirms(txt::no_transfers_question)) return;
    std::string name, letter("T");
    const int has_format = list.chosen()[0]->facts.is_xml;
    if (!form_accepted(
            {phrase(txt::pc_title),
             5,
             62,
             {{txt::pc_prompt, 1, 10, name, line_width, pcfileval, txt::pc_help, {}, nullptr, longest_path},
              {txt::format_prompt, 2, 10, letter, 2, xmltxtval, txt::format_help, {}, &has_format}}}) ||
        name.empty())
        return;
    const converted_form of_xml = letter[0] == 'H'   ? converted_form::html
                                  : letter[0] == 'T' ? converted_form::text
                                                     : converted_form::as_stored;
    show_progress(phrase(txt::transferring));
    // All is converted first: whatever reached the screen during the transfer would land in the file.
    std::string content;
    const action_counts converted = for_chosen_reports(list, [&](report_file& report) {
        return convert_report(report, report.facts.is_xml ? of_xml : converted_form::text,
                              page_breaks::form_feeds, content);
    });
    const bool sent = converted.done > 0 && send_to_pc(name, std::move(content));
    clrmsg();
    if (sent && converted.failed == 0) mess(txt::pc_file, in_quotes(name), txt::created);
}

namespace {

struct pcl_answers {
    std::string source = {}, target = {}, size{"N"};
    std::string approved_target = {};

    field_verdict talvenformval();
    bool hp_form_name_maint();
};

}  // namespace

field_verdict pcl_answers::talvenformval() {
    if (!target.empty() && target == source) {
        target = "";
        return refuse(txt::names_identical);
    }
    const field_verdict found =
        !target.empty() && target == approved_target ? field_verdict::accepted : textval(target);
    if (found == field_verdict::accepted) approved_target = target;
    return found;
}

bool pcl_answers::hp_form_name_maint() {
    constexpr int column = 16;
    const auto valid_source = [this](std::string& value) {
        const field_verdict found = hpformval(value);
        if (found == field_verdict::accepted) target = sibling_name(value, ".frm");
        return found;
    };
    const auto valid_target = [this](std::string&) { return talvenformval(); };
    return form_accepted(
        {phrase(txt::pcl_title),
         9,
         74,
         {{txt::pcl_prompt,
           1,
           column,
           source,
           line_width,
           valid_source,
           txt::pcl_help,
           {},
           nullptr,
           longest_path},
          {txt::form_file_prompt,
           2,
           column,
           target,
           line_width,
           valid_target,
           txt::form_file_help,
           {},
           nullptr,
           longest_path},
          {txt::form_size_prompt, 3, column, size, number_width, formsizeval, txt::form_size_help}},
         false,
         {{txt::pcl_warning_prompt, 5, 0},
          {txt::pcl_warning, 5, column},
          {txt::pcl_warning_end, 6, column}}});
}

void hp_form_file() {
    pcl_answers answers;
    if (!answers.hp_form_name_maint() || answers.talvenformval() != field_verdict::accepted) return;
    show_progress(phrase(txt::now_converting, answers.source));
    const held_file source(answers.source);
    const std::optional<std::string> pcl = file_contents(source.path());
    clrmsg();
    if (!pcl) return mess(txt::cannot_open_file, in_quotes(answers.source));
    const narrower_mask mask(mode_of_copy(source.path(), answers.target));
    if (write_output_file(answers.target, pcl_to_form(*pcl, answers.size[0] == 'W')))
        mess(txt::form_file, in_quotes(answers.target), txt::created);
}
