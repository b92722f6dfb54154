#include "outside/server/world/Shop.h"

#include <algorithm>
#include <deque>

#include "outside/server/Certificate.h"
#include "outside/server/LiveFile.h"
#include "outside/server/OnlyOwnPages.h"

namespace outside::world {

namespace {

/// The coin shop, which is the same for all users. Coins cost no money.
class Shop {
public:
    Shop(const LocalServer& server, std::shared_ptr<Town> town)
        : m_server(server), m_town(std::move(town)), m_wares(server.Options(), "shop.json") {}

    void SendCurrentState(Role& role, const Json&, const Reply& reply) { SendState(role, reply); }

    void Buy(Role& role, const Json& order, const Reply& reply) {
        // Each order counts only once, even if the user taps twice or the network repeats the request.
        const uint64_t coins = m_wares.Read().at("packs").at(order.at("pack").get<size_t>()).at("coins");
        const std::string key = order.at("order"), words = order.at("words");
        if (const auto next = m_orders.find(role.account); next != m_orders.end() && next->second == key) {
            m_orders.erase(next);
            role.coins += coins;
            m_town->SaveRoles();
            AddNote(role.name, words);
        }
        SendState(role, reply);
    }

    Role* FindCustomer(const Request& request) const {
        const std::string account = m_server.Options().accounts->Find(request);
        const auto found = std::ranges::find_if(m_town->roles, [&](const auto& entry) {
            return !account.empty() && entry.second.account == account;
        });
        return found == m_town->roles.end() ? nullptr : &found->second;
    }

private:
    void AddNote(const std::string& name, const std::string& words) {
        constexpr size_t Longest = 300, Most = 12;
        if (words.empty() || words.size() > Longest) return;
        m_notes.push_front({{"name", name}, {"words", words}});
        if (m_notes.size() > Most) m_notes.pop_back();
    }

    void SendState(const Role& role, const Reply& reply) {
        std::string& order = m_orders[role.account];
        if (order.empty()) order = RandomKey(8);
        const Json state = {{"name", role.name},
                            {"coins", role.coins},
                            {"order", order},
                            {"packs", m_wares.Read().at("packs")},
                            {"notes", m_notes}};
        reply.Send(state.dump(), "application/json");
    }

    const LocalServer& m_server;
    const std::shared_ptr<Town> m_town;
    LiveFile m_wares;
    /// Key that the next order of an account must contain, by account. Each key is valid for one order.
    std::map<std::string, std::string> m_orders;
    /// Messages that customers have left in the shop, the newest first.
    std::deque<Json> m_notes;
};

}  // namespace

void AddShop(LocalServer& server, const std::shared_ptr<Town>& town) {
    const auto shop = std::make_shared<Shop>(server, town);
    const auto add = [&](const char* path, auto act) {
        const auto serve = [shop, act](const Json& body, const Request& request, const Reply& reply) {
            Role* customer = shop->FindCustomer(request);
            if (!customer) return (void)reply.Status(401).Send("nobody is signed in\n");
            ((*shop).*act)(*customer, body, reply);
        };
        server.Route("POST", path, OnlyOwnPages(serve));
    };
    add("/shop/state", &Shop::SendCurrentState);
    add("/shop/buy", &Shop::Buy);
}

}  // namespace outside::world
