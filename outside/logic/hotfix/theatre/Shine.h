#pragma once

#include "client/venue/effects/Highlighter.h"
#include "engine/physics/Collider.h"

namespace Hotfix {

/// Has a thing that can be touched glow while the user points at it, with a laser or the mouse.
class Shine : public engine::Component {
public:
    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(Shine, (engine::Component), (), (), ())

private:
    engine::Task<> FollowMouse();
    void Glow(bool on);

    engine::Ref<TelvoVR::HighlightRendering::Highlighter> m_glow;
};

}  // namespace Hotfix
