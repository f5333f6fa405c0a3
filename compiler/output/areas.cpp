// The two areas of the table being compiled, and the table of its translatable texts.
#include <algorithm>
#include <vector>

#include "compiler/output/emission.h"
#include "language/compile_messages.h"

// Hands out space in two fixed arrays from front to back and builds the compiled table in them.
// Blocks are known by their offset, which stays valid because nothing moves; they come zeroed and
// are given back only by setting the break to an earlier place. Records in the code area are
// chained through links in which 0 means none, and the list functions change such chains in place.
// Translatable texts have a growing table of numbered entries that refer to text in the code area.
std::uint8_t code_area[code_area_size];
std::uint8_t data_area[data_area_size];

static std::uint32_t code_break, data_break;  // the next free byte

std::string_view code_text(code_link link) {
    if (link == 0) return {};
    return reinterpret_cast<const char*>(code_at(link));
}

std::uint32_t code_length() {
    return code_break;
}

std::uint32_t data_length() {
    return data_break;
}

code_link getbss(std::uint32_t bytes) {
    // The break never passes the end of the area, so this subtraction can't wrap, while a sum with
    // a huge size could.
    if (bytes > code_area_size - code_break) abort_msg("Exceeded maximum operations table limit");
    code_link block = code_break;
    // Needed for each block, because setbss leaves old bytes behind the break. New records rely on
    // it for their 0 links.
    std::fill_n(code_area + block, bytes, std::uint8_t{0});
    code_break += bytes;
    return block;
}

code_link putlit(const_bytes bytes) {
    code_link block = getbss(static_cast<std::uint32_t>(bytes.size()));
    std::copy(bytes.begin(), bytes.end(), code_area + block);
    return block;
}

static const_bytes bytes_of(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

code_link putlit(std::string_view text) {
    return putlit(bytes_of(text));
}

code_link putstr(std::string_view text) {
    code_link block = putlit(text);
    // This zeroed byte is the NUL. It has to follow the text directly, so nothing may be allocated
    // between the two calls.
    getbss(1);
    return block;
}

void setbss(code_link new_break) {
    if (new_break > code_break) abort_msg("setbss - new break more than old break");
    code_break = new_break;
}

data_offset dgetbss(std::uint32_t bytes) {
    std::uint32_t block = data_break;
    // Even sizes start at a multiple of 4, odd ones at the break itself. With the break at 5, 4
    // bytes go to 8 and 3 bytes go to 5.
    if (bytes % 2 == 0) block = (block + 3) & ~3u;
    // Rounding up can carry the block beyond the area, where the subtraction would wrap; hence the
    // first test.
    if (block > data_area_size || bytes > data_area_size - block)
        abort_msg("Can't allocate sufficient data space");
    // Starts at the old break, so that the gap before an aligned block is zero too.
    std::fill(data_area + data_break, data_area + block + bytes, std::uint8_t{0});
    data_break = block + bytes;
    return block;
}

data_offset dputlit(const_bytes bytes) {
    data_offset block = dgetbss(static_cast<std::uint32_t>(bytes.size()));
    std::copy(bytes.begin(), bytes.end(), data_area + block);
    return block;
}

data_offset dputstr(std::string_view text) {
    data_offset block = dgetbss(static_cast<std::uint32_t>(text.size()) + 1);
    std::copy(text.begin(), text.end(), data_area + block);
    return block;
}

void dsetbss(data_offset new_break) {
    if (new_break > data_break) abort_msg("dsetbss - new break more than old break");
    data_break = new_break;
}

// The record's own link should be 0, as in a new block; otherwise what it links to joins the list
// as well.
void append_record(std::uint8_t* head, be24_at next, code_link record) {
    std::uint8_t* place = head;
    while (code_link link = get_be24(place)) place = code_at(link, next);
    put_be24(place, record);
}

void prepend_record(std::uint8_t* head, be24_at next, code_link record) {
    put_code(record, next, get_be24(head));
    put_be24(head, record);
}

static code_link new_list_entry(code_link item) {
    const code_link entry = getbss(list_rec::size);
    put_code(entry, list_rec::item, item);
    return entry;
}

code_link append_item(std::uint8_t* head, code_link item) {
    const code_link entry = new_list_entry(item);
    append_record(head, list_rec::next, entry);
    return entry;
}

code_link prepend_item(std::uint8_t* head, code_link item) {
    const code_link entry = new_list_entry(item);
    prepend_record(head, list_rec::next, entry);
    return entry;
}

// The record must be in the list, as the walk stops only at the link to it.
void remove_record(std::uint8_t* head, be24_at next, code_link record) {
    std::uint8_t* place = head;
    while (get_be24(place) != record) place = code_at(get_be24(place), next);
    put_be24(place, get_code(record, next));
    put_code(record, next, 0);
}

std::vector<code_link> code_list(code_link first, be24_at next) {
    std::vector<code_link> records;
    for (code_link record = first; record != 0; record = get_code(record, next)) records.push_back(record);
    return records;
}

// --- translatable texts ---

constexpr int most_texts = 65534;
static std::vector<std::uint8_t> texts(text_item::size);  // entry 0 is never used

int ti_count() {
    return static_cast<int>(texts.size() / text_item::size) - 1;
}

void ti_reset(int count) {
    texts.resize((count + 1) * text_item::size);
}

const_bytes ti_table() {
    return texts;
}

int ti_put_item(code_link text, char type, int length) {
    int number = ti_count() + 1;
    if (number > most_texts) abort_msg("Too many entries in text item table");
    // Measured up to the NUL, so a text passed without a length has to end with one.
    if (length <= 0) length = static_cast<int>(code_text(text).size());
    // This can move the entries, so the pointer is fetched afterwards.
    texts.resize(texts.size() + text_item::size);
    std::uint8_t* item = texts.data() + number * text_item::size;
    put(item, text_item::type, static_cast<std::uint8_t>(type));
    // A length of 255 is kept, 256 becomes 0.
    put(item, text_item::length, length > 255 ? 0 : length);
    put(item, text_item::text, text);
    return number;
}

int ti_putstr(std::string_view text, char type) {
    return ti_put_item(putstr(text), type);
}

code_link ti_str_offs(int number) {
    return get(texts.data() + number * text_item::size, text_item::text);
}

// Rewrites the operation where it stands, so links to it stay good.
code_link ti_conv_op(code_link operation, char type) {
    code_link text = get_code(operation, op_literal_operands::literal);
    int length = get_code(operation, op_literal_operands::desc);
    // The length of a long text is not kept, so its reader needs the NUL that literals lack.
    if (length > 255) text = putstr({reinterpret_cast<const char*>(code_at(text)), std::size_t(length)});
    int number = ti_put_item(text, type, length);
    put_code(operation, op_record::code, op_push_text);
    put_code(operation, op_literal_operands::literal, 0);
    put_code(operation, op_text_operands::number, number);
    return operation;
}
