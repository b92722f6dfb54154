#include "session/social/VoiceMessages.h"

#include <cstring>

#include "client/ui/Utils.h"
#include "client/voice/RtcClient.h"
#include "client/voice/record/AudioRecordManager.h"
#include "engine/base/Errors.h"
#include "engine/net/HttpRequest.h"
#include "engine/scene/Background.h"

namespace Hotfix {

using namespace Telvo::Zuzi::QEL;
using Rtc::AudioRecordManager;
using Rtc::RecordDataType;
using Rtc::RecordSourceType;

namespace {

/// Converts a WAV file to a clip. Returns null if `bytes` isn't a voice message. Runs on a worker thread.
engine::Asset<engine::AudioClip> DecodeVoiceMessage(const std::string& bytes) {
    // A little more than a minute, the longest that users can record.
    constexpr double MaxSeconds = 60.5;
    try {
        const auto clip = engine::AudioClip::FromWav(bytes, "Voice message");
        const bool isValid = clip->Frames() > 0 && clip->Length() <= MaxSeconds;
        return isValid ? clip : nullptr;
    } catch (const engine::InvalidArgumentError&) {
        return nullptr;
    }
}

}  // namespace

// ---- Recording

const char* VoiceRecorder::UnavailableReason() {
    if (!AudioRecordManager::HasMicrophone()) return "talk_no_microphone";
    return IsInCall() ? "talk_in_call" : nullptr;
}

bool VoiceRecorder::IsInCall() {
    return Rtc::RtcClient::IsInstanceValid() && Rtc::RtcClient::Instance()->IsInCall();
}

void VoiceRecorder::OnCreated() {
    const auto onSound = [this](std::span<const uint8_t> bytes) {
        if (!m_isRecording) return;
        // The bytes are 16-bit samples.
        const size_t sampleCount = bytes.size() / sizeof(int16_t);
        const size_t oldCount = m_samples.size();
        m_samples.resize(oldCount + sampleCount);
        std::memcpy(&m_samples[oldCount], bytes.data(), sampleCount * sizeof(int16_t));
    };
    AudioRecordManager::Instance()->Subscribe(RecordDataType::RecordTypeAudioMsg, {this, onSound});
}

void VoiceRecorder::Begin() {
    m_samples.clear();
    if (m_isRecording) return;
    m_isRecording = true;
    AudioRecordManager::Instance()->StartRecord(RecordSourceType::RecordTypeAudioMsg);
}

std::vector<int16_t> VoiceRecorder::End() {
    const bool wasRecording = m_isRecording;
    m_isRecording = false;
    // When the application ends, the manager may be destroyed before this object. Instance() would then
    // create another one.
    if (wasRecording && AudioRecordManager::IsInstanceValid())
        AudioRecordManager::Instance()->StopRecord(RecordSourceType::RecordTypeAudioMsg);
    return std::exchange(m_samples, {});
}

/// Returns how much has been recorded so far.
float VoiceRecorder::Seconds() const {
    return static_cast<float>(m_samples.size()) / AudioRecordManager::SAMPLE_RATE_16K;
}

// ---- Playing

void VoicePlayer::OnCreated() {
    m_source = Owner().AddComponent<engine::AudioSource>();
    m_source->spatial = false;
}

void VoicePlayer::Play(const std::string& url) {
    Stop();
    m_task = StartTask(FetchAndPlay(url));
}

/// Stops the message that is being downloaded or played, and raises onEnded.
void VoicePlayer::Stop() {
    if (!m_task.Running()) return;
    m_task.Stop();
    m_source->Stop();
    onEnded.Raise();
}

/// Plays a voice message to its end, and raises onEnded. Downloads it first if it isn't in the cache.
engine::Task<> VoicePlayer::FetchAndPlay(std::string url) {
    // Null if the message isn't in the cache, or if the last download has failed.
    Clip clip = m_clips[url];
    if (!clip) {
        engine::Task<Clip> fetching = Fetch(url);
        clip = co_await std::move(fetching);
        // Empty the cache now and then: the user is unlikely to replay messages from so long ago.
        constexpr size_t MaxClips = 20;
        if (m_clips.size() > MaxClips) m_clips.clear();
        m_clips[url] = clip;
    }

    if (clip) {
        m_source->SetClip(clip);
        m_source->Play();
        while (m_source->IsPlaying()) co_await engine::NextFrame();
    } else {
        UI::Utils::ShowTips("talk_voice_damaged");
    }
    onEnded.Raise();
}

/// Downloads a voice message. Returns null if that fails, or if the file isn't a voice message.
engine::Task<VoicePlayer::Clip> VoicePlayer::Fetch(std::string url) {
    constexpr uint64_t MaxBytes = 2 << 20;
    // Give slow connections enough time to download the message.
    const auto request = engine::HttpRequest::Send(
        {.url = url, .timeout = std::chrono::minutes(2), .maxBytes = MaxBytes, .secureOnly = true});
    co_await request;
    if (!request->Answer().Succeeded()) co_return nullptr;

    const auto decoding =
        engine::RunInBackground([bytes = request->Answer().body] { return DecodeVoiceMessage(bytes); });
    co_return co_await decoding;
}

}  // namespace Hotfix
