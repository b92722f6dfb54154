#include "client/facade/scripts/XRBehaviour.h"

#include "client/framework/modules/BehaviourHost.h"

namespace Telvo::VR::Vask {

namespace Host = APPFramework::Utility;

void XRBehaviourOrbix::OnCreated() {
    Host::TryAttach(*this, [this] {
        Host::AttachInner<XRBehaviour>(*this);
        Owner().SetActive(true);
    });
}

namespace DeveloperTool {

void XRBehaviourOrbix::OnCreated() {
    Host::TryAttach(*this, [this] { Host::AttachKept<XRBehaviour, Vask::XRBehaviour>(*this); });
}

XRBehaviour* XRBehaviourOrbix::DllClass() { return Host::FetchKept<XRBehaviour>(*this); }

}  // namespace DeveloperTool

}  // namespace Telvo::VR::Vask
