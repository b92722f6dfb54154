#include "client/entrance/login/windows/LoginWindow.h"

#include <algorithm>
#include <cmath>

#include "client/core/Lang.h"
#include "client/core/Message.h"
#include "client/core/Utils.h"
#include "client/entrance/login/Utils.h"
#include "client/ui/events/UIEvents.h"
#include "client/voice/chat/ASRHelper.h"
#include "engine/audio/Microphone.h"
#include "engine/base/Text.h"
#include "engine/scene/Application.h"
#include "engine/ui/widgets/Image.h"

namespace Telvo::Zuzi::QEL::Login {

using engine::SceneObject;
using engine::ui::Button;
using engine::ui::InputField;
using engine::ui::PressTrigger;
using engine::ui::TextGraphic;

namespace {

constexpr const char *TEXT_GET_VERIFY_NUMBER = "获取短信验证码",
                     *TEXT_VERIFY_NUMBER_COUNTDOWN = "验证码已发送（{0}）",
                     *TEXT_VERIFY_NUMBER_SEND = "已下发验证码至 ";
constexpr engine::Colour BUTTON_NORMAL_COLOR{1, 1, 1, 1}, BUTTON_DISABLE_COLOR{1, 1, 1, 0.3f};
/// Seconds for which the tip "code sent" is shown. Each further code that is sent adds the same time.
constexpr double SentTipSeconds = 5;

std::string Translated(const char* key) { return MetaCore::Lang::Instance().FormatString(key); }

/// Characters that CleanText() removes: separators between digits, and invisible characters in numbers that
/// were copied from address books.
constexpr std::u32string_view IgnoredCharacters = U" -\u3000\u00A0\u202A\u202C\u202D";

/// Returns the field's text without the characters in `IgnoredCharacters`. Turns full-width digits, which
/// Chinese keyboards can type, into normal ones.
std::string CleanText(const InputField& field) {
    std::u32string letters = engine::ToCodePoints(field.Text());
    std::erase_if(letters,
                  [](char32_t letter) { return IgnoredCharacters.find(letter) != IgnoredCharacters.npos; });
    for (char32_t& letter : letters) {
        if (letter >= U'０' && letter <= U'９') letter += U'0' - U'０';
    }
    return engine::ToUtf8(letters);
}

bool IsCode(const std::string& text) {
    return !text.empty() && std::ranges::all_of(text, [](char c) { return c >= '0' && c <= '9'; });
}

bool IsPhoneNumber(const std::string& text) { return IsCode(text) && text.size() == 11 && text[0] == '1'; }

void Send(EventType type, engine::Payload payload = {}) {
    if (const auto service = Utils::Service()) service->EventCenter().Send(type, std::move(payload));
}

void ShowSprite(const InputField& field, const engine::Asset<engine::ui::Sprite>& sprite) {
    if (auto* background = dynamic_cast<engine::ui::Image*>(field.Target()))
        background->SetStateSprite(sprite);
}

}  // namespace

SceneObject& LoginWindow::Find(int part) const { return *MetaCore::Utils::Get(part, this); }

TextGraphic& LoginWindow::TextOf(const Button& button) {
    return *button.Owner().GetComponentBelow<TextGraphic>(true);
}

void LoginWindow::SetButtonEnabled(Button& button, bool on) {
    if (button.Enabled() == on) return;
    button.SetEnabled(on);
    TextOf(button).SetColour(on ? BUTTON_NORMAL_COLOR : BUTTON_DISABLE_COLOR);
    if (!on) button.Target()->SetTint(button.colours.disabled);
}

void LoginWindow::SetUp() {
    phoneNumberInputField = &Get<InputField>(PhoneField);
    verifyNumberInputField = &Get<InputField>(CodeField);
    getVerifyNumberButton = &Get<Button>(GetCode);
    loginButton = &Get<Button>(LoginButton);
    visitorButton = &Get<Button>(Visitor);
    selectAccountButton = &Get<Button>(SelectAccount);

    SetUpField(*phoneNumberInputField, "PhoneNumbeDeleteButton");
    SetUpField(*verifyNumberInputField, "VerifyNumbeDeleteButton");
    Get<PressTrigger>(PanelRoot).onDown = {this, [this](engine::ui::PointerData&) { DeselectField(); }};

    getVerifyNumberButton->onClick += {this, &LoginWindow::RequestCode};
    loginButton->onClick += {this, &LoginWindow::SignIn};
    visitorButton->onClick += {this, &LoginWindow::EnterAsVisitor};
    selectAccountButton->onClick += {this, [this] { ShowPage(Translated("login_welcome")); }};
    // In both text fields, the Return key does the same as the button beside the field.
    phoneNumberInputField->onSubmit += {this, [this](const std::string&) { getVerifyNumberButton->Press(); }};
    verifyNumberInputField->onSubmit += {this, [this](const std::string&) { loginButton->Press(); }};
    SetButtonEnabled(*getVerifyNumberButton, false);
    SetButtonEnabled(*loginButton, false);
    for (const UI::Protocol::UIClickEvent* speak :
         Owner().GetComponentsBelow<UI::Protocol::UIClickEvent>(true))
        speak->Owner().GetComponent<Button>()->SetInteractable(!engine::Microphone::Devices().empty());

    if (const auto service = Utils::Service())
        service->EventCenter().AddLisnter({this, &LoginWindow::OnLoginEvent});
    ShowPage(Translated("login_welcome"));
}

void LoginWindow::OnDestroyed() {
    m_voiceInput = nullptr;
    if (const auto service = Utils::Service())
        service->EventCenter().RemoveListener({this, &LoginWindow::OnLoginEvent});
    Send(EventType::StopLooperLoginCheck);
}

// --- The fields

void LoginWindow::SetUpField(InputField& field, const std::string& deleteButton) {
    field.caretBlinkRate = 1;
    field.GetComponent<PressTrigger>()->onDown = {
        this, [this, &field](engine::ui::PointerData&) { SelectField(field); }};
    const engine::Ref<Button> erase = field.Owner().Parent()->Find(deleteButton)->GetComponent<Button>();
    erase->onClick += {this, [&field] {
                           field.SetText("");
                           field.DeactivateInputField();
                       }};
    const auto showErase = [erase](const std::string& text) { erase->Owner().SetActive(!text.empty()); };
    field.onValueChanged += {this, showErase};
    field.onValueChanged += {this, [this, length = field.Text().size()](const std::string& text) mutable {
                                 // Hide these tips, because they are about the old text.
                                 tips.Hide(Find(ErrorTip));
                                 tips.Hide(Find(BanTip));
                                 // Stop voice input when the user types, or it would overwrite the text with
                                 // what is said nearby. Deleting text doesn't stop it: the user may delete an
                                 // old text in order to say a new one.
                                 if (text.size() > std::exchange(length, text.size())) StopASR();
                                 // Update the buttons now: the user may press Return in the same frame as the
                                 // last digit.
                                 OnFrame();
                             }};
    showErase(field.Text());
}

void LoginWindow::SelectField(InputField& field) {
    itemInputField = &field;
    field.ActivateInputField();
    OnSelectedField(true);
}

void LoginWindow::DeselectField() {
    if (itemInputField) ShowSprite(*itemInputField, itemInputField->sprites.disabled);
    itemInputField = nullptr;
    OnSelectedField(false);
}

// --- Voice input

bool LoginWindow::OnUIEventListener(const std::string& EventType, SceneObject& go) {
    if (EventType != "speak") return true;
    if (const auto field = go.Parent()->GetComponentBelow<InputField>()) {
        // Cancel voice input for the other text field.
        if (itemInputField != field.Get()) m_voiceInput = nullptr;
        itemInputField = field.Get();
        OnSelectedField(true);
    }
    StartASR();
    return false;
}

void LoginWindow::StartASR() {
    if (engine::Microphone::Devices().empty()) return tips.Show(Find(ErrorTip), "这台设备没有麦克风");
    ShowListening(true);
    // The callback runs only while the object in `m_voiceInput` exists. So don't replace that object: if the
    // user presses the button again, the result of the first recording may still arrive, and should be used.
    if (!m_voiceInput) m_voiceInput = std::make_shared<char>();
    const auto answered = [this](bool ok, const std::string& message, const std::string& text) {
        StartASRResults(ok, message, text);
    };
    MetaCore::ASRHelper::Instance()->ASRStartRecord({m_voiceInput, answered}, 3, 3, 0.5f);
}

void LoginWindow::StopASR() {
    if (std::exchange(m_voiceInput, nullptr)) ShowListening(false);
}

void LoginWindow::StartASRResults(bool ok, const std::string&, const std::string& text) {
    constexpr size_t DigitsOfCode = 6;
    ShowListening(false);
    if (!ok) return tips.Show(Find(ErrorTip), "没有听清，请再说一次");
    if (!itemInputField) return;
    const std::u32string said = engine::ToCodePoints(text);
    const bool isCode = &*itemInputField == &*verifyNumberInputField;
    // Set `m_voiceInput` to null during SetText(). Otherwise, SetText() would cancel voice input, as typing
    // does. The user may already be speaking again, to correct the text.
    const auto speaker = std::exchange(m_voiceInput, nullptr);
    itemInputField->SetText(isCode ? engine::ToUtf8(said.substr(0, DigitsOfCode)) : text);
    m_voiceInput = speaker;
}

void LoginWindow::ShowListening(bool listening) {
    if (listening)
        tips.Show(Find(SpeakTip));
    else
        tips.Hide(Find(SpeakTip));
}

void LoginWindow::OnFrame() {
    const double now = engine::Now();
    UpdateCountdown(now);
    if (m_countdownEnd == 0) {
        const std::string number = CleanText(*phoneNumberInputField);
        SetButtonEnabled(*getVerifyNumberButton, IsPhoneNumber(number));
        UpdateNumberTip(number);
    }
    if (verifyNumberSended) SetButtonEnabled(*loginButton, IsCode(CleanText(*verifyNumberInputField)));
    if (itemInputField) ShowSprite(*itemInputField, itemInputField->sprites.selected);
}

/// Shows or hides the tip about wrong phone numbers, but only when the number has changed. Otherwise, the tip
/// must stay: the account service may have rejected a number that looks valid.
void LoginWindow::UpdateNumberTip(const std::string& number) {
    if (number == m_checkedNumber) return;
    m_checkedNumber = number;
    const bool whole = engine::ToCodePoints(number).size() == 11;
    if (number.empty() || (whole && number[0] == '1'))
        tips.Hide(Find(WrongNumberTip));
    else if (whole)
        tips.Show(Find(WrongNumberTip));
}

// --- The user's requests

void LoginWindow::RequestCode() {
    const std::string number = CleanText(*phoneNumberInputField);
    if (!IsPhoneNumber(number)) return tips.Show(Find(WrongNumberTip));
    phoneNumber = number;
    // Clear the old code. Otherwise, the user would type the new one behind it.
    verifyNumberInputField->SetText("");
    Send(EventType::GetVerifyNumber, phoneNumber);
}

void LoginWindow::SignIn() {
    const std::string code = CleanText(*verifyNumberInputField);
    if (!IsCode(code)) return;
    SetWaiting(true);
    using Info = MetaCore::Message::AccountVerifyNumberLoginInfo;
    Send(EventType::VerifyNumberLogin, std::make_shared<Info>(Info{phoneNumber, code}));
}

void LoginWindow::EnterAsVisitor() {
    Send(EventType::AnonymousLogin);
    Utils::CloseWindow(&Owner());
}

void LoginWindow::SetWaiting(bool waiting) {
    loginButton->SetInteractable(!waiting);
    visitorButton->SetInteractable(!waiting);
}

// --- Responses

void LoginWindow::OnLoginEvent(EventType type, const engine::Payload& payload) {
    if (type == EventType::OnGetVerifyNumberSuccessed) {
        ShowCodeSent();
    } else if (type == EventType::OnSendAuthSMS) {
        SetWaiting(false);
        ShowPage(Translated("login_tophone"));
    } else if (type == EventType::OnSMSError) {
        if (const auto error = payload.GetShared<MetaCore::Message::SMSErrorInfo>())
            OnSMSError(error->resultCode, error->resultMsg);
    }
}

void LoginWindow::OnSMSError(int32_t code, const std::string& message) {
    SetWaiting(false);
    engine::LogError("##### Login OnSMSError:{0}", code);
    switch (code) {
        case 2:
            return tips.Show(Find(ErrorTip), message);
        case 3:
            return tips.Show(Find(WrongNumberTip));
        case 14:
            return ShowPage(Translated("login_anomaly"));
        case 33:
            return tips.Show(Find(BanTip));
        case 30001:
            return tips.Show(Find(ErrorTip), "验证码不存在或已经过期,请重新输入");
        case 30002:
            return tips.Show(Find(ErrorTip), "验证码验证失败,请重新输入");
        default:
            OnOtherError(code);
    }
}

void LoginMobilePC::OnOtherError(int32_t code) {
    constexpr int32_t FrequencyControl = 30000;
    if (code == FrequencyControl) ShowPage(Translated("login_tophone"));
}

void LoginWindow::ShowCodeSent() {
    const double now = engine::Now();
    verifyNumberSended = true;
    OnCodeSent();
    // Select the field for the code, unless the user has deselected the text fields or changed the phone
    // number.
    if (itemInputField && CleanText(*phoneNumberInputField) == phoneNumber)
        SelectField(*verifyNumberInputField);
    m_countdownEnd = now + VERIFY_NUMBER_COUNTDOWN_TIME;
    SetButtonEnabled(*getVerifyNumberButton, false);
    if (m_sentTipEnd == 0) {
        tips.Show(Find(CodeSentTip), TEXT_VERIFY_NUMBER_SEND + phoneNumberInputField->Text());
        m_sentTipEnd = now;
    }
    m_sentTipEnd += SentTipSeconds;
    UpdateCountdown(now);
}

/// Updates the countdown for the next code, and hides the tip "code sent" when its time is over. Uses the
/// clock instead of counting frames, because the window gets no frames while a dialog hides it.
void LoginWindow::UpdateCountdown(double now) {
    if (m_sentTipEnd != 0 && now >= m_sentTipEnd) {
        m_sentTipEnd = 0;
        tips.Hide(Find(CodeSentTip));
    }
    if (m_countdownEnd == 0) return;
    const int left = std::max(0, static_cast<int>(std::ceil(m_countdownEnd - now)));
    if (left == 0) m_countdownEnd = 0;
    if (std::exchange(m_countdownShown, left) == left) return;
    TextGraphic& text = TextOf(*getVerifyNumberButton);
    text.SetText(left > 0 ? engine::Format(TEXT_VERIFY_NUMBER_COUNTDOWN, left) : TEXT_GET_VERIFY_NUMBER);
    // The button is disabled during the countdown, but its text must be readable.
    text.SetColour(left > 0 ? BUTTON_NORMAL_COLOR : BUTTON_DISABLE_COLOR);
}

void LoginWindow::ShowPage(const std::string& text) {
    const bool toPhone = text == Translated("login_tophone"),
               explains = toPhone || text == Translated("login_anomaly");
    Get<TextGraphic>(Title).SetText(text);
    loginButton->Owner().SetActive(!explains);
    phoneNumberInputField->Owner().Parent()->SetActive(!explains);
    getVerifyNumberButton->Owner().Parent()->SetActive(!explains);
    Find(Particulars).SetActive(explains);
    selectAccountButton->Owner().SetActive(explains);
    if (!explains) return tips.Hide(Find(ParticularsTip));
    Get<TextGraphic>(Particulars)
        .SetText(Translated(toPhone ? "login_particulars_toomany" : "login_particulars_anomaly"));
    tips.Show(Find(ParticularsTip));
}

}  // namespace Telvo::Zuzi::QEL::Login
