// Fills the pick lists from the dictionaries.
#include <algorithm>

#include "dbaccess/dictionary/dictionary.h"
#include "dbaccess/dictionary/dictionary_records.h"
#include "enquiry/common/picking/dictionary_lists.h"
#include "lib/site/user_registration.h"
#include "lib/text.h"
#include "painter/common/browsing/browser_texts.h"
#include "painter/common/browsing/pick_list.h"

namespace painter {

std::string browse_entry::subscripted() const {
    // A field with a single occurrence gets no brackets; occurrence 2 of `amount` becomes
    // `amount[2]`.
    return occurrence == no_occurrence ? name : name + "[" + std::to_string(occurrence) + "]";
}

void add_field_entries(browse_entries& entries, std::string_view name, int occurrences,
                       std::string_view unit) {
    // A count of 0 or less still gives one entry. A count of 3 gives entries numbered 1 to 3,
    // while 1 gives a plain entry without a number.
    for (int occurrence = 1; occurrence <= std::max(occurrences, 1); ++occurrence)
        entries.push_back(
            {std::string(name), occurrences > 1 ? occurrence : no_occurrence, std::string(unit)});
}

bool may_see_object(int dictionary, std::string_view name) {
    // The order matters: `read_object` has to succeed before the security level is taken from
    // `dict.obj`, or it would be the level of some earlier object.
    return read_object(dictionary, name) >= 0 && get(dict.obj.data(), dict_object::obj_sec) <= security;
}

void tell_no_objects() {
    message_str(text_of(browser_text::no_objects));
    ackmsg();
}

browse_entries object_entries(const browsed_dictionary& dictionary) {
    const int number = dictionary.number();
    browse_entries entries;
    for (const std::string& name : load_objects(number))
        if (may_see_object(number, name)) entries.push_back({name});
    if (entries.empty()) tell_no_objects();
    return entries;
}

std::optional<browse_entries> field_entries(int dictionary, std::string_view object) {
    const auto fields = load_fields(dictionary, object, false);
    // A missing object gives no list at all, which callers can tell from an object whose list is
    // empty.
    if (!fields) return std::nullopt;
    browse_entries entries;
    for (const browse_field& field : *fields) add_field_entries(entries, field.name, field.occurrences);
    const std::vector<std::string> keys = load_keys(dictionary, object);
    // Keys are compared with the plain name, without its subscript, so that each occurrence of a
    // key field is marked.
    for (browse_entry& entry : entries) entry.is_key = std::ranges::find(keys, entry.name) != keys.end();
    return entries;
}

}  // namespace painter
