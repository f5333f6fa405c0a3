// A descent through the words like the compilers' own. It never gives up: a block whose end word is missing
// ends where the block or unit around it does.
#include "painter/common/text/walker.h"

#include <algorithm>
#include <array>

#include "painter/common/text/reader.h"
#include "painter/common/text/source_words.h"

namespace painter {

namespace {

constexpr std::size_t deepest = 1000;  // as for the compiler; what lies deeper opens no blocks

// A keyword that opens a block, the word that closes it, and the words that divide it.
struct block_row {
    word_id keyword, end;
    // Places not filled stay 0, which is why at_branch rules out the id 0 before it looks here.
    std::array<word_id, 2> branches = {};  // besides the section words
};
// These are looked up by the first word of a statement. The row for option counts only where
// options are buttons; elsewhere menu_option takes over.
constexpr block_row statement_blocks[] = {
    {kw_if, kw_end_if, {kw_else, kw_else_if}},
    {kw_switch, kw_end_switch, {kw_else, kw_case}},
    {kw_repeat, kw_end_repeat, {kw_until}},
    {kw_confirm, kw_end_confirm, {kw_confirmed, kw_not_confirmed}},
    {kw_while, kw_end_while},
    {kw_for, kw_end_for},
    {kw_extract, kw_end_extract},
    {kw_select, kw_end_select},
    {kw_option, kw_end_option},
};
// These are looked up in the middle of a statement, which may go on with more words behind such a
// block.
constexpr block_row clause_blocks[] = {
    {kw_on, kw_end_on, {kw_else}},
    {kw_validation, kw_end_validation},
    {kw_before_accept, kw_end_before_accept},
    {kw_before_check_box, kw_end_before_check_box},
    {kw_before_radio_button, kw_end_before_radio_button},
};

}  // namespace

static const block_row* find_block(std::span<const block_row> rows, word_id keyword) {
    const auto row = std::ranges::find(rows, keyword, &block_row::keyword);
    return row == rows.end() ? nullptr : &*row;
}

static bool ends_unit(word_id id) {
    return is_any(id, {kw_end_screen, kw_end_menu, kw_end_procedure, kw_end_api});
}

// The end words of both tables count by themselves, so a new row needs no change here; only end
// words without a row are listed.
static bool is_end_word(word_id id) {
    return is_any(id, {kw_end, kw_end_check_box, kw_end_radio_button, kw_end_record}) || ends_unit(id) ||
           std::ranges::count(statement_blocks, id, &block_row::end) != 0 ||
           std::ranges::count(clause_blocks, id, &block_row::end) != 0;
}

namespace {

// Makes one pass over the words: at only moves forward, and each entry is opened by begin and
// completed by finish. Entries therefore stand in the order of their first words, with all that
// lies inside an entry directly behind it. The words must be filled in before the walk starts, and
// they must not change during it.
class walker {
  public:
    explicit walker(outline& result) : words(result.words), statements(result.statements) {}

    void program() {
        while (current() != w_end) starts_unit() ? unit() : one_statement(no_statement);
    }

    void enquiry() {
        query();
        while (current() != w_end) at_section() ? section(no_statement) : one_statement(no_statement);
    }

  private:
    // --- words ---

    word_id id_at(int index) const {
        // Clamped at both ends, so looking back from the first words or ahead from the last needs
        // no test. There must be at least one word.
        return index < 0 ? 0 : words[std::min<std::size_t>(index, words.size() - 1)].id;
    }
    word_id current() const { return id_at(at); }
    word_id before(int back = 1) const { return id_at(at - back); }

    bool starts_unit() const { return !in_enquiry && (current() & word_starts_unit); }
    bool at_section() const {
        return is_any(current(), {kw_before, kw_detail, kw_after}) ||
               (in_enquiry && is_any(current(), {kw_report, kw_header, kw_footer}));
    }
    // In an enquiry the sections play the part of units, so an unfinished block ends at the next
    // one.
    bool at_end_of_unit() const {
        return current() == w_end || starts_unit() || (in_enquiry ? at_section() : ends_unit(current()));
    }

