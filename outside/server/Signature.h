#pragma once

#include "outside/server/LocalServer.h"

#include <string>

namespace outside {

// Who calls signs in the scheme "qor-auth-v1": "qor-auth-v1/KEY/TIME/SECONDS/host/CODE", where the code
// covers a text that both sides derive from the request.

/// Whether the signature was made with this server's pair for that text, and is still good.
bool IsSigned(const std::string& signature, const std::string& text, const ServerOptions& options);

/// The text for an HTTP request: method, path, query and host, a line each.
std::string TextToSign(const Request& request);

/// The signature of a caller who has this server's pair, good for some minutes.
std::string Sign(const std::string& text, const ServerOptions& options);

/// Answers 403 to a request whose header "X-Qor-Signature" isn't right, and hands on all others.
LocalServer::Handler OnlySigned(const LocalServer& server, LocalServer::Handler handler);

}  // namespace outside
