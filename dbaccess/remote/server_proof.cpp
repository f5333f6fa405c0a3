#include "dbaccess/remote/server_proof.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <openssl/crypto.h>
#include <openssl/hmac.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <charconv>
#include <cstdlib>
#include <span>
#include <sstream>

#include "lib/descriptor.h"
#include "lib/text.h"

constexpr std::size_t shortest_key = 32;

// The file's text; empty when it is not the owner's secret.
static std::string read_secret(const std::string& path, uid_t owner) {
    const file_descriptor file(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
    struct stat status;
    if (!file || fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode) || status.st_uid != owner ||
        (status.st_mode & (S_IRWXG | S_IRWXO)) != 0)
        return {};
    std::string text;
    const auto take = [&](std::string_view block) {
        text += block;
        return true;
    };
    return read_blocks(file.get(), take) ? text : "";
}

std::string find_server_key(const std::string& path, uid_t owner, std::string_view name) {
    std::istringstream lines(read_secret(path, owner));
    for (std::string line; std::getline(lines, line);) {
        std::istringstream words(line);
        std::string of, key;
        words >> of >> key;
        if (of == name && key.size() >= shortest_key) return key;
    }
    return {};
}

static std::string hex_text(std::span<const unsigned char> bytes) {
    std::string text;
    for (const unsigned char byte : bytes) text += text_format("%02x", unsigned{byte});
    return text;
}

std::string make_login_question() {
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
    if (key.empty() || parsed.ec != std::errc{} || time < now - proof_lifetime || time > now + proof_lifetime)
        return false;
    const std::string wanted = make_login_proof(key, user, time, client, server);
    return proof.size() == wanted.size() && CRYPTO_memcmp(proof.data(), wanted.data(), wanted.size()) == 0;
}
