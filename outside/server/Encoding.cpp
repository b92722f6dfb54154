#include "outside/server/Encoding.h"

#include <openssl/evp.h>

#include <cstdio>
#include <stdexcept>

namespace outside {

namespace {

// OpenSSL expects unsigned characters.
const unsigned char* Bytes(std::string_view text) {
    return reinterpret_cast<const unsigned char*>(text.data());
}
unsigned char* Bytes(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }

/// Returns the digest as hexadecimal digits. `kind`: the hash function.
std::string Digest(std::string_view bytes, const EVP_MD* kind) {
    unsigned char code[EVP_MAX_MD_SIZE];
    unsigned int size = 0;
    if (!EVP_Digest(bytes.data(), bytes.size(), code, &size, kind, nullptr))
        throw std::runtime_error("OpenSSL can't calculate the digest");
    return ToHex(code, size);
}

}  // namespace

std::string ToHex(const unsigned char* bytes, size_t size) {
    std::string hex;
    for (size_t i = 0; i < size; ++i) {
        char digits[3];
        std::snprintf(digits, sizeof digits, "%02x", bytes[i]);
        hex += digits;
    }
    return hex;
}

std::string Md5(std::string_view bytes) { return Digest(bytes, EVP_md5()); }
std::string Sha256(std::string_view bytes) { return Digest(bytes, EVP_sha256()); }

std::string ToBase64(std::string_view bytes) {
    // Leave room for the null character that EVP_EncodeBlock() adds.
    std::string text((bytes.size() + 2) / 3 * 4 + 1, '\0');
    text.resize(size_t(EVP_EncodeBlock(Bytes(text), Bytes(bytes), int(bytes.size()))));
    return text;
}

std::optional<std::string> FromBase64(std::string_view text) {
    if (text.size() % 4 != 0) return std::nullopt;
    std::string bytes(text.size() / 4 * 3, '\0');
    const int decodedSize = EVP_DecodeBlock(Bytes(bytes), Bytes(text), int(text.size()));
    if (decodedSize != int(bytes.size())) return std::nullopt;

    // EVP_DecodeBlock() decodes the padding ("=") as zeros; remove them.
    size_t padding = 0;
    if (text.ends_with("=="))
        padding = 2;
    else if (text.ends_with("="))
        padding = 1;
    bytes.resize(bytes.size() - padding);
    return bytes;
}

}  // namespace outside
