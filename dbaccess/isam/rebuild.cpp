// Making indexes from the records: all values are sorted, then the trees are written from left to right.
#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <new>
#include <span>
#include <vector>

#include "dbaccess/isam/check.h"
#include "dbaccess/isam/files.h"
#include "dbaccess/isam/tree.h"

namespace {

struct sorted_record {
    std::uint64_t piece;  // of its value
    std::uint32_t number;
};

}  // namespace

static const std::uint8_t* record_of(const isam_file& file, std::uint32_t number) {
    return file.data.bytes + slot_at(file, number);
}

static bool exists(const isam_file& file, std::uint32_t number) {
    return record_of(file, number)[file.record_length] == record_exists;
}

namespace {

// Eight bytes after the other decide. They are copied before they are compared: others may write the records
// meanwhile, and a sort whose values change leaves its array.
struct value_sort {
    isam_file& file;
    const index_key& key;
    std::size_t comparisons = 0;

    void sort(std::span<sorted_record> records, std::size_t from) {
        take_pieces(records, from);
        std::ranges::sort(records, [this](const sorted_record& x, const sorted_record& y) {
            if (++comparisons % (1 << 20) == 0) control_go_on(file.control);
            return x.piece != y.piece ? x.piece < y.piece : x.number < y.number;
        });
        if (from + piece_size >= static_cast<std::size_t>(key.length)) return;
        for (std::size_t begin = 0, end; begin < records.size(); begin = end) {
            for (end = begin + 1; end < records.size() && records[end].piece == records[begin].piece;) ++end;
            if (end - begin > 1) sort(records.subspan(begin, end - begin), from + piece_size);
        }
    }

  private:
    static constexpr std::size_t piece_size = sizeof(sorted_record::piece);

    void take_pieces(std::span<sorted_record> records, std::size_t from) {
        std::array<std::uint8_t, sizeof(tree_entry) + piece_size> value{};
        for (sorted_record& record : records) {
            if (++comparisons % 65536 == 0) control_go_on(file.control);
            key_value(key.desc, record_of(file, record.number), value.data());
            record.piece = get_be64(value.data() + from);
        }
    }
};

}  // namespace

static void sort_records(isam_file& file, const index_key* key, std::uint32_t slots,
                         std::vector<sorted_record>& records) {
    for (std::uint32_t number = 1; number <= slots; number++) {
        if (number % 65536 == 0) control_go_on(file.control);
        if (exists(file, number) == (key != nullptr)) records.push_back({0, number});
    }
    if (key != nullptr) value_sort{file, *key}.sort(records, 0);
}

namespace {

// Fills the nodes of all levels at once; a full one is written and named in the level above.
struct tree_writer {
    isam_file& file;
    int key_length;
    std::uint32_t next_page;
    int error = 0;
    std::vector<std::vector<std::uint8_t>> levels = {};

    void add(std::size_t level, const std::uint8_t* entry) {
        int size = entry_size(key_length, static_cast<int>(level)),
            capacity = node_capacity(key_length, static_cast<int>(level));
        if (level == levels.size()) start(level);
        int count = get_be16(levels[level].data() + node_page::count);
        if (count >= std::max(2, capacity * 15 / 16)) {  // some room for what is inserted later
            write(level, true);
            count = 0;
        }
        std::uint8_t* node = levels[level].data();
        std::memcpy(node + node_page::entries + count * size, entry, static_cast<std::size_t>(size));
        put_be16(node + node_page::count, static_cast<std::uint16_t>(count + 1));
    }

    void start(std::size_t level) {
        if (level == levels.size()) levels.emplace_back();
        levels[level].assign(page_size, 0);
        levels[level][0] = node_page::tree_mark;
        levels[level][node_page::level] = static_cast<std::uint8_t>(level);
        put_be16(levels[level].data() + node_page::key_length, static_cast<std::uint16_t>(key_length));
    }

    void write(std::size_t level, bool name_above) {
        std::uint32_t page = next_page++;
        if (error == 0) error = storage_write(file.index, std::size_t{page} * page_size, levels[level]);
        tree_entry first = {};
        std::memcpy(first.data(), levels[level].data() + node_page::entries,
                    static_cast<std::size_t>(key_length) + 4);
        put_be32(first.data() + key_length + 4, page);
        start(level);
        if (name_above) add(level + 1, first.data());
    }

