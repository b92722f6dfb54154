#include "samples/WindowPage.h"

#include "client/framework/App.h"
#include "client/ui/Templates.h"
#include "client/ui/Utils.h"
#include "client/ui/remind/CommonRemindWindow.h"
#include "client/ui/tips/Tips.h"
#include "client/ui/tips/TipsManager.h"

using namespace Telvo::Zuzi::QEL::UI;
using engine::SceneObject;
using Telvo::APPFramework::Utility::App;

namespace {

std::string Repeat(const std::string& text, int times) {
    std::string result;
    for (int i = 0; i < times; ++i) result += text;
    return result;
}

}  // namespace

void WindowPage::OnStarted() {
    // The page is laid out for a screen, and would be too large in a headset.
    if (App::IsVR()) Owner().Find("Page")->Transform().SetLocalScale(engine::Vector3::One() * 0.67f);
    UIManager::Instance()->Open(&Owner());
}

/// In a headset, hides the menu while a window is open.
void WindowPage::OnFrame() {
    const bool isHidden = App::IsVR() && UIManager::Instance()->GetUIWindowCount() > 0;
    Owner().Find("Page")->SetActive(!isHidden);
    GetComponent<engine::ui::Image>()->SetEnabled(!isHidden);
}

void WindowPage::OpenPath(const std::string& key) {
    Utils::OpenWindow(key, /*callback=*/{}, /*absolutePath=*/true);
}

// --- Dialogs

/// Opens a dialog with the sample texts that Fill() has for `kind`.
void WindowPage::OpenDialog(const std::string& kind) {
    const auto onLoaded = [this, kind](const engine::Asset<engine::Template>& source) {
        if (!source) return;
        SceneObject* object = engine::Instantiate(source->Root());
        UIManager::Instance()->Open(object);
        Fill(*object->GetComponent<CommonRemindWindow>(), kind);
    };
    LoadTemplate("mobile/UI/ServiceRetaining.prefab", {this, onLoaded});
}

/// Sets a dialog's texts and buttons, and makes its answers close it.
void WindowPage::Fill(CommonRemindWindow& dialog, const std::string& kind) {
    struct Content {
        const char* title;
        std::string message;
        RemindWindowType type;
        const char *cancel = "", *confirm = "";
    };
    static const std::map<std::string, Content> contents{
        {"wait", {"正在保存", "请稍候，窗口会自动关闭。", RemindWindowType::NoneChoosen}},
        {"tell", {"已保存", "你的形象已经更新。", RemindWindowType::OneChoosen, "", "好的"}},
        {"ask",
         {"删除好友", "删除后，对方将不再出现在你的好友列表中。", RemindWindowType::TwoChoosen, "取消",
          "删除"}},
        {"choose", {"离开广场", "下次不再提醒", RemindWindowType::TwoChoosenWithCheckBox, "留下", "离开"}},
        {"time", {"暂时不能发言", "你的发言被多人举报。", RemindWindowType::OneChoosen, "", "知道了"}},
        {"long",
         {"社区公约", Repeat("请友善对待身边的每一个人。", 385), RemindWindowType::TwoChoosen, "不同意",
          "同意"}}};
    const Content& content = contents.at(kind);
    dialog.Init(content.title, content.message, content.type, content.cancel, content.confirm);
    const bool hasTimer = kind == "time";
    dialog.remainTimeTxt->Owner().SetActive(hasTimer);
    // A time with hours, minutes and seconds: 1:02:05.
    constexpr int Seconds = 3725;
    if (hasTimer) dialog.SetTimer(Seconds);

    const engine::Ref<SceneObject> object = &dialog.Owner();
    const auto close = [object](const std::string& answer) {
        // The dialog may have been closed already.
        if (!object) return;
        UIManager::Instance()->Close(object.Get());
        object->Destroy();
        Tips::ShowTips(answer);
    };
    dialog.onConfirmClick() += [close] { close("已确认"); };
    dialog.onCancelClick() += [close] { close("已取消"); };
    // This dialog has no buttons, so it closes by itself.
    constexpr float WaitSeconds = 3;
    if (kind == "wait") TipsManager::DelayInvoke(WaitSeconds, [close] { close("已保存"); });
}

// --- Tips

void WindowPage::ShowTips(const std::string& kind) {
    if (kind == "headset") {
        TipsManager::Instance().ShowVRTips("请调整头戴设备的绑带，让画面保持清晰。");
    } else if (kind == "long") {
        Tips::ShowTips(
            "网络不太稳定，部分好友的形象可能要过一会儿才会显示出来，你可以继续逛广场，我们会在连接恢复后自动"
            "更新。");
    } else {
        Tips::ShowTips("已复制到剪贴板");
        if (kind == "three") {
            Utils::ShowTips("{0} 进入了广场", "小满");
            Utils::ShowTips("{0} 送给你一朵{1}", "阿澈", "向日葵");
        }
    }
}

// --- Views that cover each other

void WindowPage::OpenSample(const std::string& kind) {
    const bool isWindow = kind == "window", isPanel = kind == "panel";
    const auto& source = isWindow ? window : isPanel ? panel : floating;
    SceneObject* object = engine::Instantiate(*source);
    object->SetName(source->Name());
    object->SetActive(true);
    ++m_openedSamples;
    object->GetComponentBelow<engine::ui::Label>(true)->SetText(
        engine::Format("{0} {1}", source->Name(), m_openedSamples));

    engine::RectangleTransform& place = *engine::RectangleTransform::Of(*object);
    // Put each second panel beside the first one. Shift each second window a little, so that the first one
    // can still be seen behind it.
    constexpr engine::Vector2 BesideFirstPanel{724, 0}, InFrontOfFirstWindow{48, -48};
    const engine::Vector2 offset = isPanel ? BesideFirstPanel : InFrontOfFirstWindow;
    const bool isSecond = m_openedSamples % 2 == 0;
    const bool isFloating = kind == "floating";
    if (!isFloating)
        place.SetAnchoredPosition(place.AnchoredPosition() + (isSecond ? offset : engine::Vector2()));
    // A headset's view is narrower, so move panels and floating views to the left.
    if (App::IsVR() && !isWindow)
        place.SetAnchoredPosition(place.AnchoredPosition() - engine::Vector2{338, 0});
    UIManager::Instance()->Open(object);
}
