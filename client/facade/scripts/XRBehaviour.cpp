#include "client/facade/scripts/XRBehaviour.h"

#include "client/framework/modules/BehaviourHost.h"

namespace Telvo::VR::Vask {

namespace Host = APPFramework::Utility;

void XRBehaviourOrbix::OnCreated() {
    Host::TryAttach(*this, [this] {
        const std::string fault = Host::AttachClientScript<XRBehaviour>(*this);
        if (!fault.empty()) APPFramework::Utility::LoggerUtils::Log(fault);
        Owner().SetActive(true);
    });
}

namespace DeveloperTool {

void XRBehaviourOrbix::OnCreated() {
    Host::TryAttach(*this, [this] { Host::AttachSpaceScript<XRBehaviour, Vask::XRBehaviour>(*this); });
}

XRBehaviour* XRBehaviourOrbix::DllClass() { return Host::GetOrAddSpaceScript<XRBehaviour>(*this); }

}  // namespace DeveloperTool

}  // namespace Telvo::VR::Vask
