#pragma once

#include <string>

#include "engine/base/Crypto.h"

namespace Telvo::VR::Cryptography {

class MD5 {
public:
    /// 32 upper-case digits; a file's checksum has lower-case ones.
    static std::string Sum(const std::string& input);
};

/// DES-CBC, for data that others already store this way.
class DESHelper {
public:
    /// The cipher text in Base64. The first 8 characters of `key` count; `iv` has 8 bytes.
    static std::string EncryptData(const std::string& plainText, const std::string& key,
                                   const std::string& iv);
    static std::string DecryptData(const std::string& b64EncryptedData, const std::string& key,
                                   const std::string& iv);
};

/// RSA with PKCS#1 v1.5 padding and keys of 1024 or 2048 bits.
class RSAHelper {
public:
    /// Both answer the empty text, and log why, when it can't be done.
    static std::string Encript(const std::string& value, const std::string& pemPublicKey);
    static std::string Decrypt(const std::string& encryptedData, const std::string& pemPrivateKey);

    /// Throw an InvalidArgumentError for other key sizes.
    static engine::RsaKey ConvertFromPemPublicKey(const std::string& pemFileConent);
    static engine::RsaKey ConvertFromPemPrivateKey(const std::string& pemFileConent);
};

}  // namespace Telvo::VR::Cryptography
