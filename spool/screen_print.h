// The two print keys of every interactive program: a copy of the screen as a report, and the print manager.
#pragma once

struct spool_ctx;

int print_screen();                        // 0, or -1 when the report could not be made
int print_screen_into(spool_ctx& report);  // which has its flags, width and form type, and is not open yet
void print_util();
inline void pr1_util() {
    print_util();
}
inline int fin_print_screen(int value) {
    return value;
}
