#include <AL/al.h>
#include <dlfcn.h>
#include <gmock/gmock.h>
#include <opus/opus.h>

#include <chrono>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <numbers>
#include <thread>

#include "engine/audio/AudioClip.h"
#include "outside/libs/frame/WebSocketClient.h"
#include "outside/libs/include/qelb_frame.h"
#include "outside/libs/include/qelb_rtc.h"
#include "outside/libs/include/qelb_test.h"
#include "outside/server/rooms/Programme.h"
#include "outside/server/rooms/Rooms.h"
#include "tests/outside/libs/BreakConnections.h"
#include "tests/outside/libs/LoopbackMixer.h"

namespace outside::test {

using namespace std::chrono_literals;
using rooms::Kind;

constexpr int Rate = 48000;

/// Returns the function with this name from the user's own copy of the client's library for voice rooms. So
/// FUNCTION_OF(ann, rtc_nearroom_stop)() lets Ann's client leave the near room.
#define FUNCTION_OF(user, function) (user).Find<decltype(::function)>(#function)

/// A user with their own copy of libqelb_rtc.so, the client's library for voice rooms. So the users can join
/// and leave rooms independently. All copies share this process's frame_update() and its OpenAL context.
class User {
public:
    /// `pitch`: frequency of the tone that stands for the user's voice; 0 for a silent user.
    explicit User(uint64_t role, double pitch = 0) : role(role), m_pitch(pitch) {
        const std::string original = BUILD_FOLDER "/bin/libqelb_rtc.so";
        const std::string copy = testing::TempDir() + "ostrel-rtc-" + std::to_string(getpid()) + "-" +
                                 std::to_string(++s_copies) + ".so";
        std::filesystem::copy_file(original, copy, std::filesystem::copy_options::overwrite_existing);
        m_library = dlopen(copy.c_str(), RTLD_NOW | RTLD_LOCAL);
        std::filesystem::remove(copy);
        if (!m_library) throw std::runtime_error(dlerror());
        FUNCTION_OF(*this, rtc_init)();
        Talk = FUNCTION_OF(*this, rtc_nearroom_send_external_audio_sample);
        const auto countEvent = [](int32_t type, uint64_t, void* host) {
            if (type == 100) ++static_cast<User*>(host)->joined;
        };
        FUNCTION_OF(*this, rtc_nearroom_set_event_callback)(countEvent, this);
        FUNCTION_OF(*this, rtc_liveroom_set_event_callback)(countEvent, this);
        const auto keep = [](void* message, int32_t length, void* host) {
            static_cast<User*>(host)->heard.assign(static_cast<char*>(message), static_cast<size_t>(length));
            frame_memory_free(message);
        };
        FUNCTION_OF(*this, rtc_nearroom_set_message_callback)(keep, this);
    }
    ~User() { FUNCTION_OF(*this, rtc_uninit)(); }

    template <typename Function>
    Function* Find(const char* name) const {
        return reinterpret_cast<Function*>(dlsym(m_library, name));
    }

    /// Returns the next 10 ms of this user's tone.
    const int16_t* Speak() {
        for (int16_t& sample : m_piece) {
            sample = static_cast<int16_t>(9000 * std::sin(m_turn));
            m_turn += 2 * std::numbers::pi * m_pitch / Rate;
        }
        return m_piece;
    }

    const uint64_t role;
    /// The function that sends the user's voice. At first, it sends it to the near room.
    decltype(&rtc_nearroom_send_external_audio_sample) Talk;
    /// How often the near room or the live room has reported that the user has joined.
    int joined = 0;
    /// The last text message that the near room has delivered.
    std::string heard;

private:
    static inline int s_copies = 0;
    void* m_library;
    double m_pitch, m_turn = 0;
    int16_t m_piece[Rate / 100];
};

/// Sound that the users have heard together. As each voice has its own pitch, a test can tell how loud each
/// one was.
struct Heard {
    std::vector<float> left, right;

