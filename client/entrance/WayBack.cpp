#include "client/entrance/WayBack.h"

#include <memory>
#include <vector>

#include "engine/assets/Catalog.h"
#include "engine/assets/Resources.h"
#include "engine/device/Preferences.h"
#include "engine/render/Rehearsal.h"
#include "engine/render/Texture.h"
#include "engine/ui/Sprite.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

namespace {

constexpr const char* LastScene = "last scene";

/// Keeps what is ready until it's needed.
struct Ready {
    /// The loading page shows them at once.
    std::vector<std::shared_ptr<engine::AssetLoad<engine::ui::Sprite>>> pictures;
    std::shared_ptr<engine::Preparation> scene;
};

Ready& TheReady() {
    static Ready& ready = *new Ready;
    return ready;
}

engine::Task<> PreparePictures() {
    for (const std::string& path : engine::Resources::List<engine::ui::Sprite>("NewLoadingPanel/MainAsset"))
        TheReady().pictures.push_back(engine::Resources::LoadAsync<engine::ui::Sprite>(path));
    const auto pictures = TheReady().pictures;
    for (const auto& picture : pictures) {
        co_await picture;
        if (picture->Result()) picture->Result()->texture->Native();
        co_await engine::NextFrame();
    }
}

}  // namespace

engine::Task<> WayBack::Prepare() {
    const std::string name = engine::Preferences::Get().GetText(LastScene);
    // It is read while the pictures come.
    if (!name.empty()) TheReady().scene = engine::Catalog::Internal().Prepare(name);
    co_await PreparePictures();
    const std::shared_ptr<engine::Preparation> scene = TheReady().scene;
    if (!scene) co_return;
    co_await scene;
    engine::Rehearsal rehearsal(scene->Models());
    while (TheReady().scene && rehearsal.Step()) co_await engine::NextFrame();
}

void WayBack::End(const std::string& scene) {
    TheReady() = {};
    if (scene.empty() || scene == engine::Preferences::Get().GetText(LastScene)) return;
    engine::Preferences::Get().SetText(LastScene, scene);
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