    // Whether the current word, which starts a statement elsewhere, belongs to the one of this keyword.
    bool continues(word_id keyword) const {
        switch (current()) {
            case kw_string: return before() == kw_type || (before() == kw_is && before(2) == kw_type);
            case kw_field: return is_any(before(), {kw_local, kw_parameters, kw_returning});
            case kw_select:
                return keyword == kw_screen || is_any(before(), {kw_union, kw_left_paren, kw_left_brace}) ||
                       (before() == kw_all && before(2) == kw_union);
            // This case and the next hold "for update" together: for looks one word ahead, update
            // one word back.
            case kw_for: return id_at(at + 1) == kw_update;
            case kw_update: return before() == kw_for;
            case kw_box: return before() == kw_display || before() == kw_print;
            case kw_begin:
            case kw_commit:
            case kw_roll_back: return before() == kw_transaction;
            case kw_before:
            case kw_after: return before() == kw_position;
            case kw_pause: return is_any(keyword, {kw_message, kw_abort, kw_command});
            case kw_then: return keyword == kw_if || keyword == kw_else_if;
            // Here detail ends the head of a loop, while elsewhere it starts a section.
            case kw_detail: return !in_enquiry && is_any(keyword, {kw_while, kw_for, kw_until});
            case kw_header:
            case kw_footer: return before() == kw_report || (keyword == kw_page && before() == kw_no);
            case kw_end:
            // Within an object, the first end behind record closes that record and belongs to the
            // statement; the next one does not.
            case kw_end_record: return keyword == kw_object && in_record;
            default: return false;
        }
    }

    const block_row* clause_block_here() const {
        // An on that is followed by anything but an event stays an ordinary word of its statement.
        if (in_enquiry || (current() == kw_on && !opens_on_block(id_at(at + 1)))) return nullptr;
        return open.size() < deepest ? find_block(clause_blocks, current()) : nullptr;
    }

    // Steps over words up to the next statement, or up to a clause that holds statements.
    void own_words(word_id keyword) {
        // Called with the keyword already passed, so the first word looked at is the one behind
        // it. A clause block stops the loop, and the caller may come back here once that block is
        // done.
        for (in_record = false; !clause_block_here(); at++) {
            const word_id id = current();
            // A macro that begins with the start of a statement ends this one, whatever continues
            // would say about the word.
            if (words[at].macro_start & endstat) return;
            if ((id & endstat) && !continues(keyword)) return;
            if (id == kw_record || id == kw_end || id == kw_end_record) in_record = id == kw_record;
            // Nothing of the statement follows these.
            if (id == kw_then || id == kw_detail || (id == kw_pause && keyword != kw_command))
                return void(at++);
        }
    }

    // --- entries ---

    int begin(statement_role role, int parent) {
        statement entry;
        entry.keyword = current();
        entry.role = role;
        entry.parent = parent;
        entry.unit = current_unit;
        // Counted before the entry opens a block of its own: an outermost if has depth 0, while
        // its contents and its end word have 1.
        entry.depth = static_cast<int>(open.size());
        entry.section = current_section;
        entry.first_word = at++;
        statements.push_back(entry);
        // An index and not a reference, because the vector may move its entries when more are
        // added.
        return static_cast<int>(statements.size()) - 1;
    }

    void finish(int index) {
        statement& entry = statements[index];
        // The word at the current place no longer belongs to the entry, so finish must come after
        // everything inside it has been walked.
        entry.words_end = at;
        entry.span = {words[entry.first_word].span.start, words[at - 1].span.end};
        entry.next = words[at].span.start;
        // All entries from index + 1 up to this one lie inside the entry; children relies on that.
        entry.behind = static_cast<int>(statements.size());
        // The head stops before the first entry inside. If the statement starts at word 10 and its
        // first inner entry at word 13, the head ends with word 12.
        const int head_words_end = entry.behind > index + 1 ? statements[index + 1].first_word : at;
        entry.head_end = words[head_words_end - 1].span.end;
    }

