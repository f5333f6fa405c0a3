#include "runtime/statements/loop_groups.h"

#include <algorithm>
#include <utility>

// Both kinds of loops have the same records, up to what only a SELECT has.
static_assert(sel_group_rec::next.at == extract_group_rec::next.at &&
              sel_group_rec::fields.at == extract_group_rec::fields.at);

static table_list fields_of(op_link group) {
    return {prg->table, table_get(group, extract_group_rec::fields), list_rec::next};
}

loop_groups::loop_groups(op_link before, op_link after, value_in_row value_of) : value(std::move(value_of)) {
    for (const op_link groups : {before, after})
        for (const auto group : table_list(prg->table, groups, extract_group_rec::next))
            for (const auto entry : fields_of(group))
                if (const op_link item = table_get(entry, list_rec::item); !find(item))
                    fields.push_back({item, {}, true});
}

loop_groups::watched_field* loop_groups::find(op_link item) {
    const auto found = std::ranges::find(fields, item, &watched_field::item);
    return found == fields.end() ? nullptr : &*found;
}

bool loop_groups::has_changed(op_link group) {
    bool any = false;
    for (const auto entry : fields_of(group)) {
        watched_field& field = *find(table_get(entry, list_rec::item));
        if (!field.changed) field.changed = !std::ranges::equal(field.shown, value(field.item));
        any |= field.changed;
    }
    return any;
}

std::vector<op_link> loop_groups::take_changed(op_link groups, bool all) {
    std::vector<op_link> changed;
    for (const auto group : table_list(prg->table, groups, extract_group_rec::next))
        if ((all || has_changed(group)) && std::ranges::count(taken, group) == 0) changed.push_back(group);
    taken.insert(taken.end(), changed.begin(), changed.end());
    return changed;
}

void loop_groups::show_row() {
    for (watched_field& field : fields) {
        if (!std::exchange(field.changed, false)) continue;
        const auto now = value(field.item);
        field.shown.assign(now.begin(), now.end());
    }
    taken.clear();
}
