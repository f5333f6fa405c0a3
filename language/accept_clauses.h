// The clauses of ACCEPT. The compiler reads them, and the screen painter points out all others.
#pragma once

#include "language/keywords.h"

// clang-format off
inline constexpr word_id accept_clause_words[] = {
    kw_allow, kw_at_sign, kw_auto_return, kw_background, kw_before_accept, kw_blank,
    kw_blank_decimals_when_zero, kw_blank_when_zero, kw_blink, kw_bold, kw_centre, kw_centre_coordinate,
    kw_color, kw_column_title, kw_default, kw_dim, kw_disallow, kw_fill, kw_fixed_width_font, kw_foreground,
    kw_help, kw_help_context, kw_help_screen, kw_inverse, kw_italic, kw_justify, kw_left, kw_look_up,
    kw_lower_case, kw_no_clear, kw_no_title, kw_on, kw_optional, kw_picture, kw_prompt, kw_read_only, kw_right,
    kw_right_coordinate, kw_scale, kw_show_value, kw_sunken, kw_suppress, kw_tag, kw_time_out, kw_title,
    kw_underline, kw_upper_case, kw_validation, kw_when};
// clang-format on