    void finish(built_tree& tree) {
        for (std::size_t level = 0; level < levels.size(); level++) write(level, level + 1 < levels.size());
        tree.levels = static_cast<int>(levels.size());
        tree.root = tree.levels > 0 ? next_page - 1 : 0;
        tree.next_page = next_page;
    }
};

}  // namespace

static int build_tree(isam_file& file, const index_key* key, std::uint32_t slots, std::uint32_t first_page,
                      built_tree& tree) try {
    std::size_t length = key != nullptr ? static_cast<std::size_t>(key->length) : 0;
    tree_writer writer = {file, static_cast<int>(length), first_page};
    tree_entry entry = {}, last = {};
    bool first = true;
    std::vector<sorted_record> records;
    sort_records(file, key, slots, records);
    for (const sorted_record& record : records) {
        if (key != nullptr) key_value(key->desc, record_of(file, record.number), entry.data());
        if (key != nullptr && !(key->desc.flags & ISDUPS) && !first &&
            std::memcmp(entry.data(), last.data(), length) == 0)
            tree.duplicate = record.number;
        first = false;
        put_be32(entry.data() + length, record.number);
        writer.add(0, entry.data());
        last = entry;
        if (record.number % 65536 == 0) control_go_on(file.control);
    }
    writer.finish(tree);
    return writer.error == ENOSPC ? ISERR_NO_SPACE : writer.error;
} catch (const std::bad_alloc&) {  // the caller has the files to itself, and must give them up
    return ENOMEM;
} catch (const work_given_up&) {
    return EINTR;
}

static int write_meta(isam_file& file, const std::uint8_t* meta) {
    return storage_write(file.index, page_size, {meta, meta_page::used});
}

static void put_tree(std::uint8_t* meta, int number, const built_tree& tree) {
    std::uint8_t* place = meta + meta_page::trees + static_cast<std::size_t>(number) * meta_page::tree_size;
    put_be32(place, tree.root);
    put_be32(place + 4, static_cast<std::uint32_t>(tree.levels));
}

// Puts right what stands in front of the trees. The two copies of the key descriptions are never both in
// danger.
static int mend_head(isam_file& file) {
    std::vector<std::uint8_t> pages = first_pages(file);
    for (std::size_t page : {0, 2, 3}) {
        if (head_is_sound(file, page)) continue;
        std::span<const std::uint8_t> right = std::span(pages).subspan(page * page_size, page_size);
        if (int error = storage_write(file.index, page * page_size, right)) return error;
        if (int error = storage_sync(file.index)) return error;
    }
    return 0;
}

int build_key_tree(isam_file& file, const index_key& key, std::uint32_t first_page, built_tree& tree) {
    std::uint32_t slots = get_be32(file.index.bytes + page_size + meta_page::slots);
    if (!covers(file.data, slots * slot_size(file))) return ISERR_FORMAT;
    return build_tree(file, &key, slots, first_page, tree);
}

int rebuild_indexes(isam_file& file) {
    if (!index_has_no_other_readers(file.index, file.data)) return EACCES;
    if (int error = mend_head(file)) return error;
    std::uint8_t meta[meta_page::used] = {};
    storage_refresh(file.data, 0);
    std::uint32_t slots = static_cast<std::uint32_t>(file.data.size / slot_size(file)), records = 0;
    put_be64(meta + meta_page::number, get_be64(file.index.bytes + page_size + meta_page::number) + 1);
    put_be32(meta + meta_page::rebuilding, 1);
    if (int error = write_meta(file, meta)) return error;
    built_tree tree = {0, 0, 4, 0};
    for (int number = 0; number <= static_cast<int>(file.keys.size()); number++) {
        const index_key* key = number == 0 ? nullptr : &file.keys[static_cast<std::size_t>(number) - 1];
        if (int error = build_tree(file, key, slots, tree.next_page, tree)) return error;
        put_tree(meta, number, tree);
    }
    for (std::uint32_t number = 1; number <= slots; number++) records += exists(file, number);
    put_be32(meta + meta_page::pages, tree.next_page);
    put_be32(meta + meta_page::slots, slots);
    put_be32(meta + meta_page::records, records);
    put_be32(meta + meta_page::rebuilding, 0);
    if (int error = write_meta(file, meta)) return error;
    storage_refresh(file.index, 0);
    control_format(file.control);
    vouch_for_indexes(file);
    return 0;
}
