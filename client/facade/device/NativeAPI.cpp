#include "client/facade/device/NativeAPI.h"

#include "client/core/GlobalData.h"
#include "client/core/MessageNames.h"
#include "engine/base/Log.h"
#include "engine/device/Java.h"
#include "engine/device/Preferences.h"
#include "engine/scene/MessageBus.h"

namespace FlutterOrbix {

namespace Message = Telvo::Zuzi::QEL::MetaCore::Message;

void NativeAPI::OnStarted() {
    Owner().SurviveSceneLoads();
    AddListener();
}

void NativeAPI::OnDestroyed() {
    RemoveListener();
    Singleton2::OnDestroyed();
}

void NativeAPI::AddListener() {
    engine::MessageBus::Get().Subscribe(Message::Type::PostMsgToFlutter,
                                        {this, &NativeAPI::OnPostMsgToFlutter}, engine::Immediately);
}

void NativeAPI::RemoveListener() {
    engine::MessageBus::Get().Unsubscribe(Message::Type::PostMsgToFlutter,
                                          {this, &NativeAPI::OnPostMsgToFlutter}, engine::Immediately);
}

void NativeAPI::OnPostMsgToFlutter(const std::string& message) {
    engine::LogInfo("[Vask] NativeAPI::OnPostMsgToFlutter message:***");
    PostMsgToFlutter(message);
}

/// Sends a message to the host application.
void NativeAPI::PostMsgToFlutter(const std::string& message) {
    try {
        engine::java::CallStatic("com.telvo.velmar.flutter.orbix.VMOrbixHelper", "onOrbixMessage", message);
    } catch (const std::exception& error) {
        engine::LogError("[Vask] NativeAPI::PostMsgToFlutter Exception:{0}", error.what());
    }
}

/// The host application calls this function to send a message to the client.
void NativeAPI::PostMsgToOrbix(const std::string& message) {
    engine::LogInfo("[Vask] NativeAPI::PostMsgToOrbix message:***");
    engine::CatchAndLog("Can't store the host's message",
                        [&] { engine::Preferences::Get().SetText(LastMessage, message); });
    engine::CatchAndLog("Can't pass on the host's message", [&] {
        Telvo::Zuzi::QEL::MetaCore::GlobalData::SendCoreEvent(Message::CoreEventType::MsgFromFlutter,
                                                              message);
    });
}

}  // namespace FlutterOrbix
