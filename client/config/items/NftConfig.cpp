#include "client/config/items/NftConfig.h"

#include "client/backend/HttpProtocol.h"
#include "client/backend/IRestApiManager.h"
#include "client/config/Rows.h"
#include "client/config/items/ActionQueTemplate.h"
#include "client/framework/App.h"
#include "client/framework/LoggerUtils.h"
#include "engine/base/CallStack.h"
#include "engine/scene/Application.h"
#include "engine/scene/MessageBus.h"

namespace Telvo::Zuzi::QEL::Config::Define::BackPack {

using APPFramework::Utility::App;
using APPFramework::Utility::LoggerUtils;
using engine::JsonData;

namespace {

/// Calls `read`, which copies JSON values to the members of a collectible. Logs exceptions: the client then
/// uses the collectible with the values that were read before the error. `logPrefix`: beginning of the log
/// line.
template <typename Read>
void TryRead(const char* logPrefix, Read read) {
    try {
        read();
    } catch (const std::exception& error) {
        LoggerUtils::LogError(logPrefix + std::string(error.what()) + ", " + engine::CallStack());
    }
}

}  // namespace

// --- One collectible

void NftFacts::ReadPurchase(const JsonData& json) {
    Publisher = json.GetValue("series_company", "");
    Name = json.GetValue("goods_name", "");
    TradeAmount = "￥" + json.GetValue("pay_price", "");
    TradeDate = json.GetValue("pay_time", "");
}

void NftFacts::ReadDetails(const JsonData& details) {
    Creator = details.GetValue("author", "");
    PublishTime = details.GetValue("asset_time", 0);
    NftHash = details.GetValue("asset_hash", "");
    TradeHash = details.GetValue("grant_hash", "");
    // Despite its name, not a URL: it names the chain on which the collectible is recorded.
    NftLink = "NFT_Plat" + details.GetValue("link_plat", "");
    AssetId = details.GetValue("asset_id", "");
    GrantId = details.GetValue("grant_id", "");
    ImgUrl = details.GetValue("short_pics", "");
    // The shop sends the id of the goods under this key.
    GoodsId = details.GetValue("shard_hash", "");
}

void NftModels::ReadModels(const JsonData& details) {
    const JsonData* extra = details.GetValue("asset_ext");
    if (!extra) return;
    pictureUrl = extra->GetValue("picture", "");

    const JsonData* models = extra->GetValue("resource");
    if (!models) return;
    androidModelUrl = models->GetValue("android", "");
    iosModelUrl = models->GetValue("ios", "");
    windowsModelUrl = models->GetValue("windows", "");
    vrModelUrl = models->GetValue("vr", "");
    highModelUrl = models->GetValue("high_model", "");
    lowModelUrl = models->GetValue("low_model", "");
}

const std::string& NftModels::PlatformModelUrl() const {
    switch (App::Platform()) {
        case App::ANDROID:
            return androidModelUrl;
        case App::IOS:
            return iosModelUrl;
        case App::WINDOWS:
            return windowsModelUrl;
        case App::VR:
            return vrModelUrl;
        default:
            // Always empty: the servers don't send models for other platforms yet.
            return macModelUrl;
    }
}

bool NftModels::HasModel() const {
    return !PlatformModelUrl().empty() || !highModelUrl.empty() || !lowModelUrl.empty();
}

void NftConfig::Parse(const JsonData& json) {
    TryRead("@NftConfig Parse  Error !", [&] {
        ReadPurchase(json);
        const JsonData* details = json.GetValue("scale_info");
        if (!details) return;
        ReadDetails(*details);
        Desc = details->GetValue("desc", "");
        ReadModels(*details);
    });
}

std::tm NftConfig::ConvertLongToDateTime(int64_t milliseconds) {
    return engine::Clock::LocalTime(milliseconds);
}

/// Reads what only collectibles have: facts, picture and models. `layer`: the item's JSON object, or a
/// further object in it with the same keys.
void PropNftConfig::SetScaleData(const std::string&, const JsonData& layer) {
    TryRead("@NftConfig Parse  Error !", [&] {
        ReadPurchase(layer);
        const JsonData* details = layer.GetValue("scale_info");
        if (!details) return;
        ReadDetails(*details);
        // Use the collectible's picture, which ReadDetails() has stored in `ImgUrl`, as its icon.
        ItemIconBig = ItemIconSmall = ImgUrl;
        Desc = details->GetValue("desc", "");
        ReadModels(*details);
    });
}

/// Reads the facts about a collectible. The client itself never creates a PropNFTConfig, but a PropNftConfig,
/// which also has a picture and models.
void PropNFTConfig::SetScaleData(const std::string&, const JsonData& layer) {
    TryRead("@PropNFTConfig SetData Error !", [&] {
        ReadPurchase(layer);
        const JsonData* details = layer.GetValue("scale_info");
        if (!details) return;
        ReadDetails(*details);
        Desc = details->GetValue("desc", "");
    });
}

// --- The user's list
//
// The shop sends the list in pages. The response with one page leads to the request for the next, until the
// last page has arrived.

void NftConfigManager::DownloadConfig(const Callback& callback) {
    constexpr double MinSecondsBetween = 5;
    const double now = engine::Now();
    const bool isTooEarly = m_lastDownloadTime && now - *m_lastDownloadTime < MinSecondsBetween;
    if (isTooEarly || m_isDownloading) return;

    m_lastDownloadTime = now;
    m_isDownloading = true;
    constexpr int32_t NoPreviousPage = 0;
    RequestPage(RestApi::Protocol::HttpProtocol::SHOP_ASSETS_URL(), NoPreviousPage, callback);
}

void NftConfigManager::Clear() {
    m_request.Stop();
    // The request for the next page may be waiting in this queue.
    ActionQueTemplate::Instance().ClearQueue();
    NftItems.Clear();
    m_isDownloading = false;
    // Let the next user's download start at once.
    m_lastDownloadTime.reset();
}

/// Requests the page of the shop's list that is at `url`. `previousPage`: number of the page before it, or 0
/// for the first request.
void NftConfigManager::RequestPage(const std::string& url, int32_t previousPage, const Callback& callback) {
    const auto onResponse = [=, this](int64_t, const engine::HttpHeaders&, const std::string& text) {
        HandlePage(text, previousPage, callback);
    };
    const auto onFailed = [this](int64_t, const std::string& error) {
        m_isDownloading = false;
        LoggerUtils::LogError("@NftConfig, Config Requet Error:" + error);
    };
    constexpr int NoTimeout = 0;
    constexpr bool WithAccount = true;
    m_request = App::Instance()->StartTask(RestApi::Protocol::RestApiManager::_http(
        url, "GET", /*param=*/"", /*reqHeaders=*/{}, onResponse, onFailed, NoTimeout, WithAccount));
}

namespace {

/// Returns the page in a response from the shop. Returns null if the response has an error or no page.
const JsonData* PageIn(const JsonData& response) {
    const bool isSuccess = response.GetValue("message", "") == "success";
    const JsonData* data = isSuccess ? response.GetValue("data") : nullptr;
    return data ? data->GetValue("list") : nullptr;
}

}  // namespace

/// Adds the collectibles on a page to `NftItems`, and requests the next page. Calls `callback` even if the
/// response has no page.
void NftConfigManager::HandlePage(const std::string& text, int32_t previousPage, const Callback& callback) {
    // The download ends here, unless RequestNextPage() continues it. Set this before parsing `text`, which
    // may throw: while this is true, DownloadConfig() does nothing.
    m_isDownloading = false;
    try {
        const JsonData response = JsonData::Parse(text);
        const JsonData* page = PageIn(response);
        const JsonData* items = page ? page->GetValue("data") : nullptr;
        if (items) {
            RequestNextPage(*page, previousPage, callback);
            AddItems(*items);
            engine::MessageBus::Get().Post(engine::EnumName(NFTMsg::NFTMsg_DownloadSuccess));
        }
        if (callback) callback(NftItems);
    } catch (const std::exception& error) {
        LoggerUtils::LogError("【Vask Exception】 NftConfig message:" + std::string(error.what()));
    }
}

/// Requests the page after `page`, unless that is the last one.
void NftConfigManager::RequestNextPage(const JsonData& page, int32_t previousPage, const Callback& callback) {
    const int32_t pageNumber = page.GetValue("current_page", 0);
    const bool isLast = pageNumber >= page.GetValue("last_page", 0);
    // Stop if the page number doesn't increase: if the server always sent the same page, the requests would
    // never end.
    const bool hasAdvanced = pageNumber > previousPage;
    if (isLast || !hasAdvanced) return;

    const std::string url =
        RestApi::Protocol::HttpProtocol::SHOP_ASSETS_PAGE_URL() + "?page=" + engine::ToText(pageNumber + 1);
    m_isDownloading = true;
    // The queue leaves a pause between two requests.
    ActionQueTemplate::Instance().Enqueue([=, this] { RequestPage(url, pageNumber, callback); });
}

void NftConfigManager::AddItems(const JsonData& items) {
    for (const JsonData& json : items.Elements()) {
        // The list may contain null.
        if (json.IsNone()) continue;
        const auto item = std::make_shared<NftConfig>();
        item->Parse(json);
        if (item->GrantId.empty())
            LoggerUtils::LogError("@NftConfig OnSuccess Error, nftCfg.GrantId empty!");
        else
            NftItems.Set(item->GrantId, item);
    }
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::BackPack
