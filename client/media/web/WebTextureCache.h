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

/// Pictures from the web, one for each address however many show it. Whoever gets one releases it; all go
/// with the scene.
///
///     const auto picture = WebTextureCache::Instance()->GetTexture2D(url, *request);
///     ...
///     WebTextureCache::Instance()->Release(url);
class WebTextureCache : public VR::Singleton2<WebTextureCache> {
public:
    using Texture = engine::Asset<engine::Texture>;

    // What comes with the address counts only while the picture isn't there. Bytes that are none are logged
    // and throw an InvalidArgumentError.

    /// From a finished download of a PNG or JPEG picture.
    Texture GetTexture2D(const std::string& url, const engine::HttpRequest& request);
    /// From raw pixels, row 0 at the bottom. `potSize` is width and height.
    Texture GetTexture2D(const std::string& url, std::span<const std::byte> data, std::pair<int, int> potSize,
                         engine::TextureFormat textureFormat);
    /// The last holder's call ends the picture. An address without one is no mistake.
    void Release(const std::string& url);

    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(WebTextureCache, (VR::Singleton2<WebTextureCache>), (), (), ())

private:
    template <typename Make>
    Texture Get(const std::string& url, Make&& make);

    std::map<std::string, WebTexture> webTextures;
};

}  // namespace Telvo::Spheral
