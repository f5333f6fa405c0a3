// zorcmpnls [-v|-x] PROGRAM...: looks the texts of compiled programs up in the files of ZORLANGDIR and writes
// their translations into the language file beside each. -v lists the translated texts, -x all.
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <map>
#include <set>

#include "compiler/output/language_capture.h"
#include "dbaccess/dbaccess.h"
#include "dbutil/tools/table_file.h"
#include "lib/file_rights.h"
#include "lib/held_file.h"
#include "lib/new_file.h"
#include "lib/program_hooks.h"
#include "lib/site/paths.h"
#include "lib/site/settings.h"
#include "lib/site/user_registration.h"
#include "lib/standard_files.h"
#include "lib/table/nls_format.h"
#include "lib/terminal_text.h"
#include "lib/values/value_stack.h"

// The order matters: main takes the greater of two values, so all has to come last.
static enum class listing { nothing, translated, all } listed = listing::nothing;

// A stored length of 0 means that the length isn't known, and the text may then reach to the end
// of the code at most. With link 900 in 1000 bytes of code the room is 100: a limit of 80 gives
// 80, one of 2000 gives 100.
static std::string text_of_item(const table_view& table, std::uint32_t item, std::uint32_t longest) {
    const std::uint32_t link = table.get(item, text_item::text), stored = table.get(item, text_item::length);
    // The inner min keeps the unsigned subtraction from wrapping when the link lies behind the
    // code; the room is then 0.
    const std::uint32_t room = table.code_length - std::min(link, table.code_length);
    const std::uint32_t length = stored == 0 ? std::min(longest, room) : std::min(longest, stored);
    return std::string(get_text(table.literal(link, length)));
}

namespace {

// The language files know the first 80 bytes of a text. Those that begin alike would get one translation.
class shared_beginnings {
  public:
    explicit shared_beginnings(const table_view& table) {
        constexpr std::uint32_t longest_text = 2000;
        // Goes from the last text down to number 1 and leaves out number 0: a count of 5 gives 4,
        // 3, 2, 1, and counts of 0 and 1 give none.
        for (unsigned number = table.header(op_header::h_ntext); number-- > 1;) {
            const std::uint32_t item = table.header(op_header::h_text) + text_item::size * number;
            const std::string text = text_of_item(table, item, longest_text);
            // The set keeps equal texts once, so a long text used twice isn't ambiguous. Two texts
            // of 100 bytes that differ first at byte 90 share a key and make two entries.
            if (text.size() > known) texts[text.substr(0, known)].insert(text);
        }
    }
    // Expects the text already cut to the known length, as translate passes it. The keys are all
    // 80 bytes long, so a shorter text isn't found.
    bool contain(const std::string& text) const {
        const auto found = texts.find(text);
        return found != texts.end() && found->second.size() > 1;
    }
    static constexpr std::uint32_t known = 80;

  private:
    std::map<std::string, std::set<std::string>> texts;
};

}  // namespace

static std::vector<std::uint8_t> translate(const table_view& table) {
    const unsigned count = table.header(op_header::h_ntext);
    // The image is the head, then the slots, then the texts added below. It starts as zeros, and
    // the slot of a text without a translation stays 0.
    std::vector<std::uint8_t> image(nls_file::size + nls_file::slot_size * (count + 1));
    put(image.data(), nls_file::magic, nls_file::right_magic);
    put(image.data(), nls_file::table_time, table.header(op_header::h_time));
    put(image.data(), nls_file::slots, nls_file::size);
    put(image.data(), nls_file::text_count, count);
    const shared_beginnings ambiguous(table);
    // The max keeps a count of 0 from wrapping to a huge number; the loop then doesn't run.
    for (unsigned number = std::max(count, 1u) - 1; number > 0; --number) {
        const std::uint32_t item = table.header(op_header::h_text) + text_item::size * number;
        const char type = static_cast<char>(table.get(item, text_item::type));
        const std::string text = text_of_item(table, item, shared_beginnings::known);
        if (ambiguous.contain(text)) {
            std::printf("Not translated, as another text begins with the same 80 bytes: '%s'\n",
                        text.c_str());
            continue;
        }
        const std::string translation = map_language(text, type);
        const bool differs = translation != text;
        if (listed == listing::all || (listed == listing::translated && differs)) {
            std::printf("%5u:%c '%s'\n", number, type, text.c_str());
            if (differs) std::printf("        '%s'\n", translation.c_str());
        }
        if (!differs) continue;
        // The slot gets the place where the text is about to go, so it must be filled before the
        // insert. If the image is 100 bytes long, the slot gets 100, and a text of 5 bytes with
        // its NUL moves the next one to 106. The address is worked out anew each time, since an
        // insert may move the image.
        put_be24(image.data() + nls_file::size + nls_file::slot_size * number,
                 static_cast<std::uint32_t>(image.size()));
        image.insert(image.end(), translation.c_str(), translation.c_str() + translation.size() + 1);
    }
    return image;
}

