// Which of a statement's objects are joined, directly or through others: by a field that they share, or by a
// comparison that names them.
#pragma once

#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "compiler/output/emission.h"
#include "language/compile_messages.h"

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

    // Warns of objects that have a field in common and aren't joined: the statement takes every pair of their
    // records. Objects joined through a third one may do without the field, unless it belongs to a first key:
    // several records then match in place of one. common_field(a, b, only_of_keys) names it, or gives
    // nothing.
    template <typename Objects, typename CommonField, typename NameOf>
    void warn_of_unjoined(const Objects& objects, CommonField common_field, NameOf name_of) {
        joined_groups warned = *this;  // also joins those that a warning has named
        for (auto a = objects.begin(); a != objects.end(); ++a)
            for (auto b = a + 1; b != objects.end(); ++b) {
                const bool is_joined = are_joined(*a, *b);
                if (is_joined ? are_joined_directly(*a, *b) : warned.are_joined(*a, *b)) continue;
                const std::string common(common_field(*a, *b, is_joined));
                if (common.empty()) continue;
                warn_msg("Not joined by '" + common + "', so all pairs come",
                         std::string(name_of(*a)) + ", " + std::string(name_of(*b)));
                warned.join(*a, *b);
            }
    }

  private:
    bool are_joined(Object a, Object b) { return group(a) == group(b); }
    bool are_joined_directly(Object a, Object b) const {
        return pairs.contains({a, b}) || pairs.contains({b, a});
    }
    Object group(Object object) { return groups.try_emplace(object, object).first->second; }

    std::map<Object, Object> groups;  // named after one of its objects
    std::set<std::pair<Object, Object>> pairs;
};
