#include "engine/media/Film.h"

#include <numeric>
#include <stdexcept>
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

/// Returns the name of the enumerator.
const char* NameOf(FilmEvent event) {
    switch (event) {
        case FilmEvent::Ready:
            return "Ready";
        case FilmEvent::Started:
            return "Started";
        case FilmEvent::FirstPicture:
            return "FirstPicture";
        case FilmEvent::SizeChanged:
            return "SizeChanged";
        case FilmEvent::StartedBuffering:
            return "StartedBuffering";
        case FilmEvent::FinishedBuffering:
            return "FinishedBuffering";
        case FilmEvent::FinishedSeeking:
            return "FinishedSeeking";
        case FilmEvent::Finished:
            return "Finished";
        case FilmEvent::LoadFailed:
            return "LoadFailed";
        case FilmEvent::DecodingFailed:
            return "DecodingFailed";
    }
    return "";
}

}  // namespace

/// The tests play films that TestFilm makes. Unless a test says otherwise, these have 50 pictures with the
/// numbers 0 to 49, take 2 seconds, and are 64 pixels wide.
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

    /// Opens a film with its sound. It doesn't play yet. Forgets everything about the film before.
    void Open(const std::string& address, const FilmOptions& options = {}) {
        picture = nullptr;
        shown.clear();
        events.clear();
        secondsSinceReady = 0;
        film = Film::Open(address, options);
        film->onEvent = [this](FilmEvent event) { events.emplace_back(NameOf(event)); };
        audio::Play(film->CreateSoundStream());
    }
    /// Opens a film and plays it until it's over. Returns false if it has failed.
    bool PlayToEnd(const std::string& address, const FilmOptions& options = {}) {
        Open(address, options);
        film->Play();
        if (!RunUntilOver()) throw std::runtime_error(address + " neither finishes nor fails");
        return film->Finished();
    }
    /// Jumps to a moment at which this picture is shown. Returns false if the film doesn't get there.
    bool SeekToPicture(int number) {
        events.clear();
        film->Seek(number * PictureSeconds + 0.01);
        return RunUntilEvent("FinishedSeeking");
    }
    /// Advances the film by a fiftieth of a second, and gives its threads a moment of real time.
    void RunFrame() {
        app.RunFrame(0.02);
        Film::UpdateAll(0.02);
        film->UpdateTexture(picture);
        const bool isNew = picture && (shown.empty() || shown.back() != NumberOf(picture));
        if (isNew) shown.push_back(NumberOf(picture));
        if (film->Ready()) secondsSinceReady += 0.02;
        std::this_thread::sleep_for(std::chrono::milliseconds(3));
    }
    /// Runs frames until the condition is true. Returns false if that takes more than 20 seconds.
    template <typename Condition>
    bool RunUntil(Condition condition) {
        for (const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
             std::chrono::steady_clock::now() < end; RunFrame()) {
            if (condition()) return true;
        }
        return false;
    }
    /// Runs frames until this is the latest event.
    bool RunUntilEvent(const std::string& event) {
        return RunUntil([&] { return !events.empty() && events.back() == event; });
    }
    /// Runs frames until the film has finished or failed.
    bool RunUntilOver() {
        return RunUntil([&] { return film->Finished() || film->Failed(); });
    }

    static constexpr int LastPicture = 49;
    static constexpr double PictureSeconds = 0.04;

    std::shared_ptr<Film> film;
    /// What the film shows; null until its first picture.
    Asset<Texture> picture;
    /// The numbers of all pictures that the film has shown so far.
    std::vector<int> shown;
    /// The names of the film's events so far.
    Lines events;
    double secondsSinceReady = 0;
};

// --- Playing

