#include "client/entrance/ScenePreload.h"

#include <memory>
#include <vector>

#include "engine/assets/Catalog.h"
#include "engine/assets/Resources.h"
#include "engine/device/Preferences.h"
#include "engine/render/ShaderWarmup.h"
#include "engine/render/Texture.h"
#include "engine/ui/Sprite.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

namespace {

constexpr const char* LastScene = "last scene";

/// The preloaded assets, which stay loaded as long as this object refers to them.
struct LoadedAssets {
    /// Pictures that the loading screen shows as soon as it opens.
    std::vector<std::shared_ptr<engine::AssetLoad<engine::ui::Sprite>>> pictures;
    std::shared_ptr<engine::PreloadedAssets> scene;
};

LoadedAssets& PreloadCache() {
    static LoadedAssets& loaded = *new LoadedAssets;
    return loaded;
}

engine::Task<> PreloadPictures() {
    for (const std::string& path : engine::Resources::List<engine::ui::Sprite>("NewLoadingPanel/MainAsset"))
        PreloadCache().pictures.push_back(engine::Resources::LoadAsync<engine::ui::Sprite>(path));
    const auto pictures = PreloadCache().pictures;
    for (const auto& picture : pictures) {
        co_await picture;
        if (picture->Result()) picture->Result()->texture->Native();
        co_await engine::NextFrame();
    }
}

}  // namespace

engine::Task<> ScenePreload::Begin() {
    const std::string name = engine::Preferences::Get().GetText(LastScene);
    // Start loading the scene first, so that it loads at the same time as the pictures.
    if (!name.empty()) PreloadCache().scene = engine::Catalog::OfClient().Preload(name);
    co_await PreloadPictures();
    const std::shared_ptr<engine::PreloadedAssets> scene = PreloadCache().scene;
    if (!scene) co_return;
    co_await scene;
    engine::ShaderWarmup warmup(scene->Models());
    while (PreloadCache().scene && warmup.CompileSome()) co_await engine::NextFrame();
}

void ScenePreload::End(const std::string& scene) {
    PreloadCache() = {};
    if (scene.empty() || scene == engine::Preferences::Get().GetText(LastScene)) return;
    engine::Preferences::Get().SetText(LastScene, scene);
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
