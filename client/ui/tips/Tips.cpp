#include "client/ui/tips/Tips.h"

#include <algorithm>

#include "client/core/assets/AssetsCenter.h"
#include "client/framework/App.h"
#include "client/ui/Templates.h"
#include "client/ui/UIManager.h"
#include "client/ui/tips/TipsQueManager.h"

namespace Telvo::Zuzi::QEL::UI {

using engine::RectangleTransform;
using engine::ui::SizeFitter;

namespace {

/// Returns the template that all toasts are made from. Null until the first toast has loaded it.
engine::Asset<engine::Template>& ToastTemplate() {
    static auto& toast = *new engine::Asset<engine::Template>;
    return toast;
}

}  // namespace

void Tips::ShowTips(const std::string& content) {
    if (ToastTemplate()) return Create(*ToastTemplate(), content);
    LoadTemplate(MetaCore::AssetsCenter::GetAssetsPath("UI/Tips.prefab"),
                 [content](const engine::Asset<engine::Template>& toast) {
                     if (!toast) return;
                     ToastTemplate() = toast;
                     Create(*toast, content);
                 });
}

void Tips::Create(const engine::Template& toast, const std::string& content) {
    Tips& tips = *engine::Instantiate(toast.Root())->GetComponent<Tips>();
    tips.SetText(content);
    tips.Show();
}

void Tips::ShowPropTips(const std::string& left, const std::string&, const std::string& right) {
    ShowTips(left + right);
}

void Tips::DropAll() {
    TipsQueManager::Instance().ClearQueue();
    for (Tips* tip : engine::Scenes::Get().FindAll<Tips>()) tip->Owner().Destroy();
}

void Tips::SetText(const std::string& content) {
    if (_content->Text() == content) return;
    _content->SetText(content);
    const float wish = _content->MeasureSize(engine::ui::Axis::Horizontal).preferred;
    _content->Owner().GetOrAddComponent<engine::ui::LayoutElement>()->SetPreferredWidth(
        std::min(wish, widest));
    for (SizeFitter* fitter : Owner().GetComponentsBelow<SizeFitter>(true)) fitter->RebuildNow();
}

void Tips::Show() {
    UIManager::Instance()->Open(&Owner());
    AvoidOverlap();
    _ain->Play(_ain->states.front().name);
}

void Tips::AvoidOverlap() {
    // There is no parent if the scene's UIManager has no layer for toasts.
    const engine::SceneObject* layer = Owner().Parent();
    if (!layer) return;
    /// Space between two toasts, in canvas units.
    constexpr float Gap = 20;
    // Collect the places of the visible toasts, which the new one must not cover. It may only cover a toast
    // with the same text.
    std::vector<engine::Rectangle> taken;
    for (const Tips* other : layer->GetComponentsBelow<Tips>()) {
        const RectangleTransform& place = *RectangleTransform::Of(other->Owner());
        if (other->_content->Text() != _content->Text())
            taken.push_back({0, place.AnchoredPosition().y, 0, place.Size().y});
    }
    std::ranges::sort(taken, {}, &engine::Rectangle::y);
    RectangleTransform& own = *RectangleTransform::Of(Owner());
    /// Position of the lowest toast in a headset: below the windows, so that toasts don't cover their
    /// controls.
    constexpr engine::Vector2 InHeadset{0, -240};
    engine::Vector2 position = APPFramework::Utility::App::IsVR() ? InHeadset : own.AnchoredPosition();
    for (const engine::Rectangle& place : taken) {
        const float end = place.y + place.height + Gap;
        if (place.y < position.y + own.Size().y + Gap && position.y < end) position.y = end;
    }
    own.SetAnchoredPosition(position);
}

void Tips::SendAnimationMessage(const std::string&) { Owner().Destroy(); }

}  // namespace Telvo::Zuzi::QEL::UI
