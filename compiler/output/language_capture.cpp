// Two indexed files: LANGPROG numbers every pair of system and program, and one file per language maps the
// texts of a program, or with program number 0 of all programs. Several compilers may share them, so entries
// are read again with a lock before they change, and a new program takes the next free number by inserting
// under a unique key.
#include "compiler/output/language_capture.h"

#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cstring>

#include "dbaccess/system_files.h"
#include "lib/character_columns.h"
#include "lib/program_hooks.h"
#include "lib/records.h"
#include "lib/site/paths.h"
#include "lib/site/settings.h"

bool language_mapping, language_text_mapped, language_local_text;

namespace {

constexpr int longest_text = 80, name_length = 10;

// Place and width of a text field in a record; the value is padded with blanks.
struct text_at {
    int at, length;
};
// Names of 10 bytes at 0 and 10, then the 4-byte number at 20, make 24 bytes. The offsets must
// agree with the order and sizes of the fields declared for `programs`.
struct program_rec {
    static constexpr int size = 24;
    static constexpr text_at sp_sys{0, name_length}, sp_prog{10, name_length};
    static constexpr be32_at sp_prog_id{20};
};
// A 4-byte program number, a type byte, two texts of 80 and a mark add up to 166 bytes. The mark
// at 165 becomes 'Y' once a compiled program has asked for the text.
struct language_rec {
    static constexpr int size = 166;
    static constexpr be32_at lang_prog_id{0};
    static constexpr byte_at lang_type{4}, lang_ref{165};
    static constexpr text_at lang_local{5, longest_text}, lang_foreign{85, longest_text};
};

// One indexed file with a single record buffer, through which keys go in and results come out.
// Each read replaces the buffer, so a value needed later must be copied out first.
struct language_file {
    gen_object object;
    std::vector<gen_field> fields;
    std::vector<gen_key> keys;
    std::vector<std::uint8_t> record;
    std::optional<object_layout> layout = {};
    std::vector<is_key_desc> key_descriptions = {};
    int handle = -1;

    // Uses the layout without a test, so `open` must have filled it. Keys count from 1 in the
    // order of `keys`.
    int call(io_op op, io_mode mode = 0, int key = 1) {
        return io_gen_ob({.op = op,
                          .mode = mode,
                          .handle = handle,
                          .path = layout->file,
                          .record = record.data(),
                          .length = static_cast<int>(record.size()),
                          .keys = key_descriptions,
                          .key = key},
                         *layout);
    }
    bool open(const std::string& path);
    // The record was read with a lock, which others wait for.
    int rewrite() {
        // The release may change errno, while callers report the error of the rewrite; hence it is
        // kept and put back.
        const int result = call(io_op::rewrite), error = errno;
        call(io_op::release);
        errno = error;
        return result;
    }
    void close() {
        if (handle >= 0) call(io_op::close);
        handle = -1;
    }
    // The record with the key values in the buffer; the buffer keeps them when there is none.
    bool read(io_mode mode = 0) {
        // A failed call may leave something else in the buffer. Putting the old bytes back lets a
        // caller insert the same record after a miss.
        const std::vector<std::uint8_t> wanted = record;
        if (call(io_op::read, mode) >= 0) return true;
        record = wanted;
        return false;
    }
    void set(text_at field, std::string_view text) {
        // Blanks first, so that nothing of a longer earlier value stays behind. Text beyond the
        // field's width is cut.
        std::fill_n(record.begin() + field.at, field.length, std::uint8_t{' '});
        std::copy_n(text.begin(), std::min<std::size_t>(text.size(), field.length),
                    record.begin() + field.at);
    }
    std::string text(text_at field) const {
        std::string value(record.begin() + field.at, record.begin() + field.at + field.length);
        // For a field of blanks find_last_not_of gives npos, and npos + 1 is 0, so the result is
        // empty. That is how an entry without a translation is recognized.
        return value.erase(value.find_last_not_of(' ') + 1);
    }
};

}  // namespace

