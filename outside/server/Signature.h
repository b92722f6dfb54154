#pragma once

#include "outside/server/LocalServer.h"

#include <string>

namespace outside {

// Clients sign requests with the text "qor-auth-v1/KEY/TIME/SECONDS/host/CODE". KEY is the access key. The
// signature is valid from TIME on for SECONDS. CODE is an HMAC of a text that client and server both derive
// from the request.

/// Returns whether `signature` was made for `text` with this server's key pair and hasn't expired.
bool IsValidSignature(const std::string& signature, const std::string& text, const ServerOptions& options);

/// Returns the text to sign for an HTTP request: method, path, query and host, one per line. Clients build
/// the same text, so every character counts.
std::string TextToSign(const Request& request);

/// Signs `text` with this server's key pair, as clients do. The signature is valid for some minutes.
std::string Sign(const std::string& text, const ServerOptions& options);

/// Returns a handler that passes requests to `handler` if their header "X-Qor-Signature" is valid, and
/// otherwise responds with status 403.
LocalServer::Handler RequireSignature(const LocalServer& server, LocalServer::Handler handler);

}  // namespace outside
