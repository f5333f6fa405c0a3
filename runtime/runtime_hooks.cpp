#include "runtime/runtime_hooks.h"

#include "dbaccess/dbaccess.h"
#include "dbaccess/lock_waits.h"
#include "display/display.h"
#include "lib/program_hooks.h"
#include "runtime/debugger/debugger.h"
#include "runtime/function_hooks.h"
#include "runtime/program/errors.h"
#include "runtime/program/program_end.h"
#include "runtime/program/runtime_texts.h"
#include "runtime/screens/custom/customisation.h"
#include "runtime/screens/help/help.h"
#include "runtime/screens/help/quick_links.h"
#include "runtime/select_hooks.h"
#include "runtime/statements/statements.h"
#include "spool/user_interface.h"

void install_runtime_hooks() {
    install_user_interface();
    db_install_hooks();
    install_error_reports();
    install_function_hooks();
    install_select_hooks();
    install_plan_window();
    hooks.texts = runtime_texts;
    hooks.tidy_up = end_run;
    hooks.give_help = give_help;
    hooks.give_phelp = give_phelp;
    hooks.give_nhelp = give_nhelp;
    hooks.give_info = give_info;
    hooks.di_cust_screen = di_cust_screen;
    hooks.run_talven_quick_links = run_talven_quick_links;
    hooks.close_quick_links = close_quick_links;
    hooks.audit_get = audit_get;
    hooks.audit_log = audit_log;
    tells_of_file_waits = true;
}
