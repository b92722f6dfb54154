#include "client/entrance/windows/Assembly.h"

#include "client/entrance/windows/CommonRemindWindow.h"
#include "client/entrance/windows/CommonWebView.h"
#include "client/entrance/windows/PrivacyProtection.h"
#include "client/entrance/windows/ProtocolWebView.h"
#include "client/entrance/windows/UINoticePanel.h"
#include "client/entrance/windows/VaskUI.h"
#include "client/entrance/windows/VersionWindow.h"
#include "client/entrance/windows/WaitPanel.h"
#include "engine/scene/FieldValues.h"

namespace Telvo::Vask::Internal::UI {

void RegisterEntryWindows() {
    using engine::ComponentType;
    ComponentType::Register<VaskUI>();
    ComponentType::Register<CommonRemindWindow>();
    ComponentType::Register<CommonWebView>();
    ComponentType::Register<PrivacyProtection>();
    ComponentType::Register<ProtocolWebView>();
    ComponentType::Register<VersionWindow>();
    ComponentType::Register<UINoticePanel>();
    ComponentType::Register<WaitPanel>();
}

}  // namespace Telvo::Vask::Internal::UI
