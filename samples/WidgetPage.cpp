#include "samples/WidgetPage.h"

#include <map>

#include "client/ui/UIManager.h"
#include "engine/scene/FieldValues.h"
#include "engine/ui/ScreenSpace.h"

using namespace engine;
namespace UI = Telvo::Zuzi::QEL::UI;

namespace {

/// Returns the number of unread messages in a topic. Callers may change it.
int& Unread(const std::string& topic) {
    static std::map<std::string, int> counts;
    return counts[topic];
}

}  // namespace

void CloseView::OnPointerClick(ui::PointerData&) {
    UI::UIManager::Instance()->Close(*Owner().GetComponentAbove<UI::BaseUI>());
}

void NewsButton::OnPointerClick(ui::PointerData&) {
    Unread(topic) = 0;
    MessageBus::Get().Post(topic);
}

void NewsButton::SetNew() { _redDot->SetActive(Unread(topic) > 0); }

void WidgetPage::OnCreated() {
    const auto sendMessage = [this] {
        const std::string& topic = topics[m_sent % topics.size()];
        ++m_sent;
        ++Unread(topic);
        MessageBus::Get().Post(topic);
    };
    send->onClick += {this, sendMessage};

    // Returns a callback that shows an event with the slider's value in per cent.
    const auto shows = [this](const char* format) {
        return Delegate<void(float)>(this, [=, this](float value) {
            ShowEvent(Format(format, static_cast<int>(value * 100 + 0.5f)));
        });
    };
    slider->sliderPointerEnterEvent += {this, [this] { ShowEvent("进入"); }};
    slider->sliderPointerExitEvent += {this, [this] { ShowEvent("离开"); }};
    slider->sliderPointerDownEvent += shows("按下 {0}");
    slider->sliderStartDragEvent += shows("开始 {0}");
    slider->sliderPointerUpEvent += shows("松开 {0}");
    slider->sliderEndDragEvent += shows("结束 {0}");
}

void WidgetPage::ShowEvent(const std::string& event) {
    constexpr size_t ShownEvents = 6;
    m_events.push_back(event);
    if (m_events.size() > ShownEvents) m_events.erase(m_events.begin());
    sliderEvents->SetText(Join(m_events, " · "));
}

bool WidgetPage::OnUIEventListener(const std::string& event, SceneObject& go) {
    events->SetText(Format("{0} · {1}", go.Name(), event));
    return false;
}

void NotchSwitch::OnFrame() {
    notch->Owner().SetActive(toggle->IsOn());
    // The notch has the UI's unit, the safe area is in pixels.
    const Vector2 screen = ui::ScreenSize();
    const float width = notch->Size().x / RectangleTransform::Of(Owner())->Size().x * screen.x;
    // An empty rectangle stands for the whole screen.
    ui::SetSafeArea(toggle->IsOn() ? Rectangle{width, 0, screen.x - width, screen.y} : Rectangle{});
}

void NotchSwitch::OnDisabled() { ui::SetSafeArea({}); }
