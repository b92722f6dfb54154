#pragma once

#include "client/core/objects/NetworkAvatar.h"
#include "engine/assets/Catalog.h"
#include "session/social/Contacts.h"

namespace Hotfix {

/// The sign beside the head of somebody's figure, which has it as a component: seen for as long as they are
/// the user's friend.
class FriendMark : public engine::Component {
public:
    /// Who it is may be known only by now.
    void Update();

    void OnCreated() override;
    void OnEnabled() override { Update(); }
    void OnDisabled() override { Hide(); }
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(FriendMark, (engine::Component), (), (), ())

private:
    engine::Task<> Make();
    void Hide();

    engine::Ref<Telvo::Zuzi::QEL::MetaCore::NetworkAvatar> m_avatar;
    /// None where nobody has friends.
    engine::Ref<Contacts> m_contacts;
    engine::Ref<engine::SceneObject> m_mark;
    engine::TaskHandle m_making;
};

}  // namespace Hotfix
