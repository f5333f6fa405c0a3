// The menu of what is needed less often.
#include "printmgr/screens/screens.h"

bool restricted_access = false;

// Whoever has set a range expects its pages, and would send somebody all the others.
static bool wants_all_pages(const workplace& place) {
    // A value of 0 here sets no limit. For a report of 8 pages, 1 to 5 brings the question, while
    // 1 to 8 and 1 to 0 don't. Only the first chosen report is compared, and there must be one.
    const int to = leading_number(place.setup.to);
    const bool has_range =
        leading_number(place.setup.from) > 1 || (to > 0 && to < place.list.chosen()[0]->facts.pages);
    return !has_range || user_confirms(txt::all_pages_question);
}

void xtra_menu(workplace& place) {
    constexpr int width = 22, column = 57;
    report_list& list = place.list;
    const auto whole = [&place](void (*action)(report_list&)) {
        // The action is captured by value because the parameter is gone by the time the button
        // runs, while place outlives the menu.
        return [&place, action] {
            if (wants_all_pages(place)) action(place.list);
        };
    };
    buttons entries = {
        {txt::xtra_text, txt::xtra_text_help, whole(text_file)},
        {txt::xtra_pcl, txt::xtra_pcl_help, hp_form_file},
        {txt::xtra_fax, txt::xtra_fax_help, [] { mess(txt::no_fax); }},
        {txt::xtra_mail, txt::xtra_mail_help, whole(mail_reports)},
        {txt::xtra_pc, txt::xtra_pc_help, whole(send2zorterm)},
        {txt::xtra_form_type, txt::xtra_form_type_help, [&] { form_type(place.setup); }},
        {txt::xtra_forms, txt::forms_maint_help, [&] { forms_maint(list); }},
        {txt::xtra_status, txt::status_help, [&] { show_status(place.setup); }},
        {txt::xtra_cancel, txt::cancel_job_help, [&] { cancel_job(place.setup); }},
        {txt::xtra_remove, txt::remove_many_help, [&] { remove_by_age(list); }},
        {txt::xtra_defaults, txt::defaults_help, [&] { user_defaults(place); }},
        {txt::xtra_access, txt::xtra_access_help, [&] { user_access(list); }},
    };
    if (!in_user_summary())
        entries.push_back(
            {txt::xtra_summary, txt::summary_help, [&] { user_summary(place); }, administrator_level});

    // Entries must go before the table is built, because the choice made in the table is used as
    // an index into entries.
    if (restricted_access)
        std::erase_if(entries, [](auto& entry) { return entry.label == txt::xtra_remove; });

    std::vector<menu_button> table;
    for (const button& entry : entries) {
        table.push_back(menu_entry(entry));
        // The size already includes this entry, so the rows start at 1.
        table.back().row = static_cast<std::int16_t>(table.size());
        table.back().col = 1;
    }
    const int rows = static_cast<int>(table.size()) + 1;
    const int choice = get_popup(rows, width, -1, column, phrase(txt::xtra_help), {}, table, 0, {}, 0);
    // A negative choice runs nothing. The action starts after the popup has returned, while the
    // locals it captured by reference still exist.
    if (choice >= 0) entries[choice].action();
}
