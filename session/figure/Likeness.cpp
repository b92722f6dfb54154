#include "session/figure/Likeness.h"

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

std::unordered_set<Likeness*> likenesses;
/// What the world has said last, by player.
std::unordered_map<uint64_t, std::string> headIcons;
/// Each runs for a while after the player's portrait was renewed.
std::unordered_map<uint64_t, engine::TaskHandle> renewals;

}  // namespace

Likeness::Likeness() { likenesses.insert(this); }

Likeness::~Likeness() {
    Forget();
    likenesses.erase(this);
}

void Likeness::Hear(uint64_t user, const std::string& headIcon) {
    if (headIcon.empty() || std::exchange(headIcons[user], headIcon) == headIcon) return;
    engine::TaskHandle& renewal = renewals[user];
    if (!renewal.Running()) renewal = App::Instance()->StartTask(Renew(user));
}

/// Others may change theirs a hundred times a second, and everybody around would download them all.
engine::Task<> Likeness::Renew(uint64_t user) {
    constexpr double Rest = 5;
    for (std::string last; last != headIcons[user];) {
        last = headIcons[user];
        UserHeadIconTools::DeleteAvartarHeadRes(engine::ToText(user));
        for (Likeness* likeness : likenesses) {
            if (likeness->m_question && likeness->m_user == user) likeness->Fetch();
        }
        co_await engine::Seconds(Rest);
    }
}

void Likeness::Ask(engine::Component& owner, uint64_t user, std::function<void(const Sprite&)> show) {
    m_owner = &owner;
    m_user = user;
    m_show = std::move(show);
    Fetch();
}

void Likeness::Fetch(double pause) {
    m_question = std::make_shared<bool>(false);
    App::Instance()->StartTask(FetchAgain(m_question, pause));
    const auto take = [this, question = std::weak_ptr(m_question)](int32_t code, const Sprite& picture) {
        const auto hasCome = question.lock();
        if (!hasCome || code != Utils::Success || !picture) return;
        *hasCome = true;
        Take(picture);
    };
    Utils::GetAvartarHeadRes(engine::ToText(m_user), [owner = m_owner, take](const std::string& icon) {
        if (owner) Utils::GetHeadIconSprite(icon, {owner.Get(), take});
    });
}

engine::Task<> Likeness::FetchAgain(std::weak_ptr<bool> question, double pause) {
    co_await engine::Seconds(pause);
    if (const auto hasCome = question.lock(); hasCome && !*hasCome) Fetch(2 * pause);
}

void Likeness::Take(const Sprite& picture) {
    const std::string before = m_picture && m_picture != picture ? m_picture->name : "";
    m_picture = picture;
    m_show(picture);
    if (!before.empty()) LocalCacheTools::ReleaseUnusedSprite(before);
}

void Likeness::Forget() {
    m_question = nullptr;
    if (!m_picture) return;
    const std::string name = m_picture->name;
    m_picture = nullptr;
    LocalCacheTools::ReleaseUnusedSprite(name);
}

}  // namespace Hotfix
