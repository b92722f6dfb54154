#include "client/entrance/loading/Utils.h"
#include "client/entrance/windows/VaskUI.h"
#include "tests/client/entrance/loading/LoadingTest.h"

namespace Telvo::Zuzi::QEL::Loading {
namespace {

using testing::HasSubstr;

class LoadingPanels : public LoadingTest {
protected:
    void OpenUpdateOfTwoHundredMegabytes() {
        EXPECT_TRUE(service->Open(LoadingMode::HotfixUpdate, 0, 200, nullptr));
        app->RunFrame(0);
        // Turn the screen upright, where the panel has the least room.
        engine::Settings::Get().width = 720;
        engine::Settings::Get().height = 1280;
    }
};

TEST_F(LoadingPanels, UpdateShowsSizeSpeedAndRemainingTime) {
    OpenUpdateOfTwoHundredMegabytes();
    const Ref<LoadingPanel> panel = Panel();
    EXPECT_TRUE(panel->IsDownloading());
    EXPECT_THAT(VisibleText(panel->_versionInfo), HasSubstr("当前版本为"));
    EXPECT_EQ(VisibleText(panel->hotFixProcessText), "");  // unknown yet

    // After a second with 10 percent of progress, the speed and the remaining time are known.
    service->Refresh(0.2f);
    Run(1.01);
    service->Refresh(0.3f);
    Run(1);
    service->Refresh(0.3f);
    EXPECT_THAT(VisibleText(panel->_hotFixLoadingText), HasSubstr("60MB</color>/200MB (30%) 速度20MB/S"));
    EXPECT_EQ(VisibleText(panel->hotFixProcessText), "预计剩余时间：小于1分钟");

    // Both texts fit beside each other.
    const auto width = [](engine::ui::TextGraphic& text) {
        return text.MeasureSize(engine::ui::Axis::Horizontal).preferred;
    };
    EXPECT_LT(width(*panel->_versionInfo) + width(*panel->hotFixProcessText),
              engine::RectangleTransform::Of(panel->_loadingProcess->Owner())->Rect().width);
}

TEST_F(LoadingPanels, FullDiskIsToldInFrontOfTheUpdate) {
    OpenUpdateOfTwoHundredMegabytes();
    const Ref<LoadingPanel> panel = Panel();
    app->bus.Post("OnDiskFull");
    const auto notice = AwaitDialog();
    EXPECT_TRUE(panel->Owner().ActiveInHierarchy());
    EXPECT_EQ(notice->Owner().Parent(), panel->Owner().Parent());
    EXPECT_GT(notice->Owner().SiblingIndex(), panel->Owner().SiblingIndex());
    notice->confirmBtn->Press();
    EXPECT_FALSE(engine::Scenes::Get().FindFirst<UI::CommonRemindWindow>(true));

    // An update closes at once. The user can walk again half a second later.
    service->Close();
    EXPECT_FALSE(panel);
    EXPECT_FALSE(service->IsLoading());
    Run(0.6);
    EXPECT_EQ(heard.back(), "ConferenceEnableAWSD");
}

TEST_F(LoadingPanels, ShownProgressMovesSmoothlyToTheRealOne) {
    OpenScreen();
    const Ref<LoadingPanel> panel = Panel();
    app->RunFrame();

    // Each second covers 80 percent of the distance, so half a second covers 0.2 of 0.5.
    panel->UpdateLoadingProcess(0.5f);
    app->RunFrame(0.5);
    EXPECT_FLOAT_EQ(panel->CurShowProgress(), 0.2f);

    // Above 0.7, each frame covers half of the distance.
    panel->UpdateLoadingProcess(0.8f);
    app->RunFrame();
    EXPECT_FLOAT_EQ(panel->CurShowProgress(), 0.5f);
    EXPECT_EQ(VisibleText(panel->processText), "50%");

    constexpr bool AtOnce = true;
    panel->UpdateLoadingProcess(1, AtOnce);
    app->RunFrame();
    EXPECT_EQ(VisibleText(panel->_loadingText), "加载完成");
}

TEST_F(LoadingPanels, NoticeThatIsClosedWhileItLoadsNeverOpens) {
    OpenScreen();
    Utils::ShowNotice(*Panel(), "空间不足", "", "");
    Utils::CloseNotice();
    Utils::ShowNotice(*Panel(), "另一个", "", "");
    EXPECT_EQ(AwaitDialog()->title->Text(), "另一个");
    EXPECT_EQ(engine::Scenes::Get().FindAll<UI::CommonRemindWindow>().size(), 1u);
}

TEST_F(LoadingPanels, DialogButtonWithoutATextCanBePressed) {
    bool chosen = false;
    Utils::ShowTwoChooseWindow(
        "标题", "内容", "", [&] { chosen = true; }, "好", nullptr, -1, nullptr);
    engine::ui::Button& button = *AwaitDialog()->cancelBtn;
    EXPECT_TRUE(button.Owner().ActiveInHierarchy());
    button.Press();
    EXPECT_TRUE(chosen);
}

TEST_F(LoadingPanels, ACarouselWithoutARectangleDoesNotEndTheClient) {
    engine::SceneObject::Create("Plain")->AddComponent<CarouseImage>();
    app->RunFrame();
}

class Carousel : public LoadingTest {
protected:
    Carousel() { OpenScreen(); }

