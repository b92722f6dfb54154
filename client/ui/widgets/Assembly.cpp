#include "client/ui/widgets/Assembly.h"

#include "client/ui/events/UIEvents.h"
#include "client/ui/events/UIHandlers.h"
#include "client/ui/list/DynamicInfinityListRenderer.h"
#include "client/ui/list/ListDataRenderPersistence.h"
#include "client/ui/widgets/InputFieldHideVirtualKeyboard.h"
#include "client/ui/widgets/SafeArea.h"
#include "client/ui/widgets/SliderEndDrag.h"
#include "client/ui/widgets/ToggleSelect.h"
#include "engine/scene/FieldValues.h"

namespace Telvo::Zuzi::QEL::UI {

void RegisterWidgetTypes() {
    using engine::ComponentType;
    ComponentType::Register<DynamicInfinityListRenderer>();
    ComponentType::Register<DynamicInfinityItem>();
    ComponentType::Register<ListDataRenderPersistence>();

    ComponentType::Register<Protocol::UIClickEvent>();
    ComponentType::Register<Protocol::UIEntryButton>();
    ComponentType::Register<Protocol::UIDragEvent>();
    ComponentType::Register<Protocol::UTriggerPointEnter>();
    ComponentType::Register<Protocol::UTriggerPointExit>();
    ComponentType::Register<Protocol::UIVRDragEvent>();
    ComponentType::Register<Protocol::UIClickHandler>();
    ComponentType::Register<Protocol::UIPointerMoveHandle>();
    ComponentType::Register<UIDragHandler>();
    ComponentType::Register<UIEventListener>();

    ComponentType::Register<Protocol::SliderEndDrag>();
    ComponentType::Register<Protocol::ToggleSelect>();
    ComponentType::Register<Protocol::InputFieldHideVirtualKeyboard>();
    ComponentType::Register<SafeArea>();
}

}  // namespace Telvo::Zuzi::QEL::UI
