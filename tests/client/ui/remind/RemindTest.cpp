#include "client/ui/remind/CommonRemindWindow.h"

#include "client/entrance/windows/Assembly.h"
#include "engine/assets/Resources.h"
#include "engine/ui/ScreenSpace.h"
#include "engine/ui/widgets/ScrollView.h"
#include "tests/client/ui/UiTest.h"

namespace Telvo::Zuzi::QEL::UI {
namespace {

using enum RemindWindowType;

/// Fixture for CommonRemindWindow, the dialog for messages and questions. Open() creates it from the shipped
/// template.
class Remind : public UiTest {
protected:
    Remind() { Vask::Internal::UI::RegisterEntryWindows(); }

    CommonRemindWindow& Open() {
        const auto prefab = engine::Resources::Load<engine::Template>("mobile/UI/ServiceRetaining");
        SceneObject* object = engine::Instantiate(prefab->Root());
        Root().Open(object);
        return *object->GetComponent<CommonRemindWindow>();
    }
    static bool Shown(const auto& part) { return part->Owner().ActiveInHierarchy(); }
};

TEST_F(Remind, WindowShowsButtonsOfItsType) {
    const struct {
        RemindWindowType type;
        bool close, cancel, confirm;
    } cases[] = {{NoneChoosen, false, false, false},
                 {OneChoosen, false, false, true},
                 {TwoChoosen, true, true, true},
                 {TwoChoosenWithCheckBox, true, true, true},
                 // An unknown type.
                 {RemindWindowType{9}, true, false, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(engine::ToText(c.type));
        CommonRemindWindow& window = Open();
        // The text for the cancel button is empty, so that button keeps its usual text, "取消".
        window.Init("标题", "内容", c.type, "", "好的");
        app->RunFrame();
        EXPECT_EQ(Shown(window.closeBtn), c.close);
        EXPECT_EQ(Shown(window.cancelBtn), c.cancel);
        EXPECT_EQ(Shown(window.confirmBtn), c.confirm);
        EXPECT_EQ(window.cancelBtnTxt->Text() + window.confirmBtnTxt->Text(), "取消好的");
        // A single button is in the middle.
        if (c.type == OneChoosen) {
            EXPECT_EQ(window.confirmBtn->Transform().LocalPosition(), Vector3());
        }

        // With a check box, the message is beside it instead of in its usual place.
        const bool box = c.type == TwoChoosenWithCheckBox;
        EXPECT_EQ(window.checkBoxContent->ActiveInHierarchy(), box);
        EXPECT_EQ(Shown(window.contentTxtmeshpro), !box);
        if (box) {
            EXPECT_EQ(window.checkBoxContent->GetComponentBelow<engine::ui::Label>()->Text(), "内容");
        }
        window.Owner().Destroy();
    }
    EXPECT_EQ(log, Lines());
}

TEST_F(Remind, CloseButtonCancelsOnceAfterRepeatedInit) {
    CommonRemindWindow& window = Open();
    int cancelled = 0;
    window.onCancelClick() += [&] { ++cancelled; };
    for (int i = 0; i < 2; ++i) window.Init("", "", TwoChoosen);

    window.closeBtn->Press();
    EXPECT_EQ(cancelled, 1);
}

TEST_F(Remind, CountdownGoesOnWhileWindowIsHidden) {
    CommonRemindWindow& window = Open();
    window.remainTimeTxt->Owner().SetActive(true);
    const auto shownTime = [&] { return window.remainTimeTxt->Text(); };

    // Hours, minutes and seconds.
    window.SetTimer(360000);
    EXPECT_EQ(shownTime(), "剩余100:00:00解禁");
    window.SetTimer(3725);
    EXPECT_EQ(shownTime(), "剩余01:02:05解禁");

    window.Owner().SetActive(false);
    Run(1.1);
    EXPECT_EQ(shownTime(), "剩余01:02:04解禁");

    // The countdown stops at 0.
    window.SetTimer(1);
    Run(3);
    EXPECT_EQ(shownTime(), "剩余00:00:00解禁");

    // It also ends without an error when the window is destroyed.
    window.SetTimer(5);
    window.Owner().Destroy();
    Run(2);
    EXPECT_EQ(log, Lines());
}

TEST_F(Remind, LongMessageScrollsAndButtonsStayOnScreen) {
    std::string text;
    for (int i = 0; i < 5000; ++i) text += i % 40 == 39 ? "。" : "字";
    CommonRemindWindow& window = Open();
    window.Init("标题", text, TwoChoosen);

    // The message is transparent until it has its place, at the end of the frame.
    engine::ui::RichLabel& message = *window.ContentTxtPro();
    EXPECT_EQ(message.Colour().a, 0);
    for (int i = 0; i < 3; ++i) app->RunFrame();
    EXPECT_EQ(message.Colour(), engine::Colour::White());
    EXPECT_FLOAT_EQ(message.Transform().LocalPosition().x, -420);
    EXPECT_FLOAT_EQ(message.Rectangle().Size().x, 840);

    const engine::Vector2 screen = engine::ui::ScreenSize();
    for (const auto& button : {window.cancelBtn, window.confirmBtn, window.closeBtn}) {
        Vector3 corners[4];
        engine::RectangleTransform::Of(button->Owner())->WorldCorners(corners);
        EXPECT_GT(corners[0].y, 0);
        EXPECT_LT(corners[2].y, screen.y);
    }

    // The message is more than two screens high: scrolling to its end moves it up by as much.
    engine::ui::ScrollView& scroll = *message.Owner().GetComponentAbove<engine::ui::ScrollView>();
    const float top = message.Transform().Position().y;
    scroll.SetVerticalPosition(0);
    app->RunFrame();
    EXPECT_GT(message.Transform().Position().y, top + 2 * screen.y);
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::UI