    /// Returns the amplitude of a tone in the samples. Measures short pieces, since voices may be played a
    /// little faster or slower.
    static double Of(const std::vector<float>& samples, double pitch) {
        constexpr size_t Piece = Rate / 40;
        double sum = 0;
        for (size_t first = 0; first + Piece <= samples.size(); first += Piece) {
            double cosine = 0, sine = 0;
            for (size_t i = first; i < first + Piece; ++i) {
                const double turn = 2 * std::numbers::pi * pitch * static_cast<double>(i) / Rate;
                cosine += samples[i] * std::cos(turn);
                sine += samples[i] * std::sin(turn);
            }
            sum += 2 * std::hypot(cosine, sine);
        }
        return sum / static_cast<double>(samples.size());
    }
    // The amplitude of a tone in the left channel, in the right one, and in both together
    double Left(double pitch) const { return Of(left, pitch); }
    double Right(double pitch) const { return Of(right, pitch); }
    double Both(double pitch) const { return Left(pitch) + Right(pitch); }
    /// Returns the sharpest bend of the waveform. Clicks have far sharper bends than tones.
    float Bend() const {
        float sharpest = 0;
        for (size_t i = 2; i < left.size(); ++i)
            sharpest = std::max(sharpest, std::abs(left[i] - 2 * left[i - 1] + left[i - 2]));
        return sharpest;
    }
};

// Directions from which a voice comes, in degrees
constexpr float FromTheRight = 0, FromAhead = 90, FromTheLeft = 180;
/// The usual volume. The flag for conferences makes a voice equally loud at all distances.
constexpr int32_t NormalVolume = 2, ConferenceVolume = 0x8000 | NormalVolume;

/// Fixture with a server for voice rooms, and with an OpenAL device whose output the tests can read. There
/// are no users yet.
class RoomsTest : public testing::Test {
protected:
    explicit RoomsTest(const std::filesystem::path& content = {}) : server({.contentFolder = content}) {
        rooms = std::make_shared<rooms::Rooms>(server);
        server.OnSocket("/rooms", [this](const Request&, Socket socket) { rooms->AcceptSocket(socket); });
        server.Start();
        frame_init(("{\"business_domain\":\"" + server.Url("") + "\"}").c_str(), nullptr);
    }
    ~RoomsTest() override {
        users.clear();
        frame_update();
        frame_uninit();
        EXPECT_EQ(qelb_live_buffers(), 0);
    }

    User& Add(uint64_t role, double pitch = 0) {
        return *users.emplace_back(std::make_unique<User>(role, pitch));
    }
    /// Returns a new token with which this role can enter the room.
    std::string Token(const std::string& room, Kind kind, uint64_t role) {
        std::string token;
        server.Run([&] { token = rooms->IssueToken(room, kind, role); });
        return token;
    }
    void EnterNearRoom(User& user) {
        const std::string token = Token("near-1", Kind::Near, user.role);
        EXPECT_EQ(FUNCTION_OF(user, rtc_nearroom_start)(nullptr, token.c_str(), "near-1", user.role, 1), 0);
    }
    /// Lets the user join the room "call", and sends the user's voice there.
    void EnterCall(User& user) {
        const std::string token = Token("call", Kind::Call, user.role);
        FUNCTION_OF(user, rtc_phoneroom_start)(nullptr, token.c_str(), "call", user.role, 1);
        user.Talk = FUNCTION_OF(user, rtc_phoneroom_send_external_audio_sample);
    }
    /// Lets `listener` hear the voice of the role `speaker` in the near room. `direction`: in degrees.
    /// `distance`: in metres.
    static void Subscribe(User& listener, uint64_t speaker, float direction, float distance) {
        const auto subscribe = FUNCTION_OF(listener, rtc_nearroom_subscribe_stream_with_position);
        subscribe(speaker, direction, 0, distance, NormalVolume, 1);
    }
    /// Moves a voice to which `listener` is subscribed.
    static void MoveVoice(User& listener, uint64_t speaker, float direction, float distance,
                          int32_t volume = NormalVolume) {
        const auto move = FUNCTION_OF(listener, rtc_nearroom_update_subscribe_position);
        move(speaker, direction, 0, distance, volume, 1);
    }

