// Opens dictionaries and moves through their files. All calls go through the drivers, so that a dictionary
// can lie on a file server like any other file.
#include "dbaccess/dictionary/dictionary.h"

#include <cerrno>
#include <utility>

#include "dbaccess/dictionary/dictionary_files.h"
#include "dbaccess/remote/accounts.h"
#include "dbaccess/remote/server_link.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/text.h"

// Slots below `num_dicts` are in use. dict_open fills in the slot at `num_dicts` before it knows
// whether the dictionary can be opened, so what stands there means nothing until the count has
// gone up.
int num_dicts = 0;
int curr_dict = 0;
std::array<std::string, 3> dictname, dict_ver;
std::array<io_mode, 3> dict_mode{};
int to_open =
    dict_opens_objects | dict_opens_fields | dict_opens_records | dict_opens_keys | dict_opens_documentation;
// dict_open takes the value and clears it at once, so it holds for one call only and has to be set
// anew before each.
std::int16_t dict_trap_open_errors = 0;
dictionary_records dict;

// --- opening

[[noreturn]] static void end_with(const std::string& text) {
    // The text goes in as an argument, not as the format, as a dictionary's name may contain a
    // percent sign.
    format_message2("%s", text.c_str());
    tidy_up(-1);
}

// The slot of a server is stored plus one, so that 0 in these bits can mean that no server was
// named: slot 0 gives 1, slot 2 gives 3, each shifted to its place in the mode.
dictionary_place place_dictionary(const std::string& name) {
    if (name.starts_with(':')) return {name.substr(1), mode_local};
    int slot = 0;
    if (const auto there = net_file_name(name, slot))
        return {*there, static_cast<io_mode>(slot + 1) << mode_server_shift};
    return {name, 0};
}

// Looks a local dictionary up along the search path.
static bool find_dictionary(const std::string& name, std::string& path, io_mode& mode) {
    const dictionary_place place = place_dictionary(name);
    path = place.path;
    mode = place.mode;
    // Only a relative path on this machine is searched for. Others are taken as they stand, so
    // true doesn't say that the dictionary exists: that shows when its files are opened.
    const bool is_elsewhere = use_network > 0 || (mode & mode_server);
    if (is_elsewhere || path.starts_with('/') || path.starts_with('\\')) return true;
    // A dictionary is a prefix, not a file, so the index of its object file is looked for in its
    // place. Cutting the tail off again gives the prefix: if 20 characters are found and the tail
    // has 8, the first 12 remain.
    const std::string tail = dictionary_files[object_file].path("") + ".idx";
    const std::string found = findfile(path + tail, environment_text("ZORPATH"));
    if (!found.empty()) path = found.substr(0, found.size() - tail.size());
    return !found.empty();
}

// The same path can name one dictionary here and another on a server.
static bool is_same(int a, int b) {
    // With a network in use, a name marked as local and an unmarked one can mean different
    // machines, so the mark counts. Without one both mean this machine, and only the server bits
    // tell places apart.
    const auto host = [](io_mode mode) {
        return use_network > 0 ? mode & (mode_server | mode_local) : mode & mode_server;
    };
    return dictname[a] == dictname[b] && host(dict_mode[a]) == host(dict_mode[b]);
}

static void close_files(int dictionary) {
    for (auto& file : dictionary_files) {
        // The handle is gone before the call, so a second round closes nothing twice and is_open
        // says no from here on.
        const int handle = std::exchange(file.in[dictionary].handle, -1);
        if (handle >= 0)
            io_gen_ob({.op = io_op::close, .mode = dict_mode[dictionary], .handle = handle}, file.layout);
    }
}

// Whether the program can go on without the file.
static bool is_optional(const dictionary_file& file) {
    return (file.mask & (dict_opens_relations | dict_opens_programs | dict_opens_program_objects)) != 0;
}

