// What the operator of zorroll sees and is asked. A run in batch prints what it has to tell, and asks
// nothing.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>

const char* run_title();
void tell(const std::string& text);  // on a screen it waits to be acknowledged

void show_run_title();
void show_names();
bool confirm_run();
void show_notice(std::initializer_list<const char*> rows);
bool ask_to_continue();  // after a notice

void show_labels();
void show_record(std::uint16_t type, std::uint64_t offset);
void show_counts();
void show_percentage(long percentage);
void show_mirror_state(const char* state);
void show_final_roll_back();
void show_log_error(const std::string& text, const std::string& place);
void show_no_roll_backs(const std::string& text);
void show_failed_files();

// The reason may be empty. Nobody there means yes.
bool ask_to_reconnect(const char* reason);
void show_reconnected();
