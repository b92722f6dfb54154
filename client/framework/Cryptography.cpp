#include "client/framework/Cryptography.h"

#include "client/framework/LoggerUtils.h"
#include "engine/base/Errors.h"
#include "engine/base/Text.h"

namespace Telvo::VR::Cryptography {

namespace {

constexpr const char* WrongSize = "pem file content is incorrect, Only support the key size is 1024 or 2048";

/// The decoded bytes between the header and footer lines of `forms`.
std::string DecodePem(std::string text, std::initializer_list<const char*> forms) {
    for (const char* form : forms) {
        for (const char* edge : {"BEGIN", "END"}) {
            text = engine::ReplaceAll(text, engine::Format("-----{0} {1}-----", edge, form), "");
        }
    }
    return engine::FromBase64(text);
}

/// The whole numbers of a private key's structure, one after the other.
class KeyReader {
public:
    explicit KeyReader(const std::string& bytes) : m_bytes(bytes) {}

    /// Steps into a structure: what follows is its content.
    void Enter() { Head(0x30); }
    /// Without the zero byte that leads a number whose top bit is set.
    std::string Number() {
        const size_t size = Head(0x02);
        if (size > m_bytes.size() - m_at) throw engine::InvalidArgumentError(WrongSize);
        std::string number = m_bytes.substr(m_at, size);
        m_at += size;
        if (number.size() > 1 && number[0] == '\0') number.erase(0, 1);
        return number;
    }

private:
    uint8_t Byte() {
        if (m_at >= m_bytes.size()) throw engine::InvalidArgumentError(WrongSize);
        return static_cast<uint8_t>(m_bytes[m_at++]);
    }
    size_t Head(uint8_t kind) {
        if (Byte() != kind) throw engine::InvalidArgumentError(WrongSize);
        size_t size = Byte();
        if (size < 0x80) return size;
        const size_t digits = size & 0x7F;
        if (digits > 4) throw engine::InvalidArgumentError(WrongSize);
        size = 0;
        for (size_t i = 0; i < digits; ++i) size = size << 8 | Byte();
        return size;
    }

    const std::string& m_bytes;
    size_t m_at = 0;
};

template <typename Work>
std::string OrEmpty(const char* complaint, Work&& work) {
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
    return OrEmpty("RSAHelper::Encript Exception:", [&] {
        return engine::ToBase64(engine::EncryptRsa(value, ConvertFromPemPublicKey(pemPublicKey)));
    });
}

std::string RSAHelper::Decrypt(const std::string& encryptedData, const std::string& pemPrivateKey) {
    return OrEmpty("RSAHelper::Decrypt Exception:", [&] {
        return engine::DecryptRsa(engine::FromBase64(encryptedData), ConvertFromPemPrivateKey(pemPrivateKey));
    });
}

engine::RsaPublicKey RSAHelper::ConvertFromPemPublicKey(const std::string& pemFileConent) {
    const std::string bytes = DecodePem(pemFileConent, {"PUBLIC KEY", "RSA PUBLIC KEY"});
    // The length tells the key's form and size, and so where its modulus stands.
    struct Form {
        size_t length, modulusAt, modulusSize;
    };
    for (const Form& form : {Form{140, 7, 128}, Form{162, 29, 128}, Form{294, 33, 256}}) {
        if (bytes.size() != form.length) continue;
        return {bytes.substr(form.modulusAt, form.modulusSize),
                bytes.substr(form.modulusAt + form.modulusSize + 2, 3)};
    }
    throw engine::InvalidArgumentError(WrongSize);
}

engine::RsaPrivateKey RSAHelper::ConvertFromPemPrivateKey(const std::string& pemFileConent) {
    if (pemFileConent.empty())
        throw engine::ArgumentMissingError("pemFileConent", "This arg cann't be empty.");
    const std::string bytes = DecodePem(pemFileConent, {"RSA PRIVATE KEY", "PRIVATE KEY"});
    KeyReader reader(bytes);
    reader.Enter();
    reader.Number();  // the version
    engine::RsaPrivateKey key;
    for (std::string* number : {&key.modulus, &key.publicExponent, &key.privateExponent, &key.prime1,
                                &key.prime2, &key.exponent1, &key.exponent2, &key.coefficient}) {
        *number = reader.Number();
    }
    // The modulus tells the size: the other numbers' leading zeros make keys of one size differ.
    if (key.modulus.size() != 128 && key.modulus.size() != 256) throw engine::InvalidArgumentError(WrongSize);
    return key;
}

}  // namespace Telvo::VR::Cryptography
