#pragma once

#include "client/framework/modules/XRBehaviour.h"

namespace Telvo::Zuzi::QEL::UI::Protocol {

/// Base class of components that report the user's actions as named events: first to their own object, then
/// to the objects above it in the hierarchy.
class BaseUIEvent : public engine::Component {
public:
    std::string EventType;

    /// Passes an event of the object `go` to the listener on this component's object, then to those on its
    /// parents, until a listener returns false. If an object has several IUIEventListeners, only the first
    /// one is called.
    void BubbleEvent(const std::string& eventType, engine::SceneObject& go);

    BOOST_DESCRIBE_CLASS(BaseUIEvent, (engine::Component), (EventType), (), ())
};

}  // namespace Telvo::Zuzi::QEL::UI::Protocol
