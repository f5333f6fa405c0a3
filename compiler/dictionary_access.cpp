// Until there are data dictionaries, no source finds anything in one.
#include "compiler/dictionary_access.h"

#include "lib/program_hooks.h"

// Answers for a dictionary that can't be read: open_dict shows a message and leaves through
// tidy_up, while the calls that read, move, insert, update or delete give -1 whatever they are
// asked. None of them touches the variables below or depends on an earlier call. As open_dict has
// no return statement, tidy_up must not come back to it.
int num_dicts = 0;
std::array<std::string, 3> dictname, dict_ver;
int to_open = 0x001F;
dictionary_records dict;

int open_dict(const std::string&, bool) {
    hooks.message("Data dictionaries can't be read yet. Compile without one: option -n");
    tidy_up(-1);
}
void close_dict() {}

int get_object(int, int) {
    return -1;
}
int get_field(int, int) {
    return -1;
}
int get_record(int, int) {
    return -1;
}
int pos_record(int, int) {
    return -1;
}
int nxt_record(int) {
    return -1;
}
int get_key(int, int) {
    return -1;
}
int pos_key(int, int) {
    return -1;
}
int nxt_key(int) {
    return -1;
}
int get_doc(int, int) {
    return -1;
}
int nxt_doc(int) {
    return -1;
}
int get_pr(int, int) {
    return -1;
}
int pos_pr(int, int) {
    return -1;
}
int nxt_pr(int) {
    return -1;
}
int ins_pr(int, int) {
    return -1;
}
int get_po(int, int) {
    return -1;
}
int pos_po(int, int) {
    return -1;
}
int nxt_po(int) {
    return -1;
}
int ins_po(int, int) {
    return -1;
}
int upd_po(int, int) {
    return -1;
}
int del_po(int) {
    return -1;
}
