// zordict: makes data dictionaries and fills them.
//   zordict create NAME              the empty files of a new dictionary
//   zordict load NAME PROGRAM.op6    enters the objects of a compiled program, or replaces them
// The program that defines the objects is itself compiled without a dictionary (option -n).
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <vector>

#include "dbaccess/dbaccess.h"
#include "dbaccess/dictionary/dictionary_files.h"
#include "dbaccess/remote/server_link.h"
#include "dbutil/dictionary/dictionary_load.h"
#include "lib/access_grants.h"
#include "lib/file_contents.h"
#include "lib/program_hooks.h"
#include "lib/site/settings.h"
#include "lib/site/user_registration.h"
#include "lib/standard_files.h"
#include "lib/terminal_text.h"

static std::vector<std::uint8_t> read_program(const std::string& path) {
    const std::optional<std::string> bytes = file_contents(path);
    if (!bytes) throw dictionary_fault("Can't open '" + path + "' (" + std::strerror(errno) + ")");
    return {bytes->begin(), bytes->end()};
}

// The one of this folder comes first, as `create` makes it here, but not a colleague's. Else the search path
// tells.
static std::string name_to_load(const std::string& name) {
    const std::size_t mark = name.starts_with(':');  // of a file on this machine
    std::error_code error;
    const std::string path = std::filesystem::absolute(name.substr(mark), error);
    struct stat made {};
    const bool is_here = (mark || use_network <= 0) &&
                         stat((dictionary_files[object_file].path(path) + ".idx").c_str(), &made) == 0 &&
                         !is_colleague(made.st_uid);
    return is_here ? name.substr(0, mark) + path : name;
}

// False when it has warned.
static bool load(const std::string& name, const std::string& path) {
    const auto bytes = read_program(path);
    table_view program;
    if (view_table(bytes, program) != table_status::good)
        throw dictionary_fault("'" + path + "' is not a compiled program of this version");
    to_open = dict_opens_objects | dict_opens_fields | dict_opens_records | dict_opens_keys |
              dict_opens_documentation;
    dict_open(name_to_load(name), false);
    const loaded_objects loaded = load_dictionary(program);
    close_dict();
    constexpr char warning[] =
        "zordict: WARNING: the record or a key of object '%s' has changed: "
        "it needs a new VERSION, or its file can't be read\n";
    for (const std::string& object : loaded.changed) std::fprintf(stderr, warning, object.c_str());
    constexpr char note[] =
        "zordict: object '%s' shares a field that has changed: load the new version of its program, too\n";
    for (const std::string& object : loaded.waiting) std::fprintf(stderr, note, object.c_str());
    std::printf("%d objects entered into '%s'\n", loaded.count, name.c_str());
    return loaded.changed.empty();
}

int main(int argc, char** argv) {
    fill_standard_files();
    print_plainly();
    const std::vector<std::string> words(argv + 1, argv + argc);
    const bool creates = words.size() == 2 && words[0] == "create";
    const bool loads = words.size() == 3 && words[0] == "load";
    if (!creates && !loads) {
        std::fputs("Usage: zordict create DICTIONARY\n       zordict load DICTIONARY PROGRAM.op6\n", stderr);
        return 1;
    }
    _batched = 1;
    zor_ctrl();
    zor_user();
    db_install_hooks();
    try {
        bool is_clean = true;
        if (creates)
            create_dictionary(words[1]);
        else
            is_clean = load(words[1], words[2]);
        return io_terminate(is_clean ? 0 : 1);
    } catch (const dictionary_fault& fault) {
        std::fprintf(stderr, "zordict: %s\n", fault.what());
    } catch (const bad_table_link&) {
        std::fprintf(stderr, "zordict: '%s' is damaged\n", words.back().c_str());
    }
    return 1;
}
