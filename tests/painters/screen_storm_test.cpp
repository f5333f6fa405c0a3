// A seeded storm of keys over every unit of the sample, with forms answered validly or cancelled, saved plain
// and sorted. Comments and # lines must survive, and the source must still compile.
// SCREEN_STORM_ROUNDS makes it longer.
#include <random>
#include <set>

#include "dbaccess/dictionary/dictionary.h"
#include "painter/common/source_file.h"
#include "painter/screen/commands/commands.h"
#include "painter/screen/program/sorting.h"
#include "painter/screen/reading/unit_fixture.h"
#include "tests/painters/painter_fixture.h"
#include "tests/support/storm_setting.h"

namespace painter::screen {

namespace {

using texts = std::vector<const char*>;
// A blank and not an empty text, because typed_answer takes an empty text to mean that a key was
// pressed. This is how an input is cleared.
constexpr const char* emptied = " ";

// Reads the screen and answers whatever waits there.
class random_user {
  public:
    // The screen is kept by reference and read anew at each question, so it must outlive this
    // object. The same seed gives the same choices as long as the questions are the same.
    random_user(unsigned seed, int commands, const std::vector<std::string>& screen)
        : dice(seed), commands_left(commands), lines(screen) {}

    int key(const di_window* window) {
        // Windows over the canvas are left by chance: four of the seven choices are 0, the others
        // move the cursor or cancel.
        if (window != full_win) return one_of<int>({0, 0, 0, 0, di_key_right, di_key_down, di_key_cancel});
        // A command is handed out letter by letter, and a new one is drawn when the last is used
        // up. After the given number of commands nothing more is drawn, and the finish key ends
        // the painting.
        if (ahead.empty()) ahead = commands_left-- > 0 ? next_command() : "";
        if (ahead.empty()) return di_key_finish;
        const char next = ahead.front();
        ahead.erase(0, 1);
        return next == '\33' ? di_key_cancel : int{next};
    }

    scripted_input answer(const di_field* field) {
        if (field->window == full_win) return one_of(texts{"b", "du", "ik", "q"});
        const int row = field->window->row + field->row, column = field->window->col + field->col;
        // An input at the left edge of its window has its label on the line above; any other has
        // it to the left on its own line, cut off where the input starts.
        const std::string& line = lines.at(field->col == 0 ? row - 1 : row);
        const std::string label = trimmed(field->col == 0 ? line : line.substr(0, column));
        // These questions come before the chance of a cancel, so they are answered with one of
        // their own letters each time.
        if (label.ends_with("(Y)?")) return one_of(texts{"y", "s"});
        if (label.ends_with("Display) :")) return one_of(texts{"d", "a", "o"});
        if (label.ends_with("Row) :")) return one_of(texts{"r", "c"});
        if (chance(30)) return di_key_cancel;
        const texts values = valid_values(label);
        // What a new expression is shown with must suit it.
        if (shows("Expression:")) return values.empty() ? scripted_input(0) : one_of(values);
        // One form in a while is finished early, so its remaining inputs keep what they have.
        // Otherwise one input in three is passed with enter, as is one whose label isn't known.
        if (chance(10)) return di_key_finish;
        return values.empty() || chance(3) ? scripted_input(di_key_enter) : one_of(values);
    }

  private:
    static std::string trimmed(const std::string& text) {
        // For a line of blanks, nothing is found and npos + 1 wraps to 0, which gives an empty
        // label.
        return text.substr(0, text.find_last_not_of(' ') + 1);
    }
    bool chance(unsigned one_in) { return dice() % one_in == 0; }
    template <class T>
    T one_of(const std::vector<T>& choices) {
        return choices[dice() % choices.size()];
    }
    bool shows(const char* text) const {
        return std::ranges::any_of(lines,
                                   [text](const std::string& line) { return line.find(text) != line.npos; });
    }

