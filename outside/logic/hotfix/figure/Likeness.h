#pragma once

#include <functional>

#include "client/core/assets/LocalCacheTools.h"
#include "engine/scene/SceneObject.h"

namespace Hotfix {

/// Somebody's portrait, as a picture that is in memory for as long as this shows it.
class Likeness {
public:
    using Sprite = engine::Asset<engine::ui::Sprite>;

    Likeness() = default;
    Likeness(const Likeness&) = delete;
    Likeness& operator=(const Likeness&) = delete;
    ~Likeness() { Forget(); }

    /// `show` gets it once it's there, while the owner lives. Nobody comes when there is none.
    void Ask(engine::Component& owner, uint64_t user, std::function<void(const Sprite&)> show);
    /// Whoever shows the picture lets go of it first.
    void Forget();

private:
    Sprite m_picture;
    /// Answers to earlier questions don't count.
    std::shared_ptr<int> m_question;
};

}  // namespace Hotfix
