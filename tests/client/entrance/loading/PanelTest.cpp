#include "client/entrance/loading/Utils.h"
#include "client/entrance/windows/VaskUI.h"
#include "tests/client/entrance/loading/LoadingTest.h"

namespace Telvo::Zuzi::QEL::Loading {
namespace {

using testing::HasSubstr;

class LoadingPanels : public LoadingTest {};

TEST_F(LoadingPanels, UpdateShowsSizeSpeedAndRemainingTime) {
    OpenUpdate();
    // On an upright screen, the panel has the least room.
    engine::Settings::Get().width = 720;
    engine::Settings::Get().height = 1280;
    const Ref<LoadingPanel> panel = Panel();
    EXPECT_TRUE(panel->IsDownloading());
    EXPECT_THAT(VisibleText(panel->_versionInfo), HasSubstr("当前版本为"));  // "current version"
    EXPECT_EQ(VisibleText(panel->hotFixProcessText), "");  // the remaining time is unknown yet

    // 20 percent of the 200 megabytes come in the first second, and 10 percent in the second one.
    service->Refresh(0.2f);
    Run(1.01);
    service->Refresh(0.3f);
    Run(1);
    service->Refresh(0.3f);
    EXPECT_THAT(VisibleText(panel->_hotFixLoadingText), HasSubstr("60MB</color>/200MB (30%) 速度20MB/S"));
    EXPECT_EQ(VisibleText(panel->hotFixProcessText), "预计剩余时间：小于1分钟");  // "less than 1 minute"

    // The version and the remaining time fit beside each other.
    const auto width = [](engine::ui::TextGraphic& text) {
        return text.MeasureSize(engine::ui::Axis::Horizontal).preferred;
    };
    EXPECT_LT(width(*panel->_versionInfo) + width(*panel->hotFixProcessText),
              engine::RectangleTransform::Of(panel->_loadingProcess->Owner())->Rect().width);
}

TEST_F(LoadingPanels, UpdateShowsANoticeAboutAFullDiskInFrontAndClosesAtOnce) {
    OpenUpdate();
    const Ref<LoadingPanel> panel = Panel();
    app->bus.Post("OnDiskFull");
    const auto notice = AwaitDialog();

    // Among the children of the same parent, the last one is in front.
    EXPECT_TRUE(panel->Owner().ActiveInHierarchy());
    EXPECT_EQ(notice->Owner().Parent(), panel->Owner().Parent());
    EXPECT_GT(notice->Owner().SiblingIndex(), panel->Owner().SiblingIndex());
    notice->confirmBtn->Press();
    EXPECT_FALSE(engine::Scenes::Get().FindFirst<UI::CommonRemindWindow>(/*withInactive=*/true));

    // The update closes at once. The user can walk half a second later.
    EXPECT_EQ(heard.back(), WalkingForbidden);
    service->Close();
    EXPECT_FALSE(panel);
    EXPECT_FALSE(service->IsLoading());
    Run(0.6);
    EXPECT_EQ(heard.back(), WalkingAllowed);
}

TEST_F(LoadingPanels, ShownProgressFollowsTheRealOneSmoothlyOrAtOnce) {
    OpenScreen();
    const Ref<LoadingPanel> panel = Panel();
    app->RunFrame();

    // In half a second, the bar covers 40 percent of the way from 0 to 0.5.
    panel->UpdateLoadingProcess(0.5f);
    app->RunFrame(0.5);
    EXPECT_FLOAT_EQ(panel->CurShowProgress(), 0.2f);

    // Near the end it's faster: in each frame, it covers half of the way, here from 0.2 to 0.8.
    panel->UpdateLoadingProcess(0.8f);
    app->RunFrame();
    EXPECT_FLOAT_EQ(panel->CurShowProgress(), 0.5f);
    EXPECT_EQ(VisibleText(panel->processText), "50%");

    constexpr bool AtOnce = true;
    panel->UpdateLoadingProcess(1, AtOnce);
    app->RunFrame();
    EXPECT_EQ(panel->CurShowProgress(), 1);
    EXPECT_EQ(VisibleText(panel->_loadingText), "加载完成");  // "loaded"
}

TEST_F(LoadingPanels, NoticeThatIsClosedWhileItLoadsNeverOpens) {
    OpenScreen();
    const auto showNotice = [](const char* title) { Utils::ShowNotice(*Panel(), title, "Text", "OK"); };
    showNotice("first");
    Utils::CloseNotice();
    showNotice("second");
    EXPECT_EQ(AwaitDialog()->title->Text(), "second");
    EXPECT_EQ(engine::Scenes::Get().FindAll<UI::CommonRemindWindow>().size(), 1u);
}

TEST_F(LoadingPanels, DialogButtonWithoutATextCanBePressed) {
    const std::string withoutText;
    bool isCancelled = false;
    const auto onCancel = [&] { isCancelled = true; };
    Utils::ShowTwoChooseWindow("Title", "Text", withoutText, onCancel, "OK", /*onConfirm=*/nullptr,
                               /*layer=*/-1, /*onCreate=*/nullptr);
    engine::ui::Button& button = *AwaitDialog()->cancelBtn;
    EXPECT_TRUE(button.Owner().ActiveInHierarchy());
    button.Press();
    EXPECT_TRUE(isCancelled);
}

TEST_F(LoadingPanels, CarouselOutsideTheUiIsDisabled) {
    // Only objects of the UI have a RectangleTransform.
    const auto carousel = engine::SceneObject::Create("Plain")->AddComponent<CarouseImage>();
    app->RunFrame();
    EXPECT_FALSE(carousel->Enabled());
    EXPECT_THAT(log, testing::Contains(HasSubstr("needs a RectangleTransform")));
}

class Carousel : public LoadingTest {
protected:
    Carousel() { OpenScreen(); }

