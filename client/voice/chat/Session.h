#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "client/voice/chat/IAIChatService.h"
#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::AIChat {

/// Writes a line to the log, marked as coming from the AI chat. Never log what users say, hear or type.
void Log(std::string_view line);

/// Words for the log lines and error messages of one kind of session. Callers may compare these messages, so
/// keep even odd wordings.
struct SessionWords {
    std::string_view session;
    std::string_view request = {}, cancel = {};
    /// Names for the request in log lines: "previous {running} not finished", "previous {idle} not running".
    std::string_view running = {}, idle = {};
    std::string_view start = "Start", notStarted = "not started";
};

/// The state of a session. A session is started once, runs one request at a time, and can't be used again
/// after it was stopped. The functions that return a bool log the reason when they return false.
class SessionState : public std::enable_shared_from_this<SessionState> {
public:
    SessionState(const SessionState&) = delete;
    virtual ~SessionState() = default;

protected:
    explicit SessionState(const SessionWords& words) : m_logWords(words) {}

    /// Returns whether the session can be started now. If the session was stopped, also reports an error.
    bool CanStart();
    /// Returns whether the session can run a new request now. If not, also reports an error.
    bool CanRequest();
    /// Returns whether the session is started and not stopped. If not, also reports an error. Unlike
    /// CanRequest(), also returns true while a request is running. `operation` names the caller's function in
    /// log lines and error messages.
    bool CheckRunning(std::string_view operation);
    /// Stops the session and its request. Returns false if the session isn't running.
    bool StopSession();
    /// Stops the current request, which then reports nothing.
    void CancelRequest();

    /// Runs a request, and keeps the session alive until the request has ended. Reports an exception as an
    /// error.
    void Run(engine::Task<> request);

    /// Logs why `operation` is ignored. Reports `message` as an error unless it's empty. Always returns
    /// false, so that callers can return the result.
    bool Refuse(std::string_view why, std::string_view operation, std::string message = {});
    virtual void ReportError(Protocol::AIError error) = 0;

    bool _isStarted = false, _isStopped = false;

private:
    static engine::Task<> RunRequest(std::shared_ptr<SessionState> self, engine::Task<> request);

    const SessionWords& m_logWords;
    engine::TaskHandle _runningTask;
    /// True while Run() starts a request. The request's first part runs before `_runningTask` is set; until
    /// then, this flag prevents a second request.
    bool m_isStartingRequest = false;
    /// True while Refuse() reports an error.
    bool m_refusing = false;
};

/// Base class of all sessions. Create sessions with std::make_shared.
template <typename Interface>
class Session : public Interface, public SessionState {
public:
    using typename Interface::Result;

    engine::Event<const Result&>& OnResult() override { return m_onResult; }
    void Stop() override { StopSession(); }

protected:
    using SessionState::SessionState;

    void Report(const Result& result) { m_onResult.Raise(result); }
    void ReportError(Protocol::AIError error) override { Report({{}, std::move(error)}); }

private:
    engine::Event<const Result&> m_onResult;
};

}  // namespace Telvo::Zuzi::QEL::AIChat
