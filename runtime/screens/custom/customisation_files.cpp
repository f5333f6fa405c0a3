// Finds and loads a program's customisation file: a plain one (.pcs) along ZORPCSPATH, or a scrambled one
// (.vmt) that the index in ZORVMTDIR lists.
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <sstream>

#include "lib/file_contents.h"
#include "lib/letter_case.h"
#include "lib/program_hooks.h"
#include "lib/scrambler.h"
#include "lib/site/paths.h"
#include "lib/text.h"
#include "runtime/screens/custom/customisation_text.h"

// --- scrambled files ---

// Who has switched these files on can't work without them: every failure ends the run.
static std::string required_file(const std::string& path) {
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::fopen(path.c_str(), "re"), std::fclose);
    if (!file) miscerror("VMT: can't open %s (errno=%d) - aborting", path.c_str(), errno);
    struct stat status;
    if (fstat(fileno(file.get()), &status) != 0)
        miscerror("VMT: can't fstat %s (errno=%d)\n", path.c_str(), errno);
    std::string text;
    try {
        text.resize(static_cast<std::size_t>(status.st_size));
    } catch (const std::bad_alloc&) {
        miscerror("VMT: can't malloc(%d) (errno=%d)\n", static_cast<int>(status.st_size) + 1, ENOMEM);
    }
    if (std::fread(text.data(), 1, text.size(), file.get()) != text.size())
        miscerror("VMT: can't read %s (errno=%d)\n", path.c_str(), errno);
    return text;
}

// The key is the file's name and the installation's key text. A file ends with its name and its tag of the
// index, so that neither a renamed nor an older one passes.
static std::string read_vmt_file(const std::string& path, const std::string& tag) {
    const std::string name(base_name(path)), key_file = required_file(talvenlib + "zorvmt.key");
    const std::string text =
        txt_encrypt(name + key_file.substr(0, key_file.find_first_of("\r\n")), required_file(path));
    const std::string_view body = strip_trail(std::string_view(text));
    const std::string last_word(body.substr(body.find_last_of(" \t\n:") + 1));
    if (lower_case(last_word) != lower_case(tag.empty() ? name : name + "," + tag))
        miscerror("VMT: invalid VMT file (%s) - aborting", path.c_str());
    return text;
}

static std::string read_vmt_index(const std::string& directory) {
    const std::string path = directory + "/vmt.index";
    if (access(path.c_str(), F_OK) != 0) miscerror("VMT: Required VMT index file missing (%s)", path.c_str());
    return lower_case(read_vmt_file(path, {}));
}

// The file's tag, which may be empty; none when the file isn't listed.
static std::optional<std::string> vmt_index_entry(const std::string& directory, const std::string& name) {
    constexpr std::size_t longest_line = 258, longest_tag = 29;
    static const std::string index = read_vmt_index(directory);
    const std::string wanted = lower_case(name);
    std::istringstream lines(index);
    for (std::string line; std::getline(lines, line);) {
        line.resize(std::min(line.size(), longest_line));
        const std::size_t comma = strip_trail(line).find(',');
        if (line.substr(0, comma) == wanted)
            return comma == line.npos ? "" : line.substr(comma + 1, longest_tag);
    }
    return std::nullopt;
}

// A copy of a program under another name keeps the customisation of its source.
static std::string_view source_name() {
    constexpr std::string_view mark = "@(#) ", source = ".spl ";
    const std::string_view identity = table_text(get(head, op_header::h_ident));
    const std::size_t end = identity.find(source);
    if (!identity.starts_with(mark) || end == identity.npos) return base_name(prg->path);
    return base_name(identity.substr(mark.size(), end + source.size() - 1 - mark.size()));
}

// --- loading ---

static void take_customisations(const std::string& path, std::string_view text, cust_origin origin) {
    prg->customisation_file = path;
    prg->customisations = parse_customisations(text, path, origin);
}

static void load_scrambled(const std::string& directory) {
    std::string name(source_name());
    if (change_ext(name, ".vmt") == "zorinst.vmt") return;
    const std::optional<std::string> tag = vmt_index_entry(directory, name);
    if (!tag) return;
    const std::string path = findfile(name, directory);
    if (path.empty()) miscerror("VMT: Required file not present (%s) - aborting", name.c_str());
    take_customisations(path, read_vmt_file(path, *tag), cust_origin::deciphered);
}

static void load_plain(const std::string& search_path) {
    std::string name(base_name(prg->path));
    const std::string path = findfile(change_ext(name, ".pcs"), search_path);
    if (const std::optional<std::string> text = file_contents(path))
        take_customisations(path, *text, cust_origin::plain_file);
}

static void free_scr_cust() {
    prg->customisations.clear();
    prg->customisation_file.clear();
}

void load_scr_cust() {
    const int program_error = errno;
    free_scr_cust();
    if (const std::string directory = environment_text("ZORVMTDIR"); !directory.empty())
        load_scrambled(directory);
    else if (const std::string search_path = environment_text("ZORPCSPATH"); !search_path.empty())
        load_plain(search_path);
    errno = program_error;
}
