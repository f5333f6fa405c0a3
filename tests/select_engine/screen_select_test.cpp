// A screen's select, driven as its modes drive it. A script is a list of "step=result".
#include <sstream>

#include "dbaccess/scroll_log.h"
#include "display/client/client_info.h"
#include "lib/scoped_value.h"
#include "tests/select_engine/loaded_program.h"

// The hook below captures nothing and finds the select here. It is valid from play until the
// screen is destroyed, which finishes all selects.
static sel_state* screens_select;

namespace {

// A program with one object, ord, filled with seven records. A test calls play, which starts the
// select and hands each step of the script to take; the answers are put together again as a script
// and compared with the given one.
struct orders_screen : loaded_program {
    object_info& orders = object("ord");
    const object_field &nr = orders.layout.fields[0], &town = orders.layout.fields[1],
                       &qty = orders.layout.fields[2];
    bool closes_files = false;

    // The header follows the unique key on nr, so it may begin with more keys and must then open
    // the screen, up to but without its DETAIL.
    orders_screen(const std::string& type, const std::string& header)
        : loaded_program(
              "FIELD nr PIC 99  FIELD town PIC X  FIELD qty PIC 9  FIELD n PIC 99\n"
              "OBJECT ord TYPE " +
              type + " FILE \"ord\" RECORD nr town qty END-RECORD KEY IS nr UNIQUE " + header +
              " DETAIL RE-SELECT END-SCREEN") {
        // Three records share the town d, which tests the order among equals. 5b0 is the one with
        // quantity 0, so a select with qty > 0 passes over it.
        for (const char* const record : {"1d1", "2b1", "3d1", "4f1", "5b0", "6d1", "7h1"}) {
            put_record(record);
            insert(orders, 0);
        }
        sel_hooks.screen_select = [] { return screens_select; };
        sel_hooks.user_filter = [] { return true; };
    }

    // Number, town and quantity; a dash leaves the field as it is.
    void put_record(std::string_view text) {
        if (text[0] != '-') store_val(text[0] - '0', nr.desc, orders.record() + nr.offset);
        if (text[1] != '-') orders.record()[town.offset] = text[1];
        if (text[2] != '-') store_val(text[2] - '0', qty.desc, orders.record() + qty.offset);
    }
    std::string shown(int result) {
        // A failed step is told apart by iserrno: "end" for running off either end of the rows,
        // "none" for everything else.
        if (result != 0) return iserrno == ISERR_END || iserrno == err_before_first ? "end" : "none";
        sel_mv_fields(screens_select);
        const std::string letter(1, static_cast<char>(orders.record()[town.offset]));
        // A select that delivers whole records shows number and town, such as 2b. One that
        // delivers only values shows just the town, since no single number belongs to it.
        return first_is_whole() ? std::to_string(get_be16(orders.record() + nr.offset)) + letter : letter;
    }
    static bool first_is_whole() { return screens_select->objects[0]->whole_record; }

    // Somebody else changes a record: through a handle of his own.
    int change_elsewhere(const std::string& record) {
        object_info other;
        other.program = orders.program;
        other.layout = orders.layout;
        // put_record writes into the screen's own record, so its fields are set aside here and put
        // back at the end; the screen must not notice the change before it reads again.
        const std::vector<std::uint8_t> fields(orders.record(), orders.record() + orders.layout.record_size);
        put_record(record);
        readkey(other, get_lock);
        // The first call gave the key to read by. Reading brings in the stored fields, so the
        // changes must be put in once more: 3d0 finds record 3 and then sets its quantity to 0.
        put_record(record);
        // A dash for the town means deletion, as in 1--; otherwise the record is updated.
        const int result = record[1] == '-' ? delete_rec(other) : update(other, 0);
        close_file(other, false);
        std::ranges::copy(fields, orders.record());
        return result;
    }

