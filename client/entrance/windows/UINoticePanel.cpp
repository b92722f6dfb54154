#include "client/entrance/windows/UINoticePanel.h"

#include "engine/scene/Application.h"

namespace Telvo::Vask::Internal::UI {

void UINoticePanel::OnCreated() {
    closeBtn->onClick += {this, [] { engine::Application::Get().Quit(); }};
}

void UINoticePanel::Init(const std::string& headline, const std::string& text) {
    title->SetText(headline);
    content->SetText(text);
}

}  // namespace Telvo::Vask::Internal::UI
