#include "client/voice/lips/WebSocketLink.h"

#include <chrono>

#include "client/avatar/kit/UpdateManager.h"
#include "client/framework/device/DeviceInterface.h"
#include "engine/base/Log.h"

namespace LOM::Moxel {

using engine::SocketState;

namespace {

/// Maximum time for reading messages in each frame. Messages may arrive much faster than they're needed, so
/// the next frames can read the remaining ones.
constexpr std::chrono::milliseconds MaxReadTime{2};
constexpr size_t LargestMessage = 4 << 20;

}  // namespace

/// Doesn't connect yet. From now on, Update() is called once a frame, until `m_callbackOwner` is destroyed
/// together with this object.
WebSocketLink::WebSocketLink(std::string url) : m_uri(std::move(url)) {
    const auto onFrame = [this] {
        // Keep this object alive: a listener may release the last reference to it.
        const auto self = weak_from_this().lock();
        Update();
    };
    Ivra::UpdateManager::GetInstance().AddCallBack({m_callbackOwner, onFrame});
}

/// Returns whether the device is online. Logs it if not.
bool WebSocketLink::IsNetworkReachability() {
    using Telvo::APPFramework::Native::DeviceInterface;
    if (DeviceInterface::Instance()->CheckNet() != engine::Reachability::None) return true;
    engine::LogInfo("当前没有联网，请您先联网后再进行操作！");
    return false;
}

bool WebSocketLink::Connect() {
    m_opening = nullptr;
    m_awaitedPart = nullptr;
    m_client = nullptr;
    m_unsentMessages.clear();
    // Drop the beginning of a message that the old connection hasn't completed.
    m_result.clear();
    if (!IsNetworkReachability()) return false;
    m_client = std::make_unique<engine::WebSocket>();
    m_opening = m_client->Open(m_uri);
    return true;
}

bool WebSocketLink::Reconnection() {
    const bool isConnected = State() == SocketState::Open;
    if (m_opening || isConnected) return true;
    engine::LogWarning("{0}重连！！！！！{1}", m_uri, m_client ? engine::EnumName(State()) : "");
    return Connect();
}

void WebSocketLink::SendRequest(std::string text) {
    if (!Reconnection()) return;
    if (m_opening)
        m_unsentMessages.push_back(std::move(text));
    else
        m_client->SendText(std::move(text));
}

void WebSocketLink::Close() {
    constexpr uint16_t NormalClosure = 1000;
    if (State() == SocketState::Open)
        m_client->Close(NormalClosure, "正规闭包");
    else if (m_client)
        engine::LogInfo("未建立链接！");
}

void WebSocketLink::Abort() {
    if (State() == SocketState::Open)
        m_client->Abort();
    else if (m_client)
        engine::LogInfo("未建立链接！");
}

void WebSocketLink::OnConnectionFailed(const std::string& error) {
    engine::LogError("网络报错信息:{0}\n网络链接状态:{1}", error, engine::EnumName(State()));
    m_awaitedPart = nullptr;
    m_client = nullptr;
}

void WebSocketLink::Update() {
    if (m_opening) {
        if (m_opening->KeepWaiting()) return;

        // The attempt to open the connection has ended. Send the messages that have waited for this.
        const auto opened = std::exchange(m_opening, nullptr);
        if (!opened->Error().empty()) {
            // The waiting messages are lost: the next Connect() removes them.
            engine::LogError("网络地址URL:{0}", m_uri);
            OnConnectionFailed(opened->Error());
            return;
        }
        for (std::string& text : std::exchange(m_unsentMessages, {})) m_client->SendText(std::move(text));
    }
    Receive();
}

/// Handles the messages that have arrived. If that takes longer than `MaxReadTime`, leaves the rest for the
/// next frame.
void WebSocketLink::Receive() {
    const auto end = std::chrono::steady_clock::now() + MaxReadTime;
    // Check the connection for each message: ParseResult() may close it or begin to open a new one.
    while (State() == SocketState::Open && !m_opening) {
        if (!m_awaitedPart) m_awaitedPart = m_client->Receive(LargestMessage);
        if (m_awaitedPart->KeepWaiting()) return;

        const auto part = std::exchange(m_awaitedPart, nullptr);
        if (!part->Error().empty()) return OnConnectionFailed(part->Error());
        m_result += part->bytes;
        if (m_result.size() > LargestMessage) return OnConnectionFailed("The message is too long");
        // When the connection has ended, an empty part arrives.
        const bool isComplete = part->last && !m_result.empty();
        if (!isComplete) continue;

        const bool isHandled = HandleMessage();
        if (!isHandled || std::chrono::steady_clock::now() >= end) return;
    }
}

/// Handles the complete message in `m_result`. If that fails, drops the connection and returns false.
bool WebSocketLink::HandleMessage() {
    // Empty `m_result` first, so that it's ready for the next message.
    const std::string message = std::exchange(m_result, {});
    try {
        ParseResult(message);
        return true;
    } catch (const std::exception& error) {
        OnConnectionFailed(error.what());
        return false;
    }
}

}  // namespace LOM::Moxel
