// The SELECT through which a screen reads its PRIMARY object in the order of a key, and RE-SELECT.
#include "compiler/definitions/objects.h"
#include "compiler/expressions/expressions.h"
#include "compiler/select/select_parts.h"
#include "compiler/statements/statements.h"

// The SELECT that conv_primary began for the current screen and that isn't finished; else 0.
static code_link primary_select() {
    const code_link newest = get_code(0, op_header::h_selects);
    // Link 0 is the header and not a SELECT, so it is ruled out before any field is read. The
    // owner's name keeps an unfinished SELECT of something else from being taken for this
    // screen's.
    const bool unfinished =
        newest != 0 && select_has(newest, select_rec::compiling) &&
        get_code(newest, select_rec::owner) == get_code(compiling.scr, screen_rec::s_name);
    return unfinished ? newest : 0;
}

static bool screen_has(int flags) {
    // True if at least one of the given flags is set.
    return get_code(compiling.scr, screen_rec::s_flags) & flags;
}

// The parts of the screen's key: all, or those that SAME or DIFFERENT is about.
static std::vector<code_link> key_parts(bool leading_only) {
    const code_link key = find_key(get_code(compiling.scr, screen_rec::s_primary),
                                   get_code(compiling.scr, screen_rec::s_index));
    std::vector<code_link> parts =
        code_list(key == 0 ? 0 : get_code(key, key_rec::parts), key_part_rec::next);
    const std::size_t count = get_code(compiling.scr, screen_rec::s_keycount);
    // With a key of three parts a count of 2 leaves the first two. A count of 0 or one beyond the
    // key leaves all parts.
    if (leading_only && count != 0 && count < parts.size()) parts.resize(count);
    return parts;
}

// The column of a key part. Only with its prefix is a name that of a NO-JOINS object's field.
static code_link key_item(code_link part) {
    const code_link entry = get_code(current_select, select_rec::from),
                    field = get_code(part, key_part_rec::field);
    // If the condition already used the column with its prefix, that item is taken again, so that
    // one column doesn't become two items.
    if (const code_link named = find_stored_item(entry, field)) return named;
    return item_for_field(keeps_fields_apart(entry) ? entry : 0, field);
}

// The test that a key part equals the program's field of that name.
static void put_same_fld(code_link part) {
    const code_link column = key_item(part);
    // The colon makes the name that of the program's field; without it the column would be
    // compared with itself.
    const code_link host = add_field(0, ":" + column_name(column));
    if (host == 0) abort_msg("Internal error 2 in put_same_fld");
    push_column(column);
    putop(kw_equal);
    push_column(host);
}

static void order_by_key(bool different, bool from_end) {
    for (code_link part : key_parts(different)) {
        const code_link item = key_item(part);
        // The two reversals cancel out: a descending part read from the end is sorted ascending.
        const bool descending = (get_code(part, key_part_rec::descending) != 0) != from_end;
        add_bits(item, sel_item_rec::flags,
                 sel_item_rec::order_key | (descending ? sel_item_rec::descending : 0));
        // Without DIFFERENT the whole record is selected, so the key columns needn't be selected
        // one by one.
        if (different) select_item(item);
        append_item(code_at(current_select, select_rec::order_by), item);
    }
}

// The SELECT has taken over SAME, and the reversed order of REVIEW-FROM-END.
static void settle_screen_flags(code_link screen) {
    const int review = get_code(screen, screen_rec::s_review);
    // Has to be tested before SAME is cleared below, or every screen would seem to be without it.
    if (!screen_has(screen_rec::same) && !(review & (screen_rec::from_end | screen_rec::from_start)))
        add_bits(screen, screen_rec::s_flags, screen_rec::start_on_current_record);
    clear_bits(screen, screen_rec::s_flags, screen_rec::same);
    // The sort order is already reversed by order_by_key, so from_end must not stay set and gives
    // way to bottom_to_top.
    if (review & screen_rec::from_end)
        put_code(screen, screen_rec::s_review, (review & ~screen_rec::from_end) | screen_rec::bottom_to_top);
}

void conv_primary() {
    // Cleared even when errors stop the rest, so that names from an earlier routine don't affect
    // this one.
    named_in_routine = {};
    if (errflg != 0) return;
    // The SELECT is current only within this function; the later steps find it again through
    // primary_select.
    const scoped_value this_select(current_select, new_select(get_code(compiling.scr, screen_rec::s_name)));
    add_bits(current_select, select_rec::flags, select_rec::of_screen);
    put_code(current_select, select_rec::object_count, 1);
    // Without this flag a name with the object's prefix would be refused as not in the FROM list.
    add_bits(entry_for_object(get_code(compiling.scr, screen_rec::s_primary)), sel_from_rec::flags,
             sel_from_rec::named);
}

bool conv_primary_when(bool with_condition) {
    const scoped_value this_select(current_select, primary_select());
    if (current_select == 0) return false;
    if (get_code(current_select, select_rec::where) != 0) abort_msg("Internal error in conv_primary_when");
    const scoped_value names_are_columns(use_sel_fields, true);
    startproc();
    // Has to come before the condition is compiled, because what its names mean depends on the
    // words still ahead.
    if (with_condition) named_in_routine = read_names_ahead();
    // The condition comes first, so that the key parts can follow its use of prefixes.
    const bool failed = with_condition && (putop(kw_left_paren) || getlog() || putop(kw_right_paren));
    if (!failed && screen_has(screen_rec::same)) {
        for (code_link part : key_parts(true)) {
            // The AND is left out when nothing has been compiled yet. The parentheses around the
            // condition matter here: (A = 1 OR B = 2) AND K = :K, where without them the AND would
            // bind to B = 2 alone.
            if (level().procstart != 0) putop(kw_and);
            put_same_fld(part);
        }
    }
    if (!failed) flushop();
    // Also runs after an error, since startproc needs its endproc.
    put_code(current_select, select_rec::where, endproc());
    return true;
}

void finish_conv_primary() {
    const scoped_value this_select(current_select, primary_select());
    if (current_select == 0) return;
    const code_link screen = compiling.scr, entry = get_code(current_select, select_rec::from);
    const bool different = screen_has(screen_rec::different);
    select_draft draft;
    add_bits(current_select, select_rec::flags, different ? select_rec::distinct : select_rec::for_update);
    if (!different) {
        add_bits(entry, sel_from_rec::flags, sel_from_rec::whole_record);
        draft.whole_objects.push_back(entry);
    }
    // Must precede settle_screen_flags, which clears from_end.
    order_by_key(different, get_code(screen, screen_rec::s_review) & screen_rec::from_end);
    // Without a condition of its own the screen still needs the tests for SAME. They must be added
    // while the flag is set and the SELECT is still marked as compiling, or primary_select
    // wouldn't find it.
    if (screen_has(screen_rec::same) && get_code(current_select, select_rec::where) == 0)
        conv_primary_when(false);
    settle_screen_flags(screen);
    check_from_objects(draft, false);
    analyse_where();
    check_hidden_columns();
    // Last of all, because from here on primary_select no longer returns this SELECT.
    clear_bits(current_select, select_rec::flags, select_rec::compiling);
    put_code(screen, screen_rec::s_select, current_select);
}

void do_re_select() {
    if (!in_routine_kind(screen_rec::screen))
        err_msg("Statement only valid in a SCREEN", word);
    else if (get_code(compiling.scr, screen_rec::s_select) == 0 &&
             get_code(compiling.scr, screen_rec::s_primary) == 0)
        err_msg("The SCREEN does not have a SELECT clause", word);
    gendeb(kw_re_select);
    genop(op_re_select);
}
