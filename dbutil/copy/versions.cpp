/*
 * Brings the files of the dictionary's objects up to their current definitions, or unloads or
 * loads them, as the settings say. new_version takes the names it is given or gathers them itself,
 * and walk looks each one up and passes it to do_object, which compares the dictionary with the
 * files on disk and then copies, warns or does nothing. Lookups share one record buffer, dict.obj,
 * so whatever is needed later is first copied into a definition. A conversion closes the
 * dictionaries, and walk opens them again before the next name. With child processes the copying
 * is handed over to them.
 */
#include "dbutil/copy/versions.h"

#include <unistd.h>

#include <cctype>
#include <ctime>
#include <filesystem>
#include <optional>
#include <set>
#include <string>
#include <system_error>
#include <utility>
#include <vector>

#include "dbaccess/dictionary/dictionary.h"
#include "dbaccess/dictionary/dictionary_layouts.h"
#include "dbaccess/dictionary/dictionary_records.h"
#include "dbaccess/isam/isam.h"
#include "dbutil/copy/children.h"
#include "dbutil/copy/copy_run.h"
#include "dbutil/copy/record_copy.h"
#include "display/display.h"
#include "lib/site/given_names.h"
#include "lib/site/paths.h"
#include "lib/text.h"

namespace zorcopy {

namespace {

// What the walk needs of an object's record.
struct definition {
    // Copies and not views into the buffer, as they must outlast the next lookup.
    std::string name, file;
    // old_number leads to the definition before this one; with 0 or less there is none.
    int number, old_number;
    char version, type;

