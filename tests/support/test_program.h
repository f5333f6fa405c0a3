// For the tests of the record layer: programs whose objects are described in place, in a directory of their
// own, and second processes that take turns with the test.
#pragma once

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <string>

#include "dbaccess/dbaccess.h"
#include "dbaccess/log/trans_log.h"
#include "dbaccess/remote/server_link.h"
#include "dbaccess/system_files.h"
#include "lib/program_hooks.h"
#include "lib/scoped_value.h"
#include "lib/site/settings.h"
#include "lib/table/table_view.h"
#include "lib/values/stored_values.h"

// Errors that end a program end the statement that caused them.
struct program_ended {
    std::string text;
};

// Throws so that the failing call unwinds to the test. Only the operation's name is kept: a test
// can tell what failed, but not on which object.
inline void throw_ioerror(std::string_view operation, const object_info*, int, bool) {
    throw program_ended{std::string(operation)};
}
inline void throw_text(const std::string& text) {
    throw program_ended{text};
}

class temporary_directory {
  public:
    // The old working directory is saved first, as the destructor goes back to it. mkdtemp
    // replaces the X's in place, so it needs a string that can be written to.
    temporary_directory() : before(std::filesystem::current_path()) {
        std::string name = "/tmp/dbtest.XXXXXX";
        path = mkdtemp(name.data());
        std::filesystem::current_path(path);
    }
    // Leaves the directory before deleting it, as the process would otherwise stand in a directory
    // that no longer exists. Files must be closed by then; record_layer does that in TearDown,
    // which runs before its members are destroyed.
    ~temporary_directory() {
        std::filesystem::current_path(before);
        std::filesystem::remove_all(path);
    }
    temporary_directory(const temporary_directory&) = delete;
    temporary_directory& operator=(const temporary_directory&) = delete;

  private:
    std::filesystem::path before, path;
};

// customers: an id of 4 characters (unique key), a name of 10, an amount; the second key is the name.
enum customer_field { id_field = 1, name_field, amount_field };

struct test_program : db_program {
    // Room for four objects, since describe gives the object with number n the record at n *
    // io_max_record. A program may therefore name at most four files.
    std::vector<std::uint8_t> buffers = std::vector<std::uint8_t>(4 * io_max_record);
    // The first 8 bytes stay unused, so that no list entry ever has offset 0, which marks the end
    // of a list.
    std::vector<std::uint8_t> code = std::vector<std::uint8_t>(8);  // field lists
    table_view view;

    explicit test_program(std::vector<std::string> files) {
        data = buffers.data();
        objects = std::vector<object_info>(files.size());
        for (std::size_t i = 0; i < files.size(); ++i) describe(objects[i], files[i], static_cast<int>(i));
        // Other code finds the program by its address from here on, which is why it can't be
        // copied. The first living program becomes the current one; when that one goes, db_current
        // is null until another is constructed or a test sets it.
        db_programs.push_back(this);
        if (!db_current) db_current = this;
    }
    ~test_program() {
        std::erase(db_programs, this);
        if (db_current == this) db_current = nullptr;
    }
    test_program(const test_program&) = delete;
    test_program& operator=(const test_program&) = delete;

    void describe(object_info& object, const std::string& file, int number) {
        gen_object head{"customers", 'I', 0};
        gen_field fields[] = {{"id", 4, column_type::alpha},
                              {"name", 10, column_type::alpha},
                              {"amount", make_desc(fd_binary | fd_signed, 9, 0), column_type::numeric}};
        const gen_key keys[] = {{.parts = {{{"id"}}}}, {.parts = {{{"name"}}}, .flags = gen_key_dups}};
        object.layout = *gen_ob(file, head, fields, keys);
        object.layout.record = static_cast<std::uint32_t>(number * io_max_record);
        object.program = this;
    }

    // A compiled field list.
    std::uint32_t list(std::initializer_list<customer_field> fields, int flags = listed_for_update) {
        // Works from the last field to the first, because each entry holds the offset of its
        // successor. As the first call, list({id_field, name_field}) puts the name at 8 with next
        // 0, then the id at 8 + size with next 8, and returns 8 + size.
        std::uint32_t first = 0;
        for (auto field = std::rbegin(fields); field != std::rend(fields); ++field) {
            const auto at = static_cast<std::uint32_t>(code.size());
            code.resize(code.size() + field_use_rec::size);
            put(&code[at], field_use_rec::next, first);
            put(&code[at], field_use_rec::field, *field);
            put(&code[at], field_use_rec::kind, flags);
            first = at;
        }
        // The resize above may have moved the bytes, so the view gets the new address at each
        // call. Earlier lists stay valid because they are known by offset.
        view.code = code.data();
        view.code_length = static_cast<std::uint32_t>(code.size());
        table = &view;
        return first;
    }
};

