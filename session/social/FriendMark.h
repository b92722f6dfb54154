#pragma once

#include "client/core/objects/NetworkAvatar.h"
#include "engine/assets/Catalog.h"
#include "session/social/Contacts.h"

namespace Hotfix {

/// The mark beside the head of a player's figure, which is visible while the player is the user's friend. Add
/// this component to the figure.
class FriendMark : public engine::Component {
public:
    /// Shows the mark if this figure's player is a friend; otherwise, hides it. Call this when the figure has
    /// been assigned to a player.
    void Update();

    void OnCreated() override;
    void OnEnabled() override { Update(); }
    void OnDisabled() override { HideMark(); }
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(FriendMark, (engine::Component), (), (), ())

private:
    engine::Task<> LoadMark();
    void HideMark();

    engine::Ref<Telvo::Zuzi::QEL::MetaCore::NetworkAvatar> m_avatar;
    /// Null if there was no Contacts component when the figure was created.
    engine::Ref<Contacts> m_contacts;
    engine::Ref<engine::SceneObject> m_mark;
    engine::TaskHandle m_loadingTask;
};

}  // namespace Hotfix
