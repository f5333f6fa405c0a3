// The bytes of an operations table (a compiled program, .op6): header and every record kind, once for the
// compiler that writes them and for all that read them.
//
// A table is the code area, header included, then the data area's first contents; both lengths are multiples
// of eight. All integers are big-endian. A link is a 24-bit offset from the table's first byte, 0 for none.
// Texts in the code area end with a NUL, literals don't. A numeric operand holds a value below 0x800000, or
// with that bit the link of an expression chain. Operations are in operations.h.
#pragma once

#include "lib/records.h"
#include "lib/values/column_type.h"

inline constexpr std::uint32_t numeric_is_chain = 0x800000;
constexpr bool is_chain(std::uint32_t operand) {
    return (operand & numeric_is_chain) != 0;
}
constexpr std::uint32_t chain_of(std::uint32_t operand) {
    return operand & ~numeric_is_chain;
}

inline constexpr std::uint8_t table_magic[4] = {0x0D, 0x0A, 0xFF, 0x0A};
inline constexpr int oldest_table_version = 3;
inline constexpr int newest_table_version = 7;

struct op_header {
    static constexpr int size = 95;
    static constexpr be32_at h_time{0};
    static constexpr be16_at h_version{4};
    static constexpr be24_at h_ident{6};
    static constexpr be24_at h_main{9};
    static constexpr be24_at h_screens{12};  // screen_rec
    static constexpr be24_at h_objects{15};  // object_rec
    static constexpr be24_at h_fields{18};   // field_rec
    static constexpr be24_at h_modes{21};    // mode_rec
    static constexpr be24_at h_reports{24};  // report_rec
    static constexpr be24_at h_selects{27};  // select_rec
    static constexpr be24_at h_text{30};     // text_item table
    static constexpr be32_at h_magic{33};
    static constexpr be16_at h_nobjects{37};
    static constexpr be16_at h_nfields{39};
    static constexpr be16_at h_nscreens{41};
    static constexpr be16_at h_nreports{43};
    static constexpr be16_at h_ntext{45};  // texts + 1, or 0
    static constexpr be16_at h_flags{49};
    static constexpr be32_at h_length{51};
    static constexpr be32_at h_dlength{55};
    static constexpr be24_at h_dict1{63}, h_dict2{66}, h_dictver1{69}, h_dictver2{72};
    static constexpr be24_at h_versions{75};  // version_rec
    static constexpr be24_at h_sysname{78};
    static constexpr be24_at h_dict3{81}, h_dictver3{84};
    static constexpr be24_at h_exports{87};    // export_rec
    static constexpr be24_at h_libraries{90};  // library_rec
    static constexpr be16_at h_nexports{93};

    static constexpr int with_debug = 0x0001;
    static constexpr int lists_error_codes = 0x0002;  // ON ERROR clauses may name the errors that they take
    static constexpr int always_set = lists_error_codes | 0x0004;
    static constexpr int source_known = 0x4000;
    static constexpr int official = 0x8000;
};

// Entries of six bytes that only name a record: allowed modes, objects of BEGIN and AUDIT, LEAVING fields
// (fldlist_rec), values of KEY IS, parameters, error codes, groups' fields, ORDER BY items.
struct list_rec {
    static constexpr int size = 6;
    static constexpr be24_at next{0}, item{3};
};

struct fldlist_rec {
    static constexpr int size = 6;
    static constexpr be24_at fl_next{0}, fl_field{3};
};

struct version_rec {
    static constexpr int size = 9;
    static constexpr be24_at next{0}, version{3}, what{6};
};

struct export_rec {
    static constexpr int size = 8;
    static constexpr be24_at next{0}, routine{5};
    static constexpr be16_at ordinal{3};
};

struct library_rec {
    static constexpr int size = 8;
    static constexpr be24_at next{0}, name{5};
    static constexpr be16_at ordinal{3};
};

struct text_item {
    static constexpr int size = 5;
    static constexpr byte_at type{0};
    static constexpr byte_at length{1};  // 0 when 256 or more
    static constexpr be24_at text{2};
};

