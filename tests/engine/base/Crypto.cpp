#include "engine/base/Crypto.h"

#include <gmock/gmock.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>

namespace engine {
namespace {

std::string FromHex(std::string_view text) {
    std::string bytes;
    for (size_t i = 0; i < text.size(); i += 2) {
        bytes += static_cast<char>(std::stoi(std::string(text.substr(i, 2)), nullptr, 16));
    }
    return bytes;
}

TEST(Crypto, GivesThePublishedResultsForKnownInputs) {
    const std::string quick = "The quick brown fox jumps over the lazy dog";
    const std::string aesKey = FromHex("000102030405060708090a0b0c0d0e0f");
    const std::string aesBlock = FromHex("00112233445566778899aabbccddeeff");
    const std::string desKey = FromHex("0123456789abcdef"), zeroVector(8, '\0');
    const struct {
        const char* what;
        std::string answer, expected;
    } cases[] = {
        {"MD5", ToHex(Md5(quick)), "9e107d9d372bb6826bd81d3542a419d6"},
        {"MD5 of nothing", ToHex(Md5("")), "d41d8cd98f00b204e9800998ecf8427e"},
        {"SHA-256", ToHex(Sha256("abc")), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"},
        {"HMAC", ToHex(HmacSha256("key", quick)),
         "f7bc83f430538424b13298e6aa6fb143ef4d59a14946175997479dbc2d1a3cd8"},
        // A block of padding follows the encrypted block. It isn't part of the published result.
        {"AES block", ToHex(EncryptAesEcb(aesBlock, aesKey)).substr(0, 32),
         "69c4e0d86a7b0430d8cdb78070b4c55a"},
        {"DES block", ToHex(EncryptDesCbc("Now is t", desKey, zeroVector)).substr(0, 16), "3fa40e8a984d4815"},
        {"Base64 of 0 bytes", ToBase64(""), ""},
        {"Base64 of 1 byte", ToBase64("f"), "Zg=="},
        {"Base64 of 2 bytes", ToBase64("fo"), "Zm8="},
        {"Base64 of 3 bytes", ToBase64("\xFB\xFF\xBF"), "+/+/"},
    };
    for (const auto& c : cases) EXPECT_EQ(c.answer, c.expected) << c.what;
}

TEST(Crypto, EncryptedAndPackedBytesComeBackUnchanged) {
    // Lengths around the block sizes, which are 8 for DES and 16 for AES
    for (const size_t length : {0, 1, 7, 8, 15, 16, 17, 100000}) {
        const std::string bytes = RandomBytes(length);

        const std::string desKey = RandomBytes(8), iv = RandomBytes(8);
        EXPECT_EQ(DecryptDesCbc(EncryptDesCbc(bytes, desKey, iv), desKey, iv), bytes);
        for (const size_t keySize : {16, 24, 32}) {
            const std::string aesKey = RandomBytes(keySize);
            EXPECT_EQ(DecryptAesEcb(EncryptAesEcb(bytes, aesKey), aesKey), bytes);
        }
        EXPECT_EQ(FromBase64(ToBase64(bytes)), bytes);
        EXPECT_EQ(GUnzip(GZip(bytes)), bytes);
    }
}

TEST(Crypto, Base64MayContainBlanksAndLineBreaks) { EXPECT_EQ(FromBase64(" Zm9v\r\nYg = =\n"), "foob"); }

TEST(Crypto, DamagedBase64IsRefused) {
    for (const char* text : {"Zg", "Zg=", "Z===", "====", "Zg==Zg==", "Zm=v", "Zm9v!", "Zm-_"}) {
        EXPECT_THROW(FromBase64(text), CryptoError) << text;
    }
}

TEST(Crypto, GUnzipJoinsSeveralFiles) { EXPECT_EQ(GUnzip(GZip("one ") + GZip("two")), "one two"); }

TEST(Crypto, GUnzipRefusesDamagedDataAndMoreBytesThanAllowed) {
    const std::string packed = GZip(std::string(100000, 'a'));

    EXPECT_EQ(GUnzip(packed, /*limit=*/100000).size(), 100000u);
    EXPECT_THROW(GUnzip(packed, /*limit=*/99999), CryptoError);

    const std::string withoutLastByte = packed.substr(0, packed.size() - 1);
    EXPECT_THROW(GUnzip(withoutLastByte), CryptoError);
    EXPECT_THROW(GUnzip("plain"), CryptoError);
    EXPECT_THROW(GUnzip(""), CryptoError);
}

TEST(Crypto, EncryptionRefusesAKeyOrVectorOfAWrongLength) {
    const std::string aesKey = "short";
    EXPECT_THROW(EncryptAesEcb("a", aesKey), CryptoError);

    const std::string desKey = "12345678", initialisationVector = "short";
    EXPECT_THROW(EncryptDesCbc("a", desKey, initialisationVector), CryptoError);
}

TEST(Crypto, DecryptionRefusesBytesThatWereNotEncrypted) {
    const std::string aesKey(16, 'k');

    // Encrypted data consists of whole blocks of 16 bytes, and ends in padding.
    EXPECT_THROW(DecryptAesEcb("half a block", aesKey), CryptoError);
    EXPECT_THROW(DecryptAesEcb("these 16 letters", aesKey), CryptoError);  // a whole block, without padding
}

TEST(Crypto, HasherCanBeFinishedOnlyOnce) {
    Hasher hasher(Hasher::Kind::Md5);
    hasher.Finish();

    EXPECT_THROW(hasher.Finish(), CryptoError);
}

/// Returns what `function` of OpenSSL writes for the key.
template <typename Function>
std::string WriteKey(EVP_PKEY* pair, Function function) {
    std::string der(static_cast<size_t>(function(pair, nullptr)), '\0');
    auto* bytes = reinterpret_cast<unsigned char*>(der.data());
    function(pair, &bytes);
    return der;
}

TEST(Crypto, PrivateRsaKeyDecryptsWhatThePublicOneEncrypted) {
    EVP_PKEY* pair = EVP_RSA_gen(1024);
    const std::string publicData = WriteKey(pair, i2d_PUBKEY), privateData = WriteKey(pair, i2d_PrivateKey);
    EVP_PKEY_free(pair);
    const RsaKey publicKey = ReadRsaPublicKey(publicData), privateKey = ReadRsaPrivateKey(privateData);

    // The longest text that fits in one block: the 128 bytes of the key, less 11 bytes of padding.
    const std::string longest(117, 'x');
    for (const std::string& text : {std::string("欧斯楚"), std::string(), longest}) {
        const std::string encrypted = EncryptRsa(text, publicKey);
        EXPECT_EQ(encrypted.size(), 128u);
        EXPECT_EQ(DecryptRsa(encrypted, privateKey), text);
    }

    // Data of a wrong length and wrong or missing keys are refused.
    EXPECT_THROW(EncryptRsa(longest + "x", publicKey), CryptoError);
    EXPECT_THROW(DecryptRsa("short", privateKey), CryptoError);
    EXPECT_THROW(EncryptRsa("a", /*key=*/nullptr), CryptoError);
    EXPECT_EQ(ReadRsaPrivateKey(publicData), nullptr);
}

}  // namespace
}  // namespace engine
