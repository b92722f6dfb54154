#pragma once

#include <optional>

#include "client/framework/Singleton.h"
#include "engine/ui/events/InputSource.h"

namespace Telvo::VR {

/// The finger that a touch pointer follows. The input mode forgets it when touch begins and ends; nothing
/// follows one yet.
class TouchEventModule : public Singleton<TouchEventModule> {
public:
    std::optional<engine::ui::TouchPoint> currentTouch;

    void Clear() { currentTouch.reset(); }
};

}  // namespace Telvo::VR
