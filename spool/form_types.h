// lib/formtype says which stationery is in each printer. Its records have 80 bytes: the printer's name in 30
// and the form type in 50, both filled with NUL bytes. All users write to it.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "lib/letters.h"

inline constexpr std::size_t form_printer_bytes = 30, form_type_bytes = 50;
inline std::string_view recorded_form_type(std::string_view form_type) {
    return whole_characters(form_type, form_type_bytes - 1);
}

// Failures set `errno`.
enum class form_type_status { done, no_file, no_access, seek_failed, write_failed };

std::string form_types_path();

struct loaded_form {
    form_type_status status;
    std::optional<std::string> form_type;  // none for a printer without a record
};
// A file that can't be written counts as `no_access` here too. `create` makes a missing one.
loaded_form read_form_type(std::string_view printer, bool create = false);

// Changes the printer's record, or adds one.
form_type_status write_form_type(std::string_view printer, std::string_view form_type);
