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

constexpr const char* Icons = "Assets/Arts/Sprites/IconSpriteAtlas.spriteatlas";
constexpr const char* HeadIcons = "HeadIcons.spriteatlas";
constexpr const char* FallbackIcon = "icon_discountCoupon_Big1";
constexpr const char* PlaceholderIcon = "user_icon";

AtlasManager::Sprite Find(const AtlasManager::Atlas& atlas, const std::string& name) {
    return atlas ? atlas->Find(name) : nullptr;
}

template <typename T>
void Load(const std::string& path, std::function<void(const engine::Asset<T>&)> callback) {
    engine::Catalog::OfClient().LoadAsset<T>(path)->Then(
        [path, callback = std::move(callback)](const engine::LoadRequestOf<engine::Asset<T>>& load) {
            if (!load.Result()) engine::LogError("{0} can't be loaded: {1}", path, load.Error());
            if (callback) callback(load.Result());
        });
}

/// Returns null if the bytes aren't a picture.
AtlasManager::Sprite Decode(const std::string& bytes) {
    try {
        const auto sprite = engine::ui::Sprite::Of(engine::Texture::Decode(bytes));
        sprite->pivot = {0.5f, 0.5f};
        return sprite;
    } catch (const engine::InvalidArgumentError& error) {
        engine::LogError("Can't decode a downloaded image: {0}", error.what());
        return nullptr;
    }
}

engine::Task<> Download(AtlasManager::Image image, std::string path) {
    const auto request = engine::HttpRequest::Send({.url = std::move(path), .secureOnly = true});
    co_await request;
    if (!request->Answer().Succeeded()) {
        engine::LogError("@AtlasManager DownLoadHeadPicture, request.isHttpError || request.isNetworkError!");
        co_return;
    }
    const auto decoding = engine::RunInBackground([request] { return Decode(request->Answer().body); });
    const AtlasManager::Sprite sprite = co_await decoding;
    if (image) image->SetSprite(sprite);
}

}  // namespace

void AtlasManager::LoadAtlas(const std::string& path, std::function<void(const Atlas&)> callback) {
    Load(path, std::move(callback));
}

void AtlasManager::LoadTexture(const std::string& path, std::function<void(const Picture&)> callback) {
    Load(path, std::move(callback));
}

void AtlasManager::Init() {
    const engine::Ref self = this;
    LoadAtlas(Icons, [self](const Atlas& atlas) {
        if (self && atlas) self->IconAtlas = atlas;
    });
    LoadAtlas(HeadIcons, [self](const Atlas& atlas) {
        if (self && atlas) self->SetHeadIconAtlas(atlas);
    });
}

void AtlasManager::SetHeadIconAtlas(const Atlas& atlas) {
    HeadIconAtlas = atlas;
    for (const auto& [name, sprite] : atlas->sprites) HeadIconNameSet.insert(name);
    const auto& tables = GlobalData::Instance().MainConfig;
    const auto heads = tables ? tables->GetConfig<Config::Define::HeadIcon::HeadIconConfig>() : nullptr;
    if (!heads || heads->AllHeadIcons.empty()) return;
    DefaultHeadSprite = atlas->Find(heads->AllHeadIcons.front().LocalPath);
    DefaultHead = DefaultHeadSprite ? DefaultHeadSprite->CopyPixels() : nullptr;
}

AtlasManager::Sprite AtlasManager::GetIconSprite(const std::string& name) const {
    if (const Sprite sprite = Find(IconAtlas, name)) return sprite;
    if (name.empty())
        engine::LogError("@AtlasManager GetIconSprite Error, name is IsNullOrEmpty!");
    else
        engine::LogError("@AtlasManager GetIconSprite Error, {0} is not exist!", name);
    return Find(IconAtlas, FallbackIcon);
}

AtlasManager::Sprite AtlasManager::GetHeadIconSprite(const std::string& name) const {
    if (name.empty()) {
        engine::LogError("@AtlasManager GetHeadIconSprite Error, name is IsNullOrEmpty!");
    } else if (!HeadIconNameSet.contains(name)) {
        engine::LogError("GetHeadIconSprite Error, {0} not exist", name);
    } else {
        if (const Sprite sprite = Find(HeadIconAtlas, name)) return sprite;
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
    // Cancel the image's download, which would replace the icon when it's finished.
    SetWWWImage(image, "");
    image->SetSprite(sprite);
    return true;
}

void AtlasManager::SetWWWImage(Image image, const std::string& path) {
    m_downloads[image].Stop();
    std::erase_if(m_downloads, [](const auto& entry) { return !entry.second.Running(); });
    if (!path.empty()) m_downloads[image] = StartTask(Download(image, path));
}

void AtlasManager::SetWWWHeadIcon(Image image, const std::string& path) {
    if (image) image->SetSprite(GetIconSprite(PlaceholderIcon));
    SetWWWImage(image, path);
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
