#include "outside/server/world/Shop.h"

#include <algorithm>
#include <deque>

#include "outside/server/Certificate.h"
#include "outside/server/FromPage.h"
#include "outside/server/LiveFile.h"

namespace outside::world {

namespace {

/// One shop for everybody. Nothing costs money.
class Shop {
public:
    Shop(const LocalServer& server, std::shared_ptr<Town> town)
        : m_server(server), m_town(std::move(town)), m_wares(server.Options(), "shop.json") {}

    void Tell(Role& role, const Json&, const Reply& reply) { Send(role, reply); }

    void Buy(Role& role, const Json& order, const Reply& reply) {
        // Each order counts once, however often the button or the network repeats it.
        const uint64_t coins = m_wares.Read().at("packs").at(order.at("pack").get<size_t>()).at("coins");
        const std::string key = order.at("order"), words = order.at("words");
        if (const auto next = m_orders.find(role.account); next != m_orders.end() && next->second == key) {
            m_orders.erase(next);
            role.coins += coins;
            m_town->KeepRoles();
            Note(role.name, words);
        }
        Send(role, reply);
    }

    Role* Customer(const Request& request) const {
        const std::string account = m_server.Options().accounts->Find(request);
        const auto found = std::ranges::find_if(m_town->roles, [&](const auto& entry) {
            return !account.empty() && entry.second.account == account;
        });
        return found == m_town->roles.end() ? nullptr : &found->second;
    }

private:
    void Note(const std::string& name, const std::string& words) {
        constexpr size_t Longest = 300, Most = 12;
        if (words.empty() || words.size() > Longest) return;
        m_notes.push_front({{"name", name}, {"words", words}});
        if (m_notes.size() > Most) m_notes.pop_back();
    }

    void Send(const Role& role, const Reply& reply) {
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
    /// By account: the key of the order that it may place next.
    std::map<std::string, std::string> m_orders;
    /// What customers have left, the newest first.
    std::deque<Json> m_notes;
};

}  // namespace

void AddShop(LocalServer& server, const std::shared_ptr<Town>& town) {
    const auto shop = std::make_shared<Shop>(server, town);
    const auto add = [&](const char* path, auto act) {
        const auto serve = [shop, act](const Json& body, const Request& request, const Reply& reply) {
            Role* customer = shop->Customer(request);
            if (!customer) return (void)reply.Status(401).Send("nobody is signed in\n");
            ((*shop).*act)(*customer, body, reply);
        };
        server.Route("POST", path, FromPage(serve));
    };
    add("/shop/state", &Shop::Tell);
    add("/shop/buy", &Shop::Buy);
}

}  // namespace outside::world
