#include "engine/base/Crypto.h"

#include <openssl/decoder.h>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/rand.h>
#include <openssl/rsa.h>
#include <zlib.h>

#include <algorithm>
#include <array>
#include <limits>
#include <memory>
#include <utility>

namespace engine {

namespace {

template <auto Free>
struct Deleter {
    template <typename T>
    void operator()(T* object) const {
        Free(object);
    }
};
/// A pointer to an object of a C library, which frees the object with the library's function `Free`.
template <typename T, auto Free>
using Owned = std::unique_ptr<T, Deleter<Free>>;

using DigestContext = Owned<EVP_MD_CTX, EVP_MD_CTX_free>;
using CipherContext = Owned<EVP_CIPHER_CTX, EVP_CIPHER_CTX_free>;
using KeyContext = Owned<EVP_PKEY_CTX, EVP_PKEY_CTX_free>;
using Decoder = Owned<OSSL_DECODER_CTX, OSSL_DECODER_CTX_free>;

const unsigned char* Bytes(std::string_view text) {
    return reinterpret_cast<const unsigned char*>(text.data());
}
unsigned char* Bytes(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }

/// Throws a CryptoError with the text `what` if `worked` is false. Most OpenSSL functions return 1 for
/// success, so callers compare the result with 1. Clears OpenSSL's error queue first, or later calls would
/// report this error again.
void Check(bool worked, const char* what) {
    if (worked) return;
    ERR_clear_error();
    throw CryptoError(what);
}

std::string Digest(Hasher::Kind kind, std::string_view bytes) {
    Hasher hasher(kind);
    hasher.Add(bytes);
    return hasher.Finish();
}

}  // namespace

// --- Digests

Hasher::Hasher(Kind kind) : m_context(nullptr) {
    // The local pointer frees the context if Check() throws. The destructor of this object wouldn't run then.
    DigestContext context(EVP_MD_CTX_new());
    const EVP_MD* digest = kind == Kind::Md5 ? EVP_md5() : EVP_sha256();
    Check(context && EVP_DigestInit_ex(context.get(), digest, /*engine=*/nullptr) == 1,
          "OpenSSL can't start the hash");
    m_context = context.release();
}

Hasher::~Hasher() { EVP_MD_CTX_free(static_cast<EVP_MD_CTX*>(m_context)); }

void Hasher::Add(std::string_view bytes) {
    Check(m_context, "the hasher was used after Finish()");
    Check(EVP_DigestUpdate(static_cast<EVP_MD_CTX*>(m_context), bytes.data(), bytes.size()) == 1,
          "OpenSSL can't add data to the hash");
}

std::string Hasher::Finish() {
    // Take the context out of the hasher, which can't be used any more.
    const DigestContext context(static_cast<EVP_MD_CTX*>(std::exchange(m_context, nullptr)));
    Check(context != nullptr, "the hasher was used after Finish()");
    std::string digest(EVP_MAX_MD_SIZE, '\0');
    unsigned int size = 0;
    Check(EVP_DigestFinal_ex(context.get(), Bytes(digest), &size) == 1, "OpenSSL can't finish the hash");
    digest.resize(size);
    return digest;
}

std::string Md5(std::string_view bytes) { return Digest(Hasher::Kind::Md5, bytes); }
std::string Sha256(std::string_view bytes) { return Digest(Hasher::Kind::Sha256, bytes); }

std::string HmacSha256(std::string_view key, std::string_view bytes) {
    constexpr const char* Failure = "OpenSSL can't calculate the HMAC";
    // OpenSSL takes the key's length as an int.
    Check(key.size() <= std::numeric_limits<int>::max(), Failure);

    constexpr size_t CodeSize = 32;
    std::string code(CodeSize, '\0');
    const unsigned char* result = HMAC(EVP_sha256(), key.data(), static_cast<int>(key.size()), Bytes(bytes),
                                       bytes.size(), Bytes(code), /*md_len=*/nullptr);
    Check(result, Failure);
    return code;
}

// --- Bytes as hexadecimal digits and Base64

std::string ToHex(std::string_view bytes) {
    static constexpr char Digits[] = "0123456789abcdef";
    std::string text;
    text.reserve(bytes.size() * 2);
    for (const unsigned char byte : bytes) {
        text += Digits[byte >> 4];
        text += Digits[byte & 15];
    }
    return text;
}

std::string ToBase64(std::string_view bytes) {
    // Three bytes become four characters. EVP_EncodeBlock() also writes a terminating zero, hence the + 1.
    std::string text((bytes.size() + 2) / 3 * 4 + 1, '\0');
    text.resize(EVP_EncodeBlock(Bytes(text), Bytes(bytes), static_cast<int>(bytes.size())));
    return text;
}

std::string FromBase64(std::string_view text) {
    // Some texts have white space between the characters: PEM files have line breaks.
    std::string characters(text);
    const auto isSpace = [](char c) { return c == ' ' || (c >= '\t' && c <= '\r'); };
    std::erase_if(characters, isSpace);

    // Four characters encode three bytes.
    std::string bytes(characters.size() / 4 * 3, '\0');
    const int size = EVP_DecodeBlock(Bytes(bytes), Bytes(characters), static_cast<int>(characters.size()));
    const bool isDecoded = size == static_cast<int>(bytes.size()) && characters.size() % 4 == 0;

    // EVP_DecodeBlock() accepts '=' anywhere and decodes it as zero bits. So check that '=' occurs only at
    // the end, and remove the zero bytes that come from it.
    const size_t paddingStart = std::min(characters.find('='), characters.size());
    const std::string_view padding = std::string_view(characters).substr(paddingStart);
    const bool isPaddingValid = padding.empty() || padding == "=" || padding == "==";

    if (!isDecoded || !isPaddingValid) throw CryptoError("the text isn't valid Base64");
    bytes.resize(bytes.size() - padding.size());
    return bytes;
}

// --- Ciphers

namespace {

/// The values are those that EVP_CipherInit_ex() expects.
enum class Direction { Decrypt = 0, Encrypt = 1 };

/// Encrypts or decrypts `bytes`. `iv` is the initialisation vector, and empty if the cipher has none.
std::string RunCipher(const EVP_CIPHER* cipher, Direction direction, std::string_view bytes,
                      std::string_view key, std::string_view iv) {
    // OpenSSL counts bytes as int. Padding makes the result longer by up to one block; AES has the largest
    // blocks.
    constexpr size_t LargestBlock = 16;
    Check(bytes.size() <= std::numeric_limits<int>::max() - LargestBlock,
          "there is too much data to encrypt or decrypt at once");

    const CipherContext context(EVP_CIPHER_CTX_new());
    Check(context && EVP_CipherInit_ex(context.get(), cipher, /*engine=*/nullptr, Bytes(key), Bytes(iv),
                                       static_cast<int>(direction)) == 1,
          "OpenSSL can't start the cipher");

    constexpr const char* Failure = "the data is damaged or was encrypted with another key";
    std::string result(bytes.size() + LargestBlock, '\0');
    int size = 0;
    Check(EVP_CipherUpdate(context.get(), Bytes(result), &size, Bytes(bytes),
                           static_cast<int>(bytes.size())) == 1,
          Failure);
    int lastBlockSize = 0;
    Check(EVP_CipherFinal_ex(context.get(), Bytes(result) + size, &lastBlockSize) == 1, Failure);
    result.resize(size + lastBlockSize);
    return result;
}

std::string RunDesCbc(Direction direction, std::string_view bytes, std::string_view key,
                      std::string_view iv) {
    Check(key.size() == 8 && iv.size() == 8, "DES needs a key and an initialisation vector of 8 bytes each");
    // OpenSSL no longer loads plain DES by default. Triple DES with three equal keys gives the same result.
    const std::string threeKeys = std::string(key) + std::string(key) + std::string(key);
    return RunCipher(EVP_des_ede3_cbc(), direction, bytes, threeKeys, iv);
}

/// Returns null if AES has no keys of this size.
const EVP_CIPHER* AesEcbCipher(size_t keySize) {
    switch (keySize) {
        case 16:
            return EVP_aes_128_ecb();
        case 24:
            return EVP_aes_192_ecb();
        case 32:
            return EVP_aes_256_ecb();
        default:
            return nullptr;
    }
}

std::string RunAesEcb(Direction direction, std::string_view bytes, std::string_view key) {
    const EVP_CIPHER* cipher = AesEcbCipher(key.size());
    Check(cipher, "AES needs a key of 16, 24 or 32 bytes");
    return RunCipher(cipher, direction, bytes, key, /*iv=*/{});
}

}  // namespace

std::string EncryptDesCbc(std::string_view bytes, std::string_view key, std::string_view iv) {
    return RunDesCbc(Direction::Encrypt, bytes, key, iv);
}
std::string DecryptDesCbc(std::string_view bytes, std::string_view key, std::string_view iv) {
    return RunDesCbc(Direction::Decrypt, bytes, key, iv);
}
std::string EncryptAesEcb(std::string_view bytes, std::string_view key) {
    return RunAesEcb(Direction::Encrypt, bytes, key);
}
std::string DecryptAesEcb(std::string_view bytes, std::string_view key) {
    return RunAesEcb(Direction::Decrypt, bytes, key);
}

// --- RSA

namespace {

/// Reads an RSA key, or returns null. `selection` is OpenSSL's name for the parts of the key that are needed.
RsaKey ReadKey(std::string_view der, int selection) {
    // The decoder sets `key` when it reads the data.
    EVP_PKEY* key = nullptr;
    const Decoder decoder(OSSL_DECODER_CTX_new_for_pkey(
        &key, "DER", /*input_struct=*/nullptr, "RSA", selection, /*libctx=*/nullptr, /*propquery=*/nullptr));

    const unsigned char* bytes = Bytes(der);
    size_t size = der.size();
    const bool isRead = decoder && OSSL_DECODER_from_data(decoder.get(), &bytes, &size) == 1;
    // Clear the error, or later calls would report it again.
    if (!isRead) ERR_clear_error();
    return key ? RsaKey(key, EVP_PKEY_free) : nullptr;
}

/// Prepares `context` for decryption and switches implicit rejection off. With implicit rejection, newer
/// OpenSSL versions return random text instead of an error if the bytes weren't encrypted for this key.
/// Returns 1 for success, like OpenSSL's functions.
int BeginDecryption(EVP_PKEY_CTX* context) {
    unsigned implicitRejection = 0;
    const OSSL_PARAM params[] = {OSSL_PARAM_construct_uint("implicit-rejection", &implicitRejection),
                                 OSSL_PARAM_construct_end()};
    return EVP_PKEY_decrypt_init_ex(context, params);
}

/// Encrypts or decrypts `bytes` with OpenSSL's functions `Init` and `Run`. Throws a CryptoError with the text
/// `failure` if one of them fails, or if the key is null.
template <auto Init, auto Run>
std::string RunRsa(const RsaKey& key, std::string_view bytes, const char* failure) {
    const KeyContext context(key ? EVP_PKEY_CTX_new(key.get(), /*engine=*/nullptr) : nullptr);
    // `Run` takes the room in `result` as `size`, and replaces it by the number of bytes that it has written.
    size_t size = RsaSize(key);
    std::string result(size, '\0');
    const bool worked = context && Init(context.get()) == 1 &&
                        EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_PADDING) == 1 &&
                        Run(context.get(), Bytes(result), &size, Bytes(bytes), bytes.size()) == 1;
    Check(worked, failure);
    result.resize(size);
    return result;
}

}  // namespace

