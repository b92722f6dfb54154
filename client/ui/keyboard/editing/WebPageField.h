#pragma once

#include "client/ui/keyboard/editing/IVrInputField.h"
#include "engine/media/web/WebPage.h"

namespace Telvo::VR::IME {

/// Lets the headset's keyboard write into the web page beside it. The keyboard comes up once a text field of
/// the page has been pressed.
///
/// In a template it comes before the page, and so hears first of a press that takes the keys away from a
/// text.
class WebPageField : public engine::Component,
                     public engine::ui::DownHandler,
                     public engine::ui::ClickHandler,
                     public IVrInputField {
public:
    /// The page keeps its text to itself.
    std::string TextValue() const override { return ""; }
    std::string text() const override { return ""; }
    void SetTextValue(const std::string& value) override;
    void SetText(const std::string& value) override { SetTextValue(value); }
    void ProcessEvent(const engine::ui::KeyEvent& event) override;
    void ActivateInputField() override;
    void DeactivateInputField() override { m_pressed = false; }
    /// Sends nothing, for the page may sell something.
    void FinishInput() override {}
    void UpdateText() override {}
    bool IsInteractive() const override { return m_page && ActiveAndEnabled() && m_page->Editing(); }

    void OnCreated() override { m_page = GetComponent<engine::WebPage>(); }
    void OnPointerDown(engine::ui::PointerData&) override;
    void OnPointerClick(engine::ui::PointerData&) override { m_pressed = true; }
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(WebPageField, (engine::Component), (), (), ())

private:
    engine::Ref<engine::WebPage> m_page;
    /// The page hasn't said yet whether that was a text field.
    bool m_pressed = false;
};

}  // namespace Telvo::VR::IME
