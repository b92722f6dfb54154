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

TEST(Crypto, GivesTheKnownAnswers) {
    const std::string quick = "The quick brown fox jumps over the lazy dog";
    const std::string aesKey = FromHex("000102030405060708090a0b0c0d0e0f");
    const std::string aesBlock = FromHex("00112233445566778899aabbccddeeff");
    const struct {
        const char* what;
        std::string answer, expected;
    } cases[] = {
        {"MD5", ToHex(Md5(quick)), "9e107d9d372bb6826bd81d3542a419d6"},
        {"MD5 of nothing", ToHex(Md5("")), "d41d8cd98f00b204e9800998ecf8427e"},
        {"SHA-256", ToHex(Sha256("abc")), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"},
        {"HMAC", ToHex(HmacSha256("key", quick)),
         "f7bc83f430538424b13298e6aa6fb143ef4d59a14946175997479dbc2d1a3cd8"},
        {"AES block", ToHex(EncryptAesEcb(aesBlock, aesKey)).substr(0, 32),
         "69c4e0d86a7b0430d8cdb78070b4c55a"},
        {"DES block",
         ToHex(EncryptDesCbc("Now is t", FromHex("0123456789abcdef"), std::string(8, '\0'))).substr(0, 16),
         "3fa40e8a984d4815"},
        {"Base64 0", ToBase64(""), ""},
        {"Base64 1", ToBase64("f"), "Zg=="},
        {"Base64 2", ToBase64("fo"), "Zm8="},
        {"Base64 3", ToBase64("\xFB\xFF\xBF"), "+/+/"},
    };
    for (const auto& c : cases) EXPECT_EQ(c.answer, c.expected) << c.what;
}

TEST(Crypto, EveryLengthComesBack) {
    for (const size_t length : {0, 1, 7, 8, 15, 16, 17, 100000}) {
        const std::string bytes = RandomBytes(length), key = RandomBytes(8), iv = RandomBytes(8);
        EXPECT_EQ(DecryptDesCbc(EncryptDesCbc(bytes, key, iv), key, iv), bytes);
        for (const size_t size : {16, 24, 32}) {
            const std::string wide = RandomBytes(size);
            EXPECT_EQ(DecryptAesEcb(EncryptAesEcb(bytes, wide), wide), bytes);
        }
        EXPECT_EQ(FromBase64(ToBase64(bytes)), bytes);
        EXPECT_EQ(GUnzip(GZip(bytes)), bytes);
    }
    EXPECT_EQ(FromBase64(" Zm9v\r\nYg = =\n"), "foob");
    EXPECT_EQ(GUnzip(GZip("one ") + GZip("two")), "one two");
}

TEST(Crypto, RefusesWhatItCantWorkOn) {
    for (const char* text : {"Zg", "Zg=", "Z===", "====", "Zg==Zg==", "Zm=v", "Zm9v!", "Zm-_"}) {
        EXPECT_THROW(FromBase64(text), CryptoError) << text;
    }
    const std::string packed = GZip(std::string(100000, 'a'));
    EXPECT_EQ(GUnzip(packed, 100000).size(), 100000u);
    EXPECT_THROW(GUnzip(packed, 99999), CryptoError);
    EXPECT_THROW(GUnzip(packed.substr(0, packed.size() - 1)), CryptoError);
    EXPECT_THROW(GUnzip("plain"), CryptoError);
    EXPECT_THROW(GUnzip(""), CryptoError);

    EXPECT_THROW(EncryptAesEcb("a", "short"), CryptoError);
    EXPECT_THROW(EncryptDesCbc("a", "12345678", "short"), CryptoError);
    EXPECT_THROW(DecryptAesEcb("not whole blocks", std::string(16, 'k')), CryptoError);
    Hasher hasher(Hasher::Kind::Md5);
    hasher.Finish();
    EXPECT_THROW(hasher.Finish(), CryptoError);
}

TEST(Crypto, RsaWorksWithTheBytesOfAKeyFile) {
    EVP_PKEY* made = EVP_RSA_gen(1024);
    const auto write = [&](auto function) {
        std::string der(static_cast<size_t>(function(made, nullptr)), '\0');
        auto* bytes = reinterpret_cast<unsigned char*>(der.data());
        function(made, &bytes);
        return der;
    };
    const RsaKey open = ReadRsaPublicKey(write(i2d_PUBKEY)),
                 secret = ReadRsaPrivateKey(write(i2d_PrivateKey));
    EXPECT_EQ(ReadRsaPrivateKey(write(i2d_PUBKEY)), nullptr);
    EVP_PKEY_free(made);

    const std::string longest(117, 'x');
    for (const std::string& text : {std::string("欧斯楚"), std::string(), longest}) {
        const std::string hidden = EncryptRsa(text, open);
        EXPECT_EQ(hidden.size(), 128u);
        EXPECT_EQ(DecryptRsa(hidden, secret), text);
    }
    EXPECT_THROW(EncryptRsa(longest + "x", open), CryptoError);
    EXPECT_THROW(EncryptRsa("a", {}), CryptoError);
    EXPECT_THROW(DecryptRsa("short", secret), CryptoError);
}

}  // namespace
}  // namespace engine
