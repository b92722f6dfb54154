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

/// Events for the keys of the keyboard, raised when the language or caps lock changes. Keys subscribe when
/// they're created. Their subscriptions end when their objects are destroyed:
///
///     KeyboardEventListeners::ICapsLockListeners += {this, &ICapsLockListener::OnCapsLock};
struct KeyboardEventListeners {
    static inline engine::Event<SupportedInputMethod> IMSwitchListeners;
    static inline engine::Event<bool> ICapsLockListeners;
};

}  // namespace Telvo::VR::IME::Keyboard
