#pragma once

#include <memory>
#include <stdexcept>
#include <string>
#include <string_view>

struct evp_pkey_st;

// Bytes travel as std::string; every function throws a CryptoError for input that it can't work on.

namespace engine {

class CryptoError : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};

/// Hashes a text or a file piece by piece.
class Hasher {
public:
    enum class Kind { Md5, Sha256 };

    explicit Hasher(Kind kind);
    ~Hasher();
    Hasher(const Hasher&) = delete;
    Hasher& operator=(const Hasher&) = delete;

    void Add(std::string_view bytes);
    /// The digest's bytes. Ends the hasher's work.
    std::string Finish();

private:
    void* m_context;
};

std::string Md5(std::string_view bytes);
std::string Sha256(std::string_view bytes);
std::string HmacSha256(std::string_view key, std::string_view bytes);

/// Lower-case digits.
std::string ToHex(std::string_view bytes);
std::string ToBase64(std::string_view bytes);
/// Standard alphabet with padding; white space is skipped.
std::string FromBase64(std::string_view text);

/// Block ciphers with PKCS#7 padding. Keys and vectors have the cipher's exact length: 8 bytes for DES, 16, 24
/// or 32 for AES.
std::string EncryptDesCbc(std::string_view bytes, std::string_view key, std::string_view iv);
std::string DecryptDesCbc(std::string_view bytes, std::string_view key, std::string_view iv);
std::string EncryptAesEcb(std::string_view bytes, std::string_view key);
std::string DecryptAesEcb(std::string_view bytes, std::string_view key);

using RsaKey = std::shared_ptr<evp_pkey_st>;
/// From the DER bytes of a key file in any form; null when they are no such key.
RsaKey ReadRsaPublicKey(std::string_view der);
RsaKey ReadRsaPrivateKey(std::string_view der);
/// How many bytes its modulus has.
size_t RsaSize(const RsaKey& key);
/// With PKCS#1 v1.5 padding, which leaves room for 11 bytes less than the modulus has.
std::string EncryptRsa(std::string_view bytes, const RsaKey& key);
std::string DecryptRsa(std::string_view bytes, const RsaKey& key);

std::string GZip(std::string_view bytes);
/// Refuses to grow beyond `limit` bytes.
std::string GUnzip(std::string_view bytes, size_t limit = 256u << 20);

/// Unpredictable bytes.
std::string RandomBytes(size_t count);

}  // namespace engine
