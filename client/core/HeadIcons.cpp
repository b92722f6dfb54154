// The part of Utils that makes pictures of users' head icons.

#include "client/backend/HttpProtocol.h"
#include "client/backend/IRestApiManager.h"
#include "client/core/UserHeadIconTools.h"
#include "client/core/Utils.h"
#include "client/core/assets/AtlasManager.h"
#include "client/framework/App.h"
#include "engine/base/JsonData.h"
#include "engine/base/Log.h"
#include "engine/scene/Answer.h"
#include "engine/ui/widgets/Image.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using APPFramework::Utility::App;
using RestApi::Protocol::HttpProtocol;
using RestApi::Protocol::RestApiManager;

namespace {

constexpr const char* PlaceholderIcon = "user_icon";
/// Others choose what everybody around them downloads, and a picture of 1024 pixels to each side takes a
/// frame 40 ms on its way to a slow graphics card.
constexpr PictureLimits Limits{
    .longestSide = 2048, .shownSide = 256, .timeout = std::chrono::seconds(30), .isOfUser = true};

// What sprites and textures have in common here.

struct Sprites {
    using Thing = Utils::Sprite;
    static constexpr auto Load = &LocalCacheTools::LoadSprite;
    static Thing Default() { return AtlasManager::Instance()->DefaultHeadSprite; }
    static Thing OfAtlas(const std::string& name) {
        return AtlasManager::Instance()->GetHeadIconSprite(name);
    }
};

struct Textures {
    using Thing = Utils::Picture;
    static constexpr auto Load = &LocalCacheTools::LoadTexture2D;
    static Thing Default() { return AtlasManager::Instance()->DefaultHead; }
    static Thing OfAtlas(const std::string& name) {
        return Utils::ConvertSpriteToTexture(AtlasManager::Instance()->GetHeadIconSprite(name));
    }
};

/// Whoever has waited may have gone, or wait for a newer one by now. Then it would stay for good.
engine::Task<> DropUnused(std::string sprite) {
    co_await engine::NextFrame();
    LocalCacheTools::ReleaseUnusedSprite(sprite);
}

/// Those who wait for the picture at one address: it is downloaded once for all of them.
template <typename Kind>
class Download {
public:
    using Thing = typename Kind::Thing;
    using Callback = LocalCacheTools::Callback<Thing>;

    static void Start(const std::string& url, const Callback& callback) {
        Download& download = s_running[url];
        download.m_callbacks.push_back(callback);
        if (download.m_loader) return;
        download.m_loader = LocalCacheTools::Instance();
        Kind::Load(
            url, [url](int32_t code, const Thing& thing) { End(url, code, thing); }, Limits);
    }

private:
    static void End(const std::string& url, int32_t code, const Thing& thing) {
        const auto ended = s_running.extract(url);
        if (!ended) return;
        for (const Callback& callback : ended.mapped().m_callbacks)
            engine::Guarded("A head icon", [&] { callback(code, thing); });
        if constexpr (std::is_same_v<Kind, Sprites>) {
            if (thing) App::Instance()->StartTask(DropUnused(thing->name));
        }
    }

    inline static std::unordered_map<std::string, Download> s_running;

    std::vector<Callback> m_callbacks;
    /// When it goes, it answers nobody any more.
    engine::Ref<LocalCacheTools> m_loader;
};

/// The picture's address, or its name in the atlas.
struct HeadIcon {
    std::string name, url;
};

HeadIcon ReadIconData(const std::string& iconData) {
    if (iconData.starts_with("http")) return {.url = iconData};
    HeadIcon icon;
    engine::Guarded("Head icon data", [&] {
        const engine::JsonData row = engine::JsonData::Parse(iconData);
        icon = {row.GetValue("LocalPath", ""), row.GetValue("CloudUrl", "")};
    });
    return icon;
}

template <typename Kind>
void LoadFrom(const std::string& url, const typename Download<Kind>::Callback& callback) {
    const auto answer = [callback](int32_t code, const typename Kind::Thing& thing) {
        if (code == LocalCacheTools::Success) return callback(Utils::Success, thing);
        engine::LogInfo("GetHeadIcon errorCode:{0}", Utils::NoPicture);
        callback(Utils::NoPicture, Kind::Default());
    };
    // Anything else would be read as a file of this device.
    if (url.starts_with("http://") || url.starts_with("https://"))
        Download<Kind>::Start(url, answer);
    else
        answer(Utils::NoPicture, nullptr);
}

/// The first people may appear before the atlas is there.
template <typename Kind>
engine::Task<> AnswerFromAtlas(std::string name, typename Download<Kind>::Callback callback) {
    constexpr double Patience = 10;
    co_await engine::Within(Patience,
                            [] { return static_cast<bool>(AtlasManager::Instance()->HeadIconAtlas); });
    callback(Utils::Success, Kind::OfAtlas(name));
}

template <typename Kind>
void GetHeadIcon(const std::string& iconData, const typename Download<Kind>::Callback& callback) {
    engine::LogInfo("GetHeadIcon iconData:{0}", iconData);
    if (iconData.empty()) {
        engine::LogInfo("GetHeadIcon iconData IsNullOrEmpty errorCode:{0}", Utils::NoData);
        return callback(Utils::NoData, Kind::Default());
    }
    const HeadIcon icon = ReadIconData(iconData);
    if (!icon.name.empty()) {
        if (AtlasManager::Instance()->HeadIconAtlas)
            callback(Utils::Success, Kind::OfAtlas(icon.name));
        else
            App::Instance()->StartTask(AnswerFromAtlas<Kind>(icon.name, callback));
        return;
    }
    if (!icon.url.empty()) return LoadFrom<Kind>(icon.url, callback);
    engine::LogInfo("GetHeadIcon errorCode:{0}", Utils::NoAddress);
    callback(Utils::NoAddress, Kind::Default());
}

/// An image that waits for a picture, unless it's gone or waits for a later one.
template <typename Target>
class Waiting {
public:
    explicit Waiting(engine::Ref<Target> target) : m_target(target), m_number(++s_count) {
        std::erase_if(s_latest, [](const auto& entry) { return !entry.first; });
        if (target) s_latest[target] = m_number;
    }
    engine::Maybe<Target> Find() const {
        const auto latest = s_latest.find(m_target);
        return latest != s_latest.end() && latest->second == m_number ? m_target.Get() : nullptr;
    }

private:
    inline static std::unordered_map<engine::Ref<Target>, uint64_t> s_latest;
    inline static uint64_t s_count = 0;

