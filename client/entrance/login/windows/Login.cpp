#include "client/entrance/login/windows/Login.h"

#include "engine/audio/Microphone.h"
#include "engine/base/Text.h"

namespace Telvo::Zuzi::QEL::Login {

using engine::ui::Button;

void Login::OnCreated() {
    SetUp();
    for (int part = Digit1; part <= Digit0; ++part) {
        const std::string digit = TextOf(Get<Button>(part)).Text();
        Get<Button>(part).onClick += {this, [this, digit] { AddDigit(digit); }};
    }
    Get<Button>(Backspace).onClick += {this, &Login::DeleteLastDigit};
    Get<Button>(Enter).onClick += {this, &Login::RequestCode};
    Get<Button>(SwitchASR).SetInteractable(!engine::Microphone::Devices().empty());
    Get<Button>(SwitchASR).onClick += {this, [this] {
                                           ShowVoiceInput(true);
                                           StartASR();
                                       }};
    Get<Button>(SwitchKeyboard).onClick += {this, [this] { ShowVoiceInput(false); }};
}

// --- Voice input

void Login::ShowVoiceInput(bool voice) {
    Find(Keyboard).SetActive(!voice);
    Find(SwitchASR).SetActive(!voice);
    Find(ASRPanel).SetActive(voice);
    Find(SwitchKeyboard).SetActive(voice);
}

void Login::ShowListening(bool listening) {
    LoginWindow::ShowListening(listening);
    Find(Listening).SetActive(listening);
    Find(Loading).SetActive(!listening);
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

void Login::RefocusField() {
    // Give the focus back to the text field, because pressing the key has taken it away.
    itemInputField->ActivateInputField();
    itemInputField->MoveToEnd();
    tips.Hide(Find(ErrorTip));
    tips.Hide(Find(BanTip));
}

void Login::OnSelectedField(bool selected) { Find(Digit1).Parent()->Parent()->SetActive(selected); }

void Login::OnCodeSent() { SetButtonEnabled(Get<Button>(Enter), false); }

void Login::ShowPage(const std::string& text) {
    Find(Keyboard).Parent()->SetActive(false);
    LoginWindow::ShowPage(text);
}

// --- Places for one button or two

void Login::SetButtonMode(int mode) {
    loginButton->Owner().SetActive(false);
    visitorButton->Owner().SetActive(false);
    const auto show = [](Button& button, const engine::Ref<engine::Transform>& room, size_t place) {
        button.Owner().SetActive(true);
        if (!room) return;
        button.Owner().SetParent(&room->Owner().Child(place), false);
        button.Transform().SetLocalPosition({});
    };
    if (mode == 1) show(*loginButton, mode1, 0);
    if (mode != 2) return;
    show(*loginButton, mode2, 0);
    show(*visitorButton, mode2, 1);
}

}  // namespace Telvo::Zuzi::QEL::Login
