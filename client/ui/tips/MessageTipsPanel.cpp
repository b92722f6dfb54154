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
    SetUp();
    UpdateLabel();
}

/// Shows `message` in the label, which is in the first child object.
void MessageTipsPanel::UpdateLabel() {
    Owner().Child(0).GetComponentBelow<Label>(/*withInactive=*/true)->SetText(message);
}

/// Adapts the canvas to the headset, and subscribes to the button. Further calls do nothing.
void MessageTipsPanel::SetUp() {
    if (_initialized) return;
    _initialized = true;
    // A headset can't show a canvas over the screen, so show this one in front of the camera, and draw it
    // over all other transparent objects.
    const auto canvas = GetComponent<engine::ui::Canvas>();
    if (canvas && APPFramework::Utility::App::IsVR()) {
        canvas->SetMode(engine::ui::CanvasMode::ScreenCamera);
        canvas->Sheets().inFront = true;
    }

    UpdateLabel();
    // The button that closes the message is in the second child object.
    const auto closeButton = Owner().Child(1).GetComponentBelow<Button>(/*withInactive=*/true);
    closeButton->onClick += {this, [this] { Owner().Destroy(); }};
}

}  // namespace Telvo::Zuzi::QEL::UI
