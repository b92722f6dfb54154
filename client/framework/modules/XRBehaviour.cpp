#include "client/framework/modules/XRBehaviour.h"

#include "client/framework/modules/BehaviourHost.h"

namespace Telvo::APPFramework {

namespace Global {

void XRBehaviourOrbix::OnCreated() {
    Utility::TryAttach(
        *this, [this] { Utility::AttachSpaceScript<XRBehaviour, Internal::InternalXRBehaviour>(*this); });
}

XRBehaviour* XRBehaviourOrbix::DllClass() { return Utility::GetOrAddSpaceScript<XRBehaviour>(*this); }

}  // namespace Global

namespace Internal {

void InternalXRBehaviourOrbix::OnCreated() {
    Utility::TryAttach(*this, [this] {
        const std::string error = Utility::AttachClientScript<InternalXRBehaviour>(*this);
        if (!error.empty()) throw Core::CoreException(error);
        Owner().SetActive(true);
    });
}

}  // namespace Internal

}  // namespace Telvo::APPFramework
