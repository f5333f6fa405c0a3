// The screen on which every outgoing text is written: messages, notes and news items.
#pragma once

void do_send_mail();        // the desk's Send
void do_forward_subject();  // the current subject
void do_reply_subject();    // likewise
void enter_news();          // a new item for the news board
void enter_note();          // a new subject in the open folder
