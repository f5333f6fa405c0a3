/*
 * Checks the keyword and function tables through their public lookups. The first tests go from
 * word to id and back, and over the whole table; one breaks the order of a copy, and the last
 * joins getverb with find_function.
 */
#include "language/keywords.h"

#include <gtest/gtest.h>

#include <map>
#include <vector>

#include "language/function_table.h"

TEST(keywords, are_found_however_their_parts_are_joined) {
    // Hyphens are skipped only behind the first character, so a lone one finds the minus and
    // -endif finds nothing.
    const struct {
        const char* word;
        word_id id;
    } cases[] = {
        {"end_if", kw_end_if},
        {"end-if", kw_end_if},
        {"endif", kw_end_if},
        {"end-i-f", kw_end_if},
        {"endi_f", 0},
        {"-", kw_minus},
        {"-endif", 0},
        {"end-if-", 0},
        {"procedure", 0x70000D34},
        {"proc", 0x70000D34},
        {"<>", kw_not_equal},
        {"locked-folder-icon", kw_locked_folder_icon},
        {"xyz", 0},
        {"", 0},
        {"ACCEPT", 0},
        {"zstr", kw_zstr},
        {"!=", 0x00000BB8},
        {"tan", kw_tan},
        {"\xE9t\xE9", 0},
        {"maxvalue", kw_max_value},
        {"max_valu", 0},
    };
    for (const auto& c : cases) EXPECT_EQ(getverb(c.word), c.id) << c.word;
}

TEST(keywords, every_one_is_found_and_shares_its_number_only_with_its_synonyms) {
    std::map<word_id, word_id> ids;
    // The last entry is left out, for its id 0 is also the answer for no match.
    for (const verb_entry& entry : verb_table.first(verb_table.size() - 1)) {
        EXPECT_EQ(getverb(entry.text), entry.id) << entry.text;
        // emplace keeps an entry that is there and returns it, so a second word with the same
        // number must have the same class bits, too.
        EXPECT_EQ(ids.emplace(entry.id & word_number, entry.id).first->second, entry.id) << entry.text;
    }
    for (word_id number = 0; number <= 16; ++number) EXPECT_FALSE(ids.contains(number));
    for (word_id number : {360, 2210, 4510}) EXPECT_FALSE(ids.contains(number));
}

TEST(keywords, are_named_by_their_first_synonym) {
    EXPECT_STREQ(getwid(kw_unequal), "!=");
    // Without its class bits the id still finds the first entry with this number.
    EXPECT_STREQ(getwid(kw_sql & word_number), "enquire");
    EXPECT_EQ(getwid(0), nullptr);
}

TEST(keywords, a_swapped_pair_is_noticed) {
    std::vector<verb_entry> table(verb_table.begin(), verb_table.end());
    EXPECT_EQ(ck_verbs(table), nullptr);
    // The smaller word now stands at 101, and the check reports the later of the two.
    std::swap(table[100], table[101]);
    EXPECT_STREQ(ck_verbs(table), table[101].text);
}

TEST(function_table, every_synonym_finds_its_function) {
    const struct {
        const char* word;
        int code;
    } cases[] = {{"asc", 6},   {"ascii_num", 6},  {"ascii", 6}, {"mail_logon", 151}, {"mail_logoff", 152},
                 {"tan", 202}, {"tax", 0},        {"val", 61},  {"str_len", 86},     {"batched", 9},
                 {"then", 0},  {"occurance", 62}, {"avg", 8}};
    for (const auto& c : cases) {
        const func_entry* entry = find_function(getverb(c.word));
        EXPECT_EQ(entry ? entry->code : 0, c.code) << c.word;
    }
    EXPECT_EQ(find_function(kw_ole_call_method)->arguments[4], -arg_alpha);
}
