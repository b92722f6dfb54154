#include "client/ui/keyboard/editing/Assembly.h"

#include "client/ui/keyboard/editing/DefaultCaret.h"
#include "client/ui/keyboard/editing/VrInputFieldCustom.h"
#include "client/ui/keyboard/editing/WebPageField.h"
#include "engine/scene/FieldValues.h"

namespace Telvo::VR::IME {

void RegisterEditingTypes() {
    using engine::ComponentType;
    ComponentType::Register<DefaultCaret>();
    ComponentType::Register<VrInputField>();
    ComponentType::Register<VrInputFieldCustom>();
    ComponentType::Register<WebPageField>();
}

}  // namespace Telvo::VR::IME
