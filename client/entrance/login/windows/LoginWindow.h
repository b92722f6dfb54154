#pragma once

#include "client/core/BaseXRBehaviour.h"
#include "client/entrance/login/EventCenter.h"
#include "client/entrance/login/windows/LoginTips.h"
#include "client/framework/modules/XRBehaviour.h"
#include "engine/ui/widgets/InputField.h"

namespace Telvo::Zuzi::QEL::Login {

/// Asks for a phone number and the code that is sent there, or lets the user in as a visitor.
///
/// It only tells the sign-in service's event center what the user wants, and shows what it hears there. Who
/// opened it closes it when somebody has signed in.
class LoginWindow : public MetaCore::BaseXRBehaviour, public APPFramework::Utility::IUIEventListener {
public:
    /// Seconds until another code may be asked for.
    static constexpr int VERIFY_NUMBER_COUNTDOWN_TIME = 60;

    /// "speak" fills a field by voice: the one beside the button, else the selected one.
    bool OnUIEventListener(const std::string& EventType, engine::SceneObject& go) override;
    /// What was said, for the selected field.
    void StartASRResults(bool ok, const std::string& message, const std::string& text);

    void OnFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(LoginWindow, (MetaCore::BaseXRBehaviour), (), (), ())

protected:
    /// Places in ExtralDatas. Templates may leave out those that aren't here.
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
        Particulars = 26,
        Visitor = 27,
        SelectAccount = 28,
        CodeSentTip = 29,
        ParticularsTip = 30,
        WrongNumberTip = 31,
        BanTip = 33,
        ErrorTip = 35,
        Listening = 37,
        Loading = 38,
        StartSpeaking = 39,
        SpeakTip = 40
    };

    // Throw an EmptyReferenceError when the template lacks it.

    engine::SceneObject& Find(int part) const;
    template <typename T>
    T& Get(int part) const {
        return *Find(part).template GetComponent<T>();
    }

    static engine::ui::TextGraphic& TextOf(const engine::ui::Button& button);
    /// One that is off takes no presses at all, and looks like it.
    static void SetButton(engine::ui::Button& button, bool on);

    void SetUp();
    /// An invalid number gets a tip instead of a code.
    void AskForCode();
    void StartASR();
    void StopASR();

    // --- Where the layouts differ

    virtual void OnSelectedField(bool /*selected*/) {}
    virtual void OnCodeSent() {}
    virtual void SetTitle(const std::string& text);
    virtual void ShowListening(bool listening);
    /// Of a code that the common table doesn't know.
    virtual void OnOtherError(int32_t /*code*/) {}

    engine::Ref<engine::ui::InputField> phoneNumberInputField, verifyNumberInputField;
    engine::Ref<engine::ui::Button> getVerifyNumberButton, loginButton, visitorButton, selectAccountButton;
    /// The field that was pressed last.
    engine::Ref<engine::ui::InputField> itemInputField;
    LoginTips tips;

private:
    void SetUpField(engine::ui::InputField& field, const std::string& deleteButton);
    void SelectField(engine::ui::InputField& field);
    void DeselectField();
    void SignIn();
    void EnterAsVisitor();

    void OnLoginEvent(EventType type, const engine::Payload& payload);
    void OnSMSError(int32_t code, const std::string& message);
    void ShowCodeSent();
    void StepCountdown(double now);
    void SetWaiting(bool waiting);
    void JudgeNumber(const std::string& number);

    /// The number that the last code was asked for. A secret.
    std::string phoneNumber;
    bool verifyNumberSended = false;
    /// When another code may be asked for; 0 when one may be.
    double m_countdownEnd = 0;
    int m_countdownShown = 0;
    /// When the tip about the code goes; 0 while there is none.
    double m_sentTipEnd = 0;
    /// What the tip about wrong numbers was last decided by.
    std::string m_judgedNumber;
    /// Without it nobody is listened to.
    std::shared_ptr<char> m_speaker;
};

/// The layout for phones and desktops, which have a keyboard.
class LoginMobilePC : public LoginWindow {
public:
    void OnStarted() override { SetUp(); }

    BOOST_DESCRIBE_CLASS(LoginMobilePC, (LoginWindow), (), (), ())

protected:
    void OnOtherError(int32_t code) override;
};

}  // namespace Telvo::Zuzi::QEL::Login
