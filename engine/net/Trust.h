#pragma once

struct ssl_ctx_st;

namespace engine {

/// Makes a TLS context (OpenSSL's SSL_CTX) verify certificates against the system's certificate authorities,
/// and the extra one in the file that Settings::authority names. Can be called from any thread.
void TrustAuthorities(ssl_ctx_st* context);

}  // namespace engine
