#include "dbaccess/object_info.h"

#include <gtest/gtest.h>

#include "dbaccess/dbaccess.h"
#include "dbaccess/layouts.h"
#include "lib/table/table_view.h"

namespace {

// A compiled program with one object of two fields and one key.
class compiled_object : public testing::Test {
  protected:
    std::vector<std::uint8_t> code = std::vector<std::uint8_t>(op_header::size);
    std::uint32_t object = 0, name = 0, amount = 0, second_join = 0;

    std::uint32_t add(int size) {
        code.resize(code.size() + size);
        return static_cast<std::uint32_t>(code.size() - size);
    }
    std::uint32_t add_text(std::string_view text) {
        const std::uint32_t at = add(static_cast<int>(text.size()) + 1);
        std::copy(text.begin(), text.end(), code.begin() + at);
        return at;
    }
    template <typename Field>
    void set(std::uint32_t record, Field field, auto value) {
        put(&code[record], field, value);
    }
    std::uint32_t add_field(const char* text, field_desc desc, int size, column_type type, int occurs) {
        const std::uint32_t label = add_text(text), field = add(field_rec::size);
        set(field, field_rec::f_name, label);
        set(field, field_rec::f_desc, desc);
        set(field, field_rec::f_size, size);
        set(field, field_rec::f_type, type);
        set(field, field_rec::f_occurs, occurs);
        return field;
    }
    std::uint32_t add_join(std::uint32_t field, int offset, std::uint32_t next) {
        const std::uint32_t join = add(fldobj_rec::size);
        set(join, fldobj_rec::fo_object, object);
        set(join, fldobj_rec::fo_field, field);
        set(join, fldobj_rec::fo_offs, offset);
        set(join, fldobj_rec::fo_fldobj, next);
        return join;
    }
    void SetUp() override {
        name = add_field("name", 10, 10, column_type::alpha, 1);
        amount = add_field("amount", make_desc(fd_binary | fd_signed, 9, 2), 4, column_type::numeric, 3);
        const std::uint32_t label = add_text("orders"), file = add_text("data/orders"),
                            part = add(key_part_rec::size), key = add(key_rec::size);
        object = add(object_rec::size);
        second_join = add_join(amount, 10, 0);
        set(part, key_part_rec::field, name);
        set(part, key_part_rec::descending, 1);
        set(key, key_rec::number, 1);
        set(key, key_rec::flags, key_rec::unique);
        set(key, key_rec::parts, part);
        set(object, object_rec::o_name, label);
        set(object, object_rec::o_file, file);
        set(object, object_rec::o_fldobj, add_join(name, 0, second_join));
        set(object, object_rec::o_keylist, key);
        set(object, object_rec::o_recsize, 22);
        set(object, object_rec::o_filtype, 'I');
        set(object, object_rec::o_version, '2');
        set(object, object_rec::o_flags, object_rec::used_fields_only);
        set(0, op_header::h_objects, object);
        set(0, op_header::h_nobjects, 1);
    }
};

}  // namespace

TEST_F(compiled_object, becomes_a_layout_and_a_state) {
    const table_view table{code.data(), static_cast<std::uint32_t>(code.size())};
    db_program program;
    program.table = &table;
    load_objects(program);
    const object_info& orders = program.object(object);
    EXPECT_EQ(orders.layout.name, "orders");
    EXPECT_EQ(vername(orders), "data/orders2");
    EXPECT_EQ(orders.o_flags, 0xC002u);  // nothing is written to it: opened read-only
    ASSERT_EQ(orders.layout.fields.size(), 2u);
    EXPECT_EQ(rec_offs(orders, amount), 10);
    EXPECT_EQ(orders.layout.fields[1].width(), 12);
    const auto keys = make_kdesc(orders);
    ASSERT_EQ(keys.size(), 1u);
    EXPECT_EQ(keys[0].flags, 0);
    EXPECT_EQ(keys[0].part[0].length, 10);
    EXPECT_EQ(keys[0].part[0].type, CHARTYPE | ISDESC);

    set(second_join, fldobj_rec::fo_offs, 11);  // runs out of the record
    EXPECT_THROW(load_objects(program), bad_table_link);
}
