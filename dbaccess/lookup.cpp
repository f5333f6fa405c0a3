// Finds a record by key on a second handle of an object's file, so that the object itself stays where it
// is. Fields are validated this way while they are entered.
#include <cerrno>
#include <cstring>

#include "dbaccess/record_layer.h"
#include "lib/program_hooks.h"
#include "lib/values/value_stack.h"

static io_call lookup_call(object_info& object, io_op op, io_mode mode) {
    return {.op = op,
            .mode = obj_io_mode(object) | mode,
            .handle = object.lookup_fd,
            .record = altrec.data(),
            .length = object.layout.record_size,
            .keys = object.keys,
            .key = object.lookup_index,
            .object = &object.layout};
}

int open_lookup(object_info& object) {
    if (object.lookup_fd >= 0) return 0;
    const std::string path = vername_server(object);
    const io_driver driver = file_type_driver(object);
    rdbms_state(object);
    need_keys(object);
    const bool indexed = object.state == 'I';
    for (int count = indexed ? 0 : 1;;) {
        io_call call = lookup_call(object, io_op::open, mode_read_only);
        call.path = path;
        object.lookup_fd = driver(call);
        if (object.lookup_fd >= 0) break;
        const int error = iserrno;
        const bool short_of_files = error == EMFILE || error == ISERR_TOO_MANY_FILES;
        if (!short_of_files || !close_one(count--, indexed)) return io_fail(error);
    }
    object.lookup_index = 0;
    return 0;
}

static bool same_value(const object_field& field, const std::uint8_t* a, const std::uint8_t* b) {
    a += field.offset;
    b += field.offset;
    if (!is_numeric(field.desc)) return cmp(text_view(a, field.size), text_view(b, field.size)) == 0;
    double x = 0, y = 0;
    get_val(a, field.desc, x);
    get_val(b, field.desc, y);
    return cmp(x, y) == 0;
}

// Whether the record found has the leading key parts that were looked for.
static bool parts_match(const object_info& object, const lookup_key& key, const std::uint8_t* wanted) {
    const auto& keys = object.layout.keys;
    const auto entry =
        std::find_if(keys.begin(), keys.end(), [&](const auto& k) { return k.number == key.number; });
    if (entry == keys.end()) execerror("Internal error - lookup");
    const int all = static_cast<int>(entry->parts.size());
    const int count = key.parts > 0 ? std::min(key.parts, all) : all;
    return std::all_of(entry->parts.begin(), entry->parts.begin() + count, [&](const auto& part) {
        const object_field* field = object.layout.find(part.field);
        return field && same_value(*field, wanted, altrec.data());
    });
}

int lookup(object_info& object, const lookup_key& key, std::uint32_t list) {
    errno = iserrno = 0;
    if (open_lookup(object) != 0) ioerror("OPEN (lookup)", &object, -1);
    const io_driver driver = file_type_driver(object);
    const auto& fields = chosen_fields(object, list).ranges;
    const auto call = [&](io_op op, io_mode mode) {
        io_call request = lookup_call(object, op, mode);
        // Of the next record the key is compared, and a file server sends only what is listed.
        if (!(mode & mode_next)) request.fields = fields;
        return driver(request);
    };
    if (object.lookup_index != key.number) {
        object.lookup_index = static_cast<std::int16_t>(key.number);
        call(io_op::position, 0);
    }
    std::array<std::uint8_t, io_max_record> wanted;
    if (key.approximate) std::memcpy(wanted.data(), altrec.data(), object.layout.record_size);
    int result = call(io_op::read, 0);
    if (result < 0 && iserrno == ISERR_NOT_FOUND && key.approximate) {
        result = call(io_op::read, mode_next);
        const bool ended = result < 0 && iserrno == ISERR_END;
        if (ended || (result >= 0 && !parts_match(object, key, wanted.data())))
            result = io_fail(ISERR_NOT_FOUND);
    }
    ++object.count.reads;
    if (object.program->screen) ++object.program->screen->reads;
    return result;
}
