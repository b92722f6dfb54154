#include "outside/server/Certificate.h"

#include <openssl/bio.h>
#include <openssl/ec.h>
#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/rand.h>
#include <openssl/x509v3.h>

#include <cctype>
#include <memory>
#include <stdexcept>

namespace outside {

namespace {

struct Free {
    void operator()(BIO* bio) const { BIO_free(bio); }
    void operator()(EVP_PKEY* key) const { EVP_PKEY_free(key); }
    void operator()(X509* certificate) const { X509_free(certificate); }
    void operator()(X509_EXTENSION* extension) const { X509_EXTENSION_free(extension); }
};
template <class T>
using Owned = std::unique_ptr<T, Free>;

/// Returns the result of an OpenSSL function. Throws if it is 0 or null, which means that the function has
/// failed.
template <class T>
T Checked(T result) {
    if (!result) throw std::runtime_error("OpenSSL can't make a certificate or a random key");
    return result;
}

struct Identity {
    Owned<X509> certificate;
    Owned<EVP_PKEY> key;
};

/// Returns the certificate and then its private key as PEM text.
std::string ToPem(const Identity& identity) {
    Owned<BIO> memory(Checked(BIO_new(BIO_s_mem())));
    Checked(PEM_write_bio_X509(memory.get(), identity.certificate.get()));
    // Without a cipher and a password, the key is stored unencrypted.
    Checked(
        PEM_write_bio_PrivateKey(memory.get(), identity.key.get(), nullptr, nullptr, 0, nullptr, nullptr));

    char* data = nullptr;
    long size = BIO_get_mem_data(memory.get(), &data);
    return std::string(data, size_t(size));
}

/// Reads what ToPem() has returned.
Identity FromPem(const std::string& text) {
    // The null arguments below mean that OpenSSL creates the objects, and that the key has no password.
    Owned<BIO> memory(Checked(BIO_new_mem_buf(text.data(), int(text.size()))));
    Identity identity;
    identity.certificate.reset(Checked(PEM_read_bio_X509(memory.get(), nullptr, nullptr, nullptr)));
    identity.key.reset(Checked(PEM_read_bio_PrivateKey(memory.get(), nullptr, nullptr, nullptr)));
    return identity;
}

/// Adds a statement about the certificate, such as the hosts for which it is valid. `kind` is one of
/// OpenSSL's NID constants, and `value` is written as in OpenSSL's configuration files.
void AddExtension(X509* certificate, X509* issuer, int kind, const std::string& value) {
    X509V3_CTX context;
    X509V3_set_ctx(&context, issuer, certificate, /*req=*/nullptr, /*crl=*/nullptr, /*flags=*/0);
    Owned<X509_EXTENSION> extension(
        Checked(X509V3_EXT_conf_nid(/*conf=*/nullptr, &context, kind, value.c_str())));
    constexpr int AtTheEnd = -1;
    Checked(X509_add_ext(certificate, extension.get(), AtTheEnd));
}

/// Creates a certificate with a new key, valid from yesterday on for ten years. It isn't signed yet.
Identity MakeUnsignedCertificate(const std::string& name) {
    Identity identity{Owned<X509>(Checked(X509_new())), Owned<EVP_PKEY>(Checked(EVP_EC_gen("P-256")))};
    X509* certificate = identity.certificate.get();
    X509_set_version(certificate, X509_VERSION_3);

    uint64_t serial = 0;
    Checked(RAND_bytes(reinterpret_cast<unsigned char*>(&serial), sizeof serial) == 1);
    ASN1_INTEGER_set_uint64(X509_get_serialNumber(certificate), serial);

    constexpr long Day = 24 * 3600;
    X509_gmtime_adj(X509_getm_notBefore(certificate), -Day);
    X509_gmtime_adj(X509_getm_notAfter(certificate), 3650 * Day);

    X509_set_pubkey(certificate, identity.key.get());
    constexpr int WholeText = -1, AtTheEnd = -1, AsNewEntry = 0;
    X509_NAME_add_entry_by_txt(X509_get_subject_name(certificate), "CN", MBSTRING_UTF8,
                               reinterpret_cast<const unsigned char*>(name.c_str()), WholeText, AtTheEnd,
                               AsNewEntry);
    return identity;
}

/// Returns the hosts as OpenSSL expects them in a certificate, such as "DNS:localhost,IP:127.0.0.1".
std::string ToAlternativeNames(const std::vector<std::string>& hosts) {
    std::string names;
    for (const std::string& host : hosts) {
        const bool isIpAddress = host.find_first_not_of("0123456789.") == std::string::npos;
        if (!names.empty()) names += ",";
        names += isIpAddress ? "IP:" : "DNS:";
        names += host;
    }
    return names;
}

}  // namespace

std::string MakeAuthority() {
    Identity authority = MakeUnsignedCertificate("Ostrel local authority");
    X509* certificate = authority.certificate.get();
    // The authority issues and signs its own certificate.
    X509_set_issuer_name(certificate, X509_get_subject_name(certificate));
    // This certificate may only sign others, which refer to it by a hash of its key.
    AddExtension(certificate, certificate, NID_basic_constraints, "critical,CA:TRUE");
    AddExtension(certificate, certificate, NID_key_usage, "critical,keyCertSign");
    AddExtension(certificate, certificate, NID_subject_key_identifier, "hash");
    Checked(X509_sign(certificate, authority.key.get(), EVP_sha256()));
    return ToPem(authority);
}

std::string IssueCertificate(const std::string& authorityText, const std::vector<std::string>& hosts) {
    Identity authority = FromPem(authorityText);
    Identity issued = MakeUnsignedCertificate("Ostrel local server");
    X509* certificate = issued.certificate.get();
    X509* issuer = authority.certificate.get();
    X509_set_issuer_name(certificate, X509_get_subject_name(issuer));
    // The certificate is only valid for these hosts, and only for servers.
    AddExtension(certificate, issuer, NID_subject_alt_name, ToAlternativeNames(hosts));
    AddExtension(certificate, issuer, NID_ext_key_usage, "serverAuth");
    // Name the authority by the hash of its key.
    AddExtension(certificate, issuer, NID_authority_key_identifier, "keyid:always");
    Checked(X509_sign(certificate, authority.key.get(), EVP_sha256()));
    return ToPem(issued);
}

std::string PublicPart(const std::string& certificateAndKey) {
    // The certificate comes first, then the private key.
    const std::string lastLine = "-----END CERTIFICATE-----\n";
    return certificateAndKey.substr(0, certificateAndKey.find(lastLine) + lastLine.size());
}

std::string RandomKey(size_t byteCount) {
    std::vector<unsigned char> random(byteCount);
    Checked(RAND_bytes(random.data(), int(byteCount)) == 1);

    constexpr char Digits[] = "0123456789abcdef";
    std::string text;
    for (unsigned char byte : random) {
        text += Digits[byte >> 4];
        text += Digits[byte & 15];
    }
    return text;
}

}  // namespace outside
