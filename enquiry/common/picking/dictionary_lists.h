// What the pick lists show of the data dictionary. A dictionary is given by its number among the open ones,
// -1 for any. All of these use the records in `dict`.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "lib/values/column_type.h"

struct browse_field {
    std::string name;
    int occurrence = 1;  // from 1
    int occurrences = 1;
    bool selected = false;  // for whoever keeps the list
    column_type type = column_type::none;
};

// The dictionary that is browsed: the system's or the user's. All stay open, so nothing is to be put back
// after browsing.
struct browsed_dictionary {
    bool local = false;

    std::string path() const;
    int number() const;  // among the open ones
    void next_dict();    // to the other one, when there is one
};
browsed_dictionary first_dictionary();  // the system's unless there is only the user's

// Read the record into `dict`, and give the dictionary that has it or -1.
int read_object(int dictionary, std::string_view name);
int read_field(int dictionary, std::string_view name);

// The names of the objects, in order.
std::vector<std::string> load_objects(int dictionary);
// The first name that is not below the text over the text's length, or else the last.
int nearest_name(const std::vector<std::string>& names, std::string_view text);

// Calls `take` with each field of the object's record in the dictionary's field buffer.
enum class record_state { whole, field_missing, no_object };
record_state for_each_field(int dictionary, std::string_view object, const std::function<void()>& take);

// The object's fields in record order, an array as one entry or as one for each occurrence. None when there
// is no such object.
std::optional<std::vector<browse_field>> load_fields(int dictionary, std::string_view object,
                                                     bool each_occurrence);
// At most so many fields in the order of their names, from the first that is not below this one.
std::vector<browse_field> load_fields_from(int dictionary, std::string_view name, std::size_t most);

struct browse_key {
    bool unique = true;
    std::vector<std::string> fields;
};
// The object's keys in the order of their numbers. None unless it is an indexed file.
std::optional<std::vector<browse_key>> object_keys(int dictionary, std::string_view object);
// The names of their first 32 fields.
std::vector<std::string> load_keys(int dictionary, std::string_view object);

enum class documentation_kind { object = 1, field = 2, validations = 3 };
// None when there is no such object or field.
std::optional<std::vector<std::string>> load_documentation(int dictionary, documentation_kind kind,
                                                           std::string_view name);