    void single_word(statement_role role, int parent) { finish(begin(role, parent)); }

    // --- statements and blocks ---

    void one_statement(int parent) {
        // An end word that no block around has taken gets an entry of one word, so the walk goes
        // on behind it.
        if (is_end_word(current()) && (current() & endstat))
            return single_word(statement_role::stray_end, parent);
        const word_id keyword = current();
        const int index = begin(statement_role::statement, parent);
        own_words(keyword);
        // A statement can have several clause blocks, with more of its own words between and
        // behind them.
        while (const block_row* const row = clause_block_here()) {
            clause_block(index, *row);
            own_words(keyword);
        }
        // The limit also bounds how deep one_statement and block can call each other.
        const block_row* const row = open.size() < deepest ? find_block(statement_blocks, keyword) : nullptr;
        // The menu case comes first, since option has a row in the table too. Check boxes and
        // radio buttons open no block; they only take their end word when it follows directly.
        if (keyword == kw_option && !options_are_buttons())
            menu_option(index);
        else if (row && (keyword & endstat))
            block(index, *row);
        else if ((keyword == kw_check_box && current() == kw_end_check_box) ||
                 (keyword == kw_radio_button && current() == kw_end_radio_button))
            single_word(statement_role::end, index);
        finish(index);
    }

    void clause_block(int parent, const block_row& row) {
        const int index = begin(statement_role::clause_block, parent);
        if (row.keyword == kw_on && current() == kw_error)
            own_words(kw_on);  // with the numbers of the errors
        else if (row.keyword == kw_on)
            at++;
        block(index, row);
        finish(index);
    }

    bool at_branch(const block_row& row) const {
        // Outside an enquiry, before, detail and after divide any block, whatever its row says.
        return (current() != 0 && std::ranges::count(row.branches, current()) != 0) ||
               (!in_enquiry && at_section());
    }

    bool at_end_of_block() const {
        // The end word of any open block ends this one. When a while inside an if has no end, the
        // end word of the if stops both, and only the if takes it; a plain end goes to the
        // innermost block.
        return at_end_of_unit() || (!open.empty() && current() == kw_end) ||
               std::ranges::count(open, current()) != 0;
    }

    void block(int index, const block_row& row) {
        // Set through the index each time, as the entries added below may move the vector.
        statements[index].opens_block = true;
        open.push_back(row.end);
        while (!at_end_of_block()) {
            if (!at_branch(row)) {
                one_statement(index);
                continue;
            }
            const word_id keyword = current();
            // Statements in a branch get the block as their parent, not the branch. The branch
            // covers them only by its span and by its behind.
            const int branch = begin(statement_role::branch, index);
            own_words(keyword);
            while (!at_end_of_block() && !at_branch(row)) one_statement(index);
            finish(branch);
        }
        // With a foreign end word the block gets no end entry, and the word is left for the block
        // around it.
        if (current() == row.end || current() == kw_end) single_word(statement_role::end, index);
        open.pop_back();
    }

    bool options_are_buttons() const {
        // Only in the detail section of a screen does an option hold its statements up to an end
        // word.
        return current_unit != no_statement && statements[current_unit].keyword == kw_screen &&
               current_section == section_kind::detail;
    }

    void menu_option(int index) {
        // Nothing goes onto open here, so the option runs to the next option, confirm or end. Its
        // own end word gets an entry but does not stop the loop.
        while (!at_end_of_block() && !at_section() && !is_any(current(), {kw_option, kw_confirm, kw_end}))
            current() == kw_end_option ? single_word(statement_role::end, index) : one_statement(index);
    }

    // --- units and sections ---

    bool at_end_of_section() const {
        return at_end_of_unit() || at_section() || (!in_enquiry && current() == kw_end);
    }

