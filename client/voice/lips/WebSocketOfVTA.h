#pragma once

#include <deque>
#include <utility>

#include "client/config/avatar/FigureRecords.h"
#include "client/voice/lips/BlendShapesData.h"
#include "client/voice/lips/WebSocketLink.h"
#include "engine/base/Event.h"
#include "engine/scene/AwaitableCallback.h"

namespace Telvo::Zuzi::QEL {
struct Deployment;
}

namespace LOM::Moxel {

/// Client of the lip-sync service, which turns text into a voice and a speaking face. Keeps the latest
/// sentences in a cache.
///
///     const auto lips = std::make_shared<WebSocketOfVTA>(Deployment::Read());
///     const auto hello = co_await lips->Send("Hello", GenderType::Female).WithTimeout(10);
///     if (hello && *hello) face->SetBlendShapeValues(*hello);
///
/// The service handles one request after another, even if the caller has stopped waiting for the result. The
/// client connects in the frame after its creation and stays connected, so that the first request doesn't
/// have to wait.
class WebSocketOfVTA : public WebSocketLink {
public:
    using Sentence = std::shared_ptr<const BlendShapesData>;

    explicit WebSocketOfVTA(const Telvo::Zuzi::QEL::Deployment& deployment);
    /// `server` is a scheme and a host, such as "wss://host". The service has issued `appId` and `appKey` to
    /// the client. The constructor doesn't open the connection yet.
    WebSocketOfVTA(const std::string& server, const std::string& appId, const std::string& appKey);

    /// Raised after connecting. The argument tells whether the service has accepted `appId` and `appKey`.
    engine::Event<bool> AuthAction;
    /// Raised with the text of a sentence when the service begins to send it.
    engine::Event<const std::string&> DownSubtitleAction;
    /// Raised when the first frame of a sentence arrives.
    engine::Event<> InitialAction;
    /// Raised with each complete sentence, no matter who requested it. If the sentence is in the cache,
    /// Send() raises this event before it returns.
    engine::Event<const Sentence&> LasthAction;

    bool Connect() override;
    /// Requests a sentence. The result is this sentence, or null if the service has skipped it or the
    /// connection was lost.
    engine::AwaitableCallback<Sentence> Send(const std::string& text, Ivra::GenderType gender);
    /// Requests a sentence and adds `handler` to `LasthAction`. The handler stays there, so it also gets all
    /// later sentences.
    void Send(const std::string& text, Ivra::GenderType gender,
              engine::Event<const Sentence&>::Handler handler);

    /// Returns a sentence from the cache. `key` consists of the text, "_" and the gender's name in
    /// AboutGender::GenderTag. If the sentence isn't in the cache, logs that and returns null.
    Sentence operator[](const std::string& key) const;
    /// Returns the number of the voice that the service uses for `gender`.
    static int32_t SetGender(Ivra::GenderType gender);

protected:
    void Update() override;
    void ParseResult(const std::string& message) override;
    void OnConnectionFailed(const std::string& error) override;

private:
    struct Request {
        std::string text, gender;
        engine::AwaitableCallback<Sentence> answer;
    };

    using CacheEntry = std::pair<std::string, Sentence>;

    void GiveUpRequests();
    void SendHeartBeat();
    Sentence UseCached(const std::string& key);
    void AddToCache(const std::string& key, const Sentence& sentence);
    void BeginSentence(const std::string& content);
    Request TakeRequest(const std::string& content);
    void HandleFrame(const engine::JsonData& body);

    const std::string m_loginMessage, m_heartBeatMessage;
    /// The cached sentences with their keys. The sentence that was used last is at the end.
    std::deque<CacheEntry> m_cache;
    /// The requests whose sentences haven't begun to arrive.
    std::deque<Request> m_requests;
    /// The sentence whose frames are arriving; null if there is none.
    std::shared_ptr<BlendShapesData> m_receiving;
    /// Text of the sentence that the service announced last, and its key in the cache.
    std::string m_content, m_contentKey;
    /// Callback of the request for that sentence. Only its first call counts.
    engine::AwaitableCallback<Sentence> m_answer;
    /// Times in seconds of game time. `m_lastHeartBeat`: when the last heartbeat was sent, or when the
    /// service last answered the login, whichever was later. `m_connectTime`: when Connect() last ran.
    double m_lastHeartBeat, m_connectTime = 0;
    /// `m_retryTime`: when to connect again, in seconds of game time. `m_retryPause`: seconds between that
    /// attempt and the next one.
    double m_retryTime = 0, m_retryPause = 1;
};

}  // namespace LOM::Moxel
