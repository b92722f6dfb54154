#pragma once

#include <memory>
#include <stdexcept>
#include <string>
#include <string_view>

struct evp_pkey_st;

// Binary data is passed as std::string. Functions throw a CryptoError for input that they can't process,
// unless their comment says otherwise.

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
    /// Returns the digest as raw bytes. The hasher can't be used afterwards.
    std::string Finish();

private:
    /// OpenSSL's EVP_MD_CTX. Null after Finish().
    void* m_context;
};

std::string Md5(std::string_view bytes);
std::string Sha256(std::string_view bytes);
std::string HmacSha256(std::string_view key, std::string_view bytes);

/// Returns two lower-case hexadecimal digits for each byte.
std::string ToHex(std::string_view bytes);
std::string ToBase64(std::string_view bytes);
/// Decodes Base64 in the standard alphabet with padding. Skips white space.
std::string FromBase64(std::string_view text);

/// The next four functions pad with PKCS#7. A key must have exactly 8 bytes for DES, and 16, 24 or 32 for
/// AES. An `iv` must have 8 bytes.
std::string EncryptDesCbc(std::string_view bytes, std::string_view key, std::string_view iv);
std::string DecryptDesCbc(std::string_view bytes, std::string_view key, std::string_view iv);
std::string EncryptAesEcb(std::string_view bytes, std::string_view key);
std::string DecryptAesEcb(std::string_view bytes, std::string_view key);

using RsaKey = std::shared_ptr<evp_pkey_st>;
/// The next two functions read an RSA key in DER format. They accept all usual structures, such as PKCS#1 and
/// PKCS#8, and return null if the bytes aren't such a key.
RsaKey ReadRsaPublicKey(std::string_view der);
RsaKey ReadRsaPrivateKey(std::string_view der);
/// Returns the length of the key's modulus in bytes, or 0 for a null key.
size_t RsaSize(const RsaKey& key);
/// The next two functions use PKCS#1 v1.5 padding. EncryptRsa() accepts at most RsaSize(key) - 11 bytes.
std::string EncryptRsa(std::string_view bytes, const RsaKey& key);
std::string DecryptRsa(std::string_view bytes, const RsaKey& key);

std::string GZip(std::string_view bytes);
/// Decompresses gzip data. Throws a CryptoError if the result would be longer than `limit` bytes.
std::string GUnzip(std::string_view bytes, size_t limit = 256u << 20);

/// Returns cryptographically secure random bytes.
std::string RandomBytes(size_t count);

}  // namespace engine
