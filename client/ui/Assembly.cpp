#include "client/ui/Assembly.h"

#include "client/ui/ChooseScene.h"
#include "client/ui/UIManager.h"
#include "client/ui/keyboard/Assembly.h"
#include "client/ui/keyboard/editing/Assembly.h"
#include "client/ui/tags/HeadTopManager.h"
#include "client/ui/tags/NameTag.h"
#include "client/ui/tips/MessageTipsPanel.h"
#include "client/ui/tips/Tips.h"
#include "client/ui/widgets/Assembly.h"
#include "engine/scene/FieldValues.h"

namespace Telvo::Zuzi::QEL::UI {

void RegisterUiTypes() {
    using engine::ComponentType;
    ComponentType::Register<UIManager>();
    ComponentType::Register<BaseUI>();
    ComponentType::Register<Tips>();
    ComponentType::Register<MessageTipsPanel>();
    ComponentType::Register<HeadTopManager>();
    ComponentType::Register<NameTag>();
    ComponentType::Register<MetaEntrance::ChooseScene>();
    ComponentType::Register<MetaEntrance::ChooseSceneItem>();
    ComponentType::Register<MetaEntrance::PlayerUI>();
    RegisterWidgetTypes();
    VR::IME::Keyboard::RegisterKeyboardTypes();
    VR::IME::RegisterEditingTypes();
}

}  // namespace Telvo::Zuzi::QEL::UI
