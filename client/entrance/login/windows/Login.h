#pragma once

#include "client/entrance/login/windows/LoginWindow.h"

namespace Telvo::Zuzi::QEL::Login {

/// The layout for headsets, with a keypad.
class Login : public LoginWindow {
public:
    // --- Settings: rooms for one button and for two, each with two places. Either may be missing.

    engine::Ref<engine::Transform> mode1, mode2;

    /// 1 shows the login button only, 2 that for visitors too.
    void SetButtonMode(int mode);

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(Login, (LoginWindow), (mode1, mode2), (), ())

protected:
    void OnSelectedField(bool selected) override;
    void OnCodeSent() override;
    void SetTitle(const std::string& text) override;
    void ShowListening(bool listening) override;

private:
    /// Speaking or typing.
    void ShowVoice(bool voice);
    void AddDigit(const std::string& digit);
    void DeleteLast();
    void AfterKey();
};

}  // namespace Telvo::Zuzi::QEL::Login
