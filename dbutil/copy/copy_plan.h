// What is copied where: the two files with their layouts, and which field comes from which.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "dbaccess/object_info.h"

namespace zorcopy {

struct copy_side {
    object_layout layout;
    std::string file;  // its full name
    int dictionary = -1;
};

struct field_link {
    object_field from, to;
};

struct copy_plan {
    copy_side source, destination;
    std::vector<field_link> links;
    bool shares_layout = false;  // one side is a flat file: records are written as they were read
    bool is_conversion = false;  // the destination is the source's new version, and takes its place
};

// Copies only know this machine, with or without the colon that says so.
std::string file_to_copy(std::string_view file, char version);

// These need the dictionaries open. They report what is wrong, and note it in `troubles`.
enum class direction { source, destination };
std::optional<copy_side> load_obj(const std::string& name, direction side);
copy_plan join(copy_side source, copy_side destination);
copy_plan link_extern(copy_side object, const std::string& flat_name, direction flat_side);

// A record whose numbers are 0 and whose texts are blank.
std::vector<std::uint8_t> empty_record(const object_layout& layout);

// A value that came out as another one, because its new field is too narrow or of another kind.
struct changed_value {
    const object_field* field;
    std::string value;  // as it was
};
std::vector<changed_value> copy_flds(const copy_plan& plan, const std::uint8_t* from, std::uint8_t* to);

}  // namespace zorcopy
