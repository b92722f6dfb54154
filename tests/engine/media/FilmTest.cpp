#include "engine/media/Film.h"

#include <filesystem>
#include <numeric>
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

    /// Opens a film with its sound. It doesn't play yet. Clears `picture` and `events`.
    void Open(const std::string& address, const FilmOptions& options = {}) {
        picture = nullptr;
        events.clear();
        film = Film::Open(address, options);
        film->onEvent = [this](FilmEvent event) { events.emplace_back(NameOf(event)); };
        audio::Play(film->CreateSoundStream());
    }
    /// Advances the film by a fiftieth of a second, and gives its threads a moment of real time.
    void RunFrame() {
        app.RunFrame(0.02);
        Film::UpdateAll(0.02);
        if (film) film->UpdateTexture(picture);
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

    std::shared_ptr<Film> film;
    /// What the film shows; null until its first picture.
    Asset<Texture> picture;
    /// The names of the film's events so far.
    Lines events;
};

// --- Playing

TEST_F(FilmTest, AllPicturesAreShownUprightInOrderAndInStepWithTheSound) {
    // Use a width that isn't a multiple of 16, so that the last group of pixels in a row is incomplete.
    Open(TestFilm{.width = 70, .height = 50}.Write("whole.ts"));
    audio::BeginOutputRecording();
    film->Play();
    std::vector<int> shown;
    size_t frames = 0, framesToHalf = 0;
    ASSERT_TRUE(RunUntil([&] {
        ++frames;
        // The number is negative before the first picture, and for a picture that is upside down.
        const int number = NumberOf(picture);
        if (number >= 0 && (shown.empty() || shown.back() != number)) shown.push_back(number);
        if (number >= 25 && framesToHalf == 0) framesToHalf = frames;
        return film->Finished();
    }));
    const Asset<AudioClip> heard = audio::EndOutputRecording();

    std::vector<int> all(50);
    std::iota(all.begin(), all.end(), 0);
    EXPECT_EQ(shown, all);
    EXPECT_EQ(events, (Lines{"Ready", "Started", "FirstPicture", "Finished"}));
    EXPECT_NEAR(film->Position(), 2, 0.1);

    // The tone changes from the left to the right with picture 25. Find the first loud sample on the right.
    size_t right = 0;
    while (right < heard->Frames() && std::abs(heard->Samples()[right * 2 + 1]) < 0.2f) ++right;
    constexpr double FrameSeconds = 0.02;
    EXPECT_NEAR(static_cast<double>(right) / heard->Rate(), static_cast<double>(framesToHalf) * FrameSeconds,
                0.06);
}

TEST_F(FilmTest, FilmPlaysToItsEndWhateverItContains) {
    const struct {
        const char* name;
        TestFilm made;
        int width;
        Lines events;
    } cases[] = {
        {"pictures that become twice as wide",
         {.growsAt = 25},
         128,
         {"Ready", "Started", "FirstPicture", "SizeChanged", "Finished"}},
        {"no sound", {.seconds = 0}, 64, {"Ready", "Started", "FirstPicture", "Finished"}},
        {"no pictures", {.pictures = 0}, 0, {"Ready", "Started", "Finished"}},
        {"sound for the first half only",
         {.seconds = 1},
         64,
         {"Ready", "Started", "FirstPicture", "Finished"}},
    };
    for (const auto& each : cases) {
        Open(each.made.Write("kind.ts"));
        film->Play();
        ASSERT_TRUE(RunUntilOver()) << each.name;
        EXPECT_EQ(events, each.events) << each.name;
        EXPECT_NEAR(film->Position(), 2, 0.1) << each.name;
        EXPECT_EQ(film->HasVideo(), each.made.pictures > 0) << each.name;
        EXPECT_EQ(film->HasSound(), each.made.seconds > 0) << each.name;
        EXPECT_EQ(film->Width(), each.width) << each.name;
    }
}

TEST_F(FilmTest, VideoOfACameraHeldSidewaysIsShownUpright) {
    Open(TestFilm{.pictures = 5, .seconds = 0, .sideways = true, .container = "mp4"}.Write("sideways"));
    ASSERT_TRUE(RunUntilEvent("FirstPicture"));
    // The file's pictures are 64 x 48 pixels.
    EXPECT_EQ(film->Width(), 48);
    EXPECT_EQ(picture->Height(), 64);
    // The white quarter, which is at the top in the file, is now at the right.
    EXPECT_GT(picture->GetPixel(46, 32).r, 0.9f);
    EXPECT_LT(picture->GetPixel(2, 32).r, 0.5f);
}

