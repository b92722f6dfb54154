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

/// Fixture for the whole way from the microphone to the event, with the recogniser in device_sdk.
class WakeupTest : public engine::test::SceneTest {
protected:
    WakeupTest() {
        app.AddStep(engine::FrameMoment::Devices,
                    [this] { engine::Microphone::Update(app.clock.UnscaledFrameTime()); });
        service.OnWakeupStart() += [this] { ++starts; };
        service.OnWakeupStop() += [this] { ++stops; };
        service.OnWakeupSuccess() += [this](const std::string& word) { recognised += word == "诺洛诺洛"; };
        service.Init(/*wakeupAppId=*/"12345678");
        service.EnableExternalAudioRecord(true);
        microphone.Subscribe(Rtc::RecordDataType::RecordTypeWakeup,
                             [this](std::span<const uint8_t> frame) { service.WritePcm(frame); });
    }
    ~WakeupTest() override {
        service.Release();
        engine::Microphone::SetDevices({});
    }
    /// Plays a recording to the microphone, while `sources` request it.
    void Speak(const char* file, std::initializer_list<Rtc::RecordSourceType> sources) {
        const auto clip =
            engine::AudioClip::FromWav(engine::files::Read(std::string(TEST_DATA) + file), "Talk");
        engine::Microphone::SetDevices({engine::MicrophoneFromClip(clip)});
        for (const auto source : sources) microphone.StartRecord(source);
        service.Start(/*wakeupWordPath=*/"");
        for (double left = clip->Length(); left > 0; left -= 0.02) app.RunFrame(0.02);

        for (const auto source : sources) microphone.StopRecord(source);
        // The microphone is closed within three frames.
        for (int i = 0; i < 3; ++i) app.RunFrame(0.02);
        const int stopsBefore = stops;
        service.Stop();
        EXPECT_TRUE(Await([&] { return stops > stopsBefore; })) << "all sound must be processed in a minute";
    }

    /// How often the recogniser has started and stopped, and how often it has recognised the phrase.
    std::atomic<int> starts = 0, stops = 0, recognised = 0;
    WakeupService service;
    Rtc::AudioRecordManager& microphone = *Rtc::AudioRecordManager::Instance();
};

TEST_F(WakeupTest, WakeUpPhraseIsRecognisedExceptDuringACall) {
    using enum Rtc::RecordSourceType;
    // In this recording, the phrase stands between other sentences.
    Speak("/talk.wav", {RecordTypeWakeup});
    EXPECT_EQ(starts, 1);
    EXPECT_EQ(recognised, 1);

    Speak("/talk.wav", {RecordTypeWakeup, RecordTypeRtcCall});
    EXPECT_EQ(recognised, 1) << "what the user says in a call isn't for the assistant";

    // Another voice says the phrase.
    Speak("/chinese.wav", {RecordTypeWakeup});
    EXPECT_EQ(recognised, 2);
}

/// Fake of the Android SDK for wake words. Each call becomes a line in `calls`: "new" for a new recogniser,
/// or the method's name. "offer" passes sound to the recogniser, and has its size in bytes.
struct FakeSdk {
    FakeSdk() {
        engine::java::RegisterClass(Class, {{"new", [this](const JavaArguments& with) {
                                                 listener = with.At<JavaObject>(2);
                                                 calls.push_back("new " + with.At<std::string>(1));
                                                 return JavaValue(MakeRecogniser());
                                             }}});
    }
    JavaObject MakeRecogniser() {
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
class WakeupAndroidTest : public engine::test::SceneTest {
protected:
    WakeupAndroidTest() {
        wakeup.events->OnWakeupError += [this](int32_t code, const std::string& what) {
            heard.push_back(engine::ToText(code) + " " + what);
        };
    }

    FakeSdk sdk;
    WakeupAndroid wakeup;
    Lines heard;
    /// 10 ms of sound, which take 320 bytes.
    const std::vector<uint8_t> frame = std::vector<uint8_t>(320);
};

TEST_F(WakeupAndroidTest, SoundIsPassedOnAfterInitUnlessItIsEmpty) {
    wakeup.Start("");
    wakeup.WritePcm(frame, /*len=*/320);
    EXPECT_THAT(sdk.TakeCalls(), IsEmpty()) << "Init() hasn't been called";

    wakeup.Init("1");
    wakeup.WritePcm(frame, /*len=*/0);
    wakeup.WritePcm({}, /*len=*/320);
    EXPECT_THAT(sdk.TakeCalls(), ElementsAre("new 1"));
    // The SDK always gets the whole frame, which has 320 bytes.
    wakeup.WritePcm(frame, /*len=*/1);
    EXPECT_THAT(sdk.TakeCalls(), ElementsAre("offer 320"));
}

TEST_F(WakeupAndroidTest, SecondInitReleasesTheFirstRecogniserAndIgnoresItsErrors) {
    wakeup.Init("1");
    const JavaObject listenerOfFirst = sdk.listener;
    listenerOfFirst.Call("onError", 3, std::string("no sound"), std::string());
    EXPECT_THAT(heard, ElementsAre("3 no sound"));

    wakeup.Init("2");
    EXPECT_THAT(sdk.TakeCalls(), ElementsAre("new 1", "release", "new 2"));
    listenerOfFirst.Call("onError", 4, std::string("too late"), std::string());
    EXPECT_THAT(heard, ElementsAre("3 no sound"));
}

TEST_F(WakeupAndroidTest, ErrorsOfTheSdkAreLoggedAndTheRecogniserIsStillReleased) {
    wakeup.Init("1");
    sdk.fails = true;
    wakeup.Stop();
    wakeup.Release();
    wakeup.Stop();  // has no effect, because the recogniser is gone
    EXPECT_THAT(sdk.TakeCalls(), ElementsAre("new 1", "stop", "release"));
    EXPECT_THAT(log, ElementsAre(testing::HasSubstr("Wakeup stop failed: on purpose"),
                                 testing::HasSubstr("Wakeup release failed: on purpose")));
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::Wakeup
