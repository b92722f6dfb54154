#include "outside/logic/hotfix/figure/Likeness.h"

#include "client/core/Utils.h"

namespace Hotfix {

using Telvo::Zuzi::QEL::MetaCore::LocalCacheTools;
using Telvo::Zuzi::QEL::MetaCore::Utils;

void Likeness::Ask(engine::Component& owner, uint64_t user, std::function<void(const Sprite&)> show) {
    m_question = std::make_shared<int>();
    const auto take = [this, question = std::weak_ptr(m_question), show = std::move(show)](
                          int32_t code, const Sprite& picture) {
        if (question.expired() || code != Utils::Success || !picture) return;
        m_picture = picture;
        show(picture);
    };
    Utils::GetAvartarHeadRes(engine::ToText(user), [self = engine::Ref(&owner), take](const std::string& icon) {
        if (self) Utils::GetHeadIconSprite(icon, {self.Get(), take});
    });
}

void Likeness::Forget() {
    m_question = nullptr;
    if (!m_picture) return;
    const std::string name = m_picture->name;
    m_picture = nullptr;
    LocalCacheTools::ReleaseUnusedSprite(name);
}

}  // namespace Hotfix
