#pragma once

#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Portrait.h"
#include "session/figure/PortraitLoader.h"

namespace Hotfix {

/// A player's portrait in a list or a title. Players without a portrait are shown by the first letter of
/// their name, and channels by an icon.
class Face : public engine::Component {
public:
    engine::Ref<engine::ui::Label> letter;
    /// The icon for channels.
    engine::Ref<engine::SceneObject> sign;
    engine::Ref<engine::ui::Portrait> picture;
    engine::Ref<engine::SceneObject> online;

    void Show(uint64_t playerId, const std::string& name, bool isOnline);
    void ShowChannel();

    void OnEnabled() override { LoadPortrait(); }

    BOOST_DESCRIBE_CLASS(Face, (engine::Component), (letter, sign, picture, online), (), ())

private:
    void LoadPortrait();
    void SetPicture(const PortraitLoader::Sprite& sprite);

    PortraitLoader m_portrait;
    /// Id of the player; 0 for a channel.
    uint64_t m_playerId = 0;
};

}  // namespace Hotfix
