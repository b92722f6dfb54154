// Stand-ins for three small SDKs. They connect the client with the application that contains it, with the
// user's own phone if the client runs on a phone in the cloud, and with the statistics service.
//
// The stand-ins record what the client sends, and send the client what a test asks them to. Only two messages
// to the client are automatic: the application sends a ping when it gets the user's id, and the user's phone
// sends a login cookie when the client asks who has signed in there.

#include <mutex>
#include <vector>

#include "engine/base/Crypto.h"
#include "engine/base/Log.h"
#include "engine/base/Settings.h"
#include "engine/device/Java.h"
#include "engine/scene/Application.h"
#include "engine/scene/Scenes.h"
#include "outside/sdk/Classes.h"
#include "outside/sdk/SdkThread.h"

namespace outside {

namespace {

using engine::JavaArguments;
using engine::JavaObject;
using engine::JavaValue;

/// The messages that an SDK has received, oldest first.
class ReceivedMessages {
public:
    void Add(std::string text) {
        std::lock_guard lock(m_lock);
        m_texts.push_back(std::move(text));
    }
    JavaObject::Method Reader() {
        return [this](const JavaArguments&) {
            std::lock_guard lock(m_lock);
            return JavaValue(m_texts);
        };
    }

private:
    std::mutex m_lock;
    std::vector<std::string> m_texts;
};

/// Sends a message to the client, as the application around it does: calls PostMsgToOrbix() on the components
/// of the scene object that is named `object`.
void SendToClient(const std::string& object, const std::string& text) {
    engine::MainThreadQueue::Get().Queue([object, text] {
        const auto target = engine::Scenes::Get().Find(object);
        if (!target)
            return engine::LogError(
                "Can't pass on a message of the host application: there is no object named {0}", object);
        for (engine::Component* component : target->Components()) {
            if (component->Type().HasOperation("PostMsgToOrbix"))
                engine::ComponentType::Call(*component, "PostMsgToOrbix", text);
        }
    });
}

}  // namespace

void ProvideHost() {
    static ReceivedMessages& heard = *new ReceivedMessages;
    engine::java::RegisterClass("com.telvo.velmar.flutter.orbix.VMOrbixHelper",
                                {{"onOrbixMessage",
                                  [](const JavaArguments& with) {
                                      const auto& message = with.At<std::string>(0);
                                      heard.Add(message);
                                      if (message.starts_with(R"({"mtd":"onUserId")"))
                                          SendToClient("NativeAPI", R"({"mtd":"ping"})");
                                      return JavaValue();
                                  }},
                                 {"heard", heard.Reader()},
                                 {"say", [](const JavaArguments& with) {
                                      SendToClient(with.At<std::string>(0), with.At<std::string>(1));
                                      return JavaValue();
                                  }}});
}

void ProvideCloudPhone() {
    static ReceivedMessages& heard = *new ReceivedMessages;
    static JavaObject& listener = *new JavaObject;
    static bool isCloudPhone = engine::Settings::Get().cloud;
    static const std::string& session = *new std::string(engine::ToHex(engine::RandomBytes(16)));
    static const auto say = [](const std::string& text) {
        OnSdkThread([listener = listener, text] {
            if (listener) listener.Call("onGetOpJsonFromTelvoApp", text);
        });
    };
    const auto make = [](const JavaArguments&) {
        return JavaValue(JavaObject(
            "com.telvo.tlgamesdk.TLGameServ",
            {{"isCloudPhoneEnvironment", [](const JavaArguments&) { return JavaValue(isCloudPhone); }},
             {"registerActionListenerOnCreate",
              [](const JavaArguments& with) {
                  listener = with.At<JavaObject>(0);
                  return JavaValue();
              }},
             {"sendTLGCustomDataToTelvoApp", [](const JavaArguments& with) {
                  const auto& request = with.At<std::string>(0);
                  heard.Add(request);
                  if (request.find("GET_LOGIN_INFO") != request.npos)
                      say(R"({"type":"LOGIN_INFO","data":{"sessionKavro":")" + session + R"("}})");
                  return JavaValue();
              }}}));
    };
    engine::java::RegisterClass("com.telvo.tlgamesdk.TLGameServ", {{"new", make},
                                                                   {"become",
                                                                    [](const JavaArguments& with) {
                                                                        isCloudPhone = with.At<bool>(0);
                                                                        return JavaValue();
                                                                    }},
                                                                   {"heard", heard.Reader()},
                                                                   {"say", [](const JavaArguments& with) {
                                                                        say(with.At<std::string>(0));
                                                                        return JavaValue();
                                                                    }}});
}

void ProvideStatistics() {
    static ReceivedMessages& keys = *new ReceivedMessages;
    engine::java::RegisterClass("com.telvo.pexsdk.PexInfoUploader", {{"initFromOrbix",
                                                                      [](const JavaArguments& with) {
                                                                          keys.Add(with.At<std::string>(1));
                                                                          return JavaValue();
                                                                      }},
                                                                     {"heard", keys.Reader()}});
}

}  // namespace outside
