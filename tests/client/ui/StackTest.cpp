#include "engine/ui/widgets/Image.h"
#include "tests/client/ui/UiTest.h"

namespace Telvo::Zuzi::QEL::UI {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

/// Opens its view again when the view is closed, or opens `other` instead. Gives up at the tenth time.
class ReopensWhenClosed : public engine::Component {
public:
    void OnDisabled() override {
        if (++closed < 10) UIManager::Instance()->Open(other ? other : &Owner());
    }
    int closed = 0;
    SceneObject* other = nullptr;

    BOOST_DESCRIBE_CLASS(ReopensWhenClosed, (engine::Component), (), (), ())
};

class StackTest : public UiTest {
protected:
    static void Open(BaseUI& view) { Root().Open(view); }
    static void Close(BaseUI& view) { Root().Close(view); }
};

TEST_F(StackTest, WindowHidesTheOneBelowUnlessItDefendsItself) {
    BaseUI &a = CreateView("A"), &b = CreateView("B"), &c = CreateView("C");
    // As high as the `attack` of the other windows, so they don't hide B.
    b.windowConf.defend = 1;

    Open(a);
    Open(b);
    Open(c);
    EXPECT_THAT(Shown("Windows"), ElementsAre("B", "C"));

    Close(c);
    Close(b);
    EXPECT_THAT(Shown("Windows"), ElementsAre("A"));
    // This flag stays false when a hidden window reappears.
    EXPECT_FALSE(a.windowConf.Show());
}

TEST_F(StackTest, WindowOpenedTwiceStaysOpenAfterFirstClose) {
    BaseUI &a = CreateView("A"), &b = CreateView("B");
    b.windowConf.defend = 1;
    Open(a);
    Open(b);
    Open(a);

    Close(b);
    EXPECT_THAT(Shown("Windows"), ElementsAre("A"));
    EXPECT_EQ(Root().GetUIWindowCount(), 2u);

    Close(a);
    EXPECT_THAT(Shown("Windows"), ElementsAre("A"));
}

TEST_F(StackTest, WindowsAreDrawnInOrderOfLayerAndThenOfOpening) {
    for (const auto& [name, layer] : {std::pair("five", 5), {"one", 1}, {"three", 3}, {"other one", 1}}) {
        BaseUI& view = CreateView(name);
        // With this `defend`, no window hides another one.
        view.windowConf = {.layer = layer, .defend = 1};
        Open(view);
    }

    EXPECT_THAT(Shown("Windows"), ElementsAre("one", "other one", "three", "five"));
}

TEST_F(StackTest, BackdropIsShownOnlyIfTopWindowWantsIt) {
    const auto backdrop = Layer("Windows").GetComponent<engine::ui::Image>();
    BaseUI &withBackdrop = CreateView("A"), &withoutBackdrop = CreateView("B");
    withoutBackdrop.hasModel = false;
    EXPECT_FALSE(backdrop->Enabled());

    Open(withBackdrop);
    EXPECT_TRUE(backdrop->Enabled());

    Open(withoutBackdrop);
    EXPECT_FALSE(backdrop->Enabled());

    Root().CloseAllUI();
    EXPECT_FALSE(backdrop->Enabled());
    EXPECT_THAT(Shown("Windows"), IsEmpty());
}

TEST_F(StackTest, ViewsDestroyedWithoutClosingAreSkipped) {
    for (const auto& [mode, layer] :
         {std::pair(UIMode::Window, "Windows"), {UIMode::Suspension, "Suspensions"}}) {
        BaseUI &a = CreateView("A", mode), &b = CreateView("B", mode), &c = CreateView("C", mode),
               &d = CreateView("D", mode);
        for (BaseUI* view : {&a, &b, &c, &d}) Open(*view);

        // Only A is left after this, so it appears again.
        d.Owner().Destroy();
        c.Owner().Destroy();
        Close(b);
        EXPECT_THAT(Shown(layer), ElementsAre("A"));

        // A new view hides it as usual.
        Open(CreateView("E", mode));
        EXPECT_THAT(Shown(layer), ElementsAre("E"));
    }
    EXPECT_THAT(log, IsEmpty());
}

TEST_F(StackTest, ClosingCurrentPanelOpensThePreviousOne) {
    BaseUI &a = CreateView("A", UIMode::Panel), &b = CreateView("B", UIMode::Panel),
           &c = CreateView("C", UIMode::Panel);
    for (BaseUI* view : {&a, &b, &c}) Open(*view);
    EXPECT_THAT(Shown("Panels"), ElementsAre("A", "B", "C"));
    a.Owner().SetActive(false);
    b.Owner().SetActive(false);

    // A isn't the current panel, so no other one opens.
    Close(a);
    EXPECT_THAT(Shown("Panels"), ElementsAre("C"));

    Close(c);
    EXPECT_THAT(Shown("Panels"), ElementsAre("B"));

    // Destroyed panels don't count as open.
    Open(CreateView("D", UIMode::Panel));
    Layer("Panels").Find("B")->Destroy();
    Layer("Panels").Find("D")->Destroy();
    EXPECT_EQ(Root().GetUIPanelCount(), 0u);
}

TEST_F(StackTest, OnlyTopFloatingViewIsShown) {
    BaseUI &a = CreateView("A", UIMode::Suspension), &b = CreateView("B", UIMode::Suspension),
           &c = CreateView("C", UIMode::Suspension);
    for (BaseUI* view : {&a, &b, &c}) Open(*view);

    Close(b);
    EXPECT_THAT(Shown("Suspensions"), ElementsAre("C"));

    // B wasn't on top when it was closed. Such a view keeps its place, and appears once it's on top.
    Close(c);
    EXPECT_THAT(Shown("Suspensions"), ElementsAre("B"));
}

TEST_F(StackTest, ViewReopenedWhileAllAreClosedStaysOpen) {
    // Each view opens itself again. It's closed only once, so this doesn't go on for ever.
    std::vector<ReopensWhenClosed*> views;
    for (const UIMode mode : {UIMode::Window, UIMode::Panel, UIMode::Suspension}) {
        BaseUI& view = CreateView("A", mode);
        Open(view);
        views.push_back(view.Owner().AddComponent<ReopensWhenClosed>().Get());
    }
    Root().CloseAllUI();
    for (const ReopensWhenClosed* view : views) EXPECT_EQ(view->closed, 1);

    // The top window is closed first, and opens the one below it.
    BaseUI &below = CreateView("Below"), &top = CreateView("Top");
    Open(below);
    Open(top);
    top.Owner().AddComponent<ReopensWhenClosed>()->other = &below.Owner();
    Root().CloseAllUI();
    EXPECT_THAT(Shown("Windows"), testing::Contains("Below"));
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::UI