TEST_F(FilmTest, AllPicturesAreShownInOrderAndInStepWithTheSound) {
    // The width isn't a multiple of 16, so the last group of pixels in each row is incomplete.
    Open(TestFilm{.width = 70, .height = 50}.Write("whole.ts"));
    audio::BeginOutputRecording();
    film->Play();
    double secondsToMiddle = 0;
    ASSERT_TRUE(RunUntil([&] {
        secondsToMiddle += 0.02;
        return NumberOf(picture) == 25;
    }));
    ASSERT_TRUE(RunUntilOver());
    const Asset<AudioClip> heard = audio::EndOutputRecording();

    std::vector<int> all(50);
    std::iota(all.begin(), all.end(), 0);
    EXPECT_EQ(shown, all);
    EXPECT_EQ(events, (Lines{"Ready", "Started", "FirstPicture", "Finished"}));
    EXPECT_NEAR(film->Position(), 2, 0.1);

    // In the middle of the film, its tone moves from the left to the right.
    size_t firstOnTheRight = 0;
    while (firstOnTheRight < heard->Frames() && std::abs(heard->Samples()[firstOnTheRight * 2 + 1]) < 0.2f)
        ++firstOnTheRight;
    EXPECT_NEAR(static_cast<double>(firstOnTheRight) / heard->Rate(), secondsToMiddle, 0.06);
}

TEST_F(FilmTest, EveryKindOfFilmPlaysToItsEnd) {
    const struct {
        const char* name;
        TestFilm made;
        int widthAtEnd;
        Lines events;
    } cases[] = {
        {"pictures that become twice as wide",
         {.growsAt = 25},
         128,
         {"Ready", "Started", "FirstPicture", "SizeChanged", "Finished"}},
        {"no sound", {.soundSeconds = 0}, 64, {"Ready", "Started", "FirstPicture", "Finished"}},
        {"no pictures", {.pictures = 0}, 0, {"Ready", "Started", "Finished"}},
        {"sound for the first half only",
         {.soundSeconds = 1},
         64,
         {"Ready", "Started", "FirstPicture", "Finished"}},
    };
    for (const auto& each : cases) {
        EXPECT_TRUE(PlayToEnd(each.made.Write("kind.ts"))) << each.name;
        EXPECT_EQ(events, each.events) << each.name;
        EXPECT_NEAR(film->Position(), 2, 0.1) << each.name;
        EXPECT_EQ(film->HasVideo(), each.made.pictures > 0) << each.name;
        EXPECT_EQ(film->HasSound(), each.made.soundSeconds > 0) << each.name;
        EXPECT_EQ(film->Width(), each.widthAtEnd) << each.name;
    }
}

TEST_F(FilmTest, VideoOfACameraHeldSidewaysIsShownUpright) {
    // In the file, the pictures have 64 x 48 pixels, and are white at the top.
    Open(TestFilm{.pictures = 5, .soundSeconds = 0, .sideways = true, .container = "mp4"}.Write("sideways"));
    ASSERT_TRUE(RunUntilEvent("FirstPicture"));
    EXPECT_EQ(film->Width(), 48);
    EXPECT_EQ(picture->Height(), 64);
    // Now they are white at the right.
    EXPECT_GT(picture->GetPixel(46, 32).r, 0.9f);
    EXPECT_LT(picture->GetPixel(2, 32).r, 0.5f);
}

TEST_F(FilmTest, JoinedRecordingsPlayWithoutAPauseBetweenThem) {
    // The timestamps jump from 2 to 5000 seconds where the second recording begins.
    const std::string path = TestFilm{}.Write("joined.ts");
    files::Write(path, files::Read(path) + TestFilm{.firstTimestamp = 5000}.Make());
    EXPECT_TRUE(PlayToEnd(path));
    EXPECT_NEAR(secondsSinceReady, 4, 0.4);
    EXPECT_EQ(NumberOf(picture), LastPicture);
}

TEST_F(FilmTest, TextInTheVideoIsPassedOn) {
    Open(TestFilm{}.Write("texts.ts"));
    Lines texts;
    film->onText = [&](const std::string& text) { texts.push_back(text); };
    film->Play();
    ASSERT_TRUE(RunUntilOver());
    // The encoder x264 writes its name into each video.
    ASSERT_FALSE(texts.empty());
    EXPECT_THAT(texts[0], testing::HasSubstr("x264"));
}

