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

    /// Downloads the picture at `url`. If that download is running already, `callback` waits for it, too.
    static void Start(const std::string& url, const Callback& callback) {
        Download& download = s_running[url];
        download.m_callbacks.push_back(callback);
        // `m_loader` is null if the download is new, or if the component that ran it has been destroyed.
        const bool isRunning = static_cast<bool>(download.m_loader);
        if (isRunning) return;

        download.m_loader = LocalCacheTools::Instance();
        const auto onLoaded = [url](int32_t code, const Result& result) { End(url, code, result); };
        Kind::Load(url, onLoaded, Limits);
    }

private:
    static void End(const std::string& url, int32_t code, const Result& result) {
        // Remove the download first, because a callback may request the same URL again.
        const auto ended = s_running.extract(url);
        if (!ended) return;

        const Download& download = ended.mapped();
        for (const Callback& callback : download.m_callbacks) {
            engine::CatchAndLog("A head icon", [&] { callback(code, result); });
        }

        // Release the sprite if no image shows it in the next frame. Otherwise it would stay in memory.
        if constexpr (std::is_same_v<Kind, Sprites>) {
            if (result) App::Instance()->StartTask(ReleaseIfUnused(result->name));
        }
    }

    /// The running downloads by URL.
    inline static std::unordered_map<std::string, Download> s_running;

    std::vector<Callback> m_callbacks;
    /// The component that runs the download. Null if it was destroyed: then the download never ends, and
    /// Start() begins it again.
    engine::Ref<LocalCacheTools> m_loader;
};

/// A head icon's name in the atlas or, if that is empty, the URL of its picture.
struct HeadIcon {
    std::string nameInAtlas, url;
};

/// Reads a user's icon data: the URL of a picture, or a HeadIconData as JSON. Returns an empty HeadIcon if it
/// is neither.
HeadIcon ReadIconData(const std::string& iconData) {
    if (iconData.starts_with("http")) return {.url = iconData};

    HeadIcon icon;
    engine::CatchAndLog("Head icon data", [&] {
        const engine::JsonData row = engine::JsonData::Parse(iconData);
        icon = {.nameInAtlas = row.GetValue("LocalPath", ""), .url = row.GetValue("CloudUrl", "")};
    });
    return icon;
}

/// Passes the default head icon to `callback`. `errorCode`: a HeadIconCode that tells why the user's own icon
/// isn't available.
template <typename Kind>
void LogAndPassDefault(int32_t errorCode, const typename Download<Kind>::Callback& callback) {
    engine::LogInfo("GetHeadIcon errorCode:{0}", errorCode);
    callback(errorCode, Kind::Default());
}

/// Downloads the picture at `url` and passes it to `callback`. If that fails, passes the default head icon.
template <typename Kind>
void LoadFromUrl(const std::string& url, const typename Download<Kind>::Callback& callback) {
    // Allow only web addresses, because LocalCacheTools reads any other text as the path of a local file.
    const bool isWebAddress = url.starts_with("http://") || url.starts_with("https://");
    if (!isWebAddress) {
        LogAndPassDefault<Kind>(Utils::NoPicture, callback);
        return;
    }

    const auto onLoaded = [callback](int32_t code, const typename Kind::Result& result) {
        if (code == LocalCacheTools::Success)
            callback(Utils::Success, result);
        else
            LogAndPassDefault<Kind>(Utils::NoPicture, callback);
    };
    Download<Kind>::Start(url, onLoaded);
}

/// Waits until the atlas is loaded, then passes the icon `name` to `callback`. The first players may appear
/// before that. After a timeout, passes the default head icon, which may be null.
template <typename Kind>
engine::Task<> WaitForAtlas(std::string name, typename Download<Kind>::Callback callback) {
    constexpr double TimeoutSeconds = 10;
    const auto isLoaded = [] { return static_cast<bool>(AtlasManager::Instance()->HeadIconAtlas); };
    co_await engine::UntilOrTimeout(TimeoutSeconds, isLoaded);
    // The default head icon, which OfAtlas() returns after a timeout, counts as a success, too.
    callback(Utils::Success, Kind::OfAtlas(name));
}

/// Passes the icon `name` to `callback`, immediately if the atlas is loaded.
template <typename Kind>
void GetFromAtlas(const std::string& name, const typename Download<Kind>::Callback& callback) {
    if (AtlasManager::Instance()->HeadIconAtlas) {
        callback(Utils::Success, Kind::OfAtlas(name));
    } else {
        App::Instance()->StartTask(WaitForAtlas<Kind>(name, callback));
    }
}

/// Implements GetHeadIconSprite() and GetHeadIconTexture().
template <typename Kind>
void GetHeadIcon(const std::string& iconData, const typename Download<Kind>::Callback& callback) {
    engine::LogInfo("GetHeadIcon iconData:{0}", iconData);
    if (iconData.empty()) {
        engine::LogInfo("GetHeadIcon iconData IsNullOrEmpty errorCode:{0}", Utils::NoData);
        callback(Utils::NoData, Kind::Default());
        return;
    }

    const HeadIcon icon = ReadIconData(iconData);
    if (!icon.nameInAtlas.empty()) {
        GetFromAtlas<Kind>(icon.nameInAtlas, callback);
    } else if (!icon.url.empty()) {
        LoadFromUrl<Kind>(icon.url, callback);
    } else {
        LogAndPassDefault<Kind>(Utils::NoAddress, callback);
    }
}