    /// Lets all users speak for this long, and returns what is heard. Runs frame_update() and the mixer as
    /// the client does.
    Heard RunAndListen(std::chrono::milliseconds time) {
        Heard heard;
        for (auto next = std::chrono::steady_clock::now(); time > 0ms; time -= 10ms) {
            for (const auto& user : users) user->Talk(user->Speak(), Rate / 100 * 2);
            frame_update();
            float piece[2 * Rate / 100];
            m_mixer.Render(piece, Rate / 100);
            for (int i = 0; i < Rate / 100; ++i) {
                heard.left.push_back(piece[2 * i]);
                heard.right.push_back(piece[2 * i + 1]);
            }
            // After a delay, don't catch up, because the server needs its time, too.
            next = std::max(next + 10ms, std::chrono::steady_clock::now());
            std::this_thread::sleep_until(next);
        }
        return heard;
    }

    // `rooms` and `programme` must be destroyed after the server, because its thread uses them until it ends.
    std::shared_ptr<rooms::Rooms> rooms;
    std::unique_ptr<rooms::Programme> programme;
    LocalServer server;
    std::vector<std::unique_ptr<User>> users;

private:
    LoopbackMixer m_mixer{ALC_STEREO_SOFT, Rate};
};

TEST_F(RoomsTest, VoicesComeFromTheirDirectionUntilTheyAreMutedOrLeave) {
    User &ann = Add(1, 400), &bob = Add(2, 1000);
    EnterNearRoom(ann);
    EnterNearRoom(bob);
    EXPECT_EQ(ann.joined, 0) << "joining must not be reported during the start";
    RunAndListen(300ms);
    EXPECT_EQ(ann.joined, 1);

    // Bob hears Ann from the right. She hears him from the left, and from farther away.
    Subscribe(bob, ann.role, FromTheRight, 1);
    Subscribe(ann, bob.role, FromTheLeft, 5);
    RunAndListen(800ms);
    const Heard heard = RunAndListen(300ms);
    EXPECT_GT(heard.Right(400), 3 * heard.Left(400));
    EXPECT_GT(heard.Left(1000), 3 * heard.Right(1000));
    EXPECT_GT(heard.Both(400), 2 * heard.Both(1000));

    // The listener turns round. The voices stay where they are, even before the client passes on their new
    // directions. Each array contains the direction in which the listener looks, and the upward direction.
    const ALfloat back[] = {0, 0, 1, 0, 1, 0}, ahead[] = {0, 0, -1, 0, 1, 0};
    alListenerfv(AL_ORIENTATION, back);
    RunAndListen(100ms);
    const Heard turned = RunAndListen(300ms);
    EXPECT_GT(turned.Left(400), 3 * turned.Right(400));
    alListenerfv(AL_ORIENTATION, ahead);

    // Bob mutes his microphone.
    FUNCTION_OF(bob, rtc_nearroom_mute_microphone)(1);
    RunAndListen(300ms);
    EXPECT_LT(RunAndListen(200ms).Both(1000), 0.005);

    // Ann leaves the room.
    FUNCTION_OF(ann, rtc_nearroom_stop)();
    RunAndListen(300ms);
    EXPECT_LT(RunAndListen(200ms).Both(400), 0.001);
}

TEST_F(RoomsTest, VoiceFollowsItsSubscriptionWithoutClicks) {
    // Bend() measures how sharply the waveform bends. `Smooth`: the highest value for a sound without clicks.
    // For comparison: a 300 Hz tone with an amplitude of 0.27 has 0.0004, a quick fade has up to 0.006, and a
    // sudden cut up to 0.27.
    constexpr float Smooth = 0.02f;
    User &ann = Add(1, 300), &bob = Add(2);
    EnterNearRoom(ann);
    EnterNearRoom(bob);
    RunAndListen(200ms);

    // A position alone is no subscription.
    MoveVoice(bob, ann.role, FromTheRight, 1);
    RunAndListen(200ms);
    EXPECT_EQ(RunAndListen(200ms).Both(300), 0);

    // The voice begins on the right.
    Subscribe(bob, ann.role, FromTheRight, 1);
    EXPECT_LT(RunAndListen(700ms).Bend(), Smooth);

    // It moves to the left.
    MoveVoice(bob, ann.role, FromTheLeft, 1);
    const Heard near = RunAndListen(800ms);
    EXPECT_LT(near.Bend(), Smooth);
    EXPECT_GT(near.Left(300), near.Right(300));

    // It moves away and gets quieter. In a conference, distance doesn't count.
    MoveVoice(bob, ann.role, FromTheLeft, 40);
    RunAndListen(800ms);
    const double far = RunAndListen(200ms).Both(300);
    EXPECT_LT(far, near.Both(300) / 5);
    MoveVoice(bob, ann.role, FromTheLeft, 40, ConferenceVolume);
    RunAndListen(500ms);
    EXPECT_GT(RunAndListen(200ms).Both(300), 5 * far);

    // Ann mutes her microphone for a moment, and then Bob his speaker.
    for (const auto mute :
         {FUNCTION_OF(ann, rtc_nearroom_mute_microphone), FUNCTION_OF(bob, rtc_nearroom_mute_speaker)}) {
        mute(1);
        EXPECT_LT(RunAndListen(200ms).Bend(), Smooth);
        mute(0);
        EXPECT_LT(RunAndListen(300ms).Bend(), Smooth);
    }
    EXPECT_GT(RunAndListen(200ms).Both(300), 5 * far) << "the voice must be back";

    // The subscription ends.
    FUNCTION_OF(bob, rtc_nearroom_unsubscribe)(ann.role);
    EXPECT_LT(RunAndListen(1500ms).Bend(), Smooth);
    EXPECT_LT(RunAndListen(200ms).Both(300), 0.001);
}

TEST_F(RoomsTest, UserEntersOnlyWithAnOwnTokenForTheRoom) {
    User &ann = Add(1, 400), &eve = Add(3, 900);
    const std::string first = Token("near-1", Kind::Near, ann.role),
                      second = Token("near-1", Kind::Near, ann.role);

    // Ann's client has requested two tokens. The first one is valid, too.
    FUNCTION_OF(ann, rtc_nearroom_start)(nullptr, first.c_str(), "near-1", ann.role, 1);
    RunAndListen(200ms);
    EXPECT_EQ(ann.joined, 1);

    // Eve tries other tokens. Neither of the two may hear the other.
    const std::pair<const char*, std::string> cases[] = {
        {"another user's unused token", second},
        {"a token for another room", Token("near-2", Kind::Near, eve.role)},
        {"no token", ""},
    };
    for (const auto& [name, token] : cases) {
        SCOPED_TRACE(name);
        FUNCTION_OF(eve, rtc_nearroom_start)(nullptr, token.c_str(), "near-1", eve.role, 1);
        Subscribe(eve, ann.role, FromTheRight, 1);
        Subscribe(ann, eve.role, FromTheRight, 1);
        const Heard heard = RunAndListen(300ms);
        EXPECT_EQ(eve.joined, 0);
        EXPECT_LT(heard.Both(400) + heard.Both(900), 0.001);
    }
}

TEST_F(RoomsTest, BrokenConnectionIsRestoredAndTheVoiceComesBack) {
    User &ann = Add(1, 400), &bob = Add(2);
    EnterNearRoom(ann);
    EnterNearRoom(bob);
    Subscribe(bob, ann.role, FromAhead, 1);
    RunAndListen(800ms);
    EXPECT_GT(RunAndListen(200ms).Both(400), 0.1);

    BreakConnections(server.Options().port);
    RunAndListen(300ms);
    EXPECT_LT(RunAndListen(100ms).Both(400), 0.001);

    RunAndListen(1000ms);
    EXPECT_GT(RunAndListen(200ms).Both(400), 0.1);
    EXPECT_EQ(bob.joined, 1) << "joining must not be reported again";
}

TEST_F(RoomsTest, ServerAndClientIgnoreDamagedMessages) {
    User& ann = Add(1);
    EnterNearRoom(ann);
    constexpr uint64_t Stranger = 2;
    Subscribe(ann, Stranger, FromAhead, 1);

    // A stranger sends damaged messages to the server. Only the greeting is valid: with it, the stranger
    // joins Ann's room.
    WebSocketClient socket;
    const std::string greeting =
        R"({"room":"near-1","role":2,"token":")" + Token("near-1", Kind::Near, Stranger) + "\"}";
    ASSERT_TRUE(socket.Connect(server.Url("/rooms"), std::chrono::steady_clock::now() + 5s));
    for (const char* message :
         {"", "{", R"({"room":7})", greeting.c_str(), R"({"hear":{"a":1}})", "[]", "null"})
        socket.Send(message);
    for (const std::string& packet : {std::string(), std::string("\xFF"), std::string(5000, 'x')})
        socket.Send(packet, true);
    RunAndListen(300ms);

