#pragma once

#include "client/core/objects/NetworkAvatar.h"
#include "client/ui/tags/HeadTopManager.h"
#include "client/ui/tags/NameTag.h"
#include "engine/assets/Catalog.h"
#include "session/figure/PortraitLoader.h"

namespace Hotfix {

/// Shows a character's name and portrait above its head. Add this component to the character's object.
///
/// The tag appears when the server has sent the name, and disappears when the object is deactivated or
/// destroyed. The local player has no tag.
class CharacterTag : public engine::Component {
    using NetworkAvatar = Telvo::Zuzi::QEL::MetaCore::NetworkAvatar;
    using NameTag = Telvo::Zuzi::QEL::UI::NameTag;

public:
    /// Returns the manager that shows tags above heads, or null if there is no UI yet.
    static engine::Maybe<Telvo::Zuzi::QEL::UI::HeadTopManager> Manager();

    /// Updates the name of a player. Call this when the server has sent new data about the player. The local
    /// player has no tag.
    void Update();
    /// Shows `name` above a character that isn't a player, with the portrait that the server has for `id`.
    void Show(const std::string& name, uint64_t id);
    /// Places the tag `height` metres above the ground and `behind` metres behind the feet. `height` must be
    /// above the hair. `behind` is for seated characters, whose heads are behind their feet.
    void PlaceAt(float height, float behind = 0);

    void OnCreated() override;
    void OnEnabled() override;
    void OnDisabled() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(CharacterTag, (engine::Component), (), (), ())

private:
    engine::Task<> MakeTag();
    void AttachTag();
    void LoadPortrait();

    /// Null if the character isn't a player.
    engine::Ref<NetworkAvatar> m_avatar;
    std::string m_name;
    uint64_t m_id = 0;
    /// Position of the tag, above the hair.
    engine::Ref<engine::Transform> m_anchor;
    /// The tag's template. Kept, so that the next tag doesn't have to load the file again.
    std::shared_ptr<engine::AssetLoad<engine::Template>> m_template;
    engine::Ref<NameTag> m_tag;
    engine::TaskHandle m_making;
    PortraitLoader m_portrait;
};

}  // namespace Hotfix
