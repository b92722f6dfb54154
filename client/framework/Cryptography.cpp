#include "client/framework/Cryptography.h"

#include "client/framework/LoggerUtils.h"
#include "engine/base/Errors.h"
#include "engine/base/Text.h"

namespace Telvo::VR::Cryptography {

namespace {

constexpr const char* WrongSize = "pem file content is incorrect, Only support the key size is 1024 or 2048";

/// Removes the header and footer lines from a PEM text and decodes the rest. `forms`: the names that these
/// lines may contain, such as "PUBLIC KEY".
std::string DecodePem(std::string text, std::initializer_list<const char*> forms) {
    for (const char* form : forms) {
        for (const char* edge : {"BEGIN", "END"}) {
            text = engine::ReplaceAll(text, engine::Format("-----{0} {1}-----", edge, form), "");
        }
    }
    return engine::FromBase64(text);
}

template <typename Work>
std::string EmptyOnError(const char* complaint, Work&& work) {
    try {
        return work();
    } catch (const std::exception& error) {
        APPFramework::Utility::LoggerUtils::LogError(std::string(complaint) + error.what());
        return "";
    }
}

}  // namespace

std::string MD5::Sum(const std::string& input) { return engine::ToUpper(engine::ToHex(engine::Md5(input))); }

std::string DESHelper::EncryptData(const std::string& plainText, const std::string& key,
                                   const std::string& iv) {
    const std::string first = engine::ToUtf8(engine::ToUtf16(key).substr(0, 8));
    return engine::ToBase64(engine::EncryptDesCbc(plainText, first, iv));
}

std::string DESHelper::DecryptData(const std::string& b64EncryptedData, const std::string& key,
                                   const std::string& iv) {
    const std::string first = engine::ToUtf8(engine::ToUtf16(key).substr(0, 8));
    return engine::DecryptDesCbc(engine::FromBase64(b64EncryptedData), first, iv);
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
    const bool known = bytes.size() == 140 || bytes.size() == 162 || bytes.size() == 294;
    const engine::RsaKey key = known ? engine::ReadRsaPublicKey(bytes) : nullptr;
    if (!key) throw engine::InvalidArgumentError(WrongSize);
    return key;
}

engine::RsaKey RSAHelper::ConvertFromPemPrivateKey(const std::string& pemFileConent) {
    if (pemFileConent.empty())
        throw engine::ArgumentMissingError("pemFileConent", "This arg cann't be empty.");
    const engine::RsaKey key =
        engine::ReadRsaPrivateKey(DecodePem(pemFileConent, {"RSA PRIVATE KEY", "PRIVATE KEY"}));
    // Check the size of the key itself, not the length of its encoding. The encoding omits leading zeros, so
    // keys of the same size can differ in length.
    const size_t size = engine::RsaSize(key);
    if (size != 128 && size != 256) throw engine::InvalidArgumentError(WrongSize);
    return key;
}

}  // namespace Telvo::VR::Cryptography
