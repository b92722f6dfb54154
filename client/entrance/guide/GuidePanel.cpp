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
    // Each page has a toggle, which is on while the page is shown. In ExtralDatas, the list of objects from
    // the template, the toggles come before the left button.
    for (int i = 0; i < LeftButton; ++i)
        m_toggles[static_cast<size_t>(i)] = Utils::Get(i, this)->GetComponent<engine::ui::Toggle>();
    m_strip = engine::RectangleTransform::Of(*Utils::Get(Strip, this));
}

void GuidePanel::OnStarted() {
    m_toggles[0]->SetIsOn(true);
    const auto bind = [this](Part button, void (GuidePanel::*action)()) {
        Utils::Get(button, this)->GetComponent<engine::ui::Button>()->onClick += {this, action};
    };
    bind(LeftButton, &GuidePanel::LeftClick);
    bind(RightButton, &GuidePanel::RightClick);
    bind(EnterButton, &GuidePanel::EnterClick);
}

/// Turns forward or, if `pages` is negative, back. OnFrame() then shows the new page.
void GuidePanel::TurnPages(int pages) {
    const int count = static_cast<int>(m_toggles.size());
    // Add `count`, so that the sum isn't negative when the user turns back from the first page.
    m_page = (m_page + pages + count) % count;
}

void GuidePanel::OnFrame() {
    const bool hasTurned = m_page != m_shownPage;
    if (!hasTurned) return;

    // Move the strip, so that the new page is visible.
    m_strip->SetAnchoredPosition({-PageWidth * static_cast<float>(m_page), m_strip->AnchoredPosition().y});
    m_toggles[static_cast<size_t>(m_shownPage)]->SetIsOn(false);
    m_toggles[static_cast<size_t>(m_page)]->SetIsOn(true);
    m_shownPage = m_page;
}

void GuidePanel::EnterClick() { UI::Protocol::UIManager::Close(&Owner()); }

}  // namespace Telvo::Zuzi::QEL::BeginnerGuide
