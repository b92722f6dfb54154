#include "client/facade/media/ReelcastPlayer.h"

#include "engine/base/Errors.h"
#include "engine/base/Log.h"

void ChangeMonitor::SetStreamingUrl(const std::string& value) {
    const std::string previous = std::exchange(m_url, value);
    if (previous == value) return;
    // In spite of its log level, this isn't an error.
    engine::LogError("m_strFileName: {0}", engine::WithoutSecrets(value));
    onStreamingUrlChanged.Raise(*this);
}

namespace Telvo::VR::Vask::Conference {

// --- MovieTexture

void MovieTexture::PlayMovie(const std::string& address) {
    if (!ApplyCheck(address)) throw engine::InvalidArgumentError("this address isn't allowed");
    Load(address);
    Play();
}

// --- ReelcastPlayer

namespace {

// The next two functions return keys in the server's list of streams.

const char* KeyOf(StreamAudioMode audio) {
    switch (audio) {
        case StreamAudioMode::SPEAKER:
            return "speaker";
        case StreamAudioMode::HEADSET:
            return "headset";
        default:
            return "original";
    }
}
const char* KeyOf(StreamResolutionMode resolution) {
    // The keys are the sizes of the streams' images, here in the order of StreamResolutionMode.
    constexpr const char* Sizes[] = {"4096*2048", "3840*1920", "2048*1024", "1920*2160"};
    const auto index = static_cast<size_t>(resolution);
    return index < std::size(Sizes) ? Sizes[index] : "";
}

/// Returns the address at `streams[view][audio][resolution]`; null if there is none.
const engine::JsonData* FindStream(const engine::JsonData& streams, const char* view, const char* audio,
                                   const char* resolution) {
    const engine::JsonData* found = &streams;
    for (const char* key : {view, audio, resolution}) {
        const bool hasKey = found->IsObject() && found->Has(key);
        if (!hasKey) return nullptr;
        found = &found->At(key);
    }
    return found->IsString() ? found : nullptr;
}

/// Parses the server's list of streams. Throws a JsonError if the text isn't a JSON object.
engine::JsonData ParseStreamUrls(const std::string& text) {
    engine::JsonData urls = engine::JsonData::Parse(text);
    if (!urls.IsObject()) throw engine::JsonError("expected an object");
    return urls;
}

}  // namespace

/// Unlike other networked objects, the hall's screen isn't connected to the world server, so this doesn't
/// call NetworkObject::OnCreated(). Scripts pass the server's variables to ReceiveVarPool() instead.
void ReelcastPlayer::OnCreated() {
    // The hall's screen is part of the scene, even if the scene has stored another value.
    IsStatic = true;
    Instance = this;
    m_movie = GetComponent<MovieTexture>();
    if (!m_movie) return;
    m_playedAddress = m_movie->FileName();
    // `change` holds the address of the current stream, and tells scripts when it changes.
    change.SetStreamingUrl(m_playedAddress);
}

void ReelcastPlayer::ReceiveVarPool(const CoreObject::VarPoolRecord& varPool, uint64_t) {
    const auto* text = varPool ? std::get_if<std::string>(&varPool->GetVar("usr.media.uri")) : nullptr;
    if (!text || text->empty()) return;
    engine::CatchAndLog("Can't read the addresses of the hall's streams", [&] {
        streamingUrls = ParseStreamUrls(*text);
        StreamUrlsJsonStr = *text;
        // Don't log the text itself: the addresses may contain secrets.
        engine::LogInfo("[Vask] ReelcastPlayer Parameters: {0} characters", text->size());
    });
}

void ReelcastPlayer::SwitchStreamingUrl(StreamViewMode view, StreamAudioMode audio,
                                        StreamResolutionMode resolution) {
    if (!streamingUrls) return engine::LogError("[Vask] No Available Stream Urls");

    // Streams with the view CONFERNECE have only one resolution.
    const bool isConference = view == StreamViewMode::CONFERNECE;
    if (isConference) resolution = StreamResolutionMode::COMBINED;

    const char* viewKey = isConference ? "Conference" : "Single";
    const engine::JsonData* address = FindStream(*streamingUrls, viewKey, KeyOf(audio), KeyOf(resolution));
    // If there is no such stream, `change` keeps the current address, which is then loaded again.
    if (address) change.SetStreamingUrl(address->AsText());

    m_loading.Stop();
    m_loading = StartTask(TryLoadStreamUrl());
}

namespace {

/// Keeps a screen from retrying after errors as long as this object exists.
class NoRetries {
public:
    explicit NoRetries(engine::Ref<MovieTexture> screen) : m_screen(screen) { SetRetries(false); }
    ~NoRetries() { SetRetries(true); }
    NoRetries(const NoRetries&) = delete;
    NoRetries& operator=(const NoRetries&) = delete;

private:
    void SetRetries(bool retries) {
        if (m_screen) m_screen->retriesAfterError = retries;
    }

    engine::Ref<MovieTexture> m_screen;
};

}  // namespace

engine::Task<> ReelcastPlayer::TryLoadStreamUrl() {
    // Begin after SwitchStreamingUrl() has returned.
    co_await engine::NextFrame();
    // This task retries by itself, so the screen mustn't do so until the task has ended or is stopped.
    const NoRetries noRetries(m_movie);

    constexpr int MaxAttempts = 3;
    for (int attempt = 0; attempt < MaxAttempts; ++attempt) {
        const bool isLoaded = co_await LoadStream(change.streamingUrl());
        if (isLoaded) {
            m_playedAddress = change.streamingUrl();
            co_return;
        }
        engine::LogError("[Vask] Load Url Failed");
    }

    // All attempts have failed, so go back to the last stream that worked.
    if (!m_movie || m_playedAddress.empty()) co_return;
    change.SetStreamingUrl(m_playedAddress);
    m_movie->PlayMovie(m_playedAddress);
}

/// Plays a stream, and waits until it's ready or has failed. Returns whether it can be played.
engine::Task<bool> ReelcastPlayer::LoadStream(std::string address) {
    constexpr const char* Failure = "Can't play a stream on the hall's screen";
    if (!m_movie) {
        engine::LogException(Failure, engine::InvalidArgumentError("there is no screen"));
        co_return false;
    }
    const bool hasStarted = engine::CatchAndLog(Failure, [&] { m_movie->PlayMovie(address); });
    if (!hasStarted) co_return false;

    // The screen may be destroyed while the stream is loading.
    using State = MovieTexture::MediaState;
    while (m_movie && m_movie->GetCurrentState() == State::NOT_READY) co_await engine::NextFrame();
    if (!m_movie) co_return false;
    co_return m_movie->GetCurrentState() != State::ERROR;
}

}  // namespace Telvo::VR::Vask::Conference
