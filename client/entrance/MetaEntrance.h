#pragma once

#include <memory>

#include "client/framework/EventManager.h"
#include "client/framework/Singleton.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// The boot component: brings the client up in stages and keeps the session's objects alive across scene
/// loads.
class MetaEntrance : public VR::Singleton2<MetaEntrance> {
public:
    void OnStarted() override;

    static void EnableLog(bool enable);

    BOOST_DESCRIBE_CLASS(MetaEntrance, (VR::Singleton2<MetaEntrance>), (), (), ())

private:
    /// Services, main-thread queue and event managers: what every later stage stands on.
    void _QelComponentsInit();

    std::shared_ptr<APPFramework::Protocol::IEventManager> eventManager;
    std::shared_ptr<APPFramework::Protocol::IInternalEventManager> internalEventManager;
};

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
