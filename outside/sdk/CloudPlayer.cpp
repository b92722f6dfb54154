// Stand-in for the media player in the device maker's SDK. Its Java class is TLCloudMediaPlayer.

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

/// Error codes, the same as in Android's own player.
constexpr int32_t CantRead = -1004, Malformed = -1007;

/// Plays a film, which starts by itself as soon as it's prepared. Use it on the main thread; listeners are
/// called on the SDK thread.
class CloudPlayer : public std::enable_shared_from_this<CloudPlayer> {
public:
    ~CloudPlayer() { Close(); }

    /// Returns the Java object for a player.
    static JavaObject AsJava(const std::shared_ptr<CloudPlayer>& player);

    void SetListener(const char* method, const JavaObject& listener) { m_listeners[method] = listener; }
    void SetOption(const std::string& key, int64_t value) { m_options[key] = value; }
    void SetDataSource(const std::string& address) {
        m_address = address;
        SetState(Initialized);
    }
    int32_t Prepare() {
        Close();
        m_film = Film::Open(m_address, {.pictures = Option("vn", 0) == 0,
                                        .start = static_cast<double>(Option("seek-at-start", 0)) / 1000,
                                        .probeSize = Option("max-probe-size", 0)});
        m_film->onEvent = [this](FilmEvent event) { HandleEvent(event); };
        m_film->onText = [this](const std::string& text) { CallListener("onSEI", text); };
        m_film->SetLoop(m_loops);
        m_film->SetVolume(m_volume);
        UpdateYaw();
        engine::audio::Play(m_film->CreateSoundStream());
        m_rendered = false;
        SetState(Preparing);
        return 0;
    }

    void Start() {
        if (m_state != Prepared && m_state != Paused && m_state != Completed) return;
        m_film->Play();
        SetState(Started);
    }
    void Pause() {
        if (m_state != Prepared && m_state != Started) return;
        m_film->Pause();
        SetState(Paused);
    }
    void Stop() {
        Close();
        SetState(Stopped);
    }
    /// Closes the player. Listeners aren't called any more.
    void Release() {
        m_listeners.clear();
        Close();
        m_picture = nullptr;
        m_state = End;
    }
    void Seek(int64_t milliseconds) {
        if (m_state < Prepared || m_state > Completed || Duration() == 0) return;
        // Despite the option's name, 0 means accurate.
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
        UpdateYaw();
    }
    void EnableSpatialSound(bool enabled) {
        m_isSpatial = enabled;
        UpdateYaw();
    }

    int32_t GetState() const { return m_state; }
    bool IsLooping() const { return m_loops; }
    /// Returns the film's length in milliseconds, or 0 for a live stream.
    int64_t Duration() const {
        const bool known = m_film && m_film->Ready() && !std::isinf(m_film->Duration());
        return known ? std::llround(m_film->Duration() * 1000) : 0;
    }
    int64_t Position() const { return m_film ? std::llround(m_film->Position() * 1000) : 0; }
    int32_t Width() const { return m_film ? m_film->Width() : 0; }
    int32_t Height() const { return m_film ? m_film->Height() : 0; }

    // --- The film's picture as an OpenGL texture

    void UpdateTexture() {
        if (m_film && m_film->UpdateTexture(m_picture)) m_texture = static_cast<int32_t>(m_picture->Native());
    }
    int32_t Texture() const { return m_texture; }
    void DestroySurface() {
        m_picture = nullptr;
        m_texture = 0;
    }

private:
    /// Closes the film. Removes its `onEvent` first: this function may run inside that callback, and the film
    /// would report further events afterwards.
    void Close() {
        if (m_film) m_film->onEvent = nullptr;
        m_film = nullptr;
    }
    int64_t Option(const std::string& key, int64_t usual) const {
        const auto found = m_options.find(key);
        return found == m_options.end() ? usual : found->second;
    }
    /// Lets the film's sound come from the direction of the screen, as seen from the listener. Ignores how
    /// high the screen is.
    void UpdateYaw() {
        if (m_film) m_film->SetYaw(m_isSpatial ? m_yaw : 0);
    }
    void SetState(State state) {
        if (std::exchange(m_state, state) != state) Report(StateChanged);
    }
    void Report(Info info) { CallListener("onInfo", int32_t{info}, int32_t{0}); }
    template <typename... Args>
    void CallListener(const char* method, const Args&... arguments) {
        const JavaObject& listener = m_listeners[method];
        if (!listener) return;
        OnSdkThread([player = shared_from_this(), listener, method, arguments...]() mutable {
            engine::CatchAndLog("Cloud player", [&] { listener.Call(method, AsJava(player), arguments...); });
            // Release the player on the main thread, where its film has to be destroyed.
            engine::ReleaseOnMainThread(std::move(player));
        });
    }
    void Fail(int32_t what) {
        SetState(Error);
        CallListener("onError", what, int32_t{0});
    }
    void HandleEvent(FilmEvent event);
    void StartSoon();

    std::map<std::string, JavaObject> m_listeners;
    std::map<std::string, int64_t> m_options;
    std::string m_address;
    std::shared_ptr<Film> m_film;
    engine::Asset<engine::Texture> m_picture;
    int32_t m_texture = 0;
    State m_state = Idle;
    float m_volume = 1, m_yaw = 0;
    bool m_loops = false, m_isSpatial = false, m_rendered = false;
};

void CloudPlayer::HandleEvent(FilmEvent event) {
    switch (event) {
        case FilmEvent::Ready:
            m_state = Prepared;
            Report(IsPrepared);
            Report(StateChanged);
            return StartSoon();
        case FilmEvent::Started:
            if (std::exchange(m_rendered, true)) return;
            if (m_film->HasVideo()) {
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
        case FilmEvent::FinishedSeeking:
            return Report(SeekComplete);
        case FilmEvent::Finished:
            SetState(Completed);
            return Report(HasCompleted);
        case FilmEvent::LoadFailed:
            return Fail(CantRead);
        case FilmEvent::DecodingFailed:
            return Fail(Malformed);
    }
}

/// Starts the film after a moment, so that the client can still pause it before anything is heard.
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
         {"isLooping", tell([](const Self& s) { return s.IsLooping(); })},
         {"setLooping", act([](Self& s, const With& w) { s.SetLooping(w.At<bool>(0)); })},
         {"seekTo", act([](Self& s, const With& w) { s.Seek(w.At<int64_t>(0)); })},
         {"getDuration", tell([](const Self& s) { return s.Duration(); })},
         {"getCurrentPosition", tell([](const Self& s) { return s.Position(); })},
         {"getPlayerState", tell([](const Self& s) { return s.GetState(); })},
         {"setVolume", act([](Self& s, const With& w) { s.SetVolume(w.At<float>(0)); })},
         {"enableWanos", act([](Self& s, const With& w) { s.EnableSpatialSound(w.At<bool>(0)); })},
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
    engine::java::RegisterClass("com.telvo.cloud.media.player.TLCloudMediaPlayer",
                                {{"new", [](const JavaArguments&) {
                                      return JavaValue(CloudPlayer::AsJava(std::make_shared<CloudPlayer>()));
                                  }}});
}

}  // namespace outside
