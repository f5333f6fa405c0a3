/*
 * Runs built-in functions through the value stack as compiled code does, and compares what they
 * leave there with expected results. Tests mostly hand tables of samples to expect, which passes
 * them one by one to call: arguments are pushed, pushfunction runs the code, and entry 0 is read
 * back as a number or text. The fixture turns the hooks that end a program into exceptions. Tests
 * that need fields, arguments or a restricted function set install their own fn_hooks. Rows run in
 * order, and several tables depend on it, because directory searches, elapsed time and environment
 * variables carry state between calls.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <cmath>
#include <ctime>
#include <filesystem>
#include <variant>

#include "dbaccess/object_info.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/site/settings.h"
#include "lib/site/user_registration.h"
#include "lib/values/stored_values.h"
#include "runtime/functions/built_in.h"

using namespace std::string_literals;

using value = std::variant<double, std::string>;

// Quotes texts, so that a failure message shows blanks at their ends and tells "2" from the number
// 2.
static std::ostream& operator<<(std::ostream& out, const value& v) {
    if (v.index() == 0) return out << std::get<double>(v);
    return out << '"' << std::get<std::string>(v) << '"';
}

// The length goes along as the description, so NUL bytes within a text reach the function:
// "C\0\0"s is pushed as three bytes, not one.
static void push_string(const std::string& text) {
    push_text(reinterpret_cast<const std::uint8_t*>(text.data()), static_cast<field_desc>(text.size()));
}

// Calls a function as a compiled program does.
static value call(int code, const std::vector<value>& arguments) {
    // Empties the stack, so that the first argument lands in entry 0 and nothing left by an
    // earlier call, perhaps one that ended in an exception, is taken for an argument.
    sp = -1;
    for (const value& argument : arguments) {
        if (argument.index() == 0)
            push_number(std::get<double>(argument));
        else
            push_string(std::get<std::string>(argument));
    }
    pushfunction(static_cast<std::uint16_t>(code), static_cast<int>(arguments.size()));
    // One result has to replace the arguments, however many there were: three in entries 0 to 2
    // leave sp at 0, and so does a call without arguments, which starts from -1.
    EXPECT_EQ(sp, 0);
    if (is_text_entry(0)) return std::string(stack_text(0));
    return stack[0].number;
}

namespace {

// Carries the reason out of a call that would have ended the program: the message given to
// miscerror, or "tidy_up".
struct program_ended {
    std::string text;
};

class functions : public testing::Test {
  protected:
    // Both ending hooks throw, so control leaves the refused function and comes straight back to
    // the test. The fixture has no counterpart that restores hooks afterwards, so what a test puts
    // into fn_hooks stays there for later tests in the same process unless the test takes it back.
    void SetUp() override {
        hooks.miscerror = [](const std::string& text) { throw program_ended{text}; };
        hooks.tidy_up = [](int) { throw program_ended{"tidy_up"}; };
        hooks.message = [](const std::string&) {};
        zor_init();
    }
    // One row of a table. The kind of the result counts too: a number expected where the function
    // gives a text is a failure.
    struct sample {
        int code;
        std::vector<value> arguments;
        value result;
    };
    static void expect(std::initializer_list<sample> samples) {
        for (const sample& s : samples) {
            const value result = call(s.code, s.arguments);
            std::ostringstream shown;
            shown << "function " << s.code << " of";
            for (const value& argument : s.arguments) shown << ' ' << argument;
            // Two numbers may differ by 1e-9, which absorbs binary rounding. Anything else must be
            // equal exactly, blanks at the end included, and a number never equals a text because
            // the variant compares its alternatives first.
            if (s.result.index() == 0 && result.index() == 0)
                EXPECT_NEAR(std::get<double>(result), std::get<double>(s.result), 1e-9) << shown.str();
            else
                EXPECT_EQ(result, s.result) << shown.str();
        }
    }
};

}  // namespace

TEST_F(functions, calculate) {
    expect({
        {fn_abs, {-2.5}, 2.5},
        {fn_sign_of, {0.0}, 0.0},
        {fn_sign_of, {-7.0}, -1.0},
        {fn_sign_of, {1.1 + 2.2 - 3.3}, 0.0},
        {fn_square_root, {-4.0}, 0.0},
        {fn_power_of, {0.0, 0.0}, 0.0},
        {fn_power_of, {-8.0, 1.0 / 3}, 0.0},
        {fn_power_of, {-2.0, 3.0}, -8.0},
        {fn_power_of, {1.1 + 2.2 - 3.3, -1.0}, 0.0},
        {fn_power_of, {-2.0, 1.1 + 2.2 - 0.3}, -8.0},
        {fn_integer, {7.99999999}, 8.0},
        {fn_integer, {-2.999999995}, -3.0},
        {fn_integer, {-7.5}, -7.0},
        {fn_integer, {2.9999}, 2.0},
        {fn_integer, {2287390.03 * 100}, 228739003.0},
        {fn_fraction, {-7.25}, -0.25},
        {fn_fraction, {3.999999999}, 0.0},
        {fn_fraction, {123456789012.99}, 0.99},
        {fn_a_and, {12.0, 10.0}, 8.0},
        {fn_a_or, {12.0, 10.0}, 14.0},
        {fn_a_not, {0.0}, -1.0},
        {fn_l_shift, {1.0, 33.0}, 2.0},
        {fn_l_shift, {1.0, 31.0}, -2147483648.0},
        {fn_r_shift, {-1.0, 28.0}, 15.0},
        {fn_idx, {2.0, "a", "b", "c"}, "b"},
        {fn_idx, {0.0, "a", "b"}, "a"},
        {fn_idx, {9.0, "a", "b"}, "b"},
        {fn_idx, {2.6, "a", "b", "c"}, "c"},
    });
}

// fn_sub_string takes the first and last position, counted from 1, not a length: 3 and 5 cut "CDE"
// out of "ABCDEFG". Positions are rounded, so 7.4 means 7 and 3.3 - 2.2 - 0.1, slightly under 1,
// means 1. fn_concat keeps blanks but ends a text at its first NUL, whereas fn_str_concat drops
// blanks as well. Code 321 is 65 modulo 256, hence "A".
TEST_F(functions, join_cut_and_search_texts) {
    expect({
        {fn_concat, {"AB  ", "C"}, "AB  C"},
        {fn_str_concat, {"AB  ", "C\0\0"s}, "ABC"},
        {fn_concat, {"\0Y"s, "X"}, "X"},
        {fn_sub_string, {"ABCDEFG", 3.0, 5.0}, "CDE"},
        {fn_sub_string, {"ABCDEFG", 3.0, 1e12}, "CDEFG"},
        {fn_sub_string, {"ABCDEFG", 0.0, 2.0}, "AB"},
        {fn_sub_string, {"ABCDEFG", 5.0, 3.0}, ""},
        {fn_sub_string, {"ABCDEFG", 1.0, 0.0}, ""},
        {fn_sub_string, {"ABCDEFG", 1.0, 3.3 - 2.2 - 0.1}, "A"},
        {fn_sub_string, {"ABCDEFG", 9.0, 12.0}, ""},
        {fn_sub_string, {"ABCDEFG", 7.4, 9.0}, "G"},
        {fn_sub_string, {"ABCDEFG", std::nan(""), 2.0}, "AB"},
        {fn_justify, {"AB  ", 5.0}, "   AB"},
        {fn_justify, {"ABCDEF", 3.0}, "DEF"},
        {fn_left_justify, {"  AB "}, "AB "},
        {fn_string_length, {" AB  "}, 3.0},
        {fn_lower_case, {"AbC1"}, "abc1"},
        {fn_upper_case, {"AbC1"}, "ABC1"},
        {fn_asc, {"A"}, 65.0},
        {fn_ascii_char, {321.0}, "A"},
        {fn_pattern, {"file.txt", ".t?t$"}, 5.0},
        {fn_pattern, {"file.txt", "x$"}, 0.0},
        {fn_pattern, {"12345", "[~0-9]"}, 0.0},
        {fn_reserved, {"ABS "}, static_cast<double>(kw_abs)},
        {fn_reserved, {"customer"}, 0.0},
    });
}

TEST_F(functions, long_texts_stay_whole_between_functions) {
    sp = -1;
    const std::string five(2000, '5'), six(1500, '6');
    // Three times 2000 and twice 1500 bytes make 9000, more than a result may hold, so the last
    // text has to lose 1000.
    for (const std::string* text : {&five, &five, &five, &six, &six}) push_string(*text);
    pushfunction(fn_concat, 5);
    // The second chain starts in entry 1 while the first result still waits in entry 0, so a long
    // text must belong to its entry and not to one shared buffer.
    for (const std::string* text : {&six, &six}) push_string(*text);
    pushfunction(fn_concat, 2);
    // Stops the test here if the entries don't line up, as the checks below read entry 1.
    ASSERT_EQ(sp, 1);
    EXPECT_EQ(text_at(0), five + five + five + six + six.substr(0, 500));  // 8000 bytes
    EXPECT_EQ(text_at(1), six + six);
    EXPECT_EQ(stack_text(1), (six + six).substr(0, 2047));  // as much as a field holds

    // The text in entry 1 serves as the first argument. Positions 2040 to 2050 are eleven
    // characters that reach beyond byte 2047, so they come out whole only if the function reads
    // the long text and not the part that a field holds.
    push_number(2040);
    push_number(2050);
    pushfunction(fn_sub_string, 3);
    EXPECT_EQ(text_at(1), std::string(11, '6'));
}

TEST_F(functions, that_programs_call_are_all_coded) {
    // Starts with no code marked; the loops then mark those that some family implements.
    function_set coded{};
    for (const auto family : function_families)
        for (const built_in& function : family) coded[function.code] = true;
    // Works in both directions: an entry whose use is compiled must be in no family, and any other
    // must be in one. A function added to func_table therefore needs its line in a family's list
    // too.
    for (const func_entry& entry : func_table)
        EXPECT_EQ(coded[entry.code], entry.use != function_use::compiled) << getwid(entry.id);
}

// 2.005 is stored slightly below its decimal value, yet two places must show 2.01. A negative
// number gets its minus behind the width, so -5 in three digits takes four characters. Twenty
// digits are cut to eighteen, which leaves no decimals: 17 blanks and a 7. Too many digits give
// question marks, and a picture of the wrong kind gives a single one.
TEST_F(functions, write_and_read_numbers) {
    expect({
        {fn_str, {12.5}, "12.5"},
        {fn_str, {100.0}, "100"},
        {fn_str, {-0.00000001}, "-0.00000001"},
        {fn_str, {0.0}, "0"},
        {fn_str, {12345678901234.56}, "12345678901234.6"},
        {fn_str, {100000000000000000.0}, "100000000000000000"},
        {fn_str, {2e20}, "2.0000000000000E+20"},
        {fn_fstr, {-5.0, 3.0, 0.0}, "  5-"},
        {fn_fstr, {2.005, 3.0, 2.0}, "  2.01"},
        {fn_fstr, {7.0, 20.0, 4.0}, std::string(17, ' ') + "7"},
        {fn_zstr, {42.0, 5.0, 0.0}, "00042"},
        {fn_zstr, {123456.0, 3.0, 0.0}, "???"},
        {fn_format_pic, {"ABCDEF", "XXX"}, "ABC"},
        {fn_format_pic, {"AB", "xxx"}, "AB"},
        {fn_format_pic, {1.0, "xxx"}, "?"},
        {fn_format_pic, {"AB", "999"}, "?"},
        {fn_format_pic, {"AB", "9.9.9"}, "?"},
        {fn_format_pic, {1234.5, "ZZ,ZZ9.99  "}, " 1,234.50"},
        {fn_num, {"abc"}, 0.0},
        {fn_num, {"1,234.50-"}, -1234.5},
        {fn_num, {"12\0\0\0"s}, 12.0},
        {fn_valid_num, {"abc"}, 0.0},
        {fn_valid_num, {"12.5"}, 1.0},
    });
}

// Days count from 1 January 1900 as 0, which makes 1 January 1970 day 25567 and 1 March 2000 day
// 36584. Date-times are seconds from 1970: 90061 is one day and 3661 seconds, so its hour, minute
// and second are each 1. Month 13 of 1999 runs on into January 2000, and 3000000000 shows that
// seconds beyond 31 bits still work.
TEST_F(functions, know_the_calendar) {
    // Fixes the time zone, so that the expected hours and days don't hang on the machine's
    // setting.
    setenv("TZ", "UTC", 1);
    expect({
        {fn_day, {36584.0}, 1.0},
        {fn_month, {36584.0}, 3.0},
        {fn_year, {36584.0}, 2000.0},
        {fn_dow, {36524.0}, 7.0},
        {fn_day_name, {36524.0}, "Saturday"},
        {fn_julian, {31.0, 12.0, 1999.0}, 36523.0},
        {fn_julian, {1.0, 13.0, 1999.0}, 36524.0},
        {fn_days_in_month, {2.0, 2000.0}, 29.0},
        {fn_days_in_month, {13.0, 2000.0}, 0.0},
        {fn_add_month, {36584.0, 1.0, 0.0}, 36615.0},
        {fn_date_time, {25567.0, 5.0, 0.0}, 0.0},
        {fn_date_time, {25568.0, 0.0, 0.0}, 86400.0},
        {fn_date_time, {25568.0, 86400.0, 0.0}, 0.0},
        {fn_date_from_date_time, {86400.0, 0.0}, 25568.0},
        {fn_date_from_date_time, {0.0, 1.0}, 0.0},
        {fn_date_from_date_time, {-21600.0, 1.0}, 0.0},
        {fn_time_from_date_time, {90061.0, 0.0}, 3661.0},
        {fn_hour, {90061.0}, 1.0},
        {fn_hour, {3000000000.0}, 5.0},
        {fn_minute, {3661.0}, 1.0},
        {fn_second, {3661.0}, 1.0},
        {fn_date2julian, {"nonsense"}, 0.0},
        {fn_julian2date, {36584.0}, "01-MAR-2000"},
    });
    // Whole days since 1970 plus the number of that first day give today's number.
    EXPECT_EQ(std::get<double>(call(fn_today, {})), static_cast<double>(std::time(nullptr) / 86400 + 25567));
}

// The rows belong together and can't be reordered. The first call finds no earlier time and gives
// 1; the second comes before 60 seconds have passed and gives 0. With 3 as the first argument two
// calls give 0 without a look at the clock, and the third finds that 0 seconds have passed.
TEST_F(functions, ask_the_clock_now_and_then) {
    expect({{fn_time_elapsed, {0.0, 60.0}, 1.0},  // none yet
            {fn_time_elapsed, {0.0, 60.0}, 0.0},
            {fn_time_elapsed, {3.0, 0.0}, 0.0},  // asks at every third call
            {fn_time_elapsed, {3.0, 0.0}, 0.0},
            {fn_time_elapsed, {3.0, 0.0}, 1.0}});
}

namespace {

// AMOUNT is an array of five numbers with two decimals, NAME an alpha field.
enum { amount = 1, name = 2 };

}  // namespace

// Room for five numbers of four bytes, filled by the test before a function reads it.
static std::array<std::uint8_t, 20> amounts;
// Plays the program's table of fields. Every reference except name gets the array, even 0, so a
// function has to stop by itself when find_field returns 0.
static field_argument test_field(std::uint32_t reference, bool) {
    if (reference == name)
        return {reinterpret_cast<const std::uint8_t*>("Ann "), 1, 4, 4, column_type::alpha};
    // Three integer digits and two decimals: the largest value 999.99, the smallest -999.99 and
    // the increment 0.01 expected below follow from this description.
    return {amounts.data(), 5, 4, make_desc(fd_binary | fd_signed, 3, 2), column_type::numeric};
}

TEST_F(functions, look_at_fields) {
    // Stores 1.00 to 5.00 in elements 1 to 5.
    for (int i = 0; i < 5; ++i) store_val(i + 1, make_desc(fd_binary | fd_signed, 3, 2), &amounts[i * 4]);
    fn_hooks.get_fld_info = test_field;
    // Compares with lower-case names only, so the row with "AMOUNT" passes only if the function
    // lowers the name before it asks. 0 means that there is no such field.
    fn_hooks.find_field = [](std::string_view wanted) -> std::uint32_t {
        return wanted == "amount" ? amount : wanted == "name" ? name : 0;
    };
    const double amount_at = amount, name_at = name;
    // Elements 2 to 4 add up to 2 + 3 + 4 = 9. Bounds of 0 and 99 are drawn in to 1 and 5, which
    // gives 15, and reversed bounds give 0. A text that names no existing element, or is badly
    // formed, gives one blank.
    expect({
        {fn_size_of, {amount_at}, 4.0},
        {fn_occurance, {amount_at}, 5.0},
        {fn_smallest_increment, {amount_at}, 0.01},
        {fn_smallest_increment, {name_at}, 0.0},
        {fn_max_value, {amount_at}, 999.99},
        {fn_min_value, {amount_at}, -999.99},
        {fn_max_value, {name_at}, std::string(4, static_cast<char>(_high_char))},
        {fn_min_value, {name_at}, std::string(4, '\0')},
        {fn_sum_array, {amount_at, 2.0, 4.0}, 9.0},
        {fn_sum_array, {amount_at, 0.0, 99.0}, 15.0},
        {fn_sum_array, {amount_at, 4.0, 2.0}, 0.0},
        {fn_sum_array, {amount_at, 1.0, 0.0}, 0.0},
        {fn_get_field_value, {" amount [ 2 ] "}, "2.00"},
        {fn_get_field_value, {"AMOUNT"}, "1.00"},
        {fn_get_field_value, {"amount[0]"}, " "},
        {fn_get_field_value, {"amount[6]"}, " "},
        {fn_get_field_value, {"amount[2"}, " "},
        {fn_get_field_value, {"amount x"}, " "},
        {fn_get_field_value, {"name"}, "Ann "},
        {fn_get_field_value, {"other"}, " "},
        {fn_get_field_value_numeric, {"amount[3]"}, 3.0},
        {fn_get_field_value_numeric, {"name"}, 0.0},
    });
}

TEST_F(functions, tell_how_the_program_was_called) {
    // Static because the hook returns a span into it and stays installed after this test has
    // ended.
    static const std::vector<std::string> arguments = {"report", "ABC  ", "12"};
    fn_hooks.arguments = [] { return std::span(arguments); };
    // Number 0 is the program's own name, so three strings make two parameters. "ab" isn't found,
    // since a parameter must match as a whole.
    expect({
        {fn_param_cnt, {}, 2.0},
        {fn_get_param, {0.0}, "report"},
        {fn_get_param, {2.0}, "12"},
        {fn_get_param, {3.0}, ""},
        {fn_get_param, {-1.0}, ""},
        {fn_find_param, {"abc"}, 1.0},
        {fn_find_param, {"ab"}, 0.0},
        {fn_pid, {}, static_cast<double>(getpid())},
        {fn_active_pid, {static_cast<double>(getpid())}, 1.0},
        {fn_active_pid, {0.0}, 0.0},
        {fn_talven_release, {}, 6.5},
        {fn_sleep, {-5.0}, 0.0},
    });
}

TEST_F(functions, set_variables_for_the_programs_own_time) {
    unsetenv("FOO");
    setenv("BAR", "outer", 1);
    expect({{fn_set_env, {"FOO  ", "first "}, 1.0}, {fn_get_env, {"FOO "}, "first"}});
    {
        // Stands for a called program: when it goes, its variables go back to what they were
        // before.
        const function_scope child;
        // FOO is set twice here, so the end of the scope must bring back "first" and not "second".
        // Names with an equals sign or a blank inside, or of blanks alone, are refused with 0.
        expect({{fn_set_env, {"FOO", "second"}, 1.0},
                {fn_set_env, {"FOO", "third"}, 1.0},
                {fn_set_env, {"BAR", "inner"}, 1.0},
                {fn_set_env, {"NEW", "1"}, 1.0},
                {fn_get_env, {"FOO"}, "third"},
                {fn_set_env, {"A=B", "1"}, 0.0},
                {fn_set_env, {"A B", "1"}, 0.0},
                {fn_set_env, {"  ", "1"}, 0.0}});
    }
    // A variable that the child changed gets its old value, and one that it created is gone.
    expect({{fn_get_env, {"FOO"}, "first"}, {fn_get_env, {"BAR"}, "outer"}, {fn_get_env, {"NEW"}, ""}});
}

TEST_F(functions, work_on_directories) {
    std::string place = "/tmp/functionsXXXXXX";
    // mkdtemp writes the name that it chose over the X's in place, so the paths must be built
    // afterwards.
    ASSERT_TRUE(mkdtemp(place.data()));
    const std::string directory = place + "/outer", inner = directory + "/inner";
    // Directory functions give 0 or the system's error number. Each row builds on those before:
    // the second mkdir fails because the first succeeded, and the outer directory can't be removed
    // while the inner one exists.
    expect({
        {fn_mk_dir, {directory + "   "}, 0.0},
        {fn_mk_dir, {directory}, static_cast<double>(EEXIST)},
        {fn_mk_dir, {inner}, 0.0},
        {fn_rm_dir, {directory}, static_cast<double>(ENOTEMPTY)},
        {fn_is_a_dir, {directory}, 1.0},
        {fn_is_a_dir, {"/dev/null"}, 0.0},
        {fn_file_exists, {inner, 0.0}, 1.0},
        {fn_file_exists, {inner, 1.0}, 0.0},  // no workstation
        {fn_modification_time, {inner + "/none"}, 0.0},
        {fn_start_dir_search, {directory, "^inn"}, 1.0},
        {fn_next_dir_entry, {}, "inner"},
        {fn_next_dir_entry, {}, ""},
        {fn_start_dir_search, {directory + "/none", ""}, 0.0},
        {fn_next_dir_entry, {}, ""},
        {fn_finish_dir_search, {}, 1.0},
    });
    // a child's search doesn't disturb the program's
    expect({{fn_start_dir_search, {directory, "inn"}, 1.0}});
    {
        // The child starts without an open search and opens one of its own; afterwards the outer
        // search goes on where it stood and still has "inner" to give.
        const function_scope child;
        expect({{fn_next_dir_entry, {}, ""}, {fn_start_dir_search, {"/", ""}, 1.0}});
    }
    expect({{fn_next_dir_entry, {}, "inner"}, {fn_rm_dir, {inner}, 0.0}, {fn_rm_dir, {directory}, 0.0}});
    // rmdir refuses a directory that isn't empty, so this also proves that the test left nothing
    // behind.
    EXPECT_EQ(rmdir(place.c_str()), 0);
}

TEST_F(functions, refuse_calls_that_no_program_should_hold) {
    // Gives the text with which the program would have ended, or "result" if the call came back
    // normally.
    const auto message_of = [](int code, const std::vector<value>& arguments) {
        try {
            call(code, arguments);
        } catch (const program_ended& end) {
            return end.text;
        }
        return "result"s;
    };
    EXPECT_EQ(message_of(70, {}), "Function unknown - code = 70");
    EXPECT_EQ(message_of(999, {}), "Function unknown - code = 999");
    // A known function with an argument of the wrong kind, or with too few, ends by tidy_up,
    // whereas an unknown code ends by miscerror with its number.
    EXPECT_EQ(message_of(fn_string_length, {1.0}), "tidy_up");
    EXPECT_EQ(message_of(fn_sub_string, {"abc"}), "tidy_up");

    // Static, because fn_hooks keeps only its address.
    static constexpr function_set few = functions_of({fn_abs});
    fn_hooks.allowed = &few;
    // fn_random exists, but outside the allowed set it is answered like an unknown code.
    EXPECT_EQ(message_of(fn_random, {0.0}), "Function unknown - code = 178");
    EXPECT_EQ(message_of(fn_abs, {-1.0}), "result");
    // Lifts the restriction again, which would otherwise hold for tests that run later.
    fn_hooks.allowed = nullptr;
}
