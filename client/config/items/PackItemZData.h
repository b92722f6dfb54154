#pragma once

#include "client/config/ZData.h"
#include "client/config/items/ItemConfig.h"
#include "client/config/items/NftConfig.h"
#include "client/world/records/PossessionRecords.h"

namespace Telvo::Zuzi::QEL::Config::Define::BackPack {

using ItemStatus = World::Protocol::Defines::ItemStatus;

/// An item in the user's backpack, with its data from the tables.
class PackItemZData final : public Protocol::ZData {
public:
    /// Copies the values of `item`, a record from the world server. If the item is a digital collectible and
    /// `NFTCfg` is null, also starts updating the user's list of collectibles.
    void Init(const World::Protocol::Defines::PackItem& item);

    uint64_t nStaticId = 0, nId = 0, nNum = 0, nPos = 0;
    bool nNew = false;
    std::string strLink;
    uint64_t limitTime = 0;
    std::string NFTAssetId, NFTGrantID, NFTGoodsID;
    std::shared_ptr<World::Protocol::Defines::VarPool> varPool;
    ItemStatus nItemStatus{};
    bool IsNFT = false;

    // --- Fields that downloaded modules fill in

    std::shared_ptr<BackpackItemsDetailsConfig> cfg;
    bool bSelected = false;
    std::shared_ptr<NftConfig> NFTCfg;
    int64_t equipTime = 0;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::BackPack
