#pragma once

#include "client/core/objects/NetworkAvatar.h"
#include "client/ui/tags/HeadTopManager.h"
#include "client/ui/tags/NameTag.h"
#include "engine/assets/Catalog.h"
#include "session/figure/Likeness.h"

namespace Hotfix {

/// The name and the portrait above somebody else's figure, which has it as a component.
///
/// They come with the world's first word of who it is, and go when the figure is hidden or leaves.
class Names : public engine::Component {
    using NetworkAvatar = Telvo::Zuzi::QEL::MetaCore::NetworkAvatar;
    using NameTag = Telvo::Zuzi::QEL::UI::NameTag;

public:
    /// What shows names and marks above heads; none before there is a UI.
    static engine::Maybe<Telvo::Zuzi::QEL::UI::HeadTopManager> Manager();

    /// The record may have changed.
    void Update();
    /// For who is no player. The server knows the portrait by the id.
    void Show(const std::string& name, uint64_t id);
    /// Above the ground, where the hair ends at most; somebody who sits has the head behind the feet.
    void PlaceAt(float height, float behind = 0);

    void OnCreated() override;
    void OnEnabled() override;
    void OnDisabled() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(Names, (engine::Component), (), (), ())

private:
    engine::Task<> MakeTag();
    void Hang();
    void AskForPortrait();

    /// None for who is no player.
    engine::Ref<NetworkAvatar> m_avatar;
    std::string m_name;
    uint64_t m_id = 0;
    /// Above the hair.
    engine::Ref<engine::Transform> m_anchor;
    /// Kept, so that the next tag needs no file.
    std::shared_ptr<engine::AssetLoad<engine::Template>> m_template;
    engine::Ref<NameTag> m_tag;
    engine::TaskHandle m_making;
    Likeness m_portrait;
};

}  // namespace Hotfix
