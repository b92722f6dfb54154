#include "engine/media/Film.h"

#include <filesystem>
#include <thread>

#include "engine/audio/AudioSource.h"
#include "engine/base/Crypto.h"
#include "engine/base/Settings.h"
#include "engine/device/Files.h"
#include "outside/server/LocalServer.h"
#include "tests/engine/media/TestFilm.h"
#include "tests/engine/scene/Recorder.h"

namespace engine::test {

namespace {

const char* NameOf(FilmEvent event) {
    switch (event) {
        case FilmEvent::Ready:
            return "ready";
        case FilmEvent::Started:
            return "started";
        case FilmEvent::FirstPicture:
            return "picture";
        case FilmEvent::SizeChanged:
            return "size";
        case FilmEvent::StartedBuffering:
            return "waits";
        case FilmEvent::FinishedBuffering:
            return "goes on";
        case FilmEvent::FinishedSeeking:
            return "sought";
        case FilmEvent::Finished:
            return "finished";
        case FilmEvent::LoadFailed:
            return "not loaded";
        case FilmEvent::DecodingFailed:
            return "not decoded";
    }
    return "";
}

}  // namespace

class FilmTest : public SceneTest {
protected:
    FilmTest() {
        Settings::Get().headless = true;
        audio::Start(app);
    }
    ~FilmTest() override {
        film = nullptr;
        Film::EndAll();
        audio::Stop();
        Settings::Get() = {};
    }

    void Open(const std::string& address, const FilmOptions& options = {}) {
        picture = nullptr;
        events.clear();
        film = Film::Open(address, options);
        film->onEvent = [this](FilmEvent event) { events.emplace_back(NameOf(event)); };
        audio::Play(film->CreateSoundStream());
    }
    /// Advances the film by a fiftieth of a second, and gives its threads a moment of real time.
    void Frame() {
        app.RunFrame(0.02);
        Film::UpdateAll(0.02);
        if (film) film->UpdateTexture(picture);
        std::this_thread::sleep_for(std::chrono::milliseconds(3));
    }
    /// Runs frames until the condition is true. Returns false if that takes more than 20 seconds.
    template <typename Condition>
    bool Until(Condition condition) {
        for (const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
             std::chrono::steady_clock::now() < end; Frame()) {
            if (condition()) return true;
        }
        return false;
    }
    bool UntilEvent(const std::string& event) {
        return Until([&] { return !events.empty() && events.back() == event; });
    }
    bool UntilOver() {
        return Until([&] { return film->Finished() || film->Failed(); });
    }

