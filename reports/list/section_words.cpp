// What the statements of the list section are made of: columns, sets of them, counts and pictures.
#include "reports/list/section_words.h"

#include "language/compile_messages.h"
#include "lib/text.h"
#include "lib/values/pictures.h"

// Reads the small parts that statements are made of, on top of the scanner, whose current word is
// in `wordid`, `word` and `word_num`. getword moves on to the next word, while peek_word looks at
// it and leaves it to be read. The functions that refuse input do so through reject, which
// reports, skips the rest of the statement and gives false, so a caller can return its result
// directly. getset has to read one word too far to find the end of a set and marks it in `gwflag`
// to be read again.
word_id take_any_word() {
    getword();
    gwflag = 0;
    return wordid;
}

bool at_statement_end() {
    return peek_word() & endstat;
}

bool skip_statement() {
    nextstat();
    return false;
}

bool reject(int compile_error) {
    outerr(compile_error);
    return skip_statement();
}

bool reject(list_text text) {
    // The message needs `word`, so it has to go out before the skipping moves on to other words.
    err_msg(text_of(text), word);
    return skip_statement();
}

static bool is_whole_number() {
    return wordid == w_number && decimals(word_desc) == 0;
}

std::optional<int> read_count(int highest) {
    getword();
    // The range is tested before the cast, so the number fits an int.
    if (is_whole_number() && word_num >= 1 && word_num <= highest) return static_cast<int>(word_num);
    reject(ce_numeric_value_invalid);
    return std::nullopt;
}

// The occurrence, from 1; 0 after an error.
static int get_sub(int occurs) {
    // The false that reject gives becomes the 0 that stands for an error. A column that occurs 12
    // times needs a subscript from 1 to 12; one that occurs once takes none and gives 1.
    if (!skip_word(kw_left_bracket)) return occurs == 1 ? 1 : reject(ce_subscript_required);
    if (occurs == 1) return reject(ce_subscript_not_allowed);
    getword();
    if (!is_whole_number()) return reject(ce_subscript_invalid);
    if (word_num < 1 || word_num > occurs) return reject(ce_subscript_out_of_range);
    const int occurrence = static_cast<int>(word_num);
    return getword() == kw_right_bracket ? occurrence : reject(ce_subscript_invalid);
}

const list_column* known_column(std::string_view name) {
    if (const list_column* const column = find_column(name)) return column;
    errword = name;
    reject(ce_field_not_defined);
    return nullptr;
}

list_column* getfield() {
    const list_column* const first = known_column(word);
    if (!first) return nullptr;
    const int occurrence = get_sub(first->occurs);
    // The name alone finds the column for its `occurs`; the second search finds the occurrence
    // that was asked for.
    return occurrence == 0 ? nullptr : find_column(first->name, occurrence);
}

// A column may be called COUNT.
bool is_column_name() {
    return wordid == w_name || (wordid == kw_count && find_column(word));
}

list_column* read_column() {
    getword();
    if (is_column_name()) return getfield();
    reject(ce_field_name_expected);
    return nullptr;
}

// The first word counts as a name whatever it is.
bool getset(field_set& set) {
    constexpr int most_sets = 50;
    // Counts over the whole section: the sets of NEW PAGE, UNIQUE and the breaks of subtotals
    // share the limit of 50.
    static int set_count;
    if (getword() & endstat) return reject(ce_field_name_expected);
    if (++set_count > most_sets) return reject(list_text::too_many_sets);
    do {
        list_column* const column = getfield();
        if (!column) return false;
        set.push_back(column);
        getword();
    } while (is_column_name());
    // The word that ended the set belongs to what follows, such as WITHIN, so the next getword
    // must give it again.
    gwflag |= gw_again;
    return true;
}

// A word that was read ahead may have been cut at a comma or bracket, so it is read once more.
static void read_raw_word() {
    if (gwflag & gw_again && wordid != w_end) gw_reread();
    gwflag = w_raw;
    getword();
}

bool read_picture(shown_form& shown, bool numeric) {
    read_raw_word();
    if (wordid == kw_is) read_raw_word();
    std::string text = word;
    map2lower(text);
    picture_form form;
    // A statement that ends here has no picture, which counts as an invalid one. `shown` is
    // changed after all the tests, so a refused picture leaves it alone.
    const int needs_mask = wordid & endstat ? -1 : picture(text, form);
    if (needs_mask < 0) return reject(ce_picture_invalid);
    if (is_numeric(form.desc) != numeric) return reject(ce_picture_not_compatible);
    shown.desc = form.desc;
    shown.edit_mask = needs_mask ? form.edit_mask : "";
    shown.mask_width = form.size;
    return true;
}
