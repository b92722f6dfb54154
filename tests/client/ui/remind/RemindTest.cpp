#include "client/ui/remind/CommonRemindWindow.h"

#include "client/entrance/windows/Assembly.h"
#include "engine/assets/Resources.h"
#include "engine/ui/ScreenSpace.h"
#include "engine/ui/widgets/ScrollView.h"
#include "tests/client/ui/UiTest.h"

namespace Telvo::Zuzi::QEL::UI {
namespace {

using enum RemindWindowType;
constexpr RemindWindowType UnknownType{9};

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
    static bool IsVisible(const auto& part) { return part->Owner().ActiveInHierarchy(); }
    static Lines VisibleButtons(const CommonRemindWindow& window) {
        Lines names;
        if (IsVisible(window.closeBtn)) names.emplace_back("close");
        if (IsVisible(window.cancelBtn)) names.emplace_back("cancel");
        if (IsVisible(window.confirmBtn)) names.emplace_back("confirm");
        return names;
    }
};

TEST_F(Remind, WindowShowsButtonsAndMessageOfItsType) {
    const struct {
        RemindWindowType type;
        Lines buttons;
        bool hasCheckBox = false;
    } cases[] = {
        {NoneChoosen, {}},
        {OneChoosen, {"confirm"}},
        {TwoChoosen, {"close", "cancel", "confirm"}},
        {TwoChoosenWithCheckBox, {"close", "cancel", "confirm"}, /*hasCheckBox=*/true},
        {UnknownType, {"close"}},
    };
    for (const auto& [type, buttons, hasCheckBox] : cases) {
        SCOPED_TRACE(engine::ToText(type));
        CommonRemindWindow& window = Open();
        window.Init("标题", "内容", type, /*cancelTxt=*/"", /*confirmTxt=*/"好的");
        app->RunFrame();
        EXPECT_EQ(VisibleButtons(window), buttons);
        EXPECT_EQ(window.cancelBtnTxt->Text(), "取消");  // the usual text
        EXPECT_EQ(window.confirmBtnTxt->Text(), "好的");
        if (type == OneChoosen) {
            EXPECT_EQ(window.confirmBtn->Transform().LocalPosition(), Vector3());  // in the middle
        }

        // The message is beside the check box or, without one, in its usual place.
        EXPECT_EQ(window.checkBoxContent->ActiveInHierarchy(), hasCheckBox);
        EXPECT_EQ(IsVisible(window.contentTxtmeshpro), !hasCheckBox);
        if (hasCheckBox) {
            EXPECT_EQ(window.checkBoxContent->GetComponentBelow<engine::ui::Label>()->Text(), "内容");
        }
        window.Owner().Destroy();
    }
    EXPECT_EQ(log, Lines());
}

TEST_F(Remind, CloseButtonCancelsOnceEvenAfterRepeatedInit) {
    CommonRemindWindow& window = Open();
    int timesCancelled = 0;
    window.onCancelClick() += [&] { ++timesCancelled; };
    window.Init("标题", "内容", TwoChoosen);
    window.Init("标题", "内容", TwoChoosen);

    window.closeBtn->Press();
    EXPECT_EQ(timesCancelled, 1);
}

TEST_F(Remind, CountdownGoesOnWhileWindowIsHiddenAndStopsAtZero) {
    CommonRemindWindow& window = Open();
    const auto shownTime = [&] { return window.remainTimeTxt->Text(); };
    window.SetTimer(100 * 3600);
    EXPECT_EQ(shownTime(), "剩余100:00:00解禁");
    window.SetTimer(3600 + 2 * 60 + 5);
    EXPECT_EQ(shownTime(), "剩余01:02:05解禁");

    window.Owner().SetActive(false);
    Run(1.1);
    EXPECT_EQ(shownTime(), "剩余01:02:04解禁");

    window.SetTimer(1);
    Run(3);
    EXPECT_EQ(shownTime(), "剩余00:00:00解禁");

    // A countdown also ends with its window.
    window.SetTimer(5);
    window.Owner().Destroy();
    Run(2);
    EXPECT_EQ(log, Lines());
}

TEST_F(Remind, LongMessageScrollsAndButtonsStayOnScreen) {
    std::string text;
    for (int i = 0; i < 1000; ++i) text += "这是一句话。";
    CommonRemindWindow& window = Open();
    window.Init("标题", text, TwoChoosen);

    // The message is transparent until it's in the middle. The position is that of its left edge.
    const engine::ui::RichLabel& message = *window.ContentTxtPro();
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

    // Scroll to the end. The message moves up by more than two screens.
    const float heightBefore = message.Transform().Position().y;
    message.Owner().GetComponentAbove<engine::ui::ScrollView>()->SetVerticalPosition(0);
    app->RunFrame();
    EXPECT_GT(message.Transform().Position().y, heightBefore + 2 * screen.y);
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::UI
