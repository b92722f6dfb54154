#include <AL/al.h>
#include <AL/alc.h>
#include <AL/alext.h>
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

namespace outside::test {

using namespace std::chrono_literals;
using rooms::Kind;

constexpr int Rate = 48000;

/// Returns the function with this name from the user's own copy of the client's library for voice rooms.
#define OF(user, function) (user).Find<decltype(::function)>(#function)

/// A user with their own copy of libqelb_rtc.so, the client's library for voice rooms. So the users can join
/// and leave rooms independently. All copies share this process's frame_update() and its OpenAL context.
class User {
public:
    explicit User(uint64_t role, double pitch = 0) : role(role), m_pitch(pitch) {
        const std::string original = BUILD_FOLDER "/bin/libqelb_rtc.so";
        const std::string copy = testing::TempDir() + "ostrel-rtc-" + std::to_string(getpid()) + "-" +
                                 std::to_string(++s_copies) + ".so";
        std::filesystem::copy_file(original, copy, std::filesystem::copy_options::overwrite_existing);
        m_library = dlopen(copy.c_str(), RTLD_NOW | RTLD_LOCAL);
        std::filesystem::remove(copy);
        if (!m_library) throw std::runtime_error(dlerror());
        OF(*this, rtc_init)();
        Talk = OF(*this, rtc_nearroom_send_external_audio_sample);
        const auto countEvent = [](int32_t type, uint64_t, void* host) {
            if (type == 100) ++static_cast<User*>(host)->joined;
        };
        OF(*this, rtc_nearroom_set_event_callback)(countEvent, this);
        OF(*this, rtc_liveroom_set_event_callback)(countEvent, this);
        const auto keep = [](void* message, int32_t length, void* host) {
            static_cast<User*>(host)->heard.assign(static_cast<char*>(message), static_cast<size_t>(length));
            frame_memory_free(message);
        };
        OF(*this, rtc_nearroom_set_message_callback)(keep, this);
    }
    ~User() { OF(*this, rtc_uninit)(); }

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
    decltype(&rtc_nearroom_send_external_audio_sample) Talk;
    int joined = 0;
    std::string heard;

private:
    static inline int s_copies = 0;
    void* m_library;
    double m_pitch, m_turn = 0;
    int16_t m_piece[Rate / 100];
};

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

class RoomsTest : public testing::Test {
protected:
    explicit RoomsTest(const std::filesystem::path& content = {}) : server({.contentFolder = content}) {
        const auto open = reinterpret_cast<LPALCLOOPBACKOPENDEVICESOFT>(
            alcGetProcAddress(nullptr, "alcLoopbackOpenDeviceSOFT"));
        m_render =
            reinterpret_cast<LPALCRENDERSAMPLESSOFT>(alcGetProcAddress(nullptr, "alcRenderSamplesSOFT"));
        m_device = open(nullptr);
        const ALCint attributes[] = {ALC_FORMAT_CHANNELS_SOFT,
                                     ALC_STEREO_SOFT,
                                     ALC_FORMAT_TYPE_SOFT,
                                     ALC_FLOAT_SOFT,
                                     ALC_FREQUENCY,
                                     Rate,
                                     0};
        m_context = alcCreateContext(m_device, attributes);
        alcMakeContextCurrent(m_context);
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
        alcMakeContextCurrent(nullptr);
        alcDestroyContext(m_context);
        alcCloseDevice(m_device);
    }

    User& Add(uint64_t role, double pitch = 0) {
        return *users.emplace_back(std::make_unique<User>(role, pitch));
    }
    std::string Token(const std::string& room, Kind kind, uint64_t role) {
        std::string token;
        server.Run([&] { token = rooms->IssueToken(room, kind, role); });
        return token;
    }
    void EnterNear(User& user) {
        const std::string token = Token("near-1", Kind::Near, user.role);
        EXPECT_EQ(OF(user, rtc_nearroom_start)(nullptr, token.c_str(), "near-1", user.role, 1), 0);
    }

