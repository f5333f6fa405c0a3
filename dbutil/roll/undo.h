// Takes back what a transaction did to indexed files. Plain files keep what was written to them, and so do
// the files that it closed on its way: its writer would have left them, too.
//
// Recovery can't know how far the writer, or an earlier recovery, got with the same work. So it goes by what
// it finds, and may be killed and repeated at any point:
//
// 1. A record that stands as the transaction found it is left.
// 2. One that stands in a state which the transaction gave it is led back from there, step by step. Every
//    state on that way is one that the transaction gave it, and unique keys come free in the right order.
// 3. One that stands otherwise was changed by somebody else, and so was one that others have taken over. It
//    is left, and that is a failed operation.
// 4. But a deleted record whose number has been taken returns under another, unless it is there already.
//    Where several records can be equal, only the log tells whether one of them may be its copy.
// 5. A deleted record that others have found again, and changed or deleted, had returned before. It is left.
//    Where the log doesn't tell whether it was this one that they found, that is a failed operation.
//
// All calls throw `log_damage` before they change anything when the chain of records is broken.
#pragma once

#include <functional>
#include <set>
#include <vector>

#include "dbutil/roll/record_holders.h"
#include "dbutil/roll/sessions.h"

struct undo_result {
    // Nothing is left that a later run could do better: all the files that the log names were reached.
    bool complete = true;
    std::vector<tr_moved_record> moved;
};

// `tell_of_copies` is called before a record is brought back under another number where equal ones may stand.
// False: it can't be told.
undo_result undo_by_images(shared_log& log, const transaction& open, const taken_records& taken_over,
                           const std::function<bool()>& tell_of_copies = {});

// For an RW of the writer's own, which has reversed every change without looking.
void undo_as_writer(shared_log& log, const transaction& open);

// The changes that are to be taken back, newest first. The file is null for an unknown handle.
using change_visitor = std::function<void(const log_record& change, roll_file* file)>;
void walk_back(shared_log& log, const transaction& open, const change_visitor& visit);

// The indexed files that it has changed.
std::set<roll_file*> check_chain(shared_log& log, const transaction& open);
