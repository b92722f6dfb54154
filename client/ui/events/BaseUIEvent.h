#pragma once

#include "client/framework/modules/XRBehaviour.h"

namespace Telvo::Zuzi::QEL::UI::Protocol {

/// The base of components that tell the views above them, by a name, what the user does.
class BaseUIEvent : public engine::Component {
public:
    std::string EventType;

    /// Goes to the first IUIEventListener of each object from the own one upwards, until one answers false.
    void BubbleEvent(const std::string& eventType, engine::SceneObject& go);

    BOOST_DESCRIBE_CLASS(BaseUIEvent, (engine::Component), (EventType), (), ())
};

}  // namespace Telvo::Zuzi::QEL::UI::Protocol