// The first key finds a program by its names, the second orders programs by number and serves
// enter_program.
static language_file programs{
    .object = {"LANGPROG", 'I', 0},
    .fields = {{"sp_sys", name_length, column_type::alpha},
               {"sp_prog", name_length, column_type::alpha},
               {"sp_prog_id", binary_desc(8), column_type::numeric}},
    .keys = {{.parts = {{{"sp_sys"}, {"sp_prog"}}}}, {.parts = {{{"sp_prog_id", true}}}}},
    .record = std::vector<std::uint8_t>(program_rec::size),
};
// The type is part of the key, so the same words as a display and as a print text are two entries.
static language_file texts{
    .object = {"LANG", 'I', 0},
    .fields = {{"lang_prog_id", binary_desc(8), column_type::numeric},
               {"lang_type", 1, column_type::alpha},
               {"lang_local", longest_text, column_type::alpha},
               {"lang_foreign", longest_text, column_type::alpha},
               {"lang_ref", 1, column_type::alpha}},
    .keys = {{.parts = {{{"lang_prog_id"}, {"lang_type"}, {"lang_local"}}}, .flags = gen_key_compressed}},
    .record = std::vector<std::uint8_t>(language_rec::size),
};

bool language_file::open(const std::string& path) {
    layout = gen_ob(path, object, fields, keys);
    if (layout) key_descriptions = gen_ob_kd(*layout);
    if (!layout || key_descriptions.empty()) {
        format_message2("Internal error defining '%s'", path.c_str());
        return false;
    }
    // Whoever creates the file has it alone for a moment.
    for (int attempt = 0; handle < 0 && attempt < 50; attempt++) {
        if (attempt > 0) usleep(20'000);
        handle = call(io_op::open);
        if (handle < 0 && iserrno == ENOENT) handle = call(io_op::open, mode_create | mode_keep);
        if (handle < 0 && iserrno != EEXIST && iserrno != ISERR_LOCKED && iserrno != ISERR_FILE_LOCKED) break;
    }
    if (handle < 0) format_message2("Can't open/create '%s' (iserrno=%d)", path.c_str(), int{iserrno});
    return handle >= 0;
}

// In UTF-8, 0xC2 and 0xE2 begin signs, such as those of currencies and boxes.
static bool has_letter(std::string_view text) {
    return std::ranges::any_of(text, [](unsigned char c) {
        // With 'M', "é" (C3 A9) counts as a letter and "€" (E2 82 AC) does not; continuation bytes
        // stay below 0xC0 and don't count. Otherwise each byte from 0xC0 on is taken for a letter.
        return std::isalpha(c) || (_multi_byte_data == 'M' ? c > 0xC2 && c != 0xE2 : c >= 0xC0);
    });
}

// --- entries of texts ---

namespace {

// How a text is entered: of a prompt that ends in a colon, the blanks before the colon don't count.
struct text_entry {
    std::string local;
    bool colon_prompt;
    std::size_t trailing_blanks;
};

}  // namespace

// The text must end in a colon, since its last character is dropped unseen: "Name   :" becomes
// "Name:".
static std::string without_blanks_before_colon(std::string text) {
    text.pop_back();
    text.erase(text.find_last_not_of(' ') + 1);
    return text + ':';
}

static text_entry entry_of(std::string_view text, char type) {
    const std::size_t end = text.find_last_not_of(' ') + 1;
    // Trailing blanks may stay in `local`, because the padded key field makes "Name: " and "Name:"
    // the same entry. Their count is kept to restore them in the translation.
    text_entry entry{std::string(text), type == 'D' && text.ends_with(':'), text.size() - end};
    if (entry.colon_prompt) entry.local = without_blanks_before_colon(entry.local);
    return entry;
}

// Fills the whole record, not just its key. After a read that finds nothing, the buffer is thus a
// new entry without a translation.
static void set_key(const text_entry& entry, char type, std::uint32_t program) {
    put(texts.record.data(), language_rec::lang_prog_id, program);
    put(texts.record.data(), language_rec::lang_type, static_cast<std::uint8_t>(type));
    texts.set(language_rec::lang_local, entry.local);
    texts.set(language_rec::lang_foreign, "");
    put(texts.record.data(), language_rec::lang_ref, ' ');
}

// The number stays in the buffer of `programs` after lang_set_sys_prog has read or inserted the
// record; there is no other copy.
static std::uint32_t current_program() {
    return get(programs.record.data(), program_rec::sp_prog_id);
}

// Reads an entry and marks it as met.
static bool read_entry(const text_entry& entry, char type, std::uint32_t program) {
    set_key(entry, type, program);
    if (!texts.read()) return false;
    // Most look-ups meet an entry that is marked already and need no lock. Otherwise the second
    // read fetches the entry as it is now, so the rewrite doesn't undo another compiler's change.
    // If that read fails, the buffer still holds the first result.
    if (get(texts.record.data(), language_rec::lang_ref) != 'Y' && texts.read(mode_lock)) {
        put(texts.record.data(), language_rec::lang_ref, 'Y');
        texts.rewrite();
    }
    return true;
}

static int insert_entry() {
    put(texts.record.data(), language_rec::lang_ref, 'Y');
    if (texts.call(io_op::write) >= 0) return 0;
    format_message2("Error inserting into language file (err=%d)", errno);
    return -1;
}

// Overwrites the buffer of `texts`, so the caller must have copied the translation before.
static void remove_entry(const text_entry& entry, char type, std::uint32_t program) {
    set_key(entry, type, program);
    if (texts.read(mode_lock)) texts.call(io_op::remove);
}

// The translation with its colon and its trailing blanks where the text has them.
static std::string fit_translation(std::string translation, const text_entry& entry, int columns) {
    if (entry.colon_prompt && translation.ends_with(':')) {
        translation = without_blanks_before_colon(translation);
        // For "Name :" with 6 columns and the translation "Nom:" with 4, two blanks go in before
        // the colon: "Nom  :". A translation wider than the text gets none, and its colon moves to
        // the right.
        const int missing = std::max(columns - text_columns(translation), 0);
        translation.insert(translation.size() - 1, static_cast<std::size_t>(missing), ' ');
    }
    translation.append(entry.trailing_blanks, ' ');
    return translation.substr(0, longest_text);
}

// --- programs ---

static std::string_view last_component(std::string_view path) {
    // Without a separator npos + 1 is 0, which gives the whole path.
    return path.substr(path.find_last_of("/\\") + 1);
}

// "sales/orders.spl" belongs to the system "sales"; a bare file name belongs to the one named
// after the current directory.
static std::string system_of(std::string_view program_path) {
    const std::size_t end = program_path.find_last_of("/\\");
    if (end == program_path.npos) return std::string(last_component(current_directory()));
    return std::string(last_component(program_path.substr(0, end)));
}

// Counts on from the first record in the order of the second key, or from 0 in an empty file. The
// first number given is then 1, as 0 stands for the texts common to all programs.
static void enter_program() {
    const std::vector<std::uint8_t> wanted = programs.record;
    std::uint32_t number = 0;
    if (programs.call(io_op::position, mode_first, 2) >= 0 && programs.call(io_op::read, mode_first, 2) >= 0)
        number = current_program();
    for (int attempt = 0; attempt < 10; attempt++) {
        // The read above has replaced the names in the buffer, so they are put back before each
        // write. A failed write moves on to the next number, since another compiler may have taken
        // this one; after ten failures mapping is switched off.
        programs.record = wanted;
        put(programs.record.data(), program_rec::sp_prog_id, ++number);
        if (programs.call(io_op::write) >= 0) return;
    }
    hooks.message("Can't insert new system/program entry for language conversion");
    language_mapping = false;
}

int open_language() {
    close_language();
    const std::string directory = environment_text("ZORLANGDIR"), code = environment_text("ZORLANGUAGE");
    if (directory.empty() || code.empty()) return 0;
    // The code becomes part of a file name, "fr" giving LANGfr1, so it may hold just one to three
    // letters.
    if (code.size() > 3 ||
        !std::all_of(code.begin(), code.end(), [](unsigned char c) { return std::isalpha(c); })) {
        hooks.message("Invalid foreign language code in ZORLANGUAGE");
        return -1;
    }
    if (!programs.open(directory + "/LANGPROG") || !texts.open(directory + "/LANG" + code + "1")) return -1;
    texts.call(io_op::position, mode_first);
    language_mapping = true;
    return 1;
}

void close_language() {
    programs.close();
    texts.close();
    language_mapping = false;
}

void lang_set_sys_prog(std::string_view system, std::string_view program_path) {
    if (programs.handle < 0 || texts.handle < 0) return;
    // Mapping may be off because an earlier program could not be entered; the next program gets a
    // new chance.
    language_mapping = true;
    std::string_view program = last_component(program_path);
    // The name ends at the first dot, so orders.spl and orders.op6 share one number and one set of
    // texts.
    programs.set(program_rec::sp_prog, program.substr(0, program.find('.')));
    programs.set(program_rec::sp_sys, system.empty() ? system_of(program_path) : std::string(system));
    programs.call(io_op::position, mode_first);
    if (!programs.read()) enter_program();
}

// The program's own translation goes before the common one. A text found in neither place is
// entered for the program with an empty translation, ready to be filled in. The two flags describe
// this look-up, and upd_lang_map relies on language_local_text.
std::string map_language(std::string_view text, char type) {
    language_text_mapped = language_local_text = false;
    if (!language_mapping || text.size() > longest_text || !has_letter(text)) return std::string(text);
    const text_entry entry = entry_of(text, type);

    const bool own = read_entry(entry, type, current_program());
    std::string translation = own ? texts.text(language_rec::lang_foreign) : "";
    language_local_text = !translation.empty();
    if (!language_local_text) {
        const bool common = read_entry(entry, type, 0);
        if (common) translation = texts.text(language_rec::lang_foreign);
        if (!own && !common) {
            // The look-up under program 0 has changed the key in the buffer, so it is built again.
            set_key(entry, type, current_program());
            insert_entry();
        }
        // An own entry without a translation is superfluous once a common one has it. The
        // translation is in a string by now, so reusing the buffer does no harm.
        if (own && !translation.empty()) remove_entry(entry, type, current_program());
    }
    if (translation.empty()) return std::string(text);
    language_text_mapped = true;
    return fit_translation(translation, entry, text_columns(text));
}

// Where the translation goes depends on language_local_text. When set, the program's own entry is
// changed or inserted. Otherwise the own entry is removed and the common one, under number 0, is
// changed or inserted.
int upd_lang_map(std::string_view text, std::string_view translation, char type) {
    if (!language_mapping || text.size() > longest_text || translation.size() > longest_text ||
        !has_letter(text))
        return -1;
    const text_entry entry = entry_of(text, type);
    set_key(entry, type, current_program());
    bool found = texts.read(mode_lock);
    if (found && !language_local_text) {
        texts.call(io_op::remove);
        found = false;
    }
    if (!found) {
        // Builds the key anew for the entry to be written. If a common entry exists, it is read
        // with a lock and later rewritten instead of inserted.
        set_key(entry, type, language_local_text ? current_program() : 0);
        if (!language_local_text) found = texts.read(mode_lock);
    }
    // Must follow the reads and set_key, which both replace this field.
    texts.set(language_rec::lang_foreign, translation);
    if (!found) return insert_entry();
    put(texts.record.data(), language_rec::lang_ref, 'Y');
    if (texts.rewrite() >= 0) return 0;
    format_message2("Error updating language file (err=%d)", errno);
    return -1;
}
