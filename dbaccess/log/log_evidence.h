// How the owner of a log sees whether the change that a dead writer has staged was made: by a look at the
// file itself, which takes no lock and waits for nobody.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "dbaccess/isam/storage.h"
#include "lib/records.h"

// What the file shows once the change is made. The "new bytes" are the last `length` of the staged records.
enum class log_sign : std::uint32_t {
    record_is,      // record `place` of an indexed file has the new bytes
    record_gone,    // there is no such record
    index_is,       // the index file has the inode `place`
    index_gone,     // there is no index file
    file_empty,     // a plain file exists and is empty
    file_gone,      // it does not exist
    bytes_added,    // the new bytes stand at `place`; the file had `old_size` bytes
    line_added,     // the same with a line feed behind them
    bytes_replaced  // they stand at `place`, instead of `before`
};

struct log_evidence {
    struct facts {
        log_sign sign;
        std::uint32_t length;
        std::uint64_t place;
        std::uint64_t old_size;
    };
    facts what{};
    std::string_view path{};  // absolute; of an indexed file without extension
    const_bytes before{};
    int file = -1;  // the same one as its writer has it open; none when the evidence was found in the slot
};

// 0, or why it can't be told now. Bytes that got only halfway into a plain file are taken back. The change of
// a file that can't be looked at counts as made: staging is the last step before it, and the files of one
// user must not stop the log for all. So does that of a file which is closed to any of those who may have
// written the evidence, an open file: they could tell of a change that nobody has tried to make, and see from
// the log what stands in the file, or whether there is one. What a process says of its own open file needs no
// such proof.
int weigh_evidence(const log_evidence& evidence, const_bytes new_bytes, int written_in, bool& made);

// Whether a name on the way to the file, wherever links lead, begins with a dot. There, as in ~/.ssh, lines
// have a meaning. Neither a control file nor the settings that name a log are believed about such files: who
// has written them may not be able to any more.
bool lies_hidden(const std::string& path);

// 0, a system error, or EILSEQ when the file ends before.
int read_exactly(int descriptor, std::uint64_t offset, byte_span to);
