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
size_t NumberOf(const std::string& device) {
    return 100'000'000 + std::hash<std::string>()("device " + device) % 900'000'000;
}

}  // namespace

TEST(SignIn, EverybodyKeepsAnAccountThatNobodyElseGets) {
    std::string one, other;
    std::unordered_map<size_t, std::string> seen;
    for (int i = 0; other.empty(); ++i) {
        const auto [first, isNew] = seen.try_emplace(NumberOf(std::to_string(i)), std::to_string(i));
        if (!isNew) one = first->second, other = std::to_string(i);
    }
    ServerOptions options;
    options.accountsFile = testing::TempDir() + "owners-" + std::to_string(getpid()) + ".json";
    std::string second;
    for (const bool again : {false, true}) {
        LocalServer server(options);
        AddRoutes(server);
        server.Start();
        if (again) {
            EXPECT_EQ(SignInAs(server, other), second);
        }
        EXPECT_EQ(SignInAs(server, one), std::to_string(NumberOf(one)));
        second = SignInAs(server, other);
        EXPECT_EQ(second, std::to_string(NumberOf(one) + 1));
    }
    EXPECT_THAT(ReadFile(options.accountsFile), testing::Not(testing::HasSubstr("device")));
    std::filesystem::remove(options.accountsFile);
}

TEST(SignIn, ABrowserThatComesBackStaysTheSameAccount) {
    LocalServer server;
    AddRoutes(server);
    server.Start();
    const Response response = Fetch(server.Url("/q/code"), {.headers = {"Cookie: KAVRO=known"}});
    EXPECT_THAT(response.headers, testing::HasSubstr("KAVRO=known; Path=/; Max-Age="));
}

TEST(SignIn, WhoAsksForManyCodesLocksNobodyOut) {
    LocalServer server;
    AddRoutes(server);
    server.Start();
    Client client;
    const auto ask = [&](const std::string& what, const Json& body) {
        const Response response =
            client.Fetch(server.Url("/app/login/" + what),
                         {.headers = {"Content-Type: application/json"}, .body = body.dump()});
        return Json::parse(response.body, nullptr, false);
    };
    const Json waits = ask("begin", Json::object());
    EXPECT_EQ(ask("wait", waits).at("state"), "waiting");
    for (int i = 0; i < 1100; ++i) ask("begin", Json::object());
    EXPECT_EQ(ask("wait", waits).at("state"), "waiting");
    EXPECT_EQ(ask("wait", ask("begin", Json::object())).at("state"), "waiting");
}

}  // namespace outside
