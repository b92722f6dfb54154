#pragma once

#include "client/ui/keyboard/editing/ICaret.h"
#include "engine/ui/CanvasRenderer.h"

namespace Telvo::VR::IME {

/// A blinking caret, drawn behind the text. Created by its text field.
class DefaultCaret : public engine::Component, public ICaret {
public:
    IInputFieldController* InputFieldController() const override { return m_field.Get(); }
    void SetInputFieldController(IInputFieldController* field) override { m_field = field; }
    void ActivateCaret() override;
    void DeactivateCaret() override;
    void Draw(const engine::Rectangle& place, engine::Colour colour,
              engine::ui::VertexBuilder& shapes) override;
    int GetIndex() const override { return _index; }
    int GetSelectionIndex() const override { return _selectionAnchorIndex; }
    bool HasSelection() const { return _index != _selectionAnchorIndex; }
    void DestroyCaret() override;
    bool IsVisible() const override { return _isVisible; }
    void MoveTo(int index, bool withSelection) override;

    void OnCreated() override;
    void OnStarted() override;
    void OnDisabled() override { DestroyCaret(); }

    BOOST_DESCRIBE_CLASS(DefaultCaret, (engine::Component), (), (), ())

private:
    engine::Task<> Blink();
    void Show(bool visible);

    engine::ui::CanvasMesh _mesh;
    engine::Ref<engine::ui::CanvasRenderer> m_renderer;
    engine::Ref<IInputFieldController> m_field;
    engine::TaskHandle _blinkCoroutine;
    int _index = 0, _selectionAnchorIndex = 0;
    bool _isVisible = false;
};

}  // namespace Telvo::VR::IME
