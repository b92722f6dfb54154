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

/// Waits until `done` returns true, for a minute at most. Returns whether it has.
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
TEST_F(WakeupTest, PhraseIsRecognisedOnceExceptDuringACall) {
    const auto readClip = [](const char* file) {
        return engine::AudioClip::FromWav(engine::files::Read(std::string(TEST_DATA) + file), "Talk");
    };
    auto talk = readClip("/talk.wav");
    engine::Microphone::SetDevices({engine::MicrophoneFromClip(talk)});
    app.AddStep(engine::FrameMoment::Devices,
                [&] { engine::Microphone::Update(app.clock.UnscaledFrameTime()); });

    WakeupService service;
    std::atomic<int> starts = 0, stops = 0, recognised = 0;
    service.OnWakeupStart() += [&] { ++starts; };
    service.OnWakeupStop() += [&] { ++stops; };
    service.OnWakeupSuccess() += [&](const std::string& word) { recognised += word == "诺洛诺洛"; };
    service.Init("12345678");
    service.EnableExternalAudioRecord(true);

    using namespace Rtc;
    AudioRecordManager& microphone = *AudioRecordManager::Instance();
    microphone.Subscribe(RecordDataType::RecordTypeWakeup,
                         [&](std::span<const uint8_t> frame) { service.WritePcm(frame); });
    // Plays the whole clip to the microphone, while `sources` request it. Returns false if the service
    // doesn't stop afterwards.
    const auto playTalk = [&](std::initializer_list<RecordSourceType> sources) {
        for (const RecordSourceType source : sources) microphone.StartRecord(source);
        service.Start("");
        for (double left = talk->Length(); left > 0; left -= 0.02) app.RunFrame(0.02);
        for (const RecordSourceType source : sources) microphone.StopRecord(source);
        service.Stop();
        // OnWakeupStop is raised after all sound has been processed.
        return Await([&, before = stops.load()] { return stops > before; });
    };

    // The phrase stands between other sentences.
    ASSERT_TRUE(playTalk({RecordSourceType::RecordTypeWakeup}));
    EXPECT_EQ(starts, 1);
    EXPECT_EQ(recognised, 1);

    // What the user says in a call isn't for the assistant.
    ASSERT_TRUE(playTalk({RecordSourceType::RecordTypeWakeup, RecordSourceType::RecordTypeRtcCall}));
    EXPECT_EQ(recognised, 1);

    // After the call, another voice says the phrase.
    talk = readClip("/chinese.wav");
    engine::Microphone::SetDevices({engine::MicrophoneFromClip(talk)});
    ASSERT_TRUE(playTalk({RecordSourceType::RecordTypeWakeup}));
    EXPECT_EQ(recognised, 2);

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
    Lines TakeCalls() { return std::exchange(calls, {}); }

    static constexpr const char* Class = "com.telvo.oru.asrwakeup3.core.wakeup.MyWakeup";
    /// The listener that the client has given to the latest recogniser.
    JavaObject listener;
    Lines calls;
    /// Whether all methods throw.
    bool fails = false;
};

/// Fixture for the recogniser of the Android SDK, which is a fake here. `heard` gets a line for each error
/// that the client reports.
class WakeupAndroidTest : public WakeupTest {
protected:
    WakeupAndroidTest() {
        wakeup.events->OnWakeupError += [this](int32_t code, const std::string& what) {
            heard.push_back(engine::ToText(code) + " " + what);
        };
    }

    FakeSdk sdk;
    WakeupAndroid wakeup;
    Lines heard;
    /// 10 ms of sound.
    const std::vector<uint8_t> frame = std::vector<uint8_t>(320);
};

TEST_F(WakeupAndroidTest, SoundIsPassedOnAfterInitUnlessItIsEmpty) {
    // Before Init(), nothing is called.
    wakeup.Start("");
    wakeup.WritePcm(frame, 320);
    EXPECT_THAT(sdk.TakeCalls(), IsEmpty());

    // The SDK gets the whole frame, unless the length is 0 or the frame is empty.
    wakeup.Init("1");
    wakeup.WritePcm(frame, 1);
    wakeup.WritePcm(frame, 0);
    wakeup.WritePcm({}, 5);
    EXPECT_THAT(sdk.TakeCalls(), ElementsAre("new 1", "offer 320"));
}

TEST_F(WakeupAndroidTest, SecondInitReleasesTheFirstRecogniserAndIgnoresItsErrors) {
    wakeup.Init("1");
    const JavaObject first = sdk.listener;
    first.Call("onError", 3, std::string("deaf"), std::string());
    EXPECT_THAT(heard, ElementsAre("3 deaf"));

    wakeup.Init("2");
    EXPECT_THAT(sdk.TakeCalls(), ElementsAre("new 1", "release", "new 2"));
    first.Call("onError", 4, std::string("late"), std::string());
    EXPECT_THAT(heard, ElementsAre("3 deaf"));
}

TEST_F(WakeupAndroidTest, ErrorsOfTheSdkAreLoggedAndTheRecogniserIsReleasedAllTheSame) {
    wakeup.Init("1");
    sdk.fails = true;
    wakeup.Stop();
    wakeup.Release();
    EXPECT_THAT(log, ElementsAre(testing::HasSubstr("Wakeup stop failed: on purpose"),
                                 testing::HasSubstr("Wakeup release failed: on purpose")));

    // There is no recogniser any more, so nothing can fail.
    wakeup.Stop();
    EXPECT_EQ(log.size(), 2u);
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::Wakeup