    std::string take(const std::string& step) {
        sel_state* const select = screens_select;
        const std::uint32_t link = orders.layout.link;
        const auto outcome = [](int result) { return result == 0 ? "ok" : "failed"; };
        // Without a colon, find gives npos: the verb is then the whole step, and npos + 1 wraps
        // round to 0, so record is the whole step as well. The verbs without a record ignore it.
        const std::string verb = step.substr(0, step.find(':')), record = step.substr(step.find(':') + 1);
        if (verb == "next") return shown(sel_fetch(select, sel_next));
        if (verb == "back") return shown(sel_fetch(select, sel_previous));
        if (verb == "last") return shown(sel_fetch(select, sel_last));
        // The scripts expect 0 on a row, -1 before the first, 1 behind the last, and -2 before any
        // fetch or when the current row has gone.
        if (verb == "status") return std::to_string(sel_status(select));
        if (verb == "restart") return outcome(sel_restart(select, false, record == "reverse"));
        if (verb == "reread") return shown(sel_reread(link, select, true, true));
        if (verb == "refresh") return shown(sel_find(select));
        if (verb == "delete") return outcome(sel_delete(link));
        // The negation makes 0, which outcome calls ok, out of a log that was opened.
        if (verb == "log") return outcome(!(select->scroll = open_scroll_log(2 * sizeof(row_id))));
        // These two steps answer ok whatever happens; their effect shows in the fetches that
        // follow them.
        if (verb == "mode-ends") return sel_restart_si(link, select), "ok";
        if (verb == "back-out") return sel_reset_log(link, select), "ok";
        if (verb == "other") return outcome(change_elsewhere(record));
        // Find, insert and update take their values from the record. Any verb not named above ends
        // up as an update, so a new one needs its line before this.
        put_record(record);
        if (verb == "find") return shown(sel_find_key(select));
        return outcome(verb == "insert" ? sel_insert(link) : sel_update(link, 0, 0));
    }

    void play(const std::string& script, std::span<const sel_sort_field> sort = {}) {
        screens_select = sel_start(screen_select(), sort);
        std::istringstream steps(script);
        std::string seen;
        for (std::string step; steps >> step;) {
            // Cuts the expected result off. Each step needs its "=", because resize throws when
            // given npos.
            step.resize(step.find('='));
            seen += (seen.empty() ? "" : " ") + step + '=' + take(step);
            // With its files closed after every step, the select has to find its place again each
            // time.
            if (closes_files) close_all_prg(main.db, false);
        }
        EXPECT_EQ(seen, script);
    }
};

// The rows are 2b 1d 3d 6d 4f 7h.
const char* const scripts[] = {
    "status=-2 next=2b next=1d status=0 back=2b back=end status=-1 back=end next=2b last=7h next=end "
    "status=1 "
    "back=7h back=4f restart:reverse=ok back=7h restart=ok next=2b",

    "find:-d-=1d next=3d back=1d back=2b find:-e-=none next=4f find:-z-=end back=7h "
    "find:-d-=1d next=3d refresh=3d next=6d",

    "find:-d-=1d next=3d delete=ok status=-2 next=6d back=1d last=7h delete=ok refresh=4f back=6d last=4f "
    "next=end back=4f "
    "insert:8c1=ok insert:9c0=ok restart=ok next=2b next=8c next=1d next=6d",

    "next=2b reread=2b update:-g-=ok restart=ok next=1d reread=1d update:--0=ok reread=none status=-2 "
    "next=3d next=6d next=4f next=2g next=7h",

    "next=2b other:1--=ok other:3d0=ok next=6d other:6d0=ok reread=none back=2b",
};

// One way to get the rows in the order of the town. With by_grid the order is passed to the start
// as a user's sort, because that header names none; sorts says whether a sort must have been
// built.
struct screen_kind {
    const char *name, *type, *header;
    bool by_grid, closes_files, sorts;
};
// Index 2 is the town, because the constructor has already written the key on nr as the first.
constexpr const char* on_index = "KEY IS town SCREEN s PRIMARY ord ON INDEX 2 WHERE qty > 0";
const screen_kind kinds[] = {
    {"indexed", "ISAM", on_index, false, false, false},
    {"closed_in_between", "ISAM", on_index, false, true, false},
    {"in_memory", "MEMORY", on_index, false, false, false},
    {"sorted", "ISAM", "SCREEN s SELECT * FROM ord WHERE qty > 0 ORDER BY town", false, false, true},
    {"sorted_by_the_user_and_closed", "ISAM", "SCREEN s PRIMARY ord WHERE qty > 0", true, true, true},
};

struct screen_selects : testing::TestWithParam<screen_kind> {};

}  // namespace

