#include "client/entrance/login/windows/LoginTips.h"

#include <algorithm>

#include "client/entrance/login/Utils.h"
#include "engine/ui/widgets/Label.h"

namespace Telvo::Zuzi::QEL::Login {

void LoginTips::Show(engine::SceneObject& tip, const std::string& text) {
    for (Shown& shown : m_tips) {
        // The tip may still be fading out. Stop that, because it fades in again below.
        if (shown.tip == &tip)
            shown.fade.Stop();
        else
            Hide(shown);
    }

    tip.SetActive(true);
    if (!text.empty()) tip.GetComponentBelow<engine::ui::TextGraphic>()->SetText(text);

    // Replace the tip's old entry, and forget tips that were destroyed.
    std::erase_if(m_tips, [&](const Shown& shown) { return !shown.tip || shown.tip == &tip; });
    const auto group = tip.GetComponent<engine::ui::CanvasGroup>();
    m_tips.push_back({&tip, Utils::Fade(*group, /*alpha=*/1, /*seconds=*/0.5)});
}

void LoginTips::Hide(engine::SceneObject& tip) {
    const auto tipOf = [](const Shown& shown) { return shown.tip.Get(); };
    const auto found = std::ranges::find(m_tips, &tip, tipOf);
    if (found != m_tips.end()) Hide(*found);
}

void LoginTips::Hide(Shown& shown) {
    if (!shown.tip || shown.isHidden) return;
    shown.isHidden = true;
    shown.fade.Stop();
    const auto group = shown.tip->GetComponent<engine::ui::CanvasGroup>();
    const auto onComplete = [tip = shown.tip] { tip->SetActive(false); };
    shown.fade = Utils::Fade(*group, /*alpha=*/0, /*seconds=*/0.3, onComplete);
}

}  // namespace Telvo::Zuzi::QEL::Login
