// The cloud media player's SDK.

#include <cmath>
#include <map>

#include "engine/audio/AudioSource.h"
#include "engine/base/Log.h"
#include "engine/device/Java.h"
#include "engine/media/Film.h"
#include "engine/scene/MainThreadQueue.h"
#include "outside/sdk/Classes.h"
#include "outside/sdk/SdkThread.h"

namespace outside {

namespace {

using engine::Film;
using engine::FilmEvent;
using engine::JavaArguments;
using engine::JavaObject;
using engine::JavaValue;

enum State : int32_t {
    Idle,
    Initialized,
    Preparing,
    Prepared,
    Started,
    Paused,
    Completed,
    Stopped,
    Error,
    End
};

enum Info : int32_t {
    IsPrepared = 200,
    HasCompleted = 300,
    SizeChanged = 400,
    PicturesStarted = 402,
    SoundStarted = 403,
    BufferingStarted = 500,
    BufferingEnded = 501,
    SeekComplete = 600,
    StateChanged = 700
};

/// As Android's own player has them.
constexpr int32_t CantRead = -1004, Malformed = -1007;

/// Starts by itself once it is prepared. Used on the main thread; listeners are called on the SDK's.
class CloudPlayer : public std::enable_shared_from_this<CloudPlayer> {
public:
    ~CloudPlayer() { Close(); }

    /// One player as Java sees it.
    static JavaObject AsJava(const std::shared_ptr<CloudPlayer>& player);

    void SetListener(const char* method, const JavaObject& listener) { m_listeners[method] = listener; }
    void SetOption(const std::string& key, int64_t value) { m_options[key] = value; }
    void SetDataSource(const std::string& address) {
        m_address = address;
        Reach(Initialized);
    }
    int32_t Prepare() {
        Close();
        m_film = Film::Open(m_address, {.pictures = Option("vn", 0) == 0,
                                        .start = static_cast<double>(Option("seek-at-start", 0)) / 1000,
                                        .probeSize = Option("max-probe-size", 0)});
        m_film->onEvent = [this](FilmEvent event) { Hear(event); };
        m_film->onText = [this](const std::string& text) { Tell("onSEI", text); };
        m_film->SetLoop(m_loops);
        m_film->SetVolume(m_volume);
        Turn();
        engine::audio::Play(m_film->Sound());
        m_rendered = false;
        Reach(Preparing);
        return 0;
    }

    void Start() {
        if (m_state != Prepared && m_state != Paused && m_state != Completed) return;
        m_film->Play();
        Reach(Started);
    }
    void Pause() {
        if (m_state != Prepared && m_state != Started) return;
        m_film->Pause();
        Reach(Paused);
    }
    void Stop() {
        Close();
        Reach(Stopped);
    }
    /// Nothing more is reported.
    void Release() {
        m_listeners.clear();
        Close();
        m_picture = nullptr;
        m_state = End;
    }
    void Seek(int64_t milliseconds) {
        if (m_state < Prepared || m_state > Completed || Duration() == 0) return;
        // Its name notwithstanding.
        const bool exact = Option("enable-accurate-seek", 1) == 0;
        m_film->Seek(static_cast<double>(milliseconds) / 1000, exact);
        if (m_state == Completed) Start();
    }

    void SetVolume(float volume) {
        m_volume = volume;
        if (m_film) m_film->SetVolume(volume);
    }
    void SetLooping(bool loops) {
        m_loops = loops;
        if (m_film) m_film->SetLoop(loops);
    }
    void SetYaw(float yaw) {
        m_yaw = yaw;
        Turn();
    }
    void PlaceSound(bool places) {
        m_places = places;
        Turn();
    }

    int32_t GetState() const { return m_state; }
    bool Loops() const { return m_loops; }
    /// 0 for a live stream.
    int64_t Duration() const {
        const bool known = m_film && m_film->Ready() && !std::isinf(m_film->Duration());
        return known ? std::llround(m_film->Duration() * 1000) : 0;
    }
    int64_t Position() const { return m_film ? std::llround(m_film->Position() * 1000) : 0; }
    int32_t Width() const { return m_film ? m_film->Width() : 0; }
    int32_t Height() const { return m_film ? m_film->Height() : 0; }

    // --- On the render thread

    void UpdateTexture() {
        if (m_film && m_film->Show(m_picture)) m_texture = static_cast<int32_t>(m_picture->Native());
    }
    int32_t Texture() const { return m_texture; }
    void DestroySurface() {
        m_picture = nullptr;
        m_texture = 0;
    }

private:
    /// The film may be in the middle of telling something.
    void Close() {
        if (m_film) m_film->onEvent = nullptr;
        m_film = nullptr;
    }
    int64_t Option(const std::string& key, int64_t usual) const {
        const auto found = m_options.find(key);
        return found == m_options.end() ? usual : found->second;
    }
    /// To where the screen is, seen from the listener; up and down make no difference.
    void Turn() {
        if (m_film) m_film->SetYaw(m_places ? m_yaw : 0);
    }
    void Reach(State state) {
        if (std::exchange(m_state, state) != state) Report(StateChanged);
    }
    void Report(Info info) { Tell("onInfo", int32_t{info}, int32_t{0}); }
    template <typename... Args>
    void Tell(const char* method, const Args&... arguments) {
        const JavaObject& listener = m_listeners[method];
        if (!listener) return;
        OnSdkThread([player = shared_from_this(), listener, method, arguments...]() mutable {
            engine::Guarded("Cloud player", [&] { listener.Call(method, AsJava(player), arguments...); });
            // Films end on the main thread.
            engine::EndOnMainThread(std::move(player));
        });
    }
    void Fail(int32_t what) {
        Reach(Error);
        Tell("onError", what, int32_t{0});
    }
    void Hear(FilmEvent event);
    void StartSoon();

