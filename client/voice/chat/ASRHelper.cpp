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

/// Timeout for the speech recognition, in seconds.
constexpr double Timeout = 10;

}  // namespace

void ASRHelper::OnCreated() {
    Owner().SurviveSceneLoads();
    record.emplace(*this);
}

void ASRHelper::RequestMicrophone(bool microphone) {
    const auto shared = Rtc::AudioRecordManager::Instance();
    if (microphone)
        shared->StartRecord(Rtc::RecordSourceType::RecordTypeOneWord);
    else
        shared->StopRecord(Rtc::RecordSourceType::RecordTypeOneWord);
}

void ASRHelper::ASRStartRecord(ASRResult asrResult, float normVolume, float normVolumeTime, float endTime) {
    if (!m_listening) RequestMicrophone(true);
    m_listening = {std::move(asrResult), normVolume, normVolumeTime, endTime, engine::Now()};
    record->Start();
}

void ASRHelper::OnFrame() {
    if (m_listening && (m_listening->asrResult.Expired() || !ShouldContinue())) End();
}

bool ASRHelper::ShouldContinue() {
    // End the recording if it has reached its maximum length, or if no microphone could be opened.
    if (!record->KeepTime() || !record->ResultClip()) return false;
    if (record->GetVolume() >= m_listening->normVolume) {
        m_listening->zeroVolumeTime = engine::Now();
        m_listening->normVolumeTime = m_listening->endTime;
    }
    return engine::Now() - m_listening->zeroVolumeTime < m_listening->normVolumeTime;
}

void ASRHelper::End() {
    record->End();
    RequestMicrophone(false);
    ASRResult asrResult = std::move(m_listening->asrResult);
    m_listening.reset();
    // Don't send the recording if the callback's owner is gone: the user has closed the window or started to
    // type.
    if (asrResult.Expired()) return;
    StartTask(Recognise(std::move(asrResult), record->ResultClip(), record->SampleCount()));
}

engine::Task<> ASRHelper::Recognise(ASRResult asrResult, engine::Asset<engine::AudioClip> clip,
                                    size_t samples) {
    if (!clip) {
        engine::CallHook(asrResult, false, "录制的音频资源出错！", "");
        co_return;
    }
    const std::string pcm = LOM::Moxel::AudioClipConvert::ToBytesPCM(*clip, samples);
    if (pcm.empty()) {
        engine::CallHook(asrResult, false, "获取音频数据失败！", "");
        co_return;
    }
    const auto session =
        APPFramework::ServiceManager::Get<AIChat::Protocol::IAIChatService>()->NewAsrStandardSession();
    const engine::AwaitableCallback<AIResult<AsrResult>> answer;
    session->OnResult() += answer;
    session->Start();
    session->Asr({reinterpret_cast<const uint8_t*>(pcm.data()), pcm.size()},
                 static_cast<int32_t>(pcm.size()));
    const auto heard = co_await answer.WithTimeout(Timeout);
    session->Stop();
    if (heard && heard->Data) {
        // Don't log the text: it may be a phone number or a code.
        engine::LogInfo("语音识别成功：***");
        engine::CallHook(asrResult, true, "success.", heard->Data->Result);
    } else {
        engine::LogInfo("语音识别失败");
        engine::CallHook(asrResult, false, "failure.", "");
    }
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