// Opens one file of a dictionary and notes its handle, also a negative one, by which later calls
// see that it isn't open.
static int open_file(dictionary_file& file, int dictionary, io_mode read_only) {
    const std::string path = file.path(dictname[dictionary]);
    const io_mode mode = dict_mode[dictionary];
    // The optional files are opened for writing even when the caller only reads, since ins_pr,
    // upd_po and the like write to them.
    int handle = open_dictionary_file(file, path, mode | (is_optional(file) ? 0 : read_only));
    if (handle < 0 && iserrno == ENOENT && is_optional(file)) {
        // Only a file that is missing is made; after another error, such as lacking rights, it is
        // left alone. If another program makes it between the two calls, EEXIST comes back and the
        // file is opened as it then is.
        handle = open_dictionary_file(file, path, mode | mode_create | mode_keep);
        if (handle < 0 && iserrno == EEXIST) handle = open_dictionary_file(file, path, mode);
    }
    // Key 1 is the one that open_dictionary_file opens with. get_dict compares with this number to
    // see whether it must change the index, so the two have to agree.
    file.in[dictionary] = {handle, 1};
    return handle;
}

// Gives an empty text when the file can't be opened or read; that is no error for dict_open.
// `mode` with its read-only flag serves the opening alone, the read goes by the place of the
// dictionary.
static std::string read_version(int dictionary, io_mode mode) {
    const std::string path = dictname[dictionary] + "-dict.ver";
    std::string text(19, ' ');
    io_call call{.op = io_op::open, .mode = mode, .path = path, .length = static_cast<int>(text.size())};
    call.handle = io_text(call);
    if (call.handle < 0) return {};
    call.op = io_op::read;
    call.mode = dict_mode[dictionary] | mode_next;
    call.record = reinterpret_cast<std::uint8_t*>(text.data());
    if (io_text(call) != 0) text.clear();
    call.op = io_op::close;
    io_text(call);
    return strip_trail(text);
}

int dict_open(const std::string& name, bool read_only) {
    const bool trap_errors = std::exchange(dict_trap_open_errors, 0) != 0;
    const int number = num_dicts;
    // This comes before the name is looked at, so with three open a further call ends the program
    // even if it names one of them.
    if (number == static_cast<int>(dictname.size())) end_with("Too many dictionaries open");
    curr_dict = number;
    if (!find_dictionary(name, dictname[number], dict_mode[number])) {
        if (!trap_errors) end_with("Can't find dict. '" + name + "' in search path");
        return io_fail(ENOENT);
    }
    // A dictionary that is open already is a success and takes no second number. It stays open the
    // way it was, whatever `read_only` says this time.
    for (int other = 0; other < number; ++other)
        if (is_same(other, number)) return 0;
    const std::string& path = dictname[number];

    // Counted before its files are open, so the way out below has to take it back.
    ++num_dicts;
    const io_mode only_reads = read_only ? mode_read_only : 0;
    for (auto& file : dictionary_files) {
        // Also done for files that `to_open` leaves out: else the state of an earlier dictionary
        // with this number could remain.
        file.in[number] = {};
        if (!(to_open & file.mask) || open_file(file, number, only_reads) >= 0 || is_optional(file)) continue;
        // Kept because closing the other files makes driver calls, which may set `iserrno`
        // themselves.
        const int error = iserrno;
        const bool is_first = file.mask == dict_opens_objects;
        // Trapping covers the search and the object file alone. If that one opens but the field
        // file doesn't, the program ends even with trapping on, as half a dictionary is of no use.
        // Missing help texts never end it.
        if (file.mask != dict_opens_documentation && !(is_first && trap_errors))
            end_with(is_first ? text_format("Can't open/access dictionary '%s' error %d", path.c_str(), error)
                              : "Can't open dictionary file '" + file.path(path) + "'");
        close_files(number);
        --num_dicts;
        iserrno = error;
        return -1;
    }
    // The version isn't among the files opened at first, so without dict_opens_version in
    // `to_open` the text is empty.
    dict_ver[number] =
        to_open & dict_opens_version ? read_version(number, dict_mode[number] | only_reads) : "";
    return 0;
}

// Gives 0 when the search path has no such dictionary. It opens nothing and leaves the numbers of
// the open ones alone.
uid_t dict_owner(const std::string& name) {
    std::string path;
    io_mode mode = 0;
    if (!find_dictionary(name, path, mode)) return 0;
    return ordinary_owner({dictionary_files[object_file].path(path) + ".idx", directory_of(path) + '.'});
}

int open_dict(const std::string& name, bool read_only) {
    if (!name.empty()) return dict_open(name, read_only);
    int result = 0;
    bool is_set = false;
    // The order matters: first_with asks the dictionaries by number, so an entry in that of
    // ZORUSRDICT hides one with the same key in the other two.
    for (const char* variable : {"ZORUSRDICT", "ZORDISTDICT", "ZORDICT"}) {
        const std::string value = environment_text(variable);
        if (value.empty()) continue;
        is_set = true;
        // After a failure the rest aren't tried, but those opened before stay open. Two variables
        // with the same value are no failure: the second call returns 0 and takes no number.
        if (result == 0) result = dict_open(value, read_only);
    }
    if (!is_set) end_with("Dictionary (ZORDICT) environments not set");
    return result;
}