    // The server sends damaged sounds ("S") and pictures ("P") to Ann's client. The bytes after this letter
    // are the content.
    server.Run([&] {
        for (const char* bytes :
             {"", "S", "S1234567", "P12345678", "S12345678\xFF\xFF", "P12345678\xFF\xFF\xFF\xFFx"})
            rooms->SendToRooms(Kind::Near, rooms::Content(bytes[0]), Stranger,
                               std::string_view(bytes + (*bytes != 0)));
        EXPECT_TRUE(rooms->SendMessage(ann.role, "still there"));
    });
    RunAndListen(200ms);
    EXPECT_EQ(ann.heard, "still there");
}

TEST_F(RoomsTest, CallIsEquallyLoudInBothEarsUntilTheServerClosesIt) {
    User &ann = Add(1, 400), &bob = Add(2);
    EnterCall(ann);
    EnterCall(bob);
    RunAndListen(700ms);
    const Heard heard = RunAndListen(200ms);
    EXPECT_GT(heard.Left(400), 0.1);
    EXPECT_NEAR(heard.Left(400), heard.Right(400), 0.01);

    server.Run([&] { rooms->Close("call"); });
    RunAndListen(1000ms);
    EXPECT_LT(RunAndListen(200ms).Both(400), 0.001);
}

