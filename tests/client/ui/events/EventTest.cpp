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

/// Writes a line to `events` for each event that reaches its object, such as "Window gets OpenShop from
/// Button".
class EventRecorder : public Component, public IUIEventListener {
public:
    Lines* events = nullptr;
    bool passesOn = true;

    bool OnUIEventListener(const std::string& event, SceneObject& from) override {
        events->push_back(Owner().Name() + " gets " + event + " from " + from.Name());
        return passesOn;
    }
};

class Events : public UiStage {
protected:
    /// The next two functions record the events that reach an object. After that, the events go on to the
    /// object's parent, or end here.
    void RecordAndPassOn(SceneObject& object) { Record(object, /*passesOn=*/true); }
    void RecordAndStop(SceneObject& object) { Record(object, /*passesOn=*/false); }
    /// Creates a visible rectangle, which pointers can hit.
    SceneObject* AddPicture(const std::string& name, SceneObject* parent, const Rectangle& place) {
        SceneObject* object = Box(name, parent, place);
        object->AddComponent<Image>();
        return object;
    }

    /// Adds a toggle that is off. It has an object for each of its looks: "Normal", "Hover" and "On".
    ToggleSelect& AddToggle(const Rectangle& place) {
        SceneObject* object = AddPicture("Toggle", canvas, place);
        object->SetActive(false);
        object->AddComponent<UTriggerPointEnter>()->EventType = "PointEnter";
        object->AddComponent<UTriggerPointExit>()->EventType = "PointExit";
        const auto select = object->AddComponent<ToggleSelect>();
        select->toggle = object->AddComponent<engine::ui::Toggle>();
        select->normal = Box("Normal", object, {});
        select->hover = Box("Hover", object, {});
        select->selected = Box("On", object, {});
        select->hover->SetActive(false);
        select->selected->SetActive(false);
        select->selectEventType = "TurnedOn";
        select->unSelectedEventType = "TurnedOff";
        object->SetActive(true);
        return *select;
    }
    static Lines VisibleLooks(const ToggleSelect& select) {
        Lines names;
        for (const auto& look : {select.normal, select.hover, select.selected}) {
            if (look->Active()) names.push_back(look->Name());
        }
        return names;
    }
    void MovePointer(Vector2 position) {
        input.MoveMouse(position);
        app->RunFrame();
    }

    Lines events;

private:
    void Record(SceneObject& object, bool passesOn) {
        const auto recorder = object.AddComponent<EventRecorder>();
        recorder->events = &events;
        recorder->passesOn = passesOn;
    }
};

/// A button whose red dot is visible while there is mail. It updates the dot when the message "MailChanged"
/// is posted.
class MailButton : public RedBtnBase {
public:
    bool hasMail = false;
    /// How often the button has updated the dot. TakeUpdates() resets this.
    static inline int updates = 0;
    static int TakeUpdates() { return std::exchange(updates, 0); }

    void SetMsgStr() override { _redMsgStr = "MailChanged"; }
    void SetNew() override {
        ++updates;
        _redDot->SetActive(hasMail);
    }
};

/// A text field on a phone, which has an on-screen keyboard of its own.
class FieldOnPhone : public InputFieldHideVirtualKeyboard {
public:
    struct PhoneKeyboard : engine::ui::SystemKeyboard {
        void Hide() override { isOpen = false; }
        bool isOpen = false;
    };
    mutable PhoneKeyboard phoneKeyboard;
    engine::ui::SystemKeyboard* Keyboard() const override {
        return phoneKeyboard.isOpen ? &phoneKeyboard : nullptr;
    }
};

}  // namespace

TEST_F(Events, EventBubblesUpToFirstListenerThatStopsIt) {
    SceneObject* window = Box("Window", canvas, {0, 0, 400, 300});
    SceneObject* row = Box("Row", window, {0, 0, 200, 100});  // has no listener
    SceneObject* button = AddPicture("Button", row, {0, 0, 100, 100});
    button->AddComponent<UIClickEvent>()->EventType = "OpenShop";
    RecordAndPassOn(*button);
    RecordAndStop(*window);
    RecordAndPassOn(*canvas);

    Click({50, 50});
    EXPECT_THAT(events, ElementsAre("Button gets OpenShop from Button", "Window gets OpenShop from Button"));
}

