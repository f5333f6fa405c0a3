// The bytes that programs and file servers exchange. A program sends requests, each a head with a payload,
// and waits for one reply to each. All numbers are big-endian.
#pragma once

#include <cerrno>
#include <string>
#include <string_view>
#include <vector>

#include "dbaccess/drivers/drivers.h"
#include "lib/records.h"

inline constexpr std::uint16_t net_port = 6996;
inline constexpr char net_service[] = "zorserver";

// The first word of a connection.
inline constexpr int net_default_server = 6996;  // all data of the program is there
inline constexpr int net_named_server = 6997;    // only files whose names begin with the host

// The answer to a log-in is 0 or an error number, or for a user who asks for it this word and a question
// (server_proof.h), for which he sends his proof, its length first.
inline constexpr int net_question = 6999;

// The data mode of the client's site, 'S', 'D' or 'M', stands behind the end mark of the log-in's second
// text, where earlier servers read nothing. Another one than the server's is answered with this.
inline constexpr int net_other_letters = EILSEQ;

struct net_request_head {
    static constexpr be16_at operation{0}, handle{2};
    static constexpr be16_at mode{4};    // its low bits, or the file type of an operation without a handle
    static constexpr be16_at key{6};     // when opening: how many keys
    static constexpr be16_at length{8};  // of the payload; negative: it is packed
    static constexpr int size = 10;
};
struct net_reply_head {
    static constexpr be16_at result{0}, error{2}, length{4};
    static constexpr int size = 6;
};
inline constexpr std::size_t net_max_payload = 0x7FFF;
// The longest line of text that a reply carries, behind a row identifier and with an end mark.
inline constexpr std::size_t net_max_line = net_max_payload - std::tuple_size_v<row_id> - 1;

// Options that a program asks for with the operation `level`.
inline constexpr int net_field_lists = 1;  // reads and rewrites name the fields they are about
inline constexpr int net_row_ids = 2;      // replies begin with the record's row identifier
inline constexpr int net_proves = 4;       // the reply has the server's proof for a user on another host

using net_bytes = std::vector<std::uint8_t>;

void net_put_word(net_bytes& to, int value);
void net_put_long(net_bytes& to, std::int32_t value);
void net_put(net_bytes& to, const_bytes bytes);
void net_put_text(net_bytes& to, std::string_view text);  // ends in a zero byte
void net_put_key(net_bytes& to, const is_key_desc& key);
void net_put_fields(net_bytes& to, std::span<const io_range> fields);
void net_put_answer(net_bytes& to, const io_answer& answer, int key);  // to `info`

// Takes a message apart. What isn't there reads as zero and makes the message a bad one.
class net_reader {
  public:
    explicit net_reader(const_bytes message) : rest(message) {}
    bool good = true;
    const_bytes rest;

    const_bytes take(std::size_t length);
    int word();  // signed
    std::int32_t long_word();
    std::string_view text();  // up to its zero byte
    is_key_desc key();
    std::vector<io_range> fields();
    io_answer answer(int number);
};

// Runs of equal bytes become three bytes. True when that makes the payload shorter.
bool net_pack(const_bytes payload, net_bytes& packed);
// False when the payload would be longer than `most` or ends in the middle of a run.
bool net_unpack(const_bytes packed, std::size_t most, net_bytes& payload);

// Puts the payload behind a head, packed when that is shorter, and its length into the head.
void net_add_payload(net_bytes& message, be16_at length, const_bytes payload);