TEST_F(RoomsTest, SoundOfManyStrangersTakesLittleMemory) {
    User& ann = Add(1);
    EnterCall(ann);
    RunAndListen(300ms);

    const auto usedMegabytes = [] {
        size_t all = 0, resident = 0;
        std::ifstream("/proc/self/statm") >> all >> resident;
        return resident * static_cast<size_t>(sysconf(_SC_PAGESIZE)) >> 20;
    };
    const size_t before = usedMegabytes();
    // 5000 senders send one packet each. The client would need a decoder for each of them.
    for (uint64_t first = 0; first < 5000; first += 100) {
        server.Run([&] {
            for (uint64_t from = first; from < first + 100; ++from)
                rooms->SendToRooms(Kind::Call, rooms::Content::Sound, 1000 + from, "x");
        });
        RunAndListen(10ms);
    }
    EXPECT_LT(usedMegabytes(), before + 50);
}

TEST_F(RoomsTest, ResidentEchoesTheCallersVoiceAfterADelay) {
    constexpr uint64_t Resident = 7;
    User& ann = Add(1, 400);
    // The first token for a room also creates the room.
    const std::string token = Token("call", Kind::Call, ann.role);
    server.Run([&] { rooms->EnableEcho("call", Resident); });
    FUNCTION_OF(ann, rtc_phoneroom_start)(nullptr, token.c_str(), "call", ann.role, 1);
    ann.Talk = FUNCTION_OF(ann, rtc_phoneroom_send_external_audio_sample);

    // The echo comes after 1.2 seconds.
    EXPECT_EQ(RunAndListen(800ms).Both(400), 0);
    RunAndListen(900ms);
    EXPECT_GT(RunAndListen(200ms).Both(400), 0.1);
}

/// Fixture with the server's own sounds. A fountain 20 metres ahead of the origin sounds with 500 Hz, and the
/// music of the live show with 800 Hz.
class ProgrammeTest : public RoomsTest {
protected:
    ProgrammeTest() : RoomsTest(Content()) {
        server.Run([this] { programme = std::make_unique<rooms::Programme>(server, *rooms); });
    }
    ~ProgrammeTest() override { std::filesystem::remove_all(server.Options().contentFolder); }

