#include "client/config/items/PackItemZData.h"

namespace Telvo::Zuzi::QEL::Config::Define::BackPack {

void PackItemZData::Init(const World::Protocol::Defines::PackItem& item) {
    nStaticId = item.StaticId;
    nId = item.Id;
    nNum = item.Num;
    nPos = item.Pos;
    nNew = item.New;
    strLink = item.Link;
    limitTime = item.LimitTime;
    NFTAssetId = item.AssetId;
    NFTGrantID = item.GrantId;
    NFTGoodsID = item.GoodsId;
    varPool = item.Pool;
    nItemStatus = item.ItemStatus;
    IsNFT = !NFTGrantID.empty();
    // Update the user's list of collectibles, from which downloaded modules then set `NFTCfg`.
    if (IsNFT && !NFTCfg) NftConfigManager::Instance().DownloadConfig();
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::BackPack
