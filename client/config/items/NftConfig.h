#pragma once

#include <cstdint>
#include <ctime>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "client/config/items/ItemConfig.h"
#include "client/framework/Singleton.h"
#include "engine/base/Describe.h"
#include "engine/base/OrderedMap.h"
#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::Config::Define::BackPack {

// Digital collectibles from the product's shop. The shop's list and the data of backpack items describe them
// with the same JSON keys, so the classes below share base classes.

/// Names and ids of a collectible, and how the user got it.
struct NftFacts {
    std::string Publisher, Name, Creator;
    /// Time of publication, in seconds since 1970.
    int64_t PublishTime = 0;
    std::string NftHash, TradeHash, NftLink, AssetId, GrantId, ImgUrl, GoodsId;
    std::string TradeAmount, TradeDate;

protected:
    /// Reads what the user has bought, when, and for how much.
    void ReadPurchase(const engine::JsonData& json);
    /// Reads the other members. `details`: the JSON object "scale_info" of the collectible.
    void ReadDetails(const engine::JsonData& details);
};

/// URLs of a collectible's picture and models.
struct NftModels {
    std::string pictureUrl;
    std::string androidModelUrl, iosModelUrl, windowsModelUrl, vrModelUrl, highModelUrl, lowModelUrl;
    // Always empty: the servers don't send these yet.
    std::string macModelUrl, webModelUrl;

    /// Returns the URL of the model for the client's platform. Empty if there is none.
    const std::string& PlatformModelUrl() const;
    bool HasModel() const;

protected:
    /// `details`: the JSON object "scale_info" of the collectible.
    void ReadModels(const engine::JsonData& details);
};

/// A digital collectible that the user owns.
class NftConfig : public NftFacts, public NftModels {
public:
    std::string Desc;

    void Parse(const engine::JsonData& json);
    /// Converts milliseconds since 1970 (UTC) to the device's local date and time.
    static std::tm ConvertLongToDateTime(int64_t milliseconds);
};

/// The item data of a digital collectible.
class PropNftConfig final : public BackpackItemsDetailsConfig, public NftFacts, public NftModels {
public:
    void SetScaleData(const std::string& staticId, const engine::JsonData& layer) override;
};

/// The item data of a digital collectible, without the picture and models that PropNftConfig has. Tables
/// create a PropNftConfig instead.
class PropNFTConfig final : public BackpackItemsDetailsConfig, public NftFacts {
public:
    void SetScaleData(const std::string& staticId, const engine::JsonData& layer) override;
};

/// Message bus topic that is posted after each downloaded page of collectibles.
BOOST_DEFINE_ENUM_CLASS(NFTMsg, NFTMsg_DownloadSuccess)

/// The user's digital collectibles that have been downloaded so far. They stay here until the user signs out.
class NftConfigManager : public VR::Singleton<NftConfigManager> {
public:
    using Map = engine::OrderedMap<std::string, std::shared_ptr<NftConfig>>;
    using Callback = std::function<void(const Map& items)>;

    /// Collectibles by `GrantId`.
    Map NftItems;

    /// Downloads the whole list of the user's collectibles from the shop, page by page, and calls `callback`
    /// after each page. Does nothing while a download is running, or if the last one was started less than 5
    /// seconds ago.
    void DownloadConfig(const Callback& callback = nullptr);
    /// Removes all collectibles and cancels a running download. Call this when the user signs out, since the
    /// next user has other collectibles.
    void Clear();

private:
    void RequestPage(const std::string& url, int32_t previousPage, const Callback& callback);
    void HandlePage(const std::string& text, int32_t previousPage, const Callback& callback);
    void RequestNextPage(const engine::JsonData& page, int32_t previousPage, const Callback& callback);
    void AddItems(const engine::JsonData& items);

    /// Also true while the request for the next page waits in the queue.
    bool m_isDownloading = false;
    /// The running request for a page of collectibles. Requests for further pages first wait in the queue of
    /// ActionQueTemplate.
    engine::TaskHandle m_request;
    /// Game time at which the user's last download was started, in seconds. std::nullopt if there was none.
    std::optional<double> m_lastDownloadTime;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::BackPack
