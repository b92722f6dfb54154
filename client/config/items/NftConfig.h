#pragma once

#include <cstdint>
#include <ctime>
#include <functional>
#include <memory>
#include <string>

#include "client/config/items/ItemConfig.h"
#include "client/framework/Singleton.h"
#include "engine/base/Describe.h"
#include "engine/base/OrderedMap.h"
#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::Config::Define::BackPack {

// Digital collectibles come from the product's shop. The same keys stand in the shop's list and in item
// objects, so one set of members serves the classes below.

struct NftFacts {
    std::string Publisher, Name, Creator;
    /// In seconds since 1970.
    int64_t PublishTime = 0;
    std::string NftHash, TradeHash, NftLink, AssetId, GrantId, ImgUrl, GoodsId;
    std::string TradeAmount, TradeDate;

protected:
    /// What stands beside "scale_info" is read in any case; the rest stays when that is absent, which the
    /// result tells.
    const engine::JsonData* Read(const engine::JsonData& json);
};

struct NftModels {
    std::string pictureUrl;
    std::string androidModelUrl, iosModelUrl, windowsModelUrl, vrModelUrl, highModelUrl, lowModelUrl;
    // Nobody sends these yet.
    std::string macModelUrl, webModelUrl;

    /// For the platform that this client runs on.
    const std::string& PlatformModelUrl() const;
    bool HasModel() const;

protected:
    void Read(const engine::JsonData& scaleInfo);
};

/// A collectible of the user.
class NftConfig : public NftFacts, public NftModels {
public:
    std::string Desc;

    void Parse(const engine::JsonData& json);
    /// Milliseconds since 1970 in UTC as this device's date and time.
    static std::tm ConvertLongToDateTime(int64_t milliseconds);
};

/// A collectible as an item.
class PropNftConfig final : public BackpackItemsDetailsConfig, public NftFacts, public NftModels {
public:
    void SetScaleData(const std::string& staticId, const engine::JsonData& layer) override;
};

/// The same without picture and models. No table makes one.
class PropNFTConfig final : public BackpackItemsDetailsConfig, public NftFacts {
public:
    void SetScaleData(const std::string& staticId, const engine::JsonData& layer) override;
};

/// The topic of this name follows each page that has arrived.
BOOST_DEFINE_ENUM_CLASS(NFTMsg, NFTMsg_DownloadSuccess)

/// The user's collectibles, as far as they were asked for. None leaves before the user does.
class NftConfigManager : public VR::Singleton<NftConfigManager> {
public:
    using Map = engine::OrderedMap<std::string, std::shared_ptr<NftConfig>>;
    using Callback = std::function<void(const Map& items)>;

    NftConfigManager();

    /// By grant id.
    Map NftItems;

    /// Asks the shop for the whole list, whose pages come one after the other; the callback hears of each.
    /// Does nothing while a list is on its way or when the last one was asked for less than 5 seconds ago.
    void DownloadConfig(const Callback& callback = nullptr);
    /// Also what is on its way: whoever signs in next has others.
    void Forget();

private:
    /// `page` is 0 for the beginning of the list.
    void Ask(const std::string& url, int32_t page, const Callback& callback);
    void TakePage(const std::string& text, int32_t page, const Callback& callback);
    void AskForNext(const engine::JsonData& list, int32_t page, const Callback& callback);
    void TakeItems(const engine::JsonData& items);

    bool downloadAllListEnd = true;
    /// The page that is on its way; the next one may wait for its turn.
    engine::TaskHandle m_asking;
    /// In seconds of game time.
    double m_LastSyncTime;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::BackPack