// Goes from the last to the first, and lowers the count before it closes, so that `num_dicts` is 0
// at the end and numbering starts anew.
void close_dict() {
    while (num_dicts > 0) close_files(--num_dicts);
}

// --- any file

static bool is_open(const dictionary_file& file, int dictionary) {
    // A negative number is refused as well, so the calls that come through get_own, ins_own and
    // upd_own need a definite dictionary.
    return dictionary >= 0 && dictionary < num_dicts && file.in[dictionary].handle >= 0;
}

// Every operation on an open dictionary's files passes here. `curr_dict` is set even if the call
// then fails, and without `record` the file's own buffer in `dict` is used.
static int call_file(dictionary_file& file, int dictionary, io_op op, io_mode mode, std::uint8_t* record) {
    curr_dict = dictionary;
    if (!is_open(file, dictionary)) return io_fail(ISERR_NOT_OPEN);
    return io_gen_ob({.op = op,
                      .mode = dict_mode[dictionary] | mode,
                      .handle = file.in[dictionary].handle,
                      .record = record ? record : file.buffer,
                      .keys = file.kit_keys,
                      .key = file.in[dictionary].key},
                     file.layout);
}

// The first dictionary that has what `find` looks for.
template <typename Find>
static int first_with(Find find) {
    // call_file has set `curr_dict` to the dictionary that is returned. When none has it, 0 is put
    // there, so that the last one tried doesn't remain.
    for (int dictionary = 0; dictionary < num_dicts; ++dictionary)
        if (find(dictionary)) return dictionary;
    curr_dict = 0;
    return -1;
}

// Reads by the key value in the record. A key number of 0 keeps the index in use.
int get_dict(dictionary_file& file, int dictionary, int key_number, std::uint8_t* record) {
    const auto find = [&](int in) {
        // Changing the index takes a positioning first; its result doesn't matter, the read
        // decides. After opening, get_object(0, 2) positions because 2 differs from 1, and the
        // same call again only reads. When any dictionary will do, each is positioned anew.
        if (key_number > 0 && (dictionary < 0 || key_number != file.in[in].key)) {
            file.in[in].key = key_number;
            call_file(file, in, io_op::position, mode_first, record);
        }
        return call_file(file, in, io_op::read, 0, record) == 0;
    };
    if (dictionary < 0) return first_with(find);
    return dictionary < num_dicts && find(dictionary) ? dictionary : -1;
}

// With -1 the result tells whether a place was found. A definite number comes back even if
// positioning failed, so there only the next nxt call shows whether a record follows.
int pos_dict(dictionary_file& file, int dictionary, int key_number, std::uint8_t* record) {
    const auto find = [&](int in) {
        if (key_number > 0) file.in[in].key = key_number;
        return call_file(file, in, io_op::position, 0, record) == 0;
    };
    if (dictionary < 0) return first_with(find);
    if (dictionary < num_dicts) find(dictionary);
    return dictionary;
}

// Here -1 means the dictionary used last, not a search. If pos_object(-1, 1) finds its place in
// dictionary 1 and get_field(-1, 2) then succeeds in 0, nxt_object(-1) reads on in 0. Loops that
// make other calls should pass the number that pos returned.
int nxt_dict(dictionary_file& file, int dictionary, std::uint8_t* record) {
    const int in = dictionary < 0 ? curr_dict : dictionary;
    return call_file(file, in, io_op::read, mode_next, record) == 0 ? in : -1;
}

// Success is 0 and not the dictionary's number, unlike get and nxt. The number must be a definite
// one.
int ins_dict(dictionary_file& file, int dictionary, std::uint8_t* record) {
    return call_file(file, dictionary, io_op::write, 0, record) == 0 ? 0 : -1;
}

int upd_dict(dictionary_file& file, int dictionary, std::uint8_t* record) {
    return call_file(file, dictionary, io_op::rewrite, 0, record) == 0 ? 0 : -1;
}

