/*
 * Checks how a started select is planned: in which order its objects are read, through which
 * index, and whether a sort is built. The programs are small sources put together as text. Two
 * tests compare the plan's own lines, which a hook gathers in one static string, and the others
 * look at the started state or at the error that ends the start. A program has to be loaded before
 * the plan hooks are set, because loading resets all hooks.
 */
#include <chrono>
#include <numeric>
#include <random>
#include <ranges>

#include "tests/select_engine/loaded_program.h"

static std::string plan;

// The lambdas capture nothing, so the wanted detail reaches them through a static. The plan is
// emptied first and thus holds the lines of this start alone.
static sel_state* start_planned(const loaded_program& program, select_hooks::plan_detail detail) {
    static select_hooks::plan_detail wanted;
    wanted = detail;
    plan.clear();
    sel_hooks.plan_begin = [] { return wanted; };
    sel_hooks.plan_line = [](const std::string& line) { plan += line + '\n'; };
    return sel_start(program.screen_select());
}

const std::string shop = R"(
FIELD code PIC 999  FIELD town PIC X(4)  FIELD nr PIC 999  FIELD buyer PIC 999  FIELD qty PIC 99  FIELD n PIC 999
OBJECT cust TYPE ISAM FILE "cust" RECORD code town END-RECORD KEY IS code UNIQUE KEY IS town
OBJECT ord TYPE ISAM FILE "ord" RECORD nr buyer qty END-RECORD KEY IS buyer nr
)";

TEST(plans, the_cheapest_order_is_chosen_and_explained) {
    loaded_program program(shop +
                           "SCREEN s SELECT nr FROM ord, cust WHERE code = buyer AND code = 5 ORDER BY qty "
                           "DETAIL RE-SELECT END-SCREEN");
    start_planned(program, select_hooks::all_plans);
    // FROM names ord first, yet cust is read first: code = 5 limits it by its unique key, and each
    // code then leads into ord by buyer. That order has 776 against 2550. No key contains qty,
    // hence the sort.
    EXPECT_EQ(plan,
              "Object/Index combinations tried:\n"
              "  ord(1) 75 cust(1) 8  +sort (1/2550)*\n"
              "  cust(1) 2 ord(1) 20  +sort (1/776)*\n"
              "Extraction order:\n"
              "  cust - index 1\n"
              "    code - range\n"
              "  ord - index 1\n"
              "    ord.buyer joined to cust.code\n"
              "Sort required\n");
}

TEST(plans, what_a_calculated_value_joins_comes_behind_what_it_is_calculated_from) {
    loaded_program program(shop +
                           "OBJECT late TYPE ISAM FILE \"late\" RECORD n END-RECORD KEY IS n UNIQUE "
                           "SCREEN s SELECT nr FROM cust, late, ord WHERE qty = code + 1 AND n = qty + 1 "
                           "DETAIL RE-SELECT END-SCREEN");
    start_planned(program, select_hooks::chosen_plan);
    // The key of late needs n, which is known only when a record of ord has given qty, so late
    // comes last although FROM names it second.
    EXPECT_EQ(plan, "Extraction order:\n  cust - index 1\n  ord - index 1\n  late - index 1\n");
}

TEST(plans, only_what_no_index_delivers_is_sorted) {
    // A key can be read backwards, which serves code DESC. But buyer DESC with nr rising fits the
    // key "buyer nr" in neither direction. Equal buyers lie together in that key, so DISTINCT and
    // GROUP BY need no sort until a calculated n joins them.
    const std::pair<const char*, bool> cases[] = {
        {"code FROM cust ORDER BY code DESC", false},
        {"nr FROM ord ORDER BY buyer DESC, nr", true},
        {"nr FROM cust, ord WHERE code = buyer ORDER BY code, nr", false},
        {"nr FROM cust, ord ORDER BY town, buyer", true},  // two customers may have one town
        {"DISTINCT buyer FROM ord", false},
        {"DISTINCT buyer, n = qty + 1 FROM ord", true},
        {"buyer, n = SUM(qty) FROM ord GROUP BY buyer", false},
    };
    std::string source = shop;
    for (const auto& each : cases)
        source += "SCREEN s" + std::to_string(&each - cases) + " SELECT " + each.first +
                  " DETAIL RE-SELECT END-SCREEN ";
    const loaded_program program(source);
    std::uint32_t select = program.screen_select();  // the last one comes first
    for (const auto& [statement, sorts] : std::views::reverse(cases)) {
        EXPECT_EQ(sel_start(select)->has(sel_sort_built), sorts) << statement;
        select = program.main.table.get(select, select_rec::next);
    }
}

// Each object but the first is found by its key, from a field of the one before it or of the first.
static std::string many_objects(int count, bool star) {
    std::string text, joins;
    for (int i = 1; i < count; ++i) text += "FIELD ref" + std::to_string(i) + " PIC 99\n";
    for (int i = 0; i < count; ++i) {
        const std::string n = std::to_string(i);
        text += "FIELD id" + n + " PIC 99 OBJECT t" + n + " TYPE ISAM FILE \"t" + n + "\" RECORD id" + n;
        // In a star t0 holds every ref. In a chain ref3 stands in t2, so t3 can be looked up only
        // after t2 has been read.
        for (int other = 1; other < count; ++other)
            if (i == (star ? 0 : other - 1)) text += " ref" + std::to_string(other);
        text += " END-RECORD KEY IS id" + n + " UNIQUE\n";
        if (i > 0) joins += std::string(i == 1 ? " WHERE" : " AND") + " id" + n + " = ref" + n + '\n';
    }
    std::vector<int> order(count);
    std::iota(order.begin(), order.end(), 0);
    // Seeded with the count, so the chain and the star of one size get the same mixed FROM list.
    std::ranges::shuffle(order, std::mt19937(count));
    text += "SCREEN s SELECT id0 FROM";
    for (const int i : order) text += " t" + std::to_string(i);
    return text + joins + " DETAIL RE-SELECT END-SCREEN";
}

TEST(plans, chains_and_stars_are_read_through_their_keys) {
    for (const int count : {12, 20})
        for (const bool star : {false, true}) {
            loaded_program program(many_objects(count, star));
            const auto began = std::chrono::steady_clock::now();
            const sel_state* const select = start_planned(program, select_hooks::chosen_plan);
            const std::chrono::duration<double, std::milli> took = std::chrono::steady_clock::now() - began;
            // The time is only recorded, so a slow machine fails nothing.
            RecordProperty((star ? "ms_star_" : "ms_chain_") + std::to_string(count),
                           std::to_string(took.count()));
            // The first object is read whole; each of the others must be limited by the single
            // part of its key.
            EXPECT_EQ(std::ranges::count(select->objects, 1, &sel_object::limited_parts), count - 1) << plan;
        }
}

TEST(plans, twenty_one_objects_are_refused) {
    loaded_program program(many_objects(21, false));
    try {
        sel_start(program.screen_select());
        ADD_FAILURE();
    } catch (const program_ended& end) {
        // The refusal must arrive as an exception, and afterwards no half-started select may
        // remain.
        EXPECT_EQ(end.text, "Too many objects in FROM list");
    }
    EXPECT_FALSE(sel_any_active());
}
