#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "client/voice/chat/IAIChatService.h"
#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::AIChat {

/// A line in the log as all of this module writes it. What users say, hear or type has no place there.
void Log(std::string_view line);

/// How a kind of session speaks of itself. Callers may compare the texts, odd ones included.
struct SessionWords {
    std::string_view session;
    std::string_view request = {}, cancel = {};
    /// A request that runs, and one that doesn't.
    std::string_view running = {}, idle = {};
    std::string_view start = "Start", notStarted = "not started";
};

/// What all kinds of sessions share: they are started once, run one request at a time, and are stopped for
/// good. Each question logs the call, and says why when the answer is no.
class SessionLife : public std::enable_shared_from_this<SessionLife> {
public:
    SessionLife(const SessionLife&) = delete;
    virtual ~SessionLife() = default;

protected:
    explicit SessionLife(const SessionWords& words) : m_words(words) {}

    bool MayStart();
    bool MayRequest();
    /// For what belongs to no request.
    bool MayWork(std::string_view operation);
    /// False when there was nothing to stop.
    bool StopLife();
    void CancelRequest();

    /// Holds the session until the request has ended, and reports an error that it throws.
    void Run(engine::Task<> request);

    /// Logs why something is ignored, and reports the message where there is one. Always false.
    bool Refuse(std::string_view why, std::string_view operation, std::string message = {});
    virtual void ReportError(Protocol::AIError error) = 0;

    bool _isStarted = false, _isStopped = false;

private:
    static engine::Task<> Hold(std::shared_ptr<SessionLife> self, engine::Task<> request);

    const SessionWords& m_words;
    engine::TaskHandle _runningTask;
    /// The request runs to its first wait, and has no handle yet.
    bool m_beginning = false;
    bool m_refusing = false;
};

/// The base of a session class. Made with std::make_shared.
template <typename Interface>
class Session : public Interface, public SessionLife {
public:
    using typename Interface::Result;

    engine::Event<const Result&>& OnResult() override { return m_onResult; }
    void Stop() override { StopLife(); }

protected:
    using SessionLife::SessionLife;

    void Report(const Result& result) { m_onResult.Raise(result); }
    void ReportError(Protocol::AIError error) override { Report({{}, std::move(error)}); }

private:
    engine::Event<const Result&> m_onResult;
};

}  // namespace Telvo::Zuzi::QEL::AIChat
