#include "client/entrance/loading/Utils.h"
#include "client/entrance/windows/VaskUI.h"
#include "tests/client/entrance/loading/LoadingTest.h"

namespace Telvo::Zuzi::QEL::Loading {
namespace {

using testing::HasSubstr;

class LoadingPanels : public LoadingTest {};

TEST_F(LoadingPanels, AnUpdateTellsSizeSpeedAndTime) {
    EXPECT_TRUE(service->Open(LoadingMode::HotfixUpdate, 0, 200, nullptr));
    app->RunFrame(0);
    // Turn the screen upright, where the panel has the least room.
    engine::Settings::Get().width = 720;
    engine::Settings::Get().height = 1280;
    const Ref<LoadingPanel> panel = Panel();
    EXPECT_TRUE(panel->IsDownloading());
    EXPECT_THAT(Shown(panel->_versionInfo), HasSubstr("当前版本为"));
    EXPECT_EQ(Shown(panel->hotFixProcessText), "") << "nobody knows yet";
    service->Refresh(0.2f);
    Run(1.01);
    service->Refresh(0.3f);
    Run(1);
    service->Refresh(0.3f);
    EXPECT_THAT(Shown(panel->_hotFixLoadingText), HasSubstr("60MB</color>/200MB (30%) 速度20MB/S"));
    EXPECT_EQ(Shown(panel->hotFixProcessText), "预计剩余时间：小于1分钟");
    const auto width = [](engine::ui::TextGraphic& text) {
        return text.MeasureSize(engine::ui::Axis::Horizontal).preferred;
    };
    EXPECT_LT(width(*panel->_versionInfo) + width(*panel->hotFixProcessText),
              engine::RectangleTransform::Of(panel->_loadingProcess->Owner())->Rect().width);

    app->bus.Post("OnDiskFull");
    const auto notice = Dialog();
    EXPECT_TRUE(panel->Owner().ActiveInHierarchy());
    EXPECT_EQ(notice->Owner().Parent(), panel->Owner().Parent());
    EXPECT_GT(notice->Owner().SiblingIndex(), panel->Owner().SiblingIndex()) << "the panel covers it";
    notice->confirmBtn->Press();
    EXPECT_FALSE(engine::Scenes::Get().FindFirst<UI::CommonRemindWindow>(true));

    service->Close();
    EXPECT_FALSE(panel);
    EXPECT_FALSE(service->IsLoading());
    Run(0.6);
    EXPECT_EQ(heard.back(), "ConferenceEnableAWSD");
}

TEST_F(LoadingPanels, TheShownProgressRunsAfterTheRealOne) {
    Enter();
    const Ref<LoadingPanel> panel = Panel();
    app->RunFrame();
    panel->UpdateLoadingProcess(0.5f);
    app->RunFrame(0.5);
    EXPECT_FLOAT_EQ(panel->CurShowProgress(), 0.2f);
    panel->UpdateLoadingProcess(0.8f);
    app->RunFrame();
    EXPECT_FLOAT_EQ(panel->CurShowProgress(), 0.5f);
    EXPECT_EQ(Shown(panel->processText), "50%");
    panel->UpdateLoadingProcess(1, true);
    app->RunFrame();
    EXPECT_EQ(Shown(panel->_loadingText), "加载完成");
}

TEST_F(LoadingPanels, ANoticeThatIsClosedBeforeItsTemplateComesNeverOpens) {
    Enter();
    Utils::ShowNotice(*Panel(), "空间不足", "", "");
    Utils::CloseNotice();
    Utils::ShowNotice(*Panel(), "另一个", "", "");
    EXPECT_EQ(Dialog()->title->Text(), "另一个");
    EXPECT_EQ(engine::Scenes::Get().FindAll<UI::CommonRemindWindow>().size(), 1u);
}

TEST_F(LoadingPanels, AChoiceNeedsNoText) {
    bool chosen = false;
    Utils::ShowTwoChooseWindow(
        "标题", "内容", "", [&] { chosen = true; }, "好", nullptr, -1, nullptr);
    engine::ui::Button& button = *Dialog()->cancelBtn;
    EXPECT_TRUE(button.Owner().ActiveInHierarchy());
    button.Press();
    EXPECT_TRUE(chosen);
}

class Carousel : public LoadingTest {
protected:
    Carousel() { Enter(); }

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
    void UntilReady() {
        const auto strip = Pictures().Owner().Find("Pictures/1")->GetComponent<engine::ui::Image>();
        Until([&] { return strip->Sprite() != nullptr; });
        Run(0.4);
    }
    /// Returns the strip's scroll position in pictures: 1 at the first one, 1.5 halfway to the second one.
    /// `pictures` is the number of pictures.
    float Place(int pictures) {
        return Pictures().GetComponent<engine::ui::ScrollView>()->HorizontalPosition() *
               static_cast<float>(pictures + 1);
    }
};

TEST_F(Carousel, GoesRoundByItselfAndBySwipes) {
    Pictures().OpenMainAssetLoading(4);
    Run(0.5);
    EXPECT_NEAR(Place(4), 1, 0.01);
    Swipe(90);
    EXPECT_EQ(Pictures().CurImgIndex(), 4);
    EXPECT_NEAR(Place(4), 4, 0.01);
    Swipe(-90);
    EXPECT_EQ(Pictures().CurImgIndex(), 1);
    EXPECT_NEAR(Place(4), 1, 0.01);
    Run(3.5);
    EXPECT_EQ(Pictures().CurImgIndex(), 2);
}

TEST_F(Carousel, PicturesComeWithThePageAndDontFlicker) {
    const auto shown = [&] {
        return Pictures().Owner().Find("Pictures/1")->GetComponent<engine::ui::Image>()->Sprite();
    };
    Pictures().OpenMainAssetLoading(4);
    const auto first = shown();
    EXPECT_TRUE(first);
    EXPECT_NEAR(Place(4), 1, 0.01);
    Pictures().OpenBigWorldLoading(4, {"a"});
    Run(0.7);
    EXPECT_EQ(shown(), first) << "others follow too soon";
    Run(0.4);
    Until([&] { return shown() != first; });
    EXPECT_NEAR(Place(4), 1, 0.01);
}

TEST_F(Carousel, OnePictureStaysAndOfManyFourCount) {
    Pictures().OpenMainAssetLoading(1);
    Run(6);
    Swipe(-90);
    EXPECT_EQ(Pictures().CurImgIndex(), 1);
    Pictures().CloseLoading();
    Pictures().OpenBigWorldLoading(8, {"a", "b", "c", "d"});
    UntilReady();
    Swipe(90);
    EXPECT_EQ(Pictures().CurImgIndex(), 4);
}

TEST_F(Carousel, ComesAlsoWhenAWindowHidItMeanwhile) {
    Pictures().OpenPersonalSpaceLoading(4, {"a"});
    Panel()->Owner().SetActive(false);
    Run(1);
    Panel()->Owner().SetActive(true);
    UntilReady();
    EXPECT_NEAR(Place(4), 1, 0.01);
    Run(4.6);
    EXPECT_EQ(Pictures().CurImgIndex(), 2);
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::Loading
