#include "engine/ui/widgets/Image.h"
#include "tests/client/ui/UiTest.h"

namespace Telvo::Zuzi::QEL::UI {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

/// Opens its view again when the view is closed, or opens `other` instead. Gives up at the tenth time.
class Stubborn : public engine::Component {
public:
    void OnDisabled() override {
        if (++closed < 10) UIManager::Instance()->Open(other ? other : &Owner());
    }
    int closed = 0;
    SceneObject* other = nullptr;

    BOOST_DESCRIBE_CLASS(Stubborn, (engine::Component), (), (), ())
};

class StackTest : public UiTest {
protected:
    static void Open(BaseUI& view) { Root().Open(view); }
    static void Close(BaseUI& view) { Root().Close(view); }
};

TEST_F(StackTest, AWindowHidesTheOneBelowUnlessThatOneDefendsItself) {
    BaseUI &a = CreateView("A"), &b = CreateView("B"), &c = CreateView("C");
    b.windowConf.defend = 1;
    Open(a);
    Open(b);
    Open(c);
    EXPECT_THAT(Shown("Windows"), ElementsAre("B", "C"));
    Close(c);
    Close(b);
    EXPECT_THAT(Shown("Windows"), ElementsAre("A"));
    EXPECT_FALSE(a.windowConf.Show());

    Open(b);
    Open(a);
    Close(b);
    EXPECT_THAT(Shown("Windows"), ElementsAre("A"));
    EXPECT_EQ(Root().GetUIWindowCount(), 2u);
    Close(a);
    EXPECT_THAT(Shown("Windows"), ElementsAre("A")) << "opened twice, so it comes back once";
}

TEST_F(StackTest, HigherWindowsDrawOverLowerOnesAndLaterOverEarlier) {
    for (const auto& [name, layer] : {std::pair("five", 5), {"one", 1}, {"three", 3}, {"other one", 1}}) {
        BaseUI& view = CreateView(name);
        view.windowConf = {.layer = layer, .defend = 1};
        Open(view);
    }
    EXPECT_THAT(Shown("Windows"), ElementsAre("one", "other one", "three", "five"));
}

TEST_F(StackTest, TheBackdropIsThereWhileTheTopWindowWantsIt) {
    const auto backdrop = Layer("Windows").GetComponent<engine::ui::Image>();
    BaseUI &a = CreateView("A"), &b = CreateView("B");
    b.hasModel = false;
    EXPECT_FALSE(backdrop->Enabled());
    Open(a);
    EXPECT_TRUE(backdrop->Enabled());
    Open(b);
    EXPECT_FALSE(backdrop->Enabled());
    Root().CloseAllUI();
    EXPECT_FALSE(backdrop->Enabled());
    EXPECT_THAT(Shown("Windows"), IsEmpty());
}

TEST_F(StackTest, WhoeverDestroysAViewLeavesTheOthersInOrder) {
    for (const auto& [mode, layer] :
         {std::pair(UIMode::Window, "Windows"), {UIMode::Suspension, "Suspensions"}}) {
        BaseUI &a = CreateView("A", mode), &b = CreateView("B", mode), &c = CreateView("C", mode),
               &d = CreateView("D", mode);
        for (BaseUI* view : {&a, &b, &c, &d}) Open(*view);
        d.Owner().Destroy();
        c.Owner().Destroy();
        Close(b);
        EXPECT_THAT(Shown(layer), ElementsAre("A"));
        Open(CreateView("E", mode));
        EXPECT_THAT(Shown(layer), ElementsAre("E"));
    }
    EXPECT_THAT(log, IsEmpty());
}

TEST_F(StackTest, GoingBackFromTheCurrentPanelOpensTheOneBefore) {
    BaseUI &a = CreateView("A", UIMode::Panel), &b = CreateView("B", UIMode::Panel),
           &c = CreateView("C", UIMode::Panel);
    for (BaseUI* view : {&a, &b, &c}) Open(*view);
    EXPECT_THAT(Shown("Panels"), ElementsAre("A", "B", "C"));
    a.Owner().SetActive(false);
    b.Owner().SetActive(false);
    Close(a);
    EXPECT_THAT(Shown("Panels"), ElementsAre("C")) << "it wasn't the current one";
    Close(c);
    EXPECT_THAT(Shown("Panels"), ElementsAre("B"));

    Open(CreateView("D", UIMode::Panel));
    Layer("Panels").Find("B")->Destroy();
    Layer("Panels").Find("D")->Destroy();
    EXPECT_EQ(Root().GetUIPanelCount(), 0u);
}

TEST_F(StackTest, OnlyTheTopFloatingViewIsSeen) {
    BaseUI &a = CreateView("A", UIMode::Suspension), &b = CreateView("B", UIMode::Suspension),
           &c = CreateView("C", UIMode::Suspension);
    for (BaseUI* view : {&a, &b, &c}) Open(*view);
    Close(b);
    EXPECT_THAT(Shown("Suspensions"), ElementsAre("C"));
    Close(c);
    EXPECT_THAT(Shown("Suspensions"), ElementsAre("B")) << "it kept its place";
}

TEST_F(StackTest, WhatOpensAgainWhileAllAreClosedStays) {
    std::vector<Stubborn*> views;
    for (const UIMode mode : {UIMode::Window, UIMode::Panel, UIMode::Suspension}) {
        BaseUI& view = CreateView("A", mode);
        Open(view);
        views.push_back(view.Owner().AddComponent<Stubborn>().Get());
    }
    Root().CloseAllUI();
    for (const Stubborn* view : views) EXPECT_EQ(view->closed, 1);

    BaseUI &below = CreateView("Below"), &top = CreateView("Top");
    Open(below);
    Open(top);
    top.Owner().AddComponent<Stubborn>()->other = &below.Owner();
    Root().CloseAllUI();
    EXPECT_THAT(Shown("Windows"), testing::Contains("Below"));
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::UI
