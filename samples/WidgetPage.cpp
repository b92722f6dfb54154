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

/// For SetSafeArea(): an empty rectangle stands for the whole screen.
constexpr Rectangle WholeScreen;

}  // namespace

void CloseView::OnPointerClick(ui::PointerData&) {
    UI::UIManager::Instance()->Close(*Owner().GetComponentAbove<UI::BaseUI>());
}

/// Marks the topic's messages as read. The posted topic updates the red dots of all buttons for it.
void NewsButton::OnPointerClick(ui::PointerData&) {
    Unread(topic) = 0;
    MessageBus::Get().Post(topic);
}

/// Shows the red dot while there are unread messages.
void NewsButton::SetNew() { _redDot->SetActive(Unread(topic) > 0); }

void WidgetPage::OnCreated() {
    const auto sendMessage = [this] {
        const std::string& topic = topics[m_sent % topics.size()];
        ++m_sent;
        // The topic's NewsButtons show a red dot until the user has read this message.
        ++Unread(topic);
        MessageBus::Get().Post(topic);
    };
    send->onClick += {this, sendMessage};

    // Returns a callback that shows an event with the slider's value in per cent.
    const auto showWhenCalled = [this](const char* format) {
        return Delegate<void(float)>(this, [=, this](float value) {
            const int percent = static_cast<int>(value * 100 + 0.5f);
            ShowEvent(Format(format, percent));
        });
    };
    slider->sliderPointerEnterEvent += {this, [this] { ShowEvent("进入"); }};
    slider->sliderPointerExitEvent += {this, [this] { ShowEvent("离开"); }};
    slider->sliderPointerDownEvent += showWhenCalled("按下 {0}");
    slider->sliderStartDragEvent += showWhenCalled("开始 {0}");
    slider->sliderPointerUpEvent += showWhenCalled("松开 {0}");
    slider->sliderEndDragEvent += showWhenCalled("结束 {0}");
}

/// Adds an event to those that the page shows, and drops the oldest one if there are too many.
void WidgetPage::ShowEvent(const std::string& event) {
    constexpr size_t ShownEvents = 6;
    m_events.push_back(event);
    if (m_events.size() > ShownEvents) m_events.erase(m_events.begin());
    sliderEvents->SetText(Join(m_events, " · "));
}

/// Shows the last event of any widget on the page.
bool WidgetPage::OnUIEventListener(const std::string& event, SceneObject& go) {
    events->SetText(Format("{0} · {1}", go.Name(), event));
    constexpr bool PassesEventOn = false;
    return PassesEventOn;
}

/// Keeps the UI out of the notch while the toggle is on.
void NotchSwitch::OnFrame() {
    notch->Owner().SetActive(toggle->IsOn());
    // The notch's size is in canvas units, the safe area in pixels.
    const Vector2 screen = ui::ScreenSize();
    const float width = notch->Size().x / RectangleTransform::Of(Owner())->Size().x * screen.x;
    const Rectangle besideNotch{width, 0, screen.x - width, screen.y};
    ui::SetSafeArea(toggle->IsOn() ? besideNotch : WholeScreen);
}

void NotchSwitch::OnDisabled() { ui::SetSafeArea(WholeScreen); }
