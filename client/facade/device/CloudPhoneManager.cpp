#include "client/facade/device/CloudPhoneManager.h"

#include <optional>

#include "client/framework/LoggerUtils.h"
#include "client/framework/Loom.h"
#include "engine/base/JsonData.h"

namespace Telvo::VR::Vask {

using APPFramework::Utility::LoggerUtils;
using engine::JavaArguments;
using engine::JavaObject;
using engine::JavaValue;

namespace {

/// Logs a step. In spite of the log level, this isn't an error.
void LogProgress(const std::string& text) { LoggerUtils::LogError(text); }

void RunCallback(const std::function<void()>& callback) {
    // Call a copy, because the callback may replace itself while it runs.
    if (const auto copy = callback) copy();
}

}  // namespace

void CloudPhoneManager::Call_Init() {
    LogProgress("[Vask] Call_Init");
    try {
        if (!m_service) m_service = engine::java::New("com.telvo.tlgamesdk.TLGameServ");
        const auto context = engine::java::CurrentActivity().Call<JavaObject>("getApplicationContext");
        if (!CheckIsCloudEnv(context) || m_callback) return;

        const JavaObject callback = MakeCallback();
        m_service.Call("registerActionListenerOnCreate", callback);
        // Store the callback only after the registration has succeeded: Call_Init() registers again as long
        // as `m_callback` is null.
        m_callback = callback;
    } catch (const std::exception&) {
        // The usual reason is that the device doesn't have the SDK. Other errors get the same log line.
        LoggerUtils::LogError("[Vask] cloud phone not android");
    }
}

/// Returns a Java object that receives the replies from the user's phone.
JavaObject CloudPhoneManager::MakeCallback() {
    // The SDK may call these functions on other threads, but callbacks of scripts run on the main thread.
    const auto handleError = [this](const JavaArguments&) {
        Loom::QueueOnMainThread([this] { RunCallback(OnError); });
        return JavaValue();
    };
    const auto handleReply = [this](const JavaArguments& arguments) {
        Loom::QueueOnMainThread([this, reply = arguments.At<std::string>(0)] { OnReply(reply); });
        return JavaValue();
    };
    return JavaObject("com.telvo.tlgamesdk.PluginCallback",
                      {{"onError", handleError}, {"onGetOpJsonFromTelvoApp", handleReply}});
}

bool CloudPhoneManager::CheckIsCloudEnv(const JavaObject& context) {
    IsCloudEnv = m_service && m_service.Call<bool>("isCloudPhoneEnvironment", context);
    LogProgress(IsCloudEnv ? "[Vask] Call_IsCloudEnv:True" : "[Vask] Call_IsCloudEnv:False");
    return IsCloudEnv;
}

void CloudPhoneManager::RequestLoginInfo() {
    LogProgress("[Vask] RequestLoginInfo");
    SendRequest("{'type': 'GET_LOGIN_INFO', 'data': {}}");
}
void CloudPhoneManager::RequestCameraImageInfo() {
    LogProgress("[Vask] RequestCameraImageInfo:");
    SendRequest("{'type': 'GET_CAMERA', 'data': {}}");
}
void CloudPhoneManager::RequestImageInfo() {
    LogProgress("[Vask] RequestImageInfo:");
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

constexpr const char* LoginReply = "LOGIN_INFO";
constexpr const char* ImageReply = "IMAGE_INFO";

struct PhoneReply {
    std::string type;
    /// The login cookie of a LoginReply, or the address of an ImageReply. Empty for other types.
    std::string value;
};

/// Reads a reply of the application on the user's phone. If the text is damaged, logs that and returns null.
std::optional<PhoneReply> ReadReply(const std::string& jsonStr) {
    try {
        const auto message = engine::JsonData::Parse(jsonStr);
        PhoneReply reply{.type = message.At("type").AsText(), .value = {}};
        if (reply.type == LoginReply) reply.value = DataOf(message).At("sessionKavro").AsText();
        if (reply.type == ImageReply) reply.value = DataOf(message).At("imageUrl").AsText();
        return reply;
    } catch (const std::exception&) {
        // Don't log the exception: its text may quote the reply, which can contain a secret.
        LoggerUtils::LogError("[Vask] A reply of the cloud phone can't be read");
        return std::nullopt;
    }
}

}  // namespace

/// Stores the data from the user's phone, then calls the callback for this kind of reply.
void CloudPhoneManager::OnReply(const std::string& jsonStr) {
    const std::optional<PhoneReply> reply = ReadReply(jsonStr);
    if (!reply) return;

    LogProgress("[Vask] " + reply->type);
    if (reply->type == LoginReply) {
        sessionKavro = reply->value;
        RunCallback(OnGotLoginInfo);
    } else if (reply->type == ImageReply) {
        imageUrl = reply->value;
        LogProgress("[Vask] Instance.imageUrl***");
        RunCallback(OnGotImageInfo);
    }
}

/// Sends each request once, to test the setup of a cloud phone.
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
