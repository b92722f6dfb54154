#include "client/ui/events/UIEvents.h"
#include "client/ui/events/UIHandlers.h"
#include "client/ui/widgets/InputFieldHideVirtualKeyboard.h"
#include "client/ui/widgets/RedBtnBase.h"
#include "client/ui/widgets/SafeArea.h"
#include "client/ui/widgets/SliderEndDrag.h"
#include "client/ui/widgets/ToggleSelect.h"
#include "engine/ui/ScreenSpace.h"
#include "engine/ui/widgets/Image.h"
#include "tests/engine/ui/UiStage.h"

using namespace Telvo::Zuzi::QEL::UI;
using namespace Telvo::Zuzi::QEL::UI::Protocol;
using namespace engine;
using engine::ui::Image;
using Telvo::APPFramework::Utility::IUIEventListener;
using testing::ElementsAre;
using Lines = std::vector<std::string>;

namespace {

/// Writes a line to `log` for each event that reaches its object: "LISTENER:EVENT SENDER".
class EventRecorder : public Component, public IUIEventListener {
public:
    Lines* log = nullptr;
    bool passesOn = true;

    bool OnUIEventListener(const std::string& event, SceneObject& from) override {
        log->push_back(Owner().Name() + ":" + event + " " + from.Name());
        return passesOn;
    }
};

class Events : public UiStage {
protected:
    /// Records the events that reach this object. They only go on to its parent if `passesOn` is true.
    void Listen(SceneObject& object, bool passesOn) {
        const auto recorder = object.AddComponent<EventRecorder>();
        recorder->log = &log;
        recorder->passesOn = passesOn;
    }
    SceneObject* Picture(const std::string& name, SceneObject* parent, const Rectangle& place) {
        SceneObject* object = Box(name, parent, place);
        object->AddComponent<Image>();
        return object;
    }

    Lines log;
};

/// A button with a red dot. `asked` counts how often the button has updated the dot, which is visible while
/// that number is odd.
class MailButton : public RedBtnBase {
public:
    static inline int asked = 0;
    std::string topic = "MailChanged";

    void SetMsgStr() override { _redMsgStr = topic; }
    void SetNew() override { _redDot->SetActive(++asked % 2); }
};

/// A text field on a device with a keyboard of its own, `keys`.
class FieldOnPhone : public InputFieldHideVirtualKeyboard {
public:
    struct Keys : engine::ui::SystemKeyboard {
        void Hide() override { open = false; }
        bool open = false;
    };
    mutable Keys keys;
    engine::ui::SystemKeyboard* Keyboard() const override { return keys.open ? &keys : nullptr; }
};

}  // namespace

TEST_F(Events, EventBubblesUpToFirstListenerThatStopsIt) {
    SceneObject* window = Box("Window", canvas, {0, 0, 400, 300});
    SceneObject* button = Picture("Button", Box("Row", window, {0, 0, 200, 100}), {0, 0, 100, 100});
    button->AddComponent<UIClickEvent>()->EventType = "Window";
    Listen(*button, true);
    Listen(*window, false);
    Listen(*canvas, true);
    Click({50, 50});
    EXPECT_THAT(log, ElementsAre("Button:Window Button", "Window:Window Button"));

    // Without a parent, the event only reaches the object itself.
    button->SetParent(nullptr);
    log.clear();
    button->GetComponent<UIClickEvent>()->BubbleEvent("Alone", *button);
    EXPECT_THAT(log, ElementsAre("Button:Alone Button"));
}

TEST_F(Events, DragSendsEventsForItsStartAndEnd) {
    SceneObject* area = Picture("Area", canvas, {0, 0, 400, 300});
    Listen(*canvas, true);
    area->AddComponent<UIDragEvent>()->EventType = "List";
    // Only objects that handle drags can be dragged, such as those with this component.
    area->AddComponent<UIEventListener>();

    Drag({50, 50}, {150, 50});
    EXPECT_THAT(log, ElementsAre("Canvas:StartList Area", "Canvas:EndList Area"));
}

