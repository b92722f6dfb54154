#pragma once

#include <deque>
#include <utility>

#include "client/config/avatar/FigureRecords.h"
#include "client/voice/lips/BlendShapesData.h"
#include "client/voice/lips/WebSocketLink.h"
#include "engine/base/Event.h"
#include "engine/scene/Answer.h"

namespace Telvo::Zuzi::QEL {
struct Deployment;
}

namespace LOM::Moxel {

/// Has sentences spoken by the lip-sync service, and keeps the last ones.
///
///     const auto lips = std::make_shared<WebSocketOfVTA>(Deployment::Read());
///     const auto hello = co_await lips->Send("Hello", GenderType::Female).Within(10);
///     if (hello && *hello) face->SetBlendShapeValues(*hello);
///
/// The service speaks what it is sent one after the other, also what nobody waits for any more. The line is
/// opened in the next frame already, and kept.
class WebSocketOfVTA : public WebSocketLink {
public:
    using Sentence = std::shared_ptr<const BlendShapesData>;

    explicit WebSocketOfVTA(const Telvo::Zuzi::QEL::Deployment& deployment);
    /// `server` is a scheme and a host: "wss://host". The other two are the client's own at the service.
    WebSocketOfVTA(const std::string& server, const std::string& appId, const std::string& appKey);

    /// Whether the service knows us.
    engine::Event<bool> AuthAction;
    /// What is being spoken.
    engine::Event<const std::string&> DownSubtitleAction;
    /// The first frame has come.
    engine::Event<> InitialAction;
    /// All of a sentence is there, whoever asked for it; at once when it is still known.
    engine::Event<const Sentence&> LasthAction;

    bool Connect() override;
    /// The answer is this very sentence, or none when the service has passed it over.
    engine::Answer<Sentence> Send(const std::string& text, Ivra::GenderType gender);
    /// The handler stays for all later sentences.
    void Send(const std::string& text, Ivra::GenderType gender,
              engine::Event<const Sentence&>::Handler handler);

    /// By text, "_" and the gender's tag. None, and a line in the log, for one that isn't there.
    Sentence operator[](const std::string& key) const;
    /// The number of the voice.
    static int32_t SetGender(Ivra::GenderType gender);

protected:
    void Step() override;
    void ParseResult(const std::string& message) override;
    void Fail(const std::string& error) override;

private:
    struct Request {
        std::string text, gender;
        engine::Answer<Sentence> answer;
    };

    using Known = std::pair<std::string, Sentence>;

    /// Nobody waits any longer for what the line was to bring.
    void GiveUpRequests();
    void SendHeartBeat();
    void Keep(const std::string& key, const Sentence& sentence);
    void TakeSubtitle(const std::string& content);
    void TakeFrame(const engine::JsonData& body);

    const std::string m_authBuffer, m_heartBeatBuffer;
    /// By their keys; the one that was wanted last stands at the end.
    std::deque<Known> m_voiceData;
    /// Those without a subtitle yet.
    std::deque<Request> m_requests;
    /// The sentence that is coming in.
    std::shared_ptr<BlendShapesData> m_receiving;
    std::string m_content, m_contentKey;
    engine::Answer<Sentence> m_answer;
    /// When the line was last known to be good, and when it was last asked for, in game time.
    double m_timekeeping, m_connectTime = 0;
    /// When to try again, and how long to wait after that.
    double m_retryTime = 0, m_retryPause = 1;
};

}  // namespace LOM::Moxel
