// The functions of Utils that load and show users' head icons.

#include "client/backend/HttpProtocol.h"
#include "client/backend/IRestApiManager.h"
#include "client/core/UserHeadIconTools.h"
#include "client/core/Utils.h"
#include "client/core/assets/AtlasManager.h"
#include "client/framework/App.h"
#include "engine/base/JsonData.h"
#include "engine/base/Log.h"
#include "engine/scene/AwaitableCallback.h"
#include "engine/ui/widgets/Image.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using APPFramework::Utility::App;
using RestApi::Protocol::HttpProtocol;
using RestApi::Protocol::RestApiManager;

namespace {

constexpr const char* PlaceholderIcon = "user_icon";
/// Limits for head icons from the network. Users choose these pictures, and every client nearby downloads
/// them. Pictures with a side above `longestSide` are refused. Those wider than `maxWidth` are scaled down,
/// because uploading large ones to a slow graphics card delays a frame: 1024 x 1024 pixels take 40 ms.
constexpr PictureLimits Limits{
    .longestSide = 2048, .maxWidth = 256, .timeout = std::chrono::seconds(30), .isOfUser = true};

// The next two structs are arguments for the template parameter `Kind` below. They give sprites and textures
// the same interface.

struct Sprites {
    using Result = Utils::Sprite;
    static constexpr auto Load = &LocalCacheTools::LoadSprite;
    static Result Default() { return AtlasManager::Instance()->DefaultHeadSprite; }
    static Result OfAtlas(const std::string& name) {
        return AtlasManager::Instance()->GetHeadIconSprite(name);
    }
};

struct Textures {
    using Result = Utils::Picture;
    static constexpr auto Load = &LocalCacheTools::LoadTexture2D;
    static Result Default() { return AtlasManager::Instance()->DefaultHead; }
    static Result OfAtlas(const std::string& name) {
        return Utils::ConvertSpriteToTexture(AtlasManager::Instance()->GetHeadIconSprite(name));
    }
};

/// Releases a downloaded sprite if no image shows it in the next frame. The image that requested the sprite
/// may have been destroyed, or may show another icon by now. Without this, such a sprite would stay in memory
/// forever.
engine::Task<> ReleaseIfUnused(std::string sprite) {
    co_await engine::NextFrame();
    LocalCacheTools::ReleaseUnusedSprite(sprite);
}

/// A running download. Collects the callbacks of all requests for the same URL, so that the picture is
/// downloaded only once.
template <typename Kind>
class Download {
public:
    using Result = typename Kind::Result;
    using Callback = LocalCacheTools::Callback<Result>;

    static void Start(const std::string& url, const Callback& callback) {
        Download& download = s_running[url];
        download.m_callbacks.push_back(callback);
        if (download.m_loader) return;
        download.m_loader = LocalCacheTools::Instance();
        Kind::Load(
            url, [url](int32_t code, const Result& result) { End(url, code, result); }, Limits);
    }

private:
    static void End(const std::string& url, int32_t code, const Result& result) {
        const auto ended = s_running.extract(url);
        if (!ended) return;
        for (const Callback& callback : ended.mapped().m_callbacks)
            engine::CatchAndLog("A head icon", [&] { callback(code, result); });
        if constexpr (std::is_same_v<Kind, Sprites>) {
            if (result) App::Instance()->StartTask(ReleaseIfUnused(result->name));
        }
    }

    inline static std::unordered_map<std::string, Download> s_running;

    std::vector<Callback> m_callbacks;
    /// The component that runs the download. Null if it was destroyed: then the download never ends, and
    /// Start() begins it again.
    engine::Ref<LocalCacheTools> m_loader;
};

/// A head icon's name in the atlas or, if that is empty, the URL of its picture.
struct HeadIcon {
    std::string name, url;
};

HeadIcon ReadIconData(const std::string& iconData) {
    if (iconData.starts_with("http")) return {.url = iconData};
    HeadIcon icon;
    engine::CatchAndLog("Head icon data", [&] {
        const engine::JsonData row = engine::JsonData::Parse(iconData);
        icon = {row.GetValue("LocalPath", ""), row.GetValue("CloudUrl", "")};
    });
    return icon;
}

template <typename Kind>
void LoadFrom(const std::string& url, const typename Download<Kind>::Callback& callback) {
    const auto answer = [callback](int32_t code, const typename Kind::Result& result) {
        if (code == LocalCacheTools::Success) return callback(Utils::Success, result);
        engine::LogInfo("GetHeadIcon errorCode:{0}", Utils::NoPicture);
        callback(Utils::NoPicture, Kind::Default());
    };
    // Allow only web addresses, because LocalCacheTools reads any other text as the path of a local file.
    if (url.starts_with("http://") || url.starts_with("https://"))
        Download<Kind>::Start(url, answer);
    else
        answer(Utils::NoPicture, nullptr);
}

/// Calls `callback` with the icon as soon as the atlas is loaded, or with null after a timeout. Needed
/// because the first players may appear before the atlas is loaded.
template <typename Kind>
engine::Task<> LoadFromAtlas(std::string name, typename Download<Kind>::Callback callback) {
    constexpr double Timeout = 10;
    co_await engine::UntilOrTimeout(
        Timeout, [] { return static_cast<bool>(AtlasManager::Instance()->HeadIconAtlas); });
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
            App::Instance()->StartTask(LoadFromAtlas<Kind>(icon.name, callback));
        return;
    }
    if (!icon.url.empty()) return LoadFrom<Kind>(icon.url, callback);
    engine::LogInfo("GetHeadIcon errorCode:{0}", Utils::NoAddress);
    callback(Utils::NoAddress, Kind::Default());
}

/// An image's request for a picture. Find() returns the image, or null if the image has been destroyed or has
/// requested another picture since.
template <typename Target>
class PictureRequest {
public:
    explicit PictureRequest(engine::Ref<Target> target) : m_target(target), m_number(++s_count) {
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

using WaitingImage = PictureRequest<engine::ui::Image>;
using WaitingRawImage = PictureRequest<engine::ui::RawImage>;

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

std::string IconDataUrl(const std::string& userId) {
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
        engine::CallHook(callback, data);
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
    UserHeadIconTools::RequestIconData(url, [=](const std::optional<std::string>& avatar) {
        if (avatar && callback) callback(*avatar);
    });
}

void Utils::GetAvartarHeadIconTessera(engine::Ref<engine::ui::RawImage> target, const std::string& userId) {
    const WaitingRawImage waiting(target);
    GetAvartarHeadResTessera(IconDataUrl(userId), [=](const std::string& url) {
        LoadFrom<Textures>(url, [=](int32_t code, const Picture& picture) { Show(waiting, code, picture); });
    });
}

void Utils::GetAvartarHeadIconTessera(engine::Ref<engine::ui::Image> target, const std::string& userId) {
    const WaitingImage waiting(target);
    GetAvartarHeadResTessera(IconDataUrl(userId), [=](const std::string& url) {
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
