#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "client/config/ZData.h"

namespace Telvo::Zuzi::QEL::Config::Define {

// Tables for the collection book. Its pages list items to find. Players who have found enough items of a page
// get rewards.

/// What a player gets for finding `collectionRequireCount` items of a page.
struct CollectionRewardData {
    int32_t collectionRequireCount = 0;
    /// Ids of the reward's items, and how many of each the player gets.
    std::vector<std::pair<int64_t, int32_t>> rewardItemData;

    /// True if the player has already got the reward. Downloaded modules set this.
    bool isReceived = false;
};

/// A page of the collection book.
struct CollectionTabData {
    int32_t tabId = 0;
    std::string tabName;
    std::vector<std::shared_ptr<CollectionRewardData>> rewards;
    /// The highest `collectionRequireCount` of all rewards.
    int32_t maxCollectionRequireCount = 0;

    // --- Fields that downloaded modules fill in

    int32_t totalItemCount = 0, collectedCount = 0;
};

/// The pages of the collection book.
class CollectionData final : public Protocol::ZData {
public:
    std::vector<std::shared_ptr<CollectionTabData>> tabDatas;

    void ParseJson(const std::string& jsonStr) override;
};

enum class CollectionItemStatus : int32_t { None = 0, NotCollected = 1, InPack = 2, Collected = 3 };

/// An item to find for the collection book.
struct CollectionItemData {
    int64_t collectionItemId = 0;
    std::string name;
    int32_t collectionType = 0;
    /// Id of the page that lists the item.
    int32_t tabId = 0;
    std::string resourcePath, desc;
    /// Whether the client can guide the player to the item.
    bool canArrive = false;
    /// `associatedItemId`: the backpack item that the player must have to complete this entry of the book.
    /// `associatedItemRequireCount`: how many pieces of that item are needed.
    uint64_t associatedItemId = 0;
    int32_t associatedItemRequireCount = 0;

    // --- Fields that downloaded modules fill in

    int64_t getTime = 0;
    std::string employee;
    CollectionItemStatus status{};
    uint64_t itemCount = 0;

    /// Updates `status` from `itemCount`: InPack if the player has enough pieces, else NotCollected. The
    /// status Collected never changes.
    void GetItemCount();
};

/// All items to find for the collection book.
class CollectionItemsData final : public Protocol::ZData {
public:
    std::vector<std::shared_ptr<CollectionItemData>> datas;

    void ParseJson(const std::string& jsonStr) override;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define
