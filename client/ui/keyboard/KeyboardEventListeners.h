#pragma once

#include "client/ui/keyboard/editing/IKeyboard.h"
#include "engine/base/Event.h"

namespace Telvo::VR::IME::Keyboard {

class ICapsLockListener {
public:
    virtual ~ICapsLockListener() = default;
    virtual void OnCapsLock(bool on) = 0;
};

class IIMSwitchListener {
public:
    virtual ~IIMSwitchListener() = default;
    virtual void OnIMSwitch(SupportedInputMethod method) = 0;
};

/// Where keys hear what they type now. They join when they are created and leave with their object:
///
///     KeyboardEventListeners::ICapsLockListeners += {this, &ICapsLockListener::OnCapsLock};
struct KeyboardEventListeners {
    static inline engine::Event<SupportedInputMethod> IMSwitchListeners;
    static inline engine::Event<bool> ICapsLockListeners;
};

}  // namespace Telvo::VR::IME::Keyboard