TEST_F(Events, EventOfObjectWithoutParentReachesThatObject) {
    SceneObject* button = Box("Button", nullptr, {});
    RecordAndPassOn(*button);
    button->AddComponent<UIClickEvent>()->BubbleEvent("OpenShop", *button);
    EXPECT_THAT(events, ElementsAre("Button gets OpenShop from Button"));
}

TEST_F(Events, DragSendsEventsForItsStartAndEnd) {
    SceneObject* area = AddPicture("Area", canvas, {0, 0, 400, 300});
    area->AddComponent<UIDragEvent>()->EventType = "List";
    area->AddComponent<UIEventListener>();  // makes the area draggable
    RecordAndPassOn(*canvas);

    Drag({50, 50}, {150, 50});
    EXPECT_THAT(events, ElementsAre("Canvas gets StartList from Area", "Canvas gets EndList from Area"));
}

TEST_F(Events, ListenerGetsAllPointerEventsUntilRemoved) {
    using engine::ui::EventKind;
    const auto listener = AddPicture("Area", canvas, {0, 0, 400, 300})->AddComponent<UIEventListener>();
    std::vector<EventKind> kinds;
    listener->AddListener([&](EventKind kind, engine::ui::PointerData&) { kinds.push_back(kind); });

    Drag({50, 50}, {150, 50});
    std::erase(kinds, EventKind::Move);  // the number of moves doesn't matter
    EXPECT_THAT(kinds, ElementsAre(EventKind::Enter, EventKind::Down, EventKind::BeginDrag, EventKind::Drag,
                                   EventKind::Up, EventKind::Click, EventKind::EndDrag));

    listener->RemoveListener();
    kinds.clear();
    Click({50, 50});
    EXPECT_THAT(kinds, ElementsAre());
}

TEST_F(Events, DraggedSliderRaisesItsEventsInOrder) {
    const auto slider = AddPicture("Slider", canvas, {100, 100, 200, 40})->AddComponent<SliderEndDrag>();
    slider->SetValue(0.5f);
    const auto record = [&](const char* event) {
        return [this, event](float value) { events.push_back(Format("{0} at {1}", event, value)); };
    };
    slider->sliderPointerEnterEvent += [&] { events.emplace_back("enter"); };
    slider->sliderPointerExitEvent += [&] { events.emplace_back("exit"); };
    slider->sliderPointerDownEvent += record("down");
    slider->sliderPointerUpEvent += record("up");
    slider->sliderStartDragEvent += record("start");
    slider->sliderEndDragEvent += record("end");

    // Drag from the slider to a point beside it. The value stays the same, since the slider has no handle.
    Drag({150, 120}, {390, 120});
    app->RunFrame();
    EXPECT_THAT(events,
                ElementsAre("enter", "down at 0.5", "exit", "start at 0.5", "up at 0.5", "end at 0.5"));
    EXPECT_EQ(slider->State(), engine::ui::SelectionState::Selected);
}

TEST_F(Events, ToggleShowsHoverLookOnlyWhileOff) {
    constexpr Vector2 OnToggle{50, 50}, BesideToggle{300, 50};
    ToggleSelect& select = AddToggle({0, 0, 100, 100});
    RecordAndStop(*canvas);

    MovePointer(OnToggle);
    EXPECT_THAT(VisibleLooks(select), ElementsAre("Hover"));
    MovePointer(BesideToggle);
    EXPECT_THAT(VisibleLooks(select), ElementsAre("Normal"));

    select.toggle->SetIsOn(true);
    MovePointer(OnToggle);
    EXPECT_THAT(VisibleLooks(select), ElementsAre("On"));

    // The click switches the toggle off.
    Click(OnToggle);
    EXPECT_THAT(VisibleLooks(select), ElementsAre("Normal"));
    EXPECT_THAT(events, ElementsAre("Canvas gets TurnedOn from Toggle", "Canvas gets TurnedOff from Toggle"));
}

