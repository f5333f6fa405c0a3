// The language file of a compiled program, PROGRAM_LANGUAGE.nls: this head, a slot for each text of the table
// and one more, then the translations, each ended by a NUL. It belongs to one compilation of the program.
#pragma once

#include <string>

#include "lib/records.h"
#include "lib/text.h"

struct nls_file {
    static constexpr int size = 11, slot_size = 3;
    static constexpr be16_at magic{0};
    static constexpr be32_at table_time{2};
    static constexpr be24_at slots{6};  // for each text of the table the offset of its translation, or 0
    static constexpr be16_at text_count{9};
    static constexpr int right_magic = 0x8721;
};

inline std::string nls_file_name(std::string program, const std::string& language) {
    return remove_ext(program) + "_" + language + ".nls";
}