    static std::filesystem::path Content() {
        std::string pattern = testing::TempDir() + "ostrel-rooms-XXXXXX";
        const std::filesystem::path folder = mkdtemp(pattern.data());
        std::filesystem::create_directory(folder / "rooms");
        std::ofstream(folder / "rooms/sounds.json")
            << R"([{"file":"Fountain.wav","place":[0,0,20],"near":2,"volume":1}])";
        WriteTone(folder / "rooms/Fountain.wav", 500);
        WriteTone(folder / "rooms/Show.wav", 800);
        return folder;
    }
    /// Writes a WAV file that contains this tone for a second.
    static void WriteTone(const std::filesystem::path& file, double pitch, int channels = 1,
                          int rate = Rate / 2) {
        std::vector<float> samples;
        for (int i = 0; i < rate * channels; ++i)
            samples.push_back(
                0.27f * static_cast<float>(std::sin(2 * std::numbers::pi * pitch * (i / channels) / rate)));
        engine::AudioClip clip("", static_cast<size_t>(rate), channels, rate);
        clip.Write(0, samples);
        std::ofstream(file, std::ios::binary) << clip.ToWav();
    }
};

TEST_F(ProgrammeTest, FountainIsHeardFromItsPlaceWhenSoundsAreEnabled) {
    User& ann = Add(11);
    const std::string token = Token("background-1", Kind::Background, ann.role);
    FUNCTION_OF(ann, rtc_bgroom_set_converter_args)(1, 1);
    FUNCTION_OF(ann, rtc_bgroom_start)(nullptr, token.c_str(), "background-1", ann.role);
    // Moves Ann to (0, 0, z), turns her to the right by `turn` degrees, and returns what she hears there.
    const auto standAndListen = [&](float z, float turn) {
        FUNCTION_OF(ann, rtc_bgroom_update_bg_sound)(0, 0, z, 0, turn, 0);
        RunAndListen(1200ms);
        return RunAndListen(200ms);
    };
    EXPECT_EQ(standAndListen(0, 0).Both(500), 0);

    FUNCTION_OF(ann, rtc_bgroom_enable_bgm)(1);
    const double far = standAndListen(0, 0).Both(500);
    EXPECT_GT(far, 0.01);
    EXPECT_GT(standAndListen(16, 0).Both(500), 3 * far);

    // The fountain is in the north. If Ann looks to the east, it's on her left.
    const Heard heard = standAndListen(16, 90);
    EXPECT_GT(heard.Left(500), 2 * heard.Right(500));
}

TEST_F(ProgrammeTest, SoundFilesOfAllFormatsKeepTheirPitchAndOtherFilesAreRefused) {
    const std::filesystem::path file = server.Options().contentFolder / "rooms/Other.wav";
    for (const auto& [channels, rate] : {std::pair(1, 48000), {2, 24000}, {2, 44100}, {1, 8000}}) {
        SCOPED_TRACE(rate);
        WriteTone(file, 500, channels, rate);

        // Decode 40 packets of 20 ms.
        rooms::SoundLoop loop(file);
        OpusDecoder* decoder = opus_decoder_create(Rate, 1, nullptr);
        std::vector<float> heard;
        for (int i = 0; i < 40; ++i) {
            float piece[Rate / 50];
            const std::string& packet = loop.NextPacket();
            ASSERT_EQ(opus_decode_float(decoder, reinterpret_cast<const unsigned char*>(packet.data()),
                                        static_cast<opus_int32>(packet.size()), piece, Rate / 50, 0),
                      Rate / 50);
            heard.insert(heard.end(), std::begin(piece), std::end(piece));
        }
        opus_decoder_destroy(decoder);

        // WriteTone() writes an amplitude of 0.27.
        EXPECT_NEAR(Heard::Of(heard, 500), 0.27, 0.03);
    }

    std::ofstream(file) << "no sound";
    EXPECT_ANY_THROW(rooms::SoundLoop{file});
}

