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
    User(uint64_t role, double pitch) : role(role), pitch(pitch) {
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
            static_cast<User*>(host)->lastMessage.assign(static_cast<char*>(message),
                                                         static_cast<size_t>(length));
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
            m_turn += 2 * std::numbers::pi * pitch / Rate;
        }
        return m_piece;
    }

    const uint64_t role;
    /// Frequency of the tone that stands for the user's voice; 0 for a silent user.
    const double pitch;
    /// The function that sends the user's voice. At first, it sends it to the near room.
    decltype(&rtc_nearroom_send_external_audio_sample) Talk;
    /// How often the near room or the live room has reported that the user has joined.
    int joined = 0;
    /// The last text message that the near room has delivered.
    std::string lastMessage;

private:
    static inline int s_copies = 0;
    void* m_library;
    double m_turn = 0;
    int16_t m_piece[Rate / 100];
};

/// Sound that the users have heard together. As each voice has its own pitch, a test can tell how loud each
/// one was.
struct Heard {
    std::vector<float> left, right;

    /// Returns the amplitude of a tone in the samples. Measures short pieces, since voices may be played a
    /// little faster or slower.
    static double MeasureVolume(const std::vector<float>& samples, double pitch) {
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
    double VolumeOnLeft(double pitch) const { return MeasureVolume(left, pitch); }
    double VolumeOnRight(double pitch) const { return MeasureVolume(right, pitch); }
    double Volume(double pitch) const { return VolumeOnLeft(pitch) + VolumeOnRight(pitch); }
    /// Returns the sharpest bend of the waveform. Clicks have far sharper bends than tones.
    float SharpestBend() const {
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

    /// Adds a user with a role of their own, whose voice is a tone with a pitch of its own.
    User& AddUser() { return AddUserWithPitch(400 + 600 * static_cast<double>(users.size())); }
    User& AddSilentUser() { return AddUserWithPitch(0); }
    /// Returns a new token with which this role can enter the room.
    std::string IssueToken(const std::string& room, Kind kind, uint64_t role) {
        std::string token;
        server.Run([&] { token = rooms->IssueToken(room, kind, role); });
        return token;
    }
    /// Lets the user join the room "near-1", where users hear each other after Subscribe().
    void EnterNearRoom(User& user) { EnterNearRoom(user, IssueToken("near-1", Kind::Near, user.role)); }
    static void EnterNearRoom(User& user, const std::string& token) {
        const auto start = FUNCTION_OF(user, rtc_nearroom_start);
        EXPECT_EQ(start(/*context=*/nullptr, token.c_str(), "near-1", user.role, /*isEnable=*/1), 0);
    }
    /// Lets the user join the room "call", and sends the user's voice there.
    void EnterCall(User& user) {
        const std::string token = IssueToken("call", Kind::Call, user.role);
        const auto start = FUNCTION_OF(user, rtc_phoneroom_start);
        start(/*context=*/nullptr, token.c_str(), "call", user.role, /*isEnable=*/1);
        user.Talk = FUNCTION_OF(user, rtc_phoneroom_send_external_audio_sample);
    }
    /// Lets `listener` hear the voice of the role `speaker` in the near room. `direction`: in degrees.
    /// `distance`: in metres.
    static void Subscribe(User& listener, uint64_t speaker, float direction, float distance = 1) {
        const auto subscribe = FUNCTION_OF(listener, rtc_nearroom_subscribe_stream_with_position);
        subscribe(speaker, direction, /*vertAngle=*/0, distance, NormalVolume, /*mixerVolume=*/1);
    }
    /// Moves a voice to which `listener` is subscribed.
    static void MoveVoice(User& listener, uint64_t speaker, float direction, float distance = 1,
                          int32_t volume = NormalVolume) {
        const auto move = FUNCTION_OF(listener, rtc_nearroom_update_subscribe_position);
        move(speaker, direction, /*vertAngle=*/0, distance, volume, /*mixerVolume=*/1);
    }

    /// Lets time pass, in which all users speak. Sounds, and changes of their position or volume, take some
    /// time until they are heard.
    void Run(std::chrono::milliseconds time) { Listen(time); }
    /// Lets all users speak for this long, and returns what is heard. Runs frame_update() and the mixer as
    /// the client does.
    Heard Listen(std::chrono::milliseconds time) {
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
    User& AddUserWithPitch(double pitch) {
        constexpr uint64_t FirstRole = 11;  // smaller numbers are for the roles of Performer and strangers
        return *users.emplace_back(std::make_unique<User>(FirstRole + users.size(), pitch));
    }

    LoopbackMixer m_mixer{ALC_STEREO_SOFT, Rate};
};

TEST_F(RoomsTest, VoicesComeFromTheirDirectionUntilMutedOrGone) {
    User &ann = AddUser(), &bob = AddUser();
    EnterNearRoom(ann);
    EnterNearRoom(bob);

    // Bob hears Ann from the right. She hears him from the left, and from farther away.
    Subscribe(bob, ann.role, FromTheRight);
    Subscribe(ann, bob.role, FromTheLeft, /*distance=*/5);
    Run(1100ms);
    const Heard heard = Listen(300ms);
    EXPECT_GT(heard.VolumeOnRight(ann.pitch), 3 * heard.VolumeOnLeft(ann.pitch));
    EXPECT_GT(heard.VolumeOnLeft(bob.pitch), 3 * heard.VolumeOnRight(bob.pitch));
    EXPECT_GT(heard.Volume(ann.pitch), 2 * heard.Volume(bob.pitch));

    // Bob turns round, so Ann is on his left now.
    const ALfloat backAndUp[] = {0, 0, 1, 0, 1, 0};
    alListenerfv(AL_ORIENTATION, backAndUp);
    Run(100ms);
    const Heard turned = Listen(300ms);
    EXPECT_GT(turned.VolumeOnLeft(ann.pitch), 3 * turned.VolumeOnRight(ann.pitch));

    // Bob mutes his microphone.
    FUNCTION_OF(bob, rtc_nearroom_mute_microphone)(/*isMute=*/1);
    Run(300ms);
    EXPECT_LT(Listen(200ms).Volume(bob.pitch), 0.005);

    // Ann leaves the room.
    FUNCTION_OF(ann, rtc_nearroom_stop)();
    Run(300ms);
    EXPECT_LT(Listen(200ms).Volume(ann.pitch), 0.001);
}

TEST_F(RoomsTest, VoiceFollowsItsSubscriptionWithoutClicks) {
    // A click bends the waveform by up to 0.27, and a quick fade by up to 0.006.
    constexpr float Smooth = 0.02f;
    User &ann = AddUser(), &bob = AddSilentUser();
    EnterNearRoom(ann);
    EnterNearRoom(bob);
    Run(200ms);

    // A position alone is no subscription.
    MoveVoice(bob, ann.role, FromTheRight);
    Run(200ms);
    EXPECT_EQ(Listen(200ms).Volume(ann.pitch), 0);

    // The voice begins on the right.
    Subscribe(bob, ann.role, FromTheRight);
    EXPECT_LT(Listen(700ms).SharpestBend(), Smooth);

    // The voice moves to the left.
    MoveVoice(bob, ann.role, FromTheLeft);
    const Heard near = Listen(800ms);
    EXPECT_LT(near.SharpestBend(), Smooth);
    EXPECT_GT(near.VolumeOnLeft(ann.pitch), near.VolumeOnRight(ann.pitch));

    // The voice moves away and gets quieter.
    MoveVoice(bob, ann.role, FromTheLeft, /*distance=*/40);
    Run(800ms);
    const double far = Listen(200ms).Volume(ann.pitch);
    EXPECT_LT(far, near.Volume(ann.pitch) / 5);

    // In a conference, distance doesn't count.
    MoveVoice(bob, ann.role, FromTheLeft, /*distance=*/40, ConferenceVolume);
    Run(500ms);
    EXPECT_GT(Listen(200ms).Volume(ann.pitch), 5 * far);

    // Ann mutes her microphone for a moment, and then Bob his speaker.
    for (const auto mute :
         {FUNCTION_OF(ann, rtc_nearroom_mute_microphone), FUNCTION_OF(bob, rtc_nearroom_mute_speaker)}) {
        mute(/*isMute=*/1);
        EXPECT_LT(Listen(200ms).SharpestBend(), Smooth);
        mute(/*isMute=*/0);
        EXPECT_LT(Listen(300ms).SharpestBend(), Smooth);
    }
    EXPECT_GT(Listen(200ms).Volume(ann.pitch), 5 * far) << "the voice must be back";

    // The subscription ends.
    FUNCTION_OF(bob, rtc_nearroom_unsubscribe)(ann.role);
    EXPECT_LT(Listen(1500ms).SharpestBend(), Smooth);
    EXPECT_LT(Listen(200ms).Volume(ann.pitch), 0.001);
}

TEST_F(RoomsTest, UserEntersOnlyWithAnOwnTokenForTheRoom) {
    User &ann = AddUser(), &eve = AddUser();
    const std::string annsToken = IssueToken("near-1", Kind::Near, ann.role),
                      annsSecondToken = IssueToken("near-1", Kind::Near, ann.role);
    EnterNearRoom(ann, annsToken);
    Run(200ms);
    EXPECT_EQ(ann.joined, 1);

    const std::pair<const char*, std::string> cases[] = {
        {"Ann's unused token", annsSecondToken},
        {"a token for another room", IssueToken("near-2", Kind::Near, eve.role)},
        {"no token", ""},
    };
    for (const auto& [name, token] : cases) {
        SCOPED_TRACE(name);
        EnterNearRoom(eve, token);
        // Ann and Eve don't hear each other.
        Subscribe(eve, ann.role, FromTheRight);
        Subscribe(ann, eve.role, FromTheRight);
        const Heard heard = Listen(300ms);
        EXPECT_LT(heard.Volume(ann.pitch) + heard.Volume(eve.pitch), 0.001);
        EXPECT_EQ(eve.joined, 0);
    }
}

TEST_F(RoomsTest, VoiceComesBackAfterTheConnectionHasBroken) {
    User &ann = AddUser(), &bob = AddSilentUser();
    EnterNearRoom(ann);
    EnterNearRoom(bob);
    EXPECT_EQ(bob.joined, 0) << "joining must not be reported during the start";
    Subscribe(bob, ann.role, FromAhead);
    Run(800ms);
    EXPECT_GT(Listen(200ms).Volume(ann.pitch), 0.1);
    EXPECT_EQ(bob.joined, 1);

    BreakConnections(server.Options().port);
    Run(300ms);
    EXPECT_LT(Listen(100ms).Volume(ann.pitch), 0.001);

    Run(1000ms);
    EXPECT_GT(Listen(200ms).Volume(ann.pitch), 0.1);
    EXPECT_EQ(bob.joined, 1) << "joining must not be reported again";
}

TEST_F(RoomsTest, ServerAndClientIgnoreDamagedMessages) {
    User& ann = AddSilentUser();
    EnterNearRoom(ann);
    constexpr uint64_t Stranger = 2;
    Subscribe(ann, Stranger, FromAhead);

    // The stranger sends damaged messages to the server, before and after joining Ann's room.
    WebSocketClient socket;
    ASSERT_TRUE(socket.Connect(server.Url("/rooms"), std::chrono::steady_clock::now() + 5s));
    for (const char* message : {"", "{", R"({"room":7})"}) socket.Send(message);
    socket.Send(R"({"room":"near-1","role":2,"token":")" + IssueToken("near-1", Kind::Near, Stranger) +
                "\"}");
    for (const char* message : {R"({"hear":{"a":1}})", "[]", "null"}) socket.Send(message);
    for (const std::string& packet : {std::string(), std::string("\xFF"), std::string(5000, 'x')})
        socket.Send(packet, /*binary=*/true);
    Run(300ms);

    // The server sends damaged sounds and pictures to Ann's client, and then a valid text message.
    constexpr rooms::Content None{}, Sound = rooms::Content::Sound, Picture = rooms::Content::Picture;
    const std::pair<rooms::Content, const char*> damaged[] = {
        {None, ""},
        {Sound, ""},
        {Sound, "1234567"},
        {Picture, "12345678"},
        {Sound, "12345678\xFF\xFF"},
        {Picture, "12345678\xFF\xFF\xFF\xFFx"},
    };
    server.Run([&] {
        for (const auto& [content, bytes] : damaged) rooms->SendToRooms(Kind::Near, content, Stranger, bytes);
        EXPECT_TRUE(rooms->SendMessage(ann.role, "still there"));
    });
    Run(200ms);
    EXPECT_EQ(ann.lastMessage, "still there");
}

TEST_F(RoomsTest, CallIsEquallyLoudInBothEarsUntilTheServerClosesIt) {
    User &ann = AddUser(), &bob = AddSilentUser();
    EnterCall(ann);
    EnterCall(bob);
    Run(700ms);
    const Heard heard = Listen(200ms);
    EXPECT_GT(heard.VolumeOnLeft(ann.pitch), 0.1);
    EXPECT_NEAR(heard.VolumeOnLeft(ann.pitch), heard.VolumeOnRight(ann.pitch), 0.01);

    server.Run([&] { rooms->Close("call"); });
    Run(1000ms);
    EXPECT_LT(Listen(200ms).Volume(ann.pitch), 0.001);
}

TEST_F(RoomsTest, SoundOfManyStrangersTakesLittleMemory) {
    User& ann = AddSilentUser();
    EnterCall(ann);
    Run(300ms);

    const auto usedMegabytes = [] {
        size_t all = 0, resident = 0;
        std::ifstream("/proc/self/statm") >> all >> resident;
        return resident * static_cast<size_t>(sysconf(_SC_PAGESIZE)) >> 20;
    };
    const size_t before = usedMegabytes();
    // 5000 strangers send one packet each, in groups of 100. A decoder for each of them would need far more
    // than 50 MB.
    for (uint64_t first = 1000; first < 6000; first += 100) {
        server.Run([&] {
            for (uint64_t stranger = first; stranger < first + 100; ++stranger)
                rooms->SendToRooms(Kind::Call, rooms::Content::Sound, stranger, "x");
        });
        Run(10ms);
    }
    EXPECT_LT(usedMegabytes(), before + 50);
}

TEST_F(RoomsTest, ResidentRepeatsTheCallersVoiceAfter1200Milliseconds) {
    constexpr uint64_t Resident = 7;
    User& ann = AddUser();
    EnterCall(ann);
    server.Run([&] { rooms->EnableEcho("call", Resident); });

    EXPECT_EQ(Listen(800ms).Volume(ann.pitch), 0);
    Run(900ms);
    EXPECT_GT(Listen(200ms).Volume(ann.pitch), 0.1);
}

/// Fixture with the server's own sounds: the tone of a fountain 20 metres ahead of the origin, and that of
/// the music in the live show.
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
        WriteTone(folder / "rooms/Fountain.wav", FountainPitch);
        WriteTone(folder / "rooms/Show.wav", ShowPitch);
        return folder;
    }
    static constexpr double FountainPitch = 500, ShowPitch = 800;
    /// Amplitude of the tones that WriteTone() writes.
    static constexpr float ToneVolume = 0.27f;
    /// Writes a WAV file that contains this tone for a second.
    static void WriteTone(const std::filesystem::path& file, double pitch, int channels = 1,
                          int rate = Rate / 2) {
        std::vector<float> samples;
        for (int i = 0; i < rate * channels; ++i) {
            const double time = static_cast<double>(i / channels) / rate;
            samples.push_back(ToneVolume * static_cast<float>(std::sin(2 * std::numbers::pi * pitch * time)));
        }
        engine::AudioClip clip("", static_cast<size_t>(rate), channels, rate);
        clip.Write(0, samples);
        std::ofstream(file, std::ios::binary) << clip.ToWav();
    }
};

