#include "outside/server/ClientFiles.h"

#include <chrono>
#include <stdexcept>
#include <thread>

#include "outside/server/File.h"

#include <nlohmann/json.hpp>

namespace outside {

namespace {

/// Returns the content of "envConfig.json": a table with the environment in which clients start, which has
/// the id 7. An environment is a set of server addresses.
nlohmann::ordered_json DescribeEnvironment(const ServerOptions& options) {
    nlohmann::ordered_json entry = {{"id", 7}, {"name", "local"}};
    const std::string address = "http://127.0.0.1:" + std::to_string(options.port);
    for (const char* name : {"bussiness_domain", "apigateway_domain", "meta_capability_domain",
                             "vr_server_login_domain", "vr_server_anonymous_login_domain", "pass_login_url",
                             "pta_domain", "s3_endpoint", "shop_domain", "vrfe_domain", "vr_web_domain"}) {
        entry[name] = address;
    }

    // Clients run code that they download from these addresses. The addresses end in /cdn, so that no other
    // path of this server can supply code.
    for (const char* name : {"internal_cdn_domain", "develop_cdn_domain_normal", "develop_cdn_domain_develop",
                             "develop_cdn_domain_audit"}) {
        entry[name] = address + "/cdn";
    }

    entry["cloudcontrol_ip"] = "127.0.0.1";
    entry["cloudcontrol_port"] = options.cloudPort;
    return {{"envs", {entry}}};
}

/// Writes `text` to the file unless the file has it already: several clients may start at the same time, so
/// only files that have to change are written.
void WriteIfChanged(const std::filesystem::path& file, const std::string& text) {
    for (int triesLeft = 20; ReadFile(file) != text; --triesLeft) {
        try {
            WriteFile(file, text);
        } catch (const std::runtime_error&) {
            // Try again for a second: a build may be replacing the folder's content just now.
            if (triesLeft == 0) throw;
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
        }
    }
}

}  // namespace

void WriteClientFiles(const std::filesystem::path& folder, const ServerOptions& options) {
    const std::string environment = DescribeEnvironment(options).dump(2) + "\n";
    std::filesystem::create_directories(folder);
    WriteIfChanged(folder / "envConfig.json", environment);
    // This file has the number of the app store or partner that has distributed the client.
    WriteIfChanged(folder / "channel.txt", "1");
}

}  // namespace outside
