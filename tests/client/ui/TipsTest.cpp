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
    static Lines Texts() {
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
};

TEST_F(TipsTest, ToastsStandAboveEachOtherAndDisappearByThemselves) {
    const std::string longText(300, 'w');
    Tips::ShowTips("one");
    Tips::ShowTips(longText);
    WaitForToasts(2);
    Tips::ShowPropTips("A", "icon", "B");

    // A toast with the same text as an earlier one covers it, so Texts() has "one" only once.
    Tips::ShowTips("one");
    EXPECT_THAT(Texts(), ElementsAre("one", longText, "AB"));

    // Even the long text fits on the screen.
    const auto& screen = *engine::RectangleTransform::Of(Root().Owner());
    for (const Tips* toast : Layer("Tips").GetComponentsBelow<Tips>())
        EXPECT_LT(engine::RectangleTransform::Of(toast->Owner())->Size().x, screen.Size().x);

    // The animation of a toast takes 3 s.
    Run(4);
    EXPECT_THAT(Texts(), IsEmpty());
    EXPECT_THAT(log, IsEmpty());
}

TEST_F(TipsTest, TipDuringShutdownIsIgnored) {
    // Load the template of the toasts, so that later ones appear at once.
    Tips::ShowTips("one");
    WaitForToasts(1);
    SceneObject* call = SceneObject::Create("Call");
    call->AddComponent<ShowsTipWhenDestroyed>();
    // SurviveSceneLoads() moves the object behind the UI root. So the object is destroyed after the UI root,
    // when its tip can't be shown any more.
    call->SurviveSceneLoads();

    app.reset();
    EXPECT_THAT(log, IsEmpty());
}

TEST_F(TipsTest, QueueShowsOneTipEveryHalfSecond) {
    Lines shown;
    const auto tip = [&](const std::string& text) { return [&shown, text] { shown.push_back(text); }; };
    TipsQueManager queue;
    for (const char* text : {"a", "b", "c"}) queue.Enqueue(tip(text));
    EXPECT_THAT(shown, ElementsAre("a"));
    Run(0.6);
    EXPECT_THAT(shown, ElementsAre("a", "b"));

    // Clearing the queue drops "c", and the next tip appears at once.
    queue.ClearQueue();
    queue.Enqueue(tip("d"));
    queue.Enqueue([] { throw std::runtime_error("no text"); });
    queue.Enqueue(tip("e"));
    EXPECT_THAT(shown, ElementsAre("a", "b", "d"));

    // The tip after "d" fails, but the one after that still appears.
    Run(1.2);
    EXPECT_THAT(shown, ElementsAre("a", "b", "d", "e"));
}

TEST_F(TipsTest, FullQueueDropsOldestTips) {
    Lines shown;
    TipsQueManager queue;
    for (int i = 0; i < 1000; ++i) queue.Enqueue([&] { shown.emplace_back("rings"); });
    queue.Enqueue([&] { shown.emplace_back("last"); });

    // Only the last ten tips are left. With one every half second, "last" appears after 5 s.
    Run(6);
    EXPECT_EQ(shown.back(), "last");
}

TEST_F(TipsTest, TipWithTooFewArgumentsKeepsThePlaceholder) {
    Utils::ShowTips("{0} of {1}", 3);
    Utils::ShowTips("{0} of {1}", 3, 5);

    // The second tip appears half a second after the first.
    Run(1);
    WaitForToasts(2);
    EXPECT_THAT(Texts(), testing::UnorderedElementsAre("3 of {1}", "3 of 5"));
}

TEST_F(TipsTest, HeadsetMessageStaysUntilItsButtonIsPressed) {
    const auto findPanel = [] { return engine::Scenes::Get().Find("MessageTipsPanel"); };
    TipsManager::Instance().ShowVRTips("Wear the strap");
    ASSERT_TRUE(app->RunUntil([&] { return findPanel() != nullptr; }));
    EXPECT_EQ(findPanel()->Child(0).GetComponentBelow<engine::ui::Label>()->Text(), "Wear the strap");

    // A toast would be gone after this time.
    Run(5);
    ASSERT_TRUE(findPanel());

    findPanel()->Child(1).GetComponent<engine::ui::Button>()->Press();
    EXPECT_FALSE(findPanel());
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::UI