// Here -1 stands for the dictionary used last, so a record can be removed right after the get that
// found it.
int del_dict(dictionary_file& file, int dictionary) {
    return call_file(file, dictionary < 0 ? curr_dict : dictionary, io_op::remove, 0, nullptr) == 0 ? 0 : -1;
}

// --- each file

static auto& objects = dictionary_files[object_file];
static auto& fields = dictionary_files[field_file];
static auto& records = dictionary_files[record_file];
static auto& keys = dictionary_files[key_file];
static auto& texts = dictionary_files[documentation_file];
static auto& relations = dictionary_files[relation_file];
static auto& programs = dictionary_files[program_file];
static auto& uses = dictionary_files[program_object_file];

// These files need not be there, so no other dictionary is asked for them.
static int get_own(dictionary_file& file, int dictionary, int key_number) {
    // Without the file this returns before call_file, so `iserrno` and `curr_dict` keep their
    // earlier values.
    return is_open(file, dictionary) ? get_dict(file, dictionary, key_number) : -1;
}
static int ins_own(dictionary_file& file, int dictionary) {
    return is_open(file, dictionary) ? ins_dict(file, dictionary) : -1;
}
static int upd_own(dictionary_file& file, int dictionary) {
    return is_open(file, dictionary) ? upd_dict(file, dictionary) : -1;
}

int get_object(int dictionary, int key_number) {
    return get_dict(objects, dictionary, key_number);
}
int pos_object(int dictionary, int key_number) {
    return pos_dict(objects, dictionary, key_number);
}
int nxt_object(int dictionary) {
    return nxt_dict(objects, dictionary);
}
int get_field(int dictionary, int key_number) {
    return get_dict(fields, dictionary, key_number);
}
int pos_field(int dictionary, int key_number) {
    return pos_dict(fields, dictionary, key_number);
}
int nxt_field(int dictionary) {
    return nxt_dict(fields, dictionary);
}
int get_record(int dictionary, int key_number) {
    return get_dict(records, dictionary, key_number);
}
int pos_record(int dictionary, int key_number) {
    return pos_dict(records, dictionary, key_number);
}
int nxt_record(int dictionary) {
    return nxt_dict(records, dictionary);
}
int get_key(int dictionary, int key_number) {
    return get_dict(keys, dictionary, key_number);
}
int pos_key(int dictionary, int key_number) {
    return pos_dict(keys, dictionary, key_number);
}
int nxt_key(int dictionary) {
    return nxt_dict(keys, dictionary);
}
int get_doc(int dictionary, int key_number) {
    return get_dict(texts, dictionary, key_number);
}
int pos_doc(int dictionary, int key_number) {
    return pos_dict(texts, dictionary, key_number);
}
int nxt_doc(int dictionary) {
    return nxt_dict(texts, dictionary);
}
// The relation file has a single index, hence no key number to choose.
int get_or(int dictionary) {
    return get_own(relations, dictionary, 1);
}
// Unlike get_or this does search with -1: dictionaries without the file fail in call_file and are
// passed over.
int pos_or(int dictionary) {
    return pos_dict(relations, dictionary, 1);
}
int nxt_or(int dictionary) {
    return nxt_dict(relations, dictionary);
}
// The key number is ignored, here and in the other ins and upd calls, as writing goes by the index
// in use.
int ins_or(int dictionary, int) {
    return ins_own(relations, dictionary);
}
int get_pr(int dictionary, int key_number) {
    return get_own(programs, dictionary, key_number);
}
int pos_pr(int dictionary, int key_number) {
    return pos_dict(programs, dictionary, key_number);
}
int nxt_pr(int dictionary) {
    return nxt_dict(programs, dictionary);
}
int ins_pr(int dictionary, int) {
    return ins_own(programs, dictionary);
}
int upd_pr(int dictionary, int) {
    return upd_own(programs, dictionary);
}
int del_pr(int dictionary) {
    return del_dict(programs, dictionary);
}
int get_po(int dictionary, int key_number) {
    return get_own(uses, dictionary, key_number);
}
int pos_po(int dictionary, int key_number) {
    return pos_dict(uses, dictionary, key_number);
}
int nxt_po(int dictionary) {
    return nxt_dict(uses, dictionary);
}
int ins_po(int dictionary, int) {
    return ins_own(uses, dictionary);
}
int upd_po(int dictionary, int) {
    return upd_own(uses, dictionary);
}
int del_po(int dictionary) {
    return del_dict(uses, dictionary);
}
