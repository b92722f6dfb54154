#pragma once

#include "client/core/BaseXRBehaviour.h"
#include "client/entrance/login/EventCenter.h"
#include "client/entrance/login/windows/LoginTips.h"
#include "client/framework/modules/XRBehaviour.h"
#include "engine/ui/widgets/InputField.h"

namespace Telvo::Zuzi::QEL::Login {

/// The login window. It asks for a phone number and for the code that is sent to it, or lets the user in as a
/// visitor.
///
/// The window doesn't sign in by itself. It sends the user's requests to the event center of the login
/// service, and shows the responses from there. After a successful sign-in, the code that opened the window
/// has to close it.
class LoginWindow : public MetaCore::BaseXRBehaviour, public APPFramework::Utility::IUIEventListener {
public:
    /// Seconds until the user can request another code.
    static constexpr int VERIFY_NUMBER_COUNTDOWN_TIME = 60;

    /// Handles the event "speak", which starts voice input. The text goes into the field beside the button
    /// `button` or, if there is none, into the selected field.
    bool OnUIEventListener(const std::string& event, engine::SceneObject& button) override;
    /// Writes what the user said into the selected field.
    void StartASRResults(bool ok, const std::string& message, const std::string& text);

    void OnFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(LoginWindow, (MetaCore::BaseXRBehaviour), (), (), ())

protected:
    /// Indices of the window's parts in ExtralDatas, a list of objects from the window's template file.
    /// Indices that aren't listed here are unused, so templates may leave them out.
    enum Part {
        PanelRoot = 1,
        PhoneField = 2,
        GetCode = 3,
        CodeField = 5,
        LoginButton = 7,
        Digit1 = 9,
        Digit0 = 18,
        Backspace = 19,
        Enter = 20,
        SwitchASR = 21,
        SwitchKeyboard = 22,
        Keyboard = 23,
        ASRPanel = 24,
        Title = 25,
        Explanation = 26,
        Visitor = 27,
        SelectAccount = 28,
        CodeSentTip = 29,
        ExplanationTip = 30,
        WrongNumberTip = 31,
        BanTip = 33,
        ErrorTip = 35,
        Listening = 37,
        NotListening = 38,
        StartSpeaking = 39,
        SpeakTip = 40
    };

    /// The first page contains the text fields and buttons for signing in. The others explain a problem: the
    /// user has requested too many codes, and must open a link on the phone instead, or something is wrong
    /// with the account.
    enum class Page { SignIn, ContinueOnPhone, Anomaly };

    // The next two functions return a part of the window. They throw an EmptyReferenceError if the template
    // doesn't have it.

    engine::SceneObject& Find(int part) const;
    template <typename T>
    T& Get(int part) const {
        return *Find(part).template GetComponent<T>();
    }

    static engine::ui::TextGraphic& TextOf(const engine::ui::Button& button);
    /// Enables or disables the button. A disabled button looks faded and can't be pressed.
    static void SetButtonEnabled(engine::ui::Button& button, bool on);

    void SetUp();
    /// Requests a code by SMS for the phone number in the field. If the number is invalid, shows a tip
    /// instead.
    void RequestCode();
    void StartASR();
    void StopASR();

    // --- Differences between the layouts

    /// Shows or hides the keypad. Only the window for headsets has one.
    virtual void ShowKeypad(bool /*visible*/) {}
    /// Disables the keypad's Enter key, which requests a code.
    virtual void DisableEnterKey() {}
    virtual void ShowPage(Page page);
    virtual void ShowListening(bool listening);
    /// Handles the error codes that OnSMSError() doesn't know.
    virtual void OnOtherError(int32_t /*code*/) {}

    engine::Ref<engine::ui::InputField> phoneNumberInputField, verifyNumberInputField;
    engine::Ref<engine::ui::Button> getVerifyNumberButton, loginButton, visitorButton, selectAccountButton;
    /// The text field that the user has selected; null if there is none.
    engine::Ref<engine::ui::InputField> itemInputField;
    LoginTips tips;

private:
    void SetUpField(engine::ui::InputField& field, const std::string& deleteButton);
    void Refresh();
    void OnTextChanged(bool hasGrown);
    void SelectField(engine::ui::InputField& field);
    void DeselectField();
    void SignIn();
    void EnterAsVisitor();

    void OnLoginEvent(EventType type, const engine::Payload& payload);
    void OnSMSError(int32_t code, const std::string& message);
    void ShowCodeSent();
    void UpdateCountdown(double now);
    void UpdateSentTip(double now);
    void SetWaiting(bool waiting);
    void UpdateNumberTip(const std::string& number);

    /// The phone number for which the last code was requested. It's a secret.
    std::string phoneNumber;
    /// Whether a code has been sent at least once.
    bool m_hasSentCode = false;
    /// Time at which the user can request another code, in seconds of game time; 0 if that is possible now.
    double m_countdownEnd = 0;
    /// The seconds that the button for another code shows; 0 if it shows its normal text.
    int m_countdownShown = 0;
    /// Time at which the tip "code sent" disappears, in seconds of game time; 0 if it isn't shown.
    double m_sentTipEnd = 0;
    /// The phone number that was in the field when the tip about wrong numbers was last updated.
    std::string m_checkedNumber;
    /// The callback for voice input runs only while this object exists. So setting this to null cancels voice
    /// input.
    std::shared_ptr<char> m_voiceInput;
    /// Whether the text of a field is changing because of voice input, not because the user types.
    bool m_isWritingSpeech = false;
};

/// The login window for phones and desktops, which have a keyboard.
class LoginMobilePC : public LoginWindow {
public:
    void OnStarted() override { SetUp(); }

    BOOST_DESCRIBE_CLASS(LoginMobilePC, (LoginWindow), (), (), ())

protected:
    void OnOtherError(int32_t code) override;
};

}  // namespace Telvo::Zuzi::QEL::Login
