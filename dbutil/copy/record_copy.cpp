/*
 * Carries the records of one file over into another and tells the user what was lost on the way.
 * copy_file opens the source, looks for room on the disk, has make_dest settle what becomes of a
 * file already there, and lets copy_objs read, convert and write record by record. After a whole
 * conversion rem_source takes the old file away. A full disk can send copy_file round again with
 * another directory, which is stored in the caller's plan. Failed calls leave their reason in the
 * global iserrno, so it has to be read before another call sets it.
 */
#include "dbutil/copy/record_copy.h"

#include <sys/stat.h>
#include <sys/statvfs.h>

#include <algorithm>
#include <cerrno>
#include <ctime>
#include <filesystem>

#include "dbaccess/dbaccess.h"
#include "dbaccess/layouts.h"
#include "dbutil/copy/copy_run.h"
#include "dbutil/copy/record_files.h"
#include "display/widgets/dialogs.h"
#include "lib/new_file.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/text.h"
#include "lib/values/dates.h"
#include "lib/values/stored_values.h"
#include "lib/values/value_format.h"

namespace zorcopy {

static bool may_ask() {
    return settings.dontstop != pausing::never && !_batched;
}

// --- room on the disk

constexpr long long block_size = 512;

// Rounds up: 1 byte and 512 bytes take 1 block, 513 take 2. A file that stat can't examine counts
// as 0 and adds nothing to the need.
static long long blocks_of(const std::string& path) {
    struct stat status;
    return stat(path.c_str(), &status) == 0 ? (status.st_size + block_size - 1) / block_size : 0;
}

// Says so when there is too little, or when `anyway`.
static bool report_room(const copy_plan& plan, bool anyway) {
    const std::string &from = plan.source.file, &to = plan.destination.file;
    // Only an estimate: the size of the source as it stands, whatever the new layout makes of a
    // record. The index counts too, unless the destination holds lines.
    long long needed = blocks_of(plan.source.layout.file_type == 'I' ? from + ".dat" : from);
    if (plan.source.layout.file_type == 'I' && !holds_lines(plan.destination.layout))
        needed += blocks_of(from + ".idx");
    struct statvfs device {};
    const bool is_known = statvfs((directory_of(to) + '.').c_str(), &device) == 0;
    const auto free = static_cast<long long>(device.f_bavail * device.f_frsize / block_size);
    // Silent when the room is unknown, when there is enough, or when the file system reports no
    // blocks at all. A need equal to the free room is still reported.
    if (!anyway && (!is_known || needed < free || device.f_blocks == 0)) return false;
    mess("%s '%s' %s %lld %s %lld %s", text_of(tx::file), to.c_str(), text_of(tx::needs), needed,
         text_of(tx::blocks_only), free, text_of(tx::free_on_device));
    return true;
}

// The answer: "y", "n", or a directory that exists.
static std::string ask_for_room() {
    constexpr int longest_answer = 60;
    for (std::string answer;;) {
        mess("%s", text_of(tx::try_to_create));
        if (!read_answer(answer, longest_answer) || answer == "n" || answer == "N") return "n";
        if (answer == "y" || answer == "Y") return "y";
        if (answer.empty()) continue;
        std::error_code ignored;
        if (const std::string name = swap_environ(answer); std::filesystem::is_directory(name, ignored))
            return name;
        message("%s '%s' %s", lang_trans(common_text::directory), answer.c_str(),
                text_of(tx::does_not_exist));
    }
}

// False when the user gives up.
static bool find_room(copy_plan& plan, bool must_ask) {
    // Each directory the user names is checked in its turn. must_ask forces the report in the
    // first round only. Where no question may be put, a shortage is reported and the copy is tried
    // all the same.
    for (; report_room(plan, must_ask) && may_ask(); must_ask = false) {
        const std::string answer = ask_for_room();
        if (answer == "y") break;
        if (answer == "n") {
            mess("%s", text_of(tx::use_w));
            raise_level(level_warning);
            return false;
        }
        plan.destination.file = with_slash(answer).append(base_name(plan.destination.file));
    }
    return true;
}

// --- the destination

namespace {

enum class existing_file { stays, is_merged, is_replaced };  // in the order of the buttons

}  // namespace

// The answer holds for one file.
static existing_file ask_merge_overwrite() {
    constexpr int height = 5, width = 50, least_button = -10;
    // The settings answer first, and overwriting goes before merging when both are set. A batch
    // with neither leaves the file as it is.
    if (settings.overwrt) return existing_file::is_replaced;
    if (settings.merge) return existing_file::is_merged;
    if (_batched) return existing_file::stays;
    screen_text warning[] = {{.row = 1, .text = text_of(tx::data_present)}};
    // Centres the line: 20 characters in a width of 50 start in column 15, and a text too long in
    // column 0.
    warning[0].col = std::max((width - static_cast<int>(warning[0].text.size())) / 2, 0);
    menu_button buttons[] = {
        {.row = height - 1, .label = text_of(tx::leave_intact)},
        {.row = height - 1, .label = text_of(tx::merge), .help = text_of(tx::merge_help)},
        {.row = height - 1, .label = text_of(tx::truncate), .help = text_of(tx::truncate_help)}};
    const int choice =
        get_messagebox(height, width, -1, -1, "ZORCOPY", warning, buttons, least_button, message_proc, 0);
    check_signals();
    // A negative choice belongs to no button and counts as 0, which leaves the file alone.
    return static_cast<existing_file>(std::max(choice, 0));
}

// Hours beyond the day have none, and the hour that comes twice when the clocks go back has another's.
static bool has_no_text(const object_field& field, const std::uint8_t* record) {
    if (!is_moment(field.type)) return false;
    // A field may hold several values side by side: with a size of 8 and a width of 24 they begin
    // 0, 8 and 16 bytes from its offset.
    for (int at = field.offset; at < field.offset + field.width(); at += field.size) {
        if (fmt_fld(record + at, field.desc, field.type).find('?') != std::string::npos) return true;
        double moment = 0;
        get_val(record + at, field.desc, moment);
        if (field.type == column_type::date_time && comes_again(static_cast<std::int64_t>(moment)))
            return true;
    }
    return false;
}

// Gives the first field whose value is lost: a text that had to be changed, or a moment that has none.
static const object_field* make_fit_for_line(const object_layout& layout, std::uint8_t* record) {
    // The character put in must differ from the separator, or the changed text would still split
    // the line: a blank, but an underscore where the blank itself separates.
    const char separator = bare_separator(layout), in_its_place = separator == ' ' ? '_' : ' ';
    const object_field* changed = nullptr;
    for (const object_field& field : layout.fields) {
        if (!changed && has_no_text(field, record)) changed = &field;
        if (is_numeric(field.desc)) continue;
        for (int at = field.offset; at < field.offset + field.width(); at += field.size) {
            const std::string_view text = get_text({record + at, field.size});
            // Trailing blanks stay outside the span. For a text of blanks alone find_last_not_of
            // gives npos, which plus 1 wraps to 0, so the span is empty. It points into the
            // record, which is changed in place.
            const std::span value(record + at, text.find_last_not_of(' ') + 1);
            // The call stands before the test of `changed`, since later texts must be made fit too
            // when a loss has already been found.
            if (::make_fit_for_line(value, separator, in_its_place) && !changed) changed = &field;
        }
    }
    return changed;
}

// --- one attempt at a copy

namespace {

// One attempt; copy_file makes a new object for each retry. The plan and the reader must outlive
// it, and the destination's name in the plan must not change meanwhile, since `name` points into
// that string. make_dest has to succeed before copy_objs is called.
class record_copy {
  public:
    record_copy(const copy_plan& what, record_reader& from)
        : plan(what), name(what.destination.file.c_str()), source(from), destination(what) {}

