#pragma once

#include "client/ui/keyboard/editing/VrInputField.h"

namespace Telvo::VR::IME {

/// A text field with a button that clears it. The button is visible while the field contains text.
class VrInputFieldCustom : public VrInputField {
public:
    void OnCreated() override {
        if (_deleteButton) m_clicks = _deleteButton->onClick.Subscribe({this, &VrInputFieldCustom::Clear});
    }
    void OnFrame() override {
        if (_deleteButton) _deleteButton->Owner().SetActive(!TextValue().empty());
    }

    BOOST_DESCRIBE_CLASS(VrInputFieldCustom, (VrInputField), (), (), (_deleteButton))

private:
    void Clear() { SetTextValue(""); }

    engine::Ref<engine::ui::Button> _deleteButton;
    engine::Subscription m_clicks;
};

}  // namespace Telvo::VR::IME
