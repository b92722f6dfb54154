#include "client/entrance/guide/GuidePanel.h"

#include "client/core/Utils.h"
#include "client/ui/UIManager.h"

namespace Telvo::Zuzi::QEL::BeginnerGuide {

using MetaCore::Utils;

namespace {

/// Distance between two neighbouring pages, which lie side by side, in canvas units.
constexpr float PageWidth = 1680;

}  // namespace

void GuidePanel::OnCreated() {
    for (int i = 0; i < LeftButton; ++i)
        toggles.emplace_back(Utils::Get(i, this)->GetComponent<engine::ui::Toggle>());
    root = engine::RectangleTransform::Of(*Utils::Get(Strip, this));
}

void GuidePanel::OnStarted() {
    toggles[0]->SetIsOn(true);
    const auto bind = [this](Part button, void (GuidePanel::*action)()) {
        Utils::Get(button, this)->GetComponent<engine::ui::Button>()->onClick += {this, action};
    };
    bind(LeftButton, &GuidePanel::LeftClick);
    bind(RightButton, &GuidePanel::RightClick);
    bind(EnterButton, &GuidePanel::EnterClick);
}

void GuidePanel::TurnPages(int pages) {
    const int count = static_cast<int>(toggles.size());
    activeIndex = (activeIndex + pages + count) % count;
}

void GuidePanel::OnFrame() {
    if (activeIndex == lastIndex) return;
    root->SetAnchoredPosition({-PageWidth * static_cast<float>(activeIndex), root->AnchoredPosition().y});
    toggles[static_cast<size_t>(lastIndex)]->SetIsOn(false);
    toggles[static_cast<size_t>(activeIndex)]->SetIsOn(true);
    lastIndex = activeIndex;
}

void GuidePanel::EnterClick() { UI::Protocol::UIManager::Close(&Owner()); }

}  // namespace Telvo::Zuzi::QEL::BeginnerGuide