TEST_F(ProgrammeTest, FountainIsHeardFromItsPlaceWhenSoundsAreEnabled) {
    User& ann = AddSilentUser();
    const std::string token = IssueToken("background-1", Kind::Background, ann.role);
    FUNCTION_OF(ann, rtc_bgroom_start)(/*context=*/nullptr, token.c_str(), "background-1", ann.role);
    // The fountain is 20 metres north of the origin.
    constexpr float North = 0, East = 90;
    const auto listenAt = [&](float metresNorth, float direction) {
        FUNCTION_OF(ann, rtc_bgroom_update_bg_sound)(0, 0, metresNorth, 0, direction, 0);
        Run(1200ms);
        return Listen(200ms);
    };

    // The sounds aren't enabled yet.
    EXPECT_EQ(listenAt(0, North).Volume(FountainPitch), 0);

    FUNCTION_OF(ann, rtc_bgroom_enable_bgm)(/*isEnable=*/1);
    const double far = listenAt(0, North).Volume(FountainPitch);
    EXPECT_GT(far, 0.01);
    EXPECT_GT(listenAt(16, North).Volume(FountainPitch), 3 * far);

    // If Ann looks to the east, the fountain is on her left.
    const Heard heard = listenAt(16, East);
    EXPECT_GT(heard.VolumeOnLeft(FountainPitch), 2 * heard.VolumeOnRight(FountainPitch));
}

