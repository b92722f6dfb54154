#include "client/ui/keyboard/editing/DefaultCaret.h"

#include <cmath>

#include "client/ui/keyboard/editing/IInputFieldController.h"
#include "engine/scene/Application.h"
#include "engine/ui/layout/Layout.h"

namespace Telvo::VR::IME {

namespace {

/// Gives `target` the same position, rotation, scale and size as `source` below the same parent.
void CopyPlacement(const engine::RectangleTransform& source, engine::RectangleTransform& target) {
    target.SetLocalRotation(source.LocalRotation());
    target.SetLocalScale(source.LocalScale());
    target.SetPivot(source.Pivot());
    target.SetAnchors(source.AnchorMin(), source.AnchorMax());
    target.SetSizeDelta(source.SizeDelta());
    target.SetAnchoredPosition3D(source.AnchoredPosition3D());
}

}  // namespace

void DefaultCaret::OnCreated() {
    engine::SceneObject& object = Owner();
    engine::SceneObject* parent = object.Parent();
    object.GetOrAddComponent<engine::ui::LayoutElement>()->SetIgnoreLayout(true);
    m_renderer = object.GetOrAddComponent<engine::ui::CanvasRenderer>();
    if (!parent) return;
    object.SetLayer(parent->Layer());

    // Take the place of the label that shows the text, because Draw() gets positions within that label. The
    // label is the first child.
    const engine::RectangleTransform* text = engine::RectangleTransform::Of(parent->Child(0));
    if (text && &text->Owner() != &object) CopyPlacement(*text, *engine::RectangleTransform::Of(object));

    // Become the first child instead, because the caret is drawn behind the text.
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

/// Lets the caret blink until DeactivateCaret() stops this task.
engine::Task<> DefaultCaret::Blink() {
    // The caret is visible while a sine wave is negative: in the second half of a cycle of about 1.3 seconds.
    constexpr float TicksPerSecond = 60, RadiansPerTick = 0.08f;
    const engine::Clock& clock = engine::Application::Get().clock;
    float ticks = 0;
    while (true) {
        // A selection doesn't blink.
        Show(HasSelection() || std::sin(ticks * RadiansPerTick) < 0);
        co_await engine::NextFrame();
        if (!HasSelection()) ticks += clock.UnscaledFrameTime() * TicksPerSecond;
    }
}

void DefaultCaret::Show(bool visible) {
    if (visible == _isVisible) return;
    _isVisible = visible;
    if (m_field) m_field->MarkGeometryAsDirty();
}

/// Adds the caret, or the selected part of a line, to `shapes`. Then draws everything that `shapes` contains,
/// in place of what was drawn before.
void DefaultCaret::Draw(const engine::Rectangle& place, engine::Colour colour,
                        engine::ui::VertexBuilder& shapes) {
    if (!Owner().ActiveInHierarchy()) return;

    // While the caret is invisible, `shapes` stays empty, and so does the mesh.
    if (_isVisible) shapes.AddQuad(place, engine::ui::PackColour(colour));
    shapes.FillMesh(_mesh);
    m_renderer->SetMesh(_mesh);
}

/// Despite its name, only removes the caret from the screen.
void DefaultCaret::DestroyCaret() {
    if (m_renderer) m_renderer->Clear();
    _mesh = {};
}

}  // namespace Telvo::VR::IME
