#include "client/avatar/files/LoadManager.h"

#include "client/avatar/files/KitFolders.h"
#include "engine/base/Errors.h"
#include "engine/base/Log.h"
#include "engine/device/Files.h"
#include "engine/net/HttpRequest.h"
#include "engine/render/Texture.h"

namespace LOM::Ivra {

namespace {

/// Returns a sprite that shows the whole texture.
SpriteAsset SpriteFromTexture(TextureAsset texture) {
    const SpriteAsset sprite = engine::ui::Sprite::Of(texture);
    sprite->part = {0, 0, static_cast<float>(texture->Width()), static_cast<float>(texture->Height())};
    return sprite;
}

}  // namespace

bool BaseLoadManager::IsHaveFileName() const {
    if (!FileName().empty()) return true;
    engine::LogWarning("没有设置文件名");
    return false;
}

BaseAssetsLoadManager::BaseAssetsLoadManager(const std::string& folder)
    : m_folder(folder.empty() ? folder : folder + "/") {}

void BaseAssetsLoadManager::SetFileName(const std::string& value) {
    BaseLoadManager::SetFileName(value);
    if (value.empty()) return;
    // Phones read their own copy of the file, which the first Load() saves.
    m_uri = folders::ShouldSaveCopies() ? folders::PersistentFilePath(m_folder + value)
                                        : folders::ShippedFileUrl(m_folder + value);
}

void BaseAssetsLoadManager::OnLoadFailed(const std::string& error, const std::string& uri) {
    m_isError = true;
    engine::LogWarning("{0} : {1}", error, uri);
}

engine::Task<> BaseAssetsLoadManager::AssetsLoad_OrbixWebRequest(std::string uri) {
    m_isError = false;
    const auto request = engine::HttpRequest::Send({.url = uri});
    co_await request;
    if (request->Answer().Succeeded())
        m_bytes = request->Answer().body;
    else
        OnLoadFailed(request->Answer().error, uri);
}

engine::Task<> BaseAssetsLoadManager::Load() {
    if (m_uri.empty()) {
        engine::LogWarning("路径为空！");
        co_return;
    }
    // On phones, `m_uri` is the path of this copy.
    const bool isCopyMissing = folders::ShouldSaveCopies() && !engine::files::Exists(m_uri);
    if (!isCopyMissing) {
        co_await AssetsLoad(m_uri);
        co_return;
    }

    co_await AssetsLoad(folders::ShippedFileUrl(m_folder + FileName()));
    if (!m_isError)
        engine::CatchAndLog("Can't save a copy of a file", [&] { engine::files::Write(m_uri, m_bytes); });
}

/// Loads an image and stores its texture in `m_texture2Ds`.
engine::Task<> LoadTexture2DManager::AssetsLoad_OrbixWebRequest(std::string uri) {
    co_await BaseAssetsLoadManager::AssetsLoad_OrbixWebRequest(uri);
    if (m_isError) co_return;
    try {
        m_texture2Ds[FileName()] = engine::Texture::Decode(m_bytes, FileName());
    } catch (const engine::InvalidArgumentError& error) {
        OnLoadFailed(error.what(), uri);
    }
}

/// Loads an image and stores it in `m_resultDic` as a sprite.
engine::Task<> LoadSpriteManager::AssetsLoad_OrbixWebRequest(std::string uri) {
    co_await LoadTexture2DManager::AssetsLoad_OrbixWebRequest(std::move(uri));
    // If loading failed, store null, so that later calls of Load() don't read the image again.
    SpriteAsset sprite;
    if (!m_isError) sprite = SpriteFromTexture(m_texture2Ds[FileName()]);
    m_resultDic[FileName()] = std::move(sprite);
}

void LoadSpriteManager::AddOnlineSprite(const std::string& path, SpriteAsset sprite) {
    m_resultDic.emplace(path, std::move(sprite));
}

void LoadSpriteManager::AddOnlineSprite(const std::string& path, TextureAsset texture) {
    if (texture) AddOnlineSprite(path, SpriteFromTexture(std::move(texture)));
}

}  // namespace LOM::Ivra
