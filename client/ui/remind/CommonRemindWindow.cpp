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

engine::Ref<RichLabel> TextOf(const engine::Ref<Button>& button) {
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
    if (cancelBtn) cancelBtnTxt = TextOf(cancelBtn);
    if (confirmBtn) confirmBtnTxt = TextOf(confirmBtn);
}

void CommonRemindWindow::Init(const std::string& titleText, const std::string& contentText,
                              RemindWindowType type, const std::string& cancelTxt,
                              const std::string& confirmTxt, RemindWindowColor /*remindWindowColor*/) {
    if (title) title->SetText(titleText);
    ShowMessage(contentText);
    if (!cancelBtnTxt || !confirmBtnTxt)
        engine::LogError("{0}: the labels of a remind window's buttons should be rich ones", Owner().Name());
    SetButtonText(cancelBtn, cancelBtnTxt, cancelTxt, "cancel");
    SetButtonText(confirmBtn, confirmBtnTxt, confirmTxt, "confirm");
    Arrange(type, contentText);
    if (!closeBtn) return;
    // Once, however often the window is filled.
    const engine::Delegate<void()> cancel(this, &CommonRemindWindow::Cancel);
    closeBtn->onClick -= cancel;
    closeBtn->onClick += cancel;
}

void CommonRemindWindow::Cancel() {
    if (cancelBtn) cancelBtn->onClick.Raise();
}

void CommonRemindWindow::Arrange(RemindWindowType type, const std::string& text) {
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
    // Not on the window, which others may switch off before the frame ends.
    App::Instance()->StartTask(LayOutMessage(contentTxtmeshpro));
}

/// Nobody sees the text before it has its place.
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
    // A ban goes on while another window covers this one.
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
