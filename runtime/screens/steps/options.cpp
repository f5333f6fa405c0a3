/*
 * Decides which options of a menu or screen the user gets, how their texts read and which one a
 * key means. The searches for the default and for a key both take their candidates from
 * option_operations, then test the option record behind each operation. Hiding is tested apart
 * from permission and WHEN, because a hidden option still answers to its hot key. The tests read
 * the globals scr and security, so an answer holds for the current frame and user.
 */
#include "runtime/screens/steps/options.h"

#include <algorithm>

#include "lib/site/user_registration.h"
#include "runtime/dispatch.h"
#include "runtime/screens/custom/customisation.h"
#include "runtime/screens/steps/labels.h"

bool has_more_flag(op_link option, int flag) {
    return (table_get(option, option_rec::flags) & option_rec::has_more_flags) &&
           (table_get(option, option_rec::more_flags) & flag);
}

std::vector<op_link> option_operations(op_link list) {
    std::vector<op_link> found;
    for (const auto operation : table_list(prg->table, list, op_record::next))
        if (table_get(operation, op_record::code) == op_option) found.push_back(operation);
    return found;
}

bool option_hidden(op_link option) {
    return has_more_flag(option, option_rec::hidden);
}

bool option_permitted(op_link option) {
    return security >= table_get(option, option_rec::security) &&
           !is_suppressed(find_menu_override(scr->customisation, option));
}

bool option_available(op_link option) {
    return option_permitted(option) && condition_holds(table_get(option, option_rec::when));
}

std::string option_text(op_link option, const cust_entry* custom, bool no_padding) {
    constexpr std::size_t widest = 199;
    const int width = no_padding ? 0 : std::max<int>(scr->option_width, 0);
    if (!custom || !custom->text) return eval_text(table_get(option, option_rec::text), width);
    std::string text = *custom->text;
    // With width 10 and a buttonlen of 4, 6 blanks are added. A text wider than the width stays
    // uncut.
    text.append(std::max(std::min<int>(width, widest) - buttonlen(text), 0), ' ');
    return text;
}

op_link default_option(op_link list) {
    for (const op_link operation : option_operations(list)) {
        const op_link option = option_of(operation);
        if ((table_get(option, option_rec::flags) & option_rec::has_default) && !option_hidden(option) &&
            option_available(option) && get_nexpr(table_get(option, option_rec::default_button), -1) != 0)
            return operation;
    }
    return 0;
}

static bool answers_to(op_link option, int key) {
    // Hot keys are compared with the bits of INT16_MIN set, which makes them negative: 315 becomes
    // -32453.
    if (key < 0)
        return has_more_flag(option, option_rec::has_hot_key) && option_available(option) &&
               (get_nexpr(table_get(option, option_rec::hot_key), -1) | INT16_MIN) == key;
    return !option_hidden(option) && option_available(option) &&
           has_hot_letter(option_text(option, find_menu_override(scr->customisation, option), true), key);
}

found_option find_option(op_link routine, op_link current, int key, bool no_stay) {
    std::vector<op_link> options = option_operations(table_get(routine, screen_rec::s_detail));
    // `current` comes last: with A B C D and B current, the order is C D A B.
    if (const auto at = std::ranges::find(options, current); at != options.end())
        std::ranges::rotate(options, at + 1);
    op_link first = 0;
    for (const op_link operation : options) {
        if (!answers_to(option_of(operation), key)) continue;
        // A second match for a letter means that the first is just highlighted, not run.
        if (first != 0) return {first, false};
        first = operation;
        if (key < 0) break;
    }
    if (first != 0) return {first, true};
    disp_beep();
    return {no_stay ? 0 : current, false};
}
