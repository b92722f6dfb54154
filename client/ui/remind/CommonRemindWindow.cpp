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
    return button ? button->Owner().GetComponentBelow<RichLabel>(true) : nullptr;
}

void SetButtonText(const engine::Ref<Button>& button, const engine::Ref<RichLabel>& label,
                   const std::string& text, const char* usual) {
    const std::string shown = text.empty() ? MetaCore::Lang::Instance().FormatString(usual) : text;
    if (label)
        label->SetText(shown);
    else if (const auto plain = button ? button->Owner().GetComponentBelow<Label>(true) : nullptr)
        plain->SetText(shown);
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
    // Remove the handler before adding it: Init() may be called several times, but a click must call the
    // handler only once.
    const engine::Delegate<void()> cancel(this, &CommonRemindWindow::Cancel);
    closeBtn->onClick -= cancel;
    closeBtn->onClick += cancel;
}

void CommonRemindWindow::Cancel() {
    if (cancelBtn) cancelBtn->onClick.Raise();
}

void CommonRemindWindow::ApplyType(RemindWindowType type, const std::string& text) {
    const bool one = type == RemindWindowType::OneChoosen,
               box = type == RemindWindowType::TwoChoosenWithCheckBox;
    const bool two = box || type == RemindWindowType::TwoChoosen;
    if (one || type == RemindWindowType::NoneChoosen) Show(closeBtn, false);
    Show(cancelBtn, two);
    Show(confirmBtn, one || two);
    if (one && confirmBtn) confirmBtn->Transform().SetLocalPosition({});
    if (!box) return;
    if (const auto label = checkBoxContent ? checkBoxContent->GetComponentBelow<Label>(true) : nullptr)
        label->SetText(text);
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
    contentTxtmeshpro->SetColour(engine::Colour::Clear());
    // Start this task on the application object: if the window is deactivated before the frame ends, its own
    // tasks are stopped.
    App::Instance()->StartTask(LayOutMessage(contentTxtmeshpro));
}

/// Positions the message at the end of the frame, then makes it visible. Until then, its colour is
/// transparent.
engine::Task<> CommonRemindWindow::LayOutMessage(engine::Ref<RichLabel> label) {
    constexpr float Width = 840;
    co_await engine::EndOfFrame();
    if (!label) co_return;
    engine::RectangleTransform& place = label->Rectangle();
    place.SetLocalPosition({-Width / 2, place.LocalPosition().y, 0});
    place.SetWidth(Width);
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

engine::Task<> CommonRemindWindow::CountDown(engine::Ref<CommonRemindWindow> window) {
    while (window) {
        const uint64_t left = window->remainTime;
        if (window->remainTimeTxt)
            window->remainTimeTxt->SetText(
                engine::Format("剩余{0}解禁", MetaCore::Utils::FormatTime(static_cast<int64_t>(left))));
        if (left == 0) co_return;
        co_await engine::Seconds(1);
        if (window && window->remainTime > 0) --window->remainTime;
    }
}

}  // namespace Telvo::Zuzi::QEL::UI
