#pragma once

#include <functional>

#include "client/core/assets/LocalCacheTools.h"
#include "engine/scene/SceneObject.h"

namespace Hotfix {

/// Loads a player's portrait for a UI and keeps it up to date. The picture stays in memory until this object
/// releases it or is destroyed.
class PortraitLoader {
public:
    using Sprite = engine::Asset<engine::ui::Sprite>;

    PortraitLoader();
    PortraitLoader(const PortraitLoader&) = delete;
    PortraitLoader& operator=(const PortraitLoader&) = delete;
    ~PortraitLoader();

    /// Loads the portrait of `user` and passes it to `show`. Does so again each time the portrait changes,
    /// until Release() is called or `owner` is destroyed. If there is no portrait, `show` is never called.
    void Load(engine::Component& owner, uint64_t user, std::function<void(const Sprite&)> show);
    /// Releases the portrait. First remove it from the UI, or it stays in memory.
    void Release();

    /// Call this when the server reports a player's head icon, which tells where the portrait is. If the head
    /// icon has changed, the portrait is loaded again wherever it's shown.
    static void UpdateHeadIcon(uint64_t user, const std::string& headIcon);

private:
    static engine::Task<> ReloadPortrait(uint64_t user);
    void Fetch(double pause = 65);
    engine::Task<> FetchAgain(double pause);
    void SetPicture(const Sprite& picture);

    Sprite m_picture;
    engine::Ref<engine::Component> m_owner;
    uint64_t m_user = 0;
    std::function<void(const Sprite&)> m_show;
    /// Identifies the current request. Responses to earlier requests are ignored.
    std::shared_ptr<int> m_request;
    /// Runs FetchAgain() until the portrait has arrived.
    engine::TaskHandle m_retry;
};

}  // namespace Hotfix
