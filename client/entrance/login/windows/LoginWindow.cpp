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

/// Number of digits of a phone number.
constexpr size_t PhoneNumberLength = 11;

/// Error codes of the account service.
enum SmsErrorCode : int32_t {
    EmptyNumber = 2,
    InvalidNumber = 3,
    AccountAnomaly = 14,
    Banned = 33,
    FrequencyControl = 30000,
    CodeExpired = 30001,
    WrongCode = 30002
};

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
        const bool isFullWidthDigit = letter >= U'０' && letter <= U'９';
        if (isFullWidthDigit) letter += U'0' - U'０';
    }
    return engine::ToUtf8(letters);
}

bool IsCode(const std::string& text) {
    return !text.empty() && std::ranges::all_of(text, [](char c) { return c >= '0' && c <= '9'; });
}

bool IsPhoneNumber(const std::string& text) {
    return IsCode(text) && text.size() == PhoneNumberLength && text[0] == '1';
}

void Send(EventType type, engine::Payload payload = {}) {
    if (const auto service = Utils::Service()) service->EventCenter().Send(type, std::move(payload));
}

/// Shows `sprite` as the background of the field.
void ShowSprite(const InputField& field, const engine::Asset<engine::ui::Sprite>& sprite) {
    if (auto* background = dynamic_cast<engine::ui::Image*>(field.Target()))
        background->SetStateSprite(sprite);
}

}  // namespace

SceneObject& LoginWindow::Find(int part) const { return *MetaCore::Utils::Get(part, this); }

TextGraphic& LoginWindow::TextOf(const Button& button) {
    return *button.Owner().GetComponentBelow<TextGraphic>(/*withInactive=*/true);
}

void LoginWindow::SetButtonEnabled(Button& button, bool on) {
    if (button.Enabled() == on) return;
    button.SetEnabled(on);
    TextOf(button).SetColour(on ? BUTTON_NORMAL_COLOR : BUTTON_DISABLE_COLOR);
    // The disabled component no longer updates its colour, so set it here.
    if (!on) button.Target()->SetTint(button.colours.disabled);
}

/// Finds the window's parts, and connects them with their actions.
void LoginWindow::SetUp() {
    phoneNumberInputField = &Get<InputField>(PhoneField);
    verifyNumberInputField = &Get<InputField>(CodeField);
    getVerifyNumberButton = &Get<Button>(GetCode);
    loginButton = &Get<Button>(LoginButton);
    visitorButton = &Get<Button>(Visitor);
    selectAccountButton = &Get<Button>(SelectAccount);

    SetUpField(*phoneNumberInputField, "PhoneNumbeDeleteButton");
    SetUpField(*verifyNumberInputField, "VerifyNumbeDeleteButton");
    // A press beside the text fields deselects them.
    Get<PressTrigger>(PanelRoot).onDown = {this, [this](engine::ui::PointerData&) { DeselectField(); }};

    getVerifyNumberButton->onClick += {this, &LoginWindow::RequestCode};
    loginButton->onClick += {this, &LoginWindow::SignIn};
    visitorButton->onClick += {this, &LoginWindow::EnterAsVisitor};
    // The pages that explain a problem have this button, so that the user can try another phone number.
    selectAccountButton->onClick += {this, [this] { ShowPage(Page::SignIn); }};
    // In the field for the phone number, the Return key requests a code. In the other one, it signs the user
    // in.
    phoneNumberInputField->onSubmit += {this, [this](const std::string&) { getVerifyNumberButton->Press(); }};
    verifyNumberInputField->onSubmit += {this, [this](const std::string&) { loginButton->Press(); }};
    SetButtonEnabled(*getVerifyNumberButton, false);
    SetButtonEnabled(*loginButton, false);

    // The objects with a UIClickEvent are the buttons for voice input.
    for (const UI::Protocol::UIClickEvent* speak :
         Owner().GetComponentsBelow<UI::Protocol::UIClickEvent>(/*withInactive=*/true)) {
        const bool hasMicrophone = !engine::Microphone::Devices().empty();
        speak->Owner().GetComponent<Button>()->SetInteractable(hasMicrophone);
    }

    if (const auto service = Utils::Service())
        service->EventCenter().AddLisnter({this, &LoginWindow::OnLoginEvent});
    ShowPage(Page::SignIn);
}

