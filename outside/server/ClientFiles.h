#pragma once

#include "outside/server/LocalServer.h"

#include <filesystem>

namespace outside {

/// Writes the files that a client reads at its start to find this server: "envConfig.json" and "channel.txt".
/// They contain no secrets; the client reads its keys from "server.json".
void WriteClientFiles(const std::filesystem::path& folder, const ServerOptions& options);

}  // namespace outside
