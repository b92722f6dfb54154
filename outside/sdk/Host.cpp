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
    /// Returns a Java method with which tests read the messages.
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
        if (!target) {
            engine::LogError("Can't pass on a message of the host application: there is no object named {0}",
                             object);
            return;
        }
        for (engine::Component* component : target->Components()) {
            if (component->Type().HasOperation("PostMsgToOrbix"))
                engine::ComponentType::Call(*component, "PostMsgToOrbix", text);
        }
    });
}

/// The user's own phone, if the client runs on a phone in the cloud. Exchanges messages with the client.
class OwnPhone {
public:
    void Receive(const std::string& message) {
        received.Add(message);
        const bool asksWhoIsSignedIn = message.find("GET_LOGIN_INFO") != message.npos;
        if (asksWhoIsSignedIn) Send(R"({"type":"LOGIN_INFO","data":{"sessionKavro":")" + m_cookie + R"("}})");
    }
    void Send(const std::string& message) const {
        OnSdkThread([listener = listener, message] {
            if (listener) listener.Call("onGetOpJsonFromTelvoApp", message);
        });
    }

    ReceivedMessages received;
    /// The client's listener for messages, or null.
    JavaObject listener;
    /// Whether the client runs on a phone in the cloud, and not on this one.
    bool isClientInCloud = engine::Settings::Get().cloud;

private:
    /// Login cookie of the account that is signed in on the phone.
    const std::string m_cookie = engine::ToHex(engine::RandomBytes(16));
};

}  // namespace

// In each of the next three functions, the static object is never destroyed, because the methods of the Java
// class use it until the process ends. The methods "heard", "say" and "become" are for tests.

/// Registers the SDK that connects the client with the application that contains it. The stand-in plays that
/// application, too.
void ProvideHost() {
    static ReceivedMessages& received = *new ReceivedMessages;
    const auto onMessage = [](const JavaArguments& arguments) {
        const auto message = arguments.At<std::string>(0);
        received.Add(message);
        const bool hasUserId = message.starts_with(R"({"mtd":"onUserId")");
        if (hasUserId) SendToClient("NativeAPI", R"({"mtd":"ping"})");
        return JavaValue();
    };
    // Tests call "say" to send the client a message, and "heard" to read what it has sent.
    const auto say = [](const JavaArguments& arguments) {
        SendToClient(arguments.At<std::string>(0), arguments.At<std::string>(1));
        return JavaValue();
    };
    engine::java::RegisterClass("com.telvo.velmar.flutter.orbix.VMOrbixHelper",
                                {{"onOrbixMessage", onMessage}, {"heard", received.Reader()}, {"say", say}});
}

/// Registers the SDK for a client that runs on a phone in the cloud: it connects the client with the user's
/// own phone. The stand-in plays that phone, too.
void ProvideCloudPhone() {
    static OwnPhone& phone = *new OwnPhone;

    // The methods of the object that the client creates to talk to the phone.
    const auto isClientInCloud = [](const JavaArguments&) { return JavaValue(phone.isClientInCloud); };
    const auto setListener = [](const JavaArguments& arguments) {
        phone.listener = arguments.At<JavaObject>(0);
        return JavaValue();
    };
    const auto receive = [](const JavaArguments& arguments) {
        phone.Receive(arguments.At<std::string>(0));
        return JavaValue();
    };
    const auto makeConnection = [=](const JavaArguments&) {
        return JavaValue(
            JavaObject("com.telvo.tlgamesdk.TLGameServ", {{"isCloudPhoneEnvironment", isClientInCloud},
                                                          {"registerActionListenerOnCreate", setListener},
                                                          {"sendTLGCustomDataToTelvoApp", receive}}));
    };

    // Tests call "become" to move the client to the cloud or back, "say" to send it a message, and "heard" to
    // read what it has sent.
    const auto become = [](const JavaArguments& arguments) {
        phone.isClientInCloud = arguments.At<bool>(0);
        return JavaValue();
    };
    const auto say = [](const JavaArguments& arguments) {
        phone.Send(arguments.At<std::string>(0));
        return JavaValue();
    };
    engine::java::RegisterClass(
        "com.telvo.tlgamesdk.TLGameServ",
        {{"new", makeConnection}, {"become", become}, {"heard", phone.received.Reader()}, {"say", say}});
}

/// Registers the SDK of the statistics service. The stand-in collects no statistics.
void ProvideStatistics() {
    static ReceivedMessages& keys = *new ReceivedMessages;
    // The client starts the service with a key. Tests read the keys with "heard".
    const auto start = [](const JavaArguments& arguments) {
        keys.Add(arguments.At<std::string>(1));
        return JavaValue();
    };
    engine::java::RegisterClass("com.telvo.pexsdk.PexInfoUploader",
                                {{"initFromOrbix", start}, {"heard", keys.Reader()}});
}

}  // namespace outside