    engine::Ref<Target> m_target;
    uint64_t m_number;
};

using WaitingImage = Waiting<engine::ui::Image>;
using WaitingRawImage = Waiting<engine::ui::RawImage>;

void Show(const WaitingImage& waiting, int32_t code, const Utils::Sprite& sprite) {
    const auto image = waiting.Find();
    if (!image) return;
    const std::string before = image->Sprite() ? image->Sprite()->name : "";
    image->SetSprite(code == Utils::Success ? sprite
                                            : AtlasManager::Instance()->GetIconSprite(PlaceholderIcon));
    if (!before.empty()) LocalCacheTools::ReleaseUnusedSprite(before);
}

void Show(const WaitingRawImage& waiting, int32_t code, const Utils::Picture& picture) {
    if (const auto image = waiting.Find())
        image->SetPicture(code == Utils::Success ? picture : AtlasManager::Instance()->DefaultHead);
}

std::string AddressOf(const std::string& userId) {
    return HttpProtocol::GET_AVATAR_HEADS() + "?user_id=" + userId;
}

}  // namespace

void Utils::GetAvartarHeadRes(const std::string& userId, std::function<void(const std::string&)> callback) {
    UserHeadIconTools::GetAvartarHeadRes(userId, std::move(callback));
}

void Utils::GetHeadIconSprite(const std::string& iconData,
                              const LocalCacheTools::Callback<Sprite>& callback) {
    GetHeadIcon<Sprites>(iconData, callback);
}

void Utils::GetHeadIconTexture(const std::string& iconData,
                               const LocalCacheTools::Callback<Picture>& callback) {
    GetHeadIcon<Textures>(iconData, callback);
}

void Utils::SetAvartarHeadIcon(const std::string& icon, std::function<void(int64_t)> callback) {
    engine::JsonData body;
    body["avatar"] = icon;
    const auto succeeded = [=](int64_t status, const engine::HttpHeaders&, const std::string&) {
        engine::LogInfo("SetAvartarHeadIcon success,errorCode:{0}", status);
        if (callback) callback(status);
    };
    const auto failed = [=](int64_t status, const std::string& error) {
        engine::LogInfo("SetAvartarHeadIcon fail,errorCode:responseCode:{0},error:{1}", status, error);
        if (callback) callback(status);
    };
    App::Instance()->StartTask(RestApiManager::_http(HttpProtocol::SET_AVATAR_HEADS(), "POST", body.Write(),
                                                     {}, succeeded, failed, 0, true));
}

void Utils::GetAvartarHeadIcon(engine::Ref<engine::ui::RawImage> target, const std::string& userId,
                               std::function<void(const std::string&)> callback) {
    const WaitingRawImage waiting(target);
    GetAvartarHeadRes(userId, [=](const std::string& data) {
        engine::LogInfo("GetAvartarHeadIcon: imgData:{0}, reqUserId:{1}", data, userId);
        engine::Tell(callback, data);
        GetHeadIconTexture(data, [=](int32_t code, const Picture& picture) { Show(waiting, code, picture); });
    });
}

void Utils::GetAvartarHeadIcon(engine::Ref<engine::ui::Image> target, const std::string& userId) {
    const WaitingImage waiting(target);
    GetAvartarHeadRes(userId, [=](const std::string& data) {
        if (data.empty()) return Show(waiting, NoData, nullptr);
        GetHeadIconSprite(data, [=](int32_t code, const Sprite& sprite) { Show(waiting, code, sprite); });
    });
}

void Utils::GetAvartarHeadResTessera(const std::string& url,
                                     std::function<void(const std::string&)> callback) {
    UserHeadIconTools::Ask(url, [=](const std::optional<std::string>& avatar) {
        if (avatar && callback) callback(*avatar);
    });
}

void Utils::GetAvartarHeadIconTessera(engine::Ref<engine::ui::RawImage> target, const std::string& userId) {
    const WaitingRawImage waiting(target);
    GetAvartarHeadResTessera(AddressOf(userId), [=](const std::string& url) {
        LoadFrom<Textures>(url, [=](int32_t code, const Picture& picture) { Show(waiting, code, picture); });
    });
}

void Utils::GetAvartarHeadIconTessera(engine::Ref<engine::ui::Image> target, const std::string& userId) {
    const WaitingImage waiting(target);
    GetAvartarHeadResTessera(AddressOf(userId), [=](const std::string& url) {
        LoadFrom<Sprites>(url, [=](int32_t code, const Sprite& sprite) { Show(waiting, code, sprite); });
    });
}

Utils::Picture Utils::ConvertSpriteToTexture(const Sprite& sprite) {
    if (!sprite) {
        engine::LogError("Sprite is null!");
        return nullptr;
    }
    try {
        return sprite->CopyPixels();
    } catch (const std::exception& error) {
        engine::LogError("Error converting sprite to texture: {0}", error.what());
        return nullptr;
    }
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
