// zorcopy: copies records between objects of the dictionary and flat files, brings data files over to new
// versions of their objects, unloads and loads them. This is what its parts share: the settings of the
// command line, how the run has gone so far, the message area with its log, and the end.
#pragma once

#include <string>
#include <vector>

#include "dbutil/utility_texts.h"

namespace zorcopy {

enum class pausing { always, after_trouble, never };
enum class loading { no, from_plain_names, from_dif_files };

struct copy_settings {
    pausing dontstop = pausing::always;
    bool newver = false;  // versions are converted, or files loaded
    loading loadrdbms = loading::no;
    bool unloaddata = false;
    bool overwrt = false;
    bool merge = false;
    bool reverse = false;
    bool verbose = false;
    bool copy_data_area = false;  // the old files stay, and others may use them meanwhile
    bool print_format = false;
    std::string diffdir;      // where destinations go instead
    std::string tmp_logname;  // only a child has one
    std::string dict;
    int num_zorcopys = 0;
    std::vector<std::string> command;  // the program's name and its options, for children

    bool is_child() const { return !tmp_logname.empty(); }
    bool is_bulk() const { return newver || unloaddata; }
    bool loads() const { return loadrdbms != loading::no; }
};
extern copy_settings settings;
extern std::string home;  // the current directory
inline std::string with_slash(const std::string& directory) {
    return directory.ends_with('/') ? directory : directory + '/';
}

// Takes the options off the arguments; false when one is wrong.
bool read_settings(const std::string& program, std::vector<std::string>& arguments);
void take_number_of_children(std::vector<std::string>& arguments);

enum exit_level { level_clean, level_warning, level_error };
void raise_level(exit_level level);

// Of the object in hand.
struct object_troubles {
    bool fatal = false;    // it can't be copied
    bool warning = false;  // the user should look at the screen
    bool loss = false;     // the copy lacks something: the old file doesn't go unasked
};
extern object_troubles troubles;
void note_warning();
void note_loss();
void note_fatal(exit_level level);

// --- the screen and the log

void start_display();
void show_heading(tx heading);
[[gnu::format(printf, 1, 2)]] void mess(const char* format, ...);
void mess_nolog(const std::string& text);
void blank_line();
void show_progress(const std::string& text);  // over the last such line, when that is the last message
void end_progress();                          // the next message takes that line
void clear_messages();
void wait_for_return();
// Reads an answer on the next row of the message area; none: cancelled.
bool read_answer(std::string& answer, int length);
bool ask_yes(std::string question);  // a long one loses its middle

bool open_log();
void log_time(tx label);
void flush_log();

// --- the end

// Signals are only noted. This throws `stopped` when one has come, so that what is half written is removed.
struct stopped {
    int signal_number;
};
void catch_signals();
void check_signals();
void allow_input_again(int signal_number);
[[noreturn]] void end_run(int status);

}  // namespace zorcopy
