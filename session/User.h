#pragma once

#include <string>

#include "engine/scene/Scenes.h"

namespace Hotfix {

/// Who is signed in, with all that they have, see and have asked for.
///
/// That is an object with a component for each part, such as Contacts; Model<T>() finds them. The login makes
/// it, and the sign-out destroys it, after all windows and panels. Tasks, subscriptions and the answers to
/// questions end with their part, so none has to forget anything. What a part has begun elsewhere, such as a
/// call, it ends in OnDestroyed(). A lost session keeps all of it, unless somebody else comes back.
class User : public engine::Component {
public:
    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(User, (engine::Component), (), (), ())

private:
    void Begin();
    void End();

    /// None while nobody is signed in.
    engine::Ref<engine::SceneObject> m_parts;
    std::string m_account;
};

/// A part of the present user, such as Contacts.
template <typename T>
T& Model() {
    static engine::Ref<T> model;
    if (!model) model = engine::Scenes::Get().FindFirst<T>();
    return *model;
}

}  // namespace Hotfix