/// An image's request for a picture. Only the latest request of each image counts.
template <typename Target>
class PictureRequest {
public:
    /// Makes this the latest request of the image `target`.
    explicit PictureRequest(engine::Ref<Target> target) : m_target(target), m_number(++s_count) {
        // Remove the entries of images that have been destroyed.
        const auto isDestroyed = [](const auto& entry) { return !entry.first; };
        std::erase_if(s_latest, isDestroyed);
        if (target) s_latest[target] = m_number;
    }
    /// Returns the image. Returns null if it has been destroyed, or has requested another picture since.
    engine::Maybe<Target> FindTarget() const {
        const auto latest = s_latest.find(m_target);
        const bool isLatest = latest != s_latest.end() && latest->second == m_number;
        return isLatest ? m_target.Get() : nullptr;
    }

private:
    /// The number of each image's latest request.
    inline static std::unordered_map<engine::Ref<Target>, uint64_t> s_latest;
    /// Number of requests so far.
    inline static uint64_t s_count = 0;

    engine::Ref<Target> m_target;
    uint64_t m_number;
};

using ImageRequest = PictureRequest<engine::ui::Image>;
using RawImageRequest = PictureRequest<engine::ui::RawImage>;

/// Shows the result of a request in its image, or a placeholder if the request failed. Does nothing if the
/// image has been destroyed, or has requested another picture since.
void Show(const ImageRequest& request, int32_t code, const Utils::Sprite& sprite) {
    const auto image = request.FindTarget();
    if (!image) return;

    const std::string previousName = image->Sprite() ? image->Sprite()->name : "";
    if (code == Utils::Success) {
        image->SetSprite(sprite);
    } else {
        image->SetSprite(AtlasManager::Instance()->GetIconSprite(PlaceholderIcon));
    }

    // Free the memory of the previous icon, unless another image still shows it.
    if (!previousName.empty()) LocalCacheTools::ReleaseUnusedSprite(previousName);
}

/// Shows the result of a request in its image, or the default head icon if the request failed. Does nothing
/// if the image has been destroyed, or has requested another picture since.
void Show(const RawImageRequest& request, int32_t code, const Utils::Picture& picture) {
    const auto image = request.FindTarget();
    if (!image) return;

    const bool succeeded = code == Utils::Success;
    image->SetPicture(succeeded ? picture : AtlasManager::Instance()->DefaultHead);
}

/// Returns the address at which the back end has the user's icon data.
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
    const auto onResponse = [=](int64_t status, const engine::HttpHeaders&, const std::string&) {
        engine::LogInfo("SetAvartarHeadIcon success,errorCode:{0}", status);
        if (callback) callback(status);
    };
    const auto onFailure = [=](int64_t status, const std::string& error) {
        engine::LogInfo("SetAvartarHeadIcon fail,errorCode:responseCode:{0},error:{1}", status, error);
        if (callback) callback(status);
    };
    constexpr int NoTimeout = 0;
    // Send the account with the request, which tells the server whose icon to set.
    constexpr bool WithAccount = true;
    App::Instance()->StartTask(RestApiManager::_http(HttpProtocol::SET_AVATAR_HEADS(), "POST", body.Write(),
                                                     /*reqHeaders=*/{}, onResponse, onFailure, NoTimeout,
                                                     WithAccount));
}

void Utils::GetAvartarHeadIcon(engine::Ref<engine::ui::RawImage> target, const std::string& userId,
                               std::function<void(const std::string&)> callback) {
    const RawImageRequest request(target);
    const auto onPicture = [=](int32_t code, const Picture& picture) { Show(request, code, picture); };
    const auto onIconData = [=](const std::string& data) {
        engine::LogInfo("GetAvartarHeadIcon: imgData:{0}, reqUserId:{1}", data, userId);
        engine::CallHook(callback, data);
        GetHeadIconTexture(data, onPicture);
    };
    GetAvartarHeadRes(userId, onIconData);
}

void Utils::GetAvartarHeadIcon(engine::Ref<engine::ui::Image> target, const std::string& userId) {
    const ImageRequest request(target);
    const auto onSprite = [=](int32_t code, const Sprite& sprite) { Show(request, code, sprite); };
    const auto onIconData = [=](const std::string& data) {
        if (data.empty()) {
            // Without icon data, show the placeholder. GetHeadIconSprite() would also log an error code.
            Show(request, NoData, nullptr);
        } else {
            GetHeadIconSprite(data, onSprite);
        }
    };
    GetAvartarHeadRes(userId, onIconData);
}

void Utils::GetAvartarHeadResTessera(const std::string& url,
                                     std::function<void(const std::string&)> callback) {
    const auto onAnswer = [=](const std::optional<std::string>& iconData) {
        if (iconData && callback) callback(*iconData);
    };
    UserHeadIconTools::RequestIconData(url, onAnswer);
}

void Utils::GetAvartarHeadIconTessera(engine::Ref<engine::ui::RawImage> target, const std::string& userId) {
    const RawImageRequest request(target);
    const auto onPicture = [=](int32_t code, const Picture& picture) { Show(request, code, picture); };
    const auto onIconData = [=](const std::string& pictureUrl) {
        LoadFromUrl<Textures>(pictureUrl, onPicture);
    };
    GetAvartarHeadResTessera(IconDataUrl(userId), onIconData);
}

void Utils::GetAvartarHeadIconTessera(engine::Ref<engine::ui::Image> target, const std::string& userId) {
    const ImageRequest request(target);
    const auto onSprite = [=](int32_t code, const Sprite& sprite) { Show(request, code, sprite); };
    const auto onIconData = [=](const std::string& pictureUrl) {
        LoadFromUrl<Sprites>(pictureUrl, onSprite);
    };
    GetAvartarHeadResTessera(IconDataUrl(userId), onIconData);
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