TEST_F(Events, ListenerHearsAllPointerInputUntilRemoved) {
    using engine::ui::EventKind;
    SceneObject* area = Picture("Area", canvas, {0, 0, 400, 300});
    std::vector<EventKind> kinds;
    const auto listener = area->AddComponent<UIEventListener>();
    listener->AddListener([&](EventKind kind, engine::ui::PointerData&) { kinds.push_back(kind); });

    Drag({50, 50}, {150, 50});
    // The number of moves doesn't matter.
    std::erase(kinds, EventKind::Move);
    EXPECT_THAT(kinds, ElementsAre(EventKind::Enter, EventKind::Down, EventKind::BeginDrag, EventKind::Drag,
                                   EventKind::Up, EventKind::Click, EventKind::EndDrag));

    listener->RemoveListener();
    kinds.clear();
    Click({50, 50});
    EXPECT_THAT(kinds, ElementsAre());
}

TEST_F(Events, DraggedSliderRaisesItsEventsInOrder) {
    SceneObject* track = Picture("Track", canvas, {100, 100, 200, 40});
    const auto slider = track->AddComponent<SliderEndDrag>();
    const auto write = [&](const char* what) {
        return [this, what](float value) { log.push_back(Format("{0} {1}", what, value)); };
    };
    // Without a handle, the slider doesn't follow the pointer, so all events have this value.
    slider->SetValue(0.5f);
    slider->sliderPointerEnterEvent += [&] { log.emplace_back("enter"); };
    slider->sliderPointerExitEvent += [&] { log.emplace_back("exit"); };
    slider->sliderPointerDownEvent += write("down");
    slider->sliderPointerUpEvent += write("up");
    slider->sliderStartDragEvent += write("start");
    slider->sliderEndDragEvent += write("end");

    // The drag ends to the right of the slider.
    Drag({150, 120}, {390, 120});
    app->RunFrame();
    EXPECT_THAT(log, ElementsAre("enter", "down 0.5", "exit", "start 0.5", "up 0.5", "end 0.5"));
    EXPECT_EQ(slider->State(), engine::ui::SelectionState::Selected);
}

TEST_F(Events, ToggleShowsHoverLookOnlyWhileOff) {
    SceneObject* box = Picture("Box", canvas, {0, 0, 100, 100});
    SceneObject *normal = Box("Normal", box, {}), *hover = Box("Hover", box, {}), *on = Box("On", box, {});
    hover->SetActive(false);
    on->SetActive(false);
    box->SetActive(false);
    box->AddComponent<UTriggerPointEnter>()->EventType = "PointEnter";
    box->AddComponent<UTriggerPointExit>()->EventType = "PointExit";
    const auto select = box->AddComponent<ToggleSelect>();
    select->toggle = box->AddComponent<engine::ui::Toggle>();
    select->normal = normal;
    select->hover = hover;
    select->selected = on;
    select->selectEventType = "Chosen";
    select->unSelectedEventType = "Left";
    box->SetActive(true);
    Listen(*canvas, false);
    const auto visibleLooks = [&] {
        Lines names;
        for (const SceneObject* look : {normal, hover, on}) {
            if (look->Active()) names.push_back(look->Name());
        }
        return names;
    };

    // Off: the look follows the pointer.
    input.MoveMouse({50, 50});
    app->RunFrame();
    EXPECT_THAT(visibleLooks(), ElementsAre("Hover"));
    input.MoveMouse({300, 50});
    app->RunFrame();
    EXPECT_THAT(visibleLooks(), ElementsAre("Normal"));

    // On: the pointer changes nothing until a click switches the toggle off.
    select->toggle->SetIsOn(true);
    input.MoveMouse({50, 50});
    app->RunFrame();
    EXPECT_THAT(visibleLooks(), ElementsAre("On"));
    Click({50, 50});
    EXPECT_THAT(visibleLooks(), ElementsAre("Normal"));
    EXPECT_THAT(log, ElementsAre("Canvas:Chosen Box", "Canvas:Left Box"));
}

