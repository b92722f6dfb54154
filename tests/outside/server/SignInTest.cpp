#include <gmock/gmock.h>

#include <filesystem>
#include <unordered_map>

#include "outside/server/File.h"
#include "outside/server/Json.h"
#include "outside/server/Signature.h"
#include "outside/server/routes/Routes.h"
#include "tests/outside/server/Fetch.h"

namespace outside {

namespace {

/// Signs in a device without a user's name, and returns its account number, or the response if there's none.
std::string SignInAs(const LocalServer& server, const std::string& device) {
    const std::string path = "/vr/account/platform/auth/v1/anonymous/login";
    const Request request{
        .method = "POST",
        .target = path,
        .path = path,
        .headers = {{"Host", "127.0.0.1:" + std::to_string(server.Options().port)}},
    };
    const Response response = Fetch(
        server.Url(path), {.headers = {"X-Qor-Signature: " + Sign(TextToSign(request), server.Options())},
                           .body = Json{{"anonymousId", device}}.dump()});
    const std::string name = "vr-account-id=";
    const size_t begin = response.headers.find(name);
    return begin == std::string::npos ? response.body : response.headers.substr(begin + name.size(), 9);
}

/// Returns the account number that the server derives from the device's name. If it's taken, the server uses
/// the next free one.
size_t UsualAccountNumber(const std::string& device) {
    return 100'000'000 + std::hash<std::string>()("device " + device) % 900'000'000;
}

/// Searches for two devices with the same usual account number.
std::pair<std::string, std::string> FindDevicesWithTheSameNumber() {
    std::unordered_map<size_t, std::string> devices;
    for (int i = 0;; ++i) {
        const std::string device = std::to_string(i);
        const auto [first, isNew] = devices.try_emplace(UsualAccountNumber(device), device);
        if (!isNew) return {first->second, device};
    }
}

}  // namespace

TEST(SignIn, DevicesWithTheSameNumberKeepDifferentAccounts) {
    const auto [one, other] = FindDevicesWithTheSameNumber();
    const std::string usualAccount = std::to_string(UsualAccountNumber(one));
    const std::string nextAccount = std::to_string(UsualAccountNumber(one) + 1);
    ServerOptions options;
    options.accountsFile = testing::TempDir() + "owners-" + std::to_string(getpid()) + ".json";
    {
        LocalServer server(options);
        AddRoutes(server);
        server.Start();
        EXPECT_EQ(SignInAs(server, one), usualAccount);
        EXPECT_EQ(SignInAs(server, other), nextAccount);
    }
    {
        // After a restart, the other device signs in first.
        LocalServer server(options);
        AddRoutes(server);
        server.Start();
        EXPECT_EQ(SignInAs(server, other), nextAccount);
        EXPECT_EQ(SignInAs(server, one), usualAccount);
        EXPECT_EQ(SignInAs(server, other), nextAccount);
    }

    EXPECT_THAT(ReadFile(options.accountsFile), testing::Not(testing::HasSubstr("device")))
        << "the file must not name the devices";
    std::filesystem::remove(options.accountsFile);
}

TEST(SignIn, KnownBrowserKeepsItsCookie) {
    LocalServer server;
    AddRoutes(server);
    server.Start();
    // The server sends the cookie again, with a new date of expiry.
    const Response response = Fetch(server.Url("/q/code"), {.headers = {"Cookie: KAVRO=known"}});
    EXPECT_THAT(response.headers, testing::HasSubstr("KAVRO=known; Path=/; Max-Age="));
}

TEST(SignIn, WaitingCodeStaysValidWhenManyOthersAreRequested) {
    LocalServer server;
    AddRoutes(server);
    server.Start();
    Client client;
    const auto post = [&](const std::string& path, const Json& body) {
        const Response response =
            client.Fetch(server.Url("/app/login/" + path),
                         {.headers = {"Content-Type: application/json"}, .body = body.dump()});
        return Json::parse(response.body, nullptr, false);
    };
    const auto requestCode = [&] { return post("begin", Json::object()); };

    const Json code = requestCode();
    EXPECT_EQ(post("wait", code).at("state"), "waiting");

    // The server keeps 1000 codes. It first drops those for which no page waits.
    for (int i = 0; i < 1100; ++i) requestCode();

    EXPECT_EQ(post("wait", code).at("state"), "waiting");
    EXPECT_EQ(post("wait", requestCode()).at("state"), "waiting");
}

}  // namespace outside
