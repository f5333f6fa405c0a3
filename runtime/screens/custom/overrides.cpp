// Finds the entry of a customisation that belongs to an item of a screen, and the fields that entries name.
#include <algorithm>
#include <ranges>

#include "lib/scoped_value.h"
#include "lib/text.h"
#include "lib/values/value_stack.h"
#include "runtime/dispatch.h"
#include "runtime/field_addressing.h"
#include "runtime/program/table_access.h"
#include "runtime/screens/custom/customisation.h"
#include "runtime/screens/entry/accept_desc.h"

scr_cust* find_scr_cust(std::string_view screen_name) {
    for (const auto& screen : std::views::reverse(prg->customisations))
        if (screen->name == screen_name) return screen.get();
    return nullptr;
}

template <class Test>
static cust_entry* first_override(scr_cust* screen, cust_type type, Test matches) {
    if (!screen) return nullptr;
    for (cust_entry& entry : screen->entries)
        if (entry.type == type && !(entry.flags & cust_added) && matches(entry)) return &entry;
    return nullptr;
}

static cust_entry* override_at(scr_cust* screen, cust_type type, int row, int col) {
    return first_override(screen, type, [&](const cust_entry& entry) {
        return entry.orig_row == row && entry.orig_col == col;
    });
}

cust_entry* find_override(scr_cust* screen, cust_type type, std::string_view name, std::string_view orig_text,
                          int tag, int row, int col) {
    cust_entry* found = nullptr;
    if (tag > 0)
        found = first_override(screen, type, [&](const cust_entry& entry) { return entry.tag == tag; });
    if (!found && !name.empty())
        found = first_override(screen, type, [&](const cust_entry& entry) { return entry.name == name; });
    if (!found && !orig_text.empty())
        found = first_override(screen, type,
                               [&](const cust_entry& entry) { return entry.orig_text == orig_text; });
    if (!found && row != 0 && col != 0) found = override_at(screen, type, row, col);
    return found;
}

// --- what items are known by ---

static bool is_constant(const std::uint8_t* op) {
    return op && (get(op, op_record::code) == op_push_literal || get(op, op_record::code) == op_push_text);
}

std::string override_field_name(op_link field, op_link subscript) {
    const std::string name(field_name(field));
    if (subscript == 0) return name;
    const std::uint8_t* const op = only_operation(subscript);
    if (!is_constant(op) || !is_numeric(get(op, op_literal_operands::desc))) return {};
    return text_format("%s[%g]", name.c_str(), get_dexpr(subscript | numeric_is_chain));
}

static std::string constant_text(op_link value_chain, std::size_t longest_text) {
    proc(value_chain);
    sp = -1;
    if (is_numeric(st_desc[0])) return {};
    const std::string_view text = stack_text(0).substr(0, longest_text);
    return std::string(text.substr(0, text.find('\0')));
}

// Entries name the text of the source, whatever language its user reads. One that names a translation counts
// where none names the source's.
static std::string entry_text(const scr_cust* screen, op_link value_chain, std::size_t longest_text) {
    const std::string shown = constant_text(value_chain, longest_text);
    if (!prg->language) return shown;
    const scoped_value untranslated(prg->language, nullptr);
    const std::string text = constant_text(value_chain, longest_text);
    const bool is_named = !screen || std::ranges::count(screen->entries, text, &cust_entry::orig_text) > 0;
    return is_named ? text : shown;
}

item_identity identify_item(const scr_cust* screen, op_link value_chain, std::size_t longest_text) {
    const std::uint8_t* const op = only_operation(value_chain);
    if (op && get(op, op_record::code) == op_push_field)
        return {.name = override_field_name(get(op, op_push_field_operands::field),
                                            get(op, op_push_field_operands::subscript)),
                .text = {}};
    if (!is_constant(op)) return {};
    return {.name = {}, .text = entry_text(screen, value_chain, longest_text)};
}

// A calculated position identifies nothing.
static int fixed_position(std::uint32_t operand) {
    return is_chain(operand) ? 0 : static_cast<int>(operand);
}

// --- by kind of item ---

cust_entry* find_accept_override(scr_cust* screen, const accept_desc& field) {
    if (!screen) return nullptr;
    const std::string name =
        override_field_name(field.get(accept_rec::field), field.get(accept_rec::subscript));
    const auto find = [&](cust_type type) {
        return find_override(screen, type, name, {}, field.get(accept_rec::tag),
                             fixed_position(field.get(accept_rec::row)),
                             fixed_position(field.get(accept_rec::column)));
    };
    cust_entry* const found = find(cust_accept);
    const bool only_shown = (field.get(accept_rec::input_flags) & accept_rec::read_only) != 0;
    return found || !only_shown ? found : find(cust_display);
}

