// Which of a statement's objects are joined, directly or through others: by a field that they share, or by a
// comparison that names them.
#pragma once

#include <map>
#include <set>
#include <utility>
#include <vector>

#include "compiler/output/emission.h"

template <typename Object>
class joined_groups {
  public:
    // add_objects_in(operation, objects) adds those that an operation of the condition names.
    template <typename Function>
    void join_compared(code_link condition, Function add_objects_in) {
        std::vector<Object> compared;
        for (const code_link operation : code_list(condition, op_record::next)) {
            add_objects_in(operation, compared);
            if (get_code(operation, op_record::code) != op_compare) continue;
            for (const Object object : compared) join(object, compared.front());
            if (!(get_code(operation, op_condition::flags) & op_condition::keep_left)) compared.clear();
        }
    }
    void join(Object a, Object b) {
        pairs.insert({a, b});
        const Object gone = group(a), kept = group(b);
        for (auto& [object, its_group] : groups)
            if (its_group == gone) its_group = kept;
    }
    bool are_joined(Object a, Object b) { return group(a) == group(b); }
    bool are_joined_directly(Object a, Object b) const {
        return pairs.contains({a, b}) || pairs.contains({b, a});
    }

  private:
    Object group(Object object) { return groups.try_emplace(object, object).first->second; }

    std::map<Object, Object> groups;  // named after one of its objects
    std::set<std::pair<Object, Object>> pairs;
};