    bool has_file(const char* extension) const {
        return access((file_to_copy(file, version) + extension).c_str(), F_OK) == 0;
    }
    // An indexed file is known by its index, any other by its bare name.
    bool is_there() const { return has_file(type == 'I' ? ".idx" : ""); }
};

}  // namespace

// Needs a successful lookup just before it. The old number is read as a signed 16-bit one, so
// 0xFFFF becomes -1 and ends the search in find_old_version just as 0 does.
static definition definition_in_buffer() {
    const std::uint8_t* const record = dict.obj.data();
    return {.name = std::string(get(record, dict_object::obj_name)),
            .file = std::string(get(record, dict_object::obj_file)),
            .number = get(record, dict_object::obj_id),
            .old_number = static_cast<std::int16_t>(get(record, dict_object::obj_old_id)),
            .version = static_cast<char>(get(record, dict_object::obj_version)),
            .type = static_cast<char>(get(record, dict_object::obj_type))};
}

// They are closed during a copy, whose files may be a dictionary's own.
static void need_dictionaries() {
    // After an object that needed no conversion they are still open.
    if (num_dicts > 0) return;
    dict_trap_open_errors = 1;
    if (open_dict(settings.dict, true) == 0) return;
    mess("%s '%s' (errno=%d)", text_of(tx::cannot_open_dictionary), settings.dict.c_str(), iserrno);
    end_run(level_error);
}

// From "a" up to the old versions.
static std::vector<std::string> all_objects() {
    // A name that several dictionaries have is taken once. The whole list is gathered before the
    // first copy, because a conversion closes the dictionaries and a walk through them could not
    // simply go on.
    std::set<std::string> names;
    for (int dictionary = 0; dictionary < num_dicts; ++dictionary) {
        put(dict.obj.data(), dict_object::obj_name, "a");
        pos_object(dictionary, 1);
        // The mark ~ sorts behind the letters, so the first old version ends this dictionary's
        // part.
        while (nxt_object(dictionary) >= 0 && dict.obj[dict_object::obj_name.at] != old_version_mark)
            names.emplace(get(dict.obj.data(), dict_object::obj_name));
    }
    return {names.begin(), names.end()};
}

// The newest definition before this one whose data is there. An indexed file is loaded from its own lines.
static std::optional<definition> find_old_version(const definition& object, int dictionary) {
    // A ring of old numbers would never end: fifty definitions are looked at, and the 51st step
    // gives up with a warning.
    constexpr int most_steps = 50;
    int number = settings.loads() && object.type == 'I' ? object.number : object.old_number;
    // With an object 40 whose old number is 31, and 31 leading on to 12, a conversion tries 31
    // first and then 12, and returns the first whose file exists.
    for (int step = 1; number > 0; ++step) {
        if (step > most_steps) {
            note_fatal(level_warning);
            mess("%s '%s'", text_of(tx::old_id_loop), object.name.c_str());
            break;
        }
        put(dict.obj.data(), dict_object::obj_id, static_cast<unsigned>(number));
        // Key 2 finds an object by its number. A number that is no longer there ends the search
        // without a message.
        if (get_object(dictionary, 2) < 0) break;
        const definition old = definition_in_buffer();
        // Unless files are being unloaded, print_format makes an indexed definition count by its
        // bare name instead of its .idx.
        const bool is_indexed = old.type == 'I' && (settings.unloaddata || !settings.print_format);
        if (old.has_file(settings.loadrdbms == loading::from_dif_files ? ".dif" : is_indexed ? ".idx" : ""))
            return old;
        number = old.old_number;
    }
    return std::nullopt;
}

// Whether the object of that old definition has its records in the new file, too, or already in its own.
static bool needs_no_old_file(const std::string& old_name, const definition& object,
                              const copy_side& source) {
    // With another record the new file can't stand in for the old one, so the old definition still
    // needs it.
    if (!has_same_record(gen_ob_dict(old_name).layout, source.layout)) return false;
    if (get_object_named(old_name.substr(old_name.find('-') + 1)) < 0) return true;  // a long name was cut
    const definition now = definition_in_buffer();
    // Either its current object uses the very file that is being made, or it already has one of
    // its own.
    return file_to_copy(now.file, now.version) == file_to_copy(object.file, object.version) || now.is_there();
}

// Another object may still have the old file, or other records in it than those that this one's fields copy.
static void tell_who_shares_file(const definition& object, const copy_side& source) {
    const auto has_dat_file = [](char type) { return type == 'I' || type == 'C'; };
    const bool is_dat_file = has_dat_file(source.layout.file_type);
    std::vector<std::string> sharers;
    put(dict.obj.data(), dict_object::obj_name, "");
    pos_object(source.dictionary, 1);
    while (nxt_object(source.dictionary) >= 0) {
        const definition other = definition_in_buffer();
        // For the record number 31 and the object orders this gives ~31-orders. Names in the
        // dictionary are cut to the length of their field, so this one is cut as well before it is
        // compared.
        const std::string old_name = old_version_mark + std::to_string(other.number) + "-" + object.name;
        const bool is_own =
            other.name == object.name || other.name == old_name.substr(0, dict_object::obj_name.length);
        if (!is_own && has_dat_file(other.type) == is_dat_file &&
            file_to_copy(other.file, other.version) == source.file)
            sharers.push_back(other.name);
    }
    // Only now, since needs_no_old_file looks up objects itself and would replace the record in
    // the middle of the walk above.
    for (const std::string& name : sharers) {
        if (name.starts_with(old_version_mark) && needs_no_old_file(name, object, source)) continue;
        note_loss();
        raise_level(level_warning);
        mess("%s '%s' %s", text_of(tx::object), name.c_str(), text_of(tx::shares_file));
    }
}

// Several objects may have one file.
static std::set<std::string> files_of_children;

static void give_to_child(const definition& object) {
    // Noted here so that wait_for_file recognises the file when a later object has it, too.
    files_of_children.insert(file_to_copy(object.file, object.version));
    multi_zorcopy(object.name);
}

// Must come before the test whether the file is there: one that a child is still writing would
// pass for a finished one. The wait is for the children together, so the whole set is emptied and
// not just this name.
static void wait_for_file(const definition& object) {
    if (!files_of_children.contains(file_to_copy(object.file, object.version))) return;
    wait_for_zorcopys(true);
    files_of_children.clear();
}

static void convert(const definition& object, const definition& old) {
    if (settings.num_zorcopys > 0) return give_to_child(object);
    mess("%s %s", text_of(tx::object_heading), object.name.c_str());
    flush_log();
    std::optional<copy_side> source = load_obj(old.name, direction::source), destination;
    // The destination is loaded only behind a good source, so the one test below covers both.
    if (source) destination = load_obj(object.name, direction::destination);
    if (!destination) return;
    copy_plan plan = join(std::move(*source), std::move(*destination));
    plan.is_conversion = !settings.loads();
    // This walks through the dictionary, so it has to come before close_dict.
    if (plan.is_conversion) tell_who_shares_file(object, plan.source);
    close_dict();
    // do_object cleared this mark at its start, so a fatal trouble here belongs to this object,
    // and its copy is not begun.
    if (troubles.fatal) return mess("%s", text_of(tx::cannot_convert));
    copy_file(plan);
}

static void unload_file(const definition& object) {
    if (settings.num_zorcopys > 0) return give_to_child(object);
    mess("%s %s", text_of(tx::object_heading), object.name.c_str());
    std::optional<copy_side> source = load_obj(object.name, direction::source);
    if (!source) return;
    // The same ending that find_old_version looks for when it loads from .dif files.
    const std::string lines = as_it_stands(source->file + ".dif");
    copy_plan plan = link_extern(std::move(*source), lines, direction::destination);
    copy_file(plan);
}

static void pause_behind_object() {
    if (settings.num_zorcopys == 0) blank_line();
    // There are three ways: stop behind every object, stop behind none, or stop only after a
    // warning or a fatal trouble. The troubles are cleared at the end, or the next object would
    // stop for those of this one.
    const bool always = settings.dontstop == pausing::always;
    if (settings.dontstop != pausing::never && (always || troubles.fatal || troubles.warning))
        wait_for_return();
    if (always) clear_messages();
    troubles = {};
}

// Only indexed files under the current directory are unloaded and loaded.
static bool takes_part(const definition& object) {
    if (!settings.unloaddata && !settings.loads()) return true;
    // A load from .dif files takes the other types, too.
    if (object.type != 'I' && settings.loadrdbms != loading::from_dif_files) return false;
    // The slash keeps neighbours out: with /data/a as home, /data/ab/x does not begin with
    // /data/a/.
    return file_to_copy(object.file, object.version).starts_with(with_slash(home));
}

// -1 when that can't be told: perhaps a program has the file for itself.
static int count_records(const std::string& path) {
    const int handle = isopen(path, ISINPUT + ISMANULOCK);
    is_file_info info{};
    // A failed open and a failed question both give -1; the handle is closed only where there is
    // one.
    if (handle < 0 || isindexinfo(handle, &info) != 0) info.records = -1;
    if (handle >= 0) isclose(handle);
    return info.records;
}

static bool has_changed_later(const std::string& one, const std::string& other) {
    std::error_code error;
    // A failed last_write_time returns the earliest time there is, so a first file that is missing
    // is never the later one. If the second is missing, the error that its call leaves behind
    // makes the answer false.
    const auto changed = std::filesystem::last_write_time(one + ".dat", error),
               other_changed = std::filesystem::last_write_time(other + ".dat", error);
    return !error && changed > other_changed;
}

// A new program may have made the new file, empty, before the old one was converted, or people have gone back
// to the old one for a while. One that was kept after its conversion has no more records, at first.
static bool tell_left_records(const definition& object, int dictionary) {
    if (settings.loads() || settings.copy_data_area || object.type != 'I') return false;
    const std::optional<definition> old = find_old_version(object, dictionary);
    if (!old || old->type != 'I') return false;
    const std::string file = file_to_copy(object.file, object.version),
                      old_file = file_to_copy(old->file, old->version);
    const int count = count_records(file), old_count = count_records(old_file);
    const bool has_more = old_count > count;
    // With 0 records here and 1200 in the old file it has more, and that is told. With 1200 in
    // both, only a later change of the old file counts. If the new file can't be counted, nothing
    // is said.
    if (count < 0 || (!has_more && !has_changed_later(old_file, file))) return false;
    raise_level(level_warning);
    const std::string what =
        has_more ? text_format("%s %d", text_of(tx::still_has), old_count) : text_of(tx::was_changed_later);
    mess("%s '%s' %s %d %s '%s' %s", text_of(tx::file), file.c_str(), text_of(tx::is_there_already), count,
         text_of(tx::old_version_has), old_file.c_str(), what.c_str());
    return true;
}

// Its data is there, but not yet in the form that the dictionary describes.
static bool tell_unconverted(const definition& object, int dictionary) {
    const std::optional<definition> old = find_old_version(object, dictionary);
    if (!old) return false;
    raise_level(level_warning);
    mess("%s '%s' %s", text_of(tx::file), file_to_copy(old->file, old->version).c_str(),
         text_of(tx::not_converted));
    return true;
}

// False when there was nothing to do.
static bool do_object(const definition& object, int dictionary) {
    troubles.fatal = false;
    if (settings.verbose) mess("%s %s", text_of(tx::now_at), object.name.c_str());
    if (!takes_part(object)) return false;
    wait_for_file(object);
    const bool is_there = object.is_there();
    if (settings.unloaddata) {
        if (!is_there) return tell_unconverted(object, dictionary);
        unload_file(object);
        return true;
    }
    // A file that is there stays as it is, unless this is a load that may overwrite.
    if (is_there && !(settings.loads() && settings.overwrt)) return tell_left_records(object, dictionary);
    const std::optional<definition> old = find_old_version(object, dictionary);
    if (!old) return false;
    convert(object, *old);
    pause_behind_object();
    // Also when convert gave up or passed the object to a child: there was something to do.
    return true;
}

// What the user has named himself is never passed over in silence, nor is a dictionary without a new version.
static void walk(const std::vector<std::string>& names, bool are_named) {
    // The closing message is only for a conversion of all objects that found nothing to do.
    bool met_old_version = false, has_work = are_named || settings.unloaddata || settings.loads();
    for (const std::string& name : names) {
        check_signals();
        need_dictionaries();
        const int dictionary = get_object_named(name);
        if (dictionary < 0) {
            raise_level(level_warning);
            blank_line();
            mess("%s: %.30s", text_of(tx::not_in_dictionary), name.c_str());
            blank_line();
        } else if (name.starts_with(old_version_mark)) {
            if (std::exchange(met_old_version, true)) return;
        } else if (!std::isdigit(static_cast<unsigned char>(name[0]))) {
            // Taken now, because lookups in do_object replace the buffer and the definition is
            // used again below.
            const definition object = definition_in_buffer();
            const bool is_done = do_object(object, dictionary);
            has_work |= is_done;
            if (is_done || !are_named) continue;
            // A named object whose file is already there only gets the message; when unloading, or
            // when the file is still missing, the level is raised as well.
            if (settings.unloaddata || !object.is_there()) raise_level(level_warning);
            mess("%s: %s", text_of(tx::nothing_to_copy), name.c_str());
        }
    }
    if (!has_work) mess("%s", text_of(tx::no_new_version));
}

void new_version(const std::vector<std::string>& names) {
    const std::time_t started = std::time(nullptr);
    if (!open_log()) {
        dispmsg("%s", text_of(tx::cannot_open_log));
        end_run(level_error);
    }
    show_heading(settings.unloaddata ? tx::unloading : settings.loads() ? tx::loading : tx::updating);
    need_dictionaries();
    walk(names.empty() ? all_objects() : names, !names.empty());
    // Before the time is taken, so that it includes the work of the children.
    wait_for_zorcopys(true);
    check_signals();
    if (!settings.is_child()) {
        const int seconds = static_cast<int>(std::time(nullptr) - started);
        blank_line();
        mess("Elapsed time: %d.%d minutes", seconds / 60, seconds % 60);
    }
    end_run(level_clean);
}

}  // namespace zorcopy
