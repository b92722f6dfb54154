#include "client/facade/device/CloudPhoneManager.h"

#include "client/framework/LoggerUtils.h"
#include "client/framework/Loom.h"
#include "engine/base/JsonData.h"

namespace Telvo::VR::Vask {

using APPFramework::Utility::LoggerUtils;
using engine::JavaArguments;
using engine::JavaObject;
using engine::JavaValue;

void CloudPhoneManager::Call_Init() {
    LoggerUtils::LogError("[Vask] Call_Init");
    try {
        if (!m_service) m_service = engine::java::New("com.telvo.tlgamesdk.TLGameServ");
        const auto context = engine::java::CurrentActivity().Call<JavaObject>("getApplicationContext");
        if (!CheckIsCloudEnv(context) || m_callback) return;
        const auto callback = JavaObject(
            "com.telvo.tlgamesdk.PluginCallback",
            {{"onError",
              [this](const JavaArguments&) {
                  Loom::QueueOnMainThread([this] {
                      if (const auto tell = OnError) tell();
                  });
                  return JavaValue();
              }},
             {"onGetOpJsonFromTelvoApp", [this](const JavaArguments& with) {
                  Loom::QueueOnMainThread([this, text = with.At<std::string>(0)] { OnReply(text); });
                  return JavaValue();
              }}});
        m_service.Call("registerActionListenerOnCreate", callback);
        // Store the callback only after the registration has succeeded: Call_Init() registers again as long
        // as `m_callback` is null.
        m_callback = callback;
    } catch (const std::exception&) {
        LoggerUtils::LogError("[Vask] cloud phone not android");
    }
}

bool CloudPhoneManager::CheckIsCloudEnv(const JavaObject& context) {
    IsCloudEnv = m_service && m_service.Call<bool>("isCloudPhoneEnvironment", context);
    LoggerUtils::LogError(IsCloudEnv ? "[Vask] Call_IsCloudEnv:True" : "[Vask] Call_IsCloudEnv:False");
    return IsCloudEnv;
}

void CloudPhoneManager::RequestLoginInfo() {
    LoggerUtils::LogError("[Vask] RequestLoginInfo");
    SendRequest("{'type': 'GET_LOGIN_INFO', 'data': {}}");
}
void CloudPhoneManager::RequestCameraImageInfo() {
    LoggerUtils::LogError("[Vask] RequestCameraImageInfo:");
    SendRequest("{'type': 'GET_CAMERA', 'data': {}}");
}
void CloudPhoneManager::RequestImageInfo() {
    LoggerUtils::LogError("[Vask] RequestImageInfo:");
    SendRequest("{'type': 'GET_IMAGE', 'data': {}}");
}

void CloudPhoneManager::SendRequest(const char* request) {
    if (!m_service) return;
    engine::CatchAndLog("Cloud phone", [&] { m_service.Call("sendTLGCustomDataToTelvoApp", request); });
}

namespace {

/// Returns the message's object "data". Some applications send that object as JSON text.
engine::JsonData DataOf(const engine::JsonData& message) {
    const engine::JsonData& data = message.At("data");
    return data.IsString() ? engine::JsonData::Parse(data.AsText()) : data;
}

}  // namespace

void CloudPhoneManager::OnReply(const std::string& jsonStr) {
    std::string type, login, image;
    try {
        const auto message = engine::JsonData::Parse(jsonStr);
        type = message.At("type").AsText();
        if (type == "LOGIN_INFO") login = DataOf(message).At("sessionKavro").AsText();
        if (type == "IMAGE_INFO") image = DataOf(message).At("imageUrl").AsText();
    } catch (const std::exception&) {
        // Don't log the exception: its text may quote the reply, which can contain a secret.
        return LoggerUtils::LogError("[Vask] A reply of the cloud phone can't be read");
    }
    LoggerUtils::LogError("[Vask] " + type);
    if (type == "LOGIN_INFO") {
        sessionKavro = login;
        if (const auto tell = OnGotLoginInfo) tell();
    } else if (type == "IMAGE_INFO") {
        imageUrl = image;
        LoggerUtils::LogError("[Vask] Instance.imageUrl***");
        if (const auto tell = OnGotImageInfo) tell();
    }
}

void OperationSdkTestMono::OnStarted() {
    CloudPhoneManager& phone = CloudPhoneManager::Instance();
    engine::LogInfo("RequestLoginInfo");
    phone.RequestLoginInfo();
    engine::LogInfo("RequestCameraImageInfo");
    phone.RequestCameraImageInfo();
    engine::LogInfo("RequestImageInfo");
    phone.RequestImageInfo();
}

}  // namespace Telvo::VR::Vask
