#pragma once

#include "outside/server/Json.h"
#include "outside/server/LocalServer.h"

namespace outside {

/// Where the files are that a person may edit while the server runs.
std::filesystem::path AnswersFolder(const ServerOptions& options);

/// One of the JSON files in answers/, which a person may edit while the server runs.
class LiveFile {
public:
    LiveFile(const ServerOptions& options, const std::string& name);

    /// As the file is at this moment. A broken one is logged once, and what it held before still counts; null
    /// when there was nothing yet.
    const Json& Read();

private:
    std::filesystem::path m_file;
    std::function<void(const std::string& line)> m_log;
    std::string m_text;
    Json m_json;
};

}  // namespace outside