TEST(SlowFrames, EachSlowFrameShowsANewPicture) {
    Settings::Get().headless = true;
    Application app;
    const auto film = Film::Open(TestFilm{}.Write("slow.ts"));
    film->Play();

    // A slow frame advances the film by only a third of a second, so its 2 seconds last for six frames. The
    // first of these may come before the film has loaded.
    Asset<Texture> picture;
    int newPictures = 0;
    for (int frame = 0; frame < 6; ++frame) {
        std::this_thread::sleep_for(std::chrono::milliseconds(600));
        app.RunFrame();
        Film::UpdateAll(app.clock.UnscaledFrameTime());
        if (film->UpdateTexture(picture)) ++newPictures;
    }
    EXPECT_GE(newPictures, 5);
    Settings::Get() = {};
}

// --- Seeking

TEST_F(FilmTest, SeekFindsTheRightPictureInEveryFormat) {
    for (const char* container : {"mpegts", "matroska", "mp4", "flv"}) {
        Open(TestFilm{.pictures = 70, .soundSeconds = 0, .container = container}.Write("seek"));
        ASSERT_TRUE(RunUntilEvent("FirstPicture")) << container;
        for (const int number : {33, 7, 60, 0, 19, 20, 69}) {
            ASSERT_TRUE(SeekToPicture(number)) << container << number;
            EXPECT_EQ(NumberOf(picture), number) << container;
            EXPECT_NEAR(film->Position(), number * PictureSeconds + 0.01, 0.011) << container;
        }

        // An inexact seek shows a keyframe. Every 20th picture is one.
        events.clear();
        film->Seek(1.4, /*exact=*/false);
        ASSERT_TRUE(RunUntilEvent("FinishedSeeking")) << container;
        EXPECT_EQ(NumberOf(picture) % 20, 0) << container;

        // A seek beyond the end shows the last picture. After that, the film plays from its beginning.
        film->Seek(100);
        film->Play();
        ASSERT_TRUE(RunUntilOver()) << container;
        EXPECT_EQ(NumberOf(picture), 69) << container;
        film->Play();
        ASSERT_TRUE(RunUntil([&] { return NumberOf(picture) == 5; })) << container;
    }
}

// --- Loops

TEST_F(FilmTest, LoopingFilmRepeatsWithoutAPauseUntilTheLoopIsTurnedOff) {
    Open(TestFilm{.pictures = 25, .soundSeconds = 1}.Write("loop.ts"));
    film->SetLoop(true);
    film->Play();

    // Three rounds of 1 second, and the first picture of the fourth
    std::vector<int> expected;
    for (int i = 0; i <= 3 * 25; ++i) expected.push_back(i % 25);
    ASSERT_TRUE(RunUntil([&] { return shown.size() == expected.size(); }));
    EXPECT_EQ(shown, expected);
    EXPECT_NEAR(secondsSinceReady, 3, 0.2);
    EXPECT_LT(film->Position(), 0.2);

    film->SetLoop(false);
    EXPECT_TRUE(RunUntilOver());
    EXPECT_TRUE(film->Finished());
}

TEST_F(FilmTest, LoopingFilmStartsAgainAfterASeekToItsEnd) {
    const std::pair<const char*, TestFilm> cases[] = {
        {"pictures only", TestFilm{.pictures = 25, .soundSeconds = 0}},
        {"sound only", TestFilm{.pictures = 0, .soundSeconds = 1}}};
    for (const auto& [name, made] : cases) {
        Open(made.Write("round.ts"));
        film->SetLoop(true);
        film->Play();
        ASSERT_TRUE(RunUntil([&] { return film->Ready(); })) << name;
        for (int i = 0; i < 10; ++i) {
            film->Seek(100);  // beyond the end
            ASSERT_TRUE(RunUntil([&] { return film->Finished() || film->Position() < 0.5; })) << name;
            ASSERT_FALSE(film->Finished()) << name;
        }
    }
}

// --- Unsuitable files

TEST_F(FilmTest, DamagedFilmPlaysAsFarAsItCanBeRead) {
    const std::string whole = TestFilm{.container = "matroska"}.Make();
    const size_t third = whole.size() / 3;
    std::string overwritten = whole;
    for (size_t i = third; i < whole.size(); i += 37) overwritten[i] = 'x';

    const std::string path = testing::TempDir() + "ostrel-damaged";
    const std::pair<const char*, std::string> cases[] = {{"cut off after a third", whole.substr(0, third)},
                                                         {"wrong bytes after a third", overwritten}};
    for (const auto& [name, bytes] : cases) {
        files::Write(path, bytes);
        PlayToEnd(path);
        EXPECT_GE(NumberOf(picture), 0) << name;
        EXPECT_NE(events, Lines{"LoadFailed"}) << name;
    }
}

