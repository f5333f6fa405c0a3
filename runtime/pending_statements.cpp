// Record statements whose routines are still to come; each ends the program with a report. An entry goes when its
// routine is there, and the last one takes this file along.
#include "runtime/errors.h"
#include "runtime/statements.h"

int get(op_link, int, op_link) {
    not_available("GET");
}
int position(op_link) {
    not_available("POSITION");
}
int serial(op_link, op_link, op_link) {
    not_available("SERIAL");
}
void init_record(op_link, op_link) {
    not_available("INITIALISE");
}
void save_record(op_link, std::uint16_t) {
    not_available("SAVE");
}
void rest_record(op_link, op_link, std::uint16_t) {
    not_available("RESTORE");
}
void proc_string(op_link, op_link, op_link, std::uint16_t) {
    not_available("STRING");
}
void set_corr(op_link, op_link) {
    not_available("SET of a whole record");
}
int extract(op_link) {
    not_available("EXTRACT");
}
int select_loop(op_link, op_link, op_link, op_link) {
    not_available("SELECT");
}
void audit_on(op_link, op_link) {
    not_available("AUDIT");
}
void audit_off(op_link) {}
void audit_get(object_info*, const std::uint8_t*) {}
void audit_log(object_info*, const std::uint8_t*, int) {}