RsaKey ReadRsaPublicKey(std::string_view der) { return ReadKey(der, EVP_PKEY_PUBLIC_KEY); }
RsaKey ReadRsaPrivateKey(std::string_view der) { return ReadKey(der, EVP_PKEY_KEYPAIR); }
size_t RsaSize(const RsaKey& key) { return key ? EVP_PKEY_get_size(key.get()) : 0; }

std::string EncryptRsa(std::string_view bytes, const RsaKey& key) {
    return RunRsa<EVP_PKEY_encrypt_init, EVP_PKEY_encrypt>(key, bytes,
                                                           "the text is too long for the RSA key");
}

std::string DecryptRsa(std::string_view bytes, const RsaKey& key) {
    return RunRsa<BeginDecryption, EVP_PKEY_decrypt>(
        key, bytes, "the data is damaged or was encrypted for another RSA key");
}

// --- Compression

namespace {

constexpr int GZipWindow = 15 + 16;  // zlib's windowBits: 15 for the largest window, + 16 for the gzip format

/// Throws a CryptoError if `bytes` is too long for one call of zlib, which counts bytes as uInt. Half of that
/// range is left for a result that is longer than `bytes`.
void CheckZipSize(std::string_view bytes) {
    if (bytes.size() > std::numeric_limits<uInt>::max() / 2)
        throw CryptoError("there is too much data to compress or decompress at once");
}

void SetInput(z_stream& stream, std::string_view bytes) {
    // zlib only reads the input, although its pointer isn't const.
    stream.next_in = const_cast<Bytef*>(Bytes(bytes));
    stream.avail_in = static_cast<uInt>(bytes.size());
}

}  // namespace