// A screen, menu, procedure, API or component-library routine.
struct screen_rec {
    static constexpr int size = 121;
    static constexpr be24_at s_prompt{4}, s_prompt_column{7};
    static constexpr be24_at s_window{10}, s_window_left{13}, s_window_bottom{16}, s_window_right{19};
    static constexpr be24_at s_relpos{22}, s_relpos_column{25};
    static constexpr be16_at s_number{28};
    static constexpr be24_at s_name{30}, s_next{33};
    static constexpr be24_at s_modes{36};    // list_rec of mode_rec
    static constexpr be24_at s_primary{39};  // object_rec
    static constexpr be24_at s_select{42};   // select_rec
    static constexpr be24_at s_where{45};
    static constexpr be24_at s_before{51}, s_after{54}, s_detail{57};
    static constexpr be24_at s_confirm{60};  // the confirm operation
    static constexpr be24_at s_library{63};  // library_rec
    static constexpr be16_at s_flags{66}, s_review{68}, s_occurs{70}, s_lines{72}, s_base{74};
    static constexpr byte_at s_keycount{76}, s_index{77};
    static constexpr be24_at s_params{80}, s_returns{83};  // param_rec
    static constexpr be24_at s_locals{86};                 // field_rec
    static constexpr be16_at s_locsize{91};
    static constexpr be24_at s_button{93};
    static constexpr be24_at s_colour{96}, s_background{99}, s_rcolour{102}, s_rbackground{105};
    static constexpr be24_at s_title{108};
    static constexpr be16_at s_options{111}, s_export{113};
    static constexpr be24_at s_winpos{115};

    // s_flags
    static constexpr int kind = 0x0003, screen = 1, menu = 2,
                         procedure = 3;  // 0: referenced, not defined here
    static constexpr int api = 0x0004;
    static constexpr int tree_view = 0x0008, find_removed = 0x0008;
    static constexpr int leave_parent_screen = 0x0010, start_on_current_record = 0x0020;
    static constexpr int stop_exit_all_key = 0x0040;
    static constexpr int partial_key = 0x0080, different = 0x0100, same = 0x0200;
    static constexpr int no_prompt_for_search = 0x0400, prompt_search = 0x0800, find_for_currency = 0x1000;
    static constexpr int stay_in_correct = 0x2000, no_hide = 0x4000;
    // s_review
    static constexpr int has_review = 0x0001, bottom_to_top = 0x0002, from_end = 0x0004,
                         from_current = 0x0008;
    static constexpr int from_start = 0x0010, no_row_separators = 0x0020, no_column_separators = 0x0040;
    static constexpr int data_grid = 0x0080, called_with_modes = 0x4000, referenced = 0x8000;
    // s_options
    static constexpr int no_ok_cancel = 0x0001, position_on_ok = 0x0002, form_entry = 0x0004;
    static constexpr int sequential_entry = 0x0008, option_buttons = 0x0010, exported = 0x0020,
                         no_overrides = 0x0040;
    static constexpr int can_override = 0x0080;
};

struct param_rec {
    static constexpr int size = 9;
    static constexpr be24_at next{0}, field{3}, occurs{6};
};

struct mode_rec {
    static constexpr int size = 37;
    static constexpr be24_at m_next{0}, m_name{3}, m_prompt{6}, m_help{9};
    static constexpr be16_at m_flags{12};
    static constexpr be24_at m_perform{14}, m_where{17};
    static constexpr byte_at m_security{20};
    static constexpr be24_at m_colour{21}, m_background{24};
    static constexpr byte_at m_icon{36};

    static constexpr int current = 0x0001, entry = 0x0002, correct = 0x0004, remove = 0x0008, find = 0x0010;
    static constexpr int next_record = 0x0020, previous_record = 0x0040, next_scr = 0x0080, prev_scr = 0x0100;
    static constexpr int no_hide = 0x0200, lock = 0x0400, show = 0x1000, once = 0x2000, process = 0x4000;
    static constexpr int duplicate = 0x8000;
    static constexpr int row_moves = next_record | previous_record, page_moves = next_scr | prev_scr;
    static constexpr int moves = row_moves | page_moves;
};

struct field_rec {
    static constexpr int size = 39;
    static constexpr be24_at f_next{0}, f_name{3};
    static constexpr be24_at f_addr{6};  // offset in the data area or the routine's local storage; 0 none
    static constexpr be16_at f_occurs{9}, f_desc{11}, f_size{13};
    static constexpr column_type_at f_type{15};
    static constexpr be24_at f_join{16};   // first fldobj_rec
    static constexpr be16_at f_fldid{19};  // signed; -1 without a dictionary
    static constexpr be16_at f_flags{21};
    static constexpr be24_at f_dbname{23};
    static constexpr be16_at f_number{26};
    static constexpr be16_at f_dictno{28}, f_ldictno{30};  // signed
    static constexpr be24_at f_drill{32};

