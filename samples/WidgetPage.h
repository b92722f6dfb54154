#pragma once

#include "client/framework/modules/XRBehaviour.h"
#include "client/ui/widgets/RedBtnBase.h"
#include "client/ui/widgets/SliderEndDrag.h"
#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Toggle.h"

// Components of the windows that the menu in the scene "Windows" opens.

/// A button that closes the view it's on.
class CloseView : public engine::Component, public engine::ui::ClickHandler {
public:
    void OnPointerClick(engine::ui::PointerData& data) override;

    BOOST_DESCRIBE_CLASS(CloseView, (engine::Component), (), (), ())
};

/// A button with a red dot while its topic has unread messages. A click marks them as read.
class NewsButton : public Telvo::Zuzi::QEL::UI::RedBtnBase, public engine::ui::ClickHandler {
public:
    std::string topic;

    void OnPointerClick(engine::ui::PointerData& data) override;

    BOOST_DESCRIBE_CLASS(NewsButton, (RedBtnBase), (topic), (), ())

protected:
    void SetMsgStr() override { _redMsgStr = topic; }
    void SetNew() override;
};

/// The page with sample widgets. Each press of `send` posts a message to the next one of `topics`. Also shows
/// the events of the widgets.
class WidgetPage : public engine::Component, public Telvo::APPFramework::Utility::IUIEventListener {
public:
    std::vector<std::string> topics;
    engine::Ref<engine::ui::Button> send;
    engine::Ref<Telvo::Zuzi::QEL::UI::Protocol::SliderEndDrag> slider;
    engine::Ref<engine::ui::Label> events, sliderEvents;

    void OnCreated() override;
    bool OnUIEventListener(const std::string& EventType, engine::SceneObject& go) override;

    BOOST_DESCRIBE_CLASS(WidgetPage, (engine::Component), (topics, send, slider, events, sliderEvents), (),
                         ())

private:
    void ShowEvent(const std::string& event);

    /// Number of messages that the user has sent.
    size_t m_sent = 0;
    /// The latest events of the slider, oldest first.
    std::vector<std::string> m_events;
};

/// Simulates a notch in the screen while its toggle is on. This component's object must fill the screen.
class NotchSwitch : public engine::Component {
public:
    engine::Ref<engine::ui::Toggle> toggle;
    /// The picture of the notch, at the left edge of the screen.
    engine::Ref<engine::RectangleTransform> notch;

    /// Sets the screen's safe area. Does so in each frame, since the screen's size may change.
    void OnFrame() override;
    void OnDisabled() override;

    BOOST_DESCRIBE_CLASS(NotchSwitch, (engine::Component), (toggle, notch), (), ())
};
