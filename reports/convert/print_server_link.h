// The client's side of the exchange with a print server for XML reports. Numbers are big-endian; a string has
// a length of 16 bits before it, a file one of 32; a code has 16 bits, and 0 accepts.
//
//   client                                            server
//   "XPRN"                                            code
//   string: the client's version                      string: its own version; code
//   string: printer="..",copies="..",frompage=...
//   file: the report; file: its stylesheet            code; then, for the job as a whole, another
#pragma once

#include <string>
#include <vector>

#include "spool/xml_pages.h"

inline constexpr std::uint16_t print_server_port = 4000;

// A text and the pieces of an open file that travel as one file.
struct file_pieces {
    std::string name;
    int file;
    std::string start;
    std::vector<file_range> pieces;
};

struct print_server_job {
    std::string printer;
    int copies = 1, first_page = 0, last_page = 0;
    int orientation = 0;  // 1 portrait, 2 landscape
    file_pieces report = {}, stylesheet = {};
};

// False when the server doesn't have the job; standard output then says at which step. With `trace` the error
// output tells of every step.
bool send_print_job(int socket, const print_server_job& job, bool trace);
