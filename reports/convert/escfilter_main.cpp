// escfilter: copies its input and turns \b, \n, \r and \t into control characters, so that a printer's
// control strings can be written as plain text. A backslash before any other character is dropped.
#include <cstdio>

#include "lib/standard_files.h"

static int escaped(int letter) {
    switch (letter) {
        case 'b': return '\b';
        case 'n': return '\n';
        case 'r': return '\r';
        case 't': return '\t';
        case EOF: return '\\';
        default: return letter;
    }
}

int main(int argc, char** argv) {
    fill_standard_files();
    if (argc > 1) {
        std::fprintf(stderr, "Usage: %s <infile >outfile\n", argv[0]);
        return 1;
    }
    for (int byte; (byte = std::getchar()) != EOF;)
        std::putchar(byte == '\\' ? escaped(std::getchar()) : byte);
    return std::fflush(stdout) != 0 || std::ferror(stdout) || std::ferror(stdin);
}
