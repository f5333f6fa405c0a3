// The records of the data dictionary: where each value stands in the files that `dictionary.h` reads and
// writes. A file's name is the dictionary's, its letters (O, F, R, K, D, OR, PR, PO) and the format's digit.
#pragma once

#include <string_view>

#include "lib/records.h"
#include "lib/text.h"
#include "lib/values/column_type.h"

struct text_at {
    std::uint16_t at, length;
};
// Gives a view without trailing blanks, so text needed after the buffer's next read must be
// copied.
inline std::string_view get(const std::uint8_t* record, text_at field) {
    return strip_trail(get_text({record + field.at, field.length}));
}
inline void put(std::uint8_t* record, text_at field, std::string_view text) {
    put_text({record + field.at, field.length}, text);
}

// Members are listed by kind, not by place. A new value must leave the others where they are, as
// existing files have them: obj_user at 136 with 8 bytes ends at the size, 144.
struct dict_object {
    static constexpr text_at obj_name{0, 30}, obj_doc{34, 40}, obj_file{78, 40}, obj_group{118, 8};
    static constexpr be16_at obj_id{30}, obj_old_id{32}, obj_recsize{74}, obj_sec{76};
    static constexpr byte_at obj_version{126}, obj_type{127}, obj_sep{128}, obj_filler1{129};
    static constexpr be16_at obj_date{130};  // of the last change
    static constexpr be32_at obj_time{132};
    static constexpr text_at obj_user{136, 8};
    static constexpr int size = 144;
};

// load_fields takes a field only if fld_size is the bytesize of fld_desc; an fld_occurs of 0
// counts as 1.
struct dict_field {
    static constexpr text_at fld_name{0, 30}, fld_doc{46, 40}, fld_col_name{86, 16};
    static constexpr be16_at fld_id{30}, fld_old_id{32}, fld_like_id{34};
    static constexpr be16_at fld_size{36}, fld_desc{38}, fld_sec{42}, fld_occurs{44}, fld_flags{102};
    static constexpr column_type_at fld_type{40};
    static constexpr byte_at fld_filler1{41};
    static constexpr be16_at fld_date{104};
    static constexpr be32_at fld_time{106};
    static constexpr text_at fld_user{110, 8};
    static constexpr int size = 118;
};

// One field of an object: the two numbers, and the byte of the object's record at which the field
// starts.
struct dict_record {
    static constexpr be16_at obj_id{0}, fld_id{2}, rec_offset{4};
    static constexpr int size = 6;
};

// Room for eight parts: field numbers of two bytes from 8 to 23, then flags of one byte from 24 to
// 31. Part 3, counted from 0, has its number at 14 and its flag at 27; a part 8 would have its
// number among the flags.
struct dict_key {
    static constexpr be16_at obj_id{0}, index_no{2}, key_flags{4}, num_fields{6};
    static constexpr int most_parts = 8;
    static constexpr be16_at k_fld_id(int part) { return {static_cast<std::uint16_t>(8 + 2 * part)}; }
    static constexpr byte_at k_desc_flag(int part) { return {static_cast<std::uint16_t>(24 + part)}; }
    static constexpr int duplicates = 0x0001, database_only = 0x0002, compressed = 0x0004;
    static constexpr int size = 32;
};

struct dict_documentation {
    static constexpr be16_at doc_type{0}, doc_id{2}, doc_line_no{4};
    static constexpr text_at doc_line{6, 80};
    static constexpr int field_text = 2, validations = 3, column_title = 4, drill_back = 5,
                         help_reference = 7;
    static constexpr int size = 86;
};

// The two relation bytes, at 4 and 5, stand between the object numbers and the index numbers.
struct dict_obj_rel {
    static constexpr be16_at obj_id{0}, to_obj_id{2}, from_index_no{6}, to_index_no{8};
    static constexpr byte_at from_relation{4}, to_relation{5};
    static constexpr int size = 10;
};

struct dict_prog_rel {
    static constexpr text_at prog_name{0, 10}, sys_name{10, 14};
    static constexpr be16_at prog_id{24};
    static constexpr int size = 26;
};

struct dict_prog_obj {
    static constexpr be16_at prog_id{0}, obj_id{2}, prog_flags{4};
    static constexpr int size = 6;
};