    static constexpr int upper_case = 0x0001, lower_case = 0x0002, right_justify = 0x0004;
    static constexpr std::int16_t program_field = -1, local_field = -2;  // f_dictno
};

struct object_rec {
    static constexpr int size = 41;
    static constexpr be24_at o_next{0}, o_name{3};
    static constexpr be24_at o_fldobj{6};  // first fldobj_rec, in record order
    static constexpr be24_at o_file{9};
    static constexpr be24_at o_record{15};   // record buffer, offset in the data area
    static constexpr be24_at o_keylist{18};  // first key_rec
    static constexpr be24_at o_like{21};
    static constexpr be16_at o_number{24};  // index of the object's run-time state
    static constexpr be16_at o_flags{26}, o_recsize{28}, o_id{30};
    static constexpr be16_at o_dictno{32};  // signed; -1 for an object of the program
    static constexpr byte_at o_filtype{37}, o_version{38}, o_separator{39}, o_indexed{40};

    static constexpr int open_lock = 0x0001, used_fields_only = 0x0002, fields_complete = 0x0010;
    static constexpr int no_joins = 0x0020, no_rowid = 0x0040;
    static constexpr int inserts = 0x0100, deletes = 0x0200, updates = 0x0400, locks = 0x2000;
    static constexpr int largest_record = 4096;
};

struct fldobj_rec {
    static constexpr int size = 14;
    static constexpr be24_at fo_object{0}, fo_field{3};
    static constexpr be24_at fo_join{6};    // next link of the same field
    static constexpr be24_at fo_fldobj{9};  // next link of the same object
    static constexpr be16_at fo_offs{12};
};

struct key_rec {
    static constexpr int size = 10;
    static constexpr be24_at next{0}, parts{7};  // parts: key_part_rec
    static constexpr byte_at number{4};
    static constexpr be16_at flags{5};
    static constexpr int unique = 0x0001, database_only = 0x0002, compressed = 0x0004;
};

struct key_part_rec {
    static constexpr int size = 8;
    static constexpr be24_at next{0}, field{3};
    static constexpr be16_at descending{6};
};

struct open_rec {
    static constexpr int size = 8;
    static constexpr be24_at object{0}, file{3};
    static constexpr be16_at flags{6};
    static constexpr int lock = 0x0001, read_only = 0x0002, local = 0x0004, temporary = 0x0008,
                         create = 0x0010;
    static constexpr int truncate = 0x0020, append = 0x0040, is_private = 0x0080, index_on_close = 0x0100;
};

// How a statement reaches a record of an object.
struct index_spec {
    static constexpr int size = 13;
    static constexpr be24_at object{0};
    static constexpr byte_at key_fields{3}, index{4};
    static constexpr be16_at flags{5};
    static constexpr be24_at fields{7};   // field_use_rec
    static constexpr be24_at values{10};  // list_rec of expression chains
    static constexpr int next = 0x0001, prev = 0x0002, same = 0x0004, different = 0x0008, first = 0x0010;
    static constexpr int last = 0x0020, lock = 0x0040, current = 0x0080, after = 0x0200, always = 0x0800;
    static constexpr int partial_key = 0x1000, look_up = 0x4000, full_key = 0x8000;
};

// Fields of GET, UPDATE and RESTORE, and of an object in a SELECT.
struct field_use_rec {
    static constexpr int size = 8;
    static constexpr be24_at next{0}, field{3};
    static constexpr be16_at kind{6};
    static constexpr int named = 2, looked_up = 0;
};

struct serial_rec {
    static constexpr int size = 9;
    static constexpr be24_at field{0}, subscript{3}, spec{6};
};

struct case_value_rec {
    static constexpr int size = 8;
    static constexpr be24_at next{0}, literal{3};
    static constexpr be16_at desc{6};
};

struct string_clause_rec {
    static constexpr int size = 14;
    static constexpr be24_at next{0}, value{5}, at{8}, to{11};
    static constexpr be16_at kind{3};
    static constexpr int inserting = 1, replacing = 2, deleting = 3, append = 4;
};

