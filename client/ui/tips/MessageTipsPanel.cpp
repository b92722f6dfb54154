#include "client/ui/tips/MessageTipsPanel.h"

#include "client/framework/App.h"
#include "engine/render/SheetStack.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Selectable.h"

namespace Telvo::Zuzi::QEL::UI {

using engine::ui::Button;
using engine::ui::Label;

void MessageTipsPanel::ShowMsg(const std::string& msg) {
    message = msg;
    Wire();
    Owner().Child(0).GetComponentBelow<Label>(true)->SetText(message);
}

void MessageTipsPanel::Wire() {
    if (_initialized) return;
    _initialized = true;
    // Over the screen there is nothing in a headset.
    const auto canvas = GetComponent<engine::ui::Canvas>();
    if (canvas && APPFramework::Utility::App::IsVR()) {
        canvas->SetMode(engine::ui::CanvasMode::ScreenCamera);
        canvas->Sheets().inFront = true;
    }
    Owner().Child(0).GetComponentBelow<Label>(true)->SetText(message);
    Owner().Child(1).GetComponentBelow<Button>(true)->onClick += {this, [this] { Owner().Destroy(); }};
}

}  // namespace Telvo::Zuzi::QEL::UI
