#include "session/figure/Likeness.h"

#include <unordered_map>
#include <unordered_set>

#include "client/core/UserHeadIconTools.h"
#include "client/core/Utils.h"

namespace Hotfix {

using Telvo::Zuzi::QEL::MetaCore::LocalCacheTools;
using Telvo::Zuzi::QEL::MetaCore::UserHeadIconTools;
using Telvo::Zuzi::QEL::MetaCore::Utils;

namespace {

std::unordered_set<Likeness*> likenesses;
/// What the world has said last, by player.
std::unordered_map<uint64_t, std::string> headIcons;

}  // namespace

Likeness::Likeness() { likenesses.insert(this); }

Likeness::~Likeness() {
    Forget();
    likenesses.erase(this);
}

void Likeness::Hear(uint64_t user, const std::string& headIcon) {
    if (headIcon.empty() || std::exchange(headIcons[user], headIcon) == headIcon) return;
    UserHeadIconTools::DeleteAvartarHeadRes(engine::ToText(user));
    for (Likeness* likeness : likenesses) {
        if (likeness->m_question && likeness->m_user == user) likeness->Fetch();
    }
}

void Likeness::Ask(engine::Component& owner, uint64_t user, std::function<void(const Sprite&)> show) {
    m_owner = &owner;
    m_user = user;
    m_show = std::move(show);
    Fetch();
}

void Likeness::Fetch() {
    m_question = std::make_shared<int>();
    const auto take = [this, question = std::weak_ptr(m_question)](int32_t code, const Sprite& picture) {
        if (!question.expired() && code == Utils::Success && picture) Take(picture);
    };
    Utils::GetAvartarHeadRes(engine::ToText(m_user), [owner = m_owner, take](const std::string& icon) {
        if (owner) Utils::GetHeadIconSprite(icon, {owner.Get(), take});
    });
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
