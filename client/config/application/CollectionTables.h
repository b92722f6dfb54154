#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "client/config/ZData.h"

namespace Telvo::Zuzi::QEL::Config::Define {

// The collection book: pages of things to find, with rewards for those who have found enough of them.

struct CollectionRewardData {
    int32_t collectionRequireCount = 0;
    /// Item ids with their counts.
    std::vector<std::pair<int64_t, int32_t>> rewardItemData;

    /// For session modules.
    bool isReceived = false;
};

struct CollectionTabData {
    int32_t tabId = 0;
    std::string tabName;
    std::vector<std::shared_ptr<CollectionRewardData>> rewards;
    /// Of all rewards.
    int32_t maxCollectionRequireCount = 0;

    // --- For session modules

    int32_t totalItemCount = 0, collectedCount = 0;
};

/// The pages.
class CollectionData final : public Protocol::ZData {
public:
    std::vector<std::shared_ptr<CollectionTabData>> tabDatas;

    void ParseJson(const std::string& jsonStr) override;
};

enum class CollectionItemStatus : int32_t { None = 0, NotCollected = 1, InPack = 2, Collected = 3 };

/// A thing to find.
struct CollectionItemData {
    int64_t collectionItemId = 0;
    std::string name;
    int32_t collectionType = 0;
    /// The page on which it stands.
    int32_t tabId = 0;
    std::string resourcePath, desc;
    /// The client can lead there.
    bool canArrive = false;
    /// Who has so many of this item has found it.
    uint64_t associatedItemId = 0;
    int32_t associatedItemRequireCount = 0;

    // --- For session modules

    int64_t getTime = 0;
    std::string employee;
    CollectionItemStatus status{};
    uint64_t itemCount = 0;

    /// Brings the status up to date with the count; what was collected stays so.
    void GetItemCount();
};

class CollectionItemsData final : public Protocol::ZData {
public:
    std::vector<std::shared_ptr<CollectionItemData>> datas;

    void ParseJson(const std::string& jsonStr) override;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define
