// The news board, one file for each item, and the counts of the status window.
#pragma once

#include <ctime>
#include <optional>
#include <string>
#include <string_view>

#include "mail/store/message/message.h"

mail_list read_the_news(bool read_all_news);  // else only items newer than the user's stamp
bool write_news(std::string_view text);
void delete_news(int months);
int count_news();
std::string news_stamp_path();  // empty without HOME

int today(std::time_t time);  // days from 1 January 1970 to that time's local date
int count_diary();
int count_todo();

struct diary_counts {
    int appointments = 0, todo_entries = 0;
};
// From this machine or from the daemon of the user's mail host; none after a message.
std::optional<diary_counts> get_diary_counts();
