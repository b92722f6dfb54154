#pragma once

#include "client/entrance/login/windows/LoginWindow.h"

namespace Telvo::Zuzi::QEL::Login {

/// The login window for headsets. It has its own keypad.
class Login : public LoginWindow {
public:
    // --- Fields that the template sets. Buttons are placed on the children of these objects: a single button
    // on the first child of `mode1`, two buttons on the two children of `mode2`. Either field may be null.

    engine::Ref<engine::Transform> mode1, mode2;

    /// Shows only the login button if `mode` is 1, and also the visitor button if it's 2.
    void SetButtonMode(int mode);

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(Login, (LoginWindow), (mode1, mode2), (), ())

protected:
    void ShowKeypad(bool visible) override;
    void DisableEnterKey() override;
    void ShowPage(Page page) override;
    void ShowListening(bool listening) override;

private:
    static void PlaceButton(engine::ui::Button& button, const engine::Ref<engine::Transform>& places,
                            size_t place);
    void ShowVoiceInput(bool voice);
    void AddDigit(const std::string& digit);
    void DeleteLastDigit();
    void RefocusField();
};

}  // namespace Telvo::Zuzi::QEL::Login
