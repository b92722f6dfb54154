#pragma once

#include "client/framework/modules/XRBehaviour.h"
#include "client/ui/widgets/RedBtnBase.h"
#include "client/ui/widgets/SliderEndDrag.h"
#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Toggle.h"

// The pages "Widgets" and "Notch" of the scene "Windows".

/// Closes the view that it belongs to.
class CloseView : public engine::Component, public engine::ui::ClickHandler {
public:
    void OnPointerClick(engine::ui::PointerData& data) override;

    BOOST_DESCRIBE_CLASS(CloseView, (engine::Component), (), (), ())
};

/// Has a red dot as long as messages of its topic are unread. A press reads them.
class NewsButton : public Telvo::Zuzi::QEL::UI::RedBtnBase, public engine::ui::ClickHandler {
public:
    std::string topic;

    void OnPointerClick(engine::ui::PointerData& data) override;

    BOOST_DESCRIBE_CLASS(NewsButton, (RedBtnBase), (topic), (), ())

protected:
    void SetMsgStr() override { _redMsgStr = topic; }
    void SetNew() override;
};

/// Sends a message of one topic after the other, and writes down what the widgets tell.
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
    void Write(const std::string& event);

    size_t m_sent = 0;
    std::vector<std::string> m_events;
};

/// Gives the screen a notch while its toggle is on. Fills the screen itself.
class NotchSwitch : public engine::Component {
public:
    engine::Ref<engine::ui::Toggle> toggle;
    /// Stands at the left edge.
    engine::Ref<engine::RectangleTransform> notch;

    /// In each frame, since the screen may get another size.
    void OnFrame() override;
    void OnDisabled() override;

    BOOST_DESCRIBE_CLASS(NotchSwitch, (engine::Component), (toggle, notch), (), ())
};
