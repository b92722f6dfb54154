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

/// Seconds between two heartbeats, and the longest time between two attempts to connect.
constexpr double HeartBeat = 10, LongestPause = 30;
/// Maximum number of sentences in the cache. A minute of speech takes 4 MB.
constexpr size_t MaxSentences = 30;

/// Returns a message for the service. Leaves out `render` and `body` if they're null. The body is sent as
/// JSON inside a string. Several messages have the same `id`, because responses don't refer to it.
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

/// Returns the key of a sentence in the cache.
std::string KeyOf(const std::string& text, const std::string& gender) { return text + "_" + gender; }

}  // namespace

WebSocketOfVTA::WebSocketOfVTA(const std::string& server, const std::string& appId, const std::string& appKey)
    : WebSocketLink(server + "/digitalhuman-ws"),
      m_loginMessage(ConnectMessage(appId, appKey)),
      m_heartBeatMessage(Message(/*id=*/"12313231131", "HEART_BEAT", /*render=*/nullptr, /*body=*/{})),
      // Due at once, so that the first Update() connects.
      m_lastHeartBeat(engine::Now() - HeartBeat) {}

WebSocketOfVTA::WebSocketOfVTA(const Telvo::Zuzi::QEL::Deployment& deployment)
    : WebSocketOfVTA("wss://" + deployment.lipSyncHost, deployment.lipSyncAppId, deployment.lipSyncAppKey) {}

// ---- The connection

void WebSocketOfVTA::GiveUpRequests() {
    for (const Request& request : std::exchange(m_requests, {})) request.answer(/*sentence=*/nullptr);
    // The request whose sentence is arriving isn't in the list any more.
    m_answer(/*sentence=*/nullptr);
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
    SendRequest(m_loginMessage);
    return true;
}

void WebSocketOfVTA::Update() {
    SendHeartBeat();
    WebSocketLink::Update();
}

/// Sends a heartbeat if one is due. If the connection is lost, opens it again, after longer and longer
/// pauses.
void WebSocketOfVTA::SendHeartBeat() {
    const double now = engine::Now();
    const bool isTooEarly = now - m_lastHeartBeat < HeartBeat;
    if (isTooEarly || State() == SocketState::Connecting) return;

    if (State() == SocketState::Open) {
        // `m_lastHeartBeat` may be from an earlier connection. A new one also waits before its first
        // heartbeat.
        const bool isNewConnection = now - m_connectTime < HeartBeat;
        if (isNewConnection) return;
        m_lastHeartBeat = now;
        SendRequest(m_heartBeatMessage);
    } else if (now >= m_retryTime) {
        m_retryTime = now + m_retryPause;
        m_retryPause = std::min(m_retryPause * 2, LongestPause);
        const bool isOnline = Reconnection();
        engine::LogInfo("VTA是否保持连接：{0}", isOnline);
    }
}

// ---- Requests

/// Returns the number of the voice that the service uses for `gender`.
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
        answer(/*sentence=*/nullptr);
        return answer;
    }

    const std::string& genderTag = AboutGender::GenderTag.at(static_cast<size_t>(gender));
    const std::string key = KeyOf(text, genderTag);
    if (const Sentence cached = UseCached(key)) {
        answer(cached);
        LasthAction.Raise(cached);
        return answer;
    }

    JsonData body;
    body["text"] = text;
    body["per"] = SetGender(gender);
    engine::LogInfo("VTA输入的信息：***");
    m_requests.push_back({text, genderTag, answer});
    SendRequest(Message("request id", "TEXT_RENDER", "blendshape", body));
    return answer;
}

/// Returns a sentence from the cache, and marks it as the one that was used last. Returns null if the cache
/// doesn't have it.
WebSocketOfVTA::Sentence WebSocketOfVTA::UseCached(const std::string& key) {
    const auto found = std::ranges::find(m_cache, key, &CacheEntry::first);
    if (found == m_cache.end()) return nullptr;
    const Sentence sentence = found->second;
    AddToCache(key, sentence);
    return sentence;
}