TEST_F(FilmTest, AddressWithoutAFilmFailsToLoad) {
    const std::string folder = testing::TempDir();
    const auto write = [&](const std::string& name, const std::string& bytes) {
        files::Write(folder + name, bytes);
        return folder + name;
    };
    const std::string whole = TestFilm{.container = "matroska"}.Make();
    const std::pair<const char*, std::string> cases[] = {
        {"missing file", folder + "ostrel-nowhere"},
        {"folder", folder},
        {"unsupported protocol", "rtsp://127.0.0.1/x"},
        {"empty file", write("ostrel-empty", "")},
        {"text file", write("ostrel-text", std::string(5000, 'a'))},
        {"only half of a film's header", write("ostrel-header", whole.substr(0, 200))}};
    for (const auto& [name, address] : cases) {
        EXPECT_FALSE(PlayToEnd(address)) << name;
        EXPECT_EQ(events, Lines{"LoadFailed"}) << name;
        EXPECT_FALSE(picture) << name;
    }
}

TEST_F(FilmTest, FilmEndsWhereItsPicturesAreTooLarge) {
    // The limit is 4096 x 4096 pixels.
    EXPECT_FALSE(PlayToEnd(
        TestFilm{.width = 4200, .height = 4200, .pictures = 1, .soundSeconds = 0}.Write("huge.ts")));
    EXPECT_EQ(events, Lines{"DecodingFailed"});

    // Of these four pictures, only the last one is too large. It has 4800 x 4000 pixels.
    EXPECT_TRUE(
        PlayToEnd(TestFilm{.width = 2400, .height = 4000, .pictures = 4, .growsAt = 3}.Write("grown.ts")));
    EXPECT_EQ(events, (Lines{"Ready", "Started", "FirstPicture", "Finished"}));
    EXPECT_EQ(film->Width(), 2400);
}

// --- Films from the web

