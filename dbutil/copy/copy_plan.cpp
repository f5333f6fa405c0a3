/*
 * Turns the names of objects and flat files into a copy plan, and converts the values of records
 * by that plan. load_obj makes each side that is an object; then join pairs the fields of two
 * objects, or link_extern gives a flat file the object's own layout and no links. copy_flds
 * follows the links of a joined plan, and copy_value chooses the conversion by the two field
 * types. Problems found while planning go into the shared `troubles`, so the caller has to look
 * there as well as at the results. Values that change on the way are returned by copy_flds
 * instead.
 */
#include "dbutil/copy/copy_plan.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <set>
#include <utility>

#include "dbaccess/dictionary/dictionary.h"
#include "dbaccess/dictionary/dictionary_layouts.h"
#include "dbaccess/dictionary/dictionary_records.h"
#include "dbaccess/layouts.h"
#include "dbaccess/log/other_folders.h"
#include "dbutil/copy/copy_run.h"
#include "dbutil/data_file.h"
#include "lib/letter_case.h"
#include "lib/letters.h"
#include "lib/site/paths.h"
#include "lib/values/dates.h"
#include "lib/values/number_parts.h"
#include "lib/values/value_format.h"
#include "lib/values/value_stack.h"

namespace zorcopy {

std::string file_to_copy(std::string_view file, char version) {
    const std::string name = data_file_name(file, version);
    // The bool counts as 0 or 1, so exactly one leading colon is dropped.
    return name.substr(name.starts_with(':'));
}

// With -w, what lies under the current directory keeps its relative name.
static std::string destination_name(const std::string& file) {
    if (settings.diffdir.empty()) return file;
    // With home /u/a and -w /new, /u/a/sub/f becomes /new/sub/f and /data/f becomes /new/data/f.
    // The slash behind home keeps /u/ab/f from being taken for a file below /u/a.
    const std::size_t start =
        file.starts_with(with_slash(home)) ? with_slash(home).size() : file.starts_with('/');
    return with_slash(swap_environ(settings.diffdir)) + file.substr(start);
}

static void report_fault(const dictionary_layout& object, const char* name) {
    switch (object.fault) {
        case layout_fault::no_object:
            mess("%s '%s' %s", text_of(tx::object), name, text_of(tx::not_defined));
            break;
        case layout_fault::record_size:
            mess("%s %d %s '%s' %s", text_of(tx::record_size_of), object.layout.record_size,
                 text_of(tx::for_object), name, text_of(tx::is_invalid));
            break;
        case layout_fault::record: mess("%s '%s'", text_of(tx::record_corrupt), name); break;
        case layout_fault::no_keys: mess("%s '%s'", text_of(tx::no_keys), name); break;
        case layout_fault::key_field:
            mess("%s '%s' %s '%s'", text_of(tx::field), object.faulty_field.c_str(),
                 text_of(tx::not_in_record), name);
            // A faulty key field gives two messages: which field it is, and that the keys are
            // corrupt.
            [[fallthrough]];
        default: mess("%s '%s'", text_of(tx::keys_corrupt), name); break;
    }
}

// Gives nothing only when the layout is faulty. A destination beside another log is noted as fatal
// but still returned, so a result alone doesn't mean that copying may start.
std::optional<copy_side> load_obj(const std::string& name, direction side) {
    dictionary_layout object = gen_ob_dict(name);
    if (object.fault != layout_fault::none) {
        note_fatal(level_error);
        report_fault(object, name.c_str());
        return std::nullopt;
    }
    std::string file = file_to_copy(object.layout.file, object.layout.suffix);
    if (side == direction::destination) {
        // The rule below is asked for the folder where the file will really go, so -w has to be
        // applied first.
        file = destination_name(file);
        if (rule_beside(file, object.layout.file_type) == folder_rule::other_log) {
            note_fatal(level_error);
            mess("%s: '%s'", text_of(tx::not_with_logging), file.c_str());
        }
    } else if (settings.loads()) {
        // Only sources are changed for loading; the destination keeps the file name and type of
        // its object.
        if (settings.loadrdbms == loading::from_dif_files) file += ".dif";
        if (object.layout.file_type == 'I') object.layout.file_type = 'P';
    }
    return copy_side{std::move(object.layout), file, object.dictionary};
}

// By name; between versions by number, and then by the numbers that the field had before.
static const object_field* source_of(const object_field& field, const copy_plan& plan) {
    const object_layout& source = plan.source.layout;
    // Without newver the two sides may be unrelated objects, whose field numbers say nothing about
    // each other.
    if (!settings.newver) {
        const auto found = std::ranges::find(source.fields, field.name, &object_field::name);
        return found == source.fields.end() ? nullptr : &*found;
    }
    // Numbers already tried end the search, so old numbers that point at each other in a circle
    // can't keep it going.
    std::set<int> seen;
    for (int number = static_cast<int>(field.field); number > 0 && seen.insert(number).second;) {
        // A field 12 that used to be 7 is found under 7 when the source has no 12. The result
        // points into plan.source.layout.
        if (const object_field* const found = source.find(static_cast<std::uint32_t>(number))) return found;
        if (!get_field_numbered(plan.destination.dictionary, number)) break;
        // Read from the record area of the dictionary, which the next lookup may overwrite. As a
        // signed 16-bit number 65535 is -1, which ends the loop like 0 does.
        number = static_cast<std::int16_t>(get(dict.fld.data(), dict_field::fld_old_id));
    }
    return nullptr;
}

static void warn_of_loss(const object_field& field, tx reason) {
    note_loss();
    mess("%s", text_of(tx::could_be_lost));
    mess("         '%s' %s", std::string(field.name).c_str(), text_of(reason));
}

// Goes through the destination's fields, so one source field may feed several of them. A
// destination field without a source gets no link, and copy_flds leaves its bytes as they are.
copy_plan join(copy_side source, copy_side destination) {
    copy_plan plan{std::move(source), std::move(destination), {}};
    std::set<std::uint32_t> taken;
    for (const object_field& to : plan.destination.layout.fields) {
        const object_field* const from = source_of(to, plan);
        if (!from) continue;
        // From 5 occurrences to 3 the last two are dropped. copy_flds doesn't report them, so this
        // is the only warning.
        if (to.occurs < from->occurs) warn_of_loss(to, tx::fewer_occurrences);
        if (is_moment(to.type) && is_amount(from->type)) warn_of_loss(to, tx::counts_numbers);
        // The link holds copies of both fields and doesn't depend on the layouts afterwards.
        plan.links.push_back({*from, to});
        taken.insert(from->field);
    }
    for (const object_field& from : plan.source.layout.fields)
        if (!taken.contains(from.field)) warn_of_loss(from, tx::not_in_destination);
    if (plan.links.empty()) {
        // The object is not copied, but for the exit status of the run this is only a warning.
        note_fatal(level_warning);
        mess("%s", text_of(tx::nothing_joined));
    }
    return plan;
}

copy_plan link_extern(copy_side object, const std::string& flat_name, direction flat_side) {
    // The layout is copied before `object` is moved into the plan below.
    copy_side flat{object.layout, swap_environ(flat_name)};
    flat.layout.file_type = settings.print_format ? 'P' : 'E';
    flat.layout.separator = '|';
    if (flat_side == direction::source) return {std::move(flat), std::move(object), {}, true};
    // Only a flat file that is written follows -w; one that is read stays where its name says.
    flat.file = destination_name(flat.file);
    return {std::move(object), std::move(flat), {}, true};
}

// --- values

static void store_text(std::string_view text, const object_field& field, std::uint8_t* to) {
    moveval(reinterpret_cast<const std::uint8_t*>(text.data()), static_cast<field_desc>(text.size()),
            column_type::alpha, to, field.desc, field.type);
}

std::vector<std::uint8_t> empty_record(const object_layout& layout) {
    // Bytes that belong to no field stay 0.
    std::vector<std::uint8_t> record(static_cast<std::size_t>(layout.record_size));
    for (const object_field& field : layout.fields)
        for (int at = field.offset; at < field.offset + field.width(); at += field.size)
            if (is_numeric(field.desc))
                store_val(0, field.desc, record.data() + at);
            else
                store_text(" ", field, record.data() + at);
    return record;
}

// The decimals of packed and floating numbers count also where their pictures don't show them, but for what
// calculating has left there.
static double noise_of(const object_field& field, double value) {
    // Relative to the value, as a float of at most 4 bytes has only about 7 digits: for 1000 the
    // noise is 0.001.
    const bool is_short = field.desc & fd_float && field.size < 5;
    if (is_short) return std::fabs(value) * 1e-6;
    const double shown = 0.5 / power10(decimals(field.desc));
    // With 2 decimals `shown` is 0.005. A packed 100 gets 1e-10 instead, so that a lost third
    // decimal is noticed.
    return field.desc & (fd_float | fd_packed) ? std::min(std::fabs(value) * 1e-12, shown) : shown;
}

// Whether a stored number is the one that it was made of.
static bool holds(const object_field& field, const std::uint8_t* at, double value, double noise) {
    double stored = 0;
    get_val(at, field.desc, stored);
    // A target of few digits can't do better than its own precision, so 0.1 in a short float still
    // counts as held.
    if (field.desc & fd_float) noise = std::max(noise, noise_of(field, value));
    // The test for equality is needed for 0, where the noise can be 0 too and the second test
    // would fail.
    return stored == value || std::fabs(stored - value) < noise;
}

// False when the text is cut, also where an older version has cut it inside a letter.
static bool copy_text(const field_link& link, const std::uint8_t* from, std::uint8_t* to) {
    const std::string_view text = get_text({from, link.from.size}),
                           whole = whole_characters(text, text.size());
    if (whole.size() < text.size()) {
        // The blank keeps the text from being empty when the broken letter was all there was.
        store_text(std::string(whole) + ' ', link.to, to);
        return false;
    }
    moveval(from, link.from.desc, link.from.type, to, link.to.desc, link.to.type);
    // A narrower field is good enough when only trailing blanks are lost: "ABC  " fits into 3,
    // "ABCD " doesn't.
    return link.from.size <= link.to.size || strip_trail(text).size() <= link.to.size;
}

// These are false when the value has changed on its way.
static bool copy_moment(const field_link& link, const std::uint8_t* from, std::uint8_t* to) {
    double value = 0;
    get_val(from, link.from.desc, value);
    const double moment = to_moment(read_clock(value, link.from.type), link.to.type);
    store_val(moment, link.to.desc, to);
    return to_moment(read_clock(moment, link.to.type), link.from.type) == value;
}

// The order of the cases matters. Two different kinds of moment come before the plain copy,
// because their descriptions may be equal while their numbers mean different things. After the
// tests for text to text and number to number exactly one side is numeric.
static bool copy_value(const field_link& link, const std::uint8_t* from, std::uint8_t* to) {
    const object_field &source = link.from, &target = link.to;
    double value = 0;
    if (is_moment(source.type) && is_moment(target.type) && source.type != target.type)
        return copy_moment(link, from, to);
    if (is_numeric(source.desc) && source.desc == target.desc) {
        std::memcpy(to, from, source.size);
        return true;
    }
    if (!is_numeric(source.desc) && !is_numeric(target.desc)) return copy_text(link, from, to);
    if (is_numeric(source.desc) && is_numeric(target.desc)) {
        moveval(from, source.desc, source.type, to, target.desc, target.type);
        get_val(from, source.desc, value);
        // Read back from the target, so overflow and lost decimals are both noticed.
        return holds(target, to, value, noise_of(source, value));
    }
    if (is_numeric(source.desc)) {
        constexpr int digits = 18;
        const int places = decimals(source.desc);
        get_val(from, source.desc, value);
        is_external_field = true;  // whoever copies, and whoever copies back
        // The 18 digits are split by the source's decimals: with 2 of them it is 16 before the
        // point and 2 behind.
        const std::string text = fmt_val(value, signed_float_desc(digits - places, places), source.type);
        store_text(trimmed(text), target, to);
        // The value as the text shows it. A packed 1.237 with 2 decimals shows as 1.24, and the
        // difference of 0.003 is far above its noise, so it counts as changed.
        const double shown = std::round(value * power10(places)) / power10(places);
        return trimmed(text).size() <= target.size && text.find('?') == text.npos &&
               !(source.type == column_type::date_time && comes_again(static_cast<std::int64_t>(value))) &&
               std::fabs(shown - value) <= noise_of(source, value);
    }
    field_desc form = 0;
    const std::string text = fmt_fld(from, source.desc, source.type);
    if (is_moment(target.type)) {
        bool is_good = false;
        // Stored even when the text is no good moment; the caller learns that from the result.
        store_val(read_moment(trimmed(text), target.type, is_good), target.desc, to);
        return is_good;
    }
    // Other texts for a boolean, such as "1", go on to be read as numbers.
    if (const std::string letter = upper_case(trimmed(text));
        target.type == column_type::boolean && (letter == "Y" || letter == "N")) {
        store_val(letter == "Y", target.desc, to);
        return true;
    }
    const bool is_number = get_written_num(text, value, form) == 0 && !has_odd_parts(text);
    store_val(is_number ? value : 0, target.desc, to);
    // The tolerance comes from the decimals as written: "12.50" allows 0.005, so 12.5 holds it and
    // 12.6 doesn't. Blank text that became 0 is no change, but any other text that is no number
    // is.
    return is_number ? holds(target, to, value, 0.5 / power10(decimals(form))) : trimmed(text).empty();
}

static std::string text_of_value(const object_field& field, const std::uint8_t* value) {
    // Packed and floating numbers can have more decimals than their picture shows, so their full
    // value is reported.
    if (!(field.desc & (fd_packed | fd_float)) || is_moment(field.type))
        return std::string(trimmed(fmt_fld(value, field.desc, field.type)));
    double number = 0;
    get_val(value, field.desc, number);
    return plain_number(number);
}

// Both records must have the full size of their layouts. The results point into plan.links, so the
// plan must outlive them and its links must stay unchanged.
std::vector<changed_value> copy_flds(const copy_plan& plan, const std::uint8_t* from, std::uint8_t* to) {
    std::vector<changed_value> changed;
    for (const auto& link : plan.links)
        for (int i = 0; i < std::min(link.from.occurs, link.to.occurs); ++i) {
            const std::uint8_t* const value = from + link.from.offset + i * link.from.size;
            if (copy_value(link, value, to + link.to.offset + i * link.to.size)) continue;
            // The text is made from the source, since the target already holds the changed value.
            changed.push_back({&link.to, text_of_value(link.from, value)});
        }
    return changed;
}

}  // namespace zorcopy