// Running programs have the old file mapped, and keep it. Like a compiled program, the new one takes its
// place whoever has made it, and nobody else may write it.
static bool nls_write_file(const std::string& path, const std::string& table,
                           const std::vector<std::uint8_t>& image) {
    // Has to stand before new_file, as a mask counts when a file is created. The 0755 takes the
    // right to write from group and others: 0664 becomes 0644.
    const narrower_mask mask(mode_of_copy(table, path) & 0755);
    new_file file(path);
    file_rights replaced;
    if (!file ||
        (read_rights(path, replaced) && !give_rights_of_program(replaced, path, table, file.descriptor())))
        std::printf("Can't create '%s' (errno=%d)\n", path.c_str(), errno);
    else if (!write_all(file.descriptor(), text_view(image.data(), static_cast<int>(image.size()))) ||
             !file.put_in_place())
        std::printf("Error writing to '%s' (errno=%d)\n", path.c_str(), errno);
    else
        return true;
    return false;
}

static void report_format(const table_file& file) {
    std::printf("Not the correct operation table format - '%s'\n", file.path.c_str());
}

// A read error is enough to refuse the file, even if the bytes that did arrive look like a table.
// has_code comes before the version, which can only be read from a complete header.
static bool is_usable(const table_file& file) {
    if (file.open_error != 0)
        std::printf("Can't open '%s' (errno=%d)\n", file.path.c_str(), file.open_error);
    else if (file.read_error != 0)
        std::printf("Error reading '%s' (errno=%d)\n", file.path.c_str(), file.read_error);
    else if (!file.has_code())
        report_format(file);
    else if (!file.has_known_version())
        std::printf("Operations table version incorrect - '%s'\n", file.path.c_str());
    else
        return true;
    return false;
}

namespace {

// From best to worst, as main keeps the greatest: one program left out marks the whole run, and
// must_end stops it.
enum class outcome { written, left_out, must_end };

}  // namespace

static outcome nls_compile(const char* program) {
    const table_file file(program);
    if (!is_usable(file)) return outcome::left_out;
    try {
        const table_view table = file.view();
        // Comes before translate, whose calls of map_language are meant for this program.
        lang_set_sys_prog(table.text(table.header(op_header::h_sysname)), file.path);
        const std::string path = nls_file_name(file.path, environment_text("ZORLANGUAGE"));
        // translate runs before nls_write_file is entered, as its result is an argument. A bad
        // link therefore leaves the language file untouched, and only this program is left out.
        return nls_write_file(path, system_name(file.file.get()), translate(table)) ? outcome::written
                                                                                    : outcome::must_end;
    } catch (const bad_table_link&) {
        report_format(file);
        return outcome::left_out;
    }
}

int main(int argc, char** argv) {
    fill_standard_files();
    print_plainly();
    _batched = 1;
    zor_ctrl();
    zor_user();
    db_install_hooks();
    if (open_language() <= 0) {
        std::puts(
            "Language mapping not set up (correctly).\nEnsure the ZORLANGDIR and ZORLANGUAGE environments "
            "are set");
        return 1;
    }
    int next = 1;
    for (; next < argc && argv[next][0] == '-'; ++next) {
        const std::string_view letters = argv[next];
        if (letters.find_first_of("xX") != letters.npos) listed = listing::all;
        // Letters may share an argument or come in any order: the max keeps a later v from
        // lowering what x has set.
        if (letters.find_first_of("vV") != letters.npos) listed = std::max(listed, listing::translated);
    }
    // Names are needed when texts are listed or when messages could belong to more than one
    // program.
    const bool shows_names = listed != listing::nothing || argc - next > 1;
    outcome worst = outcome::written;
    for (; next < argc && worst != outcome::must_end; ++next) {
        if (shows_names) std::printf("%s:\n", argv[next]);
        worst = std::max(worst, nls_compile(argv[next]));
    }
    close_language();
    // The status is 1 as soon as one program was left out, even if the others were written.
    return io_terminate(worst == outcome::written ? 0 : 1);
}
