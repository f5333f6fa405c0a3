// What a converted enquiry's report calls its values. A report knows the statement's columns by their names
// alone, so a value that has no name of its own there gets a further column in the statement.
#pragma once

#include <map>
#include <set>
#include <string>

#include "enquiry/builder/model/model.h"

namespace zorenq {

class report_names {
  public:
    report_names();  // adds those columns to the model

    std::string value(const enq_field& field) const;
    std::string group_key(const enq_field& field) const;  // has no subscript

    // A name for a field of the report's own: this one, or a like one that is free.
    std::string own_field(const std::string& wanted);
    // "new-qty" tells whether a column's value is new, for all its occurrences.
    std::string new_mark(const enq_field& field);
    // "last-qty" holds the value of the line above.
    std::string last_value(const enq_field& field);

  private:
    const enq_field& stand_in_for(const enq_field& field);

    std::map<const enq_field*, const enq_field*> stand_ins;
    std::set<const enq_field*> hidden;  // another column has the same name
    std::map<const enq_field*, std::string> new_marks;
    std::map<std::string, std::string> last_values;  // by group key
    std::set<std::string> taken;
};

}  // namespace zorenq