/// Encrypts with AES in CBC mode, and pads the last block. `before`: the initialisation vector.
std::string EncryptAesCbc(std::string bytes, const std::string& key, std::string before) {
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

/// Returns a playlist with these parts, each with its tags.
std::string MakePlaylist(const std::string& parts) {
    return "#EXTM3U\n#EXT-X-VERSION:7\n#EXT-X-TARGETDURATION:2\n" + parts + "\n#EXT-X-ENDLIST\n";
}

/// Before each test, a server has a film at all paths that begin with /film, and the client trusts its
/// certificate.
class WebFilmTest : public FilmTest {
protected:
    WebFilmTest() {
        Serve("/film*", TestFilm{}.Make());
        server.Start();
        Settings::Get().authority = server.AuthorityFile();
    }
    /// Lets the server answer requests for this path with these bytes.
    void Serve(const std::string& path, const std::string& bytes) {
        server.Route("GET", path,
                     [bytes](const outside::Request&, outside::Reply reply) { reply.Send(bytes); });
    }

    outside::LocalServer server;
};

TEST_F(WebFilmTest, FilmPlaysOnlyFromAServerWithATrustedCertificate) {
    // Only this setting makes the client trust the server's certificate.
    const std::string authority = std::exchange(Settings::Get().authority, "");
    EXPECT_FALSE(PlayToEnd(server.SecureUrl("/film")));
    EXPECT_EQ(events, Lines{"LoadFailed"});

    Settings::Get().authority = authority;
    EXPECT_TRUE(PlayToEnd(server.SecureUrl("/film")));
    EXPECT_EQ(events, (Lines{"Ready", "Started", "FirstPicture", "Finished"}));
}

TEST_F(WebFilmTest, StreamWhoseTimestampsBeginAgainPlaysOn) {
    for (const double soundSeconds : {2, 0}) {
        // A live stream has no length. In this one, the same film comes three times, each time with the same
        // timestamps.
        const auto sendStream = [film = TestFilm{.soundSeconds = soundSeconds}.Make()](
                                    const outside::Request&, outside::Reply reply) {
            for (int i = 0; i < 3; ++i) reply.Write(film);
            reply.End();
        };
        server.Route("GET", "/live", sendStream);
        EXPECT_TRUE(PlayToEnd(server.Url("/live"))) << soundSeconds;
        EXPECT_TRUE(std::isinf(film->Duration()));
        EXPECT_NEAR(film->Position(), 6, 0.3);
        EXPECT_NEAR(secondsSinceReady, 6, 0.6);
    }
}

// --- Servers that fail

TEST_F(WebFilmTest, FilmFailsIfTheServerDoesNotSendAllOfIt) {
    const struct {
        const char* name;
        outside::Fault fault;
        bool showsPicture;
    } cases[] = {{"no answer", {.silent = true}, false},
                 {"error 404", {.status = 404}, false},
                 {"connection closed at once", {.cutAfter = 0}, false},
                 {"nothing more after 20000 bytes", {.stallAfter = 20000}, true}};
    for (const auto& each : cases) {
        server.ClearFaults();
        server.AddFault("/film", each.fault);
        EXPECT_FALSE(PlayToEnd(server.Url("/film"), {.timeoutSeconds = 0.5})) << each.name;
        EXPECT_EQ(events.back(), "LoadFailed") << each.name;
        EXPECT_EQ(NumberOf(picture) >= 0, each.showsPicture) << each.name;
    }
}

TEST_F(WebFilmTest, FilmPlaysAndSeeksAlthoughConnectionsBreak) {
    // Each connection closes after 20000 bytes. The client then requests the rest.
    server.AddFault("/film", {.cutAfter = 20000});
    EXPECT_TRUE(PlayToEnd(server.SecureUrl("/film")));
    ASSERT_TRUE(SeekToPicture(25));
    EXPECT_NEAR(NumberOf(picture), 25, 1);
}

TEST_F(WebFilmTest, ClosingAFilmDoesNotWaitForTheServer) {
    server.AddFault("/film", {.silent = true});
    Open(server.Url("/film"));
    server.WaitForRequests(1);

    const auto begin = std::chrono::steady_clock::now();
    film = nullptr;
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(1));
}

// --- Playlists

TEST_F(WebFilmTest, EveryKindOfPlaylistPlaysToItsEnd) {
    const std::string whole = TestFilm{}.Make();
    const std::string key = "0123456789abcdef", vector(16, '\1');
    Serve("/key", key);
    Serve("/encrypted.ts", EncryptAesCbc(whole, key, vector));

    // Divide the film between two of its packets, which have 188 bytes each.
    const size_t half = whole.size() / 188 / 2 * 188;
    const std::string firstSize = std::to_string(half), secondSize = std::to_string(whole.size() - half);

    const std::pair<const char*, std::string> cases[] = {
        {"one part", "#EXTINF:2,\n/film.ts"},
        {"a missing part, which is skipped", "#EXTINF:0.5,\n/missing.ts\n#EXTINF:2,\n/film.ts"},
        {"a part whose timestamps begin again",
         "#EXTINF:2,\n/film.ts\n#EXT-X-DISCONTINUITY\n#EXTINF:2,\n/film.ts"},
        {"an encrypted part",
         "#EXT-X-KEY:METHOD=AES-128,URI=\"/key\",IV=0x" + ToHex(vector) + "\n#EXTINF:2,\n/encrypted.ts"},
        {"two parts of the same file", "#EXT-X-BYTERANGE:" + firstSize + "@0\n#EXTINF:1,\n/film.ts\n" +
                                           "#EXT-X-BYTERANGE:" + secondSize + "@" + firstSize +
                                           "\n#EXTINF:1,\n/film.ts"},
    };
    for (const auto& [name, parts] : cases) {
        Serve("/list.m3u8", MakePlaylist(parts));
        EXPECT_TRUE(PlayToEnd(server.Url("/list.m3u8"))) << name;
        EXPECT_EQ(NumberOf(picture), LastPicture) << name;
    }
}