std::string GZip(std::string_view bytes) {
    CheckZipSize(bytes);
    z_stream stream{};
    constexpr int MemoryLevel = 8;  // zlib's default
    if (deflateInit2(&stream, Z_DEFAULT_COMPRESSION, Z_DEFLATED, GZipWindow, MemoryLevel,
                     Z_DEFAULT_STRATEGY) != Z_OK)
        throw CryptoError("no memory for compression");
    // Frees zlib's memory at the end of this function.
    const Owned<z_stream, deflateEnd> cleanup(&stream);

    // The result always fits, so one call compresses everything.
    std::string result(deflateBound(&stream, bytes.size()), '\0');
    SetInput(stream, bytes);
    stream.next_out = Bytes(result);
    stream.avail_out = static_cast<uInt>(result.size());
    if (deflate(&stream, Z_FINISH) != Z_STREAM_END) throw CryptoError("compression failed");
    result.resize(stream.total_out);
    return result;
}

std::string GUnzip(std::string_view bytes, size_t limit) {
    CheckZipSize(bytes);
    z_stream stream{};
    if (inflateInit2(&stream, GZipWindow) != Z_OK) throw CryptoError("no memory for decompression");
    // Frees zlib's memory at the end of this function.
    const Owned<z_stream, inflateEnd> cleanup(&stream);

    SetInput(stream, bytes);
    std::string result;
    std::array<char, 1 << 15> piece;
    int state = Z_OK;
    while (state != Z_STREAM_END) {
        stream.next_out = reinterpret_cast<Bytef*>(piece.data());
        stream.avail_out = piece.size();
        state = inflate(&stream, Z_NO_FLUSH);
        if (state != Z_OK && state != Z_STREAM_END)
            throw CryptoError("the compressed data is damaged or truncated");

        const size_t size = piece.size() - stream.avail_out;
        if (size > limit - result.size())
            throw CryptoError("the decompressed data is longer than " + std::to_string(limit) + " bytes");
        result.append(piece.data(), size);

        // A gzip file may have several members, one after the other. Go on with the next one.
        const bool hasNextMember = state == Z_STREAM_END && stream.avail_in > 0;
        if (hasNextMember) state = inflateReset(&stream);
    }
    return result;
}

std::string RandomBytes(size_t count) {
    std::string bytes(count, '\0');
    // RAND_bytes() takes the number as an int.
    const bool fits = count <= std::numeric_limits<int>::max();
    Check(fits && RAND_bytes(Bytes(bytes), static_cast<int>(count)) == 1,
          "OpenSSL can't generate random bytes");
    return bytes;
}

}  // namespace engine