/// Adds a sentence, or moves it to the end if it's in the cache. If the cache is full, drops the sentence
/// that wasn't used for the longest time.
void WebSocketOfVTA::AddToCache(const std::string& key, const Sentence& sentence) {
    std::erase_if(m_cache, [&](const CacheEntry& entry) { return entry.first == key; });
    if (m_cache.size() == MaxSentences) m_cache.pop_front();
    m_cache.emplace_back(key, sentence);
}

WebSocketOfVTA::Sentence WebSocketOfVTA::operator[](const std::string& key) const {
    const auto found = std::ranges::find(m_cache, key, &CacheEntry::first);
    if (found != m_cache.end()) return found->second;
    engine::LogInfo("***不存在!");
    return nullptr;
}

// ---- Incoming messages

void WebSocketOfVTA::ParseResult(const std::string& message) {
    const JsonData result = JsonData::Parse(message);
    const std::string& action = result.At("action").AsText();
    if (action == "CONNECT") {
        // The response to the login. The next heartbeat is due `HeartBeat` seconds from now.
        m_lastHeartBeat = engine::Now();
        m_retryPause = 1;
        const JsonData* outcome = result.GetValue("message");
        if (outcome) AuthAction.Raise(outcome->ToString() == "success");
    } else if (action == "DOWN_SUBTITLE") {
        // The text of the next sentence. Its frames follow.
        const JsonData body = JsonData::Parse(result.At("body").AsText());
        BeginSentence(body.At("content").AsText());
    } else if (action == "THREEJS") {
        // A frame of the sentence: the face and a piece of the sound.
        HandleFrame(JsonData::Parse(result.At("body").AsText()));
    }
}

void WebSocketOfVTA::BeginSentence(const std::string& content) {
    // If the previous sentence is still incomplete, its request gets null. Otherwise the request already has
    // its sentence, and this call has no effect.
    m_answer(/*sentence=*/nullptr);

    const Request request = TakeRequest(content);
    m_receiving = nullptr;
    m_content = content;
    m_contentKey = KeyOf(content, request.gender);
    m_answer = request.answer;
    DownSubtitleAction.Raise(m_content);
}

/// Removes the request for the sentence `content` from the list, and returns it.
WebSocketOfVTA::Request WebSocketOfVTA::TakeRequest(const std::string& content) {
    // The service answers in the order of the requests, so it has skipped all requests before this one. If no
    // request has the same text, the service has changed the wording, and the sentence belongs to the oldest
    // request.
    const bool hasSameText = std::ranges::count(m_requests, content, &Request::text) > 0;
    if (hasSameText) {
        while (m_requests.front().text != content) {
            m_requests.front().answer(/*sentence=*/nullptr);
            m_requests.pop_front();
        }
    }

    // If the service sends a sentence that nobody has requested, use the default gender for its key.
    if (m_requests.empty()) return {.text = content, .gender = AboutGender::GenderTag.front(), .answer = {}};
    Request request = std::move(m_requests.front());
    m_requests.pop_front();
    return request;
}

void WebSocketOfVTA::HandleFrame(const JsonData& body) {
    const bool isFirst = body.GetValue("initial", false);
    if (isFirst) {
        const auto frameCount = body.GetValue("frame_size", int64_t{0});
        m_receiving = std::make_shared<BlendShapesData>(m_content, frameCount);
        InitialAction.Raise();
    }
    if (!m_receiving) return;
    m_receiving->AddFrame(body.At("frame").At("animation").At("agent"));

    const bool isLast = body.GetValue("last", false);
    if (!isLast) return;
    m_receiving->MergeVoiceByPCM();
    const Sentence sentence = std::exchange(m_receiving, nullptr);
    AddToCache(m_contentKey, sentence);
    m_answer(sentence);
    LasthAction.Raise(sentence);
}

}  // namespace LOM::Moxel
