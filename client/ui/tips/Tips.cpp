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

/// Returns the template that all toasts are made from. Null until the first toast has loaded it. It's never
/// destroyed, so it can be used until the process ends.
engine::Asset<engine::Template>& ToastTemplate() {
    static auto& toast = *new engine::Asset<engine::Template>;
    return toast;
}

}  // namespace

/// Shows a toast with this text. The first call loads the template, which later calls use again.
void Tips::ShowTips(const std::string& content) {
    if (ToastTemplate()) {
        Create(*ToastTemplate(), content);
        return;
    }

    const auto onLoaded = [content](const engine::Asset<engine::Template>& toast) {
        if (!toast) return;
        ToastTemplate() = toast;
        Create(*toast, content);
    };
    LoadTemplate(MetaCore::AssetsCenter::GetAssetsPath("UI/Tips.prefab"), onLoaded);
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

    // Texts that are wider than `widest` get several lines.
    const float lineWidth = _content->MeasureSize(engine::ui::Axis::Horizontal).preferred;
    const auto layout = _content->Owner().GetOrAddComponent<engine::ui::LayoutElement>();
    layout->SetPreferredWidth(std::min(lineWidth, widest));
    // Adapt the toast's size now, and not at the end of the frame, because MoveAboveOthers() needs the size.
    for (SizeFitter* fitter : Owner().GetComponentsBelow<SizeFitter>(/*withInactive=*/true))
        fitter->RebuildNow();
}

void Tips::Show() {
    UIManager::Instance()->Open(&Owner());
    MoveAboveOthers();
    // The only animation shows the toast for a moment. At its end, it calls SendAnimationMessage(), which
    // destroys the toast.
    _ain->Play(_ain->states.front().name);
}

/// Moves this toast up until it covers no visible toast with another text.
void Tips::MoveAboveOthers() {
    // There is no parent if the scene's UIManager has no layer for toasts.
    const engine::SceneObject* layer = Owner().Parent();
    if (!layer) return;

    RectangleTransform& own = *RectangleTransform::Of(Owner());
    /// Position of the lowest toast in a headset: below the windows, so that toasts don't cover their
    /// controls.
    constexpr engine::Vector2 InHeadset{0, -240};
    // The position is that of the toast's lower edge.
    engine::Vector2 position = APPFramework::Utility::App::IsVR() ? InHeadset : own.AnchoredPosition();

    /// Space between two toasts, in canvas units.
    constexpr float Gap = 20;
    // Move this toast above each one that it would cover, from the lowest to the highest.
    for (const Span& other : FindOccupiedSpans(*layer)) {
        const float firstFree = other.top + Gap;
        const bool overlaps = other.bottom < position.y + own.Size().y + Gap && position.y < firstFree;
        if (overlaps) position.y = firstFree;
    }
    own.SetAnchoredPosition(position);
}

/// Returns the spans of the visible toasts with another text, from the lowest to the highest.
std::vector<Tips::Span> Tips::FindOccupiedSpans(const engine::SceneObject& layer) const {
    std::vector<Span> others;
    for (const Tips* other : layer.GetComponentsBelow<Tips>()) {
        // A repeated message appears in the same place, over the earlier toast.
        const bool hasSameText = other->_content->Text() == _content->Text();
        if (hasSameText) continue;
        const RectangleTransform& rectangle = *RectangleTransform::Of(other->Owner());
        const float bottom = rectangle.AnchoredPosition().y;
        others.push_back({.bottom = bottom, .top = bottom + rectangle.Size().y});
    }
    std::ranges::sort(others, {}, &Span::bottom);
    return others;
}

void Tips::SendAnimationMessage(const std::string&) { Owner().Destroy(); }

}  // namespace Telvo::Zuzi::QEL::UI
