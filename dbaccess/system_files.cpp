// Layouts of the files that the system itself keeps, made from static tables.
#include "dbaccess/system_files.h"

#include <algorithm>

#include "dbaccess/layouts.h"
#include "lib/table/table_format.h"
#include "lib/values/value_format.h"

constexpr std::size_t compared_name = 30;

// Names count up to their 30th character: two that differ later are the same here, and the one
// that stands first in the table is found. The index starts at 0; add_key adds 1, since the layout
// numbers its fields from 1.
int gen_ob_field(std::string_view name, std::span<const gen_field> fields) {
    const auto same = [&](const gen_field& field) {
        return std::string_view(field.name).substr(0, compared_name) == name.substr(0, compared_name);
    };
    const auto found = std::find_if(fields.begin(), fields.end(), same);
    return found == fields.end() ? -1 : static_cast<int>(found - fields.begin());
}

static bool add_key(object_layout& object, const gen_key& from, std::span<const gen_field> fields) {
    // A key is unique unless the table allows duplicates: flags 0 give unique, 0x5 (duplicates and
    // compressed) gives compressed alone.
    const int flags = (from.flags & gen_key_dups ? 0 : key_rec::unique) |
                      (from.flags & gen_key_compressed ? key_rec::compressed : 0);
    object_key key{static_cast<int>(object.keys.size()) + 1, static_cast<std::uint16_t>(flags), {}};
    for (const auto& part : from.parts) {
        // The array of parts has a fixed size; the first part without a name ends the key.
        if (!part.field || !*part.field) break;
        const int field = gen_ob_field(part.field, fields);
        if (field < 0) return false;
        key.parts.push_back({static_cast<std::uint32_t>(field) + 1, part.descending});
    }
    object.keys.push_back(std::move(key));
    return true;
}

std::optional<object_layout> gen_ob(std::string_view path, gen_object& object, std::span<gen_field> fields,
                                    std::span<const gen_key> keys) {
    object_layout layout;
    layout.name = object.name;
    layout.file = path;
    layout.file_type = object.file_type;
    layout.suffix = object.suffix;
    layout.flags = object_rec::fields_complete;
    // Fields lie end to end: one at offset 0 with a width of 4 puts the next at 4. The offset also
    // goes back into the caller's table, and stays there if a key fails below.
    for (auto& field : fields) {
        field.offset = static_cast<std::uint16_t>(layout.record_size);
        layout.fields.push_back({.field = static_cast<std::uint32_t>(layout.fields.size()) + 1,
                                 .name = field.name,
                                 .offset = field.offset,
                                 .size = static_cast<std::uint16_t>(bytesize(field.desc)),
                                 .occurs = static_cast<std::uint16_t>(field.occurs),
                                 .desc = field.desc,
                                 .type = field.type});
        layout.record_size += layout.fields.back().width();
    }
    object.record_size = layout.record_size;
    for (const auto& key : keys) {
        // The entry with the end mark is no key itself.
        if (key.flags & gen_key_end) break;
        if (!add_key(layout, key, fields)) return std::nullopt;
    }
    return layout;
}

std::vector<is_key_desc> gen_ob_kd(const object_layout& object) {
    std::vector<is_key_desc> keys;
    if (object.keys.size() > is_max_keys) return keys;
    for (const auto& key : object.keys) {
        std::uint32_t missing = 0;
        // The description is filled in where it stands in the vector; one failure discards those
        // before it, too.
        if (!fill_key(object, key, keys.emplace_back(), missing)) return {};
        if (key.flags & key_rec::compressed) keys.back().flags |= DCOMPRESS | LCOMPRESS | TCOMPRESS;
    }
    return keys;
}

int io_gen_ob(io_call call, const object_layout& object) {
    constexpr std::string_view letters = "CDSITt";
    // The letter is checked before a driver is looked for, so a file type such as M gives -1.
    const io_driver driver =
        letters.find(object.file_type) == letters.npos ? nullptr : find_driver(object.file_type);
    if (!driver) return -1;
    // The call is a copy, so the caller's own keeps its length.
    if (call.length < 1) call.length = object.record_size;
    call.object = &object;
    return driver(call);
}
