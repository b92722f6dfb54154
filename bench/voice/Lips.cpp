#include <thread>

#include "bench/Benchmark.h"
#include "client/voice/lips/VoiceExpression.h"
#include "client/voice/lips/WebSocketOfVTA.h"
#include "engine/base/Crypto.h"
#include "engine/base/JsonData.h"
#include "engine/base/Log.h"
#include "engine/scene/Application.h"
#include "outside/server/LocalServer.h"

// Measures the longest frame while a minute of speech arrives: sound and 1,500 facial expressions, as fast as
// the service can send them. At the same time, the previous minute is being spoken.

namespace {

using namespace LOM::Moxel;
using engine::JsonData;

constexpr int Frames = 1500;

/// Returns a message in the service's format.
std::string Message(const char* action, const JsonData& body) {
    JsonData message;
    message["action"] = action;
    message["body"] = body.Write();
    return message.Write();
}

/// Returns the messages with which the service answers: a subtitle, then sound and an expression for each
/// frame.
std::vector<std::string> Speech() {
    JsonData subtitle;
    subtitle["content"] = "a";
    std::vector<std::string> messages{Message("DOWN_SUBTITLE", subtitle)};
    JsonData body;
    body["frame_size"] = Frames;
    JsonData& agent = body["frame"]["animation"]["agent"];
    constexpr int HeaderBytes = 44, BytesPerFrame = 1280;  // a WAV file with 40 ms of sound
    agent["audio"] = engine::ToBase64(std::string(HeaderBytes + BytesPerFrame, 'a'));
    for (int shape = 0; shape < 51; ++shape) {
        std::string name = engine::EnumName(LOM::Ivra::BlendShapeName(shape));
        // The service writes the names with a small first letter.
        name.front() = static_cast<char>(name.front() | 0x20);
        agent["values"][name] = shape / 51.0;
    }
    for (int i = 0; i < Frames; ++i) {
        body["initial"] = i == 0;
        body["last"] = i + 1 == Frames;
        messages.push_back(Message("THREEJS", body));
    }
    return messages;
}

/// Measures the longest frame while a minute of speech arrives and the previous one is being spoken.
const bench::Benchmark lips("lips", [] {
    engine::Logger::Shared().SetFilter(engine::Severity::Error);
    engine::Application app;
    app.clock.SetManual();
    outside::LocalServer server;
    const std::vector<std::string> speech = Speech();
    server.OnSocket("/digitalhuman-ws", [&](const outside::Request&, outside::Socket socket) {
        socket.OnMessage([&, socket](const std::string& text, bool) {
            if (text.find("TEXT_RENDER") == text.npos) return;
            for (const std::string& message : speech) socket.SendText(message);
        });
    });
    server.Start();
    const auto face = engine::SceneObject::Create("Head")->AddComponent<VoiceExpression>();
    const auto client = std::make_shared<WebSocketOfVTA>("ws" + server.Url("").substr(4), "id", "key");
    int receivedSentences = 0;
    client->LasthAction += [&](const WebSocketOfVTA::Sentence& sentence) {
        if (sentence->Length() != Frames) throw std::logic_error("Frames are missing");
        face->SetBlendShapeValues(sentence);
        ++receivedSentences;
    };
    double best = 1;
    for (int i = 1; i <= 5; ++i) {
        double longest = 0;
        // Send a different text each time, since the client caches the sentences that it has received.
        client->Send(std::string(static_cast<size_t>(i), 'b'), LOM::Ivra::GenderType::Female);
        while (receivedSentences < i) {
            longest = std::max(longest, bench::SecondsFor([&] { app.RunFrame(); }));
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        best = std::min(best, longest);
    }
    constexpr double HalfFrame = 1.0 / 60 / 2;
    bench::Report("lips-longest-frame-of-a-minute", best / HalfFrame, 1);
    engine::Scenes::Get().DestroyAll();
});

}  // namespace
