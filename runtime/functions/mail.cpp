// Functions that write, send and read mail. Most give 1 for success and 0 for failure.
#include "spool/mail/mail.h"

#include "display/process/notifications.h"
#include "runtime/functions/built_in.h"

// The mail calls used here report 0 for success, programs expect 1, so the status is turned round;
// any other status becomes 0.
static void give_success(int at, int status) {
    give_number(at, status == 0, binary_desc(4));
}
static bool flag_at(int entry) {
    return whole_number(entry) != 0;
}

static void start(int at, int) {
    give_success(at, mail_start(text_at(at)));
}
static void add_line(int at, int) {
    give_success(at, mail_add_line(text_at(at)));
}
// Takes five arguments: two texts, a flag, the number of the conversion and another flag.
static void attach(int at, int) {
    const int code = whole_number(at + 3);
    // 0 attaches without conversion and 1 means html; any other number, negative ones too, means
    // text.
    const auto conversion = code == 0   ? mail_conversion::none
                            : code == 1 ? mail_conversion::html
                                        : mail_conversion::text;
    give_success(at, mail_attach(text_at(at), text_at(at + 1), flag_at(at + 2), conversion, flag_at(at + 4)));
}
static void send(int at, int) {
    give_success(at, mail_send(text_at(at), flag_at(at + 1), flag_at(at + 2)));
}
// Gives 1 in any case, as no status is looked at.
static void cancel(int at, int) {
    mail_cancel();
    give_number(at, 1);
}

static void logon(int at, int) {
    give_success(at, mail_logon(text_at(at)));
}
// The result passes unchanged, unlike a status, of which 0 would become 1.
static void logoff(int at, int) {
    give_number(at, mail_logoff());
}
static void fetch(int at, int) {
    give_success(at, mail_read());
}
static void read_line(int at, int) {
    give_copy(at, mail_read_line());
}
static void at_end(int at, int) {
    give_number(at, mail_at_end());
}
static void waiting(int at, int) {
    give_number(at, any_mail());
}

// A function can be called only if its code is paired with it here; the order of the lines carries
// no meaning.
constexpr built_in list[] = {
    {fn_mail_start, start},   {fn_mail_add_line, add_line}, {fn_mail_attach, attach},
    {fn_mail_send, send},     {fn_mail_cancel, cancel},     {fn_mail_login, logon},
    {fn_mail_logoff, logoff}, {fn_mail_read, fetch},        {fn_mail_read_line, read_line},
    {fn_mail_at_end, at_end}, {fn_mail, waiting},
};

// Set at compile time, so other files may use it even while their own static objects are being
// built.
constinit const std::span<const built_in> mail_functions = list;
