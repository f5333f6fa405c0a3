// One report, open: what its head says, its lines and pages, and its mark of having been printed. The head of
// a text report is described in spool/writer/opening.cpp, the code of its lines in spool/line_code.h.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "lib/character_columns.h"
#include "printmgr/reports/report_directory.h"

enum class report_state { unprinted, printed, batched, being_spooled };

struct report_facts {
    std::string name;  // of the file
    file_status status = {};
    bool is_xml = false;
    bool has_head = false;  // without one, a text report is cut short, and an XML file is somebody's data
    bool has_form_feeds = false;
    report_state state = report_state::unprinted;
    std::string full_title = {};
    std::string form = {};  // without one: `no_form_name` for a text report, empty for an XML report
    int length = 0, width = 0, pages = 0;
    std::string user_access = {};  // of a text report, with the blanks that are the room for more names

    std::string title() const { return std::string(text_in_columns(full_title, 49)); }
    bool waits_to_be_printed() const {
        return has_head && (state == report_state::unprinted || state == report_state::batched);
    }
};

bool is_xml_name(std::string_view name);
bool is_report_name(std::string_view name);
std::string sibling_name(std::string name, std::string_view extension);  // an XML report's ".xsl" or ".acl"

struct report_line {
    std::string coded;  // whole, with the form feed before it and the line end behind it
    bool starts_page = false;
    int level = 1;  // for drilling down
};

class report_file {
  public:
    explicit report_file(const std::string& name);  // reads the head and stands before page 1
    explicit operator bool() const { return static_cast<bool>(file); }

    report_facts facts;
    int read_error = 0;  // what has ended the lines early

    mode_t mode_of_copy(const std::string& copy) const { return file.mode_of_copy(copy); }
    file_descriptor for_children() const { return file.for_children(); }
    std::optional<std::string> contents();  // `goto_page` must follow before more is read
    bool get_next_line(report_line& line);
    bool goto_page(int wanted);  // false when there are fewer, and `pages_seen` is their number then
    int pages_seen() const { return static_cast<int>(page_starts.size()); }

    // These change no other bytes, and fail with a message. `goto_page` must follow before more is read.
    bool change_mode(bool printed);
    bool write_access_line(const std::string& list);

  private:
    struct page_start {
        std::int64_t offset;
        int level;
    };

    int peek();  // the next byte, -1 at the end
    std::int64_t position() const { return block_offset + static_cast<std::int64_t>(at); }
    void move_to(std::int64_t offset);
    void read_coded_line(report_line& line);
    bool read_head_line(std::string& line);
    void get_header();
    void get_xml_header();
    bool write(std::int64_t offset, const std::string& bytes);

    stored_file file;
    std::string block;
    std::int64_t block_offset = 0;
    std::size_t at = 0;

    std::vector<std::int64_t> status_offsets;
    std::int64_t access_offset = 0, body_offset = 0;
    std::vector<page_start> page_starts;
    int page = 0, lines_on_page = 0;  // no lines: the next one starts a page
    int level = 1;
};

enum open_option { open_quietly = 0, with_messages = 1, with_security = 2 };
std::optional<report_file> stat_report(const std::string& name, int options);

// Whether what was found under its name is that report. Whoever may write in the folder could have a private
// one mailed or printed in place of the one that the user has chosen. False after a message.
bool is_chosen_report(const report_facts& chosen, const file_status& found);
bool remove_report(const report_facts& report);  // with its siblings; `errno` tells why not
