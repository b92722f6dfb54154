#pragma once

#include <string>

#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Toggle.h"

namespace Telvo::Zuzi::QEL::UI {

/// Number of buttons in a CommonRemindWindow, the dialog for messages and questions. TwoChoosenWithCheckBox
/// also shows a check box, with the message beside it.
enum class RemindWindowType : int32_t {
    NoneChoosen = 0,
    OneChoosen = 1,
    TwoChoosen = 2,
    TwoChoosenWithCheckBox = 3
};
BOOST_DESCRIBE_ENUM(RemindWindowType, NoneChoosen, OneChoosen, TwoChoosen, TwoChoosenWithCheckBox)

BOOST_DEFINE_ENUM_CLASS(RemindWindowColor, red, bule)

/// The parts of a CommonRemindWindow that its template sets. Each of them may be null.
struct RemindWindowParts {
    engine::Ref<engine::ui::Image> LeftImg;
    engine::Ref<engine::ui::Label> title;
    /// Shows the message, unless there is the rich label `contentTxtmeshpro` for it.
    engine::Ref<engine::ui::Label> content;
    /// Shows the countdown. Callers have to show and hide this label's object.
    engine::Ref<engine::ui::Label> remainTimeTxt;
    engine::Ref<engine::ui::Button> cancelBtn, closeBtn, confirmBtn;
    /// Time left in the countdown, in seconds.
    uint64_t remainTime = 0;
    /// The labels of the buttons. The window finds them below the buttons.
    engine::Ref<engine::ui::RichLabel> cancelBtnTxt, confirmBtnTxt;
    /// The row with the check box. In windows with a check box, the first label in this row shows the
    /// message.
    engine::Ref<engine::SceneObject> checkBoxContent;
    engine::Ref<engine::ui::Toggle> toggle;
    engine::Ref<engine::ui::RichLabel> contentTxtmeshpro;
};
BOOST_DESCRIBE_STRUCT(RemindWindowParts, (),
                      (LeftImg, title, content, remainTimeTxt, cancelBtn, closeBtn, confirmBtn, remainTime,
                       cancelBtnTxt, confirmBtnTxt, checkBoxContent, toggle, contentTxtmeshpro))

/// The dialog for errors, questions and ban notices: a title, a message and up to two buttons.
///
///     const auto window = Instantiate(*prefab)->GetComponent<CommonRemindWindow>();
///     window->Init("删除好友", "确定删除吗？", RemindWindowType::TwoChoosen);
///     window->onConfirmClick() += {this, [object = Ref(&window->Owner())] { ...; object->Destroy(); }};
///
/// The window doesn't close by itself: the code that opened it has to do that after a click. Some templates
/// contain the component of the same name from client/entrance/ instead. That component adds this one to its
/// object.
class CommonRemindWindow : public engine::Component, public RemindWindowParts {
public:
    engine::Event<>& onCancelClick() { return cancelBtn->onClick; }
    engine::Event<>& onConfirmClick() { return confirmBtn->onClick; }
    engine::Maybe<engine::ui::RichLabel> ContentTxtPro() const { return contentTxtmeshpro.Get(); }
    void SetContentTxtPro(engine::ui::RichLabel* label) { contentTxtmeshpro = label; }
    bool IsToggleOn() const { return toggle && toggle->IsOn(); }

    /// Sets the texts, and shows the buttons for this `type` of window. A button whose text is empty shows
    /// "取消" (cancel) or "确定" (confirm). `remindWindowColor` has no effect, because the template sets the
    /// colour.
    void Init(const std::string& titleText, const std::string& contentText, RemindWindowType type,
              const std::string& cancelTxt = "", const std::string& confirmTxt = "",
              RemindWindowColor remindWindowColor = RemindWindowColor::red);
    /// Starts the countdown to the end of a ban, which lasts `myTime` more seconds. Ends the previous
    /// countdown. The countdown goes on while the window is hidden.
    void SetTimer(uint64_t myTime);

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(CommonRemindWindow, (engine::Component, RemindWindowParts), (), (), ())

private:
    void ShowMessage(const std::string& text);
    void ApplyType(RemindWindowType type, const std::string& text);
    void ShowCheckBox(const std::string& text);
    static engine::Task<> LayOutMessage(engine::Ref<engine::ui::RichLabel> label);
    static engine::Task<> CountDown(engine::Ref<CommonRemindWindow> window);
    /// Does the same as a click on the cancel button.
    void Cancel();

    engine::TaskHandle m_countDown;
};

}  // namespace Telvo::Zuzi::QEL::UI