TEST_F(ProgrammeTest, SoundLoopPlaysEachWavFormatAndRefusesOtherFiles) {
    const std::filesystem::path file = server.Options().contentFolder / "rooms/Other.wav";
    for (const auto& [channels, rate] : {std::pair(1, 48000), {2, 24000}, {2, 44100}, {1, 8000}}) {
        SCOPED_TRACE(rate);
        constexpr double Pitch = 500;
        WriteTone(file, Pitch, channels, rate);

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

        EXPECT_NEAR(Heard::MeasureVolume(heard, Pitch), ToneVolume, 0.03);
    }

    std::ofstream(file) << "no sound";
    EXPECT_ANY_THROW(rooms::SoundLoop{file});
}

/// Fixture in which Ann watches the live show. Its pictures arrive in OnPicture().
class LiveShowTest : public ProgrammeTest {
protected:
    LiveShowTest() {
        const std::string token = IssueToken("live-1", Kind::Live, ann.role);
        FUNCTION_OF(ann, rtc_liveroom_start)(nullptr, token.c_str(), "live-1", ann.role, 1);
        FUNCTION_OF(ann, rtc_liveroom_set_video_arrival_callback)(OnPicture, Performer, this);
        const auto subscribe = FUNCTION_OF(ann, rtc_liveroom_subscribe_stream_with_position);
        subscribe(Performer, FromAhead, /*vertAngle=*/0, /*distance=*/1, NormalVolume, /*mixerVolume=*/1);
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
    User& ann = AddSilentUser();
    /// Number of frames that have arrived, and the brightest pixel in them, from 0 to 255.
    int frames = 0, brightest = 0;
    /// Whether the client keeps all frames in `kept`. Otherwise it releases them at once.
    bool keepsFrames = true;
    std::vector<void*> kept;
};

TEST_F(LiveShowTest, ShowContinuesAfterEightFramesOnlyWhenTheyAreReleased) {
    Run(1000ms);
    EXPECT_EQ(ann.joined, 1);
    EXPECT_GT(Listen(500ms).Volume(ShowPitch), 0.1);
    EXPECT_GT(brightest, 100) << "the pictures must not be black";
    EXPECT_EQ(FUNCTION_OF(ann, qelb_live_frames)(), 8);

    ReleaseKeptFrames();
    const int before = frames;
    Run(500ms);
    EXPECT_GT(frames, before + 5);

    StopShow();
    Run(100ms);
    EXPECT_EQ(FUNCTION_OF(ann, qelb_live_frames)(), 0);
}

TEST_F(LiveShowTest, FrameWithAnOddWidthOrHeightIsDropped) {
    StopShow();  // so that only the test's own frames arrive
    for (const auto& [width, height] : {std::pair(321, 180), {320, 181}, {1, 2}})
        PushFrames(1, width, height);
    EXPECT_EQ(frames, 0);
    PushFrames(1, 320, 180);
    EXPECT_EQ(frames, 1);
}

TEST_F(LiveShowTest, ReleasedFramesTakeNoMemory) {
    StopShow();  // so that only the test's own frames arrive
    const auto usedPages = [] {
        long all = 0, resident = 0;
        std::ifstream("/proc/self/statm") >> all >> resident;
        return resident;
    };

    // The first frames fill the 256 MB of freed memory that the address sanitizer keeps.
    PushFrames(5000, 320, 180);
    const long before = usedPages();
    PushFrames(10000, 320, 180);
    EXPECT_EQ(frames, 15000);
    EXPECT_EQ(FUNCTION_OF(ann, qelb_live_frames)(), 0);
    EXPECT_LT(usedPages() - before, 500);  // 2 MB
}

}  // namespace outside::test
