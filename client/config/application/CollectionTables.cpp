#include "client/config/application/CollectionTables.h"

#include <algorithm>

#include "client/config/Rows.h"
#include "client/config/StrictReaders.h"
#include "client/framework/Utils.h"

namespace Telvo::Zuzi::QEL::Config::Define {

using APPFramework::Utility::Utils;
using engine::JsonData;

namespace {

/// Reads what a player gets for a number of collected items.
std::shared_ptr<CollectionRewardData> ReadReward(const JsonData& json) {
    const auto reward = std::make_shared<CollectionRewardData>();
    ReadField(json, "stagenum", reward->collectionRequireCount);

    // The items have the form "id=count|id=count".
    const std::string text = json.GetValue("rewards", "");
    for (const std::string& item : engine::Split(text, "|")) {
        const std::vector<std::string> pieces = engine::Split(item, "=");
        if (pieces.size() < 2) throw engine::JsonError("rewards need the form id=count: " + text);
        reward->rewardItemData.emplace_back(Utils::TryParseLong(pieces[0]), Utils::TryParseInt(pieces[1]));
    }
    return reward;
}

}  // namespace

/// Reads the pages of the collection book, and the rewards for finding their items.
void CollectionData::ParseJson(const std::string& jsonStr) {
    tabDatas.clear();
    ForEachRow<CollectionData>(JsonData::Parse(jsonStr), [this](const JsonData& json) {
        const auto tab = std::make_shared<CollectionTabData>();
        ReadField(json, "id", tab->tabId);
        ReadField(json, "name", tab->tabName);
        for (const JsonData& rewardJson : ListAt(json, "stage_rewards")) {
            const auto reward = ReadReward(rewardJson);
            tab->rewards.push_back(reward);
            tab->maxCollectionRequireCount =
                std::max(tab->maxCollectionRequireCount, reward->collectionRequireCount);
        }
        tabDatas.push_back(tab);
    });
}

/// Despite its name, returns nothing, but updates `status`.
void CollectionItemData::GetItemCount() {
    // A collected item stays collected.
    if (status == CollectionItemStatus::Collected) return;
    const auto neededCount = static_cast<uint64_t>(std::max(associatedItemRequireCount, 0));
    const bool hasEnough = itemCount >= neededCount;
    status = hasEnough ? CollectionItemStatus::InPack : CollectionItemStatus::NotCollected;
}

/// Reads the items that players can find for the collection book.
void CollectionItemsData::ParseJson(const std::string& jsonStr) {
    datas.clear();
    ForEachRow<CollectionItemsData>(JsonData::Parse(jsonStr), [this](const JsonData& json) {
        const auto item = std::make_shared<CollectionItemData>();
        ReadField(json, "id", item->collectionItemId);
        ReadField(json, "name", item->name);
        // The Try... functions log invalid numbers and return 0 for them.
        item->collectionType = Utils::TryParseInt(json.GetValue("type", ""));
        item->tabId = Utils::TryParseInt(json.GetValue("collect_id", ""));
        ReadField(json, "type_resource", item->resourcePath);
        ReadField(json, "desc", item->desc);
        item->canArrive = json.GetValue("cango", 0) == 1;
        // What the player must have in the backpack to complete this entry of the book.
        item->associatedItemId = Utils::TryParseUlong(json.GetValue("item_id", ""));
        item->associatedItemRequireCount = Utils::TryParseInt(json.GetValue("item_num", ""));
        datas.push_back(item);
    });
}

}  // namespace Telvo::Zuzi::QEL::Config::Define
