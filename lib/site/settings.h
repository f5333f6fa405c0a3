// The installation's settings: the first 512 bytes of lib/zorctrl, then environment variables.
#pragma once

#include <array>
#include <cstdint>
#include <string>

extern char date_sep;
// '1' day first, '2' month first, '3' as '2' with the year first when it has four digits
extern char date_format;
extern char dec_point;
extern char punctuation;  // thousands separator: always the other one of '.' and ','
extern char currency;
extern std::uint8_t _high_char;  // highest displayable character, at least '~'
extern bool _use_opt_locks;
extern bool _rollback_allowed;
extern bool _opt_fast_key_cmnd;
extern bool _single_keystroke;  // in the mail program a hot letter chooses its option at once
extern bool _zor_trap_errors;
extern bool _send_using_unix_mail;
extern char _multi_byte_data;  // 'S' single bytes, 'D' double-byte characters, 'M' multi-byte
extern std::array<std::uint8_t, 16> _db2_user;  // gateway log-in; the password stays scrambled
extern std::array<std::uint8_t, 16> _db2_pwd;
extern std::array<std::uint8_t, 16> _db2_seed;
extern int input_timeout;     // minutes, 0 none
extern int _zor_year_offset;  // years are shown and typed as the real year plus this
extern std::array<std::string, 12> monthnames;
extern std::array<std::string, 7> weekdaynames;
extern const std::array<std::string, 12> eng_months;

// Offsets in lib/zorctrl. Writers keep the bytes that they don't edit.
inline constexpr int sysctrl_bytes = 512;
enum sysctrl_offset {
    ctrl_date_sep = 0,
    ctrl_date_format = 1,
    ctrl_dec_point = 2,
    ctrl_currency = 3,
    ctrl_opt_locks = 119,
    ctrl_single_keystroke = 121,
    ctrl_rollback = 122,
    ctrl_load_type = 123,
    ctrl_trap_errors = 129,
    ctrl_high_char = 132,
    ctrl_fast_key = 133,
    ctrl_unix_mail = 168,
    ctrl_db2_user = 173,
    ctrl_db2_pwd = 189,
    ctrl_db2_seed = 205,
    ctrl_batch_queues = 231,
    ctrl_multi_byte = 232
};

// Every program starts with `zor_ctrl`, then `zor_user` (user_registration.h), then `zor_utab`
// (session_table.h). Without a complete control file the program ends. `zor_init` is for programs that need
// no control file, `zor_installed_settings` for those that take one where there is one.
void zor_ctrl();
bool zor_installed_settings();
void zor_init();
void set_input_timeout(const std::string& minutes);  // keeps the timeout unless the number is above 0
