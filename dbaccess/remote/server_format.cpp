/*
 * Turns requests and replies into big-endian bytes and back, and shortens payloads with runs of
 * equal bytes. The `net_put` functions append to a message, and `net_reader` takes the same items
 * from its front. The bytes carry no types, so both sides must keep the same order. A reader that
 * runs out goes on with zeros and leaves `good` false, so callers can read a whole message and
 * check once at the end. `net_add_payload` comes last when a message is built, and the sign of the
 * length it stores tells whether `net_unpack` is needed.
 */
#include "dbaccess/remote/server_format.h"

#include <algorithm>
#include <cstring>

// Keeps the low 16 bits only: -2 becomes FF FE, which `word` reads as -2 again.
void net_put_word(net_bytes& to, int value) {
    to.push_back(static_cast<std::uint8_t>(value >> 8));
    to.push_back(static_cast<std::uint8_t>(value));
}

void net_put_long(net_bytes& to, std::int32_t value) {
    net_put_word(to, value >> 16);
    net_put_word(to, value);
}

void net_put(net_bytes& to, const_bytes bytes) {
    to.insert(to.end(), bytes.begin(), bytes.end());
}

// A zero byte inside the text would end it early for the reader, and what follows would be taken
// for the next item.
void net_put_text(net_bytes& to, std::string_view text) {
    to.insert(to.end(), text.begin(), text.end());
    to.push_back(0);
}

void net_put_key(net_bytes& to, const is_key_desc& key) {
    net_put_word(to, key.flags);
    net_put_word(to, key.parts);
    for (const auto& part : std::span(key.part, key.parts))
        for (const int value : {part.start, part.length, part.type}) net_put_word(to, value);
}

// The length in front counts bytes and includes the closing pair: two fields give 4 * (2 + 1) =
// 12. Without fields there is just the length 0 and no closing pair.
void net_put_fields(net_bytes& to, std::span<const io_range> fields) {
    constexpr int pair = 4;
    net_put_word(to, fields.empty() ? 0 : pair * (static_cast<int>(fields.size()) + 1));
    if (fields.empty()) return;
    for (const auto& field : fields) {
        net_put_word(to, field.offset);
        net_put_word(to, field.length);
    }
    // A pair with length 0, at which `net_reader::fields` stops.
    net_put_long(to, 0);
}

// A positive `key` asks for the description of a key, 0 for that of the file, a negative one for
// its status. The bytes don't say which it is, so the reader must pass a number of the same kind
// to `answer`.
void net_put_answer(net_bytes& to, const io_answer& answer, int key) {
    if (key > 0) return net_put_key(to, answer.key);
    if (key == 0) {
        for (const int value : {answer.file.keys, answer.file.record_length, answer.file.node_size})
            net_put_word(to, value);
        return net_put_long(to, answer.file.records);
    }
    for (const int value : {answer.status.uid, answer.status.gid, answer.status.mode})
        net_put_word(to, value);
    net_put_long(to, answer.status.size);
    net_put_long(to, answer.status.modified);
    to.insert(to.end(), answer.status.owner.begin(), answer.status.owner.end());
    net_put_text(to, answer.text);  // earlier programs read nothing there
}

// --- reading

const_bytes net_reader::take(std::size_t length) {
    // Nothing is handed out in part. Dropping the rest makes later reads fail too, instead of
    // finding bytes that belong to something else.
    if (length > rest.size()) {
        good = false;
        rest = {};
        return {};
    }
    const const_bytes taken = rest.first(length);
    rest = rest.subspan(length);
    return taken;
}

int net_reader::word() {
    const const_bytes bytes = take(2);
    return bytes.empty() ? 0 : static_cast<std::int16_t>(get_be16(bytes.data()));
}

std::int32_t net_reader::long_word() {
    const const_bytes bytes = take(4);
    return bytes.empty() ? 0 : static_cast<std::int32_t>(get_be32(bytes.data()));
}

// Without a zero byte `end` is the size of the rest, so `take` is asked for one byte too many and
// fails. The result points into the message and lasts no longer than its bytes.
std::string_view net_reader::text() {
    const std::size_t end = std::find(rest.begin(), rest.end(), 0) - rest.begin();
    const const_bytes bytes = take(end + 1);
    return bytes.empty() ? "" : std::string_view(reinterpret_cast<const char*>(bytes.data()), end);
}