    std::string next_command() {
        // One letter is drawn and then repeated: either n or p up to twice, or one direction up to
        // four times, as in "jjj". A count of 0 leaves the cursor where it is.
        const std::string walk = chance(2) ? std::string(dice() % 3, one_of<char>({'n', 'p'}))
                                           : std::string(dice() % 5, one_of<char>({'h', 'j', 'k', 'l'}));
        // A command that waits for a second place is carried on or cancelled before another is
        // begun; otherwise most of the storm would be spent on keys that don't fit the step.
        switch (pending.step) {
            case next_step::none: break;
            case next_step::swap: return walk + (chance(4) ? "\33" : "s");
            // Two down and two right keep the second corner away from the first, provided that the
            // canvas has room there.
            case next_step::second_corner: return walk + (chance(4) ? "\33" : "jjllb");
            default: return walk + (chance(9) ? "d" : "t");
        }
        // Entries that occur more than once are drawn more often: "f" has three chances where "m"
        // has two and "C" has one.
        return walk + one_of(texts{"i", "i",  "i", "e",   "e", "f", "f", "f", "m", "m", "a",  "b",
                                   "C", "dd", "t", "t",   "s", "s", "T", " ", "x", "o", "3o", "O",
                                   "R", "U",  "g", "12 ", "q", "P", "S", "W", "v", "y", "u",  "?"});
    }

    // The item of the form that is open.
    bool is_about_number() const {
        // The type of the field decides which values suit the form, so its name is read off the
        // screen and looked up. A form without this label is taken to be about a number.
        constexpr std::string_view label = "Field name :";
        for (const std::string& line : lines) {
            if (line.find(label) == line.npos) continue;
            std::string name;
            std::istringstream(line.substr(line.find(label) + label.size())) >> name;
            return is_numeric(painter::getfield(name, curr_scr->locals).desc);
        }
        return true;
    }

    texts valid_values(const std::string& label) const {
        const bool number = is_about_number();
        // Texts with an apostrophe, a double quote or slashes must be quoted properly by the
        // painter, or the compile at the end fails.
        const texts words{"Hello", "Name  :", "it's", "5\" disk", "Month end", "// not a comment", emptied};
        const texts values = number ? texts{"1", "2 + 3", emptied} : texts{"\"A\"", emptied};
        // The first ending that fits wins, so the order matters: "No Prompt:" gets Y or N from the
        // first entry before "Prompt:" could give it a text. N is listed twice and so comes twice
        // as often as Y.
        const std::pair<texts, texts> inputs[] = {
            {{"Optional:", "(Y/N):", "Zero:", "case:", "Auto:", "Default:", "No Prompt:", "c :", "   :"},
             {"N", "N", "Y"}},
            {{"Text :", "Help:", "Option:", "Log:", "Prompt:"}, words},
            {{"Expression:"}, {"1 + 2", "pid", "abs(-5)"}},
            {{"Attributes:"}, {"b", "lui", "kd", emptied}},
            {{"Picture:"}, {number ? "zzz9" : "x(3)", emptied}},
            {{"value:", "values:"}, values},
            {{"When:"}, {"1 = 1", "not escape", emptied}},
            {{"Security:", "Row:", "Col:", "Seconds:"}, {"3", "9"}},
            {{"Lookup object:"}, {emptied}},
            {{"Statment:"}, {"exit", "if 1 = 2 exit end-if"}},
            {{"Section:"}, {"D", "B"}},
        };
        for (const auto& [endings, valid] : inputs)
            for (const char* ending : endings)
                if (label.ends_with(ending)) return valid;
        // An empty list tells the caller that the label isn't known.
        return {};
    }

    std::mt19937 dice;
    int commands_left;
    std::string ahead;
    const std::vector<std::string>& lines;
};

}  // namespace

// The hooks below are functions without a state of their own, so they reach the user through this
// pointer. It is set anew for each unit and is valid during that run alone.
static random_user* user;

static int typed_answer(di_field* field, std::span<char> buffer, int length, int) {
    const scripted_input input = user->answer(field);
    // An answer is either a key, handed on as it is, or a text, cut to the length of the input and
    // copied to its buffer; then the number of letters is returned.
    if (input.text.empty()) return input.key;
    const std::string typed = input.text.substr(0, length);
    activate_field(field, typed);
    std::ranges::copy(typed, buffer.begin());
    return static_cast<int>(typed.size());
}

// A multiset, because equal comments must survive in equal number. Their order isn't compared, as
// sorting and moving may change it.
static std::multiset<std::string> comments_and_directives(const std::string& source) {
    std::multiset<std::string> found;
    std::istringstream lines(source);
    for (std::string line; std::getline(lines, line);) {
        // The last // of a line counts: "a // b // c" gives "// c". Lines that start with # are
        // taken whole.
        const std::size_t start = line.starts_with('#') ? 0 : line.rfind("//");
        // One of the texts that the storm types itself starts like a comment and is left out, else
        // each use of it would look like a comment added.
        if (start != line.npos && !line.substr(start).starts_with("// not a"))
            found.insert(line.substr(start));
    }
    return found;
}

namespace {

// A folder with the sample and its dictionary.
struct sample_folder : painter_test {
    // The folder is a plain member of the storm and isn't run as a test, but the class can't be
    // created without this body.
    void TestBody() override {}
};

struct screen_storm : unit_test {
    sample_folder sample;
    // A member, since the back end is replaced by its address and has to last for the whole test.
    di_back_end_operations operations;

