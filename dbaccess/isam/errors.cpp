// The globals of the call interface, its error texts, and numbers in records.
#include "dbaccess/isam/isam.h"

#include "lib/bytes.h"

int iserrno = 0;
std::int32_t isrecnum = 0;
const char isversnumber[] = "C-ISAM Version 7.26";

static constexpr char unused[] = "Unknown error";

// From 100 to 144.
const char* const is_errlist[] = {
    "Duplicate value in a unique key",
    "File not open",
    "Bad argument",
    "Bad key description",
    "Too many files open",
    "File format is damaged or unknown",
    "File not open exclusively",
    "Record or file locked",
    "Index exists already",
    "The first index cannot be deleted",
    "End or beginning of file",
    "No such record",
    "No current record",
    "File locked",
    unused,
    unused,
    unused,
    unused,
    unused,
    "Bad log record",
    "Log file cannot be opened",
    "Log file cannot be written",
    "No transaction",
    unused,
    unused,
    unused,
    unused,
    unused,
    unused,
    unused,
    unused,
    "No disk space",
    "Record too long",
    unused,
    unused,
    unused,
    unused,
    unused,
    unused,
    unused,
    unused,
    unused,
    unused,
    unused,
    "Key value locked",
};
const int is_nerr = 99 + sizeof is_errlist / sizeof *is_errlist;
static_assert(sizeof is_errlist / sizeof *is_errlist == 45, "100 to 144");

std::int32_t ldlong(const void* from) {
    return static_cast<std::int32_t>(get_be32(static_cast<const std::uint8_t*>(from)));
}

void stlong(std::int32_t value, void* to) {
    put_be32(static_cast<std::uint8_t*>(to), static_cast<std::uint32_t>(value));
}
