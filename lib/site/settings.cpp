// Loads the installation's settings.
#include "lib/site/settings.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <span>

#include "lib/ascii.h"
#include "lib/bytes.h"
#include "lib/letters.h"
#include "lib/program_hooks.h"
#include "lib/site/message_texts.h"
#include "lib/site/paths.h"
#include "lib/terminal_text.h"
#include "lib/text.h"

// Keeps the installation's settings as globals whose initial values are the defaults, then
// overwrites them in two layers: the control record read from a file, then environment variables.
// `zor_ctrl` runs both layers and afterwards converts the names to the data's encoding, sets the
// file mask and passes on the product name. The order matters, since the environment must win over
// the record and the record's multi-byte mode decides how texts from the environment become data.
// `zor_init` skips the record, so what only the record can set keeps its default.
char date_sep = '-';
char date_format = '1';
char dec_point = '.';
char punctuation = ',';
char currency = '$';
std::uint8_t _high_char = '~';
bool _use_opt_locks = false;
bool _rollback_allowed = true;
bool _opt_fast_key_cmnd = true;
bool _single_keystroke = true;
bool _zor_trap_errors = false;
bool _send_using_unix_mail = false;
char _multi_byte_data = 'S';
std::array<std::uint8_t, 16> _db2_user = {};
std::array<std::uint8_t, 16> _db2_pwd = {};
std::array<std::uint8_t, 16> _db2_seed = {};
int input_timeout = 0;
int _zor_year_offset = 0;
const std::array<std::string, 12> eng_months = {"January",   "February", "March",    "April",
                                                "May",       "June",     "July",     "August",
                                                "September", "October",  "November", "December"};
std::array<std::string, 12> monthnames = eng_months;
std::array<std::string, 7> weekdaynames = {"Sunday",   "Monday", "Tuesday", "Wednesday",
                                           "Thursday", "Friday", "Saturday"};

// Reads up to `size` bytes of a file; empty when it can't be opened.
static std::string file_start(const std::string& path, std::size_t size) {
    const int fd = open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (fd < 0) return {};
    std::string bytes(size, '\0');
    const ssize_t length = read(fd, bytes.data(), size);
    close(fd);
    // A failed read gives -1 and counts as nothing read. A short file gives a shorter string,
    // which is how `zor_installed_settings` notices an incomplete record.
    bytes.resize(length > 0 ? static_cast<std::size_t>(length) : 0);
    return bytes;
}

// Sets both marks together so that they never coincide: '.' gets ',' as its partner, and anything
// else gets '.'.
static void set_decimal_point(char point) {
    dec_point = point;
    punctuation = point == '.' ? ',' : '.';
}

// Needs a record of full length, since the offsets are used unchecked. A zero byte keeps the
// present value of a setting taken by `letter`, but the Y/N flags are set on each call, whatever
// they held before.
static void take_control_record(const std::string& record) {
    auto letter = [&](sysctrl_offset at, char& setting) {
        if (record[at]) setting = record[at];
    };
    auto one_of = [&](sysctrl_offset at, std::string_view letters, char otherwise) {
        return letters.find(record[at]) != letters.npos ? record[at] : otherwise;
    };
    auto bytes = [&](sysctrl_offset at, std::array<std::uint8_t, 16>& setting) {
        std::copy_n(record.begin() + at, setting.size(), setting.begin());
    };
    letter(ctrl_dec_point, dec_point);
    // Called even when the byte was zero, so that `punctuation` fits whichever decimal point is
    // now in force.
    set_decimal_point(dec_point);
    letter(ctrl_currency, currency);
    if (record[ctrl_high_char])
        _high_char = std::max(static_cast<std::uint8_t>(record[ctrl_high_char]), std::uint8_t{'~'});
    letter(ctrl_date_format, date_format);
    letter(ctrl_date_sep, date_sep);
    // The letter compared with decides what a zero or unknown byte means: tests for 'Y' give
    // false, tests against 'N' give true.
    _use_opt_locks = record[ctrl_opt_locks] == 'Y';
    _rollback_allowed = record[ctrl_rollback] != 'N';
    _multi_byte_data = one_of(ctrl_multi_byte, "MDS", 'S');
    // Behind all letters of UTF-8, where nearly every name of some alphabets begins beyond '~'.
    if (_multi_byte_data == 'M' && !record[ctrl_high_char]) _high_char = fills_range_end;
    _opt_fast_key_cmnd = record[ctrl_fast_key] == 'Y';
    _single_keystroke = record[ctrl_single_keystroke] != 'N';
    _send_using_unix_mail = record[ctrl_unix_mail] == 'Y';
    _zor_trap_errors = record[ctrl_trap_errors] == 'Y';
    bytes(ctrl_db2_user, _db2_user);
    bytes(ctrl_db2_pwd, _db2_pwd);
    bytes(ctrl_db2_seed, _db2_seed);
}

