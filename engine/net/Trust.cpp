#include "engine/net/Trust.h"

#include <openssl/ssl.h>

#include <mutex>
#include <string>

#include "engine/base/Log.h"
#include "engine/base/Settings.h"

namespace engine {

namespace {

/// Creates a store with the system's certificate authorities and the one in `extraFile`, if that isn't empty.
X509_STORE* MakeStore(const std::string& extraFile) {
    X509_STORE* store = X509_STORE_new();
    X509_STORE_set_default_paths(store);
    if (!extraFile.empty() && X509_STORE_load_file(store, extraFile.c_str()) != 1) {
        LogError("Can't read the certificate authority in {0}, so its servers aren't trusted", extraFile);
    }
    return store;
}

}  // namespace

void TrustAuthorities(ssl_ctx_st* context) {
    // All connections share this store, so that the certificates are read only once.
    static std::mutex mutex;
    static X509_STORE* store = nullptr;
    // The value of Settings::authority with which `store` was made. Never freed: other threads may still
    // connect while the process ends.
    static std::string& storeFile = *new std::string;

    std::lock_guard lock(mutex);
    const bool isUpToDate = store && storeFile == Settings::Get().authority;
    if (!isUpToDate) {
        // Connections that use the old store keep their own reference to it.
        X509_STORE_free(store);
        storeFile = Settings::Get().authority;
        store = MakeStore(storeFile);
    }
    SSL_CTX_set1_cert_store(context, store);
}

}  // namespace engine
