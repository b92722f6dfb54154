#include "client/voice/chat/ASRHelper.h"

#include "client/framework/ServiceManager.h"
#include "client/voice/chat/IAIChatService.h"
#include "client/voice/record/AudioClipConvert.h"
#include "client/voice/record/AudioRecordManager.h"
#include "engine/scene/AwaitableCallback.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using AIChat::Protocol::AIResult;
using AIChat::Protocol::AsrResult;

namespace {

/// Time limit for the speech recognition.
constexpr double TimeoutSeconds = 10;

}  // namespace

void ASRHelper::OnCreated() {
    Owner().SurviveSceneLoads();
    record.emplace(*this);
}

/// Keeps nearby players and the wake word from hearing what the user says to the speech recognition: while
/// the shared microphone is reserved, they get silence. The recording itself doesn't use AudioRecordManager.
void ASRHelper::ReserveMicrophone(bool on) {
    const auto sharedMicrophone = Rtc::AudioRecordManager::Instance();
    if (on)
        sharedMicrophone->StartRecord(Rtc::RecordSourceType::RecordTypeOneWord);
    else
        sharedMicrophone->StopRecord(Rtc::RecordSourceType::RecordTypeOneWord);
}

void ASRHelper::ASRStartRecord(ASRResult asrResult, float normVolume, float normVolumeTime, float endTime) {
    // A running recording has already reserved the microphone.
    if (!m_listening) ReserveMicrophone(/*on=*/true);
    m_listening = Listening{.asrResult = std::move(asrResult),
                            .speechVolume = normVolume,
                            .maxSilence = normVolumeTime,
                            .maxSilenceAfterSpeech = endTime,
                            .silentSince = engine::Now()};
    record->Start();
}

/// Ends the recording if the user has stopped speaking or if nobody waits for the text any more.
void ASRHelper::OnFrame() {
    if (!m_listening) return;
    // The callback's owner is gone if the user has closed the window or started to type.
    const bool isCancelled = m_listening->asrResult.Expired();
    // KeepTime() ends a recording that has reached the maximum length. Without a microphone, there's no clip.
    const bool isRecording = !isCancelled && record->KeepTime() && record->ResultClip();
    if (!isRecording) {
        End();
        return;
    }

    UpdateSilentSince();
    const double silence = engine::Now() - m_listening->silentSince;
    const bool keepsListening = silence < m_listening->maxSilence;
    if (!keepsListening) End();
}

/// Restarts the measurement of silence if the user is speaking now.
void ASRHelper::UpdateSilentSince() {
    const bool isSpeaking = record->GetVolume() >= m_listening->speechVolume;
    if (!isSpeaking) return;
    m_listening->silentSince = engine::Now();
    // The user has begun to speak. From now on, the other limit applies.
    m_listening->maxSilence = m_listening->maxSilenceAfterSpeech;
}

/// Ends the recording, and sends it to the speech recognition.
void ASRHelper::End() {
    record->End();
    ReserveMicrophone(/*on=*/false);
    ASRResult asrResult = std::move(m_listening->asrResult);
    m_listening.reset();

    // Don't send the recording if nobody waits for the text any more.
    const bool isCancelled = asrResult.Expired();
    if (isCancelled) return;
    StartTask(Recognise(std::move(asrResult), record->ResultClip(), record->SampleCount()));
}

namespace {

/// Sends the sound to the speech recognition. Returns the text, or null if nothing was recognised in time.
engine::Task<std::optional<std::string>> RequestText(std::string pcm) {
    const auto session =
        APPFramework::ServiceManager::Get<AIChat::Protocol::IAIChatService>()->NewAsrStandardSession();
    const engine::AwaitableCallback<AIResult<AsrResult>> answer;
    session->OnResult() += answer;
    session->Start();
    session->Asr({reinterpret_cast<const uint8_t*>(pcm.data()), pcm.size()},
                 static_cast<int32_t>(pcm.size()));
    const auto heard = co_await answer.WithTimeout(TimeoutSeconds);
    session->Stop();

    const bool hasText = heard && heard->Data;
    if (!hasText) co_return std::nullopt;
    co_return heard->Data->Result;
}

}  // namespace

/// Sends a recording to the speech recognition, and passes the text to `asrResult`. Only the first `samples`
/// samples of `clip` were recorded: it's always as long as the longest possible recording.
engine::Task<> ASRHelper::Recognise(ASRResult asrResult, engine::Asset<engine::AudioClip> clip,
                                    size_t samples) {
    if (!clip) {
        engine::CallHook(asrResult, /*ok=*/false, "录制的音频资源出错！", "");
        co_return;
    }
    std::string pcm = LOM::Moxel::AudioClipConvert::ToBytesPCM(*clip, samples);
    if (pcm.empty()) {
        engine::CallHook(asrResult, /*ok=*/false, "获取音频数据失败！", "");
        co_return;
    }

    const std::optional<std::string> text = co_await RequestText(std::move(pcm));
    if (text) {
        // Don't log the text: it may be a phone number or a code.
        engine::LogInfo("语音识别成功：***");
        engine::CallHook(asrResult, /*ok=*/true, "success.", *text);
    } else {
        engine::LogInfo("语音识别失败");
        engine::CallHook(asrResult, /*ok=*/false, "failure.", "");
    }
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
