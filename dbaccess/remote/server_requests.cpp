// Turns a driver's call into a request to the file server that has its file, and the reply into the call's
// result.
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>

#include "dbaccess/dbaccess.h"
#include "dbaccess/error_numbers.h"
#include "dbaccess/remote/server_connection.h"
#include "dbaccess/remote/server_format.h"
#include "display/process/notifications.h"
#include "lib/site/paths.h"
#include "lib/text.h"

// Rests on the order of the enumerators in io_op: an operation added within one of the two ranges
// is sent to servers, while one outside them is refused by io_net before anything is sent.
static bool is_known(io_op op) {
    return (op >= io_op::open && op <= io_op::read) || (op >= io_op::write && op <= io_op::saved_copy);
}

// --- paths

static bool is_separator(char c) {
    return c == '/' || c == '\\';
}

static bool same_path_character(char a, char b) {
    return a == b || (is_separator(a) && is_separator(b));
}

// A file of this installation is looked for in the server's own.
static std::string net_path(std::string_view path, io_mode mode) {
    std::string result(path);
    std::string_view product = talvendir;
    while (!product.empty() && is_separator(product.back())) product.remove_suffix(1);
    // The prefix has to end where a folder's name ends: with /usr/talven as the product,
    // /usr/talven/x belongs to it, but /usr/talven2/x doesn't.
    const bool is_product = !product.empty() && path.size() >= product.size() &&
                            std::equal(product.begin(), product.end(), path.begin(), same_path_character) &&
                            (path.size() == product.size() || is_separator(path[product.size()]));
    if (is_product) {
        io_answer answer;
        // A request of its own, which has to be over before the one for the path begins. Its
        // operation isn't in names_file, so io_net doesn't come back here for it. If the server
        // answers /opt/t, then /usr/talven/x becomes /opt/t/x; without an answer the path stays as
        // it is.
        io_call ask{
            .op = io_op::environment, .mode = mode & mode_server, .path = "TALVEN", .answer = &answer};
        if (io_net(0, ask) == 0 && !answer.text.empty()) {
            std::string_view rest = path.substr(product.size());
            while (!rest.empty() && is_separator(rest[0])) rest.remove_prefix(1);
            result = answer.text;
            if (!is_separator(result.back())) result += '/';
            result += rest;
        }
    }
    return result;
}

static bool names_file(io_op op) {
    return op == io_op::open || op == io_op::erase || op == io_op::exists || op == io_op::change_dir;
}

// --- requests

static void put_record(net_bytes& to, const io_call& call) {
    // A negative length would turn into a huge size in the cast, so it counts as 0.
    net_put(to, {call.record, static_cast<std::size_t>(std::max(call.length, 0))});
}

// Sends just the key's parts of the record, one behind the other in the key's order, without the
// bytes between them. A call without a key or a record adds nothing.
static void put_key_value(net_bytes& to, const io_call& call) {
    const is_key_desc* key = io_key(call);
    if (!key || !call.record) return;
    for (const auto& part : std::span(key->part, key->parts))
        net_put(to, {call.record + part.start, static_cast<std::size_t>(part.length)});
}

// Four words come first: file type, record length, bytes of keys, bytes of path. The keys are put
// together apart from the rest because their size has to stand before them.
static void put_open(net_bytes& to, char letter, const io_call& call) {
    net_bytes keys;
    for (const auto& key : call.keys) net_put_key(keys, key);
    for (const int value :
         {int{letter}, call.length, static_cast<int>(keys.size()), static_cast<int>(call.path.size())})
        net_put_word(to, value);
    net_put(to, keys);
    net_put(to, {reinterpret_cast<const std::uint8_t*>(call.path.data()), call.path.size()});
}

static void put_read(net_bytes& to, const io_call& call) {
    constexpr io_mode without_key = mode_next | mode_previous | mode_first | mode_last;
    // Steps to a neighbour, the first or the last record need no key value, but positioning sends
    // one in any mode. The field list goes before the key value, even when it is empty.
    const bool by_key = call.op == io_op::position || !(call.mode & without_key);
    if (by_key || !call.fields.empty()) net_put_fields(to, call.fields);
    if (by_key) put_key_value(to, call);
}

static net_bytes request_payload(char letter, const io_call& call) {
    net_bytes payload;
    switch (call.op) {
        case io_op::open: put_open(payload, letter, call); break;
        case io_op::position:
        case io_op::read: put_read(payload, call); break;
        case io_op::saved_copy:
            if (!call.fields.empty()) net_put_fields(payload, call.fields);
            break;
        case io_op::write: put_record(payload, call); break;
        case io_op::rewrite:
            net_put_fields(payload, call.fields);
            // Without a field list the whole record travels. With one only the listed pieces do,
            // in the list's order: fields of 4 bytes at 10 and 2 bytes at 30 add 6 bytes behind
            // the list.
            if (call.fields.empty()) put_record(payload, call);
            for (const auto& field : call.fields)
                net_put(payload, {call.record + field.offset, field.length});
            break;
        case io_op::erase:
        case io_op::exists:
        case io_op::change_dir:
        case io_op::environment: net_put_text(payload, call.path); break;
        case io_op::read_rowid:
        case io_op::set_rowid: net_put(payload, isrowid); break;
        default: break;
    }
    return payload;
}

