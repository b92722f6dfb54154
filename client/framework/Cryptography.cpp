#include "client/framework/Cryptography.h"

#include "client/framework/LoggerUtils.h"
#include "engine/base/Errors.h"
#include "engine/base/Text.h"

namespace Telvo::VR::Cryptography {

namespace {

/// Error text for keys that have neither 1024 nor 2048 bits.
constexpr const char* WrongSize = "pem file content is incorrect, Only support the key size is 1024 or 2048";

/// Removes the header and footer lines from a PEM text and decodes the rest. `labels`: the names that these
/// lines may contain, such as "PUBLIC KEY".
std::string DecodePem(std::string text, std::initializer_list<const char*> labels) {
    for (const char* label : labels) {
        for (const char* boundary : {"BEGIN", "END"}) {
            const std::string line = engine::Format("-----{0} {1}-----", boundary, label);
            text = engine::ReplaceAll(text, line, "");
        }
    }
    return engine::FromBase64(text);
}

/// Returns the key for DES, which consists of the first 8 characters of `key`.
std::string ShortenDesKey(const std::string& key) {
    return engine::ToUtf8(engine::ToUtf16(key).substr(0, 8));
}

/// Returns the result of `convert`. If that throws, logs the error after `logPrefix`, and returns an empty
/// text.
template <typename Convert>
std::string EmptyOnError(const char* logPrefix, Convert&& convert) {
    try {
        return convert();
    } catch (const std::exception& error) {
        APPFramework::Utility::LoggerUtils::LogError(std::string(logPrefix) + error.what());
        return "";
    }
}

}  // namespace

std::string MD5::Sum(const std::string& input) { return engine::ToUpper(engine::ToHex(engine::Md5(input))); }

std::string DESHelper::EncryptData(const std::string& plainText, const std::string& key,
                                   const std::string& iv) {
    return engine::ToBase64(engine::EncryptDesCbc(plainText, ShortenDesKey(key), iv));
}

std::string DESHelper::DecryptData(const std::string& b64EncryptedData, const std::string& key,
                                   const std::string& iv) {
    const std::string desKey = ShortenDesKey(key);
    return engine::DecryptDesCbc(engine::FromBase64(b64EncryptedData), desKey, iv);
}

std::string RSAHelper::Encript(const std::string& value, const std::string& pemPublicKey) {
    return EmptyOnError("RSAHelper::Encript Exception:", [&] {
        return engine::ToBase64(engine::EncryptRsa(value, ConvertFromPemPublicKey(pemPublicKey)));
    });
}

std::string RSAHelper::Decrypt(const std::string& encryptedData, const std::string& pemPrivateKey) {
    return EmptyOnError("RSAHelper::Decrypt Exception:", [&] {
        return engine::DecryptRsa(engine::FromBase64(encryptedData), ConvertFromPemPrivateKey(pemPrivateKey));
    });
}

engine::RsaKey RSAHelper::ConvertFromPemPublicKey(const std::string& pemFileConent) {
    const std::string bytes = DecodePem(pemFileConent, {"PUBLIC KEY", "RSA PUBLIC KEY"});
    // Accept only three formats, which differ in their length: "RSA PUBLIC KEY" with 1024 bits (140 bytes),
    // and "PUBLIC KEY" with 1024 bits (162 bytes) or 2048 bits (294 bytes).
    const bool hasKnownSize = bytes.size() == 140 || bytes.size() == 162 || bytes.size() == 294;
    const engine::RsaKey key = hasKnownSize ? engine::ReadRsaPublicKey(bytes) : nullptr;
    if (!key) throw engine::InvalidArgumentError(WrongSize);
    return key;
}

engine::RsaKey RSAHelper::ConvertFromPemPrivateKey(const std::string& pemFileConent) {
    if (pemFileConent.empty())
        throw engine::ArgumentMissingError("pemFileConent", "This arg cann't be empty.");
    const std::string bytes = DecodePem(pemFileConent, {"RSA PRIVATE KEY", "PRIVATE KEY"});
    const engine::RsaKey key = engine::ReadRsaPrivateKey(bytes);

    // Unlike for a public key, don't check the length of the encoding: that omits leading zeros, so private
    // keys of the same size can differ in length.
    const size_t bits = engine::RsaSize(key) * 8;
    if (bits != 1024 && bits != 2048) throw engine::InvalidArgumentError(WrongSize);
    return key;
}

}  // namespace Telvo::VR::Cryptography
