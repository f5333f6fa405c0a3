// The translations of a program's texts, made for one compiled table.
#include <cerrno>
#include <cstring>

#include "display/display.h"
#include "lib/program_hooks.h"
#include "lib/table/nls_format.h"
#include "runtime/program/runtime_texts.h"
#include "runtime/program/table_loader.h"
#include "runtime/program/text_items.h"

// Lays a translation over the texts of the current program. `load_nls` checks the file against the
// table in use and attaches its image to `prg->language`. From then on `ti_p` looks there first,
// and falls back to the table's own text where the translation has no usable entry.
std::string zor_language;

static int refuse_file(const std::string& why) {
    message("%s", why.c_str());
    ackmsg();
    return -1;
}

// Returns 0 if a translation is attached, also by an earlier call, else -1. `prg->language` is set
// after the last check, so a refused file leaves the program's own texts in use.
int load_nls() {
    if (prg->language) return 0;
    const std::string name = nls_file_name(prg->path, zor_language);
    const std::shared_ptr<table_image> file = read_image(name);
    // A file that is absent or closed to the user is passed over without a message.
    if (!file) return errno == ENOENT || errno == EACCES ? -1 : refuse_file("Error reading NLS file");
    // The size is tested first, so the header isn't read from a shorter file.
    const_bytes bytes = file->bytes;
    if (bytes.size() < nls_file::size || get(bytes.data(), nls_file::magic) != nls_file::right_magic)
        return refuse_file("Not the correct NLS file format - '" + name + "'");
    if (get(bytes.data(), nls_file::table_time) != get(head, op_header::h_time))
        return refuse_file(text_of(runtime_text::language_file_outdated));
    // Equal counts and a slot table that ends inside the file let `translation` index with any
    // item that `ti_p` accepts.
    const std::size_t count = get(bytes.data(), nls_file::text_count);
    if (count != get(head, op_header::h_ntext) ||
        get(bytes.data(), nls_file::slots) + nls_file::slot_size * count > bytes.size())
        return refuse_file(text_of(runtime_text::language_file_inconsistent));
    prg->language = file;
    return 0;
}

static const std::uint8_t* translation(int item, std::uint16_t& length) {
    const const_bytes bytes = prg->language->bytes;
    const std::uint32_t place =
        get_be24(bytes.data() + get(bytes.data(), nls_file::slots) + nls_file::slot_size * item);
    if (place == 0 || place >= bytes.size()) return nullptr;
    // A page of zeros behind the file ends a text that has no end of its own.
    const std::uint8_t* const text = bytes.data() + place;
    length = static_cast<std::uint16_t>(strnlen(reinterpret_cast<const char*>(text), 0xFFFF));
    return text;
}

const std::uint8_t* ti_p(int item, std::uint16_t& length) {
    // With `h_ntext` 10 the valid items are 1 to 9.
    if (item < 1 || item >= get(head, op_header::h_ntext))
        miscerror("Internal error: illegal text item number");
    if (prg->language)
        if (const std::uint8_t* const text = translation(item, length)) return text;
    const std::uint8_t* const entry = table_at(get(head, op_header::h_text) + text_item::size * item);
    // A stored length of 0 leaves `length` as it was, so the caller must set it beforehand.
    if (const int stored = get(entry, text_item::length)) length = static_cast<std::uint16_t>(stored);
    return table_at(get(entry, text_item::text));
}
