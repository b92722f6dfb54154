#include "outside/server/world/Shop.h"

#include <gmock/gmock.h>

#include <nlohmann/json.hpp>

#include "tests/outside/server/Fetch.h"

namespace outside {

TEST(Shop, SellsToWhoIsSignedInAndOnceForEachOrder) {
    LocalServer server;
    const auto town = std::make_shared<world::Town>("");
    const world::Role& role = town->AddRole("100", "阿月", 1);
    world::AddShop(server, town);
    server.Options().accounts->Set("100", "token");
    server.Start();
    const auto ask = [&](const std::string& path, const std::string& body, const std::string& token,
                         const std::string& type = "application/json") {
        return Fetch(
            server.Url(path),
            {.headers = {"Content-Type: " + type, "Cookie: vr-account-id=100; X-telvovr-auth-token=" + token},
             .body = body});
    };
    EXPECT_EQ(ask("/shop/state", "{}", "wrong").status, 401);
    EXPECT_EQ(ask("/shop/state", "{}", "token", "text/plain").status, 415) << "other sites can send this";
    EXPECT_EQ(ask("/shop/buy", "{}", "token").status, 400);

    const auto state = nlohmann::json::parse(ask("/shop/state", "{}", "token").body);
    const uint64_t before = role.coins, more = state["packs"][1]["coins"];
    const nlohmann::json order = {{"order", state["order"]}, {"pack", 1}, {"words", "<b>你好</b>"}};
    for (int i = 0; i < 2; ++i) {
        const auto bought = nlohmann::json::parse(ask("/shop/buy", order.dump(), "token").body);
        EXPECT_EQ(bought["coins"], before + more);
        ASSERT_EQ(bought["notes"].size(), 1u);
        EXPECT_EQ(bought["notes"][0]["words"], "<b>你好</b>");
    }
}

}  // namespace outside
