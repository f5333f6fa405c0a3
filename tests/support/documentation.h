// For tests of the browsers: documentation in a dictionary, which no program of ours writes.
#pragma once

#include <gtest/gtest.h>

#include "dbaccess/dictionary/dictionary.h"
#include "dbaccess/dictionary/dictionary_files.h"
#include "dbaccess/dictionary/dictionary_records.h"
#include "enquiry/common/picking/dictionary_lists.h"

// The lines are "WORD 1." and so on.
inline void write_documentation(const std::string& dictionary, documentation_kind kind,
                                const std::string& name, const std::string& word, int lines) {
    // An ASSERT leaves this function alone, which is why it returns nothing; the calling test goes
    // on unless it looks for a fatal failure itself.
    ASSERT_EQ(open_dict(dictionary, false), 0);
    const bool of_object = kind == documentation_kind::object;
    // The read must come first, for it fills the record from which the identity is taken below.
    ASSERT_EQ(of_object ? read_object(0, name) : read_field(0, name), 0);
    put(dict.doc.data(), dict_documentation::doc_type, static_cast<int>(kind));
    put(dict.doc.data(), dict_documentation::doc_id,
        of_object ? get(dict.obj.data(), dict_object::obj_id) : get(dict.fld.data(), dict_field::fld_id));
    // Kind and identity stay in the record from line to line, so just the number and the text are
    // set anew.
    for (int line = 1; line <= lines; ++line) {
        put(dict.doc.data(), dict_documentation::doc_line_no, line);
        put(dict.doc.data(), dict_documentation::doc_line, word + ' ' + std::to_string(line) + '.');
        ASSERT_EQ(ins_dict(dictionary_files[documentation_file], 0), 0);
    }
    close_dict();
}