struct extract_rec {
    static constexpr int size = 18;
    static constexpr be24_at spec{0}, when{3}, finish{6}, detail{9}, before{12}, after{15};
};

struct extract_group_rec {
    static constexpr int size = 9;
    static constexpr be24_at next{0}, fields{3}, statements{6};  // fields: list_rec
};

struct sel_group_rec {
    static constexpr int size = 12;
    static constexpr be24_at next{0}, fields{3}, statements{6};
    static constexpr be24_at aggregates{9};  // chain of the section's own aggregates
};

struct confirm_rec {
    static constexpr int size = 30;
    static constexpr be24_at row{0}, column{3};
    static constexpr be16_at flags{6}, prompt{8}, default_answer{10};
    static constexpr be24_at when{12}, before{15}, confirmed{18}, not_confirmed{21}, after{24}, input{27};
    static constexpr int window = 0x1000, no_window = 0x2000, no_prompt = 0x4000, is_auto = 0x8000;
};

// A call's RETURNING entry, of routines and of outside runs.
struct returning_rec {
    static constexpr int size = 9;
    static constexpr be24_at next{0}, field{3}, subscript{6};
};

struct run_rec {
    static constexpr int size = 17;
    static constexpr be16_at flags{0};
    static constexpr be24_at name{2}, params{5}, home{8}, returning{11}, maximum_params{14};
    static constexpr int background = 0x0001, spool = 0x0002, pause = 0x0004, no_pause = 0x0008,
                         batch = 0x0010;
    static constexpr int no_refresh = 0x0020, no_xterm = 0x0040, leave_files_open = 0x0080, external = 0x0100;
    static constexpr int wait = 0x0200;
};

struct do_flags {
    static constexpr int local = 0x0001, next = 0x0002, sub_screen = 0x0200, same = 0x0800, show = 0x1000;
    static constexpr int once = 0x2000;
};

struct coord_rec {
    static constexpr int size = 6;
    static constexpr be24_at row{0}, column{3};
};

// An item of DISPLAY or PRINT, stored in one of three lengths.
struct display_item_rec {
    static constexpr int short_size = 18, display_size = 38, print_size = 48;
    static constexpr be24_at row{0}, column{3}, value{6}, mask{9};
    static constexpr be16_at flags{12}, desc{14};
    static constexpr column_type_at type{16};
    static constexpr byte_at width{17};
    static constexpr be24_at scale{18}, foreground{21}, background{24};
    static constexpr be16_at tag{27};
    static constexpr be24_at title{29}, title_row{32}, title_column{35};
    static constexpr byte_at font{38};
    static constexpr be24_at section{39}, tag_text{42};

    static constexpr int is_long = 0x0001;
    static constexpr int alignment = 0x000E, right = 0x0004, right_coordinate = 0x0006, centre = 0x0008;
    static constexpr int centre_coordinate = 0x000A, left = 0x000C;
    static constexpr int italic = 0x0010, bold = 0x0020, blink = 0x0040, underline = 0x0080, inverse = 0x0100;
    static constexpr int dim = 0x0200, sunken = 0x0400, fixed_width = 0x0800;
    static constexpr int prompt = 0x1000, data = 0x2000, in_section = 0x4000, bell = 0x8000;
    // PRINT gives four of them another meaning
    static constexpr int new_line = 0x0040, is_static = 0x1000, super_script = 0x2000, sub_script = 0x4000;
};

struct box_rec {
    static constexpr int size = 21;
    static constexpr be24_at top{0}, left{3}, bottom{6}, right{9}, foreground{12}, title{15}, background{18};
    static constexpr int is_double = 0x0001, no_cross = 0x0002, absolute = 0x0004, has_background = 0x0008;
};

struct message_item_rec {
    static constexpr int size = 13;
    static constexpr be24_at next{0}, value{3}, mask{6};
    static constexpr be16_at desc{9}, type{11};
    static constexpr int no_bell = 1, no_bell_pause = 2;
};

