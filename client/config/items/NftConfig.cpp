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

/// Calls `read`, which copies JSON values to the members of a collectible. Logs exceptions; the members that
/// were set before the error keep their new values.
template <typename Read>
void TryRead(const char* mistake, Read read) {
    try {
        read();
    } catch (const std::exception& error) {
        LoggerUtils::LogError(mistake + std::string(error.what()) + ", " + engine::CallStack());
    }
}

}  // namespace

// --- One collectible

void NftFacts::ReadGoods(const JsonData& json) {
    Publisher = json.GetValue("series_company", "");
    Name = json.GetValue("goods_name", "");
    TradeAmount = "￥" + json.GetValue("pay_price", "");
    TradeDate = json.GetValue("pay_time", "");
}

void NftFacts::ReadAsset(const JsonData& scaleInfo) {
    Creator = scaleInfo.GetValue("author", "");
    PublishTime = scaleInfo.GetValue("asset_time", 0);
    NftHash = scaleInfo.GetValue("asset_hash", "");
    TradeHash = scaleInfo.GetValue("grant_hash", "");
    NftLink = "NFT_Plat" + scaleInfo.GetValue("link_plat", "");
    AssetId = scaleInfo.GetValue("asset_id", "");
    GrantId = scaleInfo.GetValue("grant_id", "");
    ImgUrl = scaleInfo.GetValue("short_pics", "");
    GoodsId = scaleInfo.GetValue("shard_hash", "");
}

void NftModels::Read(const JsonData& scaleInfo) {
    const JsonData* extra = scaleInfo.GetValue("asset_ext");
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
            return macModelUrl;
    }
}

bool NftModels::HasModel() const {
    return !PlatformModelUrl().empty() || !highModelUrl.empty() || !lowModelUrl.empty();
}

void NftConfig::Parse(const JsonData& json) {
    TryRead("@NftConfig Parse  Error !", [&] {
        ReadGoods(json);
        const JsonData* info = json.GetValue("scale_info");
        if (!info) return;
        ReadAsset(*info);
        Desc = info->GetValue("desc", "");
        NftModels::Read(*info);
    });
}

std::tm NftConfig::ConvertLongToDateTime(int64_t milliseconds) {
    return engine::Clock::LocalTime(milliseconds);
}

/// Reads what only collectibles have: facts, picture and models.
void PropNftConfig::SetScaleData(const std::string&, const JsonData& layer) {
    TryRead("@NftConfig Parse  Error !", [&] {
        ReadGoods(layer);
        const JsonData* info = layer.GetValue("scale_info");
        if (!info) return;
        ReadAsset(*info);
        ItemIconBig = ItemIconSmall = ImgUrl;
        Desc = info->GetValue("desc", "");
        NftModels::Read(*info);
    });
}

/// Reads the facts about a collectible, without its picture and models.
void PropNFTConfig::SetScaleData(const std::string&, const JsonData& layer) {
    TryRead("@PropNFTConfig SetData Error !", [&] {
        ReadGoods(layer);
        const JsonData* info = layer.GetValue("scale_info");
        if (!info) return;
        ReadAsset(*info);
        Desc = info->GetValue("desc", "");
    });
}

// --- The user's list
//
// The shop sends the list in pages. The response with one page leads to the request for the next, until the
// last page has arrived. `previousPage` is the number of the page before the requested one, or 0.

void NftConfigManager::DownloadConfig(const Callback& callback) {
    constexpr double MinInterval = 5;
    const double now = engine::Now();
    const bool isTooEarly = m_lastDownloadTime && now - *m_lastDownloadTime < MinInterval;
    if (isTooEarly || m_isDownloading) return;

    m_lastDownloadTime = now;
    m_isDownloading = true;
    constexpr int32_t NoPage = 0;
    RequestPage(RestApi::Protocol::HttpProtocol::SHOP_ASSETS_URL(), NoPage, callback);
}

void NftConfigManager::Clear() {
    m_request.Stop();
    ActionQueTemplate::Instance().ClearQueue();
    NftItems.Clear();
    m_isDownloading = false;
    // Let the next user's download start at once.
    m_lastDownloadTime.reset();
}

void NftConfigManager::RequestPage(const std::string& url, int32_t previousPage, const Callback& callback) {
    const auto onResponse = [=, this](int64_t, const engine::HttpHeaders&, const std::string& text) {
        HandlePage(text, previousPage, callback);
    };
    const auto onFailed = [this](int64_t, const std::string& error) {
        m_isDownloading = false;
        LoggerUtils::LogError("@NftConfig, Config Requet Error:" + error);
    };
    m_request = App::Instance()->StartTask(RestApi::Protocol::RestApiManager::_http(
        url, "GET", /*param=*/"", /*reqHeaders=*/{}, onResponse, onFailed, /*timeout=*/0, /*vrCookie=*/true));
}

namespace {

/// Returns the page in a response from the shop. Returns null if the response has an error or no page.
const JsonData* PageIn(const JsonData& response) {
    const bool isSuccess = response.GetValue("message", "") == "success";
    const JsonData* data = isSuccess ? response.GetValue("data") : nullptr;
    return data ? data->GetValue("list") : nullptr;
}

}  // namespace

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

void NftConfigManager::RequestNextPage(const JsonData& list, int32_t previousPage, const Callback& callback) {
    const int32_t page = list.GetValue("current_page", 0);
    const bool isLast = page >= list.GetValue("last_page", 0);
    // Stop if the page number doesn't increase: if the server always sent the same page, the requests would
    // never end.
    const bool hasAdvanced = page > previousPage;
    if (isLast || !hasAdvanced) return;

    const std::string url =
        RestApi::Protocol::HttpProtocol::SHOP_ASSETS_PAGE_URL() + "?page=" + engine::ToText(page + 1);
    m_isDownloading = true;
    ActionQueTemplate::Instance().Enqueue([=, this] { RequestPage(url, page, callback); });
}

void NftConfigManager::AddItems(const JsonData& items) {
    for (const JsonData& json : items.Elements()) {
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
