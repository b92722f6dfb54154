#include "client/ui/keyboard/editing/VrInputField.h"

#include "client/ui/keyboard/editing/DefaultCaret.h"
#include "client/ui/keyboard/editing/EditableText.h"
#include "client/ui/keyboard/editing/MultiLineInputFieldImpl.h"
#include "client/ui/keyboard/editing/VrInputFieldImpl.h"

namespace Telvo::VR::IME {

using engine::SceneObject;
using engine::ui::RebuildQueue;
using engine::ui::SelectionState;

/// Creates the caret and the editing logic.
void VrInputField::initialize() {
    const bool multiLine = _lineType == LineType::MultiLine;
    // Switch off markup, so that indexes count the characters as typed. Only a field with several lines wraps
    // its text.
    _textComponent->SetMarkup(false);
    _textComponent->SetWrap(multiLine);
    _editableText = std::make_unique<EditableText>(_textComponent);

    // The caret is an object of its own, because it's drawn behind the label's text.
    SceneObject* caretObject =
        SceneObject::Create(Owner().Name() + " Caret", _textComponent->Owner().Parent(), /*rectangle=*/true);
    m_caretObject = caretObject;
    const engine::Ref<DefaultCaret> caret = caretObject->AddComponent<DefaultCaret>();
    caret->SetInputFieldController(this);

    auto navigator = std::make_unique<CaretNavigator>(caret, *_editableText, *this);
    // Only a field with several lines accepts line breaks.
    if (multiLine) {
        _impl = std::make_unique<MultiLineInputFieldImpl>(
            caret, std::make_unique<BaseTextProcessor>(std::move(navigator)), *this, *_editableText);
    } else {
        _impl = std::make_unique<VrInputFieldImpl>(
            caret, std::make_unique<SingleLineInputProcessor>(std::move(navigator)), *this, *_editableText);
    }
}

AbstractInputField& VrInputField::EditingLogic() {
    if (!_impl) initialize();
    return *_impl;
}

// --- Text

std::string VrInputField::TextValue() const { return _impl ? _impl->TextValue() : std::string(); }

void VrInputField::SetTextValue(const std::string& value) {
    EditingLogic().SetTextValue(value);
    onValueChanged.Raise(TextValue());
}

void VrInputField::PopulateText(const std::string& text) {
    m_laidOutSize = _textComponent->Rectangle().Size();
    _editableText->Populate(text);
    MarkGeometryAsDirty();
}

void VrInputField::UpdateDisplayText(const std::string& text) {
    _editableText->UpdateDisplayText(text);
    if (_placeHolder) _placeHolder->SetActive(text.empty());
}

// --- Focus

bool VrInputField::IsInteractive() const { return _impl && _impl->IsInteractive() && IsInteractable(); }

/// Shows the keyboard, and makes it send its keys to this field.
void VrInputField::ActivateInputField() {
    if (!ActiveAndEnabled() || !IsInteractable()) return;
    EditingLogic().ActivateInputField();

    const engine::Ref<IKeyboard> keyboard = AbstractInputField::Keyboard;
    if (!keyboard) return;
    if (!keyboard->IsActive()) keyboard->SetActive(true);
    keyboard->SetInputField(this);
}

void VrInputField::DeactivateInputField() {
    if (_impl) _impl->DeactivateInputField();
}

void VrInputField::OnEnabled() {
    if (!_impl) initialize();
    m_labelChanges = _textComponent->OnGeometryChanged.Subscribe({this, &VrInputField::MarkGeometryAsDirty});
}

void VrInputField::OnDisabled() {
    DeactivateInputField();
    m_labelChanges.End();
    RebuildQueue::Unregister(*this);
}

void VrInputField::OnDestroyed() {
    if (m_caretObject) m_caretObject->Destroy();
}

void VrInputField::OnSelect(engine::ui::EventData& data) {
    Selectable::OnSelect(data);
    ActivateInputField();
}

void VrInputField::OnStateChanged(SelectionState state, bool instant) {
    // While the field is active, a press only moves the caret. The field doesn't look pressed then.
    if (state == SelectionState::Pressed && IsInteractive()) state = SelectionState::Highlighted;
    if (state == SelectionState::Disabled) DeactivateInputField();
    Selectable::OnStateChanged(state, instant);
}

// --- Pointers

/// Returns whether the field handles this press or drag.
bool VrInputField::HandlesPointer(const engine::ui::PointerData& data) const {
    constexpr int PrimaryButton = 0;
    return data.button == PrimaryButton && ActiveAndEnabled() && IsInteractable();
}

void VrInputField::OnPointerClick(engine::ui::PointerData&) { ActivateInputField(); }

void VrInputField::OnPointerDown(engine::ui::PointerData& data) {
    if (!HandlesPointer(data)) return;
    Selectable::OnPointerDown(data);
    EditingLogic().OnPointerDown(data);
    MarkGeometryAsDirty();
}

void VrInputField::OnDrag(engine::ui::PointerData& data) {
    if (HandlesPointer(data)) EditingLogic().OnDrag(data);
}

// --- Drawing

void VrInputField::MarkGeometryAsDirty() {
    if (ActiveAndEnabled()) RebuildQueue::Register(this);
}

void VrInputField::Rebuild(engine::ui::RebuildStage stage) {
    // Wait for the last stage, because the caret needs the finished layout of the text.
    if (stage != engine::ui::RebuildStage::LatePreRender || !_impl) return;

    // If the layout has changed the size of the field since the last update, determine the visible part of
    // the text again.
    if (m_laidOutSize != _textComponent->Rectangle().Size()) UpdateText();
    _impl->DrawCaretOrSelection();
}

}  // namespace Telvo::VR::IME
