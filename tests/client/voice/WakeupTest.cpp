#include "client/voice/wakeup/WakeupService.h"

#include <atomic>
#include <thread>

#include "client/voice/record/AudioRecordManager.h"
#include "engine/device/Files.h"
#include "tests/engine/scene/Recorder.h"

namespace Telvo::Zuzi::QEL::Wakeup {
namespace {

using engine::JavaArguments;
using engine::JavaObject;
using engine::JavaValue;
using engine::test::Lines;
using testing::ElementsAre;
using testing::IsEmpty;

template <typename Done>
bool Await(Done done) {
    const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    while (!done() && std::chrono::steady_clock::now() < limit)
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    return done();
}

using WakeupTest = engine::test::SceneTest;

/// Tests the whole way from the microphone to the event, with the recogniser in device_sdk. In talk.wav, a
/// voice says "Hello there, how are you today?", the wake-up phrase, and "Shall we go now?". In chinese.wav,
/// a Chinese voice says the phrase.
TEST_F(WakeupTest, ThePhraseIsHeardOnceAndOtherTalkIsNot) {
    const auto read = [](const char* file) {
        return engine::AudioClip::FromWav(engine::files::Read(std::string(TEST_DATA) + file), "Talk");
    };
    auto talk = read("/talk.wav");
    engine::Microphone::SetDevices({engine::MicrophoneFromClip(talk)});
    app.AddStep(engine::FrameMoment::Devices,
                [&] { engine::Microphone::Update(app.clock.UnscaledFrameTime()); });

    WakeupService service;
    std::atomic<int> starts = 0, stops = 0, heard = 0;
    service.OnWakeupStart() += [&] { ++starts; };
    service.OnWakeupStop() += [&] { ++stops; };
    service.OnWakeupSuccess() += [&](const std::string& word) { heard += word == "诺洛诺洛"; };
    service.Init("12345678");
    service.EnableExternalAudioRecord(true);

    using namespace Rtc;
    AudioRecordManager& microphone = *AudioRecordManager::Instance();
    microphone.Subscribe(RecordDataType::RecordTypeWakeup,
                         [&](std::span<const uint8_t> frame) { service.WritePcm(frame); });
    const auto listen = [&](std::initializer_list<RecordSourceType> sources) {
        for (const RecordSourceType source : sources) microphone.StartRecord(source);
        service.Start("");
        for (double left = talk->Length(); left > 0; left -= 0.02) app.RunFrame(0.02);
        for (const RecordSourceType source : sources) microphone.StopRecord(source);
        service.Stop();
        // OnWakeupStop is raised after all sound has been processed.
        return Await([&, before = stops.load()] { return stops > before; });
    };
    ASSERT_TRUE(listen({RecordSourceType::RecordTypeWakeup}));
    EXPECT_EQ(starts, 1);
    EXPECT_EQ(heard, 1);
    ASSERT_TRUE(listen({RecordSourceType::RecordTypeWakeup, RecordSourceType::RecordTypeRtcCall}));
    EXPECT_EQ(heard, 1) << "what is said in a call isn't for the assistant";
    talk = read("/chinese.wav");
    engine::Microphone::SetDevices({engine::MicrophoneFromClip(talk)});
    ASSERT_TRUE(listen({RecordSourceType::RecordTypeWakeup}));
    EXPECT_EQ(heard, 2);
    service.Release();
    engine::Microphone::SetDevices({});
}

/// Fake SDK that notes all calls in `calls`. Tests can call its `listener`.
struct FakeSdk {
    FakeSdk() {
        engine::java::RegisterClass(Class, {{"new", [this](const JavaArguments& with) {
                                                 listener = with.At<JavaObject>(2);
                                                 calls.push_back("new " + with.At<std::string>(1));
                                                 return JavaValue(Make());
                                             }}});
    }
    JavaObject Make() {
        JavaObject::Methods methods;
        for (const std::string name : {"start", "stop", "setUseExternalAudioRecord", "offer", "release"}) {
            methods[name] = [this, name](const JavaArguments& with) {
                calls.push_back(name);
                if (name == "offer") calls.back() += " " + engine::ToText(with.At<std::string>(0).size());
                if (fails) throw engine::JavaError("on purpose");
                return JavaValue();
            };
        }
        return JavaObject(Class, methods);
    }
    Lines Take() { return std::exchange(calls, {}); }

    static constexpr const char* Class = "com.telvo.oru.asrwakeup3.core.wakeup.MyWakeup";
    JavaObject listener;
    Lines calls;
    bool fails = false;
};

TEST_F(WakeupTest, EveryObjectIsReleasedAndSilentAfterwards) {
    FakeSdk sdk;
    WakeupAndroid wakeup;
    Lines heard;
    wakeup.events->OnWakeupError +=
        [&](int32_t code, const std::string& what) { heard.push_back(engine::ToText(code) + " " + what); };
    const std::vector<uint8_t> frame(320);
    wakeup.Start("");
    wakeup.WritePcm(frame, 320);
    EXPECT_THAT(sdk.Take(), IsEmpty());

    wakeup.Init("1");
    wakeup.WritePcm(frame, 1);
    wakeup.WritePcm(frame, 0);
    wakeup.WritePcm({}, 5);
    const JavaObject first = sdk.listener;
    first.Call("onError", 3, std::string("deaf"), std::string());
    wakeup.Init("2");
    EXPECT_THAT(sdk.Take(), ElementsAre("new 1", "offer 320", "release", "new 2"));
    first.Call("onError", 4, std::string("late"), std::string());
    EXPECT_THAT(heard, ElementsAre("3 deaf"));

    sdk.fails = true;
    wakeup.Stop();
    wakeup.Release();
    EXPECT_THAT(log, ElementsAre(testing::HasSubstr("Wakeup stop failed: on purpose"),
                                 testing::HasSubstr("Wakeup release failed: on purpose")));
    wakeup.Stop();
    EXPECT_EQ(log.size(), 2u) << "there is nothing to stop";
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::Wakeup