/// Fixture in which Ann watches the live show. Its pictures arrive in OnPicture().
class LiveShowTest : public ProgrammeTest {
protected:
    LiveShowTest() {
        const std::string token = Token("live-1", Kind::Live, ann.role);
        FUNCTION_OF(ann, rtc_liveroom_start)(nullptr, token.c_str(), "live-1", ann.role, 1);
        FUNCTION_OF(ann, rtc_liveroom_set_video_arrival_callback)(OnPicture, Performer, this);
        const auto subscribe = FUNCTION_OF(ann, rtc_liveroom_subscribe_stream_with_position);
        subscribe(Performer, FromAhead, 0, 1, NormalVolume, 1);
    }
    ~LiveShowTest() override { StopShow(); }

    static void OnPicture(void* luma, void*, int32_t width, int32_t height, uint64_t, void* frame,
                          void* host) {
        LiveShowTest& test = *static_cast<LiveShowTest*>(host);
        ++test.frames;
        const auto* bytes = static_cast<const uint8_t*>(luma);
        test.brightest = std::max<int>(test.brightest, *std::max_element(bytes, bytes + width * height));
        if (test.keepsFrames)
            test.kept.push_back(frame);
        else
            FUNCTION_OF(test.ann, rtc_liveroom_release_video_frame)(frame);
    }
    void ReleaseKeptFrames() {
        keepsFrames = false;
        for (void* frame : std::exchange(kept, {})) FUNCTION_OF(ann, rtc_liveroom_release_video_frame)(frame);
    }
    /// Leaves the room, and begins to count the frames anew.
    void StopShow() {
        FUNCTION_OF(ann, rtc_liveroom_stop)();
        ReleaseKeptFrames();
        frames = 0;
    }
    /// Lets `count` frames arrive that the test has made itself.
    void PushFrames(int count, int width, int height) {
        for (int i = 0; i < count; ++i) {
            FUNCTION_OF(ann, qelb_push_frame)(Performer, width, height);
            frame_update();
        }
    }

    static constexpr uint64_t Performer = rooms::Programme::Performer;
    User& ann = Add(11);
    /// Number of frames that have arrived, and the brightest pixel in them, from 0 to 255.
    int frames = 0, brightest = 0;
    /// Whether the client keeps all frames in `kept`. Otherwise it releases them at once.
    bool keepsFrames = true;
    std::vector<void*> kept;
};

TEST_F(LiveShowTest, ShowIsHeardAndSeenWithAtMostEightUnreleasedFrames) {
    RunAndListen(1000ms);
    EXPECT_GT(RunAndListen(500ms).Both(800), 0.1);
    EXPECT_EQ(ann.joined, 1);
    EXPECT_GT(brightest, 100);
    EXPECT_EQ(FUNCTION_OF(ann, qelb_live_frames)(), 8);

    // When the client has released them, more arrive.
    ReleaseKeptFrames();
    const int before = frames;
    RunAndListen(500ms);
    EXPECT_GT(frames, before + 5);

    StopShow();
    RunAndListen(100ms);
    EXPECT_EQ(FUNCTION_OF(ann, qelb_live_frames)(), 0);
}

TEST_F(LiveShowTest, FrameWithTooFewColourValuesIsDropped) {
    StopShow();
    // There is one colour value for every 2 x 2 pixels. With an odd width or height, the last ones would be
    // missing.
    for (const auto& [width, height] : {std::pair(321, 180), {320, 181}, {1, 2}})
        PushFrames(1, width, height);
    EXPECT_EQ(frames, 0);
    PushFrames(1, 320, 180);
    EXPECT_EQ(frames, 1);
}

TEST_F(LiveShowTest, ReleasedFramesTakeNoMemory) {
    StopShow();
    const auto usedPages = [] {
        long all = 0, resident = 0;
        std::ifstream("/proc/self/statm") >> all >> resident;
        return resident;
    };

    // The address sanitizer keeps the last 256 MB that were freed. Fill them before the measurement begins.
    PushFrames(5000, 320, 180);
    const long before = usedPages();
    PushFrames(10000, 320, 180);
    EXPECT_EQ(frames, 15000);
    EXPECT_EQ(FUNCTION_OF(ann, qelb_live_frames)(), 0);
    EXPECT_LT(usedPages() - before, 500);
}

}  // namespace outside::test
