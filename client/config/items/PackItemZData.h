#pragma once

#include "client/config/ZData.h"
#include "client/config/items/ItemConfig.h"
#include "client/config/items/NftConfig.h"
#include "client/world/records/PossessionRecords.h"

namespace Telvo::Zuzi::QEL::Config::Define::BackPack {

using ItemStatus = World::Protocol::Defines::ItemStatus;

/// An entry of the own backpack with what the tables know of it.
class PackItemZData final : public Protocol::ZData {
public:
    /// Copies the world's record. For a collectible it also has the user's list of those brought up to date.
    void Init(const World::Protocol::Defines::PackItem& item);

    uint64_t nStaticId = 0, nId = 0, nNum = 0, nPos = 0;
    bool nNew = false;
    std::string strLink;
    uint64_t limitTime = 0;
    std::string NFTAssetId, NFTGrantID, NFTGoodsID;
    std::shared_ptr<World::Protocol::Defines::VarPool> varPool;
    ItemStatus nItemStatus{};
    bool IsNFT = false;

    // --- For session modules

    std::shared_ptr<BackpackItemsDetailsConfig> cfg;
    bool bSelected = false;
    std::shared_ptr<NftConfig> NFTCfg;
    int64_t equipTime = 0;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::BackPack
