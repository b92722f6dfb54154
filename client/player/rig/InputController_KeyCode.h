#pragma once

#include <vector>

#include "client/player/rig/InputController.h"
#include "engine/ui/events/KeyEvent.h"

namespace Telvo::APPFramework::InputSDK {

/// Lets keys of the keyboard act as the controllers' buttons. The scene assigns the keys; by default, there
/// are none.
class InputController_KeyCode : public VR::InputController {
public:
    /// The key for each button. The index is the button's KeyEnums value; values from KeyEnums::KeyCount on
    /// have no key of their own.
    std::vector<engine::ui::KeyCode> Codes =
        std::vector<engine::ui::KeyCode>(size_t(VR::KeyEnums::KeyCount), engine::ui::KeyCode::None);

    using InputController::GetButton;
    using InputController::GetButtonDown;
    using InputController::GetButtonUp;
    bool GetButton(VR::KeyEnums e) const override;
    bool GetButtonDown(VR::KeyEnums e) const override;
    bool GetButtonUp(VR::KeyEnums e) const override;
    std::optional<std::string> getKeyEnumName(int e) const override;

    BOOST_DESCRIBE_CLASS(InputController_KeyCode, (VR::InputController), (Codes), (), ())

private:
    engine::ui::KeyCode CodeOf(VR::KeyEnums e) const;
};

}  // namespace Telvo::APPFramework::InputSDK