    void SetUp() override {
        sample.load_order_book();
        // The dictionary is opened by name further down, so the folder and the variables have to
        // be set before that.
        std::filesystem::current_path(sample.book.directory);
        setenv("TALVEN", sample.book.installation.c_str(), 1);
        setenv("ZORDICT", "firm", 1);
        unsetenv("ZORUSRDICT");
        unit_test::SetUp();
        open_dict("", true);
        // Copied after the base has set up its own back end, so everything but the three hooks
        // below stays as it was there.
        operations = di_back_end();
        operations.input_field = typed_answer;
        operations.input_char = [](di_window* window) { return user->key(window); };
        operations.button = [](di_window* window, di_key) { return user->key(window); };
        di_replace_back_end(&operations);
    }
    void TearDown() override {
        // Closed in the opposite order of opening: the dictionary was opened after the base was
        // set up.
        close_dict();
        unit_test::TearDown();
    }

    // The source after a paint run on one of its units; none when it has no such unit.
    static std::optional<std::string> painted_source(const std::string& source, unsigned unit,
                                                     unsigned seed) {
        constexpr int commands = 40;
        random_user somebody(seed, commands, lines);
        user = &somebody;
        painter::collect_macros("painted.spl", false);
        EXPECT_TRUE(init_parse(source));
        // This is how the caller's loop learns that it has passed the last unit; the iterators
        // below would not be valid without the check.
        if (unit >= sscr.size()) return std::nullopt;
        const auto own = std::next(sscr.begin(), unit), next = std::next(own);
        // Only the unit's own lines are painted. Each return below puts them back into the rest of
        // the source, which therefore can't be changed by the run.
        const auto range =
            painter::cut_range(source, own->line, next == sscr.end() ? painter::to_the_end : next->line);
        curr_scr = &*own;
        painter::atext = painter::line_store(range->text, own->line);
        parse(error_reports::none);
        // Sorting is asked for while painting but done here, on the text that was painted; any
        // other end gives that text as it stands.
        switch (painter::screen::paint()) {
            case paint_result::sorted_by_row: return range->with(sorted_text(det_word, sort_order::by_row));
            case paint_result::sorted_by_column:
                return range->with(sorted_text(det_word, sort_order::by_column));
            default: return range->with(painter::atext.text());
        }
    }

    // Without the errors that lie in the user's own choice of a row.
    std::string compile_errors(const std::string& source) const {
        sample.book.write_file("painted.spl", source);
        // Only the lines with errors are returned, so an empty text means success. When grep finds
        // none it fails, and the true at the end keeps that from counting as a failed command.
        return sample.book.run(
            "zorcmp -ln painted 2>&1 | grep -E 'ERROR|FATAL' | grep -v 'not at start of review' || true");
    }
};

}  // namespace

TEST_F(screen_storm, leaves_a_source_that_compiles) {
    unsigned seed = 0, changes = 0;
    for (int round = setting("SCREEN_STORM_ROUNDS", 2); round > 0; --round) {
        for (const char* name : {"desk", "customer_form", "order_form", "month_end", "enter_orders"}) {
            const std::string source = sample.file(name + std::string(".spl"));
            std::string result = source;
            // Each unit is painted in the source that the units before it have left, each with a
            // seed of its own. A source of three units uses four seeds, the last for the call that
            // finds no unit.
            for (unsigned unit = 0; const auto next = painted_source(result, unit, ++seed); ++unit) {
                changes += *next != result;
                result = *next;
            }
            // Seed and text are shown with a failure, since the seed is what leads back to the
            // keys that were typed.
            SCOPED_TRACE("up to seed " + std::to_string(seed) + "\n" + result);
            EXPECT_EQ(comments_and_directives(result), comments_and_directives(source));
            EXPECT_EQ(compile_errors(result), "");
        }
    }
    // More than half of the seeds must have led to a change; a storm whose forms were mostly
    // refused would otherwise pass without testing much.
    EXPECT_GT(changes, seed / 2);
}

}  // namespace painter::screen
