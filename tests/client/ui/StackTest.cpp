#include "engine/ui/widgets/Image.h"
#include "tests/client/ui/UiTest.h"

namespace Telvo::Zuzi::QEL::UI {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

/// Opens the view `next` when its own view is closed. Gives up at the tenth time.
class OpensViewWhenClosed : public engine::Component {
public:
    void OnDisabled() override {
        if (++timesClosed < 10) UIManager::Instance()->Open(next);
    }
    SceneObject* next = nullptr;
    int timesClosed = 0;

    BOOST_DESCRIBE_CLASS(OpensViewWhenClosed, (engine::Component), (), (), ())
};

class StackTest : public UiTest {
protected:
    static void Open(BaseUI& view) { Root().Open(view); }
    static void Close(BaseUI& view) { Root().Close(view); }
    /// Creates a window that stays visible when another one opens above it.
    static BaseUI& CreateDefendedWindow(const std::string& name) {
        BaseUI& window = CreateView(name);
        window.windowConf.defend = 1;
        return window;
    }
};

TEST_F(StackTest, NewWindowHidesTheOneBelowUnlessThatIsDefended) {
    BaseUI &plain = CreateView("Plain"), &defended = CreateDefendedWindow("Defended"),
           &top = CreateView("Top");
    for (BaseUI* window : {&plain, &defended, &top}) Open(*window);
    EXPECT_THAT(VisibleViews("Windows"), ElementsAre("Defended", "Top"));

    Close(top);
    Close(defended);
    EXPECT_THAT(VisibleViews("Windows"), ElementsAre("Plain"));
    EXPECT_FALSE(plain.windowConf.Show());  // this flag stays false when a hidden window reappears
}

TEST_F(StackTest, WindowOpenedTwiceMustBeClosedTwice) {
    BaseUI &twice = CreateView("Twice"), &between = CreateDefendedWindow("Between");
    Open(twice);
    Open(between);
    Open(twice);
    EXPECT_THAT(VisibleViews("Windows"), ElementsAre("Between", "Twice"));

    Close(between);
    EXPECT_THAT(VisibleViews("Windows"), ElementsAre("Twice"));
    EXPECT_EQ(Root().GetUIWindowCount(), 2u);

    Close(twice);
    EXPECT_THAT(VisibleViews("Windows"), ElementsAre("Twice"));
    Close(twice);
    EXPECT_THAT(VisibleViews("Windows"), IsEmpty());
}

TEST_F(StackTest, WindowsAreDrawnInOrderOfLayerAndThenOfOpening) {
    for (const auto& [name, layer] :
         {std::pair("layer 5", 5), {"layer 1", 1}, {"layer 3", 3}, {"layer 1, opened later", 1}}) {
        BaseUI& window = CreateDefendedWindow(name);
        window.windowConf.layer = layer;
        Open(window);
    }

    EXPECT_THAT(VisibleViews("Windows"),
                ElementsAre("layer 1", "layer 1, opened later", "layer 3", "layer 5"));
}

TEST_F(StackTest, BackdropIsShownOnlyIfTopWindowWantsIt) {
    const auto backdrop = Layer("Windows").GetComponent<engine::ui::Image>();
    BaseUI &withBackdrop = CreateView("With"), &withoutBackdrop = CreateView("Without");
    withoutBackdrop.hasModel = false;  // despite its name, this is about the backdrop
    EXPECT_FALSE(backdrop->Enabled());

    Open(withBackdrop);
    EXPECT_TRUE(backdrop->Enabled());

    Open(withoutBackdrop);
    EXPECT_FALSE(backdrop->Enabled());

    Root().CloseAllUI();
    EXPECT_FALSE(backdrop->Enabled());
    EXPECT_THAT(VisibleViews("Windows"), IsEmpty());
}

TEST_F(StackTest, ClosingViewShowsTheOneBelowEvenIfOthersWereDestroyed) {
    for (const auto& [mode, layer] :
         {std::pair(UIMode::Window, "Windows"), {UIMode::Suspension, "Suspensions"}}) {
        BaseUI &bottom = CreateView("Bottom", mode), &closed = CreateView("Closed", mode),
               &destroyed = CreateView("Destroyed", mode), &destroyedTop = CreateView("Destroyed top", mode);
        for (BaseUI* view : {&bottom, &closed, &destroyed, &destroyedTop}) Open(*view);

        destroyedTop.Owner().Destroy();
        destroyed.Owner().Destroy();
        Close(closed);
        EXPECT_THAT(VisibleViews(layer), ElementsAre("Bottom"));

        // A new view hides the one below as usual.
        Open(CreateView("New", mode));
        EXPECT_THAT(VisibleViews(layer), ElementsAre("New"));
    }
    EXPECT_THAT(log, IsEmpty());
}

TEST_F(StackTest, ClosingLastPanelOpensThePreviousOneThatStillExists) {
    BaseUI &first = CreateView("First", UIMode::Panel), &second = CreateView("Second", UIMode::Panel),
           &destroyed = CreateView("Destroyed", UIMode::Panel), &last = CreateView("Last", UIMode::Panel);
    for (BaseUI* panel : {&first, &second, &destroyed, &last}) Open(*panel);
    EXPECT_THAT(VisibleViews("Panels"), ElementsAre("First", "Second", "Destroyed", "Last"));
    destroyed.Owner().Destroy();
    EXPECT_EQ(Root().GetUIPanelCount(), 3u);

    // Hide the first two, to see which one opens again.
    first.Owner().SetActive(false);
    second.Owner().SetActive(false);
    Close(first);
    EXPECT_THAT(VisibleViews("Panels"), ElementsAre("Last"));
    Close(last);
    EXPECT_THAT(VisibleViews("Panels"), ElementsAre("Second"));
}

TEST_F(StackTest, FloatingViewThatIsClosedWhileCoveredAppearsOnceItIsOnTop) {
    BaseUI &bottom = CreateView("Bottom", UIMode::Suspension),
           &covered = CreateView("Covered", UIMode::Suspension), &top = CreateView("Top", UIMode::Suspension);
    for (BaseUI* view : {&bottom, &covered, &top}) Open(*view);
    EXPECT_THAT(VisibleViews("Suspensions"), ElementsAre("Top"));

    Close(covered);
    EXPECT_THAT(VisibleViews("Suspensions"), ElementsAre("Top"));

    Close(top);
    EXPECT_THAT(VisibleViews("Suspensions"), ElementsAre("Covered"));
}

TEST_F(StackTest, CloseAllUIClosesEachViewOnceEvenIfItOpensAgain) {
    std::vector<OpensViewWhenClosed*> openers;
    for (const UIMode mode : {UIMode::Window, UIMode::Panel, UIMode::Suspension}) {
        BaseUI& view = CreateView("View", mode);
        Open(view);
        openers.push_back(view.Owner().AddComponent<OpensViewWhenClosed>().Get());
        openers.back()->next = &view.Owner();
    }

    Root().CloseAllUI();
    for (const OpensViewWhenClosed* opener : openers) EXPECT_EQ(opener->timesClosed, 1);
}

TEST_F(StackTest, WindowThatOpensDuringCloseAllUIStaysOpen) {
    // The windows are closed from top to bottom. The top one opens the other one again.
    BaseUI &bottom = CreateView("Bottom"), &top = CreateView("Top");
    Open(bottom);
    Open(top);
    top.Owner().AddComponent<OpensViewWhenClosed>()->next = &bottom.Owner();

    Root().CloseAllUI();
    EXPECT_THAT(VisibleViews("Windows"), ElementsAre("Bottom"));
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::UI
