#pragma once

#include <string>

#include "engine/scene/Scenes.h"

namespace Hotfix {

/// Manages everything that belongs to the signed-in user, such as the menu, contacts and calls.
///
/// Each of these parts is a component on one scene object. The login creates this object, and the sign-out
/// destroys it, after all windows and panels. Use UserPart<T>() to find a part. Tasks, subscriptions and
/// callbacks of a part end when it's destroyed, so parts don't have to reset themselves for the next user.
/// Only what a part has started elsewhere, such as a call, has to be ended in its OnDestroyed(). If the
/// connection is lost, all parts stay, unless another user signs in afterwards.
class User : public engine::Component {
public:
    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(User, (engine::Component), (), (), ())

private:
    void CreateParts();
    void DestroyParts();

    /// The object with all components that belong to the signed-in user; null while no user is signed in.
    engine::Ref<engine::SceneObject> m_parts;
    /// Id of the account to which `m_parts` belongs.
    std::string m_account;
};

/// Returns a part of the signed-in user, such as Contacts. Throws if no user is signed in.
template <typename T>
T& UserPart() {
    // Search the part only once, until the sign-out destroys it.
    static engine::Ref<T> part;
    if (!part) part = engine::Scenes::Get().FindFirst<T>();
    return *part;
}

}  // namespace Hotfix
