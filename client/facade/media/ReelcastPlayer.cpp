#include "client/facade/media/ReelcastPlayer.h"

#include "engine/base/Errors.h"
#include "engine/base/Log.h"

void ChangeMonitor::SetStreamingUrl(const std::string& value) {
    if (std::exchange(m_url, value) == value) return;
    engine::LogError("m_strFileName: {0}", engine::WithoutSecrets(value));
    onStreamingUrlChanged.Raise(*this);
}

namespace Telvo::VR::Vask::Conference {

// --- MovieTexture

void MovieTexture::PlayMovie(const std::string& address) {
    if (!Allows(address)) throw engine::InvalidArgumentError("this address isn't allowed");
    Load(address);
    Play();
}

// --- ReelcastPlayer

void ReelcastPlayer::OnCreated() {
    IsStatic = true;
    Instance = this;
    m_movie = GetComponent<MovieTexture>();
    if (!m_movie) return;
    m_played = m_movie->FileName();
    change.SetStreamingUrl(m_played);
}

void ReelcastPlayer::ReceiveVarPool(const CoreObject::VarPoolRecord& varPool, uint64_t) {
    const auto* text = varPool ? std::get_if<std::string>(&varPool->GetVar("usr.media.uri")) : nullptr;
    if (!text || text->empty()) return;
    engine::CatchAndLog("Can't read the addresses of the hall's streams", [&] {
        const engine::JsonData urls = engine::JsonData::Parse(*text);
        if (!urls.IsObject()) throw engine::JsonError("expected an object");
        streamingUrls = urls;
        StreamUrlsJsonStr = *text;
        engine::LogInfo("[Vask] ReelcastPlayer Parameters: {0} characters", text->size());
    });
}

void ReelcastPlayer::SwitchStreamingUrl(StreamViewMode view, StreamAudioMode audio,
                                        StreamResolutionMode resolution) {
    if (!streamingUrls) return engine::LogError("[Vask] No Available Stream Urls");
    constexpr const char* Sizes[] = {"4096*2048", "3840*1920", "2048*1024", "1920*2160"};
    const bool conference = view == StreamViewMode::CONFERNECE;
    if (conference) resolution = StreamResolutionMode::COMBINED;
    const char* mix = audio == StreamAudioMode::SPEAKER   ? "speaker"
                      : audio == StreamAudioMode::HEADSET ? "headset"
                                                          : "original";
    const auto size = static_cast<size_t>(resolution);
    const engine::JsonData* place = &*streamingUrls;
    for (const char* step :
         {conference ? "Conference" : "Single", mix, size < std::size(Sizes) ? Sizes[size] : ""})
        place = place && place->IsObject() && place->Has(step) ? &place->At(step) : nullptr;
    if (place && place->IsString()) change.SetStreamingUrl(place->AsText());
    m_loading.Stop();
    m_loading = StartTask(TryLoadStreamUrl());
}

engine::Task<> ReelcastPlayer::TryLoadStreamUrl() {
    co_await engine::NextFrame();
    if (m_movie) m_movie->retriesAfterError = false;
    // This task retries after errors, so the screen itself mustn't do so meanwhile. When the task ends or is
    // stopped, `end` sets `retriesAfterError` back to true. Disabling the component stops the task.
    const std::shared_ptr<void> end(this, [movie = m_movie](void*) {
        if (movie) movie->retriesAfterError = true;
    });
    for (retryTimes = 2; retryTimes >= 0; --retryTimes) {
        const bool loaded = co_await LoadStream(change.streamingUrl());
        if (loaded) {
            m_played = change.streamingUrl();
            break;
        }
        engine::LogError("[Vask] Load Url Failed");
    }
    const bool failed = retryTimes < 0;
    retryTimes = 2;
    if (!m_movie || !failed || m_played.empty()) co_return;
    change.SetStreamingUrl(m_played);
    m_movie->PlayMovie(m_played);
}

engine::Task<bool> ReelcastPlayer::LoadStream(std::string address) {
    const bool allowed = engine::CatchAndLog("Can't play a stream on the hall's screen", [&] {
        if (!m_movie) throw engine::InvalidArgumentError("there is no screen");
        m_movie->PlayMovie(address);
    });
    using State = MovieTexture::MediaState;
    while (allowed && m_movie && m_movie->GetCurrentState() == State::NOT_READY) co_await engine::NextFrame();
    if (!allowed || !m_movie) co_return false;
    co_return m_movie->GetCurrentState() != State::ERROR;
}

}  // namespace Telvo::VR::Vask::Conference
