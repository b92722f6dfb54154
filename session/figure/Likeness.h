#pragma once

#include <functional>

#include "client/core/assets/LocalCacheTools.h"
#include "engine/scene/SceneObject.h"

namespace Hotfix {

/// Somebody's portrait, as a picture that is in memory for as long as this shows it.
class Likeness {
public:
    using Sprite = engine::Asset<engine::ui::Sprite>;

    Likeness();
    Likeness(const Likeness&) = delete;
    Likeness& operator=(const Likeness&) = delete;
    ~Likeness();

    /// `show` gets it once it's there, and each later one, while the owner lives. Nobody comes when there is
    /// none.
    void Ask(engine::Component& owner, uint64_t user, std::function<void(const Sprite&)> show);
    /// Whoever shows the picture lets go of it first.
    void Forget();

    /// What the world says of a player's head icon: whoever shows an older one gets the new one.
    static void Hear(uint64_t user, const std::string& headIcon);

private:
    static engine::Task<> Renew(uint64_t user);
    /// Until the picture has come, it asks again after so many seconds, then after twice as many: a server
    /// may only have been away for a moment, but some pictures never come. The first pause is longer than the
    /// minute for which a refusal is kept.
    void Fetch(double pause = 65);
    engine::Task<> FetchAgain(std::weak_ptr<bool> question, double pause);
    void Take(const Sprite& picture);

    Sprite m_picture;
    engine::Ref<engine::Component> m_owner;
    uint64_t m_user = 0;
    std::function<void(const Sprite&)> m_show;
    /// Whether its picture has come. Answers to earlier questions don't count.
    std::shared_ptr<bool> m_question;
};

}  // namespace Hotfix
