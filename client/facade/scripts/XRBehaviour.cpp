#include "client/facade/scripts/XRBehaviour.h"

#include "client/framework/modules/BehaviourHost.h"

namespace Telvo::VR::Vask {

namespace Host = APPFramework::Utility;

/// Adds the script whose class the scene names in `scriptClassName`. The class is in the client's own module.
void XRBehaviourOrbix::OnCreated() {
    Host::TryAttach(*this, [this] {
        const std::string fault = Host::AttachClientScript<XRBehaviour>(*this);
        if (!fault.empty()) APPFramework::Utility::LoggerUtils::Log(fault);
        // AttachClientScript() has deactivated the object, so that the script's callbacks don't run before
        // the script is set up. Activate the object again, even if there is no script.
        Owner().SetActive(true);
    });
}

namespace DeveloperTool {

/// Adds the script whose class the scene names in `scriptClassName`. The class is in the space's module.
void XRBehaviourOrbix::OnCreated() {
    Host::TryAttach(*this, [this] { Host::AttachSpaceScript<XRBehaviour, Vask::XRBehaviour>(*this); });
}

XRBehaviour* XRBehaviourOrbix::DllClass() { return Host::GetOrAddSpaceScript<XRBehaviour>(*this); }

}  // namespace DeveloperTool

}  // namespace Telvo::VR::Vask
