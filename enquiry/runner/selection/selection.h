// Runs a compiled enquiry: reads the combinations of records, and makes rows of them or changes them.
#pragma once

#include <functional>
#include <memory>

#include "enquiry/runner/outputs/row_output.h"
#include "enquiry/runner/query.h"

// reading.cpp
void open_data(const std::string& result);  // the file or folder/ where the rows will stand
void close_data();
void open_cursors(query_head& head);  // along its plan
bool read_next(const query_head& head, query_object& object);  // false behind the last record
// Calls `take` for each combination that passes, until it returns false.
void read_objects(query_head& head, const std::function<bool()>& take);
bool passes_where(query_head& head);
void fill_row(query_head& head);                                      // from the current combination
bool is_read_by(const query_head& head, const query_object& object);  // its file, under whatever name
[[noreturn]] void data_failure(const char* operation, const query_object& object, bool show_key);
extern long recs_tested;  // combinations of the main statement

// A signal has come while records were read. Thrown between two calls of the record layer.
struct interruption {};
void check_for_signal();

// rows.cpp. What stands between the selected rows and an output: sorts, groups and DISTINCT.
class row_stages {
  public:
    row_stages(query_head& head, row_output& output);
    row_output& first() { return *entrance; }

  private:
    void put_before(std::unique_ptr<row_output> stage);
    std::vector<std::unique_ptr<row_output>> stages;
    row_output* entrance;
};

// sub_selects.cpp. Gives the operation after which to go on.
code_link pushselect(code_link operation);

// changes.cpp. Both count in `changed`.
void change_records(query_head& head, long& changed);  // UPDATE and DELETE
std::unique_ptr<row_output> inserted_rows(query_head& head, long& changed);
