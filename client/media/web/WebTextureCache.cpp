#include "client/media/web/WebTextureCache.h"

#include "engine/base/Errors.h"
#include "engine/base/Log.h"

namespace Telvo::Spheral {

/// Returns the texture for `url` and counts its new user. Calls `createTexture` if the texture isn't cached
/// yet.
template <typename CreateTexture>
WebTextureCache::Texture WebTextureCache::GetOrCreate(const std::string& url, CreateTexture&& createTexture) {
    auto found = webTextures.find(url);
    if (found == webTextures.end()) {
        try {
            found = webTextures.emplace(url, WebTexture{createTexture()}).first;
        } catch (const engine::InvalidArgumentError& error) {
            // The data is no valid picture. Let the caller handle that.
            engine::LogError("【Vask WebTexture】: {0}", error.what());
            throw;
        }
    }

    WebTexture& entry = found->second;
    ++entry.referenceCount;
    return entry.texture;
}

WebTextureCache::Texture WebTextureCache::GetTexture2D(const std::string& url,
                                                       const engine::HttpRequest& request) {
    return GetOrCreate(url, [&] { return engine::Texture::Decode(request.Answer().body); });
}

WebTextureCache::Texture WebTextureCache::GetTexture2D(const std::string& url,
                                                       std::span<const std::byte> data,
                                                       std::pair<int, int> size,
                                                       engine::TextureFormat textureFormat) {
    return GetOrCreate(url, [&] {
        const auto texture = Texture::Make(size.first, size.second, textureFormat);
        texture->name = "WebTexture";
        texture->SetBytes(data);
        return texture;
    });
}

void WebTextureCache::Release(const std::string& url) {
    const auto found = webTextures.find(url);
    if (found == webTextures.end()) return;

    WebTexture& entry = found->second;
    --entry.referenceCount;
    if (entry.referenceCount > 0) return;
    entry.texture.Destroy();
    webTextures.erase(found);
}

void WebTextureCache::OnDestroyed() {
    for (auto& [url, entry] : webTextures) entry.texture.Destroy();
    webTextures.clear();
    Singleton2::OnDestroyed();
}

}  // namespace Telvo::Spheral
