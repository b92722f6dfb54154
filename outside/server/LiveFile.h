#pragma once

#include "outside/server/Json.h"
#include "outside/server/LocalServer.h"

namespace outside {

/// Returns the folder with the files that can be edited while the server runs.
std::filesystem::path AnswersFolder(const ServerOptions& options);

/// A JSON file in answers/ that can be edited while the server runs.
class LiveFile {
public:
    LiveFile(const ServerOptions& options, const std::string& name);

    /// Returns the file's current content. If the file is invalid, logs that once and returns the last valid
    /// content, or null if there was none.
    const Json& Read();

private:
    std::filesystem::path m_file;
    std::function<void(const std::string& line)> m_log;
    /// The file's text at the last call of Read(), even if it was invalid.
    std::string m_text;
    Json m_json;
};

}  // namespace outside
