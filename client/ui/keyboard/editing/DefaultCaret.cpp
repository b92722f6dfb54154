#include "client/ui/keyboard/editing/DefaultCaret.h"

#include <cmath>

#include "client/ui/keyboard/editing/IInputFieldController.h"
#include "engine/scene/Application.h"
#include "engine/ui/layout/Layout.h"

namespace Telvo::VR::IME {

void DefaultCaret::OnCreated() {
    engine::SceneObject& object = Owner();
    engine::SceneObject* parent = object.Parent();
    object.GetOrAddComponent<engine::ui::LayoutElement>()->SetIgnoreLayout(true);
    m_renderer = object.GetOrAddComponent<engine::ui::CanvasRenderer>();
    if (!parent) return;
    object.SetLayer(parent->Layer());
    const engine::RectangleTransform* text = engine::RectangleTransform::Of(parent->Child(0));
    if (text && &text->Owner() != &object) {
        engine::RectangleTransform& place = *engine::RectangleTransform::Of(object);
        place.SetLocalRotation(text->LocalRotation());
        place.SetLocalScale(text->LocalScale());
        place.SetPivot(text->Pivot());
        place.SetAnchors(text->AnchorMin(), text->AnchorMax());
        place.SetSizeDelta(text->SizeDelta());
        place.SetAnchoredPosition3D(text->AnchoredPosition3D());
    }
    object.SetSiblingIndex(0);
}

void DefaultCaret::OnStarted() {
    // A caret without a field was copied together with a text field. The new text field creates its own
    // caret, so remove this one.
    if (!m_field) Owner().Destroy();
}

void DefaultCaret::MoveTo(int index, bool withSelection) {
    _index = index;
    if (!withSelection) _selectionAnchorIndex = index;
}

void DefaultCaret::ActivateCaret() {
    if (_blinkCoroutine.Running()) return;
    _isVisible = true;
    _blinkCoroutine = StartTask(Blink());
}

void DefaultCaret::DeactivateCaret() {
    _blinkCoroutine.Stop();
    _isVisible = false;
    if (m_field) m_field->MarkGeometryAsDirty();
}

engine::Task<> DefaultCaret::Blink() {
    const engine::Clock& clock = engine::Application::Get().clock;
    // `step`: time in the blinking cycle, in sixtieths of a second. It stands still while text is selected,
    // because a selection doesn't blink.
    for (float step = 0;; step += HasSelection() ? 0 : clock.UnscaledFrameTime() * 60) {
        Show(HasSelection() || std::sin(step * 0.08f) < 0);
        co_await engine::NextFrame();
    }
}

void DefaultCaret::Show(bool visible) {
    if (visible == _isVisible) return;
    _isVisible = visible;
    if (m_field) m_field->MarkGeometryAsDirty();
}

void DefaultCaret::Draw(const engine::Rectangle& place, engine::Colour colour,
                        engine::ui::VertexBuilder& shapes) {
    if (!Owner().ActiveInHierarchy()) return;
    if (_isVisible) shapes.AddQuad(place, engine::ui::PackColour(colour));
    shapes.FillMesh(_mesh);
    m_renderer->SetMesh(_mesh);
}

void DefaultCaret::DestroyCaret() {
    if (m_renderer) m_renderer->Clear();
    _mesh = {};
}

}  // namespace Telvo::VR::IME
