#include "client/voice/lips/WebSocketOfVTA.h"

#include <algorithm>

#include "client/avatar/clients/AboutGender.h"
#include "client/backend/Deployment.h"
#include "engine/base/JsonData.h"
#include "engine/base/Log.h"
#include "engine/scene/Application.h"

namespace LOM::Moxel {

using engine::JsonData;
using engine::SocketState;

namespace {

constexpr double HeartBeat = 10, LongestPause = 30;
/// Maximum number of sentences in the cache. A minute of speech takes 4 MB.
constexpr size_t MaxSentences = 30;

/// Returns a message for the service. Leaves out `render` and `body` if they're null. The body is sent as
/// JSON inside a string.
std::string Message(const char* id, const char* action, const char* render, const JsonData& body) {
    JsonData message;
    message["requestId"] = id;
    message["action"] = action;
    if (render) message["render"] = render;
    if (!body.IsNone()) message["body"] = body.Write();
    return message.Write();
}

std::string ConnectMessage(const std::string& appId, const std::string& appKey) {
    JsonData body;
    body["appId"] = appId;
    body["appKey"] = appKey;
    return Message("request id", "CONNECT", "arkit", body);
}

std::string KeyOf(const std::string& text, const std::string& gender) { return text + "_" + gender; }

}  // namespace

WebSocketOfVTA::WebSocketOfVTA(const std::string& server, const std::string& appId, const std::string& appKey)
    : WebSocketLink(server + "/digitalhuman-ws"),
      m_authBuffer(ConnectMessage(appId, appKey)),
      m_heartBeatBuffer(Message("12313231131", "HEART_BEAT", nullptr, {})),
      m_timekeeping(engine::Now() - HeartBeat) {}

WebSocketOfVTA::WebSocketOfVTA(const Telvo::Zuzi::QEL::Deployment& deployment)
    : WebSocketOfVTA("wss://" + deployment.lipSyncHost, deployment.lipSyncAppId, deployment.lipSyncAppKey) {}

// ---- The connection

void WebSocketOfVTA::GiveUpRequests() {
    for (const Request& lost : std::exchange(m_requests, {})) lost.answer(nullptr);
    m_answer(nullptr);
    m_receiving = nullptr;
}

void WebSocketOfVTA::OnConnectionFailed(const std::string& error) {
    WebSocketLink::OnConnectionFailed(error);
    GiveUpRequests();
}

bool WebSocketOfVTA::Connect() {
    GiveUpRequests();
    if (!WebSocketLink::Connect()) return false;
    m_connectTime = engine::Now();
    SendRequest(m_authBuffer);
    return true;
}

void WebSocketOfVTA::Update() {
    SendHeartBeat();
    WebSocketLink::Update();
}

void WebSocketOfVTA::SendHeartBeat() {
    const double now = engine::Now();
    if (now - m_timekeeping < HeartBeat || State() == SocketState::Connecting) return;
    if (State() == SocketState::Open) {
        if (now - m_connectTime < HeartBeat) return;
        m_timekeeping = now;
        SendRequest(m_heartBeatBuffer);
    } else if (now >= m_retryTime) {
        m_retryTime = now + m_retryPause;
        m_retryPause = std::min(m_retryPause * 2, LongestPause);
        engine::LogInfo("VTA是否保持连接：{0}", Reconnection());
    }
}

// ---- Requests

int32_t WebSocketOfVTA::SetGender(Ivra::GenderType gender) {
    return gender == Ivra::GenderType::Female ? 4117 : 106;
}

void WebSocketOfVTA::Send(const std::string& text, Ivra::GenderType gender,
                          engine::Event<const Sentence&>::Handler handler) {
    LasthAction += std::move(handler);
    Send(text, gender);
}

engine::AwaitableCallback<WebSocketOfVTA::Sentence> WebSocketOfVTA::Send(const std::string& text,
                                                                         Ivra::GenderType gender) {
    const engine::AwaitableCallback<Sentence> answer;
    if (!Reconnection()) {
        answer(nullptr);
        return answer;
    }
    const std::string& tag = AboutGender::GenderTag.at(static_cast<size_t>(gender));
    const std::string key = KeyOf(text, tag);
    if (const auto known = std::ranges::find(m_voiceData, key, &CacheEntry::first);
        known != m_voiceData.end()) {
        const Sentence sentence = known->second;
        AddToCache(key, sentence);
        answer(sentence);
        LasthAction.Raise(sentence);
        return answer;
    }
    JsonData body;
    body["text"] = text;
    body["per"] = SetGender(gender);
    engine::LogInfo("VTA输入的信息：***");
    m_requests.push_back({text, tag, answer});
    SendRequest(Message("request id", "TEXT_RENDER", "blendshape", body));
    return answer;
}

void WebSocketOfVTA::AddToCache(const std::string& key, const Sentence& sentence) {
    std::erase_if(m_voiceData, [&](const CacheEntry& entry) { return entry.first == key; });
    if (m_voiceData.size() == MaxSentences) m_voiceData.pop_front();
    m_voiceData.emplace_back(key, sentence);
}

WebSocketOfVTA::Sentence WebSocketOfVTA::operator[](const std::string& key) const {
    const auto found = std::ranges::find(m_voiceData, key, &CacheEntry::first);
    if (found != m_voiceData.end()) return found->second;
    engine::LogInfo("***不存在!");
    return nullptr;
}

// ---- Incoming messages

void WebSocketOfVTA::ParseResult(const std::string& message) {
    const JsonData result = JsonData::Parse(message);
    const std::string& action = result.At("action").AsText();
    if (action == "CONNECT") {
        m_timekeeping = engine::Now();
        m_retryPause = 1;
        if (const JsonData* outcome = result.GetValue("message"))
            AuthAction.Raise(outcome->ToString() == "success");
    } else if (action == "DOWN_SUBTITLE") {
        BeginSentence(JsonData::Parse(result.At("body").AsText()).At("content").AsText());
    } else if (action == "THREEJS") {
        HandleFrame(JsonData::Parse(result.At("body").AsText()));
    }
}

void WebSocketOfVTA::BeginSentence(const std::string& content) {
    // If the previous sentence is still incomplete, its request gets null.
    m_answer(nullptr);
    // Find the request for this sentence. The service answers in the order of the requests, so it has skipped
    // all requests before this one. If no request has the same text, the service has changed the wording, and
    // the sentence belongs to the oldest request.
    if (std::ranges::count(m_requests, content, &Request::text) > 0) {
        for (; m_requests.front().text != content; m_requests.pop_front()) m_requests.front().answer(nullptr);
    }
    Request request{content, AboutGender::GenderTag.front(), {}};
    if (!m_requests.empty()) {
        request = std::move(m_requests.front());
        m_requests.pop_front();
    }
    m_receiving = nullptr;
    m_content = content;
    m_contentKey = KeyOf(content, request.gender);
    m_answer = request.answer;
    DownSubtitleAction.Raise(m_content);
}

void WebSocketOfVTA::HandleFrame(const JsonData& body) {
    if (body.GetValue("initial", false)) {
        m_receiving = std::make_shared<BlendShapesData>(m_content, body.GetValue("frame_size", int64_t{0}));
        InitialAction.Raise();
    }
    if (!m_receiving) return;
    m_receiving->AddFrame(body.At("frame").At("animation").At("agent"));
    if (!body.GetValue("last", false)) return;
    m_receiving->MergeVoiceByPCM();
    const Sentence sentence = std::exchange(m_receiving, nullptr);
    AddToCache(m_contentKey, sentence);
    m_answer(sentence);
    LasthAction.Raise(sentence);
}

}  // namespace LOM::Moxel
