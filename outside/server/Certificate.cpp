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

template <class T>
T Checked(T result) {
    if (!result) throw std::runtime_error("OpenSSL can't make a certificate or a random key");
    return result;
}

struct Identity {
    Owned<X509> certificate;
    Owned<EVP_PKEY> key;
};

std::string ToPem(const Identity& identity) {
    Owned<BIO> memory(Checked(BIO_new(BIO_s_mem())));
    Checked(PEM_write_bio_X509(memory.get(), identity.certificate.get()));
    Checked(
        PEM_write_bio_PrivateKey(memory.get(), identity.key.get(), nullptr, nullptr, 0, nullptr, nullptr));
    char* data = nullptr;
    long size = BIO_get_mem_data(memory.get(), &data);
    return std::string(data, size_t(size));
}

Identity FromPem(const std::string& text) {
    Owned<BIO> memory(Checked(BIO_new_mem_buf(text.data(), int(text.size()))));
    Identity identity;
    identity.certificate.reset(Checked(PEM_read_bio_X509(memory.get(), nullptr, nullptr, nullptr)));
    identity.key.reset(Checked(PEM_read_bio_PrivateKey(memory.get(), nullptr, nullptr, nullptr)));
    return identity;
}

void AddExtension(X509* certificate, X509* issuer, int kind, const std::string& value) {
    X509V3_CTX context;
    X509V3_set_ctx(&context, issuer, certificate, nullptr, nullptr, 0);
    Owned<X509_EXTENSION> extension(Checked(X509V3_EXT_conf_nid(nullptr, &context, kind, value.c_str())));
    Checked(X509_add_ext(certificate, extension.get(), -1));
}

/// Creates a certificate with a new key, valid from yesterday on for ten years. It isn't signed yet.
Identity MakeUnsignedCertificate(const std::string& name) {
    Identity identity{Owned<X509>(Checked(X509_new())), Owned<EVP_PKEY>(Checked(EVP_EC_gen("P-256")))};
    X509* certificate = identity.certificate.get();
    uint64_t serial = 0;
    Checked(RAND_bytes(reinterpret_cast<unsigned char*>(&serial), sizeof serial) == 1);
    X509_set_version(certificate, X509_VERSION_3);
    ASN1_INTEGER_set_uint64(X509_get_serialNumber(certificate), serial);
    X509_gmtime_adj(X509_getm_notBefore(certificate), -24 * 3600);
    X509_gmtime_adj(X509_getm_notAfter(certificate), 3650L * 24 * 3600);
    X509_set_pubkey(certificate, identity.key.get());
    X509_NAME_add_entry_by_txt(X509_get_subject_name(certificate), "CN", MBSTRING_UTF8,
                               reinterpret_cast<const unsigned char*>(name.c_str()), -1, -1, 0);
    return identity;
}

}  // namespace

std::string MakeAuthority() {
    Identity authority = MakeUnsignedCertificate("Ostrel local authority");
    X509* certificate = authority.certificate.get();
    X509_set_issuer_name(certificate, X509_get_subject_name(certificate));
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
    std::string names;
    for (const std::string& host : hosts) {
        bool address = host.find_first_not_of("0123456789.") == std::string::npos;
        names += (names.empty() ? "" : ",") + std::string(address ? "IP:" : "DNS:") + host;
    }
    X509_set_issuer_name(certificate, X509_get_subject_name(issuer));
    AddExtension(certificate, issuer, NID_subject_alt_name, names);
    AddExtension(certificate, issuer, NID_ext_key_usage, "serverAuth");
    AddExtension(certificate, issuer, NID_authority_key_identifier, "keyid:always");
    Checked(X509_sign(certificate, authority.key.get(), EVP_sha256()));
    return ToPem(issued);
}

std::string PublicPart(const std::string& certificateAndKey) {
    std::string end = "-----END CERTIFICATE-----\n";
    return certificateAndKey.substr(0, certificateAndKey.find(end) + end.size());
}

std::string RandomKey(size_t bytes) {
    std::vector<unsigned char> random(bytes);
    Checked(RAND_bytes(random.data(), int(bytes)) == 1);
    std::string text;
    for (unsigned char byte : random) {
        text += "0123456789abcdef"[byte >> 4];
        text += "0123456789abcdef"[byte & 15];
    }
    return text;
}

}  // namespace outside
