#pragma once

#include "client/core/BaseXRBehaviour.h"
#include "client/core/Utils.h"

namespace Telvo::Zuzi::QEL::BeginnerGuide {

/// Destroys its object five seconds after the object was first shown, even if it is hidden by then.
class SelfDelete : public MetaCore::BaseXRBehaviour {
public:
    void OnStarted() override {
        MetaCore::Utils::InvokeDelay(5, {&Owner(), [object = &Owner()] { object->Destroy(); }});
    }

    BOOST_DESCRIBE_CLASS(SelfDelete, (MetaCore::BaseXRBehaviour), (), (), ())
};

}  // namespace Telvo::Zuzi::QEL::BeginnerGuide
