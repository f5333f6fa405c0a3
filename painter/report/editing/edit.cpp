// Makes the splices of one command happen wholly or not at all.
#include <algorithm>
#include <list>
#include <utility>

#include "painter/common/text/reader.h"
#include "painter/common/text/splicing.h"
#include "painter/report/editing/rewriter.h"
#include "painter/report/editing/rows.h"
#include "painter/report/reading/parser.h"

namespace painter::report {

namespace {

struct refusal {
    std::string reason;
};

// What has a limit. A text that was beyond one already may still be changed, as long as that gets no worse.
struct amounts {
    int lines = atext.size();
    int expressions = static_cast<int>(painted.sexpr.size()),
        literals = static_cast<int>(painted.sline.size());
    int skips = static_cast<int>(painted.sskip.size());
    int too_wide = reading_enquiry() ? beyond_line(painted.sexpr) + beyond_line(painted.sline) : 0;

    static int beyond_line(const auto& objects) {
        return static_cast<int>(std::ranges::count_if(objects, [](const placed_item& object) {
            return object.column - options.margin + object.width > last_report_column;
        }));
    }
};

}  // namespace

static void check_limits(const amounts& before) {
    const amounts now;
    if (now.lines > std::max(before.lines, most_text_lines)) refuse(pnt_text::memory_full);
    if (now.expressions > std::max(before.expressions, most_expressions))
        refuse(pnt_text::no_more_expressions);
    if (now.literals > std::max(before.literals, most_literals)) refuse(pnt_text::no_more_literals);
    if (now.skips > std::max(before.skips, most_skips)) refuse(pnt_text::no_more_skips);
    if (now.too_wide > before.too_wide) refuse(pnt_text::invalid_position);
}

namespace {

// An item that starts with a minus or a bracket is one only as long as what stands before it can't go on with
// it: `print a b bold - c` has three items, and without the second it would have one.
class loose_items {
  public:
    loose_items() {
        for (const row_statement& statement : painted.statements)
            for (const item& words : statement.items)
                if (std::string text = atext.text(words.value);
                    text.starts_with('-') || text.starts_with('('))
                    watched.emplace_back(words.value.start, text.substr(0, text.find_first_of("\r\n")));
    }

    void check() const {
        for (const loose_item& each : watched)
            if (each.is_still_written() && !starts_item(each.start.place)) refuse(pnt_text::error_updating);
    }

  private:
    struct loose_item {
        loose_item(text_position at, std::string first_line) : start(at), text(std::move(first_line)) {}
        bool is_still_written() const {
            const std::string_view line = atext.line(start.place.line);
            return start.place.column < std::ssize(line) && line.substr(start.place.column).starts_with(text);
        }

        text_mark start;
        std::string text;
    };

    static bool starts_item(text_position place) {
        return std::ranges::any_of(painted.statements, [&](const row_statement& statement) {
            return std::ranges::any_of(statement.items,
                                       [&](const item& words) { return words.value.start == place; });
        });
    }

    std::list<loose_item> watched;
};

}  // namespace

void refuse(std::string reason) {
    throw refusal{std::move(reason)};
}

void refuse(pnt_text reason) {
    refuse(text_of(reason));
}

void give_up() {
    refuse(std::string());
}

void relay() {
    parse(error_reports::none);
}

std::optional<std::string> refusal_of(const std::function<void()>& change) {
    const amounts before;
    session.clrs = std::max(session.clrs, redraw::canvas);
    try {
        text_change whole;
        const loose_items loose;
        change();
        loose.check();
        check_limits(before);
        const bool changed = whole.changed();
        if (!whole.keep()) refuse(pnt_text::line_too_long);
        session.changed |= changed;
        return std::nullopt;
    } catch (refusal& refused) {
        relay();
        return std::move(refused.reason);
    }
}

bool edit(const std::function<void()>& change) {
    const std::optional<std::string> reason = refusal_of(change);
    if (reason && !reason->empty()) cmessage(*reason);
    return !reason;
}

void need_room_for(object_kind kind) {
    const int lines_needed = kind == expression_kind ? 3 : 2;  // its own, and those of skips and splits
    if (atext.size() + lines_needed > most_text_lines) refuse(pnt_text::memory_full);
    if (kind == expression_kind && painted.sexpr.size() >= most_expressions)
        refuse(pnt_text::no_more_expressions);
    if (kind == literal_kind && painted.sline.size() >= most_literals) refuse(pnt_text::no_more_literals);
    if (kind == skip_kind && painted.sskip.size() >= most_skips) refuse(pnt_text::no_more_skips);
}

}  // namespace painter::report