TEST_F(WebFilmTest, UnsafePlaylistIsRefused) {
    const std::string localFilm = TestFilm{}.Write("local.ts");
    const std::pair<const char*, std::string> cases[] = {
        {"40 MB, although the limit is 32 MB",
         MakePlaylist(std::string(40 << 20, '#') + "\n#EXTINF:2,\n/film.ts")},
        {"path of a local file", MakePlaylist("#EXTINF:2,\n" + localFilm)},
        {"address of a local file", MakePlaylist("#EXTINF:2,\nfile://" + localFilm)},
        {"ffconcat, a format that can join any files", "ffconcat version 1.0\nfile film.ts\n"},
        {"SDP, a format for streams that aren't sent over HTTP",
         "v=0\no=- 0 0 IN IP4 127.0.0.1\ns=x\nc=IN IP4 127.0.0.1\nt=0 0\nm=video 40404 RTP/AVP 96\n"
         "a=rtpmap:96 H264/90000\n"},
    };
    for (const auto& [name, text] : cases) {
        Serve("/list.m3u8", text);
        EXPECT_FALSE(PlayToEnd(server.Url("/list.m3u8"))) << name;
        EXPECT_FALSE(picture) << name;
    }
}

TEST_F(WebFilmTest, PlaylistPlaysLoopsAndSeeksInItsLargestPlayableSize) {
    Serve("/small.m3u8", MakePlaylist("#EXTINF:2,\n/film.ts"));

    // The large size is an MP4 file, whose header and film are listed as two byte ranges.
    const std::string large = TestFilm{.width = 128, .container = "mp4"}.Make();
    const size_t headerSize = large.find("moof") - 4;
    const std::string header = std::to_string(headerSize) + "@0",
                      rest = std::to_string(large.size() - headerSize) + "@" + std::to_string(headerSize);
    Serve("/large", large);
    Serve("/large.m3u8", MakePlaylist("#EXT-X-MAP:URI=\"/large\",BYTERANGE=\"" + header +
                                      "\"\n#EXT-X-BYTERANGE:" + rest + "\n#EXTINF:2,\n/large"));

    // The client refuses pictures of more than 4096 x 4096 pixels.
    Serve("/huge", TestFilm{.width = 4112, .height = 4112, .pictures = 1, .soundSeconds = 0}.Make());
    Serve("/huge.m3u8", MakePlaylist("#EXTINF:2,\n/huge"));
    Serve("/all.m3u8",
          "#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=90000\n/small.m3u8\n"
          "#EXT-X-STREAM-INF:BANDWIDTH=900000\n/large.m3u8\n"
          "#EXT-X-STREAM-INF:BANDWIDTH=9000000\n/huge.m3u8\n");

    for (const auto& [path, width] : {std::pair("/small.m3u8", 64), {"/all.m3u8", 128}}) {
        Open(server.Url(path));
        film->SetLoop(true);
        film->Play();
        for (int round = 0; round < 2; ++round) {
            ASSERT_TRUE(RunUntil([&] { return NumberOf(picture) >= 40; })) << path;
            ASSERT_TRUE(RunUntil([&] { return NumberOf(picture) < 10; })) << path;
        }
        EXPECT_EQ(film->Width(), width) << path;

        ASSERT_TRUE(SeekToPicture(25)) << path;
        EXPECT_NEAR(NumberOf(picture), 25, 2) << path;
    }
}

/// The server offers a film of 12 seconds in two widths, 64 and 256 pixels. The larger pictures arrive no
/// faster than they are played, so that the client falls behind.
class SlowConnectionTest : public WebFilmTest {
protected:
    enum Kind { WholeFilm, LiveStream };

