#pragma once

#include <string>

#include "engine/base/Crypto.h"

namespace Telvo::VR::Cryptography {

class MD5 {
public:
    /// Returns the MD5 of `input` as 32 upper-case hexadecimal digits. FileUtils::GetFileMD5() returns
    /// lower-case ones.
    static std::string Sum(const std::string& input);
};

/// Encrypts and decrypts texts with DES-CBC. Use this only for data that is already stored in this format.
class DESHelper {
public:
    /// Returns the encrypted text in Base64. EncryptData() and DecryptData() use only the first 8 characters
    /// of `key`. `iv` must have 8 bytes.
    static std::string EncryptData(const std::string& plainText, const std::string& key,
                                   const std::string& iv);
    static std::string DecryptData(const std::string& b64EncryptedData, const std::string& key,
                                   const std::string& iv);
};

/// RSA with PKCS#1 v1.5 padding and keys of 1024 or 2048 bits.
class RSAHelper {
public:
    /// If one of the next two functions fails, it logs the reason and returns an empty text. Encrypted texts
    /// are in Base64.
    static std::string Encript(const std::string& value, const std::string& pemPublicKey);
    static std::string Decrypt(const std::string& encryptedData, const std::string& pemPrivateKey);

    /// The next two functions read a key from the text of a PEM file. They accept keys of 1024 and 2048 bits,
    /// but no 2048-bit public key in the format "RSA PUBLIC KEY". For other keys, they throw an
    /// InvalidArgumentError.
    static engine::RsaKey ConvertFromPemPublicKey(const std::string& pemFileConent);
    static engine::RsaKey ConvertFromPemPrivateKey(const std::string& pemFileConent);
};

}  // namespace Telvo::VR::Cryptography
