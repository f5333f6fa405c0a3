// The functions that compile the statements of the language. Which word starts which statement stands in
// statement_table.cpp.
//
// Such a function is called with the statement's first word as `word` and `wordid` and reads to the
// statement's end: the word that follows is read, or left for the next getword. After an error it skips the
// rest with nextstat.
#pragma once

#include <string_view>

#include "compiler/compiler.h"

// 0 when a statement may stand here, else -1 after an error. `quiet` leaves out the warning about unreached
// ones.
int stat_context(bool quiet);

// --- routines, declarations ---
void doscreen();  // SCREEN, MENU, PROCEDURE, API
void domode();
void doobject();
void dofield();

// --- control ---
void doif();
void dowhile();
void dorepuntil();
void dofor();
void doswitch();
code_link doset(bool of_for_loop);  // the SET operation, 0 after an error
void dostring();
void doextract();
void do_sel_loop();
std::int32_t is_mode(std::string_view name);  // the mode's record, -1 for "show", 0 for no mode

// --- database ---
void do_open();
void do_close();
void do_position();
void do_get();
void do_insert();
void do_update();
void do_delete();
void do_unlock();
void do_serial();
void do_save();     // SAVE, PUSH
void do_restore();  // RESTORE, POP
void do_initialise();
void do_begin(bool with_work);  // statements of their own need WORK, parts of TRANSACTION don't
void do_commit(bool with_work);
void do_rollback(bool with_work);
void do_transaction();
void do_lock_method();
void do_audit();

// --- display ---
void dodisplay();  // DISPLAY, PRINT
void dobox();
void do_box_char();
void doclear();
void dorefresh();
void domessage();  // MESSAGE, ABORT
void doack();

// --- runs ---
void do_statement();   // DO
void run_statement();  // CALL, SPL, COMMAND, ENQUIRE, ENQUIRY, QUERY, SQL

// --- inputs, options, reports ---
void doaccept();
void do_check_box();
void do_radio_button();
void option_statement();
void doreport();
void doskip();
void doneed();
void dopage();
void do_re_select();

// --- shared by declarations ---
void nextunident();  // skips to the next name or the end of the statement
void add_mod_prompt(code_link mode, std::string_view text);
void add_mod_help(code_link mode, std::string_view text);
code_link add_link(std::string_view library);  // library_rec

// --- what `parse` calls before the first statement and after the last ---
void reset_hidden_fields();       // and which fields its routines hid
void reset_objects();             // forgets the objects and keys of the source before
void check_dictionary_objects();  // ends the compilation when what was read of one may not belong together
void reset_fields();              // and its fields
void reset_refresh_list();        // and REFRESH statements without their ACCEPT
void endscreen(bool keep);
void undef_scr();
void load_obj_fields();
void init_fields();
