// What the open dictionaries say of the tables that the user may read. Names are those of the dictionary.
// Each call finds its own place in the files, and a read that fails is the end of what it lists.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "lib/values/column_type.h"
#include "lib/values/field_desc.h"

struct described_table {
    std::string name, description;
    int dictionary, id;
    char file_type;
};

struct described_field {
    std::string name, description;
    field_desc desc;
    column_type type;
    int occurs;
    bool descending = false;  // as part of a key
};

struct described_key {
    int number;
    bool duplicates, database_only;
    std::vector<described_field> parts = {};
};

std::optional<described_table> find_table(const std::string& name);

// The tables of all dictionaries in the order of their names, without the system's own ("~"). Of two with the
// same name it gives the one that a SELECT reads. The pattern is a name, or the start of names and "%"; an
// empty one takes all.
class table_walk {
  public:
    explicit table_walk(const std::string& pattern);
    std::optional<described_table> next();

  private:
    std::optional<described_table> next_in(int dictionary) const;

    std::string prefix;
    bool exact;
    std::optional<std::string> last;
};

std::vector<described_field> fields_of(const described_table& table);  // in the order of the record
std::vector<described_key> keys_of(const described_table& table);      // from 1; only indexed files have any
bool holds_field(const described_table& table, const std::string& name);
