// File types of the driver table that this version can't open yet: error 102.
#include "dbaccess/drivers.h"

int io_memfile(const io_call&) {
    return io_refuse();
}
int io_fix(const io_call&) {
    return io_refuse();
}
int io_text(const io_call&) {
    return io_refuse();
}
int io_extern(const io_call&) {
    return io_refuse();
}
int io_prn(const io_call&) {
    return io_refuse();
}
int io_dbseq(const io_call&) {
    return io_refuse();
}
int io_fixed_text(const io_call&) {
    return io_refuse();
}
int io_pipe(const io_call&) {
    return io_refuse();
}
