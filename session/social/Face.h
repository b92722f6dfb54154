#pragma once

#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Portrait.h"
#include "session/figure/Likeness.h"

namespace Hotfix {

/// Somebody's portrait in a list or a title. Who has none is shown by the first letter of the name, and a
/// channel by a sign.
class Face : public engine::Component {
public:
    engine::Ref<engine::ui::Label> letter;
    engine::Ref<engine::SceneObject> sign;
    engine::Ref<engine::ui::Portrait> picture;
    engine::Ref<engine::SceneObject> online;

    void Show(uint64_t role, const std::string& name, bool isOnline);
    void ShowChannel();

    void OnEnabled() override { AskForPicture(); }

    BOOST_DESCRIBE_CLASS(Face, (engine::Component), (letter, sign, picture, online), (), ())

private:
    /// Again each time that it comes into view: others change theirs, and a server may have been away.
    void AskForPicture();
    void SetPicture(const Likeness::Sprite& sprite);

    Likeness m_likeness;
    uint64_t m_role = 0;
};

}  // namespace Hotfix
