// The keys that work wherever the user is: help, commands, printing, mail, information, stop all.
#include "display/internal.h"
#include "display/kept_message.h"
#include "display/process/notifications.h"
#include "display/widgets/command_window.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"

std::int16_t return_help_key;

static int give_help_for(int key) {
    static bool help_showing;
    if (return_help_key && (key != di_key_help3 || help_showing)) return di_key_help;
    if (help_showing) {
        disp_beep();
        return 0;
    }
    scoped_value<bool> showing(help_showing, true);
    clrmsg();
    const int shown = key == di_key_help    ? hooks.give_help()
                      : key == di_key_help3 ? hooks.give_nhelp()
                                            : hooks.give_phelp();
    disp_refresh_all(0);
    if (shown >= 0) return 0;
    return key == di_key_help2 ? di_key_help : key;
}

static void show_commands() {
    ackmsg();
    if (cmnd()) disp_clear_ok(1);
}

static void print_reports() {
    clrmsg();
    hooks.print_util();
}

static void read_mail() {
    clrmsg();
    notify_mail(0);
    mail_util(0);
}

namespace {

// Each is held back from running inside itself.
struct key_service {
    int key;
    void (*run)();
    bool running = false;
};

}  // namespace

static key_service* find_service(int key) {
    static key_service services[] = {
        {di_key_command, show_commands},
        {di_key_print_util, print_reports},
        {di_key_print_screen, [] { hooks.print_screen(); }},
        {di_key_info, [] { hooks.give_info(); }},
        {di_key_mail, read_mail},
    };
    auto* found = std::ranges::find(services, key, &key_service::key);
    return found == std::end(services) ? nullptr : found;
}

static void run_service(key_service& service) {
    if (service.running) {
        disp_beep();
        return;
    }
    const scoped_value<bool> running(service.running, true);
    const di_kept_message message;
    service.run();
    disp_refresh_all(0);
}

static int handle_key(int key) {
    if (key_service* service = find_service(key)) {
        run_service(*service);
        return 0;
    }
    switch (key) {
        case di_key_help:
        case di_key_help2:
        case di_key_help3: return give_help_for(key);
        case di_key_stop_all: di_request_stop_all(); return di_key_cancel;
        case di_key_customise: hooks.di_cust_screen(); return 0;
        case di_key_shortcut_menu: run_talven_menu(); return 0;
        case di_key_favourites: run_talven_favourites(); return 0;
        case di_key_run_quick_links: hooks.run_talven_quick_links(0); return 0;
        case di_key_edit_quick_links: hooks.run_talven_quick_links(1); return 0;
        default: return key;
    }
}

int disp_proc_fn(int key) {
    const int timeout = temp_timeout;
    di_reset_timeout();
    const int result = handle_key(key);
    if (result == 0) {
        temp_timeout = timeout;
        di_set_timeout();
    }
    return result;
}
