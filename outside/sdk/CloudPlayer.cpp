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

/// The player's states, with the numbers that the client knows.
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

/// Messages for the client's "onInfo" listener.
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
    /// Opens the film. The player starts it by itself as soon as it's ready.
    int32_t Prepare() {
        Close();
        // The option "vn" turns the video off. "seek-at-start" is in milliseconds.
        m_film = Film::Open(m_address, {.pictures = Option("vn", 0) == 0,
                                        .start = static_cast<double>(Option("seek-at-start", 0)) / 1000,
                                        .probeSize = Option("max-probe-size", 0)});
        m_film->onEvent = [this](FilmEvent event) { HandleEvent(event); };
        // SEI messages are data in the video stream besides its pictures.
        m_film->onText = [this](const std::string& text) { CallListener("onSEI", text); };

        // The client may have changed these settings before there was a film.
        m_film->SetLoop(m_loops);
        m_film->SetVolume(m_volume);
        UpdateYaw();

        engine::audio::Play(m_film->CreateSoundStream());
        m_hasReportedStart = false;
        SetState(Preparing);
        constexpr int32_t Success = 0;
        return Success;
    }

    void Start() {
        const bool canStart = m_state == Prepared || m_state == Paused || m_state == Completed;
        if (!canStart) return;
        m_film->Play();
        SetState(Started);
    }
    void Pause() {
        const bool canPause = m_state == Prepared || m_state == Started;
        if (!canPause) return;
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
        const bool isReady =
            m_state == Prepared || m_state == Started || m_state == Paused || m_state == Completed;
        if (!isReady) return;
        const bool isLiveStream = Duration() == 0;
        if (isLiveStream) return;

        // Despite the option's name, 0 means accurate.
        const bool isExact = Option("enable-accurate-seek", 1) == 0;
        m_film->Seek(static_cast<double>(milliseconds) / 1000, isExact);
        // A film that has reached its end plays again.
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
        const bool isKnown = m_film && m_film->Ready() && !std::isinf(m_film->Duration());
        return isKnown ? std::llround(m_film->Duration() * 1000) : 0;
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
    /// Returns the value of an option, or `defaultValue` if the client hasn't set it.
    int64_t Option(const std::string& key, int64_t defaultValue) const {
        const auto found = m_options.find(key);
        return found == m_options.end() ? defaultValue : found->second;
    }
    /// Lets the film's sound come from the direction of the screen, as seen from the listener. Ignores how
    /// high the screen is.
    void UpdateYaw() {
        if (m_film) m_film->SetYaw(m_isSpatial ? m_yaw : 0);
    }
    void SetState(State state) {
        if (state == m_state) return;
        m_state = state;
        Report(StateChanged);
    }
    void Report(Info info) {
        constexpr int32_t NoDetail = 0;
        CallListener("onInfo", int32_t{info}, NoDetail);
    }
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
    void Fail(int32_t code) {
        constexpr int32_t NoDetail = 0;
        SetState(Error);
        CallListener("onError", code, NoDetail);
    }
    void HandleEvent(FilmEvent event);
    void ReportStart();
    void StartSoon();

    /// The client's listeners, by the name of their method.
    std::map<std::string, JavaObject> m_listeners;
    std::map<std::string, int64_t> m_options;
    std::string m_address;
    std::shared_ptr<Film> m_film;
    engine::Asset<engine::Texture> m_picture;
    int32_t m_texture = 0;
    State m_state = Idle;
    float m_volume = 1, m_yaw = 0;
    bool m_loops = false, m_isSpatial = false;
    /// Whether the client knows that the current film has started.
    bool m_hasReportedStart = false;
};

void CloudPlayer::HandleEvent(FilmEvent event) {
    switch (event) {
        case FilmEvent::Ready:
            // Here, the client gets StateChanged last. SetState() would send it first.
            m_state = Prepared;
            Report(IsPrepared);
            Report(StateChanged);
            StartSoon();
            break;
        case FilmEvent::Started:
            ReportStart();
            break;
        case FilmEvent::FirstPicture:
            break;  // ReportStart() reports the pictures
        case FilmEvent::SizeChanged:
            Report(SizeChanged);
            break;
        case FilmEvent::StartedBuffering:
            Report(BufferingStarted);
            break;
        case FilmEvent::FinishedBuffering:
            Report(BufferingEnded);
            break;
        case FilmEvent::FinishedSeeking:
            Report(SeekComplete);
            break;
        case FilmEvent::Finished:
            SetState(Completed);
            Report(HasCompleted);
            break;
        case FilmEvent::LoadFailed:
            Fail(CantRead);
            break;
        case FilmEvent::DecodingFailed:
            Fail(Malformed);
            break;
    }
}

