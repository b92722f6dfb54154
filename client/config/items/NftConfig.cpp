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

const JsonData* NftFacts::Read(const JsonData& json) {
    const auto text = [](const JsonData& from, std::string_view key) { return from.GetValue(key, ""); };
    Publisher = text(json, "series_company");
    Name = text(json, "goods_name");
    TradeAmount = "￥" + text(json, "pay_price");
    TradeDate = text(json, "pay_time");
    const JsonData* info = json.GetValue("scale_info");
    if (!info) return nullptr;
    Creator = text(*info, "author");
    PublishTime = info->GetValue("asset_time", 0);
    NftHash = text(*info, "asset_hash");
    TradeHash = text(*info, "grant_hash");
    NftLink = "NFT_Plat" + text(*info, "link_plat");
    AssetId = text(*info, "asset_id");
    GrantId = text(*info, "grant_id");
    ImgUrl = text(*info, "short_pics");
    GoodsId = text(*info, "shard_hash");
    return info;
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
        const JsonData* info = NftFacts::Read(json);
        if (!info) return;
        Desc = info->GetValue("desc", "");
        NftModels::Read(*info);
    });
}

std::tm NftConfig::ConvertLongToDateTime(int64_t milliseconds) {
    return engine::Clock::LocalTime(milliseconds);
}

void PropNftConfig::SetScaleData(const std::string&, const JsonData& layer) {
    TryRead("@NftConfig Parse  Error !", [&] {
        const JsonData* info = NftFacts::Read(layer);
        if (!info) return;
        ItemIconBig = ItemIconSmall = ImgUrl;
        Desc = info->GetValue("desc", "");
        NftModels::Read(*info);
    });
}

void PropNFTConfig::SetScaleData(const std::string&, const JsonData& layer) {
    TryRead("@PropNFTConfig SetData Error !", [&] {
        if (const JsonData* info = NftFacts::Read(layer)) Desc = info->GetValue("desc", "");
    });
}

// --- The user's list

NftConfigManager::NftConfigManager() : m_LastSyncTime(engine::Now() - 999) {}

void NftConfigManager::DownloadConfig(const Callback& callback) {
    constexpr double Pause = 5;
    const double now = engine::Now();
    if (now - m_LastSyncTime < Pause || !downloadAllListEnd) return;
    m_LastSyncTime = now;
    downloadAllListEnd = false;
    RequestPage(RestApi::Protocol::HttpProtocol::SHOP_ASSETS_URL(), 0, callback);
}

void NftConfigManager::Clear() {
    m_request.Stop();
    ActionQueTemplate::Instance().ClearQueue();
    NftItems.Clear();
    downloadAllListEnd = true;
    m_LastSyncTime = -999;
}

void NftConfigManager::RequestPage(const std::string& url, int32_t page, const Callback& callback) {
    const auto taken = [=, this](int64_t, const engine::HttpHeaders&, const std::string& text) {
        HandlePage(text, page, callback);
    };
    const auto failed = [this](int64_t, const std::string& error) {
        downloadAllListEnd = true;
        LoggerUtils::LogError("@NftConfig, Config Requet Error:" + error);
    };
    m_request = App::Instance()->StartTask(
        RestApi::Protocol::RestApiManager::_http(url, "GET", "", {}, taken, failed, 0, true));
}

void NftConfigManager::HandlePage(const std::string& text, int32_t page, const Callback& callback) {
    // The download ends here, unless RequestNextPage() continues it. Set this before parsing `text`, which
    // may throw: while this is false, DownloadConfig() does nothing.
    downloadAllListEnd = true;
    try {
        const JsonData answer = JsonData::Parse(text);
        const JsonData* data =
            answer.GetValue("message", "") == "success" ? answer.GetValue("data") : nullptr;
        const JsonData* list = data ? data->GetValue("list") : nullptr;
        if (const JsonData* items = list ? list->GetValue("data") : nullptr) {
            RequestNextPage(*list, page, callback);
            AddItems(*items);
            engine::MessageBus::Get().Post(engine::EnumName(NFTMsg::NFTMsg_DownloadSuccess));
        }
        if (callback) callback(NftItems);
    } catch (const std::exception& error) {
        LoggerUtils::LogError("【Vask Exception】 NftConfig message:" + std::string(error.what()));
    }
}

void NftConfigManager::RequestNextPage(const JsonData& list, int32_t page, const Callback& callback) {
    const int32_t current = list.GetValue("current_page", 0);
    // Stop if the page number doesn't increase: if the server always sent the same page, the requests would
    // never end.
    if (current >= list.GetValue("last_page", 0) || current <= page) return;
    const std::string url =
        RestApi::Protocol::HttpProtocol::SHOP_ASSETS_PAGE_URL() + "?page=" + engine::ToText(current + 1);
    downloadAllListEnd = false;
    ActionQueTemplate::Instance().Enqueue([=, this] { RequestPage(url, current, callback); });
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
