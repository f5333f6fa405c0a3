// Files that the system itself keeps (dictionaries, quick links, permissions): no program declares them, so
// they are described here by a few static tables and reached through the same drivers as application files.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "dbaccess/object_info.h"
#include "lib/values/column_type.h"

struct gen_object {
    const char* name;
    char file_type;
    char suffix;
    int record_size = 0;  // filled in by gen_ob
};

struct gen_field {
    const char* name;
    field_desc desc;
    column_type type;
    int occurs = 1;
    std::uint16_t offset = 0;  // filled in by gen_ob
};

struct gen_key_part {
    const char* field = nullptr;
    bool descending = false;
};
struct gen_key {
    std::array<gen_key_part, is_max_parts> parts{};
    std::uint16_t flags = 0;
};
inline constexpr std::uint16_t gen_key_dups = 0x1, gen_key_end = 0x2, gen_key_compressed = 0x4;

// The layout of such a file; its fields are named by their number from 1. None when a key part names no
// field.
std::optional<object_layout> gen_ob(std::string_view path, gen_object& object, std::span<gen_field> fields,
                                    std::span<const gen_key> keys);
// The key descriptions of a generated layout; empty when it has none or they are not sound.
std::vector<is_key_desc> gen_ob_kd(const object_layout& object);
int gen_ob_field(std::string_view name, std::span<const gen_field> fields);  // its index, or -1

// Calls the driver of the layout's file type (C, D, S, I, T or t; -1 for another) with the layout filled in.
int io_gen_ob(io_call call, const object_layout& object);
