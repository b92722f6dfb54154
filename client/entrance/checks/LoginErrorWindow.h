#pragma once

#include <functional>
#include <string>

#include "client/entrance/windows/Question.h"
#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// Tells why somebody can't sign in, and offers to try again: at once, or when a ban has ended.
class LoginErrorWindow {
public:
    using Action = std::function<void()>;

    ~LoginErrorWindow() { m_ban.Stop(); }

    /// From the JSON of a failed login; any other text is a failure of the network. One whose account is
    /// worth nothing any more is signed out first.
    void Open(const std::string& failure, Action tryAgain);
    /// The user has left the sign-in.
    void OpenClosed(Action tryAgain);
    /// Only for an account that is blocked, for ever or for a time; false for any other failure.
    bool OpenBlocked(const std::string& failure, Action tryAgain);
    void Close();

private:
    void Tell(const std::string& text, Action tryAgain);
    static engine::Task<> WaitForEnd(engine::Ref<Vask::Internal::UI::Question::Window> window);

    Vask::Internal::UI::Question m_window;
    engine::TaskHandle m_ban;
};

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