// For these the head's mode carries the driver's file type instead. The mode bits are then not
// sent; io_net has already taken the slot from them.
static bool has_letter_for_mode(io_op op) {
    return op == io_op::erase || op == io_op::close_all || op == io_op::exists || op == io_op::temp_name;
}

static net_bytes request_head(char letter, const io_call& call) {
    net_bytes head(net_request_head::size);
    const bool has_file = call.op != io_op::open && call.handle > 0;
    // When a file is opened, this place holds the number of keys that the payload describes.
    const int key = call.op == io_op::open ? static_cast<int>(call.keys.size()) : call.key;
    put(head.data(), net_request_head::operation, static_cast<unsigned>(call.op));
    put(head.data(), net_request_head::handle, has_file ? static_cast<unsigned>(call.handle) : 0u);
    put(head.data(), net_request_head::mode,
        has_letter_for_mode(call.op) ? static_cast<unsigned char>(letter) : call.mode & 0xFFFF);
    put(head.data(), net_request_head::key, static_cast<unsigned>(key));
    return head;
}

// --- replies

// Receives the rest of a reply, of which only the head is there.
static net_bytes receive_payload(int length) {
    // A negative length marks a packed payload: -100 means that 100 bytes follow, which are to be
    // unpacked into at most net_max_payload.
    net_bytes payload(static_cast<std::size_t>(std::abs(length)));
    net_recv(payload);
    if (length >= 0) return payload;
    net_bytes unpacked;
    if (!net_unpack(payload, net_max_payload, unpacked)) net_broken_reply();
    return unpacked;
}

static void take_rowid(net_reader& reply) {
    const const_bytes rowid = reply.take(isrowid.size());
    std::copy(rowid.begin(), rowid.end(), isrowid.begin());
}

// The record, or its listed fields. Lines may be shorter than the place for them.
static void take_record(net_reader& reply, const io_call& call) {
    if (call.fields.empty()) {
        // A shorter record leaves the end of the caller's place untouched: 80 bytes for a length
        // of 100 change the first 80 only. A longer one would write past that place, so it ends
        // the connection.
        const const_bytes record = reply.take(reply.rest.size());
        if (static_cast<int>(record.size()) > call.length || !call.record) net_broken_reply();
        std::copy(record.begin(), record.end(), call.record);
        return;
    }
    // The values come without offsets, in the order of the list that was sent with the request, so
    // the same list has to be used here.
    for (const auto& field : call.fields) {
        const const_bytes value = reply.take(field.length);
        std::copy(value.begin(), value.end(), call.record + field.offset);
    }
}

// Text that becomes a part of names. Whoever has the other machine has no right to this user's files: it
// leads to no other host, nor back to this one.
static std::string take_place(net_reader& reply) {
    const std::string_view text = reply.text();
    const std::size_t colon = text.find_first_of(":/\\");
    // C:\x passes, since its colon is at 1, and so does /tmp/a:b, where the slash is found first.
    // host:/x ends the connection.
    if (colon != text.npos && colon != 1 && text[colon] == ':') net_broken_reply();  // one letter: a drive
    return std::string(text);
}

static void take_reply(net_reader& reply, const io_call& call) {
    switch (call.op) {
        case io_op::read:
        case io_op::saved_copy:
            take_rowid(reply);
            take_record(reply, call);
            break;
        case io_op::write:
        case io_op::get_rowid: take_rowid(reply); break;
        case io_op::read_rowid:
        case io_op::set_rowid: take_record(reply, call); break;
        case io_op::info:
            if (call.answer) *call.answer = reply.answer(call.key);
            break;
        case io_op::lock_state:
            call.answer->locked = reply.word();
            call.answer->text = reply.text();
            break;
        case io_op::current_dir: call.answer->text = take_place(reply); break;
        case io_op::temp_name:
            call.answer->text = take_place(reply);
            if (call.answer->text.find('$') != std::string::npos) net_broken_reply();  // nor his variables
            break;
        case io_op::environment: call.answer->text = reply.text(); break;
        case io_op::level:
            if (call.answer) call.answer->text = reply.text();
            break;
        default: break;
    }
    if (!reply.good) net_broken_reply();
}

