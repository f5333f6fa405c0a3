// The list generator's side of the extract.
#include "reports/list/list_records.h"

#include <algorithm>
#include <optional>

#include "display/display.h"
#include "display/process/notifications.h"
#include "enquiry/common/extract.h"
#include "enquiry/common/generator.h"
#include "enquiry/common/made_texts.h"
#include "enquiry/common/row_sort.h"
#include "lib/program_hooks.h"
#include "lib/values/stored_values.h"
#include "lib/values/value_format.h"
#include "reports/list/list_section.h"
#include "reports/list/list_texts.h"

// Opens the extract, makes list columns of the columns it describes, and delivers its records one
// by one with the calculated columns filled in. `recfields` comes first. `start_records` follows
// once the calculated columns have been added, because it gives them their places behind the
// extract's bytes and may sort. From then on `getdatarec` reads from `sorted` or straight from
// `extract`.
static xtr_reader extract;
// Set by `gen_offs`, so `empty_record` is of use only after `start_records`.
static int record_length;  // with the calculated columns
// Has a value only if a sort was asked for, which is how `getdatarec` chooses its source.
static std::optional<row_sort> sorted;

// --- the columns ---

[[noreturn]] static void refuse(list_text text, const std::string& detail = {}) {
    dispmsg("%s: %s%s", generator.whoami.c_str(), text_of(text), detail.c_str());
    tidy_up(-1);
}

static void check_header() {
    constexpr int most_columns = 50, longest_record = 5000;
    const xtr_fault fault = extract.open(generator.extract.path());
    if (fault == xtr_fault::cant_open) refuse(list_text::cant_open, " '" + generator.extract.name + "'");
    if (fault == xtr_fault::short_header) refuse(list_text::short_header);
    if (fault == xtr_fault::wrong_magic) refuse(list_text::wrong_magic);
    // Counts and lengths are looked at only when opening has shown no fault, as they come from the
    // header.
    if (extract.column_count() > most_columns) refuse(list_text::too_many_columns);
    if (extract.column_count() < 1) refuse(list_text::no_columns);
    if (const int length = extract.record_length(); length < 1 || length > longest_record)
        refuse(list_text::record_length, " (" + std::to_string(length) + ")");
}

static void add_column(const xtr_column& described, int element) {
    list_column& column = list_columns.emplace_back();
    column.name = described.name;
    column.occurs = described.occurs;
    // A field of length 4 at offset 20 that occurs 3 times becomes three columns of the same name,
    // at 20, 24 and 28.
    column.offset = described.offset + element * described.length;
    column.desc = described.desc;
    column.shown.desc = shown_desc(described);
    column.shown.type = described.type;
    column.titles = {described.title.substr(0, longest_title_line)};
    column.drill = described.drill;
}

void recfields() {
    check_header();
    if (extract.read_columns() != xtr_fault::none) {
        dispmsg("%s '%s'", text_of(list_text::error_reading), generator.extract.name.c_str());
        tidy_up(-1);
    }
    for (const xtr_column& described : extract.columns())
        for (int i = 0; i < described.occurs; ++i) add_column(described, i);
}

static void gen_offs() {
    record_length = extract.record_length();
    for (list_column& column : list_columns) {
        if (column.origin == column_origin::extract) continue;
        // Behind an extract record of 100 bytes, calculated columns of 4 and 8 bytes get the
        // offsets 100 and 104, and the record grows to 112.
        column.offset = record_length;
        record_length += bytesize(column.desc);
    }
}

// --- the records ---

list_record empty_record() {
    // The blanks cover bytes that belong to no column; the others are then set by descriptor.
    list_record record(record_length, ' ');
    for (const list_column& column : list_columns) store_val(0, column.desc, &record[column.offset]);
    return record;
}

// Keys that are calculated are so here, in the order of the extract. The list calculates everything anew.
static void sort_records() {
    std::vector<sort_key> keys;
    bool calculates = false;
    // The offsets of calculated keys are known only after `gen_offs`.
    for (const auto& [column, descending] : section.sort) {
        keys.push_back({column->offset, column->desc, descending});
        calculates |= column->origin != column_origin::extract;
    }
    // Without calculated keys the rows are sorted as they come, without the longer record.
    sorted.emplace(calculates ? record_length : extract.record_length(), keys);
    // One record serves for all rows and is not reset, so a calculation that builds on its former
    // value goes on from the row before.
    list_record record = empty_record();
    while (const std::uint8_t* row = extract.next()) {
        serve_signals();
        if (calculates) {
            std::copy_n(row, extract.record_length(), record.begin());
            calcfld(record.data());
            row = record.data();
        }
        sorted->add(row);
    }
}

void start_records() {
    gen_offs();
    if (!section.sort.empty()) sort_records();
}

bool getdatarec(list_record& record, const list_record& previous) {
    const std::uint8_t* const row = sorted ? sorted->next() : extract.next();
    if (!row) return false;
    // Only the extract's part of the row is taken, even if the sort carried calculated values
    // along. With lengths of 100 and 112, bytes 0 to 99 come from the row and 100 to 111 from
    // `previous`, before `calcfld` works on them.
    const auto calculated = std::copy_n(row, extract.record_length(), record.begin());
    std::copy(previous.begin() + extract.record_length(), previous.end(), calculated);
    calcfld(record.data());
    return true;
}

bool reading_failed() {
    // `getdatarec` gives false for the end and for a failure alike, so this has to be asked once
    // reading has stopped.
    return extract.failed();
}
