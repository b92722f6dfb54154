#include "client/config/items/NftConfig.h"
#include "client/core/BasicTypeConvert.h"
#include "client/core/GlobalData.h"
#include "client/core/Message.h"
#include "client/core/SessionRecords.h"
#include "client/core/session/NetworkManager.h"

// GlobalData's copies of what the own player has. Every change is announced to the session module.

namespace Telvo::Zuzi::QEL::MetaCore {

namespace {

constexpr uint64_t MainCoin = 1;

void Announce(const std::string& event, engine::Payload data) {
    GlobalData::SendCoreEvent(event, std::move(data), false);
}

}  // namespace

void NetworkManager::SendCurrencyChange(const Defines::CurrencyMap& items) {
    GlobalData& data = GlobalData::Instance();
    for (const auto& [id, currency] : items) data.mapCurrency[id] = BasicTypeConvert::ToCurrency(*currency);
    if (items.contains(MainCoin)) {
        data.coinOstrel = data.mapCurrency[MainCoin]->nNum;
        Announce(Message::CoreEventType::CoinOstrelUpd, "");
    }
    Announce(Message::CoreEventType::CurrencyUpd, std::make_shared<Defines::CurrencyMap>(items));
}

void NetworkManager::SendPackItemChange(const std::shared_ptr<Defines::PackItems>& items, NetworkEvent e) {
    auto& stored = GlobalData::Instance().mapPackItem;
    // At the entry it's the whole package.
    if (e == NetworkEvent::PackageEnterWorldUpd)
        std::erase_if(stored, [&](const auto& entry) { return !items->MapUpdate.contains(entry.first); });
    for (const auto& [id, item] : items->MapUpdate) stored[id] = MergePackItem(id, item);
    for (const uint64_t id : items->Dels) stored.erase(id);
    Announce(e == NetworkEvent::PackageUpd ? Message::CoreEventType::PackageUpd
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

void NetworkManager::ForgetPossessions() {
    GlobalData& data = GlobalData::Instance();
    data.mapCurrency.clear();
    data.coinOstrel = 0;
    data.mapPackItem.clear();
    Config::Define::BackPack::NftConfigManager::Instance().Forget();
}

void NetworkManager::SendTaskChange(const std::shared_ptr<Defines::Task>& task) {
    Announce(Message::CoreEventType::TaskListQELBase, task);
}

void NetworkManager::SendActivityChange(const std::shared_ptr<Defines::Activity>& activity) {
    Announce(Message::CoreEventType::TaskActivityListQELBase, activity);
}

void NetworkManager::SendVoiceUserBanEvent() {
    GlobalData::Instance().voiceUserBan = true;
    engine::MessageBus::Get().Post(Message::Type::VoiceUserBan);
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
