#include "client/framework/modules/XRBehaviour.h"

#include "client/framework/modules/BehaviourHost.h"

namespace Telvo::APPFramework {

namespace Global {

void XRBehaviourOrbix::OnCreated() {
    Utility::TryAttach(*this,
                       [this] { Utility::AttachKept<XRBehaviour, Internal::InternalXRBehaviour>(*this); });
}

XRBehaviour* XRBehaviourOrbix::DllClass() { return Utility::FetchKept<XRBehaviour>(*this); }

}  // namespace Global

namespace Internal {

void InternalXRBehaviourOrbix::OnCreated() {
    Utility::TryAttach(*this, [this] {
        if (!Utility::AttachInner<InternalXRBehaviour>(*this))
            throw Core::CoreException("The class is no InternalXRBehaviour");
        Owner().SetActive(true);
    });
}

}  // namespace Internal

}  // namespace Telvo::APPFramework