    CarouseImage& Pictures() { return *Panel()->carouseImageNew; }
    void SwipeRight() { Swipe(90); }
    void SwipeLeft() { Swipe(-90); }
    /// Waits until the pictures have been loaded and the strip of pictures is ready.
    void AwaitPictures() {
        const auto strip = Pictures().Owner().Find("Pictures/1")->GetComponent<engine::ui::Image>();
        Until([&] { return strip->Sprite() != nullptr; });
        Run(0.4);
    }
    /// Returns the scroll position of the strip, from 0 to 1.
    float ScrollPosition() { return Pictures().GetComponent<engine::ui::ScrollView>()->HorizontalPosition(); }
    /// Returns the number of the picture in view, of four. Between the first and the second picture, that's
    /// between 1 and 2.
    float PictureInView() { return ScrollPosition() * 5; }

private:
    /// Moves a finger sideways over the pictures.
    void Swipe(float pixels) {
        engine::ui::PointerData pointer;
        pointer.position = {600, 300};
        Pictures().OnBeginDrag(pointer);
        pointer.position.x += pixels;
        Pictures().OnEndDrag(pointer);
    }
};

TEST_F(Carousel, PicturesChangeBySwipesAndByThemselves) {
    Pictures().OpenMainAssetLoading(/*count=*/4);
    Run(0.5);
    EXPECT_NEAR(PictureInView(), 1, 0.01);

    // Before the first picture comes the last one again.
    SwipeRight();
    Run(1.5);
    EXPECT_EQ(Pictures().CurImgIndex(), 4);
    EXPECT_NEAR(PictureInView(), 4, 0.01);
    SwipeLeft();
    Run(1.5);
    EXPECT_EQ(Pictures().CurImgIndex(), 1);
    EXPECT_NEAR(PictureInView(), 1, 0.01);

    // Without a swipe, the next picture comes after 4.5 seconds.
    Run(4.5);
    EXPECT_EQ(Pictures().CurImgIndex(), 2);
}

TEST_F(Carousel, PicturesStayForASecondBeforeOthersReplaceThem) {
    const auto firstPicture = [&] {
        return Pictures().Owner().Find("Pictures/1")->GetComponent<engine::ui::Image>()->Sprite();
    };
    Pictures().OpenMainAssetLoading(/*count=*/4);
    const auto old = firstPicture();
    EXPECT_TRUE(old);
    EXPECT_NEAR(PictureInView(), 1, 0.01);

    Pictures().OpenBigWorldLoading(/*count=*/4, /*texts=*/{});
    Run(0.7);
    EXPECT_EQ(firstPicture(), old);
    Run(0.4);
    Until([&] { return firstPicture() != old; });
    EXPECT_NEAR(PictureInView(), 1, 0.01);
}

TEST_F(Carousel, SinglePictureNeverMovesAndOfEightOnlyFourAreShown) {
    Pictures().OpenMainAssetLoading(/*count=*/1);
    Run(0.5);
    const float start = ScrollPosition();
    const auto movesWithin = [&](double seconds) {
        bool moves = false;
        for (const double end = app->clock.Time() + seconds; app->clock.Time() < end;) {
            app->RunFrame();
            moves = moves || std::abs(ScrollPosition() - start) > 0.01f;
        }
        return moves;
    };
    EXPECT_FALSE(movesWithin(/*seconds=*/6));
    SwipeLeft();
    EXPECT_FALSE(movesWithin(/*seconds=*/1.5));
    EXPECT_EQ(Pictures().CurImgIndex(), 1);

    Pictures().CloseLoading();
    Pictures().OpenBigWorldLoading(/*count=*/8, /*texts=*/{});
    AwaitPictures();
    EXPECT_NEAR(PictureInView(), 1, 0.01);
    SwipeRight();  // from the first picture to the last one
    EXPECT_EQ(Pictures().CurImgIndex(), 4);
}

TEST_F(Carousel, PicturesAppearAlthoughTheScreenWasHiddenWhileTheyLoaded) {
    Pictures().OpenPersonalSpaceLoading(/*count=*/4, /*texts=*/{"for the first picture"});
    Panel()->Owner().SetActive(false);
    Run(1);
    Panel()->Owner().SetActive(true);
    AwaitPictures();
    EXPECT_NEAR(PictureInView(), 1, 0.01);

    // The next picture comes after 4.5 seconds.
    Run(4.6);
    EXPECT_EQ(Pictures().CurImgIndex(), 2);
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::Loading