struct option_rec {
    static constexpr int size = 67;
    static constexpr be24_at row{0}, column{3}, text{6}, help{9}, when{12};
    static constexpr be16_at security{15};
    static constexpr be24_at log{17};
    static constexpr byte_at flags{20};
    static constexpr be24_at icon{21}, bitmap{24}, bitmap_pushed{27}, bitmap_focus{30}, to_row{33},
        to_column{36};
    static constexpr be16_at literal_scale{39};
    static constexpr be24_at default_button{41}, bitmap_grayed{44}, statements{47}, text_position{50};
    static constexpr be24_at foreground{53}, scale{56};
    static constexpr be16_at more_flags{59};
    static constexpr be24_at bitmap_hover{61}, hot_key{64};
    static constexpr be24_at text_foreground{24}, text_background{27};  // without a bitmap

    // flags
    static constexpr int has_bitmap = 0x01, has_end = 0x02, has_literal_scale = 0x04, has_colours = 0x08;
    static constexpr int has_icon = 0x10, has_default = 0x20, has_layout = 0x40, has_more_flags = 0x80;
    // more_flags
    static constexpr int has_hover = 0x0001, no_aspect_ratio = 0x0002, absolute = 0x0004, hidden = 0x0008;
    static constexpr int has_hot_key = 0x0010, underline = 0x0020, bold = 0x0040, italic = 0x0080;
};

struct accept_rec {
    static constexpr int size = 89, shortest = 26;
    static constexpr be24_at row{0}, column{3}, previous{6}, field{9}, subscript{12}, mask{15};
    static constexpr be16_at input_flags{18}, attributes{20}, desc{22}, width{24};
    static constexpr be24_at help{26}, title{29}, default_value{32}, validations{35}, allow{38}, when{41};
    static constexpr be24_at on_keys{44}, title_row{47}, title_column{50}, disallow{53};
    static constexpr byte_at fill{56};
    static constexpr be24_at object{57}, look_up{60}, before{63}, foreground{66}, background{69},
        time_out{72};
    static constexpr be24_at help_screen{75};
    static constexpr be16_at tag{78};
    static constexpr be24_at help_context{80}, help_number{83}, scale{86};

    static constexpr int optional = 0x0001, upper_case = 0x0002, lower_case = 0x0004, look_up_not = 0x0008;
    static constexpr int sign_dr = 0x0010, fill_left = 0x0020, show_value = 0x0040, from_display = 0x0080;
    static constexpr int no_clear = 0x0100, blank = 0x0200, auto_return = 0x0400, conditional = 0x0800;
    static constexpr int in_detail = 0x1000, suppress = 0x2000, read_only = 0x4000;
};

struct value_range_rec {
    static constexpr int size = 12;
    static constexpr be24_at next{0}, low{3}, high{6}, title{9};
};

struct on_key_rec {
    static constexpr int size = 8;
    static constexpr be24_at next{0}, statements{3};
    static constexpr be16_at key{6};  // signed
};

struct check_box_rec {
    static constexpr int size = 44;
    static constexpr be24_at row{0}, column{3}, previous{6}, field{9}, object{12}, subscript{15};
    static constexpr be16_at flags{18};
    static constexpr be24_at help{20}, title{23}, default_value{26}, checked{29}, unchecked{32},
        validations{35};
    static constexpr be24_at before{38}, when{41};
};

struct radio_group_rec {
    static constexpr int size = 32;
    static constexpr be24_at first{0}, previous{3}, field{6}, object{9}, subscript{12};
    static constexpr be16_at flags{15};
    static constexpr be24_at help{17}, default_value{20}, validations{23}, before{26}, when{29};
};

struct radio_button_rec {
    static constexpr int size = 15;
    static constexpr be24_at row{0}, column{3}, value{6}, title{9};
};

struct report_rec {
    static constexpr int size = 52;
    static constexpr be16_at number{0};
    static constexpr be24_at name{2}, next{5}, title{8}, form{11}, header{14}, footer{17}, length{20},
        depth{23};
    static constexpr be24_at width{26}, margin{29}, font{32};
    static constexpr be16_at flags{35};
    static constexpr be24_at target{37}, pitch{40}, point{43}, foreground{46}, background{49};
    static constexpr int no_xml = 0x0001, spool_only = 0x0002, full_xml = 0x0080, full_page = 0x0200;
    static constexpr int to_screen = 0x0400, to_file = 0x0800, direct = 0x1000, undefined = 0x2000;
    static constexpr int most_lines = 999, most_columns = 300, last_font = 15;
    static constexpr int unlimited = 0x7FFF;  // LENGTH 0, DEPTH 0
};

