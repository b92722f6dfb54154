#include "client/ui/remind/CommonRemindWindow.h"

#include "client/core/Lang.h"
#include "client/core/Utils.h"
#include "client/framework/App.h"
#include "engine/base/Log.h"

namespace Telvo::Zuzi::QEL::UI {

using APPFramework::Utility::App;
using engine::ui::Button;
using engine::ui::Label;
using engine::ui::RichLabel;

namespace {

void Show(const auto& part, bool shown) {
    if (part) part->Owner().SetActive(shown);
}

engine::Ref<RichLabel> LabelOf(const engine::Ref<Button>& button) {
    return button ? button->Owner().GetComponentBelow<RichLabel>(/*withInactive=*/true) : nullptr;
}

/// Sets the text of a button: `text` or, if that is empty, the client's text for `defaultKey`. If the button
/// has no rich `label`, a plain one shows the text.
void SetButtonText(const engine::Ref<Button>& button, const engine::Ref<RichLabel>& label,
                   const std::string& text, const char* defaultKey) {
    const std::string shown = text.empty() ? MetaCore::Lang::Instance().FormatString(defaultKey) : text;
    if (label) {
        label->SetText(shown);
        return;
    }
    if (!button) return;
    const auto plainLabel = button->Owner().GetComponentBelow<Label>(/*withInactive=*/true);
    if (plainLabel) plainLabel->SetText(shown);
}

}  // namespace

void CommonRemindWindow::OnCreated() {
    if (cancelBtn) cancelBtnTxt = LabelOf(cancelBtn);
    if (confirmBtn) confirmBtnTxt = LabelOf(confirmBtn);
}

void CommonRemindWindow::Init(const std::string& titleText, const std::string& contentText,
                              RemindWindowType type, const std::string& cancelTxt,
                              const std::string& confirmTxt, RemindWindowColor /*remindWindowColor*/) {
    if (title) title->SetText(titleText);
    ShowMessage(contentText);

    if (!cancelBtnTxt || !confirmBtnTxt) engine::LogError("{0}: a button has no RichLabel", Owner().Name());
    SetButtonText(cancelBtn, cancelBtnTxt, cancelTxt, "cancel");
    SetButtonText(confirmBtn, confirmBtnTxt, confirmTxt, "confirm");
    ApplyType(type, contentText);

    if (!closeBtn) return;
    // The close button does the same as the cancel button. Remove the handler before adding it: Init() may be
    // called several times, but a click must call the handler only once.
    const engine::Delegate<void()> cancel(this, &CommonRemindWindow::Cancel);
    closeBtn->onClick -= cancel;
    closeBtn->onClick += cancel;
}

void CommonRemindWindow::Cancel() {
    if (cancelBtn) cancelBtn->onClick.Raise();
}

/// Shows the buttons for this type of window and, if it has a check box, the message `text` beside it.
void CommonRemindWindow::ApplyType(RemindWindowType type, const std::string& text) {
    const bool hasNoButton = type == RemindWindowType::NoneChoosen;
    const bool hasOneButton = type == RemindWindowType::OneChoosen;
    const bool hasCheckBox = type == RemindWindowType::TwoChoosenWithCheckBox;
    const bool hasTwoButtons = hasCheckBox || type == RemindWindowType::TwoChoosen;

    // The close button does the same as the cancel button, so windows without a cancel button don't show it.
    // In all others, it stays as the template sets it.
    if (hasNoButton || hasOneButton) Show(closeBtn, false);
    Show(cancelBtn, hasTwoButtons);
    Show(confirmBtn, hasOneButton || hasTwoButtons);
    // Centre the confirm button if it's the only one.
    if (hasOneButton && confirmBtn) confirmBtn->Transform().SetLocalPosition({});

    if (hasCheckBox) ShowCheckBox(text);
}

/// Shows the row with the check box, and the message in it instead of in its usual label.
void CommonRemindWindow::ShowCheckBox(const std::string& text) {
    const auto label =
        checkBoxContent ? checkBoxContent->GetComponentBelow<Label>(/*withInactive=*/true) : nullptr;
    if (label) label->SetText(text);
    Show(content, false);
    Show(contentTxtmeshpro, false);
    if (checkBoxContent) checkBoxContent->SetActive(true);
}

// ---- The message

void CommonRemindWindow::ShowMessage(const std::string& text) {
    if (!contentTxtmeshpro) {
        if (content) content->SetText(text);
        return;
    }

    contentTxtmeshpro->SetText(text);
    // Hide the message until LayOutMessage() has positioned it.
    contentTxtmeshpro->SetColour(engine::Colour::Clear());
    // Start this task on the application object: if the window is deactivated before the frame ends, its own
    // tasks are stopped.
    App::Instance()->StartTask(LayOutMessage(contentTxtmeshpro));
}

/// Positions the message at the end of the frame, then makes it visible. Until then, its colour is
/// transparent.
engine::Task<> CommonRemindWindow::LayOutMessage(engine::Ref<RichLabel> label) {
    /// Width of the message, in canvas units.
    constexpr float Width = 840;
    co_await engine::EndOfFrame();
    if (!label) co_return;

    engine::RectangleTransform& rectangle = label->Rectangle();
    // Centre the label. Its pivot is at its left edge.
    rectangle.SetLocalPosition({-Width / 2, rectangle.LocalPosition().y, 0});
    rectangle.SetWidth(Width);
    label->SetAlignment(engine::ui::TextAlignment::UpperCentre);
    label->SetColour(engine::Colour::White());
}

// ---- The count-down

void CommonRemindWindow::SetTimer(uint64_t myTime) {
    remainTime = myTime;
    m_countDown.Stop();
    // Start this task on the application object, so that the countdown goes on while another window hides
    // this one.
    m_countDown = App::Instance()->StartTask(CountDown(this));
}

/// Shows how long the user is still banned, and updates it once a second. Ends when the time is 0 or the
/// window is destroyed.
engine::Task<> CommonRemindWindow::CountDown(engine::Ref<CommonRemindWindow> window) {
    while (window) {
        const uint64_t seconds = window->remainTime;
        if (window->remainTimeTxt) {
            const std::string time = MetaCore::Utils::FormatTime(static_cast<int64_t>(seconds));
            window->remainTimeTxt->SetText(engine::Format("剩余{0}解禁", time));
        }
        if (seconds == 0) co_return;

        co_await engine::Seconds(1);
        if (window && window->remainTime > 0) --window->remainTime;
    }
}

}  // namespace Telvo::Zuzi::QEL::UI
