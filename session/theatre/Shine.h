#pragma once

#include "client/effects/Highlighter.h"
#include "client/facade/scripts/XRBehaviour.h"
#include "engine/physics/Collider.h"

namespace Hotfix::Custom {

/// Makes an object that reacts to taps glow while the user points at it with a laser or the mouse.
class Shine : public Telvo::VR::Vask::DeveloperTool::XRBehaviour {
public:
    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(Shine, (Telvo::VR::Vask::DeveloperTool::XRBehaviour), (), (), ())

private:
    engine::Task<> GlowUnderMouse();
    void Glow(bool on);

    engine::Ref<TelvoVR::HighlightRendering::Highlighter> m_glow;
};

}  // namespace Hotfix::Custom