static int exchange(char letter, const io_call& call) {
    const net_bytes payload = request_payload(letter, call);
    // Refused before anything is sent, so the connection stays in step and can take the next
    // request.
    if (payload.size() > net_max_payload) return io_fail(EMSGSIZE);
    net_bytes message = request_head(letter, call);
    net_add_payload(message, net_request_head::length, payload);
    // These two only serve the message about a timeout: part 0 is the wait for the reply's head,
    // part 1 that for its payload.
    net_operation = static_cast<int>(call.op);
    net_reply_part = 0;
    net_send(message);
    std::array<std::uint8_t, net_reply_head::size> head;
    net_recv(head);
    net_reply_part = 1;
    const int result = Get_S(&head[net_reply_head::result.at]);
    const net_bytes bytes = receive_payload(Get_S(&head[net_reply_head::length.at]));
    // Bytes left over would be taken for the head of the next reply, so they end the connection
    // here.
    net_end_reply();
    // A reply without a payload leaves the call's record and answer as they were.
    if (!bytes.empty()) {
        net_reader reply(bytes);
        take_reply(reply, call);
    }
    errno = iserrno = get(head.data(), net_reply_head::error);
    server_slot& slot = net_slots[net_slot];
    // The count has to follow each successful open and close, since forget_if_lost gives up a
    // connection only when no file is open on it.
    if (call.op == io_op::close && result >= 0) --slot.open_files;
    if (call.op != io_op::open || result <= 0) return result;
    ++slot.open_files;
    // The caller gets the slot's own form of the handle, by which is_lost_file can tell later
    // whether the file's connection is still there.
    return slot.handle_of(result);
}

// --- ends

static int disconnect(int slot) {
    net_slot = slot;
    if (!net_slots[slot].connected()) return 0;
    // A server that is gone already needs no farewell.
    const net_bytes head = request_head(0, {.op = io_op::disconnect});
    // Doesn't go through net_send, which would treat a failure as a lost connection and could end
    // the program. No reply is awaited.
    send(net_slots[slot].socket, head.data(), head.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
    const int result = close(net_slots[slot].socket);
    // Not `broken`: is_reachable connects an unused default server again, but not a broken one.
    net_slots[slot].socket = server_slot::unused;
    iserrno = errno;
    return result;
}

static void disconnect_others() {
    for (int slot = server_slots - 1; slot > 0; --slot) disconnect(slot);
}

static int perform(char letter, const io_call& call, int slot) {
    const bool ends_all = call.op == io_op::close_all;
    if (ends_all || call.op == io_op::disconnect) {
        // Ending the first slot ends the other connections before it. After that, close_all goes
        // as a request to a default server, whose connection stays, while on other slots, or
        // without a default server, it disconnects just as disconnect does.
        if (slot == 0) disconnect_others();
        if (!ends_all || slot != 0 || use_network == 0) return disconnect(slot);
    }
    net_slot = slot;
    if (!net_slots[slot].connected()) return 0;
    if (!ends_all) return exchange(letter, call);
    // No file is open any more that could be lost.
    int result = 0;
    despite_loss([&] { result = exchange(letter, call); });
    // After a loss the slot would be `broken` and refuse further requests. Nothing was open on it,
    // so the next request may connect anew.
    if (!net_slots[slot].connected()) net_slots[slot].socket = server_slot::unused;
    return result;
}

// Whether a request can go to this slot. The default server is connected by the first one.
static bool is_reachable(int slot) {
    if (net_slots[slot].connected()) return true;
    // Other slots get their connections from conn_server when a file name is resolved, not here. A
    // broken default server stays out of reach until renew_connections.
    if (slot != 0 || use_network == 0 || net_slots[0].socket == server_slot::broken) return false;
    conn_server();
    return net_slots[0].connected();
}

static void note_directory(server_slot& slot, std::string_view path) {
    // An absolute path replaces the old one, a relative one is added: /a and b give /a/b, /a and
    // /c give /c. During connecting, change_directory sends the noted folder itself; noting it
    // again would turn data into data/data.
    if (!net_connecting) slot.directory = std::filesystem::path(slot.directory) / path;
}

int io_net(char letter, const io_call& call) {
    const int slot = net_slot_of(call.mode);
    const bool is_end = call.op == io_op::close_all || call.op == io_op::disconnect;
    // The file went with its connection, so closing it counts as done. Everything else fails, lest
    // the handle reach a newer connection.
    if (call.op != io_op::open && is_lost_file(call.mode, call.handle))
        return call.op == io_op::close ? 0 : io_fail(err_no_server);
    // The lost default server may not be back yet.
    if (call.op == io_op::change_dir && net_slots[slot].socket == server_slot::unused && use_network == 1) {
        // Sent by change_directory as soon as the server is connected again.
        note_directory(net_slots[slot], call.path);
        return 0;
    }
    // Not during a transaction: a new connection would hide that the server's part of it is gone.
    if (call.op == io_op::open && !in_a_trans()) forget_if_lost(net_slots[slot]);
    // Ends skip this test, so that nobody connects to a server just to leave it.
    if (!is_end && !is_reachable(slot)) return io_fail(err_no_server);
    if (!is_known(call.op)) return io_refuse();
    io_call request = call;
    // Stands out here so that the text behind request.path lasts until perform is done.
    std::string path;
    if (names_file(call.op)) request.path = path = net_path(call.path, call.mode);
    no_io_sig();
    const int result = perform(letter, request, slot);
    // A lost connection may not come back to this line, so lose_connection calls safe() itself.
    safe();
    // Notes the caller's path, not the translated one, since it passes through net_path again when
    // it is sent to a new connection.
    if (call.op == io_op::change_dir && result >= 0) note_directory(net_slots[slot], call.path);
    return result;
}
