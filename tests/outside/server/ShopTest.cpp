#include "outside/server/world/Shop.h"

#include <gmock/gmock.h>

#include <nlohmann/json.hpp>

#include "tests/outside/server/Fetch.h"

namespace outside {

/// Fixture with the coin shop, and a user with the account 100, who is signed in and has a role in the world.
class ShopTest : public testing::Test {
protected:
    ShopTest() {
        world::AddShop(server, town);
        server.Options().accounts->Set("100", "token");
        server.Start();
    }

    /// Sends a request from the user.
    Response Post(const std::string& path, const std::string& body, const std::string& token = "token",
                  const std::string& type = "application/json") {
        return Fetch(
            server.Url(path),
            {.headers = {"Content-Type: " + type, "Cookie: vr-account-id=100; X-telvovr-auth-token=" + token},
             .body = body});
    }

    LocalServer server;
    const std::shared_ptr<world::Town> town = std::make_shared<world::Town>("");
    const world::Role& role = town->AddRole("100", "阿月", 1);
};

TEST_F(ShopTest, InvalidRequestIsRefused) {
    EXPECT_EQ(Post("/shop/state", "{}", /*token=*/"wrong").status, 401);
    // Browsers let pages of other sites send text, but not JSON.
    EXPECT_EQ(Post("/shop/state", "{}", "token", /*type=*/"text/plain").status, 415);
    // The order is missing.
    EXPECT_EQ(Post("/shop/buy", "{}").status, 400);
}

TEST_F(ShopTest, RepeatedOrderCountsOnce) {
    const auto state = nlohmann::json::parse(Post("/shop/state", "{}").body);
    const uint64_t coinsBefore = role.coins, coinsInPack = state["packs"][1]["coins"];
    const nlohmann::json order = {{"order", state["order"]}, {"pack", 1}, {"words", "<b>你好</b>"}};

    // After each of the two requests, the user has the coins of one pack, and the shop has one note.
    for (int i = 0; i < 2; ++i) {
        const auto bought = nlohmann::json::parse(Post("/shop/buy", order.dump()).body);
        EXPECT_EQ(bought["coins"], coinsBefore + coinsInPack);
        ASSERT_EQ(bought["notes"].size(), 1u);
        EXPECT_EQ(bought["notes"][0]["words"], "<b>你好</b>");
    }
}

}  // namespace outside
