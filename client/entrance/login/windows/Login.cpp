#include "client/entrance/login/windows/Login.h"

#include "engine/audio/Microphone.h"
#include "engine/base/Text.h"

namespace Telvo::Zuzi::QEL::Login {

using engine::SceneObject;
using engine::ui::Button;

void Login::OnCreated() {
    SetUp();

    // The keypad. Each key shows the digit that it adds.
    for (int part = Digit1; part <= Digit0; ++part) {
        const std::string digit = TextOf(Get<Button>(part)).Text();
        Get<Button>(part).onClick += {this, [this, digit] { AddDigit(digit); }};
    }
    Get<Button>(Backspace).onClick += {this, &Login::DeleteLastDigit};
    // The Enter key is only for the phone number. It's disabled when the code has been sent.
    Get<Button>(Enter).onClick += {this, &Login::RequestCode};

    // Voice input
    const bool hasMicrophone = !engine::Microphone::Devices().empty();
    const auto startVoiceInput = [this] {
        ShowVoiceInput(true);
        StartASR();
    };
    Get<Button>(SwitchASR).SetInteractable(hasMicrophone);
    Get<Button>(SwitchASR).onClick += {this, startVoiceInput};
    Get<Button>(SwitchKeyboard).onClick += {this, [this] { ShowVoiceInput(false); }};
}

// --- Voice input

/// Shows the panel for voice input or, if `voice` is false, the keypad. Each comes with the button that
/// switches to the other one.
void Login::ShowVoiceInput(bool voice) {
    Find(Keyboard).SetActive(!voice);
    Find(SwitchASR).SetActive(!voice);
    Find(ASRPanel).SetActive(voice);
    Find(SwitchKeyboard).SetActive(voice);
}

void Login::ShowListening(bool listening) {
    LoginWindow::ShowListening(listening);
    Find(Listening).SetActive(listening);
    Find(NotListening).SetActive(!listening);
    Find(StartSpeaking).SetActive(!listening);
}

// --- The keypad

void Login::AddDigit(const std::string& digit) {
    if (!itemInputField) return;
    itemInputField->SetText(itemInputField->Text() + digit);
    RefocusField();
}

void Login::DeleteLastDigit() {
    if (!itemInputField) return;
    std::u32string text = engine::ToCodePoints(itemInputField->Text());
    if (!text.empty()) text.pop_back();
    itemInputField->SetText(engine::ToUtf8(text));
    RefocusField();
}

/// Called after a key of the keypad has changed the text.
void Login::RefocusField() {
    // Give the focus back to the text field, because pressing the key has taken it away.
    itemInputField->ActivateInputField();
    itemInputField->MoveToEnd();
    // These tips are about the old text.
    tips.Hide(Find(ErrorTip));
    tips.Hide(Find(BanTip));
}

/// Called when a text field has been selected or deselected. The keypad is visible only while one is
/// selected.
void Login::ShowKeypad(bool visible) {
    // The keys are in a panel, and this panel is in the area for the keypad and voice input.
    const SceneObject& keys = *Find(Digit1).Parent();
    keys.Parent()->SetActive(visible);
}

/// Called when a code has been sent. Disables the keypad's Enter key for good. To request another code, the
/// user has to press the button beside the field for the code.
void Login::DisableEnterKey() { SetButtonEnabled(Get<Button>(Enter), false); }

void Login::ShowPage(Page page) {
    // Hide the keypad. It appears again when the user selects a text field.
    Find(Keyboard).Parent()->SetActive(false);
    LoginWindow::ShowPage(page);
}

// --- Places for one button or two

void Login::SetButtonMode(int mode) {
    loginButton->Owner().SetActive(false);
    visitorButton->Owner().SetActive(false);
    constexpr int OnlyLogin = 1, LoginAndVisitor = 2;
    if (mode == OnlyLogin) {
        PlaceButton(*loginButton, mode1, 0);
    } else if (mode == LoginAndVisitor) {
        PlaceButton(*loginButton, mode2, 0);
        PlaceButton(*visitorButton, mode2, 1);
    }
}

/// Shows a button on the child `place` of `places`. If `places` is null, the button stays where it is.
void Login::PlaceButton(Button& button, const engine::Ref<engine::Transform>& places, size_t place) {
    button.Owner().SetActive(true);
    if (!places) return;
    button.Owner().SetParent(&places->Owner().Child(place), /*keepWorld=*/false);
    button.Transform().SetLocalPosition({});
}

}  // namespace Telvo::Zuzi::QEL::Login