/// Tells the client whether the film has pictures and sound. Does so only once for each film, and not again
/// when it goes on after a pause.
void CloudPlayer::ReportStart() {
    if (m_hasReportedStart) return;
    m_hasReportedStart = true;
    if (m_film->HasVideo()) {
        Report(SizeChanged);
        Report(PicturesStarted);
    }
    if (m_film->HasSound()) Report(SoundStarted);
}

/// Starts the film after a moment. If the film shouldn't play yet, the client pauses it before that, as soon
/// as it gets IsPrepared.
void CloudPlayer::StartSoon() {
    const auto startIfPrepared = [self = weak_from_this()] {
        const auto player = self.lock();
        if (player && player->m_state == Prepared) player->Start();
    };
    constexpr double DelaySeconds = 0.05;
    engine::MainThreadQueue::Get().Queue(startIfPrepared, DelaySeconds);
}

/// Returns the Java object for a player, whose methods call those of the player.
JavaObject CloudPlayer::AsJava(const std::shared_ptr<CloudPlayer>& player) {
    // Makes a Java method without a result. `action` gets the player and the method's arguments.
    const auto command = [player](auto action) -> JavaObject::Method {
        return [player, action](const JavaArguments& arguments) {
            action(*player, arguments);
            return JavaValue();
        };
    };
    // Makes a Java method that returns the result of `action`, which gets the player.
    const auto withResult = [player](auto action) -> JavaObject::Method {
        return [player, action](const JavaArguments&) { return JavaValue(action(*player)); };
    };
    using Self = CloudPlayer;
    // Makes a Java method that gets a listener. `method`: what the player calls on this listener.
    const auto setListener = [command](const char* method) {
        return command([method](Self& s, const JavaArguments& arguments) {
            s.SetListener(method, arguments.At<JavaObject>(0));
        });
    };
    return JavaObject(
        "com.telvo.cloud.media.player.TLCloudMediaPlayer",
        {{"setOnInfoListener", setListener("onInfo")},
         {"setOnErrorListener", setListener("onError")},
         {"setOnSEIListener", setListener("onSEI")},
         {"setOption", command([](Self& s, const JavaArguments& arguments) {
              s.SetOption(arguments.At<std::string>(1), arguments.At<int64_t>(2));
          })},
         {"setDataSource", command([](Self& s, const JavaArguments& arguments) {
              s.SetDataSource(arguments.At<std::string>(0));
          })},
         {"prepareAsyncOrbix", withResult([](Self& s) { return s.Prepare(); })},
         {"start", command([](Self& s, const JavaArguments&) { s.Start(); })},
         {"pause", command([](Self& s, const JavaArguments&) { s.Pause(); })},
         {"stop", command([](Self& s, const JavaArguments&) { s.Stop(); })},
         {"release", command([](Self& s, const JavaArguments&) { s.Release(); })},
         {"isPlaying", withResult([](const Self& s) { return s.GetState() == Started; })},
         {"isLooping", withResult([](const Self& s) { return s.IsLooping(); })},
         {"setLooping",
          command([](Self& s, const JavaArguments& arguments) { s.SetLooping(arguments.At<bool>(0)); })},
         {"seekTo",
          command([](Self& s, const JavaArguments& arguments) { s.Seek(arguments.At<int64_t>(0)); })},
         {"getDuration", withResult([](const Self& s) { return s.Duration(); })},
         {"getCurrentPosition", withResult([](const Self& s) { return s.Position(); })},
         {"getPlayerState", withResult([](const Self& s) { return s.GetState(); })},
         {"setVolume",
          command([](Self& s, const JavaArguments& arguments) { s.SetVolume(arguments.At<float>(0)); })},
         // "Wanos" is the SDK's spatial sound. The stand-in has no settings for it.
         {"enableWanos", command([](Self& s, const JavaArguments& arguments) {
              s.EnableSpatialSound(arguments.At<bool>(0));
          })},
         {"setWanosConfig", command([](Self&, const JavaArguments&) {})},
         {"setYawAndPitch",
          [player](const JavaArguments& arguments) {
              player->SetYaw(arguments.At<float>(0));
              return JavaValue(int32_t{0});
          }},
         {"getVideoWidth", withResult([](const Self& s) { return s.Width(); })},
         {"getVideoHeight", withResult([](const Self& s) { return s.Height(); })},
         // The client gets the film's picture as a texture, which UpdateTexture() creates.
         {"createSurfaceForOrbix", withResult([](const Self&) { return int32_t{0}; })},
         {"updateTexForOrbix", command([](Self& s, const JavaArguments&) { s.UpdateTexture(); })},
         {"getOesTexForOribx", withResult([](const Self& s) { return s.Texture(); })},
         {"destroySurfaceForOrbix", withResult([](Self& s) {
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
