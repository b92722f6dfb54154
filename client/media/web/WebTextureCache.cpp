#include "client/media/web/WebTextureCache.h"

#include "engine/base/Errors.h"
#include "engine/base/Log.h"

namespace Telvo::Spheral {

/// Returns the texture for `url` and counts its new user. Calls `make` to create the texture if it isn't
/// cached yet.
template <typename Make>
WebTextureCache::Texture WebTextureCache::Get(const std::string& url, Make&& make) {
    auto found = webTextures.find(url);
    if (found == webTextures.end()) {
        try {
            found = webTextures.emplace(url, WebTexture{make()}).first;
        } catch (const engine::InvalidArgumentError& error) {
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
    return Get(url, [&] { return engine::Texture::Decode(request.Answer().body); });
}

WebTextureCache::Texture WebTextureCache::GetTexture2D(const std::string& url,
                                                       std::span<const std::byte> data,
                                                       std::pair<int, int> size,
                                                       engine::TextureFormat textureFormat) {
    return Get(url, [&] {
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
