#include "outside/server/ClientFiles.h"

#include <chrono>
#include <stdexcept>
#include <thread>

#include "outside/server/File.h"

#include <nlohmann/json.hpp>

namespace outside {

void WriteClientFiles(const std::filesystem::path& folder, const ServerOptions& options) {
    // Describe the environment with the id 7, in which clients start. An environment is a set of server
    // addresses.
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
    const nlohmann::ordered_json table = {{"envs", {entry}}};

    std::filesystem::create_directories(folder);
    const std::pair<const char*, std::string> files[] = {{"envConfig.json", table.dump(2) + "\n"},
                                                         {"channel.txt", "1"}};
    for (const auto& [name, text] : files) {
        // Write only files that have to change, because several clients may start at the same time. If
        // writing fails, try again: a build may be replacing the folder's content just now.
        for (int tries = 20; ReadFile(folder / name) != text; --tries) {
            try {
                WriteFile(folder / name, text);
            } catch (const std::runtime_error&) {
                if (tries == 0) throw;
                std::this_thread::sleep_for(std::chrono::milliseconds(50));
            }
        }
    }
}

}  // namespace outside
