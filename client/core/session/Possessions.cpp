#include "client/config/items/NftConfig.h"
#include "client/core/BasicTypeConvert.h"
#include "client/core/GlobalData.h"
#include "client/core/Message.h"
#include "client/core/SessionRecords.h"
#include "client/core/session/NetworkManager.h"

// Updates the copies of the local player's possessions in GlobalData, and announces each change with a core
// event.

namespace Telvo::Zuzi::QEL::MetaCore {

namespace {

/// Id of the main currency.
constexpr uint64_t MainCoin = 1;

void PostCoreEvent(const std::string& event, engine::Payload data) {
    GlobalData::SendCoreEvent(event, std::move(data), /*global=*/false);
}

/// Adds to `variables` what only `older` has: variables, and names of deleted ones.
void AddMissingVariables(const VarPool& older, VarPool& variables) {
    // insert() doesn't replace variables that exist already.
    variables.AllVars.insert(older.AllVars.begin(), older.AllVars.end());
    for (const std::string& name : older.DelVars) {
        if (!variables.IsDeleted(name)) variables.DelVars.push_back(name);
    }
}

}  // namespace

/// Despite the name, sends nothing to the server: core events stay in the client.
void NetworkManager::SendCurrencyChange(const Defines::CurrencyMap& currencies) {
    GlobalData& data = GlobalData::Instance();
    for (const auto& [id, currency] : currencies)
        data.mapCurrency[id] = BasicTypeConvert::ToCurrency(*currency);
    if (currencies.contains(MainCoin)) {
        data.coinOstrel = data.mapCurrency[MainCoin]->nNum;
        PostCoreEvent(Message::CoreEventType::CoinOstrelUpd, "");
    }
    PostCoreEvent(Message::CoreEventType::CurrencyUpd, std::make_shared<Defines::CurrencyMap>(currencies));
}

/// Despite the name, sends nothing to the server: core events stay in the client.
void NetworkManager::SendPackItemChange(const std::shared_ptr<Defines::PackItems>& items, NetworkEvent e) {
    auto& stored = GlobalData::Instance().mapPackItem;
    // When the player enters a space, `items` is the whole backpack, so remove everything that isn't in it.
    const bool isWholeBackpack = e == NetworkEvent::PackageEnterWorldUpd;
    if (isWholeBackpack) {
        std::erase_if(stored,
                      [&](const auto& idAndItem) { return !items->MapUpdate.contains(idAndItem.first); });
    }
    for (const auto& [id, item] : items->MapUpdate) stored[id] = MergePackItem(id, item);
    for (const uint64_t id : items->Dels) stored.erase(id);

    PostCoreEvent(e == NetworkEvent::PackageUpd ? Message::CoreEventType::PackageUpd
                                                : Message::CoreEventType::PackageEnterWorldUpd,
                  items);
}

std::shared_ptr<Defines::PackItem> NetworkManager::MergePackItem(
    uint64_t id, const std::shared_ptr<Defines::PackItem>& item) {
    const auto& storedItems = GlobalData::Instance().mapPackItem;
    const auto found = storedItems.find(id);
    const bool isNewItem = found == storedItems.end();
    if (isNewItem) return item;

    const std::shared_ptr<VarPool> stored = found->second->Pool;
    const bool hasVariables = item->Pool && !item->Pool->Empty();
    if (!hasVariables)
        item->Pool = stored;
    else if (stored && stored != item->Pool)
        AddMissingVariables(*stored, *item->Pool);
    return item;
}

void NetworkManager::ClearPossessions() {
    GlobalData& data = GlobalData::Instance();
    data.mapCurrency.clear();
    data.coinOstrel = 0;
    data.mapPackItem.clear();
    Config::Define::BackPack::NftConfigManager::Instance().Clear();
}

void NetworkManager::SendTaskChange(const std::shared_ptr<Defines::Task>& task) {
    PostCoreEvent(Message::CoreEventType::TaskListQELBase, task);
}

void NetworkManager::SendActivityChange(const std::shared_ptr<Defines::Activity>& activity) {
    PostCoreEvent(Message::CoreEventType::TaskActivityListQELBase, activity);
}

void NetworkManager::SendVoiceUserBanEvent() {
    GlobalData::Instance().voiceUserBan = true;
    engine::MessageBus::Get().Post(Message::Type::VoiceUserBan);
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
