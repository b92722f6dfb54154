#include "client/ui/keyboard/Assembly.h"

#include "client/ui/keyboard/input/InputMethod.h"
#include "client/ui/keyboard/keys/IMSwitch.h"
#include "client/ui/keyboard/keys/KeySets.h"
#include "client/ui/keyboard/keys/KeyboardButtons.h"
#include "client/ui/keyboard/keys/Keys.h"
#include "client/ui/keyboard/pager/CandidatePager.h"
#include "engine/scene/FieldValues.h"

namespace Telvo::VR::IME::Keyboard {

void RegisterKeyboardTypes() {
    using engine::ComponentType;
    ComponentType::Register<VRKeyboard>();
    ComponentType::Register<KeyboardViewManager>();
    ComponentType::Register<InputMethod>();
    ComponentType::Register<CandidatePager>();

    ComponentType::Register<SimpleKey>();
    ComponentType::Register<AlphaKey>();
    ComponentType::Register<NumericKey>();
    ComponentType::Register<SymbolKey>();
    ComponentType::Register<SmileFace>();
    ComponentType::Register<ChSeperator>();
    ComponentType::Register<BackSpace>();
    ComponentType::Register<ReturnKey>();
    ComponentType::Register<EditKey>();
    ComponentType::Register<CapsLock>();
    ComponentType::Register<IMSwitch>();
    ComponentType::Register<NumSwitch>();
    ComponentType::Register<SymbolSwitch>();
    ComponentType::Register<Done>();

    ComponentType::Register<TextHoverEffect>();
    ComponentType::Register<ClearAll>();
}

}  // namespace Telvo::VR::IME::Keyboard
