#include "client/entrance/login/windows/LoginTips.h"

#include <algorithm>

#include "client/entrance/login/Utils.h"
#include "engine/ui/widgets/Label.h"

namespace Telvo::Zuzi::QEL::Login {

void LoginTips::Show(engine::SceneObject& tip, const std::string& text) {
    for (Shown& shown : tipsList) {
        // If `tip` is still fading out, stop that, because it fades in again now.
        if (shown.tip == &tip)
            shown.fade.Stop();
        else
            Hide(shown);
    }
    tip.SetActive(true);
    if (!text.empty()) tip.GetComponentBelow<engine::ui::TextGraphic>()->SetText(text);
    std::erase_if(tipsList, [&](const Shown& shown) { return !shown.tip || shown.tip == &tip; });
    tipsList.push_back({&tip, Utils::Fade(*tip.GetComponent<engine::ui::CanvasGroup>(), 1, 0.5)});
}

void LoginTips::Hide(engine::SceneObject& tip) {
    const auto shown = std::ranges::find(tipsList, &tip, [](const Shown& one) { return one.tip.Get(); });
    if (shown != tipsList.end()) Hide(*shown);
}

void LoginTips::Hide(Shown& shown) {
    if (!shown.tip || std::exchange(shown.leaving, true)) return;
    shown.fade.Stop();
    shown.fade = Utils::Fade(*shown.tip->GetComponent<engine::ui::CanvasGroup>(), 0, 0.3,
                             [tip = shown.tip] { tip->SetActive(false); });
}

}  // namespace Telvo::Zuzi::QEL::Login
