#include "outside/server/LiveFile.h"

#include "outside/server/File.h"

namespace outside {

std::filesystem::path AnswersFolder(const ServerOptions& options) {
    // The build defines ANSWERS as the path of answers/ in the source tree.
    return options.answersFolder.empty() ? ANSWERS : options.answersFolder;
}

LiveFile::LiveFile(const ServerOptions& options, const std::string& name)
    : m_file(AnswersFolder(options) / name), m_log(options.log) {}

const Json& LiveFile::Read() {
    // Compare the text, not the file's date: the last call may have read a file that an editor had only half
    // written.
    std::string text = ReadFile(m_file);
    if (text == m_text) return m_json;

    m_text = std::move(text);  // even if it is invalid, so that this is logged only once
    try {
        m_json = Json::parse(m_text);
    } catch (const Json::exception& error) {
        // Go on with the last valid content.
        if (m_log) m_log(m_file.string() + ": " + error.what());
    }
    return m_json;
}

}  // namespace outside
