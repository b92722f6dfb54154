#include "client/media/web/WebTextureCache.h"

#include "engine/base/Errors.h"
#include "engine/base/Log.h"

namespace Telvo::Spheral {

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
    ++found->second.referenceCount;
    return found->second.texture;
}

WebTextureCache::Texture WebTextureCache::GetTexture2D(const std::string& url,
                                                       const engine::HttpRequest& request) {
    return Get(url, [&] { return engine::Texture::Decode(request.Answer().body); });
}

WebTextureCache::Texture WebTextureCache::GetTexture2D(const std::string& url,
                                                       std::span<const std::byte> data,
                                                       std::pair<int, int> potSize,
                                                       engine::TextureFormat textureFormat) {
    return Get(url, [&] {
        const auto texture = Texture::Make(potSize.first, potSize.second, textureFormat);
        texture->name = "WebTexture";
        texture->SetBytes(data);
        return texture;
    });
}

void WebTextureCache::Release(const std::string& url) {
    const auto found = webTextures.find(url);
    if (found == webTextures.end() || --found->second.referenceCount > 0) return;
    found->second.texture.Destroy();
    webTextures.erase(found);
}

void WebTextureCache::OnDestroyed() {
    for (auto& [url, entry] : webTextures) entry.texture.Destroy();
    webTextures.clear();
    Singleton2::OnDestroyed();
}

}  // namespace Telvo::Spheral
