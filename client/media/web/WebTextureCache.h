#pragma once

#include <map>
#include <span>
#include <string>
#include <utility>

#include "client/framework/Singleton.h"
#include "engine/net/HttpRequest.h"
#include "engine/render/Texture.h"

namespace Telvo::Spheral {

struct WebTexture {
    engine::Asset<engine::Texture> texture;
    int32_t referenceCount = 0;
};

/// Caches textures from the web, so that all objects that show the same address share one texture. Call
/// Release() once for each call of GetTexture2D(). When the scene is destroyed, all textures are destroyed,
/// too.
///
///     const auto picture = WebTextureCache::Instance()->GetTexture2D(url, *request);
///     ...
///     WebTextureCache::Instance()->Release(url);
class WebTextureCache : public VR::Singleton2<WebTextureCache> {
public:
    using Texture = engine::Asset<engine::Texture>;

    // If there is already a texture for `url`, the next two functions return that texture and ignore their
    // other arguments. If the data is no valid picture, they log an error and throw an InvalidArgumentError.

    /// Creates the texture from a finished download of a PNG or JPEG picture.
    Texture GetTexture2D(const std::string& url, const engine::HttpRequest& request);
    /// Creates the texture from raw pixels, with row 0 at the bottom. `size`: the texture's width and
    /// height.
    Texture GetTexture2D(const std::string& url, std::span<const std::byte> data, std::pair<int, int> size,
                         engine::TextureFormat textureFormat);
    /// Releases a texture from GetTexture2D(). Destroys the texture if all its users have released it.
    /// Ignores unknown addresses.
    void Release(const std::string& url);

    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(WebTextureCache, (VR::Singleton2<WebTextureCache>), (), (), ())

private:
    template <typename CreateTexture>
    Texture GetOrCreate(const std::string& url, CreateTexture&& createTexture);

    std::map<std::string, WebTexture> webTextures;
};

}  // namespace Telvo::Spheral