    std::map<std::string, JavaObject> m_listeners;
    std::map<std::string, int64_t> m_options;
    std::string m_address;
    std::shared_ptr<Film> m_film;
    engine::Asset<engine::Texture> m_picture;
    int32_t m_texture = 0;
    State m_state = Idle;
    float m_volume = 1, m_yaw = 0;
    bool m_loops = false, m_places = false, m_rendered = false;
};

void CloudPlayer::Hear(FilmEvent event) {
    switch (event) {
        case FilmEvent::Ready:
            m_state = Prepared;
            Report(IsPrepared);
            Report(StateChanged);
            return StartSoon();
        case FilmEvent::Started:
            if (std::exchange(m_rendered, true)) return;
            if (m_film->HasPictures()) {
                Report(SizeChanged);
                Report(PicturesStarted);
            }
            if (m_film->HasSound()) Report(SoundStarted);
            return;
        case FilmEvent::FirstPicture:
            return;
        case FilmEvent::SizeChanged:
            return Report(SizeChanged);
        case FilmEvent::StartedBuffering:
            return Report(BufferingStarted);
        case FilmEvent::FinishedBuffering:
            return Report(BufferingEnded);
        case FilmEvent::Sought:
            return Report(SeekComplete);
        case FilmEvent::Finished:
            Reach(Completed);
            return Report(HasCompleted);
        case FilmEvent::LoadFailed:
            return Fail(CantRead);
        case FilmEvent::DecodingFailed:
            return Fail(Malformed);
    }
}

/// Late enough for whoever wants to pause it before anything is heard.
void CloudPlayer::StartSoon() {
    constexpr double Moment = 0.05;
    engine::MainThreadQueue::Get().Queue(
        [self = weak_from_this()] {
            const auto player = self.lock();
            if (player && player->m_state == Prepared) player->Start();
        },
        Moment);
}

JavaObject CloudPlayer::AsJava(const std::shared_ptr<CloudPlayer>& player) {
    const auto act = [player](auto action) -> JavaObject::Method {
        return [player, action](const JavaArguments& with) {
            action(*player, with);
            return JavaValue();
        };
    };
    const auto tell = [player](auto get) -> JavaObject::Method {
        return [player, get](const JavaArguments&) { return JavaValue(get(*player)); };
    };
    using Self = CloudPlayer;
    using With = JavaArguments;
    const auto listen = [act](const char* method) {
        return act([method](Self& s, const With& w) { s.SetListener(method, w.At<JavaObject>(0)); });
    };
    return JavaObject(
        "com.telvo.cloud.media.player.TLCloudMediaPlayer",
        {{"setOnInfoListener", listen("onInfo")},
         {"setOnErrorListener", listen("onError")},
         {"setOnSEIListener", listen("onSEI")},
         {"setOption",
          act([](Self& s, const With& w) { s.SetOption(w.At<std::string>(1), w.At<int64_t>(2)); })},
         {"setDataSource", act([](Self& s, const With& w) { s.SetDataSource(w.At<std::string>(0)); })},
         {"prepareAsyncOrbix", tell([](Self& s) { return s.Prepare(); })},
         {"start", act([](Self& s, const With&) { s.Start(); })},
         {"pause", act([](Self& s, const With&) { s.Pause(); })},
         {"stop", act([](Self& s, const With&) { s.Stop(); })},
         {"release", act([](Self& s, const With&) { s.Release(); })},
         {"isPlaying", tell([](const Self& s) { return s.GetState() == Started; })},
         {"isLooping", tell([](const Self& s) { return s.Loops(); })},
         {"setLooping", act([](Self& s, const With& w) { s.SetLooping(w.At<bool>(0)); })},
         {"seekTo", act([](Self& s, const With& w) { s.Seek(w.At<int64_t>(0)); })},
         {"getDuration", tell([](const Self& s) { return s.Duration(); })},
         {"getCurrentPosition", tell([](const Self& s) { return s.Position(); })},
         {"getPlayerState", tell([](const Self& s) { return s.GetState(); })},
         {"setVolume", act([](Self& s, const With& w) { s.SetVolume(w.At<float>(0)); })},
         {"enableWanos", act([](Self& s, const With& w) { s.PlaceSound(w.At<bool>(0)); })},
         {"setWanosConfig", act([](Self&, const With&) {})},
         {"setYawAndPitch",
          [player](const With& w) {
              player->SetYaw(w.At<float>(0));
              return JavaValue(int32_t{0});
          }},
         {"getVideoWidth", tell([](const Self& s) { return s.Width(); })},
         {"getVideoHeight", tell([](const Self& s) { return s.Height(); })},
         {"createSurfaceForOrbix", tell([](const Self&) { return int32_t{0}; })},
         {"updateTexForOrbix", act([](Self& s, const With&) { s.UpdateTexture(); })},
         {"getOesTexForOribx", tell([](const Self& s) { return s.Texture(); })},
         {"destroySurfaceForOrbix", tell([](Self& s) {
              s.DestroySurface();
              return int32_t{0};
          })}});
}

}  // namespace

void ProvideCloudPlayer() {
    engine::java::Provide("com.telvo.cloud.media.player.TLCloudMediaPlayer",
                          {{"new", [](const JavaArguments&) {
                                return JavaValue(CloudPlayer::AsJava(std::make_shared<CloudPlayer>()));
                            }}});
}

}  // namespace outside
