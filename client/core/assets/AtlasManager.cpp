#include "client/core/assets/AtlasManager.h"

#include "client/config/IConfigManager.h"
#include "client/config/application/HeadIconConfig.h"
#include "client/core/GlobalData.h"
#include "engine/assets/Catalog.h"
#include "engine/base/Errors.h"
#include "engine/base/Log.h"
#include "engine/net/HttpRequest.h"
#include "engine/render/Texture.h"
#include "engine/scene/Background.h"
#include "engine/ui/widgets/Image.h"

namespace Telvo::Zuzi::QEL::MetaCore {

namespace {

// Catalog keys of the atlases.
constexpr const char* Icons = "Assets/Arts/Sprites/IconSpriteAtlas.spriteatlas";
constexpr const char* HeadIcons = "HeadIcons.spriteatlas";

// Names of icons.
constexpr const char* FallbackIcon = "icon_discountCoupon_Big1";
constexpr const char* PlaceholderIcon = "user_icon";

/// Returns null if the atlas isn't loaded yet, or if it doesn't contain the icon.
AtlasManager::Sprite FindIcon(const AtlasManager::Atlas& atlas, const std::string& name) {
    return atlas ? atlas->Find(name) : nullptr;
}

/// Loads an asset that is shipped with the client. `path` is its catalog key. If that fails, `callback` gets
/// null.
template <typename T>
void LoadShippedAsset(const std::string& path, std::function<void(const engine::Asset<T>&)> callback) {
    const auto onLoaded =
        [path, callback = std::move(callback)](const engine::LoadRequestOf<engine::Asset<T>>& load) {
            if (!load.Result()) engine::LogError("{0} can't be loaded: {1}", path, load.Error());
            if (callback) callback(load.Result());
        };
    engine::Catalog::OfClient().LoadAsset<T>(path)->Then(onLoaded);
}

/// Returns null if the bytes aren't a picture.
AtlasManager::Sprite DecodeSprite(const std::string& bytes) {
    try {
        const auto sprite = engine::ui::Sprite::Of(engine::Texture::Decode(bytes));
        sprite->pivot = {0.5f, 0.5f};
        return sprite;
    } catch (const engine::InvalidArgumentError& error) {
        engine::LogError("Can't decode a downloaded image: {0}", error.what());
        return nullptr;
    }
}

/// Downloads a picture and shows it in the image. If the download fails, the image keeps its sprite; if the
/// file isn't a picture, the image becomes empty.
engine::Task<> DownloadInto(AtlasManager::Image image, std::string path) {
    const auto request = engine::HttpRequest::Send({.url = std::move(path), .secureOnly = true});
    co_await request;
    if (!request->Answer().Succeeded()) {
        engine::LogError("@AtlasManager DownLoadHeadPicture, request.isHttpError || request.isNetworkError!");
        co_return;
    }

    const auto decoding = engine::RunInBackground([request] { return DecodeSprite(request->Answer().body); });
    const AtlasManager::Sprite sprite = co_await decoding;
    // The image may have been destroyed meanwhile.
    if (image) image->SetSprite(sprite);
}

}  // namespace

void AtlasManager::LoadAtlas(const std::string& path, std::function<void(const Atlas&)> callback) {
    LoadShippedAsset(path, std::move(callback));
}

void AtlasManager::LoadTexture(const std::string& path, std::function<void(const Picture&)> callback) {
    LoadShippedAsset(path, std::move(callback));
}

void AtlasManager::Init() {
    // This component may have been destroyed by the time an atlas is loaded.
    const engine::Ref self = this;
    LoadAtlas(Icons, [self](const Atlas& atlas) {
        if (self && atlas) self->IconAtlas = atlas;
    });
    LoadAtlas(HeadIcons, [self](const Atlas& atlas) {
        if (self && atlas) self->SetHeadIconAtlas(atlas);
    });
}

/// Stores the atlas with the head icons, their names, and the default head icon.
void AtlasManager::SetHeadIconAtlas(const Atlas& atlas) {
    HeadIconAtlas = atlas;
    for (const auto& [name, sprite] : atlas->sprites) HeadIconNameSet.insert(name);

    // The first icon in the configuration table is the default one.
    const auto& tables = GlobalData::Instance().MainConfig;
    const auto iconTable = tables ? tables->GetConfig<Config::Define::HeadIcon::HeadIconConfig>() : nullptr;
    if (!iconTable || iconTable->AllHeadIcons.empty()) return;
    DefaultHeadSprite = atlas->Find(iconTable->AllHeadIcons.front().LocalPath);
    DefaultHead = DefaultHeadSprite ? DefaultHeadSprite->CopyPixels() : nullptr;
}

AtlasManager::Sprite AtlasManager::GetIconSprite(const std::string& name) const {
    if (const Sprite sprite = FindIcon(IconAtlas, name)) return sprite;

    if (name.empty())
        engine::LogError("@AtlasManager GetIconSprite Error, name is IsNullOrEmpty!");
    else
        engine::LogError("@AtlasManager GetIconSprite Error, {0} is not exist!", name);
    return FindIcon(IconAtlas, FallbackIcon);
}

AtlasManager::Sprite AtlasManager::GetHeadIconSprite(const std::string& name) const {
    if (name.empty()) {
        engine::LogError("@AtlasManager GetHeadIconSprite Error, name is IsNullOrEmpty!");
    } else if (!HeadIconNameSet.contains(name)) {
        engine::LogError("GetHeadIconSprite Error, {0} not exist", name);
    } else {
        // The icon may still be missing, because HeadIconNameSet also keeps the names of earlier atlases.
        if (const Sprite sprite = FindIcon(HeadIconAtlas, name)) return sprite;
        engine::LogError("@AtlasManager GetHeadIconSprite Error, {0} is not exist!", name);
    }
    return DefaultHeadSprite;
}

AtlasManager::Picture AtlasManager::GetIconTexture1(const std::string& name) const {
    const Sprite sprite = GetIconSprite(name);
    if (!sprite) return nullptr;
    const Picture copy = sprite->CopyPixels();
    copy->name = "targetTex";
    return copy;
}

bool AtlasManager::SetIconSprite(Image image, const std::string& name) {
    const Sprite sprite = GetIconSprite(name);
    if (!sprite) {
        engine::LogError("@AtlasManager SetIconSprite Error, {0} is not exist!!", name);
        return false;
    }
    if (!image || !image->Sprite()) {
        engine::LogError("@AtlasManager SetIconSprite Error, image null!!");
        return false;
    }

    // The download would replace the icon when it's finished.
    CancelDownload(image);
    image->SetSprite(sprite);
    return true;
}

void AtlasManager::SetWWWImage(Image image, const std::string& path) {
    // An empty path only cancels the earlier download.
    CancelDownload(image);
    if (!path.empty()) m_downloads[image] = StartTask(DownloadInto(image, path));
}

void AtlasManager::CancelDownload(Image image) {
    const auto download = m_downloads.find(image);
    if (download != m_downloads.end()) download->second.Stop();

    // Remove the entries of all downloads that have ended, including the one that was just cancelled.
    const auto hasEnded = [](const auto& entry) { return !entry.second.Running(); };
    std::erase_if(m_downloads, hasEnded);
}

void AtlasManager::SetWWWHeadIcon(Image image, const std::string& path) {
    if (image) image->SetSprite(GetIconSprite(PlaceholderIcon));
    SetWWWImage(image, path);
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