    std::shared_ptr<Film> film;
    Asset<Texture> picture;
    Lines events;
};

TEST_F(FilmTest, PicturesAreUprightInOrderAndInStepWithTheSound) {
    // Use a width that isn't a multiple of 16, so that the last group of pixels in a row is incomplete.
    Open(TestFilm{.width = 70, .height = 50}.Write("whole.ts"));
    audio::BeginOutputRecording();
    film->Play();
    std::vector<int> seen;
    size_t frames = 0, half = 0;
    ASSERT_TRUE(Until([&] {
        ++frames;
        const int number = NumberOf(picture);
        if (number >= 0 && (seen.empty() || seen.back() != number)) seen.push_back(number);
        if (number >= 25 && half == 0) half = frames;
        return film->Finished();
    }));
    std::vector<int> all(50);
    for (size_t i = 0; i < all.size(); ++i) all[i] = static_cast<int>(i);
    EXPECT_EQ(seen, all);
    EXPECT_EQ(events, (Lines{"ready", "started", "picture", "finished"}));
    EXPECT_NEAR(film->Position(), 2, 0.1);

    const Asset<AudioClip> heard = audio::EndOutputRecording();
    size_t right = 0;
    while (right < heard->Frames() && std::abs(heard->Samples()[right * 2 + 1]) < 0.2f) ++right;
    EXPECT_NEAR(static_cast<double>(right) / heard->Rate(), static_cast<double>(half) * 0.02, 0.06)
        << "the tone changes sides with picture 25";
}

TEST_F(FilmTest, JumpsGoToTheVeryPictureOrToANearOne) {
    for (const char* container : {"mpegts", "matroska", "mp4", "flv"}) {
        Open(TestFilm{.pictures = 70, .seconds = 0, .container = container}.Write("jumps"));
        ASSERT_TRUE(UntilEvent("picture")) << container;
        for (const int number : {33, 7, 60, 0, 19, 20, 69}) {
            film->Seek(number * 0.04 + 0.01);
            ASSERT_TRUE(UntilEvent("sought")) << container << number;
            EXPECT_EQ(NumberOf(picture), number) << container;
            EXPECT_NEAR(film->Position(), number * 0.04 + 0.01, 0.011);
            events.clear();
        }
        film->Seek(1.4, false);
        ASSERT_TRUE(UntilEvent("sought")) << container;
        EXPECT_EQ(NumberOf(picture) % 20, 0) << container;
        film->Seek(100);
        film->Play();
        ASSERT_TRUE(UntilOver()) << container;
        EXPECT_EQ(NumberOf(picture), 69) << "the last picture stays: " << container;
        film->Play();
        ASSERT_TRUE(Until([&] { return NumberOf(picture) == 5; })) << "after its end it begins again";
    }
}

TEST_F(FilmTest, ItGoesRoundWithoutAPause) {
    Open(TestFilm{.pictures = 25, .seconds = 1}.Write("round.ts"));
    film->SetLoop(true);
    film->Play();
    ASSERT_TRUE(UntilEvent("picture"));
    int rounds = 0, frames = 0, before = 0;
    ASSERT_TRUE(Until([&] {
        ++frames;
        const int number = NumberOf(picture);
        if (number < before) ++rounds;
        EXPECT_LE((number - before + 25) % 25, 1) << before << " " << number;
        before = number;
        return rounds == 3;
    }));
    EXPECT_NEAR(frames, 150, 10);
    EXPECT_LT(film->Position(), 0.2);
    film->SetLoop(false);
    EXPECT_TRUE(UntilOver()) << "what was read ahead for the next round doesn't count";
    EXPECT_TRUE(film->Finished());
}

TEST_F(FilmTest, ALoopGoesOnAfterAJumpToItsEnd) {
    for (const int pictures : {25, 0}) {
        Open(TestFilm{.pictures = pictures, .seconds = pictures ? 0.0 : 1.0}.Write("round.ts"));
        film->SetLoop(true);
        film->Play();
        ASSERT_TRUE(Until([&] { return film->Ready(); }));
        for (int i = 0; i < 10; ++i) {
            film->Seek(100);
            ASSERT_TRUE(Until([&] { return film->Finished() || film->Position() < 0.5; }));
            ASSERT_FALSE(film->Finished()) << pictures;
        }
    }
}

TEST(SlowFrames, EachHasAPictureOfItsOwn) {
    Settings::Get().headless = true;
    Application app;
    const auto film = Film::Open(TestFilm{}.Write("slow.ts"));
    film->Play();
    Asset<Texture> picture;
    Lines numbers;
    for (int frame = 0; frame < 6; ++frame) {
        std::this_thread::sleep_for(std::chrono::milliseconds(600));
        app.RunFrame();
        Film::UpdateAll(app.clock.UnscaledFrameTime());
        if (film->UpdateTexture(picture)) numbers.push_back(std::to_string(NumberOf(picture)));
    }
    EXPECT_GE(numbers.size(), 5u) << Join(numbers, " ");
    Settings::Get() = {};
}

TEST_F(FilmTest, OfAllKinds) {
    const struct {
        const char* name;
        TestFilm made;
        Lines events;
    } cases[] = {
        {"grows", {.growsAt = 25}, {"ready", "started", "picture", "size", "finished"}},
        {"without sound", {.seconds = 0}, {"ready", "started", "picture", "finished"}},
        {"without pictures", {.pictures = 0}, {"ready", "started", "finished"}},
        {"short sound", {.seconds = 1}, {"ready", "started", "picture", "finished"}},
    };
    for (const auto& each : cases) {
        Open(each.made.Write("kind.ts"));
        film->Play();
        ASSERT_TRUE(UntilOver()) << each.name;
        EXPECT_EQ(events, each.events) << each.name;
        EXPECT_NEAR(film->Position(), 2, 0.1) << each.name;
        EXPECT_EQ(film->HasVideo(), each.made.pictures > 0) << each.name;
        EXPECT_EQ(film->HasSound(), each.made.seconds > 0) << each.name;
        EXPECT_EQ(film->Width(), each.made.pictures == 0 ? 0 : each.made.growsAt > 0 ? 128 : 64);
    }
}

TEST_F(FilmTest, WhatACameraTookOnItsSideStandsUpright) {
    Open(TestFilm{.pictures = 5, .seconds = 0, .sideways = true, .container = "mp4"}.Write("sideways"));
    ASSERT_TRUE(UntilEvent("picture"));
    EXPECT_EQ(film->Width(), 48);
    EXPECT_EQ(picture->Height(), 64);
    EXPECT_GT(picture->GetPixel(46, 32).r, 0.9f) << "the first row is at the right";
    EXPECT_LT(picture->GetPixel(2, 32).r, 0.5f);
}

TEST_F(FilmTest, DamageIsToldAndTheLastPictureStays) {
    const std::string whole = TestFilm{.container = "matroska"}.Make();
    std::string holes = whole;
    for (size_t i = whole.size() / 3; i < whole.size(); i += 37) holes[i] = 'x';
    const std::string folder = testing::TempDir();
    const struct {
        const char* name;
        std::string bytes;
        bool starts;
    } cases[] = {{"empty", "", false},
                 {"text", std::string(5000, 'a'), false},
                 {"half a head", whole.substr(0, 200), false},
                 {"cut off", whole.substr(0, whole.size() / 3), true},
                 {"full of holes", holes, true}};
    for (const auto& each : cases) {
        files::Write(folder + "ostrel-damaged", each.bytes);
        Open(folder + "ostrel-damaged");
        film->Play();
        ASSERT_TRUE(UntilOver()) << each.name;
        EXPECT_EQ(NumberOf(picture) >= 0, each.starts) << each.name;
        EXPECT_EQ(events == Lines{"not loaded"}, !each.starts) << each.name;
    }
    for (const std::string& path : {folder + "ostrel-nowhere", folder, std::string("rtsp://127.0.0.1/x")}) {
        Open(path);
        ASSERT_TRUE(UntilOver());
        EXPECT_EQ(events, Lines{"not loaded"});
    }
}

TEST_F(FilmTest, JoinedRecordingsGoOnWithoutAPause) {
    const std::string path = TestFilm{}.Write("joined.ts");
    files::Write(path, files::Read(path) + TestFilm{.begins = 5000}.Make());
    Open(path);
    film->Play();
    int frames = 0;
    ASSERT_TRUE(Until([&] {
        if (film->Ready()) ++frames;
        return film->Finished();
    }));
    EXPECT_NEAR(frames, 200, 20);
    EXPECT_EQ(NumberOf(picture), 49);
}

TEST_F(FilmTest, WhatWouldFillTheMemoryIsRefused) {
    Open(TestFilm{.width = 4200, .height = 4200, .pictures = 1, .seconds = 0}.Write("huge.ts"));
    ASSERT_TRUE(UntilOver());
    EXPECT_EQ(events, Lines{"not decoded"});

    // The last video frame is too large. The two before it may be dropped as well.
    Open(TestFilm{.width = 2400, .height = 4000, .pictures = 4, .growsAt = 3}.Write("huge.ts"));
    film->Play();
    ASSERT_TRUE(UntilOver());
    EXPECT_EQ(events, (Lines{"ready", "started", "picture", "finished"}));
    EXPECT_EQ(film->Width(), 2400);
}

TEST_F(FilmTest, TextsTravelWithThePictures) {
    Open(TestFilm{}.Write("texts.ts"));
    Lines texts;
    film->onText = [&](const std::string& text) { texts.push_back(text); };
    film->Play();
    ASSERT_TRUE(UntilOver());
    ASSERT_FALSE(texts.empty());
    EXPECT_NE(texts[0].find("x264"), std::string::npos) << "the encoder signs its work";
}

// --- Films from the web

/// Encrypts with AES in CBC mode, and pads the last block. `before`: the initialisation vector.
std::string Lock(std::string bytes, const std::string& key, std::string before) {
    constexpr size_t Block = 16;
    const size_t more = Block - bytes.size() % Block;
    bytes.append(more, static_cast<char>(more));
    for (size_t i = 0; i < bytes.size(); i += Block) {
        for (size_t k = 0; k < Block; ++k) before[k] ^= bytes[i + k];
        before = EncryptAesEcb(before, key).substr(0, Block);
        bytes.replace(i, Block, before);
    }
    return bytes;
}

class WebFilmTest : public FilmTest {
protected:
    WebFilmTest() {
        server.Route(
            "GET", "/film*",
            [film = TestFilm{}.Make()](const outside::Request&, outside::Reply reply) { reply.Send(film); });
        server.Start();
        Settings::Get().authority = server.AuthorityFile();
    }
    std::string OfferTwoSizes(const std::string& end);

