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

/// Seconds between two heartbeats, and maximum number of seconds between two attempts to connect.
constexpr double HeartBeatInterval = 10, LongestPause = 30;
/// Ids of the messages to the service. Several messages have the same one, because responses don't refer to
/// it.
constexpr const char* RequestId = "request id";
constexpr const char* HeartBeatId = "12313231131";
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

/// Returns the login message.
std::string ConnectMessage(const std::string& appId, const std::string& appKey) {
    JsonData body;
    body["appId"] = appId;
    body["appKey"] = appKey;
    return Message(RequestId, "CONNECT", /*render=*/"arkit", body);
}

/// Returns the key of a sentence in the cache.
std::string KeyOf(const std::string& text, const std::string& gender) { return text + "_" + gender; }

}  // namespace

WebSocketOfVTA::WebSocketOfVTA(const std::string& server, const std::string& appId, const std::string& appKey)
    : WebSocketLink(server + "/digitalhuman-ws"),
      m_loginMessage(ConnectMessage(appId, appKey)),
      m_heartBeatMessage(Message(HeartBeatId, "HEART_BEAT", /*render=*/nullptr, /*body=*/{})),
      // Due at once, so that the first Update() connects.
      m_lastHeartBeat(engine::Now() - HeartBeatInterval) {}

WebSocketOfVTA::WebSocketOfVTA(const Telvo::Zuzi::QEL::Deployment& deployment)
    : WebSocketOfVTA("wss://" + deployment.lipSyncHost, deployment.lipSyncAppId, deployment.lipSyncAppKey) {}

// ---- The connection

/// Completes all pending requests with null. Called when their connection is lost or replaced.
void WebSocketOfVTA::GiveUpRequests() {
    for (const Request& request : std::exchange(m_requests, {})) request.answer(/*sentence=*/nullptr);
    // `m_answer` belongs to the request whose sentence is arriving. It isn't in the list any more.
    m_answer(/*sentence=*/nullptr);
    m_receiving = nullptr;
}

void WebSocketOfVTA::OnConnectionFailed(const std::string& error) {
    WebSocketLink::OnConnectionFailed(error);
    GiveUpRequests();
}

/// Opens a new connection, and sends the login as soon as it's open. Returns false if the device is offline.
bool WebSocketOfVTA::Connect() {
    // The old connection's requests get no answer any more. Complete them with null.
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
    const bool isTooEarly = now - m_lastHeartBeat < HeartBeatInterval;
    if (isTooEarly || State() == SocketState::Connecting) return;

    if (State() == SocketState::Open) {
        // `m_lastHeartBeat` is out of date until the service has answered the login. A new connection also
        // waits for a whole interval before its first heartbeat.
        const bool isNewConnection = now - m_connectTime < HeartBeatInterval;
        if (isNewConnection) return;
        m_lastHeartBeat = now;
        SendRequest(m_heartBeatMessage);
    } else if (now >= m_retryTime) {
        m_retryTime = now + m_retryPause;
        m_retryPause = std::min(m_retryPause * 2, LongestPause);
        // This starts to open the connection, and only returns false if the device is offline.
        const bool isOnline = Reconnection();
        engine::LogInfo("VTA是否保持连接：{0}", isOnline);
    }
}

// ---- Requests

/// Doesn't set anything, in spite of its name.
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
        // Listeners get each sentence, wherever it comes from.
        LasthAction.Raise(cached);
        return answer;
    }

    JsonData body;
    body["text"] = text;
    // SetGender() sets nothing: it returns the number of the voice.
    body["per"] = SetGender(gender);
    engine::LogInfo("VTA输入的信息：***");
    m_requests.push_back({text, genderTag, answer});
    SendRequest(Message(RequestId, "TEXT_RENDER", /*render=*/"blendshape", body));
    return answer;
}

/// Returns a sentence from the cache, and marks it as the one that was used last. Returns null if the cache
/// doesn't have it.
WebSocketOfVTA::Sentence WebSocketOfVTA::UseCached(const std::string& key) {
    const auto found = std::ranges::find(m_cache, key, &CacheEntry::first);
    if (found == m_cache.end()) return nullptr;
    const Sentence sentence = found->second;
    // This only moves the entry to the end of the cache.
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

/// Returns a sentence from the cache, or null if the cache doesn't have it. Unlike UseCached(), doesn't mark
/// the sentence as used.
WebSocketOfVTA::Sentence WebSocketOfVTA::operator[](const std::string& key) const {
    const auto found = std::ranges::find(m_cache, key, &CacheEntry::first);
    if (found != m_cache.end()) return found->second;
    engine::LogInfo("***不存在!");
    return nullptr;
}

// ---- Incoming messages

/// Handles a message from the service. Throws a JsonError if it's invalid, which drops the connection.
void WebSocketOfVTA::ParseResult(const std::string& message) {
    const JsonData result = JsonData::Parse(message);
    const std::string& action = result.At("action").AsText();
    if (action == "CONNECT") {
        // The response to the login, so the connection works. The next heartbeat is due after a whole
        // interval. If the connection is lost, the first pause is short again.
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

/// Called when the service announces a sentence. Finds the request for it. HandleFrame() then gets the
/// frames.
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

/// Adds a frame to the sentence that BeginSentence() has announced. After the last frame, passes the sentence
/// to its request and to all listeners.
void WebSocketOfVTA::HandleFrame(const JsonData& body) {
    const bool isFirst = body.GetValue("initial", false);
    if (isFirst) {
        const auto frameCount = body.GetValue("frame_size", int64_t{0});
        m_receiving = std::make_shared<BlendShapesData>(m_content, frameCount);
        InitialAction.Raise();
    }
    // Ignore frames of a sentence whose first frame hasn't arrived.
    if (!m_receiving) return;
    m_receiving->AddFrame(body.At("frame").At("animation").At("agent"));

    const bool isLast = body.GetValue("last", false);
    if (!isLast) return;
    // Create the sentence's audio clip from the sound of all frames.
    m_receiving->MergeVoiceByPCM();
    const Sentence sentence = std::exchange(m_receiving, nullptr);
    AddToCache(m_contentKey, sentence);
    m_answer(sentence);
    LasthAction.Raise(sentence);
}

}  // namespace LOM::Moxel
