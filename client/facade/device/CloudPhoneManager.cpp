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
        const auto callback =
            JavaObject("com.telvo.tlgamesdk.PluginCallback",
                       {{"onError",
                         [this](const JavaArguments&) {
                             Loom::QueueOnMainThread([this] {
                                 if (const auto tell = OnError) tell();
                             });
                             return JavaValue();
                         }},
                        {"onGetOpJsonFromTelvoApp", [this](const JavaArguments& with) {
                             Loom::QueueOnMainThread([this, text = with.At<std::string>(0)] { Hear(text); });
                             return JavaValue();
                         }}});
        m_service.Call("registerActionListenerOnCreate", callback);
        // Only then does anybody listen; the next call tries again.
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
    Ask("{'type': 'GET_LOGIN_INFO', 'data': {}}");
}
void CloudPhoneManager::RequestCameraImageInfo() {
    LoggerUtils::LogError("[Vask] RequestCameraImageInfo:");
    Ask("{'type': 'GET_CAMERA', 'data': {}}");
}
void CloudPhoneManager::RequestImageInfo() {
    LoggerUtils::LogError("[Vask] RequestImageInfo:");
    Ask("{'type': 'GET_IMAGE', 'data': {}}");
}

void CloudPhoneManager::Ask(const char* request) {
    if (!m_service) return;
    engine::Guarded("Cloud phone", [&] { m_service.Call("sendTLGCustomDataToTelvoApp", request); });
}

namespace {

/// The object under the key; some applications send it as text.
engine::JsonData Nested(const engine::JsonData& message) {
    const engine::JsonData& data = message.At("data");
    return data.IsString() ? engine::JsonData::Parse(data.AsText()) : data;
}

}  // namespace

void CloudPhoneManager::Hear(const std::string& jsonStr) {
    std::string type, login, image;
    try {
        const auto message = engine::JsonData::Parse(jsonStr);
        type = message.At("type").AsText();
        if (type == "LOGIN_INFO") login = Nested(message).At("sessionKavro").AsText();
        if (type == "IMAGE_INFO") image = Nested(message).At("imageUrl").AsText();
    } catch (const std::exception&) {
        // What is wrong with it might quote it.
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
