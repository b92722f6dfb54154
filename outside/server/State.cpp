#include "outside/server/State.h"

#include "outside/server/File.h"

#include <boost/asio/ip/tcp.hpp>
#include <nlohmann/json.hpp>

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <iterator>

namespace outside {

State::State(const std::filesystem::path& folder) : m_folder(std::filesystem::absolute(folder)) {
    std::filesystem::create_directories(m_folder);
}

State::~State() { DropLock(); }

bool State::TakeLock() {
    std::string file = m_folder / "server.lock";
    if (m_lockFile < 0) m_lockFile = open(file.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    if (m_lockFile < 0) throw std::runtime_error("cannot open " + file);
    return flock(m_lockFile, LOCK_EX | LOCK_NB) == 0;
}

void State::DropLock() {
    // Don't use LOCK_UN: it would release the lock for the child process, too.
    if (m_lockFile >= 0) close(m_lockFile);
    m_lockFile = -1;
}

bool State::HasClients() const {
    // Each client that ./run has started holds a shared lock on this file.
    const int file = open((m_folder / "clients.lock").c_str(), O_RDWR | O_CLOEXEC);
    if (file < 0) return false;

    // An exclusive lock is possible only if no client holds a shared one. Closing the file releases it.
    const bool hasNoClient = flock(file, LOCK_EX | LOCK_NB) == 0;
    close(file);
    return !hasNoClient;
}

ServerOptions State::Load() const {
    ServerOptions firstRunOptions;
    firstRunOptions.authorityFile = m_folder / "server-authority.pem";
    try {
        // A file from an older version lacks the values that are read with value(). They stay empty then, as
        // on the first run.
        ServerOptions stored = firstRunOptions;
        nlohmann::json json = nlohmann::json::parse(ReadFile(m_folder / "server.json"));
        json.at("port").get_to(stored.port);
        json.at("securePort").get_to(stored.securePort);
        stored.cloudPort = json.value("cloudPort", stored.cloudPort);
        json.at("accessKey").get_to(stored.accessKey);
        json.at("secretKey").get_to(stored.secretKey);
        stored.accountKey = json.value("accountKey", stored.accountKey);
        stored.analyticsKey = json.value("analyticsKey", stored.analyticsKey);
        stored.statisticsKey = json.value("statisticsKey", stored.statisticsKey);
        stored.voiceAppId = json.value("voiceAppId", stored.voiceAppId);
        stored.unitServiceId = json.value("unitServiceId", stored.unitServiceId);
        stored.smartChatSkillId = json.value("smartChatSkillId", stored.smartChatSkillId);
        stored.lipSyncAppId = json.value("lipSyncAppId", stored.lipSyncAppId);
        stored.lipSyncAppKey = json.value("lipSyncAppKey", stored.lipSyncAppKey);
        stored.photoSalt = json.value("photoSalt", stored.photoSalt);
        stored.sentenceSalt = json.value("sentenceSalt", stored.sentenceSalt);
        json.at("controlKey").get_to(stored.controlKey);
        json.at("authority").get_to(stored.authority);
        return stored;
    } catch (const nlohmann::json::exception&) {
        return firstRunOptions;
    }
}

/// Stores the options for the next run. Clients read their keys from the same file.
void State::Save(const ServerOptions& options) const {
    nlohmann::ordered_json stored = {
        {"port", options.port},
        {"securePort", options.securePort},
        {"cloudPort", options.cloudPort},
        {"accessKey", options.accessKey},
        {"secretKey", options.secretKey},
        {"accountKey", options.accountKey},
        {"analyticsKey", options.analyticsKey},
        {"statisticsKey", options.statisticsKey},
        {"voiceAppId", options.voiceAppId},
        {"unitServiceId", options.unitServiceId},
        {"smartChatSkillId", options.smartChatSkillId},
        {"lipSyncHost", "127.0.0.1:" + std::to_string(options.securePort)},
        {"lipSyncAppId", options.lipSyncAppId},
        {"lipSyncAppKey", options.lipSyncAppKey},
        {"photoSalt", options.photoSalt},
        {"sentenceSalt", options.sentenceSalt},
        {"controlKey", options.controlKey},
        {"authority", options.authority},
        // Address of the terms and the privacy policy. A client shows them before it knows any other address.
        {"webHost", "http://127.0.0.1:" + std::to_string(options.port)},
    };
    WriteFile(m_folder / "server.json", stored.dump(2) + "\n");
}

std::string State::FindRunningServer() const {
    const ServerOptions options = Load();
    if (options.port == 0) return "";  // no server has stored its port yet

    boost::asio::ip::tcp::iostream stream;
    stream.expires_after(std::chrono::seconds(2));
    stream.connect("127.0.0.1", std::to_string(options.port));
    stream << "GET /control/health HTTP/1.1\r\nHost: 127.0.0.1\r\nConnection: close\r\n\r\n" << std::flush;
    const std::string response(std::istreambuf_iterator<char>(stream), {});

    // The response contains the server's key. Check it: another build's server may have this port now.
    const bool isOurServer = response.find("\"" + options.accessKey + "\"") != std::string::npos;
    return isOurServer ? "http://127.0.0.1:" + std::to_string(options.port) : "";
}

}  // namespace outside
