#pragma once

#include "engine/scene/MessageBus.h"
#include "engine/scene/SceneObject.h"

namespace Telvo::Zuzi::QEL::BeginnerGuide {

/// What the guides say and hear on the bus. Session modules answer.
struct GuideMessages {
    /// Whether everything else that lies over the space is shown.
    static constexpr engine::Topic<bool> BeginnerGuideShowMainUI{"BeginnerGuideShowMainUI"};
    /// Brings a hint for after the guide. Whoever shows it takes it out of the guide, which goes.
    static constexpr engine::Topic<engine::Ref<engine::SceneObject>> BeginnerGuideShowBubleTip{
        "BeginnerGuideShowBubleTip"};
    /// The user calls the voice assistant: on phones and in headsets, and on desktops.
    static constexpr engine::Topic<> StartNolloVoiceCheck{"StartNolloVoiceCheck"},
        OpenVoiceCheckWindow{"OpenVoiceCheckWindow"};
    /// A rig that had no controller got one.
    static constexpr engine::Topic<> InitCompatibilityPlayerJoystickController{
        "InitCompatibilityPlayerJoystickController"};
    /// The key for the settings was pressed; it ends the desktop's guide, which answers with the second one.
    static constexpr engine::Topic<> ShortcutKey_Setting{"ShortcutKey_Setting"},
        ShortkeyHideSettingWindow{"ShortkeyHideSettingWindow"};
};

}  // namespace Telvo::Zuzi::QEL::BeginnerGuide