void LoginWindow::OnDestroyed() {
    // Cancel voice input.
    m_voiceInput = nullptr;
    if (const auto service = Utils::Service())
        service->EventCenter().RemoveListener({this, &LoginWindow::OnLoginEvent});
    // The account SDK checks regularly whether the user has signed in. Stop that.
    Send(EventType::StopLooperLoginCheck);
}

// --- The fields

/// Sets up a text field. `deleteButton`: name of the button that clears it.
void LoginWindow::SetUpField(InputField& field, const std::string& deleteButton) {
    field.caretBlinkRate = 1;
    const auto onPress = [this, &field](engine::ui::PointerData&) { SelectField(field); };
    field.GetComponent<PressTrigger>()->onDown = {this, onPress};

    // The button that clears the field is visible only if there is a text.
    const engine::Ref<Button> clearButton =
        field.Owner().Parent()->Find(deleteButton)->GetComponent<Button>();
    const auto clearField = [&field] {
        field.SetText("");
        field.DeactivateInputField();
    };
    const auto showClearButton = [clearButton](const std::string& text) {
        clearButton->Owner().SetActive(!text.empty());
    };
    clearButton->onClick += {this, clearField};
    field.onValueChanged += {this, showClearButton};

    // Typing stops voice input, but deleting text doesn't. So OnTextChanged() has to know which of them it
    // was.
    auto onValueChanged = [this, length = field.Text().size()](const std::string& text) mutable {
        const bool hasGrown = text.size() > length;
        length = text.size();
        OnTextChanged(hasGrown);
    };
    field.onValueChanged += {this, onValueChanged};
    showClearButton(field.Text());
}

/// Called when the text of a field has changed. `hasGrown`: whether the text is longer than before.
void LoginWindow::OnTextChanged(bool hasGrown) {
    // Hide these tips, because they are about the old text.
    tips.Hide(Find(ErrorTip));
    tips.Hide(Find(BanTip));

    // Stop voice input when the user types, or it would overwrite the text with what is said nearby. Deleting
    // text doesn't stop it: the user may delete an old text in order to say a new one.
    const bool isTyping = hasGrown && !m_isWritingSpeech;
    if (isTyping) StopASR();

    // Update the buttons now: the user may press Return in the same frame as the last digit.
    Refresh();
}

/// Gives the field the focus. Voice input and the keypad then write into it.
void LoginWindow::SelectField(InputField& field) {
    itemInputField = &field;
    field.ActivateInputField();
    ShowKeypad(true);
}

void LoginWindow::DeselectField() {
    if (itemInputField) ShowSprite(*itemInputField, itemInputField->sprites.disabled);
    itemInputField = nullptr;
    ShowKeypad(false);
}

// --- Voice input

bool LoginWindow::OnUIEventListener(const std::string& event, SceneObject& button) {
    // The result says whether the listeners above this one get the event, too.
    constexpr bool PassOn = true, Handled = false;
    if (event != "speak") return PassOn;

    // Select the text field beside the button, because voice input writes into the selected field.
    if (const auto field = button.Parent()->GetComponentBelow<InputField>()) {
        // Cancel voice input for the other text field.
        if (itemInputField != field.Get()) m_voiceInput = nullptr;
        itemInputField = field.Get();
        ShowKeypad(true);
    }
    StartASR();
    return Handled;
}

void LoginWindow::StartASR() {
    if (engine::Microphone::Devices().empty()) {
        tips.Show(Find(ErrorTip), "这台设备没有麦克风");
        return;
    }

    ShowListening(true);
    // The callback runs only while the object in `m_voiceInput` exists. So don't replace that object: if the
    // user presses the button again, the result of the first recording may still arrive, and should be used.
    if (!m_voiceInput) m_voiceInput = std::make_shared<char>();
    const auto onResult = [this](bool ok, const std::string& message, const std::string& text) {
        StartASRResults(ok, message, text);
    };
    // Volumes go from 0 to 99. The recording ends if the user doesn't begin to speak in time, or pauses.
    constexpr float SpeechVolume = 3, SecondsToBegin = 3, PauseSeconds = 0.5f;
    MetaCore::ASRHelper::Instance()->ASRStartRecord({m_voiceInput, onResult}, SpeechVolume, SecondsToBegin,
                                                    PauseSeconds);
}

void LoginWindow::StopASR() {
    const bool isListening = m_voiceInput != nullptr;
    m_voiceInput = nullptr;
    if (isListening) ShowListening(false);
}

