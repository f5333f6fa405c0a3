// Which programs use which objects, for every dictionary that describes one of them.
#include <algorithm>

#include "compiler/compiler.h"
#include "compiler/driver.h"
#include "dbaccess/dbaccess.h"
#include "dbaccess/dictionary/dictionary.h"
#include "lib/text.h"

namespace {

// The PR record starts with a 24-byte text key, the name in bytes 0 to 9 and the system in 10 to
// 23, so the number follows directly at offset 24.
struct program_relation {
    static constexpr int name_length = 10, system_length = 14;
    static constexpr be16_at prog_id{24};
};
struct program_object {
    static constexpr be16_at prog_id{0}, obj_id{2}, prog_flags{4};
};
constexpr int highest_program = 0x7FFF, most_attempts = 6;

}  // namespace

// Without a slash find_last_of gives npos, and adding 1 wraps it to 0, so the whole name is kept.
// Programs of one system whose names agree in their first ten characters share one key.
static std::string program_name() {
    std::string name = filename.substr(filename.find_last_of('/') + 1);
    return remove_ext(name).substr(0, program_relation::name_length);
}

static void set_program_key() {
    put_text({dict.prog_r.data(), program_relation::name_length}, program_name());
    put_text({dict.prog_r.data() + program_relation::name_length, program_relation::system_length},
             std::string_view(cmp_options.sysname).substr(0, program_relation::system_length));
}

// The program's number in a dictionary. New programs count down from the highest number; somebody else may
// take the same one at the same time. 0 when it can't be entered.
static int program_number(int dictionary) {
    set_program_key();
    if (get_pr(dictionary, 1) >= 0) return get(dict.prog_r.data(), program_relation::prog_id);
    int number = highest_program;
    // The walk starts from number 0 and takes the minimum of all numbers met. If the lowest is
    // 32760, the attempts below try 32759 down to 32754; with no entries the first try is 32766.
    put(dict.prog_r.data(), program_relation::prog_id, 0);
    pos_pr(dictionary, 2);
    while (nxt_pr(dictionary) >= 0)
        number = std::min(number, int{get(dict.prog_r.data(), program_relation::prog_id)});
    for (int attempt = 0; attempt < most_attempts; attempt++) {
        // Reading records has overwritten prog_r with other programs' entries, so the name and
        // system must be set again before each insertion.
        set_program_key();
        put(dict.prog_r.data(), program_relation::prog_id, --number);
        if (ins_pr(dictionary, 1) >= 0) return number;
    }
    show_report(text_format("Can't insert PR rec into '%s'", dictname[dictionary].c_str()));
    return 0;
}

// Starts at the program's number with object 0 and deletes until another number turns up. Without
// that test the loop would go on into the entries of other programs.
static void forget_objects(int dictionary, int program) {
    dict.po_r.fill(0);
    put(dict.po_r.data(), program_object::prog_id, program);
    pos_po(dictionary, 1);
    while (nxt_po(dictionary) >= 0 && get(dict.po_r.data(), program_object::prog_id) == program)
        del_po(dictionary);
}

// Packs the object's access flags into the bits stored in the PO record: locks and updates
// together give 0x02 | 0x08 = 0x0A.
static int usage_of(code_link object) {
    const int flags = get_code(object, object_rec::o_flags);
    int usage = 0;
    if (flags & object_rec::open_lock) usage |= 0x01;
    if (flags & object_rec::locks) usage |= 0x02;
    if (flags & object_rec::inserts) usage |= 0x04;
    if (flags & object_rec::updates) usage |= 0x08;
    if (flags & object_rec::deletes) usage |= 0x10;
    return usage;
}

static bool enter_object(int dictionary, int program, code_link object) {
    auto set_key = [&] {
        put(dict.po_r.data(), program_object::prog_id, program);
        put(dict.po_r.data(), program_object::obj_id, get_code(object, object_rec::o_id));
    };
    const int usage = usage_of(object);
    set_key();
    put(dict.po_r.data(), program_object::prog_flags, usage);
    if (ins_po(dictionary, 1) >= 0) return true;
    // The insertion fails when the program already has an entry for this object. The stored entry
    // is then read and the new bits are merged into it, so 0x02 stored and 0x08 new become 0x0A.
    set_key();
    if (get_po(dictionary, 1) >= 0) {
        put(dict.po_r.data(), program_object::prog_flags,
            get(dict.po_r.data(), program_object::prog_flags) | usage);
        if (upd_po(dictionary, 1) >= 0) return true;
    }
    show_report(
        text_format("Error writing PO entry in '%s' (%s)", dictname[dictionary].c_str(), err_desc(-1)));
    return false;
}

static bool register_in(int dictionary) {
    const int program = program_number(dictionary);
    if (program == 0) return false;
    // Old entries go first, so that objects the program has stopped using don't stay registered.
    forget_objects(dictionary, program);
    for (const code_link object : code_list(get_code(0, op_header::h_objects), object_rec::o_next))
        if (static_cast<std::int16_t>(get_code(object, object_rec::o_dictno)) == dictionary &&
            !enter_object(dictionary, program, object))
            return false;
    return true;
}

void register_program() {
    // The loop's condition does the work; the first dictionary that fails ends the registration
    // for those after it.
    if (cmp_options.prog_object)
        for (int dictionary = 0; dictionary < num_dicts && register_in(dictionary); dictionary++) {
        }
    // How the program accesses its objects is of no concern to whoever runs it.
    constexpr int kept = object_rec::used_fields_only | object_rec::fields_complete | object_rec::no_joins |
                         object_rec::no_rowid;
    // This has to come after the registration, because usage_of reads the same flags. It is done
    // whether or not the program was registered.
    for (const code_link object : code_list(get_code(0, op_header::h_objects), object_rec::o_next))
        put_code(object, object_rec::o_flags, get_code(object, object_rec::o_flags) & kept);
}
