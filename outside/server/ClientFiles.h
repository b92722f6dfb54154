#pragma once

#include "outside/server/LocalServer.h"

#include <filesystem>

namespace outside {

/// Writes what a client reads at its start to find this server: "envConfig.json" and "channel.txt". No secret
/// is in them; the client gets the key pair from "server.json".
void WriteClientFiles(const std::filesystem::path& folder, const ServerOptions& options);

}  // namespace outside