TEST_F(Events, RedDotIsUpdatedWhenEnabledAndForEachMessage) {
    SceneObject *object = Box("Mail", canvas, {}), *dot = Box("Dot", object, {});
    object->SetActive(false);
    const auto mail = object->AddComponent<MailButton>();
    mail->ExtralDatas = {{&dot->Transform(), "redDot"}};

    // The first time, the button updates the dot twice: when it's created and when it's enabled.
    object->SetActive(true);
    EXPECT_FALSE(dot->Active());
    EXPECT_EQ(std::exchange(MailButton::asked, 0), 2);

    object->SetActive(false);
    object->SetActive(true);
    EXPECT_EQ(std::exchange(MailButton::asked, 0), 1);

    // Frames alone cause no update, but a message does.
    app->RunFrame();
    app->RunFrame();
    MessageBus::Get().Post("MailChanged", 5);
    EXPECT_EQ(std::exchange(MailButton::asked, 0), 1);

    // A removed button doesn't react any more.
    mail->Remove();
    app->RunFrame();
    MessageBus::Get().Post("MailChanged");
    EXPECT_EQ(MailButton::asked, 0);
}

TEST_F(Events, TextFieldHidesKeyboardOfTheDevice) {
    Picture("Field", canvas, {0, 0, 100, 50});
    const auto field = canvas->Find("Field")->AddComponent<FieldOnPhone>();
    ui::PointerData pointer;

    field->keys.open = true;
    field->OnPointerDown(pointer);
    EXPECT_FALSE(field->keys.open);

    field->keys.open = true;
    field->OnPointerClick(pointer);
    EXPECT_FALSE(field->keys.open);

    // The device can also open its keyboard without a press.
    field->keys.open = true;
    app->RunFrame();
    EXPECT_FALSE(field->keys.open);
    EXPECT_TRUE(field->Active());
}

TEST_F(Events, PanelFillsCorrectedSafeArea) {
    // `reported` is the safe area that the device reports, in pixels. `min` and `max` are the panel's
    // anchors, in fractions of the screen's size.
    struct Case {
        Vector2 screen;
        Rectangle reported;
        SafeArea::SimDevice sim;
        Vector2 min, max;
    };
    using Sim = SafeArea::SimDevice;
    const Case cases[] = {
        // AutoX: full height. The left edge moves by SafeFixLeft, and the right margin is SafeFixRight.
        {{2400, 1080}, {80, 20, 2320, 1060}, Sim::AutoX, {0.0177083f, 0}, {0.9921875f, 1}},
        // An area that begins at the left edge of the screen isn't corrected.
        {{2400, 1080}, {0, 108, 2400, 972}, Sim::AutoX, {0, 0.1f}, {1, 1}},
        // Auto: the area as reported.
        {{2400, 1080}, {240, 108, 2160, 972}, Sim::Auto, {0.1f, 0.1f}, {1, 1}},
        // PhoneType1: the fixed area SafeArea::NSA_Phone1.
        {{2436, 1125}, {132, 63, 2172, 1062}, Sim::PhoneType1, {0.054187194f, 0.056f}, {0.9458128f, 1}},
        // UserDefined: everything except SafeLength at the left edge, 160 of 2560.
        {{2560, 1440}, {100, 0, 2460, 1440}, Sim::UserDefined, {0.0625f, 0}, {1, 1}},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(ToText(each.sim));
        Settings::Get().width = static_cast<int>(each.screen.x);
        Settings::Get().height = static_cast<int>(each.screen.y);
        engine::ui::SetSafeArea(each.reported);
        SceneObject* object = Box("Panel", canvas, {});
        object->SetActive(false);
        const auto area = object->AddComponent<SafeArea>();
        area->Sim = each.sim;
        // These lengths are for a screen that is 2560 pixels wide.
        area->SafeFixLeft = 40;
        area->SafeFixRight = 20;
        area->SafeLength = 160;
        object->SetActive(true);

        const RectangleTransform& panel = *RectangleTransform::Of(*object);
        EXPECT_NEAR(panel.AnchorMin().x, each.min.x, 1e-6);
        EXPECT_NEAR(panel.AnchorMin().y, each.min.y, 1e-6);
        EXPECT_NEAR(panel.AnchorMax().x, each.max.x, 1e-6);
        EXPECT_NEAR(panel.AnchorMax().y, each.max.y, 1e-6);
    }
    engine::ui::SetSafeArea({});
}
