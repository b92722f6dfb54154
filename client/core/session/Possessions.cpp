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

constexpr uint64_t MainCoin = 1;

void PostCoreEvent(const std::string& event, engine::Payload data) {
    GlobalData::SendCoreEvent(event, std::move(data), false);
}

}  // namespace

void NetworkManager::SendCurrencyChange(const Defines::CurrencyMap& items) {
    GlobalData& data = GlobalData::Instance();
    for (const auto& [id, currency] : items) data.mapCurrency[id] = BasicTypeConvert::ToCurrency(*currency);
    if (items.contains(MainCoin)) {
        data.coinOstrel = data.mapCurrency[MainCoin]->nNum;
        PostCoreEvent(Message::CoreEventType::CoinOstrelUpd, "");
    }
    PostCoreEvent(Message::CoreEventType::CurrencyUpd, std::make_shared<Defines::CurrencyMap>(items));
}

void NetworkManager::SendPackItemChange(const std::shared_ptr<Defines::PackItems>& items, NetworkEvent e) {
    auto& stored = GlobalData::Instance().mapPackItem;
    // When the player enters a space, `items` is the whole backpack, so remove everything that isn't in it.
    if (e == NetworkEvent::PackageEnterWorldUpd)
        std::erase_if(stored, [&](const auto& entry) { return !items->MapUpdate.contains(entry.first); });
    for (const auto& [id, item] : items->MapUpdate) stored[id] = MergePackItem(id, item);
    for (const uint64_t id : items->Dels) stored.erase(id);
    PostCoreEvent(e == NetworkEvent::PackageUpd ? Message::CoreEventType::PackageUpd
                                                : Message::CoreEventType::PackageEnterWorldUpd,
                  items);
}

std::shared_ptr<Defines::PackItem> NetworkManager::MergePackItem(
    uint64_t id, const std::shared_ptr<Defines::PackItem>& item) {
    const auto& all = GlobalData::Instance().mapPackItem;
    const auto found = all.find(id);
    if (found == all.end()) return item;
    const std::shared_ptr<VarPool> stored = found->second->Pool;
    if (!item->Pool || item->Pool->Empty()) {
        item->Pool = stored;
    } else if (stored && !stored->Empty() && stored != item->Pool) {
        item->Pool->AllVars.insert(stored->AllVars.begin(), stored->AllVars.end());
        for (const std::string& name : stored->DelVars) {
            if (!item->Pool->IsDeleted(name)) item->Pool->DelVars.push_back(name);
        }
    }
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
