// Does again to a file what a log record tells. What fails is counted and reported, and stops nothing.
#pragma once

#include "dbutil/roll/log_records.h"
#include "dbutil/roll/sessions.h"
#include "dbutil/roll/untold_undo.h"

// IN DE UP UR, TI TU, CI DI; the file is null when the handle is unknown.
void redo_change(const log_record& record, const session_file* open, untold_undo& dead);
void redo_renumbering(const log_record& record, roll_file& file);  // MR
void report_unlogged(const log_record& record);                    // a CP that tells of missing changes
void report_lost_end(const log_record& record);                    // one that stands where the log was torn
void rf_build(const log_record& record, roll_file& file);          // BU TB
void rem_file(roll_file& file);                                    // ER TE

roll_operation operation_of(tr_rec_type change);
