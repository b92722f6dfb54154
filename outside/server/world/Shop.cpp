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

    void SendCurrentState(const Request& request, const Reply& reply) {
        const Role* customer = RequireCustomer(request, reply);
        if (customer) SendState(*customer, reply);
    }

    /// Gives the user a pack of coins. `order`: the number of the pack, the order's key, and words for the
    /// other customers.
    void Buy(const Json& order, const Request& request, const Reply& reply) {
        Role* customer = RequireCustomer(request, reply);
        if (!customer) return;
        const uint64_t coins = m_wares.Read().at("packs").at(order.at("pack").get<size_t>()).at("coins");
        const std::string key = order.at("order"), words = order.at("words");

        // Each order counts only once, even if the user taps twice or the network repeats the request.
        const auto validKey = m_orderKeys.find(customer->account);
        const bool isNewOrder = validKey != m_orderKeys.end() && validKey->second == key;
        if (isNewOrder) {
            m_orderKeys.erase(validKey);
            customer->coins += coins;
            m_town->SaveRoles();
            AddNote(customer->name, words);
        }
        SendState(*customer, reply);
    }

private:
    /// Returns the role of the user who has sent the request. If nobody is signed in, refuses the request and
    /// returns null.
    Role* RequireCustomer(const Request& request, const Reply& reply) const {
        Role* customer = FindRole(m_server.Options().accounts->Find(request));
        if (!customer) reply.Status(401).Send("nobody is signed in\n");
        return customer;
    }

    /// Returns the first role of an account, or null if there's none.
    Role* FindRole(const std::string& account) const {
        // An empty account would match the residents.
        if (account.empty()) return nullptr;
        const auto isOfAccount = [&](const auto& entry) { return entry.second.account == account; };
        const auto found = std::ranges::find_if(m_town->roles, isOfAccount);
        return found == m_town->roles.end() ? nullptr : &found->second;
    }

    /// Adds a customer's words to the messages that the shop shows. Ignores empty and very long ones.
    void AddNote(const std::string& name, const std::string& words) {
        constexpr size_t LongestNote = 300, MostNotes = 12;
        if (words.empty() || words.size() > LongestNote) return;
        m_notes.push_front({{"name", name}, {"words", words}});
        if (m_notes.size() > MostNotes) m_notes.pop_back();
    }

    /// Sends what the page shows, with the key that the next order must contain.
    void SendState(const Role& role, const Reply& reply) {
        std::string& orderKey = m_orderKeys[role.account];
        if (orderKey.empty()) orderKey = RandomKey(8);
        const Json state = {{"name", role.name},
                            {"coins", role.coins},
                            {"order", orderKey},
                            {"packs", m_wares.Read().at("packs")},
                            {"notes", m_notes}};
        reply.Send(state.dump(), "application/json");
    }

    const LocalServer& m_server;
    const std::shared_ptr<Town> m_town;
    LiveFile m_wares;
    /// Key that the next order of an account must contain, by account. Each key is valid for one order.
    std::map<std::string, std::string> m_orderKeys;
    /// Messages that customers have left in the shop, the newest first.
    std::deque<Json> m_notes;
};

}  // namespace

void AddShop(LocalServer& server, const std::shared_ptr<Town>& town) {
    const auto shop = std::make_shared<Shop>(server, town);
    const auto sendState = [shop](const Json&, const Request& request, const Reply& reply) {
        shop->SendCurrentState(request, reply);
    };
    const auto buy = [shop](const Json& order, const Request& request, const Reply& reply) {
        shop->Buy(order, request, reply);
    };
    // Browsers add the user's cookies to requests from other sites, too. Refuse those requests.
    server.Route("POST", "/shop/state", OnlyOwnPages(sendState));
    server.Route("POST", "/shop/buy", OnlyOwnPages(buy));
}

}  // namespace outside::world