// Fills the names from a list separated by commas, without blanks and control characters around each.
static void split_names(std::string_view list, std::span<std::string> names) {
    // Each name is overwritten, even when the list runs out early: "Jan,Feb" fills two months and
    // empties the other ten. Words beyond the last name are ignored.
    for (std::string& name : names) {
        // Without a further comma the word reaches to the end of the list. The removal below then
        // takes no more than is left, where `end + 1` would go beyond it.
        const std::size_t end = std::min(list.find(','), list.size());
        std::string_view word = list.substr(0, end);
        while (!word.empty() && word[0] > 0 && word[0] <= ' ') word.remove_prefix(1);
        name = strip_trail(word);
        list.remove_prefix(std::min(end + 1, list.size()));
    }
}

void set_input_timeout(const std::string& minutes) {
    // The cap keeps the number of minutes within 16 bits: 40000 becomes 32767.
    if (const int number = leading_number(minutes); number > 0) input_timeout = std::min(number, INT16_MAX);
}

// Environment variables that override settings.
static void get_ctrl_environs() {
    const std::string point = environment_text("ZORDECPT");
    // An unset variable gives an empty string, whose first character reads as '\0', so it matches
    // neither mark and the record's choice stays.
    if (point[0] == '.' || point[0] == ',') set_decimal_point(point[0]);

    if (const std::string text = environment_text("ZORCURRENCY"); !text.empty()) {
        // A sign takes one byte of a value, so what the data has no such letter for is left out.
        std::string sign;
        append_data(sign, first_utf8_letter(text).code);
        // A '?' counts only if the user typed it; otherwise it stands for a letter that the data
        // lacks. That case and a sign of several bytes both give a blank.
        currency = sign.size() == 1 && (sign != "?" || text[0] == '?') ? sign[0] : ' ';
    }

    const std::string format = environment_text("ZORDATEFMT");
    if (format[0] >= '1' && format[0] <= '3') date_format = format[0];

    if (const std::string text = environment_text("ZORYEAROFFSET"); !text.empty())
        _zor_year_offset = std::clamp(leading_number(text), INT16_MIN, INT16_MAX);

    const char single_key = environment_text("ZORSINGLEKEY")[0];
    if (single_key == 'Y' || single_key == 'y') _single_keystroke = true;
    if (single_key == 'N' || single_key == 'n') _single_keystroke = false;

    const std::string months = environment_text("ZORMONTHS");
    // Putting the English names back lets a later load drop the months of an earlier one. The
    // weekdays have no such step and keep what they hold.
    if (months.empty())
        monthnames = eng_months;
    else
        split_names(months, monthnames);
    if (const std::string days = environment_text("ZORWEEKDAYS"); !days.empty())
        split_names(days, weekdaynames);

    set_input_timeout(environment_text("ZORTIMEOUT"));
}

// The names of months and weekdays stand among the data, but most shells write UTF-8.
static void fit_names_to_data() {
    // Must run after the names are filled and the record's mode is known.
    for (std::string& name : monthnames) name = data_from_utf8(name);
    for (std::string& name : weekdaynames) name = data_from_utf8(name);
}

// Users share their data with their group: who lets it read what he creates lets it write, too. Nobody else
// gets more than the user's own mask allows.
static void set_file_mask() {
    // The mask can only be read by setting another. Until the next line sets the final one, 077
    // gives nobody else access to a new file.
    const mode_t mask = umask(077);
    // Bit 040 means that the group may not read, and then the mask stays. Otherwise only the bits
    // for others are kept: 022 becomes 002, 027 becomes 007.
    umask(mask & 040 ? mask : mask & 007);
}

// Takes at most 79 bytes and cuts them at the first control character, normally the line end. A
// file that is missing, or blank in its first line, leaves the hook uncalled.
static void take_product_name() {
    std::string name = file_start(talvenlib + "product_name", 79);
    name.erase(std::find_if(name.begin(), name.end(), is_below_blank), name.end());
    strip_trail(name);
    if (!name.empty()) hooks.di_talven_name(name);
}

// Changes no setting unless all 512 bytes could be read, so a caller that gets false still has the
// defaults. Bytes beyond them are ignored.
bool zor_installed_settings() {
    if (talvendir.empty()) get_talven();
    const std::string record = file_start(talvenlib + "zorctrl", sysctrl_bytes);
    if (record.size() != sysctrl_bytes) return false;
    take_control_record(record);
    return true;
}

void zor_ctrl() {
    if (!zor_installed_settings()) {
        hooks.message(lang_trans(common_text::not_installed));
        tidy_up(-1);
    }
    get_ctrl_environs();
    fit_names_to_data();
    set_file_mask();
    take_product_name();
}

void zor_init() {
    get_talven();
    get_ctrl_environs();
}