struct report_section_rec {
    static constexpr int size = 17;
    static constexpr be24_at name{0}, foreground{5}, background{8}, scale{11}, style_class{14};
    static constexpr be16_at flags{3};
    static constexpr int hidden = 0x0001, can_hide = 0x0002, has_style_class = 0x0004;
};

// A SELECT or one branch of a UNION. The head of a UNION shares the FROM list and the items of its first
// branch, has the ORDER BY of the whole, and is never grouped.
//
// `order_by` and `group_by` are lists (list_rec) of items; they may be the same list. Every GROUP BY column
// is in `order_by` too, which therefore has up to 16 entries. An entry's direction is its item's
// `descending`.
struct select_rec {
    static constexpr int size = 44;
    static constexpr be24_at branch{0}, enclosing{3}, owner{6}, from{9}, items{12}, order_by{15},
        group_by{18};
    static constexpr be24_at where{21}, having{24}, aggregates{27};
    static constexpr be16_at flags{33}, item_count{35}, aggregate_count{37}, object_count{39};
    static constexpr be24_at next{41};  // of the selects that screens own
    static constexpr int distinct = 0x0001, all_fields = 0x0002, outer_references = 0x0004,
                         forced_index = 0x0008;
    static constexpr int has_aggregate = 0x0010, of_screen = 0x0040, for_update = 0x0080, union_head = 0x0100;
    static constexpr int compiling = 0x8000;
};

// An object of a SELECT; the list is in written order. Group 1 holds the objects that aren't outer.
struct sel_from_rec {
    static constexpr int size = 19;
    static constexpr be24_at next{0}, object{5}, fields{16};  // fields: field_use_rec
    static constexpr be16_at position{3}, flags{8}, group{12}, parent_group{14};
    static constexpr byte_at forced_index{11};
    static constexpr int whole_record = 0x0001, outer = 0x0004, named = 0x0010, aliased = 0x0020;
};

// A column that a SELECT refers to. It comes from an object (`from`), is computed (`expression`; in list
// order each finds those that it needs computed already), or is a field of the program (`host_field`; never
// selected, sorted or joined). The columns of the result are the `selected` items in list order; every field
// of an object that is selected whole has an item.
//
// `ring` links the items that must all be equal in a row, the item itself when there is no other. WHERE
// needn't say so again. Members may differ in type and size, and two may belong to one object. Where objects
// are joined by a field that they share, those behind the first have a `ring_duplicate`, which is never
// selected.
struct sel_item_rec {
    static constexpr int size = 25;
    static constexpr be24_at next{0}, field{5}, from{8}, expression{11}, host_object{14}, ring{17},
        ranges{20};
    static constexpr be16_at number{3}, flags{23};
    static constexpr int selected = 0x0001, computed = 0x0002, uses_aggregate = 0x0004, in_aggregate = 0x0008;
    static constexpr int outer_reference = 0x0010, descending = 0x0020, ring_duplicate = 0x0080,
                         column = 0x0100;
    static constexpr int one_equality = 0x0200, host_field = 0x0400, run_time_range = 0x0800,
                         order_key = 0x1000;
    static constexpr int with_prefix = 0x4000;
};

// A call of an aggregate function. `chain` leads to the next one of the same AFTER section.
struct sel_aggr_rec {
    static constexpr int size = 19;
    static constexpr be32_at function{0};
    static constexpr be24_at next{4}, chain{9}, argument{14};
    static constexpr be16_at number{7}, desc{12}, distinct{17};
    static constexpr std::uint32_t in_select_list = 0x800000;  // chain
};

// One alternative for the value of an item and its ring; all its bounds hold, and there may be none. Ranges
// may be wider than WHERE, never narrower. Those of literals ascend and lie apart; those with a pattern or a
// value of the run time stand behind them in any order and may overlap any other.
struct key_range_rec {
    static constexpr int size = 6;
    static constexpr be24_at next{0}, bounds{3};
};

// `value` is one operation of the WHERE chain: push_literal, push_typed, push_text, or push_column of a host
// field. It stands as written, so the item's field may be unable to hold it. An equality is a lower and an
// upper bound with the same `value`; a pattern is one bound, `like` and `inclusive`.
struct key_bound_rec {
    static constexpr int size = 8;
    static constexpr be24_at next{0}, value{3};
    static constexpr be16_at flags{6};
    static constexpr int upper = 0x4000, lower = 0x2000, inclusive = 0x1000, like = 0x0004;
};