    CarouseImage& Pictures() { return *Panel()->carouseImageNew; }
    void Swipe(float way) {
        engine::ui::PointerData pointer;
        pointer.position = {600, 300};
        Pictures().OnBeginDrag(pointer);
        pointer.position.x += way;
        Pictures().OnEndDrag(pointer);
        Run(1.5);
    }
    /// Waits until the pictures have been loaded and the strip of pictures is ready.
    void AwaitPictures() {
        const auto strip = Pictures().Owner().Find("Pictures/1")->GetComponent<engine::ui::Image>();
        Until([&] { return strip->Sprite() != nullptr; });
        Run(0.4);
    }
    /// Returns the strip's scroll position in pictures: 1 at the first one, 1.5 halfway to the second one.
    /// `pictures` is the number of pictures.
    float ScrollPosition(int pictures) {
        return Pictures().GetComponent<engine::ui::ScrollView>()->HorizontalPosition() *
               static_cast<float>(pictures + 1);
    }
};

TEST_F(Carousel, PicturesGoRoundBySwipesAndByThemselves) {
    Pictures().OpenMainAssetLoading(4);
    Run(0.5);
    EXPECT_NEAR(ScrollPosition(4), 1, 0.01);

    // A swipe to the right leads from the first picture back to the last one.
    Swipe(90);
    EXPECT_EQ(Pictures().CurImgIndex(), 4);
    EXPECT_NEAR(ScrollPosition(4), 4, 0.01);
    Swipe(-90);
    EXPECT_EQ(Pictures().CurImgIndex(), 1);
    EXPECT_NEAR(ScrollPosition(4), 1, 0.01);

    // Pictures change every 4.5 seconds. Swipe() has already taken 1.5 of them.
    Run(3.5);
    EXPECT_EQ(Pictures().CurImgIndex(), 2);
}

TEST_F(Carousel, PicturesStayForASecondBeforeOthersReplaceThem) {
    const auto shown = [&] {
        return Pictures().Owner().Find("Pictures/1")->GetComponent<engine::ui::Image>()->Sprite();
    };
    Pictures().OpenMainAssetLoading(4);
    const auto first = shown();
    EXPECT_TRUE(first);
    EXPECT_NEAR(ScrollPosition(4), 1, 0.01);

    Pictures().OpenBigWorldLoading(4, {"a"});
    Run(0.7);
    EXPECT_EQ(shown(), first);
    Run(0.4);
    Until([&] { return shown() != first; });
    EXPECT_NEAR(ScrollPosition(4), 1, 0.01);
}

TEST_F(Carousel, SinglePictureStaysAndOfEightOnlyFourAreShown) {
    Pictures().OpenMainAssetLoading(1);
    Run(6);
    Swipe(-90);
    EXPECT_EQ(Pictures().CurImgIndex(), 1);

    // A swipe to the right from the first picture leads to the last one.
    Pictures().CloseLoading();
    Pictures().OpenBigWorldLoading(8, {"a", "b", "c", "d"});
    AwaitPictures();
    Swipe(90);
    EXPECT_EQ(Pictures().CurImgIndex(), 4);
}

TEST_F(Carousel, PicturesAppearAfterAWindowHasHiddenTheScreen) {
    Pictures().OpenPersonalSpaceLoading(4, {"a"});
    Panel()->Owner().SetActive(false);
    Run(1);
    Panel()->Owner().SetActive(true);
    AwaitPictures();
    EXPECT_NEAR(ScrollPosition(4), 1, 0.01);

    // Pictures change every 4.5 seconds.
    Run(4.6);
    EXPECT_EQ(Pictures().CurImgIndex(), 2);
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::Loading