is_key_desc net_reader::key() {
    is_key_desc key{};
    key.flags = static_cast<std::int16_t>(word());
    const int parts = word();
    // Checked before the loop, which would otherwise write past the end of `key.part`.
    if (parts < 0 || parts > is_max_parts) {
        good = false;
        return key;
    }
    key.parts = static_cast<std::int16_t>(parts);
    for (auto& part : std::span(key.part, key.parts))
        for (std::int16_t* value : {&part.start, &part.length, &part.type})
            *value = static_cast<std::int16_t>(word());
    return key;
}

std::vector<io_range> net_reader::fields() {
    std::vector<io_range> fields;
    const int length = word();
    if (length < 0) good = false;
    // The list gets a reader of its own, so a wrong one can't run on into what follows it in the
    // message.
    net_reader list(take(std::max(length, 0)));
    while (!list.rest.empty()) {
        // `word` is signed; the cast brings back offsets and lengths above 32767.
        const auto offset = static_cast<std::uint16_t>(list.word()),
                   bytes = static_cast<std::uint16_t>(list.word());
        if (bytes == 0) break;
        fields.push_back({offset, bytes});
    }
    // A list cut inside a pair, say after 6 of 8 bytes, reads a length of 0 and ends the loop, but
    // leaves `list.good` false.
    good = good && list.good;
    return fields;
}

io_answer net_reader::answer(int number) {
    io_answer answer;
    if (number > 0) {
        answer.key = key();
    } else if (number == 0) {
        for (std::int16_t* value : {&answer.file.keys, &answer.file.record_length, &answer.file.node_size})
            *value = static_cast<std::int16_t>(word());
        answer.file.records = long_word();
    } else {
        for (std::uint16_t* value : {&answer.status.uid, &answer.status.gid, &answer.status.mode})
            *value = static_cast<std::uint16_t>(word());
        answer.status.size = long_word();
        answer.status.modified = long_word();
        const const_bytes owner = take(answer.status.owner.size());
        std::copy(owner.begin(), owner.end(), answer.status.owner.begin());
        if (!rest.empty()) answer.text = text();  // earlier servers have none
    }
    return answer;
}

// --- packing

constexpr std::uint8_t run_mark = 0x80;  // followed by 0: the byte itself; else by count and byte
// The count has to fit into one byte. A packed run takes three bytes, so it gains something only
// from four on.
constexpr int longest_run = 255, shortest_run = 4;
constexpr std::size_t never_packed = 10;

// After false, `packed` may hold a useless beginning, and the payload itself must be sent.
bool net_pack(const_bytes payload, net_bytes& packed) {
    packed.clear();
    if (payload.size() <= never_packed) return false;
    for (auto at = payload.begin(); at != payload.end();) {
        const auto most = std::min<std::ptrdiff_t>(payload.end() - at, longest_run);
        // 300 equal bytes become two runs, of 255 and 45.
        const auto end = std::find_if(at, at + most, [&](std::uint8_t byte) { return byte != *at; });
        const auto run = static_cast<std::uint8_t>(end - at);
        if (run >= shortest_run)
            packed.insert(packed.end(), {run_mark, run, *at});
        else
            for (int i = 0; i < run; ++i) {
                packed.push_back(*at);
                if (*at == run_mark) packed.push_back(0);
            }
        // Gives up as soon as nothing can be gained; an equal length counts as no gain.
        if (packed.size() >= payload.size()) return false;
        at = end;
    }
    return true;
}

// 80 05 61 gives five times 61, and 80 00 a single 80. The room is checked before bytes are added,
// so `payload` doesn't outgrow `most`, but after false it may hold a part.
bool net_unpack(const_bytes packed, std::size_t most, net_bytes& payload) {
    payload.clear();
    for (std::size_t at = 0; at < packed.size(); ++at) {
        std::uint8_t byte = packed[at];
        std::size_t run = 1;
        if (byte == run_mark) {
            if (++at == packed.size()) return false;
            if (packed[at] != 0) {
                run = packed[at];
                if (++at == packed.size()) return false;
                byte = packed[at];
            }
        }
        if (payload.size() + run > most) return false;
        payload.insert(payload.end(), run, byte);
    }
    return true;
}

// The head must already be in `message`, as its length is written in place. Three packed bytes are
// stored as FFFD, which reads as -3. A plain payload must therefore stay within `net_max_payload`,
// or its length would look negative. It must not lie in `message` itself, which may move as it
// grows.
void net_add_payload(net_bytes& message, be16_at length, const_bytes payload) {
    static net_bytes packed;
    const bool is_packed = net_pack(payload, packed);
    put(message.data(), length,
        is_packed ? 0u - static_cast<unsigned>(packed.size()) : static_cast<unsigned>(payload.size()));
    net_put(message, is_packed ? const_bytes(packed) : payload);
}
