#include "engine/net/Trust.h"

#include <openssl/ssl.h>

#include <mutex>
#include <string>

#include "engine/base/Log.h"
#include "engine/base/Settings.h"

namespace engine {

namespace {

X509_STORE* MakeStore(const std::string& authority) {
    X509_STORE* store = X509_STORE_new();
    X509_STORE_set_default_paths(store);
    if (!authority.empty() && X509_STORE_load_file(store, authority.c_str()) != 1) {
        LogError("Can't read the certificate authority in {0}, so its servers aren't trusted", authority);
    }
    return store;
}

}  // namespace

void TrustAuthorities(ssl_ctx_st* context) {
    // All connections share this store, so that the certificates are read only once.
    static std::mutex mutex;
    static X509_STORE* store = nullptr;
    // Never freed: other threads may still connect while the process ends.
    static std::string& authority = *new std::string;

    std::lock_guard lock(mutex);
    if (!store || authority != Settings::Get().authority) {
        X509_STORE_free(store);
        authority = Settings::Get().authority;
        store = MakeStore(authority);
    }
    SSL_CTX_set1_cert_store(context, store);
}

}  // namespace engine
