#pragma once

#include "client/ui/keyboard/editing/IVrInputField.h"
#include "engine/media/web/WebPage.h"

namespace Telvo::VR::IME {

/// Connects the headset's keyboard with the web page on the same object. The keyboard appears when the user
/// has pressed a text field of the page.
///
/// In a template, this component must come before the WebPage, so that it handles presses first. That way, it
/// can send unfinished input to the page before the press moves the focus to another text field.
class WebPageField : public engine::Component,
                     public engine::ui::DownHandler,
                     public engine::ui::ClickHandler,
                     public IVrInputField {
public:
    /// Returns an empty text, because a page's text can't be read.
    std::string TextValue() const override { return ""; }
    std::string text() const override { return ""; }
    void SetTextValue(const std::string& value) override;
    void SetText(const std::string& value) override { SetTextValue(value); }
    void ProcessEvent(const engine::ui::KeyEvent& event) override;
    void ActivateInputField() override;
    void DeactivateInputField() override { m_awaitsFocus = false; }
    /// Does nothing: submitting the page's form could buy something.
    void FinishInput() override {}
    void UpdateText() override {}
    bool IsInteractive() const override { return m_page && ActiveAndEnabled() && m_page->IsEditing(); }

    void OnCreated() override { m_page = GetComponent<engine::WebPage>(); }
    void OnPointerDown(engine::ui::PointerData&) override;
    void OnPointerClick(engine::ui::PointerData&) override { m_awaitsFocus = true; }
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(WebPageField, (engine::Component), (), (), ())

private:
    engine::Ref<engine::WebPage> m_page;
    /// True from a press on the page until the page reports that one of its text fields has the focus.
    bool m_awaitsFocus = false;
};

}  // namespace Telvo::VR::IME