    bool make_dest();
    copy_result copy_objs();
    bool wants_other_device = false;

  private:
    void show_key(tx heading) const;
    void count_record();
    bool check_line();
    void report_changes(const std::vector<changed_value>& changed) const;
    bool write_record();
    void report_write_error(int error, bool of_this_record);
    void report_totals() const;

    const copy_plan& plan;
    const char* name;  // of the destination
    record_reader& source;
    record_writer destination;
    std::vector<std::uint8_t> record = empty_record(plan.destination.layout);
    bool merges = false;
    long copied = 0, duplicates = 0, left_out = 0;
    std::time_t progress_shown = 0;
};

}  // namespace

bool record_copy::make_dest() {
    const bool has_lost_its_index = destination.has_lost_its_index();
    // Data without its index is left alone unless overwriting was ordered. In that case create is
    // told below that a file is there, whatever exists() says.
    if (has_lost_its_index && !settings.overwrt) {
        note_fatal(level_error);
        mess("%s '%s' %s", text_of(tx::destination_file), name, text_of(tx::index_is_lost));
        return false;
    }
    const bool existed = destination.exists();
    const existing_file old = existed ? ask_merge_overwrite() : existing_file::is_replaced;
    if (old == existing_file::stays) {
        if (plan.is_conversion) raise_level(level_warning);  // made a moment ago
        mess("%s '%s' %s", text_of(tx::destination_file), name, text_of(tx::unchanged));
        return false;
    }
    merges = old == existing_file::is_merged;
    if (merges ? destination.open_to_add(source) : destination.create(source, existed || has_lost_its_index))
        return true;
    note_fatal(level_error);
    mess("%s %d - %s '%s'", text_of(tx::error), iserrno, text_of(tx::cannot_open_destination), name);
    return false;
}

void record_copy::show_key(tx heading) const {
    const object_layout& layout = plan.destination.layout;
    const auto show = [&](const object_field& field) {
        const std::string value(trimmed(fmt_fld(record.data() + field.offset, field.desc, field.type)));
        mess(" %s = %s", std::string(field.name).c_str(), value.c_str());
    };
    mess("%s", text_of(heading));
    if (!layout.keys.empty())
        for (const object_key_part& part : layout.keys[0].parts) show(*layout.find(part.field));
    blank_line();
}

void record_copy::count_record() {
    constexpr int every = 100, least_seconds = 2;
    // The clock is asked only at the first record and at each hundredth. At 100 records a second
    // the count shows at 1 and then at about 200, as 2 seconds must lie between. progress_shown
    // begins at 0, so the first record isn't held back.
    if (++copied != 1 && copied % every != 0) return;
    const std::time_t now = std::time(nullptr);
    if (_batched || now - progress_shown < least_seconds) return;
    progress_shown = now;
    show_progress(text_format("%s %ld", text_of(tx::at_record), copied));
}

// False for a line that is no record of the object.
bool record_copy::check_line() {
    // last_line tells how the line just read fitted the source's layout, so this has to run before
    // the next read.
    if (!holds_lines(plan.source.layout) || last_line.state == line_fit::whole) return true;
    note_loss();
    raise_level(level_warning);
    mess("%s", text_of(tx::could_be_lost));
    const std::string place = text_format("         %s %ld", text_of(tx::line), source.line());
    if (!last_line.field.empty() && last_line.value.empty())
        mess("%s: %s '%s'", place.c_str(), text_of(tx::no_value_for), std::string(last_line.field).c_str());
    else if (!last_line.field.empty())
        mess("%s: '%s' %s '%s'", place.c_str(), std::string(last_line.field).c_str(),
             text_of(tx::cannot_hold), last_line.value.c_str());
    else if (!last_line.value.empty())
        mess("%s: %s '%s'", place.c_str(), text_of(tx::no_field_for), last_line.value.c_str());
    else
        mess("%s %s", place.c_str(), text_of(tx::line_is_empty));
    // A text that was cut still makes a record, which is copied after the warning. Other misfits
    // are counted, and copy_objs leaves the line out.
    if (last_line.state == line_fit::cut_text) return true;
    ++left_out;
    return false;
}

void record_copy::report_changes(const std::vector<changed_value>& changed) const {
    // Values that the new fields can't hold don't stop the copy: the record is still written.
    // copy_flds has filled it before this is called, so the key shown is the new one.
    if (changed.empty()) return;
    note_loss();
    raise_level(level_warning);
    mess("%s", text_of(tx::could_be_lost));
    for (const changed_value& lost : changed)
        mess("         '%s' %s '%s'", std::string(lost.field->name).c_str(), text_of(tx::cannot_hold),
             lost.value.c_str());
    show_key(tx::primary_key);
}

// False when the copy can't go on.
bool record_copy::write_record() {
    const object_layout& layout = plan.destination.layout;
    if (const object_field* const unfit =
            holds_lines(layout) ? make_fit_for_line(layout, record.data()) : nullptr) {
        note_loss();
        raise_level(level_warning);
        mess("%s", text_of(tx::could_be_lost));
        mess("         '%s' %s", std::string(unfit->name).c_str(), text_of(tx::not_for_a_line));
        show_key(tx::primary_key);
    }
    if (destination.write(record.data())) {
        count_record();
    } else if (iserrno == ISERR_DUPLICATE) {
        // A duplicate is left out and counted, and the copy goes on with the next record.
        note_loss();
        ++duplicates;
        show_key(tx::duplicate_key);
    } else {
        // The error is handed over as a value, as the closing of files in there may set iserrno
        // anew.
        report_write_error(iserrno, true);
        return false;
    }
    return true;
}

void record_copy::report_write_error(int error, bool of_this_record) {
    const bool is_gone = destination.discard();  // first, so that the log has room for the messages
    flush_log();
    note_warning();
    const bool is_full = error == ISERR_NO_SPACE || error == ENOSPC;
    // Another device is offered only in a bulk copy where questions may be put. On a yes the error
    // level and text are left out, since copy_file tries again.
    wants_other_device = is_full && settings.is_bulk() && may_ask() && ask_yes(text_of(tx::other_device));
    if (!wants_other_device) {
        raise_level(level_error);
        mess("%s '%s'", text_of(tx::write_failed), name);
        mess("%s %s", text_of(tx::error_is), err_desc(error));
        if (of_this_record) show_key(tx::primary_key);
    }
    // Records already merged are not taken back, so that file stays. A replacement is mostly
    // written under a working name, so the former file can still exist after a discard that went
    // well.
    if (merges)
        mess("'%s' %s", name, text_of(tx::not_removed));
    else if (!is_gone)
        mess("%s '%s'", text_of(tx::cannot_remove), name);
    else if (destination.exists())  // perhaps somebody else has made it meanwhile
        mess("%s '%s' %s", text_of(tx::destination_file), name, text_of(tx::unchanged));
    else
        mess("'%s' %s", name, text_of(tx::removed));
}

void record_copy::report_totals() const {
    end_progress();
    mess("%s", text_of(tx::finished));
    mess("%s '%s' = %ld", text_of(tx::total_copied), name, copied);
    if (duplicates > 0) {
        raise_level(level_warning);
        mess("%ld %s", duplicates, text_of(tx::duplicates));
    }
    if (left_out > 0) mess("%ld %s", left_out, text_of(tx::lines_left_out));
    log_time(tx::end_time);
}

copy_result record_copy::copy_objs() {
    log_time(tx::start_time);
    if (const int count = source.known_count(); count >= 0) mess("%s %d", text_of(tx::total_records), count);
    std::vector<std::uint8_t> read = empty_record(plan.source.layout);
    // Where both sides share a layout, the record is read straight into its final place and
    // copy_flds gets the same address twice.
    std::uint8_t* const arrival = plan.shares_layout ? record.data() : read.data();
    // A failed start and a failed read both end the loop with the reason in iserrno; the regular
    // one is ISERR_END.
    for (bool started = source.start(settings.reverse); started && source.read(arrival);) {
        check_signals();
        if (!check_line()) continue;
        report_changes(copy_flds(plan, arrival, record.data()));
        if (!write_record()) return copy_result::broken_off;
    }
    // Kept at once, as close may set iserrno anew.
    const int error = iserrno;
    // A conversion holds on to the source, whose lock has to last until rem_source is through.
    if (!plan.is_conversion) source.close();
    // After a failed read outside a bulk copy, the records that did come are still finished and
    // put in place. The result is broken_off all the same, so copy_file leaves the old file alone.
    if (error != ISERR_END) {
        raise_level(level_warning);
        note_warning();
        mess("%s %d %s '%s'", text_of(tx::error), error, text_of(tx::reading_source),
             plan.source.file.c_str());
        if (settings.is_bulk()) {  // the next run would take a part of the file for all of it
            mess("%s '%s'", text_of(tx::kept_as), destination.keep_aside().c_str());
            return copy_result::broken_off;
        }
    }
    if (!destination.finish()) {
        report_write_error(iserrno, false);
        return copy_result::broken_off;
    }
    report_totals();
    return error == ISERR_END ? copy_result::whole : copy_result::broken_off;
}

static bool open_source(record_reader& source, const std::string& name) {
    if (source.open(!settings.unloaddata && !settings.copy_data_area)) return true;
    note_fatal(level_warning);
    mess("%s %d - %s '%s'", text_of(tx::error), iserrno, text_of(tx::cannot_open_source), name.c_str());
    return false;
}

// What was moved to another disk, leaving a link behind. It stays, as others may know it by its own name.
static std::vector<std::string> files_behind_links(const copy_side& source) {
    const bool is_indexed = source.layout.file_type == 'I';
    std::vector<std::string> files{source.file + (is_indexed ? ".dat" : "")};
    if (is_indexed) files.push_back(source.file + ".idx");
    std::error_code ignored;
    std::erase_if(files,
                  [&](const std::string& file) { return !std::filesystem::is_symlink(file, ignored); });
    std::ranges::transform(files, files.begin(), behind_links);
    return files;
}

static void rem_source(const copy_side& source) {
    const char* const name = source.file.c_str();
    const bool is_clean = !troubles.warning && !troubles.fatal;
    // The user is asked after trouble, or when he wants to be asked each time, and his yes removes
    // the file even after a loss. Where no question is put, a loss keeps the old file, and those
    // of sysinfo stay without a word.
    if (may_ask() && (!is_clean || settings.dontstop == pausing::always)) {
        mess_nolog("");
        if (!ask_yes(text_format("%s '%s' (Y/N)?", text_of(tx::remove_old), name))) return;
    } else if (troubles.loss) {
        return mess("'%s' %s", name, text_of(tx::not_removed));
    } else if (source.file.starts_with(talvendir + "sysinfo/") ||
               source.layout.file.starts_with("sysinfo.")) {
        return;
    }
    // Looked up before the erasing, as the links themselves may be gone after it.
    const std::vector<std::string> left = files_behind_links(source);
    if (!data_file(source.layout, source.file).erase()) {
        raise_level(level_warning);  // older programs go on using it
        return mess("%s %d %s", text_of(tx::error), iserrno, text_of(tx::removing_old));
    }
    mess("%s", text_of(tx::old_removed));
    for (const std::string& file : left) mess("'%s' %s", file.c_str(), text_of(tx::not_removed));
}

copy_result copy_file(copy_plan& plan) {
    for (bool is_retry = false;; is_retry = true) {
        // Opened anew in each round, since a retry copies from the first record again and not from
        // where the last attempt stopped.
        record_reader source(plan.source);
        if (!open_source(source, plan.source.file)) return copy_result::not_begun;
        // A retry asks for a directory even if the room seems enough, as the disk has just proved
        // to be full.
        if (!find_room(plan, is_retry)) {
            // The failed attempt did not raise the level to error, because a retry was to follow.
            if (is_retry) raise_level(level_error);
            return copy_result::not_begun;
        }
        record_copy copy(plan, source);
        if (!copy.make_dest()) return copy_result::not_begun;
        const copy_result result = copy.copy_objs();
        // Nobody can have stored a record in the old file since it was read, as it is still locked.
        if (result == copy_result::whole && plan.is_conversion && !settings.copy_data_area)
            rem_source(plan.source);
        if (!copy.wants_other_device) return result;
    }
}

}  // namespace zorcopy
