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

/// Name of the preference that stores the scene in which the user was last.
constexpr const char* LastSceneKey = "last scene";

/// The preloaded assets, which stay loaded as long as this object refers to them.
struct LoadedAssets {
    /// Pictures that the loading screen shows as soon as it opens.
    std::vector<std::shared_ptr<engine::AssetLoad<engine::ui::Sprite>>> pictures;
    std::shared_ptr<engine::PreloadedAssets> scene;
};

LoadedAssets& PreloadCache() {
    // Never destroyed: the assets needn't be released when the process exits.
    static LoadedAssets& loaded = *new LoadedAssets;
    return loaded;
}

/// Loads the pictures of the loading screen and uploads them to the graphics card, one in each frame.
engine::Task<> PreloadPictures() {
    // Start loading all pictures, so that they load at the same time.
    for (const std::string& path : engine::Resources::List<engine::ui::Sprite>("NewLoadingPanel/MainAsset"))
        PreloadCache().pictures.push_back(engine::Resources::LoadAsync<engine::ui::Sprite>(path));

    // Copy the list, because ScenePreload::End() may clear it during the waits below.
    const auto pictures = PreloadCache().pictures;
    for (const auto& picture : pictures) {
        co_await picture;
        // Native() uploads the texture.
        if (picture->Result()) picture->Result()->texture->Native();
        co_await engine::NextFrame();
    }
}

}  // namespace

engine::Task<> ScenePreload::Begin() {
    const std::string lastScene = engine::Preferences::Get().GetText(LastSceneKey);
    // Start loading the scene first, so that it loads at the same time as the pictures.
    if (!lastScene.empty()) PreloadCache().scene = engine::Catalog::OfClient().Preload(lastScene);
    co_await PreloadPictures();

    // There is no scene at the first start, or if End() has already released it.
    const std::shared_ptr<engine::PreloadedAssets> scene = PreloadCache().scene;
    if (!scene) co_return;
    co_await scene;

    // Compile the scene's shaders during the next frames, unless End() releases the scene earlier.
    engine::ShaderWarmup warmup(scene->Models());
    while (PreloadCache().scene && warmup.CompileSome()) co_await engine::NextFrame();
}

void ScenePreload::End(const std::string& scene) {
    PreloadCache() = {};

    if (scene.empty()) return;
    // SetText() writes a file, so only call it if the scene has changed.
    const bool isStored = scene == engine::Preferences::Get().GetText(LastSceneKey);
    if (!isStored) engine::Preferences::Get().SetText(LastSceneKey, scene);
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