TEST_F(Events, RedDotIsUpdatedWhenEnabledAndForEachMessage) {
    SceneObject *object = Box("Mail", canvas, {}), *dot = Box("Dot", object, {});
    object->SetActive(false);
    const auto button = object->AddComponent<MailButton>();
    button->ExtralDatas = {{&dot->Transform(), "redDot"}};

    object->SetActive(true);
    EXPECT_EQ(MailButton::TakeUpdates(), 2);  // one when it's created, one when it's enabled
    EXPECT_FALSE(dot->Active());

    object->SetActive(false);
    object->SetActive(true);
    EXPECT_EQ(MailButton::TakeUpdates(), 1);

    app->RunFrame();
    app->RunFrame();
    EXPECT_EQ(MailButton::TakeUpdates(), 0);

    button->hasMail = true;
    MessageBus::Get().Post("MailChanged", /*payload=*/5);
    EXPECT_EQ(MailButton::TakeUpdates(), 1);
    EXPECT_TRUE(dot->Active());

    button->Remove();
    app->RunFrame();
    MessageBus::Get().Post("MailChanged");
    EXPECT_EQ(MailButton::TakeUpdates(), 0);
}

TEST_F(Events, TextFieldHidesKeyboardOfThePhone) {
    const auto field = AddPicture("Field", canvas, {0, 0, 100, 50})->AddComponent<FieldOnPhone>();
    ui::PointerData pointer;

    // The phone can open its keyboard for a press, for a click, and at any other time.
    field->phoneKeyboard.isOpen = true;
    field->OnPointerDown(pointer);
    EXPECT_FALSE(field->phoneKeyboard.isOpen);

    field->phoneKeyboard.isOpen = true;
    field->OnPointerClick(pointer);
    EXPECT_FALSE(field->phoneKeyboard.isOpen);

    field->phoneKeyboard.isOpen = true;
    app->RunFrame();
    EXPECT_FALSE(field->phoneKeyboard.isOpen);
    EXPECT_TRUE(field->Active());  // hardware keys still type into the field
}

TEST_F(Events, PanelFillsCorrectedSafeArea) {
    // All sizes are in pixels. `reported`: the safe area that the device reports.
    using Sim = SafeArea::SimDevice;
    struct Case {
        Sim correction;
        Rectangle reported, panel;
        Vector2 screen = {1280, 720};
    };
    const Case cases[] = {
        // Full height, 20 pixels more at the left edge, and a margin of 64 pixels at the right one.
        {Sim::AutoX, {84, 20, 1176, 680}, {64, 0, 1152, 720}},
        // An area that begins at the left edge of the screen isn't corrected.
        {Sim::AutoX, {0, 72, 1280, 576}, {0, 72, 1280, 576}},
        // No correction.
        {Sim::Auto, {128, 72, 1024, 576}, {128, 72, 1024, 576}},
        // The fixed area SafeArea::NSA_Phone1.
        {Sim::PhoneType1, {100, 0, 2236, 1125}, {132, 63, 2172, 1062}, {2436, 1125}},
        // Everything except 80 pixels at the left edge.
        {Sim::UserDefined, {50, 0, 1180, 720}, {80, 0, 1200, 720}},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(ToText(each.correction));
        Settings::Get().width = static_cast<int>(each.screen.x);
        Settings::Get().height = static_cast<int>(each.screen.y);
        engine::ui::SetSafeArea(each.reported);
        SceneObject* object = Box("Panel", canvas, {});
        object->SetActive(false);
        const auto area = object->AddComponent<SafeArea>();
        area->Sim = each.correction;
        // These lengths are for a screen of twice the width, 2560 pixels.
        area->SafeFixLeft = 2 * 20;
        area->SafeFixRight = 2 * 64;
        area->SafeLength = 2 * 80;
        object->SetActive(true);

        const RectangleTransform& panel = *RectangleTransform::Of(*object);
        EXPECT_NEAR(panel.AnchorMin().x * each.screen.x, each.panel.x, 0.002);
        EXPECT_NEAR(panel.AnchorMin().y * each.screen.y, each.panel.y, 0.002);
        EXPECT_NEAR(panel.AnchorMax().x * each.screen.x, each.panel.Right(), 0.002);
        EXPECT_NEAR(panel.AnchorMax().y * each.screen.y, each.panel.Top(), 0.002);
    }
    engine::ui::SetSafeArea({});
}