    /// Plays a playlist with both sizes, each in six parts of 2 seconds.
    void PlayBothSizes(Kind kind) {
        // A list without this tag is a live stream.
        const std::string end = kind == LiveStream ? "" : "#EXT-X-ENDLIST\n";
        std::string all = "#EXTM3U\n";
        for (const int width : {64, 256}) {
            const std::string name = std::to_string(width);
            std::string list = "#EXTM3U\n#EXT-X-TARGETDURATION:2\n";
            for (int part = 0; part < 6; ++part) {
                const std::string path = "/" + name + "/" + std::to_string(part);
                const std::string bytes = TestFilm{.width = width, .firstTimestamp = 2 * part}.Make();
                Serve(path, bytes);
                if (width > 64) server.AddFault(path, {.speed = bytes.size() / 2});
                list += "#EXTINF:2,\n" + path + "\n";
            }
            Serve("/" + name + ".m3u8", list + end);
            all += "#EXT-X-STREAM-INF:BANDWIDTH=90000\n/" + name + ".m3u8\n";
        }
        Serve("/all.m3u8", all);
        // Look for the film's tracks only in the first bytes, because they arrive slowly.
        Open(server.Url("/all.m3u8"), {.probeSize = 10'000});
        film->Play();
    }
};

TEST_F(SlowConnectionTest, FilmGoesOnWithSmallerPicturesIfLargeOnesArriveTooSlowly) {
    PlayBothSizes(WholeFilm);
    ASSERT_TRUE(RunUntilEvent("FirstPicture"));
    EXPECT_EQ(film->Width(), 256);

    // The size changes somewhere in the middle of the film, which takes 12 seconds.
    ASSERT_TRUE(RunUntilEvent("SizeChanged"));
    EXPECT_GT(film->Position(), 0.4);
    EXPECT_LT(film->Position(), 10);

    ASSERT_TRUE(RunUntilOver());
    EXPECT_TRUE(film->Finished());
    EXPECT_EQ(film->Width(), 64);
    EXPECT_EQ(NumberOf(picture), LastPicture);
    EXPECT_NEAR(film->Position(), 12, 0.2);
}

TEST_F(SlowConnectionTest, LiveStreamGoesOnAtTheBeginningOfAPartWithSmallerPictures) {
    PlayBothSizes(LiveStream);
    ASSERT_TRUE(RunUntilEvent("StartedBuffering"));
    const double position = film->Position();

    ASSERT_TRUE(RunUntilEvent("SizeChanged"));
    EXPECT_TRUE(std::isinf(film->Duration()));
    // Each part begins with picture 0.
    EXPECT_LT(NumberOf(picture), 5);
    // The user's time in the stream doesn't go back.
    EXPECT_GE(film->Position(), position);
}

// --- Checks of addresses

TEST_F(WebFilmTest, FilmPlaysOnlyIfAllAddressesThatItLeadsToAreAllowed) {
    outside::LocalServer other;
    other.Route("GET", "/film.ts", [film = TestFilm{}.Make()](const outside::Request&, outside::Reply reply) {
        reply.Send(film);
    });
    other.Start();
    const auto redirect = [&](const std::string& path, const std::string& to) {
        server.Route("GET", path,
                     [to](const outside::Request&, outside::Reply reply) { reply.Redirect(to); });
    };

    // These stay on the first server.
    redirect("/near", "/film");
    Serve("/near.m3u8", MakePlaylist("#EXTINF:2,\n/film.ts"));
    // These lead to the other server: a redirect, a playlist, and a playlist with a redirect.
    redirect("/far", other.Url("/film.ts"));
    Serve("/far.m3u8", MakePlaylist("#EXTINF:2,\n" + other.Url("/film.ts")));
    redirect("/far.ts", other.Url("/film.ts"));
    Serve("/redirected.m3u8", MakePlaylist("#EXTINF:2,\n/far.ts"));

    const AddressCheck isOnFirstServer = [first = server.Url("/")](const std::string& address) {
        return address.starts_with(first);
    };
    const FilmOptions onlyFirstServer{.allows = isOnFirstServer};
    for (const char* path : {"/film", "/near", "/near.m3u8"})
        EXPECT_TRUE(PlayToEnd(server.Url(path), onlyFirstServer)) << path;
    for (const char* path : {"/far", "/far.m3u8", "/redirected.m3u8"})
        EXPECT_FALSE(PlayToEnd(server.Url(path), onlyFirstServer)) << path;
    EXPECT_FALSE(PlayToEnd(other.Url("/film.ts"), onlyFirstServer));
    EXPECT_TRUE(other.Requests().empty());

    // Without this limit, the same addresses play.
    for (const char* path : {"/far", "/far.m3u8", "/redirected.m3u8"})
        EXPECT_TRUE(PlayToEnd(server.Url(path))) << path;
}

}  // namespace engine::test