cust_entry* find_disp_override(scr_cust* screen, op_link display_item) {
    constexpr std::size_t longest_text = 1033;
    if (!screen) return nullptr;
    const std::uint8_t* const item = table_at(display_item);
    const item_identity identity = identify_item(screen, get(item, display_item_rec::value), longest_text);
    const bool has_tag = (get(item, display_item_rec::flags) & display_item_rec::is_long) != 0;
    return find_override(screen, cust_display, identity.name, identity.text,
                         has_tag ? get(item, display_item_rec::tag) : 0,
                         fixed_position(get(item, display_item_rec::row)),
                         fixed_position(get(item, display_item_rec::column)));
}

cust_entry* find_msg_override(scr_cust* screen, op_link text_chain) {
    return screen ? find_override(screen, cust_message, {}, identify_item(screen, text_chain).text) : nullptr;
}

cust_entry* find_menu_override(scr_cust* screen, op_link option) {
    if (!screen) return nullptr;
    const item_identity identity = identify_item(screen, table_get(option, option_rec::text));
    return find_override(screen, cust_option, identity.name, identity.text, 0,
                         fixed_position(table_get(option, option_rec::row)),
                         fixed_position(table_get(option, option_rec::column)));
}

cust_entry* find_confirm_override(scr_cust* screen, std::string_view name) {
    if (!screen) return nullptr;
    cust_entry* unnamed = nullptr;
    for (cust_entry& entry : screen->entries) {
        if (entry.type != cust_confirm) continue;
        if (entry.name == name) return &entry;
        if (entry.name.empty()) unnamed = &entry;
    }
    return unnamed;
}

cust_entry* find_box_override(scr_cust* screen, int row, int col) {
    return override_at(screen, cust_box, row, col);
}

cust_entry* find_window_override(scr_cust* screen) {
    if (!screen) return nullptr;
    const auto found = std::ranges::find(screen->entries, cust_window, &cust_entry::type);
    return found == screen->entries.end() ? nullptr : &*found;
}

// --- fields by name ---

static bool is_named(op_link record, be24_at name_link, std::string_view name) {
    constexpr std::size_t compared = 30;
    return table_text(table_get(record, name_link)).substr(0, compared) == name.substr(0, compared);
}

static op_link named_in_list(op_link first, be24_at next, be24_at name_link, std::string_view name) {
    for (const auto record : table_list(prg->table, first, next))
        if (is_named(record, name_link, name)) return record;
    return 0;
}

static op_link field_of_object(op_link object, std::string_view name) {
    for (const auto link :
         table_list(prg->table, table_get(object, object_rec::o_fldobj), fldobj_rec::fo_fldobj))
        if (const op_link field = table_get(link, fldobj_rec::fo_field);
            is_named(field, field_rec::f_name, name))
            return field;
    return 0;
}

static op_link field_in_reach(std::string_view name) {
    const op_link locals = scr && scr->program == prg ? table_get(scr->routine, screen_rec::s_locals) : 0;
    if (const op_link local = named_in_list(locals, field_rec::f_next, field_rec::f_name, name)) return local;
    return named_in_list(get(head, op_header::h_fields), field_rec::f_next, field_rec::f_name, name);
}

// What follows the '['; 0 when it is no subscript.
static int read_subscript(std::string_view text) {
    constexpr std::size_t longest_subscript = 9;
    std::string digits(text);
    std::erase(digits, ' ');
    if (!digits.ends_with(']')) return 0;
    digits.pop_back();
    const bool is_number =
        digits.size() <= longest_subscript && digits.find_first_not_of("0123456789") == digits.npos;
    return is_number ? leading_number(digits) : 0;
}

named_field find_field_by_name(std::string_view text) {
    constexpr std::size_t longest = 99;
    text = text.substr(0, longest);
    named_field found;
    if (const std::size_t bracket = text.find('['); bracket != text.npos) {
        found.subscript = read_subscript(text.substr(bracket + 1));
        if (found.subscript == 0) return {};
        text = text.substr(0, bracket);
    }
    if (const std::size_t point = text.find('.'); point != text.npos) {
        found.object = named_in_list(get(head, op_header::h_objects), object_rec::o_next, object_rec::o_name,
                                     trimmed(text.substr(0, point)));
        if (found.object != 0) found.field = field_of_object(found.object, trimmed(text.substr(point + 1)));
    } else {
        found.field = field_in_reach(trimmed(text));
    }
    return found.field != 0 && found.subscript <= element_count(found.field) ? found : named_field{};
}

const std::uint8_t* named_field::storage() const {
    if (!is_local(table_at(field)) && table_get(field, field_rec::f_addr) == 0) return nullptr;
    return field_addr_ex(nullptr, field, object, 0, subscript);
}
