// The text of an error number of the database layer.
#include <array>
#include <cerrno>
#include <cstring>
#include <string>

#include "dbaccess/dbaccess.h"
#include "lib/text.h"

constexpr int zor_first_error = err_index_changed;
// The order follows the error numbers: 10002 gives index 2, the third text. A gap would shift the
// texts behind it.
constexpr std::array zor_errlist{
    "Change of index in sequential read",
    "Change of direction during sequential read",
    "Current record altered since last FETCH",
    "Record/File not locked",
    "At beginning of list",
    "Object is part of an active transaction set",
    "Transaction is in progress",
    "Field/s specified not in original list selected",
    "Server does not provide functionality required",
    "Too many servers active at once",
    "Network access is not allowed",
    "Record contents changed by another process",
};
// The last number with a text: 10000 + 12 - 1 = 10011.
constexpr int zor_nerr = zor_first_error + static_cast<int>(zor_errlist.size()) - 1;

// The text stays valid until the next call, which writes into the same string.
const char* err_desc(int number) {
    static std::string line;
    // -1 asks for the latest error, and iserrno goes before errno. With both at 0 the result is
    // "error = -1".
    if (number == -1) number = iserrno != 0 ? iserrno : errno != 0 ? errno : -1;
    const char* list = nullptr;
    const char* text = nullptr;
    if (number >= zor_first_error && number <= zor_nerr) {
        list = "TALVEN";
        text = zor_errlist[number - zor_first_error];
    } else if (number == ISERR_FORMAT) {
        list = "C-ISAM";
        text = "File definition incorrect or corrupt";
    } else if (number >= ISERR_DUPLICATE && number <= is_nerr) {
        list = "C-ISAM";
        text = is_errlist[number - ISERR_DUPLICATE];
    } else if (number >= 1 && strerrorname_np(number) != nullptr) {
        // strerror has a text even for unknown numbers, so strerrorname_np decides whether the
        // system knows this one.
        list = "System";
        text = strerror(number);
    }
    line = text != nullptr ? text_format("%s error %d - %s", list, number, text)
                           : text_format("error = %d", number);
    return line.c_str();
}