/// Despite its name, called at the end of a voice input.
void LoginWindow::StartASRResults(bool ok, const std::string&, const std::string& text) {
    constexpr size_t DigitsOfCode = 6;
    ShowListening(false);
    if (!ok) {
        tips.Show(Find(ErrorTip), "没有听清，请再说一次");
        return;
    }
    if (!itemInputField) return;

    const bool isCodeField = &*itemInputField == &*verifyNumberInputField;
    const std::string code = engine::ToUtf8(engine::ToCodePoints(text).substr(0, DigitsOfCode));
    // OnTextChanged() would stop voice input if the user had typed this. Now it mustn't: the user may already
    // be speaking again, to correct the text.
    m_isWritingSpeech = true;
    itemInputField->SetText(isCodeField ? code : text);
    m_isWritingSpeech = false;
}

/// Shows the tip "speak now" while voice input is listening.
void LoginWindow::ShowListening(bool listening) {
    if (listening)
        tips.Show(Find(SpeakTip));
    else
        tips.Hide(Find(SpeakTip));
}

void LoginWindow::OnFrame() { Refresh(); }

/// Updates the countdown, the buttons, the tips and the selected field.
void LoginWindow::Refresh() {
    const double now = engine::Now();
    UpdateSentTip(now);
    UpdateCountdown(now);

    const bool canRequestCode = m_countdownEnd == 0;
    if (canRequestCode) {
        const std::string number = CleanText(*phoneNumberInputField);
        SetButtonEnabled(*getVerifyNumberButton, IsPhoneNumber(number));
        UpdateNumberTip(number);
    }
    if (m_hasSentCode) SetButtonEnabled(*loginButton, IsCode(CleanText(*verifyNumberInputField)));
    // A field changes its background by itself, for example when it loses the focus. So set the background of
    // the selected field again in every frame.
    if (itemInputField) ShowSprite(*itemInputField, itemInputField->sprites.selected);
}

/// Shows or hides the tip about wrong phone numbers, but only when the number has changed. Otherwise, the tip
/// must stay: the account service may have rejected a number that looks valid.
void LoginWindow::UpdateNumberTip(const std::string& number) {
    if (number == m_checkedNumber) return;
    m_checkedNumber = number;

    // While the user is still typing, the tip stays as it is.
    const bool isComplete = engine::ToCodePoints(number).size() == PhoneNumberLength;
    const bool isValid = isComplete && number[0] == '1';
    if (number.empty() || isValid)
        tips.Hide(Find(WrongNumberTip));
    else if (isComplete)
        tips.Show(Find(WrongNumberTip));
}

// --- The user's requests

void LoginWindow::RequestCode() {
    const std::string number = CleanText(*phoneNumberInputField);
    if (!IsPhoneNumber(number)) {
        tips.Show(Find(WrongNumberTip));
        return;
    }

    phoneNumber = number;
    // Clear the old code. Otherwise, the user would type the new one behind it.
    verifyNumberInputField->SetText("");
    Send(EventType::GetVerifyNumber, phoneNumber);
}

/// Asks the login service to sign the user in with the code from the text field.
void LoginWindow::SignIn() {
    const std::string code = CleanText(*verifyNumberInputField);
    if (!IsCode(code)) return;
    SetWaiting(true);
    // `phoneNumber` is the number to which the code was sent. The text field may contain another one by now.
    using Info = MetaCore::Message::AccountVerifyNumberLoginInfo;
    Send(EventType::VerifyNumberLogin, std::make_shared<Info>(Info{phoneNumber, code}));
}

/// Lets the user in without an account.
void LoginWindow::EnterAsVisitor() {
    Send(EventType::AnonymousLogin);
    Utils::CloseWindow(&Owner());
}

/// While the window waits for the response to a sign-in, the user can't press the buttons for signing in.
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
        ShowPage(Page::ContinueOnPhone);
    } else if (type == EventType::OnSMSError) {
        if (const auto error = payload.GetShared<MetaCore::Message::SMSErrorInfo>())
            OnSMSError(error->resultCode, error->resultMsg);
    }
}

void LoginWindow::OnSMSError(int32_t code, const std::string& message) {
    SetWaiting(false);
    engine::LogError("##### Login OnSMSError:{0}", code);
    switch (code) {
        case EmptyNumber:
            tips.Show(Find(ErrorTip), message);
            break;
        case InvalidNumber:
            tips.Show(Find(WrongNumberTip));
            break;
        case AccountAnomaly:
            ShowPage(Page::Anomaly);
            break;
        case Banned:
            tips.Show(Find(BanTip));
            break;
        case CodeExpired:
            tips.Show(Find(ErrorTip), "验证码不存在或已经过期,请重新输入");
            break;
        case WrongCode:
            tips.Show(Find(ErrorTip), "验证码验证失败,请重新输入");
            break;
        default:
            OnOtherError(code);
    }
}

