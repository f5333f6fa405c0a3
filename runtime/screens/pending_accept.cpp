// What field entry calls and this runtime has no code for yet.
#include "runtime/program/errors.h"
#include "runtime/screens/custom/triggers.h"
#include "runtime/screens/help/help.h"
#include "runtime/screens/lists/find.h"
#include "runtime/screens/showing/show.h"
#include "runtime/screens/steps/forms.h"
#include "runtime/screens/steps/options.h"

// clang-format off
#define PENDING(function) [[gnu::weak]] function { not_available("ACCEPT"); }

// showing, custom, help
[[gnu::weak]] op_link helpfield;
[[gnu::weak]] std::string helpfield_file;
[[gnu::weak]] int helpfield_id;
[[gnu::weak]] std::int16_t help_start, dont_help;
PENDING(cust_entry* find_accept_trigger(scr_cust*, const accept_desc&, cust_flag))
PENDING(int call_accept_trigger(scr_cust*, const accept_desc&, cust_flag, std::string*, std::size_t))
PENDING(cust_entry* find_accept_override(scr_cust*, const accept_desc&))
PENDING(cust_entry* find_menu_override(scr_cust*, op_link))
PENDING(cust_entry* find_confirm_override(scr_cust*, std::string_view))
PENDING(named_field find_field_by_name(std::string_view))
PENDING(const std::uint8_t* named_field::storage() const)
PENDING(void show_field_ex(const accept_desc&, bool, int, field_value, bool))
PENDING(void show_radio_button_group(const accept_desc&))
PENDING(std::string put_field(const accept_desc&, std::size_t))
PENDING(bool in_rev_area(double))
PENDING(double get_rev_row(op_link, std::uint32_t))
PENDING(std::uint32_t conv_disp_attr(int, int, bool, bool))

// steps, lists
PENDING(bool option_hidden(op_link))
PENDING(bool option_available(op_link))
PENDING(found_option find_option(op_link, op_link, int, bool))
PENDING(void refresh_whens(op_link))
PENDING(int keyfield(op_link, op_link))
