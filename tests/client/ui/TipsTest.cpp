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

/// Shows a tip when it's destroyed.
class Farewell : public engine::Component {
public:
    void OnDestroyed() override { Tips::ShowTips("The call is over"); }

    BOOST_DESCRIBE_CLASS(Farewell, (engine::Component), (), (), ())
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
    void WaitFor(size_t count) {
        ASSERT_TRUE(app->RunUntil([&] { return Layer("Tips").ChildCount() == count; }));
    }
};

TEST_F(TipsTest, ToastsStandAboveEachOtherAndGoByThemselves) {
    Tips::ShowTips("one");
    Tips::ShowTips(std::string(300, 'w'));
    WaitFor(2);
    Tips::ShowPropTips("A", "icon", "B");
    Tips::ShowTips("one");
    EXPECT_THAT(Texts(), ElementsAre("one", std::string(300, 'w'), "AB")) << "said again, it stays in place";
    const auto& screen = *engine::RectangleTransform::Of(Root().Owner());
    for (const Tips* toast : Layer("Tips").GetComponentsBelow<Tips>())
        EXPECT_LT(engine::RectangleTransform::Of(toast->Owner())->Size().x, screen.Size().x);
    Run(4);
    EXPECT_THAT(Texts(), IsEmpty());
    EXPECT_THAT(log, IsEmpty());
}

TEST_F(TipsTest, WhoeverSaysSomethingAtTheEndHarmsNobody) {
    Tips::ShowTips("one");
    WaitFor(1);
    SceneObject* call = SceneObject::Create("Call");
    call->AddComponent<Farewell>();
    // SurviveSceneLoads() moves the object behind the UI root. So the object is destroyed after the UI root,
    // when its tip can't be shown any more.
    call->SurviveSceneLoads();
    app.reset();
    EXPECT_THAT(log, IsEmpty());
}

TEST_F(TipsTest, QueuedTipsComeOutOneAfterTheOther) {
    Lines shown;
    const auto tip = [&](const std::string& text) { return [&shown, text] { shown.push_back(text); }; };
    TipsQueManager queue;
    for (const char* text : {"a", "b", "c"}) queue.Enqueue(tip(text));
    EXPECT_THAT(shown, ElementsAre("a"));
    Run(0.6);
    EXPECT_THAT(shown, ElementsAre("a", "b"));
    queue.ClearQueue();
    queue.Enqueue(tip("d"));
    queue.Enqueue([] { throw std::runtime_error("no text"); });
    queue.Enqueue(tip("e"));
    EXPECT_THAT(shown, ElementsAre("a", "b", "d"));
    Run(1.2);
    EXPECT_THAT(shown, ElementsAre("a", "b", "d", "e"));

    // Another user rings a thousand times. The last tip must still be shown soon.
    for (int i = 0; i < 1000; ++i) queue.Enqueue(tip("rings"));
    queue.Enqueue(tip("last"));
    Run(6);
    EXPECT_EQ(shown.back(), "last");
}

TEST_F(TipsTest, AKeyIsFilledInAndNoLackOfArgumentsStopsTheQueue) {
    Utils::ShowTips("{0} of {1}", 3);
    Utils::ShowTips("{0} of {1}", 3, 5);
    Run(1);
    WaitFor(2);
    EXPECT_THAT(Texts(), testing::UnorderedElementsAre("3 of {1}", "3 of 5"));
}

TEST_F(TipsTest, AMessageInAHeadsetStaysUntilItsButtonIsPressed) {
    TipsManager::Instance().ShowVRTips("Wear the strap");
    const auto find = [] { return engine::Scenes::Get().Find("MessageTipsPanel"); };
    ASSERT_TRUE(app->RunUntil([&] { return find() != nullptr; }));
    EXPECT_EQ(find()->Child(0).GetComponentBelow<engine::ui::Label>()->Text(), "Wear the strap");
    Run(5);
    find()->Child(1).GetComponent<engine::ui::Button>()->Press();
    EXPECT_FALSE(find());
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::UI
