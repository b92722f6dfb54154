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
std::unordered_map<uint64_t, engine::TaskHandle> renewals;

}  // namespace

PortraitLoader::PortraitLoader() { loaders.insert(this); }

PortraitLoader::~PortraitLoader() {
    Release();
    loaders.erase(this);
}

void PortraitLoader::UpdateHeadIcon(uint64_t user, const std::string& headIcon) {
    if (headIcon.empty() || std::exchange(headIcons[user], headIcon) == headIcon) return;
    engine::TaskHandle& renewal = renewals[user];
    if (!renewal.Running()) renewal = App::Instance()->StartTask(ReloadPortrait(user));
}

/// Reloads a changed portrait wherever it's shown, but at most once every few seconds. Otherwise, a player
/// could make everybody around download a hundred portraits a second.
engine::Task<> PortraitLoader::ReloadPortrait(uint64_t user) {
    constexpr double Rest = 5;
    for (std::string last; last != headIcons[user];) {
        last = headIcons[user];
        UserHeadIconTools::DeleteAvartarHeadRes(engine::ToText(user));
        for (PortraitLoader* loader : loaders) {
            if (loader->m_request && loader->m_user == user) loader->Fetch();
        }
        co_await engine::Seconds(Rest);
    }
}

void PortraitLoader::Load(engine::Component& owner, uint64_t user, std::function<void(const Sprite&)> show) {
    m_owner = &owner;
    m_user = user;
    m_show = std::move(show);
    Fetch();
}

void PortraitLoader::Fetch(double pause) {
    m_request = std::make_shared<int>();
    m_retry.Stop();
    m_retry = App::Instance()->StartTask(FetchAgain(pause));
    const auto take = [this, request = std::weak_ptr(m_request)](int32_t code, const Sprite& picture) {
        if (request.expired() || code != Utils::Success || !picture) return;
        m_retry.Stop();
        SetPicture(picture);
    };
    Utils::GetAvartarHeadRes(engine::ToText(m_user), [owner = m_owner, take](const std::string& icon) {
        if (owner) Utils::GetHeadIconSprite(icon, {owner.Get(), take});
    });
}

engine::Task<> PortraitLoader::FetchAgain(double pause) {
    co_await engine::Seconds(pause);
    Fetch(2 * pause);
}

void PortraitLoader::SetPicture(const Sprite& picture) {
    const std::string before = m_picture && m_picture != picture ? m_picture->name : "";
    m_picture = picture;
    m_show(picture);
    if (!before.empty()) LocalCacheTools::ReleaseUnusedSprite(before);
}

void PortraitLoader::Release() {
    m_request = nullptr;
    m_retry.Stop();
    if (!m_picture) return;
    const std::string name = m_picture->name;
    m_picture = nullptr;
    LocalCacheTools::ReleaseUnusedSprite(name);
}

}  // namespace Hotfix
