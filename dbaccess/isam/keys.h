// Key values in the form in which they stand in the trees: comparing the bytes gives the order that the key's
// parts ask for.
#pragma once

#include <cstdint>
#include <span>

#include "dbaccess/isam/isam.h"

struct index_key {
    is_key_desc desc;
    int length;  // of the value in its tree form
};

// The length of the key's values, or -1 when the description is wrong for such records or too long.
int key_length(const is_key_desc& desc, int record_length);

// Writes the record's value, desc's key_length bytes.
void key_value(const is_key_desc& desc, const std::uint8_t* record, std::uint8_t* value);

bool same_parts(const is_key_desc& a, const is_key_desc& b);