TEST_F(FilmTest, JoinedRecordingsPlayWithoutAPauseBetweenThem) {
    // The timestamps jump from 2 to 5000 seconds where the second recording begins.
    const std::string path = TestFilm{}.Write("joined.ts");
    files::Write(path, files::Read(path) + TestFilm{.begins = 5000}.Make());
    Open(path);
    film->Play();
    int frames = 0;
    ASSERT_TRUE(RunUntil([&] {
        if (film->Ready()) ++frames;
        return film->Finished();
    }));
    // 4 seconds at 50 frames a second
    EXPECT_NEAR(frames, 200, 20);
    EXPECT_EQ(NumberOf(picture), 49);
}

TEST_F(FilmTest, UserDataInTheVideoIsPassedOn) {
    Open(TestFilm{}.Write("texts.ts"));
    Lines texts;
    film->onText = [&](const std::string& text) { texts.push_back(text); };
    film->Play();
    ASSERT_TRUE(RunUntilOver());
    // The encoder x264 writes its name into the video.
    ASSERT_FALSE(texts.empty());
    EXPECT_NE(texts[0].find("x264"), std::string::npos);
}

TEST(SlowFrames, EachSlowFrameShowsANewPicture) {
    Settings::Get().headless = true;
    Application app;
    const auto film = Film::Open(TestFilm{}.Write("slow.ts"));
    film->Play();

    // A frame counts as a third of a second at most, so the film of 2 seconds lasts for six frames. The first
    // frame may come before the film has loaded.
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

// --- Seeking

TEST_F(FilmTest, SeekShowsThePictureOfThatTimeInEveryFormat) {
    for (const char* container : {"mpegts", "matroska", "mp4", "flv"}) {
        Open(TestFilm{.pictures = 70, .seconds = 0, .container = container}.Write("seek"));
        ASSERT_TRUE(RunUntilEvent("FirstPicture")) << container;
        for (const int number : {33, 7, 60, 0, 19, 20, 69}) {
            // Each picture lasts 0.04 seconds. Seek to a moment within that time.
            film->Seek(number * 0.04 + 0.01);
            ASSERT_TRUE(RunUntilEvent("FinishedSeeking")) << container << number;
            EXPECT_EQ(NumberOf(picture), number) << container;
            EXPECT_NEAR(film->Position(), number * 0.04 + 0.01, 0.011);
            events.clear();
        }

        // An inexact seek shows a keyframe. Every 20th picture is one.
        film->Seek(1.4, /*exact=*/false);
        ASSERT_TRUE(RunUntilEvent("FinishedSeeking")) << container;
        EXPECT_EQ(NumberOf(picture) % 20, 0) << container;

        // Beyond its end, the film keeps its last picture. Then it plays from the beginning.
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
    Open(TestFilm{.pictures = 25, .seconds = 1}.Write("loop.ts"));
    film->SetLoop(true);
    film->Play();
    ASSERT_TRUE(RunUntilEvent("FirstPicture"));

    // Each frame shows the same picture as the one before, or the next one. After the last picture comes the
    // first.
    int rounds = 0, frames = 0, before = 0;
    ASSERT_TRUE(RunUntil([&] {
        ++frames;
        const int number = NumberOf(picture);
        if (number < before) ++rounds;
        EXPECT_LE((number - before + 25) % 25, 1) << before << " " << number;
        before = number;
        return rounds == 3;
    }));
    // 3 seconds at 50 frames a second
    EXPECT_NEAR(frames, 150, 10);
    EXPECT_LT(film->Position(), 0.2);

    // The film now finishes, although its beginning may have been read again already.
    film->SetLoop(false);
    EXPECT_TRUE(RunUntilOver());
    EXPECT_TRUE(film->Finished());
}

TEST_F(FilmTest, LoopingFilmStartsAgainAfterASeekToItsEnd) {
    const struct {
        const char* name;
        TestFilm made;
    } cases[] = {{"pictures only", {.pictures = 25, .seconds = 0}},
                 {"sound only", {.pictures = 0, .seconds = 1}}};
    for (const auto& each : cases) {
        Open(each.made.Write("round.ts"));
        film->SetLoop(true);
        film->Play();
        ASSERT_TRUE(RunUntil([&] { return film->Ready(); })) << each.name;
        for (int i = 0; i < 10; ++i) {
            film->Seek(100);
            ASSERT_TRUE(RunUntil([&] { return film->Finished() || film->Position() < 0.5; })) << each.name;
            ASSERT_FALSE(film->Finished()) << each.name;
        }
    }
}

// --- Unsuitable files

TEST_F(FilmTest, DamagedFilePlaysAsFarAsItCanBeRead) {
    const std::string whole = TestFilm{.container = "matroska"}.Make();
    std::string holes = whole;
    for (size_t i = whole.size() / 3; i < whole.size(); i += 37) holes[i] = 'x';
    const std::string path = testing::TempDir() + "ostrel-damaged";
    const struct {
        const char* name;
        std::string bytes;
        /// Whether the beginning can be played. The last picture then stays.
        bool starts;
    } cases[] = {{"empty", "", false},
                 {"text", std::string(5000, 'a'), false},
                 {"only half of the header", whole.substr(0, 200), false},
                 {"cut off after a third", whole.substr(0, whole.size() / 3), true},
                 {"wrong bytes after a third", holes, true}};
    for (const auto& each : cases) {
        files::Write(path, each.bytes);
        Open(path);
        film->Play();
        ASSERT_TRUE(RunUntilOver()) << each.name;
        if (each.starts) {
            EXPECT_GE(NumberOf(picture), 0) << each.name;
            EXPECT_NE(events, Lines{"LoadFailed"}) << each.name;
        } else {
            EXPECT_LT(NumberOf(picture), 0) << each.name;
            EXPECT_EQ(events, Lines{"LoadFailed"}) << each.name;
        }
    }
}

TEST_F(FilmTest, AddressWithoutAFilmFailsToLoad) {
    const std::string folder = testing::TempDir();
    const std::pair<const char*, std::string> cases[] = {{"missing file", folder + "ostrel-nowhere"},
                                                         {"folder", folder},
                                                         {"unsupported protocol", "rtsp://127.0.0.1/x"}};
    for (const auto& [name, address] : cases) {
        Open(address);
        ASSERT_TRUE(RunUntilOver()) << name;
        EXPECT_EQ(events, Lines{"LoadFailed"}) << name;
    }
}

TEST_F(FilmTest, PicturesThatWouldNeedTooMuchMemoryAreRefused) {
    // The limit is 4096 x 4096 pixels.
    Open(TestFilm{.width = 4200, .height = 4200, .pictures = 1, .seconds = 0}.Write("huge.ts"));
    ASSERT_TRUE(RunUntilOver());
    EXPECT_EQ(events, Lines{"DecodingFailed"});
}

TEST_F(FilmTest, FilmFinishesWhereItsPicturesBecomeTooLarge) {
    // The last video frame is 4800 pixels wide, which is too large. The two before it may be dropped as well.
    Open(TestFilm{.width = 2400, .height = 4000, .pictures = 4, .growsAt = 3}.Write("grown.ts"));
    film->Play();
    ASSERT_TRUE(RunUntilOver());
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
    const std::string authority = std::exchange(Settings::Get().authority, "");
    Open(server.SecureUrl("/film"));
    ASSERT_TRUE(RunUntilOver());
    EXPECT_EQ(events, Lines{"LoadFailed"});

    Settings::Get().authority = authority;
    Open(server.SecureUrl("/film"));
    film->Play();
    ASSERT_TRUE(RunUntilOver());
    EXPECT_EQ(events, (Lines{"Ready", "Started", "FirstPicture", "Finished"}));

    // Picture 25 begins at 1 second.
    film->Seek(1.01);
    ASSERT_TRUE(RunUntilEvent("FinishedSeeking"));
    EXPECT_NEAR(NumberOf(picture), 25, 1);
}

TEST_F(WebFilmTest, StreamWhoseTimestampsBeginAgainPlaysOn) {
    for (const double soundSeconds : {2, 0}) {
        // The server sends the same film three times in one answer, without its length.
        server.Route(
            "GET", "/live",
            [film = TestFilm{.seconds = soundSeconds}.Make()](const outside::Request&, outside::Reply reply) {
                for (int i = 0; i < 3; ++i) reply.Write(film);
                reply.End();
            });
        Open(server.Url("/live"));
        film->Play();
        int frames = 0;
        ASSERT_TRUE(RunUntil([&] {
            if (film->Ready()) ++frames;
            return film->Finished();
        })) << soundSeconds;
        EXPECT_TRUE(std::isinf(film->Duration()));
        // 6 seconds at 50 frames a second
        EXPECT_NEAR(film->Position(), 6, 0.3);
        EXPECT_NEAR(frames, 300, 30);
    }
}

// --- Servers that fail

TEST_F(WebFilmTest, FilmFailsWhenTheServerDoesNotAnswerInTime) {
    const struct {
        const char* name;
        outside::Fault fault;
        /// Whether enough arrives to show the first picture.
        bool starts;
    } cases[] = {{"no answer", {.silent = true}, false},
                 {"error 404", {.status = 404}, false},
                 {"connection closed at once", {.cutAfter = 0}, false},
                 {"nothing more after 20000 bytes", {.stallAfter = 20000}, true}};
    for (const auto& each : cases) {
        server.ClearFaults();
        server.AddFault("/film", each.fault);
        Open(server.Url("/film"), {.timeout = 0.5});
        film->Play();
        ASSERT_TRUE(RunUntilOver()) << each.name;
        EXPECT_EQ(events.back(), "LoadFailed") << each.name;
        EXPECT_EQ(NumberOf(picture) >= 0, each.starts) << each.name;
    }
}

TEST_F(WebFilmTest, FilmPlaysToItsEndAlthoughConnectionsBreak) {
    // Each connection closes after 20000 bytes. The client then requests the rest.
    server.AddFault("/film", {.cutAfter = 20000});
    Open(server.Url("/film"));
    film->Play();
    ASSERT_TRUE(RunUntilOver());
    EXPECT_TRUE(film->Finished());
}

TEST_F(WebFilmTest, ClosingAFilmDoesNotWaitForTheServer) {
    server.AddFault("/film", {.silent = true});
    Open(server.Url("/film"));
    for (int i = 0; i < 20; ++i) RunFrame();

    const auto begin = std::chrono::steady_clock::now();
    film = nullptr;
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::milliseconds(50));
}

// --- Playlists

TEST_F(WebFilmTest, PlaylistPlaysToItsLastPicture) {
    const std::string whole = TestFilm{}.Make();
    const std::string key = "0123456789abcdef", vector(16, '\1');
    Serve("/key", key);
    Serve("/locked.ts", EncryptAesCbc(whole, key, vector));

    // The film consists of packets. Divide it between two of them.
    constexpr size_t PacketSize = 188;
    const size_t middle = whole.size() / PacketSize / 2 * PacketSize;
    const std::string half = std::to_string(middle), rest = std::to_string(whole.size() - middle);

    const std::pair<const char*, std::string> cases[] = {
        {"one part", "#EXTINF:2,\n/film.ts"},
        {"a missing part, which is skipped", "#EXTINF:0.5,\n/missing.ts\n#EXTINF:2,\n/film.ts"},
        {"a part whose timestamps begin again",
         "#EXTINF:2,\n/film.ts\n#EXT-X-DISCONTINUITY\n#EXTINF:2,\n/film.ts"},
        {"an encrypted part",
         "#EXT-X-KEY:METHOD=AES-128,URI=\"/key\",IV=0x" + ToHex(vector) + "\n#EXTINF:2,\n/locked.ts"},
        {"two parts of the same file", "#EXT-X-BYTERANGE:" + half + "@0\n#EXTINF:1,\n/film.ts\n" +
                                           "#EXT-X-BYTERANGE:" + rest + "@" + half +
                                           "\n#EXTINF:1,\n/film.ts"},
    };
    for (const auto& [name, parts] : cases) {
        Serve("/list.m3u8", MakePlaylist(parts));
        Open(server.Url("/list.m3u8"));
        film->Play();
        ASSERT_TRUE(RunUntilOver()) << name;
        EXPECT_TRUE(film->Finished()) << name;
        EXPECT_EQ(NumberOf(picture), 49) << name;
    }
}

TEST_F(WebFilmTest, PlaylistThatIsTooLongOrLeadsAwayFromTheWebIsRefused) {
    // A film among the user's own files, which a playlist from the web must not open.
    const std::string secret = TestFilm{}.Write("secret.ts");
    const std::pair<const char*, std::string> cases[] = {
        // The client reads 32 MB at most.
        {"40 MB of comments", MakePlaylist(std::string(40 << 20, '#') + "\n#EXTINF:2,\n/film.ts")},
        {"path of a local file", MakePlaylist("#EXTINF:2,\n" + secret)},
        {"address of a local file", MakePlaylist("#EXTINF:2,\nfile://" + secret)},
        {"list of files to join", "ffconcat version 1.0\nfile film.ts\n"},
        {"description of a stream that isn't sent over HTTP",
         "v=0\no=- 0 0 IN IP4 127.0.0.1\ns=x\nc=IN IP4 127.0.0.1\nt=0 0\nm=video 40404 RTP/AVP 96\n"
         "a=rtpmap:96 H264/90000\n"},
    };
    for (const auto& [name, text] : cases) {
        Serve("/list.m3u8", text);
        Open(server.Url("/list.m3u8"));
        film->Play();
        ASSERT_TRUE(RunUntilOver()) << name;
        EXPECT_FALSE(film->Finished()) << name;
        EXPECT_EQ(NumberOf(picture), -1) << name;  // there is none
    }
}

TEST_F(WebFilmTest, PlaylistShowsItsLargestPlayableSizeAndCanLoopAndBeSought) {
    Serve("/small.m3u8", MakePlaylist("#EXTINF:2,\n/film.ts"));

    // A larger size in an MP4 file, in which the header and the film are two byte ranges.
    const std::string large = TestFilm{.width = 128, .container = "mp4"}.Make();
    const size_t headerSize = large.find("moof") - 4;
    const std::string header = std::to_string(headerSize) + "@0",
                      rest = std::to_string(large.size() - headerSize) + "@" + std::to_string(headerSize);
    Serve("/large", large);
    Serve("/large.m3u8", MakePlaylist("#EXT-X-MAP:URI=\"/large\",BYTERANGE=\"" + header +
                                      "\"\n#EXT-X-BYTERANGE:" + rest + "\n#EXTINF:2,\n/large"));

    // A third size, which is too large to be played.
    Serve("/huge", TestFilm{.width = 4112, .height = 4112, .pictures = 1, .seconds = 0}.Make());
    Serve("/huge.m3u8", MakePlaylist("#EXTINF:2,\n/huge"));
    Serve("/all.m3u8",
          "#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=90000\n/small.m3u8\n"
          "#EXT-X-STREAM-INF:BANDWIDTH=900000\n/large.m3u8\n"
          "#EXT-X-STREAM-INF:BANDWIDTH=9000000\n/huge.m3u8\n");

    for (const auto& [path, width] : {std::pair("/small.m3u8", 64), {"/all.m3u8", 128}}) {
        Open(server.Url(path));
        film->SetLoop(true);
        film->Play();
        // Two rounds. Allow a difference of a few frames, because a busy machine skips some.
        for (const int number : {40, 5, 40, 5})
            ASSERT_TRUE(RunUntil([&] { return std::abs(NumberOf(picture) - number) < 5; })) << path << number;
        EXPECT_EQ(film->Width(), width) << path;

        // Picture 25 begins at 1 second.
        film->Seek(1.01);
        ASSERT_TRUE(RunUntilEvent("FinishedSeeking")) << path;
        EXPECT_NEAR(NumberOf(picture), 25, 2) << path;
    }
}

/// The server offers the same film in two sizes, with the widths 64 and 256. The larger size arrives no
/// faster than it's played, so that the client falls behind.
class SlowConnectionTest : public WebFilmTest {
protected:
    /// Opens a playlist with both sizes, each in six parts of 2 seconds. `end`: the last line of the lists.
    /// Without the tag for the end, the film is a live stream.
    void OpenBothSizes(const std::string& end) {
        std::string all = "#EXTM3U\n";
        for (const int width : {64, 256}) {
            const std::string name = std::to_string(width);
            std::string list = "#EXTM3U\n#EXT-X-TARGETDURATION:2\n";
            for (int part = 0; part < Parts; ++part) {
                const std::string path = "/" + name + "/" + std::to_string(part);
                const std::string bytes = TestFilm{.width = width, .begins = 2 * part}.Make();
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
    }

    static constexpr int Parts = 6;
};

TEST_F(SlowConnectionTest, FilmGoesOnWithSmallerPicturesFromTheSamePosition) {
    OpenBothSizes("#EXT-X-ENDLIST\n");
    film->Play();
    ASSERT_TRUE(RunUntilEvent("FirstPicture"));
    EXPECT_EQ(film->Width(), 256);

    // The change comes while the film plays, neither at its beginning nor at its end.
    ASSERT_TRUE(RunUntilEvent("SizeChanged"));
    const double position = film->Position();
    EXPECT_GT(position, 0.4);
    EXPECT_LT(position, 10);

    ASSERT_TRUE(RunUntilOver());
    EXPECT_TRUE(film->Finished());
    EXPECT_EQ(film->Width(), 64);
    EXPECT_EQ(NumberOf(picture), 49);
    EXPECT_NEAR(film->Position(), 2 * Parts, 0.2);
}

TEST_F(SlowConnectionTest, LiveStreamGoesOnWithTheFirstSmallerPictureThatArrives) {
    OpenBothSizes("");
    film->Play();
    ASSERT_TRUE(RunUntilEvent("StartedBuffering"));
    const double position = film->Position();

    ASSERT_TRUE(RunUntilEvent("SizeChanged"));
    EXPECT_TRUE(std::isinf(film->Duration()));
    // Each part begins with picture 0. The client doesn't wait for the picture at which it has stopped.
    EXPECT_LT(NumberOf(picture), 5);
    // But the position doesn't go back.
    EXPECT_GE(film->Position(), position);
}

// --- Checks of addresses

TEST_F(WebFilmTest, FilmPlaysOnlyIfAllAddressesThatItLeadsToAreAllowed) {
    // A second server has a film as well.
    outside::LocalServer other;
    other.Route("GET", "/film.ts", [film = TestFilm{}.Make()](const outside::Request&, outside::Reply reply) {
        reply.Send(film);
    });
    other.Start();
    const auto redirect = [&](const std::string& path, const std::string& to) {
        server.Route("GET", path,
                     [to](const outside::Request&, outside::Reply reply) { reply.Redirect(to); });
    };
    // These lead to the film of the first server.
    redirect("/near", "/film");
    Serve("/near.m3u8", MakePlaylist("#EXTINF:2,\n/film.ts"));
    // These lead to the second server: a redirect, a playlist, and a playlist with a redirect.
    redirect("/far", other.Url("/film.ts"));
    Serve("/far.m3u8", MakePlaylist("#EXTINF:2,\n" + other.Url("/film.ts")));
    redirect("/far.ts", other.Url("/film.ts"));
    Serve("/bent.m3u8", MakePlaylist("#EXTINF:2,\n/far.ts"));

    // Plays the film until it's over. Returns false if it has failed.
    const auto playToEnd = [&](const std::string& address, const AddressCheck& check) {
        Open(address, {.allows = check});
        film->Play();
        EXPECT_TRUE(RunUntilOver()) << address;
        return film->Finished();
    };

    // Only the first server is allowed. The second one must not even get a request.
    const AddressCheck onlyFirst = [home = server.Url("/")](const std::string& address) {
        return address.starts_with(home);
    };
    for (const char* path : {"/film", "/near", "/near.m3u8"})
        EXPECT_TRUE(playToEnd(server.Url(path), onlyFirst)) << path;
    for (const char* path : {"/far", "/far.m3u8", "/bent.m3u8"})
        EXPECT_FALSE(playToEnd(server.Url(path), onlyFirst)) << path;
    EXPECT_FALSE(playToEnd(other.Url("/film.ts"), onlyFirst));
    EXPECT_TRUE(other.Requests().empty());

    // Without a check, the same addresses play.
    for (const char* path : {"/far", "/far.m3u8", "/bent.m3u8"})
        EXPECT_TRUE(playToEnd(server.Url(path), {})) << path;
}

}  // namespace engine::test
