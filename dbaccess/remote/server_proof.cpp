/*
 * Reads shared keys from a key file and makes and checks the proofs that a login rests on. A proof
 * is an HMAC-SHA256 over a user text, a time and both ends of the connection, with the time in
 * front of it. Checking makes the same proof again from that time, so both sides have to agree on
 * every part.
 */
#include "dbaccess/remote/server_proof.h"

#include <arpa/inet.h>
#include <openssl/crypto.h>
#include <openssl/hmac.h>

#include <array>
#include <charconv>
#include <cstdlib>
#include <span>
#include <sstream>

#include "lib/file_contents.h"
#include "lib/text.h"

constexpr std::size_t shortest_key = 32;

std::string find_server_key(const std::string& path, uid_t owner, std::string_view name) {
    std::istringstream lines(secret_contents(path, owner).value_or(""));
    std::string newest;  // is added behind the others, and makes them void
    for (std::string line; std::getline(lines, line);) {
        std::istringstream words(line);
        std::string of, key;
        words >> of >> key;
        // A later line counts only if its key has at least 32 characters; a shorter one leaves the
        // earlier key in force.
        if (of == name && key.size() >= shortest_key) newest = key;
    }
    return newest;
}

static std::string hex_text(std::span<const unsigned char> bytes) {
    std::string text;
    for (const unsigned char byte : bytes) text += text_format("%02x", unsigned{byte});
    return text;
}

std::string make_login_question() {
    // Each byte becomes two hex digits, so 16 bytes fill the 32 characters that the client reads.
    std::array<unsigned char, question_size / 2> bytes;
    if (getentropy(bytes.data(), bytes.size()) != 0) std::abort();  // no system of today lacks it
    return hex_text(bytes);
}

static std::string end_text(const sockaddr_in& end) {
    return text_format("%08x:%u", ntohl(end.sin_addr.s_addr), unsigned{ntohs(end.sin_port)});
}

std::string make_login_proof(std::string_view key, std::string_view user, std::int64_t time,
                             const sockaddr_in& client, const sockaddr_in& server) {
    const std::string moment = std::to_string(time);
    // The order of the ends matters: whoever proves himself puts his own end first, in the place
    // of the client.
    const std::string text =
        std::string(user) + '\n' + moment + '\n' + end_text(client) + '\n' + end_text(server);
    std::array<unsigned char, EVP_MAX_MD_SIZE> digest;
    unsigned length = 0;
    HMAC(EVP_sha256(), key.data(), static_cast<int>(key.size()),
         reinterpret_cast<const unsigned char*>(text.data()), text.size(), digest.data(), &length);
    return moment + ' ' + hex_text(std::span(digest).first(length));
}

bool is_login_proof(std::string_view proof, std::string_view key, std::string_view user, std::int64_t now,
                    const sockaddr_in& client, const sockaddr_in& server) {
    std::int64_t time = 0;
    const auto parsed = std::from_chars(proof.data(), proof.data() + proof.size(), time);
    // An empty key is refused, since anybody could make a proof with it. With `now` at 1000, times
    // from 940 to 1060 pass.
    if (key.empty() || parsed.ec != std::errc{} || time < now - proof_lifetime || time > now + proof_lifetime)
        return false;
    const std::string wanted = make_login_proof(key, user, time, client, server);
    return proof.size() == wanted.size() && CRYPTO_memcmp(proof.data(), wanted.data(), wanted.size()) == 0;
}
