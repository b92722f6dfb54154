#include "client/voice/chat/Session.h"

#include "client/framework/App.h"
#include "client/framework/LoggerUtils.h"

namespace Telvo::Zuzi::QEL::AIChat {

using engine::Format;

void Log(std::string_view line) { APPFramework::Utility::LoggerUtils::Log(line, "AIChat"); }

bool SessionState::Refuse(std::string_view why, std::string_view operation, std::string message) {
    Log(Format("{0} {1}, ignore {2}", m_logWords.session, why, operation));
    // Don't report an error while another one is being reported. Otherwise a listener that reacts to each
    // error with a new request would cause endless recursion.
    if (!message.empty() && !m_refusing) {
        m_refusing = true;
        ReportError({.Code = {}, .Message = std::move(message)});
        m_refusing = false;
    }
    return false;
}

bool SessionState::CanStart() {
    Log(Format("{0} Start", m_logWords.session));
    if (_isStopped)
        return Refuse("has already stopped", "Start",
                      Format("{0} failed, already stopped", m_logWords.start));
    if (_isStarted) return Refuse("has already started", "Start");
    return true;
}

bool SessionState::CheckRunning(std::string_view operation) {
    if (!_isStarted)
        return Refuse("not started", operation, Format("{0} failed, {1}", operation, m_logWords.notStarted));
    if (_isStopped)
        return Refuse("has already stopped", operation, Format("{0} failed, already stopped", operation));
    return true;
}

bool SessionState::CanRequest() {
    Log(Format("{0} {1}", m_logWords.session, m_logWords.request));
    if (!CheckRunning(m_logWords.request)) return false;
    // While Run() starts a request, `_runningTask` isn't set yet, but `m_isStartingRequest` is true.
    const bool isRequestRunning = m_isStartingRequest || _runningTask.Running();
    if (isRequestRunning) {
        return Refuse(Format("previous {0} not finished", m_logWords.running), m_logWords.request,
                      Format("{0} failed, previous not finished", m_logWords.request));
    }
    return true;
}

bool SessionState::StopSession() {
    Log(Format("{0} Stop", m_logWords.session));
    if (!_isStarted) return Refuse("has not started", "Stop");
    if (_isStopped) return Refuse("has already stopped", "Stop");
    _isStopped = true;
    _runningTask.Stop();
    return true;
}

void SessionState::CancelRequest() {
    Log(Format("{0} {1}", m_logWords.session, m_logWords.cancel));
    if (_runningTask.Running())
        _runningTask.Stop();
    else
        Refuse(Format("previous {0} not running", m_logWords.idle), m_logWords.cancel);
}

void SessionState::Run(engine::Task<> request) {
    // The request's first part runs before `_runningTask` is set. Until then, this flag lets CanRequest()
    // refuse a second request.
    m_isStartingRequest = true;
    _runningTask =
        APPFramework::Utility::App::Instance()->StartTask(RunRequest(shared_from_this(), std::move(request)));
    m_isStartingRequest = false;
}

/// Waits for the request, and reports its exception as an error. `self` keeps the session alive.
engine::Task<> SessionState::RunRequest(std::shared_ptr<SessionState> self, engine::Task<> request) {
    try {
        co_await std::move(request);
    } catch (const std::exception& error) {
        self->ReportError({.Code = {}, .Message = error.what()});
    }
}

}  // namespace Telvo::Zuzi::QEL::AIChat
