// The globals of the call interface, its error texts, and numbers in records.
#include "dbaccess/isam/isam.h"

#include "lib/bytes.h"

// Turns error numbers into texts through an array laid out at compile time, where gaps in the
// numbering get a common text, and converts 32-bit numbers to and from the byte order of records.
int iserrno = 0;
std::int32_t islockholder = 0;
std::vector<std::int32_t> islockrecords;
std::int32_t isrecnum = 0;
const char isversnumber[] = "C-ISAM Version 7.26";

constexpr struct {
    int number;
    const char* text;
} known_errors[] = {
    {ISERR_DUPLICATE, "Duplicate value in a unique key"},
    {ISERR_NOT_OPEN, "File not open"},
    {ISERR_ARGUMENT, "Bad argument"},
    {ISERR_KEY, "Bad key description"},
    {ISERR_TOO_MANY_FILES, "Too many files open"},
    {ISERR_FORMAT, "File format is damaged or unknown"},
    {106, "File not open exclusively"},
    {ISERR_LOCKED, "Record or file locked"},
    {ISERR_KEY_EXISTS, "Index exists already"},
    {ISERR_PRIMARY_KEY, "The first index cannot be deleted"},
    {ISERR_END, "End or beginning of file"},
    {ISERR_NOT_FOUND, "No such record"},
    {ISERR_NO_CURRENT, "No current record"},
    {ISERR_FILE_LOCKED, "File locked"},
    {119, "Bad log record"},
    {120, "Log file cannot be opened"},
    {121, "Log file cannot be written"},
    {122, "No transaction"},
    {ISERR_NO_SPACE, "No disk space"},
    {132, "Record too long"},
    {ISERR_KEY_LOCKED, "Key value locked"},
};

// A text stands at its number less ISERR_DUPLICATE. Because of constinit, a listed number outside
// the array stops the build instead of writing past its end.
constinit const error_texts is_errlist = [] {
    error_texts texts;
    texts.fill("Unknown error");
    for (const auto& error : known_errors)
        texts[static_cast<std::size_t>(error.number - ISERR_DUPLICATE)] = error.text;
    return texts;
}();
// The highest number with an entry: a lookup is valid from ISERR_DUPLICATE up to and including
// this one.
const int is_nerr = ISERR_DUPLICATE + static_cast<int>(is_errlist.size()) - 1;

// The highest byte comes first: 00 00 01 02 gives 258, and FF FF FF FF gives -1 through the cast.
std::int32_t ldlong(const void* from) {
    return static_cast<std::int32_t>(get_be32(static_cast<const std::uint8_t*>(from)));
}

void stlong(std::int32_t value, void* to) {
    put_be32(static_cast<std::uint8_t*>(to), static_cast<std::uint32_t>(value));
}