    void section(int parent) {
        const word_id keyword = current();
        if (!in_enquiry)
            current_section = keyword == kw_before  ? section_kind::before
                              : keyword == kw_after ? section_kind::after
                                                    : section_kind::detail;
        // As with branches, the statements of a section get the parent of the section and not the
        // section itself.
        const int index = begin(statement_role::section, parent);
        // In an enquiry a section has further words in its heading; in a unit its keyword stands
        // alone.
        if (in_enquiry) own_words(keyword);
        while (!at_end_of_section()) one_statement(parent);
        finish(index);
    }

    void unit() {
        const word_id keyword = current();
        // Set before begin, so that the entry of the unit names itself as its unit.
        current_unit = static_cast<int>(statements.size());
        begin(statement_role::unit, no_statement);
        own_words(keyword);
        // What comes before the first section word counts as detail. The entry of the unit itself
        // was made earlier and has no section.
        current_section = section_kind::detail;
        while (!at_end_of_unit() && current() != kw_end)
            at_section() ? section(current_unit) : one_statement(current_unit);
        if (!starts_unit()) single_word(statement_role::end, current_unit);
        finish(current_unit);
        // Cleared only after finish, which needs the index. Statements between two units then
        // belong to none.
        current_unit = no_statement;
        current_section = section_kind::none;
    }

    void query() {
        // Everything from the first word to the name of the format becomes one statement. Without
        // a format nothing is taken, and the words are walked as ordinary statements.
        const auto format = std::ranges::find(words, word_id{kw_format}, &source_word::id);
        if (format == words.end()) return;
        const int index = begin(statement_role::statement, no_statement);
        // With format at word 4, "format is" and a name lead to word 7, so the entry holds words 0
        // to 6.
        at = static_cast<int>(format - words.begin()) + 1;
        if (current() == kw_is) at++;
        // A word that starts a statement is not taken for the name.
        if (!(current() & endstat)) at++;
        finish(index);
    }

    const std::vector<source_word>& words;
    std::vector<statement>& statements;
    const bool in_enquiry = reading_enquiry();
    int at = 0;
    std::vector<word_id> open;  // the end words of the blocks around the current word
    int current_unit = no_statement;
    section_kind current_section = section_kind::none;
    bool in_record = false;
};

}  // namespace

outline walk_text() {
    outline text;
    // This has to come first, as the walker reads the words from its first step on.
    read_words(text);
    reading_enquiry() ? walker(text).enquiry() : walker(text).program();
    return text;
}

int outline::first_unit() const {
    const auto unit = std::ranges::find(statements, statement_role::unit, &statement::role);
    return unit == statements.end() ? no_statement : static_cast<int>(unit - statements.begin());
}

int outline::statement_at(text_position place) const {
    // Backwards, because inner entries stand behind the outer ones: the first hit is the
    // innermost.
    for (int index = size() - 1; index >= 0; index--)
        if ((*this)[index].span.holds(place)) return index;
    return no_statement;
}

std::vector<int> outline::children(int parent) const {
    std::vector<int> found;
    const int end = parent == no_statement ? size() : (*this)[parent].behind;
    // Entries deeper inside are passed over by their parent. For no_statement the loop must begin
    // at 0, which needs that constant to be -1.
    for (int index = parent + 1; index < end; index++)
        if ((*this)[index].parent == parent) found.push_back(index);
    return found;
}

int outline::end_word(int parent) const {
    // The first one counts if there are several, as an option in a menu can have.
    for (const int index : children(parent))
        if ((*this)[index].role == statement_role::end) return index;
    return no_statement;
}

std::span<const source_word> outline::words_in(text_span span) const {
    const auto start = [](const source_word& source) { return source.span.start; };
    // Needs the words in the order of their starts. A word counts when it starts within the span:
    // one at its end is left out, and one that only reaches into it as well. The result points
    // into words, so it must not outlive the outline.
    const auto first = std::ranges::lower_bound(words, span.start, {}, start);
    return {first, std::ranges::lower_bound(first, words.end(), span.end, {}, start)};
}

}  // namespace painter
