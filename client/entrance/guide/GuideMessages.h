#pragma once

#include "engine/scene/MessageBus.h"
#include "engine/scene/SceneObject.h"

namespace Telvo::Zuzi::QEL::BeginnerGuide {

/// Topics of the messages between the tutorials for new users (guides) and the session module, which is
/// downloaded code.
struct GuideMessages {
    /// Posted with true to show the main UI, and with false to hide it. The main UI is everything on the
    /// screen except the tutorial.
    static constexpr engine::Topic<bool> BeginnerGuideShowMainUI{"BeginnerGuideShowMainUI"};
    /// Posted at the end of the tutorial, with an object that shows a hint. The handler has to move that
    /// object out of the tutorial's window, because the window is destroyed.
    static constexpr engine::Topic<engine::Ref<engine::SceneObject>> BeginnerGuideShowBubleTip{
        "BeginnerGuideShowBubleTip"};
    /// `StartNolloVoiceCheck`: posted when a tutorial has introduced the voice assistant, which is called
    /// Nollo, and also when the user closes the tutorial for phones early. The session module then shows a
    /// tip. `OpenVoiceCheckWindow`: asks the session module to open the assistant's window. Posted when the
    /// user calls the assistant in the tutorial for desktops.
    static constexpr engine::Topic<> StartNolloVoiceCheck{"StartNolloVoiceCheck"},
        OpenVoiceCheckWindow{"OpenVoiceCheckWindow"};
    /// Posted when a tutorial has added a PlayerJoystickController to the player, because there was none.
    static constexpr engine::Topic<> InitCompatibilityPlayerJoystickController{
        "InitCompatibilityPlayerJoystickController"};
    /// `ShortcutKey_Setting`: tells the tutorial for desktops that the user has pressed the key for the
    /// settings. The tutorial then ends, and posts `ShortkeyHideSettingWindow` to have the settings window
    /// closed.
    static constexpr engine::Topic<> ShortcutKey_Setting{"ShortcutKey_Setting"},
        ShortkeyHideSettingWindow{"ShortkeyHideSettingWindow"};
};

}  // namespace Telvo::Zuzi::QEL::BeginnerGuide