    /// Lets all users speak for this long, and returns what is heard. Runs frame_update() and the mixer as
    /// the client does.
    Heard Listen(std::chrono::milliseconds time) {
        Heard heard;
        for (auto next = std::chrono::steady_clock::now(); time > 0ms; time -= 10ms) {
            for (const auto& user : users) user->Talk(user->Speak(), Rate / 100 * 2);
            frame_update();
            float piece[2 * Rate / 100];
            m_render(m_device, piece, Rate / 100);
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
    ALCdevice* m_device;
    ALCcontext* m_context;
    LPALCRENDERSAMPLESSOFT m_render;
};

TEST_F(RoomsTest, TwoHearEachOtherFromWhereTheyStand) {
    User &ann = Add(1, 400), &bob = Add(2, 1000);
    EnterNear(ann);
    EnterNear(bob);
    EXPECT_EQ(ann.joined, 0) << "never from inside the start";
    Listen(300ms);
    EXPECT_EQ(ann.joined, 1);
    // Bob hears Ann from the right. She hears him from the left, and from farther away.
    OF(bob, rtc_nearroom_subscribe_stream_with_position)(ann.role, 0, 0, 1, 2, 1);
    OF(ann, rtc_nearroom_subscribe_stream_with_position)(bob.role, 180, 0, 5, 2, 1);
    Listen(800ms);
    const Heard heard = Listen(300ms);
    EXPECT_GT(heard.Right(400), 3 * heard.Left(400));
    EXPECT_GT(heard.Left(1000), 3 * heard.Right(1000));
    EXPECT_GT(heard.Both(400), 2 * heard.Both(1000));

    // If the listener turns round, the voices stay where they are, even before the client passes on their new
    // directions.
    const ALfloat back[] = {0, 0, 1, 0, 1, 0}, ahead[] = {0, 0, -1, 0, 1, 0};
    alListenerfv(AL_ORIENTATION, back);
    Listen(100ms);
    const Heard turned = Listen(300ms);
    EXPECT_GT(turned.Left(400), 3 * turned.Right(400));
    alListenerfv(AL_ORIENTATION, ahead);

    OF(bob, rtc_nearroom_mute_microphone)(1);
    Listen(300ms);
    EXPECT_LT(Listen(200ms).Both(1000), 0.005);
    OF(ann, rtc_nearroom_stop)();
    Listen(300ms);
    EXPECT_LT(Listen(200ms).Both(400), 0.001);
}

TEST_F(RoomsTest, AVoiceGlidesAndNeverClicks) {
    User &ann = Add(1, 300), &bob = Add(2);
    EnterNear(ann);
    EnterNear(bob);
    Listen(200ms);
    const auto place = OF(bob, rtc_nearroom_update_subscribe_position);
    place(ann.role, 0, 0, 1, 2, 1);
    Listen(200ms);
    EXPECT_EQ(Listen(200ms).Both(300), 0) << "nobody has subscribed her";
    // Bend() measures how sharply the waveform bends. `Smooth`: the highest value for a sound without clicks.
    // For comparison: a 300 Hz tone with an amplitude of 0.27 has 0.0004, a quick fade has up to 0.006, and a
    // sudden cut up to 0.27.
    constexpr float Smooth = 0.02f;
    OF(bob, rtc_nearroom_subscribe_stream_with_position)(ann.role, 0, 0, 1, 2, 1);
    EXPECT_LT(Listen(700ms).Bend(), Smooth);
    place(ann.role, 180, 0, 1, 2, 1);
    Heard heard = Listen(800ms);
    EXPECT_LT(heard.Bend(), Smooth);
    EXPECT_GT(heard.Left(300), heard.Right(300));
    place(ann.role, 180, 0, 40, 2, 1);
    Listen(800ms);
    const double far = Listen(200ms).Both(300);
    EXPECT_LT(far, heard.Both(300) / 5);
    place(ann.role, 180, 0, 40, 0x8002, 1);
    Listen(500ms);
    EXPECT_GT(Listen(200ms).Both(300), 5 * far) << "distance doesn't count in a conference";
    for (const auto silence : {OF(ann, rtc_nearroom_mute_microphone), OF(bob, rtc_nearroom_mute_speaker)}) {
        silence(1);
        EXPECT_LT(Listen(200ms).Bend(), Smooth);
        silence(0);
        EXPECT_LT(Listen(300ms).Bend(), Smooth);
    }
    EXPECT_GT(Listen(200ms).Both(300), 5 * far);
    OF(bob, rtc_nearroom_unsubscribe)(ann.role);
    EXPECT_LT(Listen(1500ms).Bend(), Smooth);
    EXPECT_LT(Listen(200ms).Both(300), 0.001);
}

TEST_F(RoomsTest, OnlyTheRoleItselfEntersWithItsToken) {
    User &ann = Add(1, 400), &eve = Add(3, 900);
    const std::string first = Token("near-1", Kind::Near, ann.role),
                      token = Token("near-1", Kind::Near, ann.role),
                      other = Token("near-2", Kind::Near, eve.role);
    // If a client has requested two tokens, the first one is valid, too.
    OF(ann, rtc_nearroom_start)(nullptr, first.c_str(), "near-1", ann.role, 1);
    Listen(200ms);
    EXPECT_EQ(ann.joined, 1);
    for (const std::string& guess : {token, other, std::string()}) {
        OF(eve, rtc_nearroom_start)(nullptr, guess.c_str(), "near-1", eve.role, 1);
        OF(eve, rtc_nearroom_subscribe_stream_with_position)(ann.role, 0, 0, 1, 2, 1);
        OF(ann, rtc_nearroom_subscribe_stream_with_position)(eve.role, 0, 0, 1, 2, 1);
        const Heard heard = Listen(300ms);
        EXPECT_EQ(eve.joined, 0);
        EXPECT_LT(heard.Both(400) + heard.Both(900), 0.001);
    }
}

TEST_F(RoomsTest, ABrokenLineIsJoinedAgain) {
    User &ann = Add(1, 400), &bob = Add(2);
    EnterNear(ann);
    EnterNear(bob);
    OF(bob, rtc_nearroom_subscribe_stream_with_position)(ann.role, 90, 0, 1, 2, 1);
    Listen(800ms);
    EXPECT_GT(Listen(200ms).Both(400), 0.1);
    BreakConnections(server.Options().port);
    Listen(300ms);
    EXPECT_LT(Listen(100ms).Both(400), 0.001);
    Listen(1000ms);
    EXPECT_GT(Listen(200ms).Both(400), 0.1);
    EXPECT_EQ(bob.joined, 1);
}

TEST_F(RoomsTest, DamageIsDropped) {
    User& ann = Add(1);
    EnterNear(ann);
    OF(ann, rtc_nearroom_subscribe_stream_with_position)(2, 90, 0, 1, 2, 1);
    WebSocketClient socket;
    const std::string greeting =
        R"({"room":"near-1","role":2,"token":")" + Token("near-1", Kind::Near, 2) + "\"}";
    ASSERT_TRUE(socket.Connect(server.Url("/rooms"), std::chrono::steady_clock::now() + 5s));
    for (const char* message :
         {"", "{", R"({"room":7})", greeting.c_str(), R"({"hear":{"a":1}})", "[]", "null"})
        socket.Send(message);
    for (const std::string& packet : {std::string(), std::string("\xFF"), std::string(5000, 'x')})
        socket.Send(packet, true);
    Listen(300ms);
    server.Run([&] {
        for (const char* bytes :
             {"", "S", "S1234567", "P12345678", "S12345678\xFF\xFF", "P12345678\xFF\xFF\xFF\xFFx"})
            rooms->SendToRooms(Kind::Near, rooms::Content(bytes[0]), 2,
                               std::string_view(bytes + (*bytes != 0)));
        EXPECT_TRUE(rooms->SendMessage(1, "still there"));
    });
    Listen(200ms);
    EXPECT_EQ(ann.heard, "still there");
}

TEST_F(RoomsTest, ACallIsHeardFromBothSidesAndEndsForBoth) {
    User &ann = Add(1, 400), &bob = Add(2);
    for (User* user : {&ann, &bob}) {
        const std::string token = Token("call", Kind::Call, user->role);
        OF(*user, rtc_phoneroom_start)(nullptr, token.c_str(), "call", user->role, 1);
        user->Talk = OF(*user, rtc_phoneroom_send_external_audio_sample);
    }
    Listen(700ms);
    const Heard heard = Listen(200ms);
    EXPECT_GT(heard.Left(400), 0.1);
    EXPECT_NEAR(heard.Left(400), heard.Right(400), 0.01);
    server.Run([&] { rooms->Close("call"); });
    Listen(1000ms);
    EXPECT_LT(Listen(200ms).Both(400), 0.001);
}

TEST_F(RoomsTest, StrangersWithoutNumberFillNoMemory) {
    User& ann = Add(1);
    const std::string token = Token("call", Kind::Call, ann.role);
    OF(ann, rtc_phoneroom_start)(nullptr, token.c_str(), "call", ann.role, 1);
    Listen(300ms);
    const auto megabytes = [] {
        size_t all = 0, resident = 0;
        std::ifstream("/proc/self/statm") >> all >> resident;
        return resident * static_cast<size_t>(sysconf(_SC_PAGESIZE)) >> 20;
    };
    const size_t before = megabytes();
    for (uint64_t first = 0; first < 5000; first += 100) {
        server.Run([&] {
            for (uint64_t from = first; from < first + 100; ++from)
                rooms->SendToRooms(Kind::Call, rooms::Content::Sound, 1000 + from, "x");
        });
        Listen(10ms);
    }
    EXPECT_LT(megabytes(), before + 50);
}

TEST_F(RoomsTest, AResidentSaysBackWhatItHears) {
    User& ann = Add(1, 400);
    const std::string token = Token("call", Kind::Call, ann.role);
    server.Run([&] { rooms->EnableEcho("call", 7); });
    OF(ann, rtc_phoneroom_start)(nullptr, token.c_str(), "call", ann.role, 1);
    ann.Talk = OF(ann, rtc_phoneroom_send_external_audio_sample);
    EXPECT_EQ(Listen(800ms).Both(400), 0);
    Listen(900ms);
    EXPECT_GT(Listen(200ms).Both(400), 0.1);
}

/// Voice rooms with two sounds from the server: a fountain in the north with a tone of 500 Hz, and a show
/// with a tone of 800 Hz.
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

TEST_F(ProgrammeTest, TheFountainStaysInItsPlace) {
    User& ann = Add(11);
    const std::string token = Token("background-1", Kind::Background, ann.role);
    const auto stand = [&](float z, float turn) {
        OF(ann, rtc_bgroom_update_bg_sound)(0, 0, z, 0, turn, 0);
        Listen(1200ms);
        return Listen(200ms);
    };
    OF(ann, rtc_bgroom_set_converter_args)(1, 1);
    OF(ann, rtc_bgroom_start)(nullptr, token.c_str(), "background-1", ann.role);
    EXPECT_EQ(stand(0, 0).Both(500), 0) << "before it is enabled";
    OF(ann, rtc_bgroom_enable_bgm)(1);
    const double far = stand(0, 0).Both(500);
    EXPECT_GT(far, 0.01);
    EXPECT_GT(stand(16, 0).Both(500), 3 * far);
    const Heard heard = stand(16, 90);
    EXPECT_GT(heard.Left(500), 2 * heard.Right(500)) << "it is in the north, and she looks to the east";
}

TEST_F(ProgrammeTest, SoundsOfEveryKindPlayAtTheirPitch) {
    const std::filesystem::path file = server.Options().contentFolder / "rooms/Other.wav";
    for (const auto& [channels, rate] : {std::pair(1, 48000), {2, 24000}, {2, 44100}, {1, 8000}}) {
        SCOPED_TRACE(rate);
        WriteTone(file, 500, channels, rate);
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
        EXPECT_NEAR(Heard::Of(heard, 500), 0.27, 0.03);
    }
    std::ofstream(file) << "no sound";
    EXPECT_ANY_THROW(rooms::SoundLoop{file});
}

TEST_F(ProgrammeTest, TheShowsPicturesComeAndGoBack) {
    User& ann = Add(11);
    struct Seen {
        User& user;
        std::vector<void*> kept;
        int frames = 0, brightest = 0;
        bool keeps = true;
    } seen{ann, {}};
    const rtc_video_cb see = [](void* luma, void*, int32_t width, int32_t height, uint64_t, void* frame,
                                void* host) {
        Seen& seen = *static_cast<Seen*>(host);
        ++seen.frames;
        const auto* bytes = static_cast<const uint8_t*>(luma);
        seen.brightest = std::max<int>(seen.brightest, *std::max_element(bytes, bytes + width * height));
        if (seen.keeps)
            seen.kept.push_back(frame);
        else
            OF(seen.user, rtc_liveroom_release_video_frame)(frame);
    };
    const uint64_t performer = rooms::Programme::Performer;
    const std::string token = Token("live-1", Kind::Live, ann.role);
    OF(ann, rtc_liveroom_start)(nullptr, token.c_str(), "live-1", ann.role, 1);
    OF(ann, rtc_liveroom_set_video_arrival_callback)(see, performer, &seen);
    OF(ann, rtc_liveroom_subscribe_stream_with_position)(performer, 90, 0, 1, 2, 1);
    Listen(1000ms);
    EXPECT_GT(Listen(500ms).Both(800), 0.1);
    EXPECT_EQ(ann.joined, 1);
    EXPECT_GT(seen.brightest, 100);
    EXPECT_EQ(OF(ann, qelb_live_frames)(), 8) << "who keeps them all gets no more";
    seen.keeps = false;
    for (void* frame : seen.kept) OF(ann, rtc_liveroom_release_video_frame)(frame);
    const int before = seen.frames;
    Listen(500ms);
    EXPECT_GT(seen.frames, before + 5);
    OF(ann, rtc_liveroom_stop)();

    const auto pages = [] {
        long all = 0, resident = 0;
        std::ifstream("/proc/self/statm") >> all >> resident;
        return resident;
    };
    const auto push = [&](int count) {
        for (int i = 0; i < count; ++i) {
            OF(ann, qelb_push_frame)(performer, 320, 180);
            frame_update();
        }
    };
    seen.frames = 0;
    for (const auto& [width, height] : {std::pair(321, 180), {320, 181}, {1, 2}})
        OF(ann, qelb_push_frame)(performer, width, height);
    frame_update();
    EXPECT_EQ(seen.frames, 0) << "its colours would end too early";
    // The address sanitizer keeps the last 256 MB that were freed. Fill them before the measurement begins.
    push(5000);
    const long size = pages();
    push(10000);
    EXPECT_EQ(seen.frames, 15000);
    EXPECT_EQ(OF(ann, qelb_live_frames)(), 0);
    EXPECT_LT(pages() - size, 500);
}

}  // namespace outside::test
