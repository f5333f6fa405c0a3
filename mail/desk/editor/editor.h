// The full-screen editor of the mail program, or the user's own in its place.
#pragma once

#include "curses/curses.h"
#include "mail/desk/editor/starting_text.h"

// Ask how much of the original the user wants.
text_buffer start_reply(const mail_msg& original);
text_buffer start_forward(const mail_msg& original);

void enter_mail(WINDOW* window, text_buffer& buffer, edit_kind kind);  // on rows 3 to 20, until he is done
