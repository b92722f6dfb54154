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

/// Adds the script to the object. If that fails, TryAttach() logs the error.
void InternalXRBehaviourOrbix::OnCreated() {
    Utility::TryAttach(*this, [this] {
        // AttachClientScript() deactivates the object, so that the script's callbacks don't run too early.
        // After an error, the object stays inactive.
        const std::string error = Utility::AttachClientScript<InternalXRBehaviour>(*this);
        if (!error.empty()) throw Core::CoreException(error);
        Owner().SetActive(true);
    });
}

}  // namespace Internal

}  // namespace Telvo::APPFramework