void LoginMobilePC::OnOtherError(int32_t code) {
    if (code == FrequencyControl) ShowPage(Page::ContinueOnPhone);
}

/// Called when the user has been sent a code by SMS.
void LoginWindow::ShowCodeSent() {
    const double now = engine::Now();
    m_hasSentCode = true;
    // From now on, the user types the code. The keypad's Enter key would only request another one.
    DisableEnterKey();
    // Select the field for the code, unless the user has deselected the text fields or changed the phone
    // number.
    if (itemInputField && CleanText(*phoneNumberInputField) == phoneNumber)
        SelectField(*verifyNumberInputField);

    m_countdownEnd = now + VERIFY_NUMBER_COUNTDOWN_TIME;
    SetButtonEnabled(*getVerifyNumberButton, false);

    // If the tip about the previous code is still visible, only show it for longer.
    const bool isTipVisible = m_sentTipEnd != 0;
    if (isTipVisible) {
        m_sentTipEnd += SentTipSeconds;
    } else {
        tips.Show(Find(CodeSentTip), TEXT_VERIFY_NUMBER_SEND + phoneNumberInputField->Text());
        m_sentTipEnd = now + SentTipSeconds;
    }
    // Show the changes at once, not only in the next frame.
    UpdateSentTip(now);
    UpdateCountdown(now);
}

// The next two functions use the clock instead of counting frames, because the window gets no frames while a
// dialog hides it.

/// Hides the tip "code sent" when its time is over.
void LoginWindow::UpdateSentTip(double now) {
    const bool isOver = m_sentTipEnd != 0 && now >= m_sentTipEnd;
    if (!isOver) return;
    m_sentTipEnd = 0;
    tips.Hide(Find(CodeSentTip));
}

/// Shows on the button how long the user has to wait before requesting another code.
void LoginWindow::UpdateCountdown(double now) {
    if (m_countdownEnd == 0) return;
    const int secondsLeft = std::max(0, static_cast<int>(std::ceil(m_countdownEnd - now)));
    if (secondsLeft == 0) m_countdownEnd = 0;
    if (secondsLeft == m_countdownShown) return;
    m_countdownShown = secondsLeft;

    TextGraphic& text = TextOf(*getVerifyNumberButton);
    if (secondsLeft > 0) {
        text.SetText(engine::Format(TEXT_VERIFY_NUMBER_COUNTDOWN, secondsLeft));
        // The button is disabled during the countdown, but its text must be readable.
        text.SetColour(BUTTON_NORMAL_COLOR);
    } else {
        text.SetText(TEXT_GET_VERIFY_NUMBER);
        // The button is still disabled. Refresh() enables it if there is a valid phone number.
        text.SetColour(BUTTON_DISABLE_COLOR);
    }
}

/// Shows the page for signing in, or one that explains a problem.
void LoginWindow::ShowPage(Page page) {
    /// Keys of the translated texts. The page for signing in has no explanation.
    struct Texts {
        const char *title, *explanation;
    };
    /// Indexed by Page.
    static constexpr Texts PageTexts[] = {{"login_welcome", nullptr},
                                          {"login_tophone", "login_particulars_toomany"},
                                          {"login_anomaly", "login_particulars_anomaly"}};
    const Texts& texts = PageTexts[static_cast<size_t>(page)];
    const bool isExplanation = page != Page::SignIn;
    Get<TextGraphic>(Title).SetText(Translated(texts.title));
    loginButton->Owner().SetActive(!isExplanation);
    // Each text field is in a row with its buttons. Show or hide the whole row.
    phoneNumberInputField->Owner().Parent()->SetActive(!isExplanation);
    getVerifyNumberButton->Owner().Parent()->SetActive(!isExplanation);
    Find(Explanation).SetActive(isExplanation);
    selectAccountButton->Owner().SetActive(isExplanation);

    if (!isExplanation) {
        tips.Hide(Find(ExplanationTip));
        return;
    }
    Get<TextGraphic>(Explanation).SetText(Translated(texts.explanation));
    tips.Show(Find(ExplanationTip));
}

}  // namespace Telvo::Zuzi::QEL::Login