TEST_P(screen_selects, move_find_and_follow_changes_alike) {
    const screen_kind& kind = GetParam();
    for (const char* const script : scripts) {
        // The scripts insert, change and delete records, so each one gets a new screen with the
        // seven original records.
        orders_screen screen(kind.type, kind.header);
        screen.closes_files = kind.closes_files;
        const sel_sort_field by_town{screen.town.field, true};
        // A length of 0 makes the span empty, and the select then keeps the order that its own
        // header gives.
        screen.play(script, {&by_town, kind.by_grid ? 1u : 0u});
        EXPECT_EQ(screens_select->has(sel_sort_built), kind.sorts);
    }
}
INSTANTIATE_TEST_SUITE_P(, screen_selects, testing::ValuesIn(kinds),
                         [](const auto& each) { return each.param.name; });

// Whichever way the values are found, the three records with d count as one row: next goes from b
// to d to f, and back from f gives d once.
TEST(screen_select, shows_each_value_once_by_index_sort_file_or_log) {
    for (const char* const header : {
             "KEY IS town SCREEN s PRIMARY ord ON INDEX 2 DIFFERENT town",
             "SCREEN s SELECT DISTINCT town FROM ord ORDER BY town",
             "KEY IS town SCREEN s SELECT town, n = COUNT(*) FROM ord GROUP BY town",
         }) {
        SCOPED_TRACE(header);
        orders_screen("ISAM", header)
            .play(
                "next=b next=d next=f back=d back=b next=d next=f next=h next=end back=h status=0 "
                "find:-d-=d next=f find:-c-=none next=d");
    }
}

// On the falling key the towns d come as 1d 3d 6d, followed by 2b. With 6d deleted nothing stands
// in its place, and next must go on to 2b, not begin again among the others with d.
TEST(screen_select, on_a_falling_key_stays_behind_the_deleted_last_record_of_equals) {
    orders_screen("ISAM", "KEY IS town DESC SCREEN s SELECT * FROM ord ON INDEX 2")
        .play("find:-d-=1d next=3d next=6d delete=ok refresh=none next=2b");
}

// The compiler makes no such select today; the table format allows it.
TEST(screen_select, with_a_log_of_records_reads_each_again) {
    // In the second script 1d gets quantity 0 while it stands in the log. Read again, it no longer
    // meets qty > 0, so back goes from 3d straight to 2b. In the last one, back ends at 3d after
    // back-out, although the index has rows before it.
    for (const char* const script : {
             "log=ok next=2b next=1d next=3d back=1d delete=ok status=-2 next=3d back=2b next=3d next=6d",
             "log=ok next=2b next=1d next=3d other:1d0=ok back=2b back=end status=-1 next=2b next=3d next=6d",
             "log=ok next=2b next=1d delete=ok back=2b next=3d next=6d",
             "log=ok find:-f-=4f next=7h next=end back=7h delete=ok back=4f next=4f",
             "log=ok next=2b next=1d back=2b mode-ends=ok next=1d next=3d back-out=ok next=6d back=3d "
             "back=end",
         })
        orders_screen("ISAM", on_index).play(script);
}

TEST(screen_select, gives_up_only_a_sort_that_the_user_asked_for) {
    for (const char* const header : {"SCREEN s SELECT * FROM ord ORDER BY qty",
                                     "SCREEN s SELECT town, n = COUNT(*) FROM ord GROUP BY town"}) {
        SCOPED_TRACE(header);
        orders_screen screen("ISAM", header);
        const scoped_value without_terminal(_batched, std::uint8_t{1});
        // Pressed only while a sort is running, and still in place for the second start below.
        sel_hooks.serve_signals = [] { di_cancel_sort = are_sorting > 0; };  // the interrupt key
        const sel_sort_field by_town{screen.town.field, false};
        // The abandoned start must leave nothing behind: no active select, no running sort, no
        // spare file and no mark on the object.
        EXPECT_EQ(sel_start(screen.screen_select(), {&by_town, 1}), nullptr);
        EXPECT_FALSE(sel_any_active());
        EXPECT_EQ(are_sorting, 0);
        EXPECT_TRUE(screen.main.db.spare_files.empty());
        EXPECT_FALSE(screen.orders.o_flags & ob_in_select);
        // Neither header has a key for its order, so this start has to sort as well, but on its
        // own account. The same key press must not stop it.
        EXPECT_NE(sel_start(screen.screen_select()), nullptr);
    }
}