// Blanks the whole field before copying, so a shorter text leaves nothing of the old one behind.
// The text may be at most as long as the field.
inline void set_text(object_info& object, customer_field field, std::string_view text) {
    const object_field& place = *object.layout.find(field);
    std::memset(object.record() + place.offset, ' ', place.size);
    std::memcpy(object.record() + place.offset, text.data(), text.size());
}
inline void set_amount(object_info& object, double amount) {
    const object_field& place = *object.layout.find(amount_field);
    store_val(amount, place.desc, object.record() + place.offset);
}
// Sets all three fields: with the id alone, the name becomes blank and the amount 0, whatever the
// record held before.
inline void set_customer(object_info& object, std::string_view id, std::string_view name = "",
                         double amount = 0) {
    set_text(object, id_field, id);
    set_text(object, name_field, name);
    set_amount(object, amount);
}
// Relies on the id being the first field in describe. Trailing blanks are kept, unlike in name_of.
inline std::string id_of(const object_info& object) {
    return {reinterpret_cast<const char*>(object.record()), 4};
}
// The name follows the 4 characters of the id. For a blank name the search gives npos, and npos +
// 1 is 0, so the result is empty.
inline std::string name_of(const object_info& object) {
    const std::string text(reinterpret_cast<const char*>(object.record()) + 4, 10);
    return text.substr(0, text.find_last_not_of(' ') + 1);
}
inline double amount_of(const object_info& object) {
    const object_field& place = *object.layout.find(amount_field);
    double amount = 0;
    get_val(object.record() + place.offset, place.desc, amount);
    return amount;
}
inline int read_customer(object_info& object, std::string_view id, std::uint32_t options = 0) {
    set_text(object, id_field, id);
    return readkey(object, options);
}

// A second process. Both sides call `turn` to hand over and wait until they are handed back.
class other_process {
  public:
    // The pipes must exist before the fork, so that both sides have them. The child does no work
    // until the first turn is given. It leaves by _exit, which runs no destructors: otherwise its
    // copy of the test's temporary_directory would delete the files that the parent still uses.
    explicit other_process(const std::function<void(other_process&)>& work) {
        if (pipe(to_child) != 0 || pipe(to_parent) != 0) std::abort();
        child = fork();
        if (child != 0) return;
        in = to_child[0];
        out = to_parent[1];
        wait_turn();
        work(*this);
        _exit(testing::Test::HasFailure() ? 1 : 0);
    }
    ~other_process() {
        if (child > 0) finish();
    }
    other_process(const other_process&) = delete;
    other_process& operator=(const other_process&) = delete;

    void turn() {
        give_turn();
        wait_turn();
    }
    // One byte is one turn. It stays in the pipe until it is read, so the giver can go on even if
    // the other side isn't waiting yet.
    void give_turn() {
        if (write(child > 0 ? to_child[1] : out, "x", 1) != 1) std::abort();
    }
    void wait_turn() {
        char c;
        if (read(child > 0 ? to_parent[0] : in, &c, 1) != 1) std::abort();
    }
    // Lets the other process go on to its end, which must be a good one.
    void finish() {
        // This is the last turn the child gets, so its work must not wait for another one. The
        // status is 0 only after a normal exit with 0; a failed expectation in the child or a
        // signal makes it something else.
        give_turn();
        int status = 0;
        waitpid(child, &status, 0);
        child = -1;
        EXPECT_EQ(status, 0) << "the second process failed";
    }
    // Above 0 in the test, 0 in the second process, and -1 once finish has collected it. The sign
    // also selects the pipe ends that each side uses.
    pid_t child = -1;

  private:
    int to_child[2], to_parent[2], in = -1, out = -1;
};

class record_layer : public testing::Test {
  protected:
    temporary_directory directory;
    const scoped_value<program_hooks> own_hooks{hooks};  // what a test sets goes with it

    void SetUp() override {
        hooks.ioerror = throw_ioerror;
        hooks.miscerror = throw_text;
        hooks.execerror = throw_text;
        use_network = 0;
        _rollback_allowed = true;
        _batched = 1;
        zor_db();  // there is none in this folder yet
    }
    // All tests of the program share these globals, so an open file, a lock or a transaction would
    // otherwise reach the next test.
    void TearDown() override {
        trans_flag = 0;
        _db_locked = 0;
        io_cisam({.op = io_op::close_all});
        _trans_def.reset();
    }

    // Makes an empty file of customers for the object.
    static void create(object_info& object) { ASSERT_EQ(open_file_ex(object, std::nullopt, open_create), 0); }
    // The name is made from the id: "0001" gets "N0001" and the amount 0. A failed insert ends
    // this function but not the test that called it.
    static void fill(object_info& object, std::initializer_list<const char*> ids) {
        for (const char* id : ids) {
            set_customer(object, id, std::string("N") + id);
            ASSERT_EQ(insert(object, 0), 0) << err_desc(-1);
        }
    }
    static void use_log(const std::string& path) {
        // Creates the file empty and closes it at once, before new_trans_def gets its path.
        std::ofstream{path};
        _trans_def = new_trans_def(path);
    }
};
