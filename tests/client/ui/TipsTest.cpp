#include "client/ui/Utils.h"
#include "client/ui/tips/Tips.h"
#include "client/ui/tips/TipsManager.h"
#include "client/ui/tips/TipsQueManager.h"
#include "engine/ui/widgets/Selectable.h"
#include "tests/client/ui/UiTest.h"

namespace Telvo::Zuzi::QEL::UI {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class ShowsTipWhenDestroyed : public engine::Component {
public:
    void OnDestroyed() override { Tips::ShowTips("The call is over"); }

    BOOST_DESCRIBE_CLASS(ShowsTipWhenDestroyed, (engine::Component), (), (), ())
};

class TipsTest : public UiTest {
protected:
    /// Returns the texts of all toasts, from the bottom of the screen to the top. Fails if two toasts touch.
    static Lines GetToastTexts() {
        std::map<float, std::pair<std::string, float>> toasts;
        for (const Tips* toast : Layer("Tips").GetComponentsBelow<Tips>()) {
            const auto& place = *engine::RectangleTransform::Of(toast->Owner());
            toasts[place.AnchoredPosition().y] = {
                toast->Owner().GetComponentBelow<engine::ui::Label>()->Text(), place.Size().y};
        }
        Lines texts;
        float end = 0;
        for (const auto& [bottom, toast] : toasts) {
            EXPECT_GT(bottom, end) << toast.first;
            end = bottom + toast.second;
            texts.push_back(toast.first);
        }
        return texts;
    }
    void WaitForToasts(size_t count) {
        ASSERT_TRUE(app->RunUntil([&] { return Layer("Tips").ChildCount() == count; }));
    }
    /// Shows the test's first toast, and waits until it's loaded. Later toasts appear at once.
    void ShowFirstToast(const std::string& text) {
        Tips::ShowTips(text);
        WaitForToasts(1);
    }
};

/// Fixture with an empty queue of toasts. `shown` gets the text of each toast when its turn has come.
class ToastQueueTest : public UiTest {
protected:
    void Enqueue(const std::string& text) {
        queue.Enqueue([this, text] { shown.push_back(text); });
    }

    Lines shown;
    TipsQueManager queue;
};

TEST_F(TipsTest, ToastsStandAboveEachOtherUntilTheyDisappear) {
    const std::string severalLines(300, 'w');
    Tips::ShowTips("first");
    Tips::ShowTips(severalLines);
    WaitForToasts(2);
    Tips::ShowPropTips("You get ", "coin.png", "10 coins");  // doesn't show the icon
    EXPECT_THAT(GetToastTexts(), ElementsAre("first", severalLines, "You get 10 coins"));

    const float screenWidth = engine::RectangleTransform::Of(Root().Owner())->Size().x;
    for (const Tips* toast : Layer("Tips").GetComponentsBelow<Tips>())
        EXPECT_LT(engine::RectangleTransform::Of(toast->Owner())->Size().x, screenWidth);

    // A toast is visible for 3 s.
    Run(4);
    EXPECT_THAT(GetToastTexts(), IsEmpty());
    EXPECT_THAT(log, IsEmpty());
}

TEST_F(TipsTest, RepeatedToastCoversTheEarlierOne) {
    ShowFirstToast("Saved");
    Tips::ShowTips("Copied");
    Tips::ShowTips("Saved");
    WaitForToasts(3);
    EXPECT_THAT(GetToastTexts(), ElementsAre("Saved", "Copied"));
}

TEST_F(TipsTest, ToastAfterTheEndOfTheUiIsIgnored) {
    ShowFirstToast("Calling");
    SceneObject* call = SceneObject::Create("Call");
    call->AddComponent<ShowsTipWhenDestroyed>();
    // Objects that survive scene loads are destroyed after the UI.
    call->SurviveSceneLoads();

    app.reset();
    EXPECT_THAT(log, IsEmpty());
}

TEST_F(ToastQueueTest, OneToastAppearsEveryHalfSecondEvenIfAnotherFails) {
    Enqueue("first");
    Enqueue("second");
    queue.Enqueue([] { throw std::runtime_error("no text"); });
    Enqueue("last");
    EXPECT_THAT(shown, ElementsAre("first"));
    Run(0.6);
    EXPECT_THAT(shown, ElementsAre("first", "second"));
    Run(1.1);
    EXPECT_THAT(shown, ElementsAre("first", "second", "last"));
}

TEST_F(ToastQueueTest, ClearedQueueShowsTheNextToastAtOnce) {
    for (const char* text : {"a", "b", "dropped"}) Enqueue(text);
    Run(0.6);
    queue.ClearQueue();
    Enqueue("next");
    EXPECT_THAT(shown, ElementsAre("a", "b", "next"));
}

TEST_F(ToastQueueTest, OnlyTheLastTenToastsWait) {
    for (int i = 0; i < 1000; ++i) Enqueue(std::to_string(i));
    // Toast 0 has appeared at once. The ten others take half a second each.
    Run(6);
    EXPECT_THAT(shown,
                ElementsAre("0", "990", "991", "992", "993", "994", "995", "996", "997", "998", "999"));
}

TEST_F(TipsTest, PlaceholderWithoutArgumentStaysInTheToast) {
    Utils::ShowTips("{0} of {1}", 3);
    WaitForToasts(1);
    Utils::ShowTips("{0} of {1}", 3, 5);
    WaitForToasts(2);
    EXPECT_THAT(GetToastTexts(), ElementsAre("3 of {1}", "3 of 5"));
}

TEST_F(TipsTest, HeadsetMessageStaysUntilItsButtonIsPressed) {
    const auto findPanel = [] { return engine::Scenes::Get().Find("MessageTipsPanel"); };
    TipsManager::Instance().ShowVRTips("Wear the strap");
    ASSERT_TRUE(app->RunUntil([&] { return findPanel() != nullptr; }));
    SceneObject &message = findPanel()->Child(0), &button = findPanel()->Child(1);
    EXPECT_EQ(message.GetComponentBelow<engine::ui::Label>()->Text(), "Wear the strap");

    // Unlike a toast, the message doesn't disappear by itself.
    Run(5);
    ASSERT_TRUE(findPanel());

    button.GetComponent<engine::ui::Button>()->Press();
    EXPECT_FALSE(findPanel());
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::UI