    static constexpr int Parts = 6;
    outside::LocalServer server;
};

TEST_F(WebFilmTest, PlaysOverTrustedConnectionsOnly) {
    const std::string authority = std::exchange(Settings::Get().authority, "");
    Open(server.SecureUrl("/film"));
    ASSERT_TRUE(UntilOver());
    EXPECT_EQ(events, Lines{"not loaded"});

    Settings::Get().authority = authority;
    Open(server.SecureUrl("/film"));
    film->Play();
    ASSERT_TRUE(UntilOver());
    EXPECT_EQ(events, (Lines{"ready", "started", "picture", "finished"}));
    film->Seek(1.01);
    ASSERT_TRUE(UntilEvent("sought"));
    EXPECT_NEAR(NumberOf(picture), 25, 1);
}

TEST_F(WebFilmTest, ListsArePlayedAsFarAsTheyStayWithinTheClientsOwnConnections) {
    const std::string secret = TestFilm{}.Write("secret.ts"), whole = TestFilm{}.Make();
    const std::string key = "0123456789abcdef", vector(16, '\1');
    server.Route("GET", "/key", [&](const outside::Request&, outside::Reply reply) { reply.Send(key); });
    server.Route("GET", "/locked.ts", [&](const outside::Request&, outside::Reply reply) {
        reply.Send(Lock(whole, key, vector));
    });
    const std::string half = std::to_string(whole.size() / 376 * 188),
                      rest = std::to_string(whole.size() - whole.size() / 376 * 188);
    const std::string locked = "#EXT-X-KEY:METHOD=AES-128,URI=\"/key\",IV=0x" + ToHex(vector) + "\n";
    const auto list = [](const std::string& parts) {
        return "#EXTM3U\n#EXT-X-VERSION:4\n#EXT-X-TARGETDURATION:2\n" + parts + "\n#EXT-X-ENDLIST\n";
    };
    const struct {
        std::string text;
        bool plays;
    } cases[] = {
        {list("#EXTINF:2,\n/film.ts"), true},
        {list("#EXTINF:0.5,\n/missing.ts\n#EXTINF:2,\n/film.ts"), true},
        {list("#EXTINF:2,\n/film.ts\n#EXT-X-DISCONTINUITY\n#EXTINF:2,\n/film.ts"), true},
        {list(locked + "#EXTINF:2,\n/locked.ts"), true},
        {list("#EXT-X-BYTERANGE:" + half + "@0\n#EXTINF:1,\n/film.ts\n#EXT-X-BYTERANGE:" + rest + "@" + half +
              "\n#EXTINF:1,\n/film.ts"),
         true},
        {list(std::string(40 << 20, '#') + "\n#EXTINF:2,\n/film.ts"), false},
        {list("#EXTINF:2,\n" + secret), false},
        {list("#EXTINF:2,\nfile://" + secret), false},
        {"ffconcat version 1.0\nfile film.ts\n", false},
        {"v=0\no=- 0 0 IN IP4 127.0.0.1\ns=x\nc=IN IP4 127.0.0.1\nt=0 0\nm=video 40404 RTP/AVP 96\n"
         "a=rtpmap:96 H264/90000\n",
         false},
    };
    for (const auto& each : cases) {
        const std::string head = each.text.substr(0, 200);
        server.Route("GET", "/list.m3u8",
                     [&each](const outside::Request&, outside::Reply reply) { reply.Send(each.text); });
        Open(server.Url("/list.m3u8"));
        film->Play();
        ASSERT_TRUE(UntilOver()) << head;
        EXPECT_EQ(film->Finished(), each.plays) << head;
        EXPECT_EQ(NumberOf(picture), each.plays ? 49 : -1) << head;
    }
}

TEST_F(WebFilmTest, ListsShowTheirBestAndGoRound) {
    const auto send = [&](const std::string& path, const std::string& bytes) {
        server.Route("GET", path,
                     [bytes](const outside::Request&, outside::Reply reply) { reply.Send(bytes); });
    };
    const auto list = [](const std::string& parts) {
        return "#EXTM3U\n#EXT-X-VERSION:7\n#EXT-X-TARGETDURATION:2\n" + parts + "\n#EXT-X-ENDLIST\n";
    };
    const std::string boxes = TestFilm{.width = 128, .container = "mp4"}.Make();
    const size_t head = boxes.find("moof") - 4;
    const std::string rest = std::to_string(boxes.size() - head) + "@" + std::to_string(head);
    send("/boxes", boxes);
    send("/small.m3u8", list("#EXTINF:2,\n/film.ts"));
    send("/large.m3u8", list("#EXT-X-MAP:URI=\"/boxes\",BYTERANGE=\"" + std::to_string(head) +
                             "@0\"\n#EXT-X-BYTERANGE:" + rest + "\n#EXTINF:2,\n/boxes"));
    // A third size, which is too large to be played.
    send("/huge", TestFilm{.width = 4112, .height = 4112, .pictures = 1, .seconds = 0}.Make());
    send("/huge.m3u8", list("#EXTINF:2,\n/huge"));
    send("/all.m3u8",
         "#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=90000\n/small.m3u8\n#EXT-X-STREAM-INF:BANDWIDTH=900000\n"
         "/large.m3u8\n#EXT-X-STREAM-INF:BANDWIDTH=9000000\n/huge.m3u8\n");
    for (const char* path : {"/small.m3u8", "/all.m3u8"}) {
        Open(server.Url(path));
        film->SetLoop(true);
        film->Play();
        // Allow a difference of a few frames, because a busy machine skips some.
        for (const int number : {40, 5, 40, 5})
            ASSERT_TRUE(Until([&] { return std::abs(NumberOf(picture) - number) < 5; })) << path << number;
        EXPECT_EQ(film->Width(), path == std::string("/all.m3u8") ? 128 : 64);
        film->Seek(1.01);
        ASSERT_TRUE(UntilEvent("sought")) << path;
        EXPECT_NEAR(NumberOf(picture), 25, 2) << path;
    }
}

/// Serves the same film in two sizes, with six parts each, and returns the address of the playlist for both.
/// The larger size arrives no faster than it's played, so that the client falls behind.
std::string WebFilmTest::OfferTwoSizes(const std::string& end) {
    const auto send = [&](const std::string& path, const std::string& bytes) {
        server.Route("GET", path,
                     [bytes](const outside::Request&, outside::Reply reply) { reply.Send(bytes); });
    };
    std::string all = "#EXTM3U\n";
    for (const int width : {64, 256}) {
        const std::string name = std::to_string(width);
        std::string list = "#EXTM3U\n#EXT-X-TARGETDURATION:2\n";
        for (int part = 0; part < Parts; ++part) {
            const std::string path = "/" + name + "/" + std::to_string(part);
            const std::string bytes = TestFilm{.width = width, .begins = 2 * part}.Make();
            send(path, bytes);
            if (width > 64) server.AddFault(path, {.speed = bytes.size() / 2});
            list += "#EXTINF:2,\n" + path + "\n";
        }
        send("/" + name + ".m3u8", list + end);
        all += "#EXT-X-STREAM-INF:BANDWIDTH=90000\n/" + name + ".m3u8\n";
    }
    send("/all.m3u8", all);
    return server.Url("/all.m3u8");
}

TEST_F(WebFilmTest, WhatIsTooMuchForTheLineGoesOnWithSmallerPictures) {
    Open(OfferTwoSizes("#EXT-X-ENDLIST\n"), {.probeSize = 10'000});
    film->Play();
    ASSERT_TRUE(UntilEvent("picture"));
    EXPECT_EQ(film->Width(), 256);
    ASSERT_TRUE(UntilEvent("size"));
    const double place = film->Position();
    EXPECT_GT(place, 0.4);
    EXPECT_LT(place, 10);
    ASSERT_TRUE(UntilOver());
    EXPECT_TRUE(film->Finished());
    EXPECT_EQ(film->Width(), 64);
    EXPECT_EQ(NumberOf(picture), 49);
    EXPECT_NEAR(film->Position(), 2 * Parts, 0.2);
}

/// Without an end mark in its playlist, the film is a live stream, which begins with the last three parts.
TEST_F(WebFilmTest, ALiveStreamGoesOnWithSmallerPicturesAtOnce) {
    Open(OfferTwoSizes(""), {.probeSize = 10'000});
    film->Play();
    ASSERT_TRUE(UntilEvent("waits"));
    const double place = film->Position();
    ASSERT_TRUE(UntilEvent("size"));
    EXPECT_TRUE(std::isinf(film->Duration()));
    EXPECT_LT(NumberOf(picture), 5) << "nothing is waited for";
    EXPECT_GE(film->Position(), place) << "time goes on";
}

TEST_F(WebFilmTest, AllThatItLeadsToIsHeldAgainstItsCheck) {
    outside::LocalServer other;
    const auto send = [bytes = TestFilm{}.Make()](const outside::Request&, outside::Reply reply) {
        reply.Send(bytes);
    };
    other.Route("GET", "/film.ts", send);
    other.Start();
    const auto redirect = [&](const std::string& path, const std::string& to) {
        server.Route("GET", path,
                     [to](const outside::Request&, outside::Reply reply) { reply.Redirect(to); });
    };
    const auto list = [&](const std::string& path, const std::string& part) {
        const std::string text =
            "#EXTM3U\n#EXT-X-TARGETDURATION:2\n#EXTINF:2,\n" + part + "\n#EXT-X-ENDLIST\n";
        server.Route("GET", path,
                     [text](const outside::Request&, outside::Reply reply) { reply.Send(text); });
    };
    redirect("/near", "/film");
    redirect("/far", other.Url("/film.ts"));
    redirect("/far.ts", other.Url("/film.ts"));
    list("/near.m3u8", "/film.ts");
    list("/far.m3u8", other.Url("/film.ts"));
    list("/bent.m3u8", "/far.ts");
    const auto plays = [&](const std::string& address, const AddressCheck& check) {
        Open(address, {.allows = check});
        film->Play();
        EXPECT_TRUE(UntilOver()) << address;
        return film->Finished();
    };
    const AddressCheck check = [home = server.Url("/")](const std::string& address) {
        return address.starts_with(home);
    };
    for (const char* path : {"/film", "/near", "/near.m3u8"})
        EXPECT_TRUE(plays(server.Url(path), check)) << path;
    for (const char* path : {"/far", "/far.m3u8", "/bent.m3u8"})
        EXPECT_FALSE(plays(server.Url(path), check)) << path;
    EXPECT_FALSE(plays(other.Url("/film.ts"), check));
    EXPECT_TRUE(other.Requests().empty()) << "nobody may even ask there";
    for (const char* path : {"/far", "/far.m3u8", "/bent.m3u8"})
        EXPECT_TRUE(plays(server.Url(path), {})) << path;
}

TEST_F(WebFilmTest, AStreamThatIsSentRoundAndRoundGoesOn) {
    for (const double sound : {2, 0}) {
        server.Route(
            "GET", "/live",
            [film = TestFilm{.seconds = sound}.Make()](const outside::Request&, outside::Reply reply) {
                for (int i = 0; i < 3; ++i) reply.Write(film);
                reply.End();
            });
        Open(server.Url("/live"));
        film->Play();
        int frames = 0;
        ASSERT_TRUE(Until([&] {
            if (film->Ready()) ++frames;
            return film->Finished();
        })) << sound;
        EXPECT_TRUE(std::isinf(film->Duration()));
        EXPECT_NEAR(film->Position(), 6, 0.3);
        EXPECT_NEAR(frames, 300, 30);
    }
}

TEST_F(WebFilmTest, ServersThatFailAreNeverWaitedFor) {
    const struct {
        const char* name;
        outside::Fault fault;
        bool starts;
    } cases[] = {{"silent", {.silent = true}, false},
                 {"missing", {.status = 404}, false},
                 {"cut at once", {.cutAfter = 0}, false},
                 {"stalled", {.stallAfter = 20000}, true}};
    for (const auto& each : cases) {
        server.ClearFaults();
        server.AddFault("/film", each.fault);
        Open(server.Url("/film"), {.timeout = 0.5});
        film->Play();
        ASSERT_TRUE(UntilOver()) << each.name;
        EXPECT_EQ(events.back(), "not loaded") << each.name;
        EXPECT_EQ(NumberOf(picture) >= 0, each.starts) << each.name;
    }
    server.ClearFaults();
    server.AddFault("/film", {.cutAfter = 20000});
    Open(server.Url("/film"));
    film->Play();
    ASSERT_TRUE(UntilOver());
    EXPECT_TRUE(film->Finished()) << "lines break, and what comes after that is asked for again";

    server.ClearFaults();
    server.AddFault("/film", {.silent = true});
    Open(server.Url("/film"));
    for (int i = 0; i < 20; ++i) Frame();
    const auto begin = std::chrono::steady_clock::now();
    film = nullptr;
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::milliseconds(50));
}

}  // namespace engine::test
