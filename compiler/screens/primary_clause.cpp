// PRIMARY: the object whose records a screen shows, and the key that orders them.
#include <array>

#include "compiler/clauses.h"
#include "compiler/definitions/objects.h"
#include "compiler/screens/screens.h"
#include "compiler/select/selects.h"
#include "compiler/statements/key_clauses.h"

static void add_flags(int flags) {
    add_bits(compiling.scr, screen_rec::s_flags, flags);
}

// [ON INDEX ...] [SAME or DIFFERENT fields]
static void read_order(code_link object) {
    // The clauses are collected in a temporary index_spec, and the screen gets only the results.
    // fin_index has to run before they are copied, as it completes the spec from the fields read.
    std::array<std::uint8_t, index_spec::size> spec{};
    std::vector<code_link> fields;
    put(spec.data(), index_spec::object, object);
    init_index(spec.data());
    if (skip_word(kw_on)) on_index(spec.data());
    // SAME and DIFFERENT are optional, so any other word goes back for the next clause.
    getword();
    if (wordid == kw_same || wordid == kw_different)
        get_same_fields(spec.data(), fields);
    else
        put_back();
    fin_index(spec.data(), fields);
    put_code(compiling.scr, screen_rec::s_keycount, get(spec.data(), index_spec::key_fields));
    put_code(compiling.scr, screen_rec::s_index, get(spec.data(), index_spec::index));
    const int flags = get(spec.data(), index_spec::flags);
    if (flags & index_spec::same)
        add_flags(screen_rec::same);
    else if (flags & index_spec::different)
        add_flags(screen_rec::different);
    if (flags & index_spec::partial_key) add_flags(screen_rec::partial_key);
}

void scr_primary() {
    const code_link screen = compiling.scr;
    // A screen gets its records from one source, so PRIMARY conflicts with an earlier PRIMARY and
    // with a SELECT.
    conflict_if(get_code(screen, screen_rec::s_primary) != 0 || get_code(screen, screen_rec::s_select) != 0);
    // SAME directly after PRIMARY sets the same screen flag as SAME after the index, but without a
    // list of fields.
    if (skip_word(kw_same))
        add_flags(screen_rec::same);
    else
        take_is();
    if (getword() != w_name) {
        missing_fault(ce_object_name_expected);
        return;
    }
    const std::string name = word;
    const code_link object = getobject(name);
    if (object == 0) return;
    put_code(screen, screen_rec::s_primary, object);
    // The error doesn't end the clause: the order is still read, so its words aren't taken for
    // something else.
    if (get_code(object, object_rec::o_flags) & object_rec::no_rowid)
        err_msg("PRIMARY objects cannot be NO-ROWID", name);
    read_order(object);
    conv_primary();
}
