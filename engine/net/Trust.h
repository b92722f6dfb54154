#pragma once

struct ssl_ctx_st;

namespace engine {

/// Makes a TLS context (OpenSSL's SSL_CTX) check its peers against the system's authorities and the one that
/// Settings::authority names. From any thread.
void TrustAuthorities(ssl_ctx_st* context);

}  // namespace engine
