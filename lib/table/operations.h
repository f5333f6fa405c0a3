// Every operation of a compiled program, once: number, name, length in bytes and operands. The compiler
// emits, the interpreter walks and the tools list operations from this table.
//
// An operation is: 24-bit link of the next one of its chain (0 ends it), opcode, operands. Its length follows
// from the opcode alone, except that a function call is longer in a program compiled with debug information.
// A target operand names the operation after which to go on, never the operation to go to.
#pragma once

#include <array>
#include <cstdint>

#include "lib/records.h"
#include "lib/values/column_type.h"

enum op_code : std::uint8_t {
#define OPERATION(number, name, length, fills) op_##name = number,
#include "lib/table/operations.inc"
#undef OPERATION
};

struct op_kind {
    const char* name;
    std::uint8_t length;
};

inline constexpr auto op_kinds = std::to_array<op_kind>({
#define OPERATION(number, name, length, fills) {#name, length},
#include "lib/table/operations.inc"
#undef OPERATION
});

inline constexpr int op_function_debug_length = 12;

constexpr int op_length(int code, bool with_debug) {
    if (code == op_function && with_debug) return op_function_debug_length;
    return code < static_cast<int>(op_kinds.size()) ? op_kinds[code].length : 12;
}

// The head that all operations share, and the operands of each. "chain" is the link of a sub-chain's first
// operation, "target" the operation after which to go on.
struct op_record {
    static constexpr be24_at next{0};
    static constexpr byte_at code{3};
};
// compare, and, or
struct op_condition {
    static constexpr be24_at consumer{4};  // the AND or OR that takes this result, 0 for the outermost
    static constexpr be16_at flags{7};
    static constexpr int equal = 0x1000, greater = 0x2000, less = 0x4000, outcomes = 0x7000;
    static constexpr int keep_left = 0x0001;  // the next comparison uses the same left operand
    static constexpr int taken_by_or = 0x0002;
    static constexpr int like = 0x0004;
    static constexpr int collate = 0x0008;
    static constexpr int ascii = 0x0010;
    static constexpr int in_choose = 0x0020;  // belongs to the condition of an IF-THEN-ELSE function
};
// push_field
struct op_push_field_operands {
    static constexpr be24_at object{4}, field{9}, subscript{12};
    static constexpr be16_at desc{7};
};
// push_field_part: bytes of a field's storage under another descriptor. Compilers emit none today.
struct op_field_part_operands {
    static constexpr be16_at offset{4}, desc{7};
    static constexpr be24_at field{9}, subscript{12}, object{15};
};
// push_literal, push_typed, push_field_ref, push_mode, push_object_ref
struct op_literal_operands {
    static constexpr be24_at literal{4};
    static constexpr be16_at desc{7};
    static constexpr column_type_at type{9};  // push_typed: a date or a time
};
// push_text
struct op_text_operands {
    static constexpr be16_at number{4}, desc{7};
};
struct op_argument_operands {
    static constexpr be24_at chain{4};
};
struct op_function_operands {
    static constexpr be16_at function{4};
    static constexpr byte_at arguments{6};
    static constexpr be24_at keyword{9};  // only with debug information
};
// set, set_array
struct op_set_operands {
    static constexpr be24_at value{4}, field{9}, subscript{12}, object{15};
};
struct op_if_operands {
    static constexpr be24_at condition{4}, false_target{9};
};
struct op_while_operands {
    static constexpr be24_at condition{4}, body{9}, step{12};
};
struct op_repeat_operands {
    static constexpr be24_at condition{4}, before{9}, after{12};
};
struct op_jump_operands {
    static constexpr be24_at target{4};
};
struct op_switch_operands {
    static constexpr be24_at value{4}, first_case{9}, no_case_target{12};
    static constexpr be16_at mode{7};
};
struct op_case_operands {
    static constexpr be24_at values{4}, next_case{9};
};
struct op_aggregate_operands {
    static constexpr be24_at aggregate{4};
};
// accept, option: a record stored with its length
struct op_stored_operands {
    static constexpr be24_at record{4}, error_end{9};
    static constexpr be16_at length{7};
};
// display, print
struct op_display_operands {
    static constexpr be24_at item{4}, report{9};
};
// clear, display_bitmap
struct op_area_operands {
    static constexpr be24_at first{4}, second{9}, bitmap{12};
    static constexpr be16_at flags{7};
    static constexpr int absolute = 0x0004;  // the second corner lies outside the area
    static constexpr int what = 0x0003, prompts = 0x0001, data = 0x0002;                // is cleared
    static constexpr int behind = 0x0001, in_front = 0x0002, no_aspect_ratio = 0x0008;  // a bitmap
};
struct op_refresh_operands {
    static constexpr be24_at input{4};
    static constexpr be16_at kind{7};
    static constexpr int data = 1, prompts = 2, review = 3;
};
struct op_report_section_operands {
    static constexpr be24_at section{4}, report{9};
};
struct op_box_operands {
    static constexpr be24_at box{4};
    static constexpr be16_at flags{7};
};
// message, abort
struct op_message_operands {
    static constexpr be24_at items{4};
    static constexpr be16_at flags{7};
};
struct op_acknowledge_operands {
    static constexpr be24_at prompt{4}, items{9};
};
struct op_report_operands {
    static constexpr be24_at report{4}, error_end{9};
    static constexpr be16_at no_message{7};
};
struct op_page_operands {
    static constexpr be24_at report{4};
    static constexpr be16_at flags{7};
    static constexpr int no_footer = 0x0001, no_header = 0x0002;
};
// skip, need
struct op_lines_operands {
    static constexpr be24_at lines{4}, report{9};
    static constexpr be16_at to{7};
};
struct op_report_finish_operands {
    static constexpr be24_at report{4};
};
// open, close, position, get, insert, delete, serial, begin, commit, roll_back: the record that the statement
// is about (open_rec, object_rec, index_spec, serial_rec or a list of objects), then the end of the ON ERROR
// block and its codes. update has its codes elsewhere.
struct op_database_operands {
    static constexpr be24_at record{4}, error_end{9}, error_codes{12};
    static constexpr be16_at flags{7};
    static constexpr int and_remove = 0x0001, all_local = 0x0002;  // close
    static constexpr int free_locks = 0x0001, leaving = 0x0002;    // begin
};
struct op_update_operands {
    static constexpr be24_at object{4}, error_end{9}, fields{12}, error_codes{15};
    static constexpr be16_at flags{7};
    static constexpr int locks_again = 0x0040;
};
// unlock, initialise, save, restore
struct op_object_operands {
    static constexpr be24_at object{4}, fields{9};
    static constexpr be16_at flags{7};
    static constexpr int all_local = 0x0002;      // unlock
    static constexpr int pushed = 0x0001;         // save, restore: PUSH and POP
    static constexpr int leaving_all = 0x0002;    // restore: the image is only dropped
    static constexpr int listed_fields = 0x0004;  // restore: else all but these
};
struct op_extract_operands {
    static constexpr be24_at record{4};
};
// do, do_with
struct op_do_operands {
    static constexpr be24_at routine{4}, modes{9}, initial_mode{12}, params{15}, returning{18};
    static constexpr be16_at flags{7};
};
struct op_re_enter_operands {
    static constexpr be16_at mode{7};
    static constexpr be24_at before{9};
    static constexpr int optional = 1, automatic = 2;
};
struct op_confirm_operands {
    static constexpr be24_at record{4};
};
struct op_exit_operands {
    static constexpr be24_at value{4};
};
// command, call, enquire
struct op_run_operands {
    static constexpr be24_at record{4}, error_end{9};
};
struct op_string_operands {
    static constexpr be24_at clauses{4}, field{9}, subscript{12};
    static constexpr be16_at object_low{7};  // low 16 bits of the object prefix
};
struct op_audit_operands {
    static constexpr be24_at objects{4}, to{9};
    static constexpr be16_at flags{7};
    static constexpr int off = 0x0001;
};
struct op_set_value_operands {
    static constexpr be24_at value{4}, report{9};
    static constexpr be16_at target{7};
    enum setting { no_setting, default_font, default_pitch, default_point, page_number, drill_down };
};
struct op_select_operands {
    static constexpr be24_at select{4}, detail{9}, before{12}, after{15};
};
struct op_column_operands {
    static constexpr be16_at desc{7};
    static constexpr be24_at item{9}, subscript{12};
};
struct op_box_character_operands {
    static constexpr be24_at row{4}, column{9}, character{12};
};
struct op_locking_method_operands {
    static constexpr be16_at method{7};
    static constexpr int wait_with_timeout = 0, no_wait = 1, wait = 2;
};
struct op_marker_operands {
    static constexpr be24_at next{4}, previous{9}, keyword{12};
};
struct op_check_box_operands {
    static constexpr be24_at record{4};
};
struct op_radio_button_operands {
    static constexpr be24_at button{4}, group{12};
};
struct op_set_record_operands {
    static constexpr be24_at target{4}, source{9};
};
struct op_choose_operands {
    static constexpr be24_at condition{4}, when_true{9}, when_false{12};
};
