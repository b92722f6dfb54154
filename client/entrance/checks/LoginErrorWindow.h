#pragma once

#include <functional>
#include <string>

#include "client/entrance/windows/Question.h"
#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// Tells the user why the sign-in has failed, and offers to try again. If the account is banned for some
/// time, the user can only try again when the ban has ended.
class LoginErrorWindow {
public:
    using Action = std::function<void()>;

    ~LoginErrorWindow() { m_banEndTask.Stop(); }

    /// Opens the window. `failure` is the JSON text of a failed login; any other text is shown as a network
    /// error. If the server no longer accepts the account's sign-in, signs the account out first.
    void Open(const std::string& failure, Action tryAgain);
    /// Opens the window with the message that the user isn't signed in. For users who have closed the login
    /// window.
    void ShowNotSignedIn(Action tryAgain);
    /// Opens the window only if the account is banned, forever or for some time. Returns false for any other
    /// failure.
    bool ShowIfBanned(const std::string& failure, Action tryAgain);
    void Close();

private:
    struct Failure;

    void ShowBan(const Failure& ban, Action tryAgain);
    void Show(const std::string& text, Action tryAgain);
    static engine::Task<> WaitForBanEnd(engine::Ref<Vask::Internal::UI::Question::Window> window);

    Vask::Internal::UI::Question m_window;
    /// The running WaitForBanEnd().
    engine::TaskHandle m_banEndTask;
};

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
