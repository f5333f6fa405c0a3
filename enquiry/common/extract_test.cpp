/*
 * Builds a small extract in memory, checks its bytes at fixed places, and reads it back whole, cut
 * short and damaged. `sample` supplies the bytes and `open_bytes` passes them through a real file,
 * because the reader takes a path.
 */
#include "enquiry/common/extract.h"

#include <gtest/gtest.h>

#include <functional>

#include "lib/values/value_stack.h"

using bytes = std::vector<std::uint8_t>;
// `second` is where the second descriptor starts: 12 + 160 = 172.
constexpr int record_length = 10, second = xtr_header::size + xtr_descriptor::size;

static bytes sample() {
    const xtr_column columns[] = {
        {.name = "a_name_of_just_thirty_letters_", .desc = 4, .length = 4, .drill = std::string(80, 'd')},
        {.name = "qty",
         .occurs = 3,
         .desc = binary_desc(4),
         .length = 2,
         .type = column_type::numeric,
         .dtype = column_type::money,
         .offset = 4}};
    bytes file = xtr_heading(columns, record_length);
    // Two records of 10 bytes: four letters for the first column, then three values of two bytes
    // for qty.
    for (const char c : std::string_view("ABCD112233EFGH445566"))
        file.push_back(static_cast<std::uint8_t>(c));
    return file;
}

static xtr_fault open_bytes(xtr_reader& reader, const bytes& content) {
    std::string name;
    const file_descriptor file = open_work_file(name);
    write_all(file.get(), text_view(content.data(), static_cast<int>(content.size())));
    // Opening this path gives the reader a descriptor of its own that starts at the beginning. It
    // can go on reading records after `file` is closed on return.
    const xtr_fault fault = reader.open("/proc/self/fd/" + std::to_string(file.get()));
    return fault != xtr_fault::none ? fault : reader.read_columns();
}

TEST(extract, has_its_documented_bytes_and_is_read_back) {
    bytes file = sample();
    EXPECT_EQ(bytes(&file[0], &file[12]), (bytes{0x23, 0x45, 0, 2, 0, 0, 0, 0, 0, 10, 0, 0}));
    // From `occurs` on: 3 occurrences, the descriptor, length 2, the two type letters, and the
    // title, which was left empty and so holds the name.
    EXPECT_EQ(bytes(&file[172 + 30], &file[172 + 42]),
              (bytes{0, 3, 0x20, 0x80, 0, 2, 'N', '1', 'q', 't', 'y', 0}));
    EXPECT_EQ(file[172 + 159], 4);

    for (const bool cut : {false, true}) {
        // Without its last byte the second record has 9 bytes, so it isn't handed out and `failed`
        // tells of it.
        if (cut) file.pop_back();
        xtr_reader reader;
        ASSERT_EQ(open_bytes(reader, file), xtr_fault::none);
        EXPECT_EQ(reader.columns()[0].name, "a_name_of_just_thirty_letters_");
        EXPECT_EQ(reader.columns()[0].title, reader.columns()[0].name);
        EXPECT_EQ(reader.columns()[0].drill, std::string(80, 'd'));
        std::string records;
        while (const std::uint8_t* record = reader.next()) records += text_view(record, record_length);
        EXPECT_EQ(records, cut ? "ABCD112233" : "ABCD112233EFGH445566");
        EXPECT_EQ(reader.failed(), cut);
    }
}

TEST(extract, a_damaged_one_is_refused) {
    // A count of 3 asks for another 160 bytes where just the 20 of the records are left. Offset 5
    // gives 5 + 3 * 2 = 11, beyond the record of 10. The changed descriptor no longer agrees with
    // length 2.
    const std::pair<std::function<void(bytes&)>, xtr_fault> cases[] = {
        {[](bytes& file) { file.resize(11); }, xtr_fault::short_header},
        {[](bytes& file) { file[1] = 0; }, xtr_fault::wrong_magic},
        {[](bytes& file) { file[3] = 3; }, xtr_fault::short_column},
        {[](bytes& file) { file[second + xtr_descriptor::offset + 1] = 5; }, xtr_fault::bad_column},
        {[](bytes& file) { file[second + xtr_descriptor::offset] = 0xFF; }, xtr_fault::bad_column},
        {[](bytes& file) { file[second + xtr_descriptor::desc] = 0x21; }, xtr_fault::bad_column},
    };
    for (const auto& [damage, fault] : cases) {
        bytes file = sample();
        damage(file);
        xtr_reader reader;
        EXPECT_EQ(open_bytes(reader, file), fault);
    }
}
