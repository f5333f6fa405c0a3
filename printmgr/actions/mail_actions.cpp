// Mailing reports, and letting other users at a report, which they are told by mail.
#include <algorithm>
#include <array>

#include "lib/site/user_registration.h"
#include "printmgr/actions/actions.h"
#include "printmgr/output/mailing.h"
#include "printmgr/output/printing.h"
#include "printmgr/reports/access.h"
#include "printmgr/screens/prompted_fields.h"
#include "printmgr/screens/validators.h"
#include "spool/mail/mail.h"

namespace {

// Ends a field that can't show all who are tagged. The tags hold as long as it stays there.
constexpr std::string_view more_names = "...";
constexpr std::size_t names_room = line_width - 1;

struct letter {
    bool grants_access;  // then only users count, and not the user himself
    addressees to;
    std::string users = {}, subject = {}, registered{"N"};
    std::array<std::string, 5> note = {};

    bool take_name(const std::string& word);
    void take_names(bool tell);
    field_verdict userval();
    bool show_mail_users_and_lists();
    int run_its_form();
    std::size_t filled_note_lines() const;
};

}  // namespace

bool letter::take_name(const std::string& word) {
    if (!grants_access) return to.add(word);
    const int index = find_mail_help(to.known, word);
    if (index >= 0 && to.known[index].name != user_name) to.known[index].tagged = true;
    return index >= 0 || is_login(word);
}

void letter::take_names(bool tell) {
    if (users.size() > more_names.size() && users.ends_with(more_names)) return;
    to.clear();
    std::string kept;
    for (const std::string& word : words_of(users)) {
        if (take_name(word))
            kept += (kept.empty() ? "" : " ") + word;
        else if (tell)
            mess(txt::user, grants_access ? in_quotes(word) : word, phrase(txt::is_invalid) + '.',
                 txt::entry_removed);
    }
    users = kept;
}

field_verdict letter::userval() {
    take_names(true);
    if (!users.empty()) return field_verdict::accepted;
    return grants_access ? field_verdict::complete : refuse(txt::users_mandatory);
}

bool letter::show_mail_users_and_lists() {
    if (show_mail_help(to.known) < 0) return false;
    std::erase_if(to.typed, [](const std::string& word) { return !is_mail_address(word); });
    std::string names;
    for (const std::string& address : to.typed) names += address + ' ';
    for (const mail_help_entry& entry : to.known) {
        if (!entry.tagged || entry.kind != recipient_kind::person) continue;
        if (names.size() + entry.name.size() > names_room || words_of(entry.name).size() != 1) {
            names = names.substr(0, names_room - more_names.size() - 1) + ' ' + std::string(more_names);
            break;
        }
        names += entry.name + ' ';
    }
    users = strip_trail(names);
    return !users.empty();
}

int letter::run_its_form() {
    constexpr int column = 14, first_note_row = 5;
    std::vector<prompted_field> fields = {{txt::users_prompt, 1, column, users, line_width,
                                           [this](std::string&) { return userval(); },
                                           grants_access ? txt::access_users_help : txt::users_help,
                                           [this] { return show_mail_users_and_lists(); }}};
    if (!grants_access)
        fields.push_back(
            {txt::registered_prompt, 2, column, registered, number_width, yesnoval, txt::registered_help});
    fields.push_back({txt::subject_prompt,
                      3,
                      column,
                      subject,
                      line_width,
                      {},
                      txt::subject_help,
                      {},
                      nullptr,
                      longest_path});
    for (int line = 0; line < std::ssize(note); ++line)
        fields.push_back({line == 0 ? txt::note_prompt : txt{},
                          first_note_row + line,
                          column,
                          note[line],
                          line_width,
                          {},
                          grants_access ? txt::access_note_help : txt::note_help});
    const int result =
        run_form({phrase(grants_access ? txt::access_title : txt::mail_title), 12, 70, std::move(fields)});
    take_names(false);  // the field may have got an earlier text back
    return result;
}

std::size_t letter::filled_note_lines() const {
    std::size_t lines = note.size();
    while (lines > 0 && note[lines - 1].empty()) --lines;
    return lines;
}

static void start_mail(const letter& mail, std::size_t note_lines, bool with_empty_line) {
    mail_start(mail.subject);
    if (with_empty_line) mail_add_line("");
    for (std::size_t line = 0; line < note_lines; ++line) mail_add_line(mail.note[line]);
}

// --- Access lists ---

static std::string shown_access_list(std::string list) {
    if (const std::size_t comma = list.find(',', names_room - 1); comma != list.npos)
        list.replace(comma, list.npos, more_names);
    std::ranges::replace(list, ',', ' ');
    return strip_trail(list);
}

static std::string tagged_names(const mail_help_list& users, std::size_t room) {
    std::string list;
    for (const mail_help_entry& user : users) {
        if (!user.tagged) continue;
        const std::string longer = list + (list.empty() ? "" : ",") + user.name;
        if (longer.size() > room) {
            mess(txt::access_list_full, in_quotes(user.name));
            break;
        }
        list = longer;
    }
    return list;
}

static void user_access_mail(const letter& mail, const std::string& new_list, const std::string& old_list) {
    addressees newcomers;
    for (const std::string& name : words_of(new_list, ","))
        if (!check_user_security(name, old_list)) newcomers.typed.push_back(name);
    if (newcomers.empty()) return;
    start_mail(mail, mail.filled_note_lines(), true);
    mail2user_list(newcomers, false);
    mail_cancel();
}

void mail_reports(report_list& list) {
    letter mail{false, {create_mail_help(mail_help_everything), {}}};
    if (!list.works_on_tags()) mail.subject = list.current_entry()->facts.title();
    if (mail.run_its_form() == di_key_cancel || mail.users.empty()) return;
    const bool has_note = mail.filled_note_lines() > 0;
    start_mail(mail, has_note ? mail.note.size() : 0, has_note);
    const action_counts added = for_chosen_reports(list, [](report_file& report) {
        announce(txt::now_mailing, report.facts);
        return send2mail(report);
    });
    if (added.done > 0 && added.failed == 0) mail2user_list(mail.to, mail.registered[0] == 'Y');
    mail_cancel();
    clrmsg();
}

void user_access(report_list& list) {
    report_list_entry& entry = *list.current_entry();
    if (!open_entry(entry, with_messages)) return;
    const report_facts& report = entry.facts;
    const std::string old_list = user_access_of(report);
    const std::size_t room = report.is_xml ? longest_access_list : old_list.size();
    if (room == 0) return mess(txt::no_access_list);
    if (!report.status.belongs_to(user_name)) return mess(txt::not_the_owner);

    letter mail{true, {create_mail_help(mail_help_users), {}}};
    for (const std::string& name : words_of(old_list, ",")) mail.take_name(name);
    mail.users = shown_access_list(old_list);
    mail.subject = phrase(txt::access_subject, report.name);
    mail.note[0] = report.title();
    mail.note[1] = phrase(txt::access_granted);
    if (mail.run_its_form() < 0 || mail.users.empty()) return;
    const std::string new_list = tagged_names(mail.to.known, room);
    if (change_access(report.name, new_list)) user_access_mail(mail, new_list, old_list);
    open_entry(entry, open_quietly);
    clrmsg();
}
