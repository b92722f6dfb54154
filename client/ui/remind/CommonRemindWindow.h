#pragma once

#include <string>

#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Toggle.h"

namespace Telvo::Zuzi::QEL::UI {

/// Which buttons a remind window has; the last kind shows its message beside a check box.
enum class RemindWindowType : int32_t {
    NoneChoosen = 0,
    OneChoosen = 1,
    TwoChoosen = 2,
    TwoChoosenWithCheckBox = 3
};
BOOST_DESCRIBE_ENUM(RemindWindowType, NoneChoosen, OneChoosen, TwoChoosen, TwoChoosenWithCheckBox)

BOOST_DEFINE_ENUM_CLASS(RemindWindowColor, red, bule)

/// What a remind window's template names. Any of it may be missing.
struct RemindWindowParts {
    engine::Ref<engine::ui::Image> LeftImg;
    engine::Ref<engine::ui::Label> title;
    /// The message, where there is no rich label for it.
    engine::Ref<engine::ui::Label> content;
    /// The count-down; callers show or hide its object.
    engine::Ref<engine::ui::Label> remainTimeTxt;
    engine::Ref<engine::ui::Button> cancelBtn, closeBtn, confirmBtn;
    /// Seconds.
    uint64_t remainTime = 0;
    /// Found below their buttons.
    engine::Ref<engine::ui::RichLabel> cancelBtnTxt, confirmBtnTxt;
    /// The row of the check box; the first label below it has the message there.
    engine::Ref<engine::SceneObject> checkBoxContent;
    engine::Ref<engine::ui::Toggle> toggle;
    engine::Ref<engine::ui::RichLabel> contentTxtmeshpro;
};
BOOST_DESCRIBE_STRUCT(RemindWindowParts, (),
                      (LeftImg, title, content, remainTimeTxt, cancelBtn, closeBtn, confirmBtn, remainTime,
                       cancelBtnTxt, confirmBtnTxt, checkBoxContent, toggle, contentTxtmeshpro))

/// The dialog of every error, question and ban notice: a title, a message and up to two buttons.
///
///     const auto window = Instantiate(*prefab)->GetComponent<CommonRemindWindow>();
///     window->Init("删除好友", "确定删除吗？", RemindWindowType::TwoChoosen);
///     window->onConfirmClick() += {this, [object = Ref(&window->Owner())] { ...; object->Destroy(); }};
///
/// It only tells of clicks: whoever opened it closes it. Where the template has no such component itself, the
/// entrance's adapter of the same name adds it.
class CommonRemindWindow : public engine::Component, public RemindWindowParts {
public:
    // The buttons' own events.
    engine::Event<>& onCancelClick() { return cancelBtn->onClick; }
    engine::Event<>& onConfirmClick() { return confirmBtn->onClick; }
    engine::Maybe<engine::ui::RichLabel> ContentTxtPro() const { return contentTxtmeshpro.Get(); }
    void SetContentTxtPro(engine::ui::RichLabel* label) { contentTxtmeshpro = label; }
    bool IsToggleOn() const { return toggle && toggle->IsOn(); }

    /// Buttons without a text say "取消" and "确定". The colour is the template's business.
    void Init(const std::string& titleText, const std::string& contentText, RemindWindowType type,
              const std::string& cancelTxt = "", const std::string& confirmTxt = "",
              RemindWindowColor remindWindowColor = RemindWindowColor::red);
    /// Counts down from so many seconds, also while the window is hidden.
    void SetTimer(uint64_t myTime);

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(CommonRemindWindow, (engine::Component, RemindWindowParts), (), (), ())

private:
    void ShowMessage(const std::string& text);
    void Arrange(RemindWindowType type, const std::string& text);
    static engine::Task<> LayOutMessage(engine::Ref<engine::ui::RichLabel> label);
    static engine::Task<> CountDown(engine::Ref<CommonRemindWindow> window);
    void Cancel();

    engine::TaskHandle m_countDown;
};

}  // namespace Telvo::Zuzi::QEL::UI
