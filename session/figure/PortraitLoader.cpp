#include "session/figure/PortraitLoader.h"

#include <unordered_map>
#include <unordered_set>

#include "client/core/UserHeadIconTools.h"
#include "client/core/Utils.h"
#include "client/framework/App.h"

namespace Hotfix {

using Telvo::APPFramework::Utility::App;
using Telvo::Zuzi::QEL::MetaCore::LocalCacheTools;
using Telvo::Zuzi::QEL::MetaCore::UserHeadIconTools;
using Telvo::Zuzi::QEL::MetaCore::Utils;

namespace {

std::unordered_set<PortraitLoader*> loaders;
/// The latest head icon that the server has reported for each player. A head icon tells where the portrait
/// is.
std::unordered_map<uint64_t, std::string> headIcons;
/// Tasks that reload changed portraits, by player. Each task goes on for a few seconds after the reload, so
/// that the same portrait is reloaded only once in that time.
std::unordered_map<uint64_t, engine::TaskHandle> reloadTasks;

}  // namespace

PortraitLoader::PortraitLoader() { loaders.insert(this); }

PortraitLoader::~PortraitLoader() {
    Release();
    loaders.erase(this);
}

void PortraitLoader::UpdateHeadIcon(uint64_t user, const std::string& headIcon) {
    if (headIcon.empty()) return;
    std::string& latest = headIcons[user];
    if (latest == headIcon) return;
    latest = headIcon;

    // A running task notices the change by itself.
    engine::TaskHandle& reloadTask = reloadTasks[user];
    if (!reloadTask.Running()) reloadTask = App::Instance()->StartTask(ReloadPortrait(user));
}

/// Reloads a changed portrait wherever it's shown, but at most once every few seconds. Otherwise, a player
/// could make everybody around download a hundred portraits a second.
engine::Task<> PortraitLoader::ReloadPortrait(uint64_t user) {
    constexpr double Pause = 5;
    // The head icon may change again during the pause.
    std::string reloadedIcon;
    while (reloadedIcon != headIcons[user]) {
        reloadedIcon = headIcons[user];
        UserHeadIconTools::DeleteAvartarHeadRes(engine::ToText(user));
        for (PortraitLoader* loader : loaders) {
            const bool showsUser = loader->m_request && loader->m_user == user;
            if (showsUser) loader->Fetch();
        }
        co_await engine::Seconds(Pause);
    }
}

void PortraitLoader::Load(engine::Component& owner, uint64_t user, std::function<void(const Sprite&)> show) {
    m_owner = &owner;
    m_user = user;
    m_show = std::move(show);
    Fetch();
}

/// Requests the portrait. If it hasn't arrived after `pause` seconds, requests it again and doubles the
/// pause: the server may be back soon, but some portraits never arrive. The first pause is longer than the
/// minute for which UserHeadIconTools caches a refusal.
void PortraitLoader::Fetch(double pause) {
    // This ends the previous request: its callback finds that its pointer has expired.
    m_request = std::make_shared<int>();
    // Request the portrait again after the pause, unless it arrives before.
    m_retry.Stop();
    m_retry = App::Instance()->StartTask(FetchAgain(pause));

    const auto onPicture = [this, request = std::weak_ptr(m_request)](int32_t code, const Sprite& picture) {
        // The request has expired if another one has replaced it, or if the portrait was released.
        if (request.expired() || code != Utils::Success || !picture) return;
        m_retry.Stop();
        SetPicture(picture);
    };
    const auto onHeadIcon = [owner = m_owner, onPicture](const std::string& headIcon) {
        if (owner) Utils::GetHeadIconSprite(headIcon, {owner.Get(), onPicture});
    };
    Utils::GetAvartarHeadRes(engine::ToText(m_user), onHeadIcon);
}

engine::Task<> PortraitLoader::FetchAgain(double pause) {
    co_await engine::Seconds(pause);
    Fetch(2 * pause);
}

/// Shows the portrait, and releases the one that was shown before.
void PortraitLoader::SetPicture(const Sprite& picture) {
    const bool replacesOther = m_picture && m_picture != picture;
    const std::string oldName = replacesOther ? m_picture->name : "";
    m_picture = picture;
    m_show(picture);
    // The UI doesn't show the old portrait any more, so it can be released.
    if (!oldName.empty()) LocalCacheTools::ReleaseUnusedSprite(oldName);
}

void PortraitLoader::Release() {
    m_request = nullptr;
    m_retry.Stop();
    if (!m_picture) return;

    // ReleaseUnusedSprite() keeps pictures that are still used, so first give up this object's reference.
    const std::string name = m_picture->name;
    m_picture = nullptr;
    LocalCacheTools::ReleaseUnusedSprite(name);
}

}  // namespace Hotfix
