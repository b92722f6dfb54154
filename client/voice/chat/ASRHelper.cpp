#include "client/voice/chat/ASRHelper.h"

#include "client/framework/ServiceManager.h"
#include "client/voice/chat/IAIChatService.h"
#include "client/voice/record/AudioClipConvert.h"
#include "client/voice/record/AudioRecordManager.h"
#include "engine/scene/Answer.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using AIChat::Protocol::AIResult;
using AIChat::Protocol::AsrResult;

namespace {

/// Seconds for the recognition.
constexpr double Patience = 10;

}  // namespace

void ASRHelper::OnCreated() {
    Owner().SurviveSceneLoads();
    record.emplace(*this);
}

void ASRHelper::Reserve(bool microphone) {
    const auto shared = Rtc::AudioRecordManager::Instance();
    if (microphone)
        shared->StartRecord(Rtc::RecordSourceType::RecordTypeOneWord);
    else
        shared->StopRecord(Rtc::RecordSourceType::RecordTypeOneWord);
}

void ASRHelper::ASRStartRecord(ASRResult asrResult, float normVolume, float normVolumeTime, float endTime) {
    if (!m_listening) Reserve(true);
    m_listening = {std::move(asrResult), normVolume, normVolumeTime, endTime, engine::Now()};
    record->Start();
}

void ASRHelper::OnFrame() {
    if (m_listening && (m_listening->asrResult.Expired() || !GoesOn())) End();
}

bool ASRHelper::GoesOn() {
    // A full recording and a missing microphone are told like silence.
    if (!record->KeepTime() || !record->ResultClip()) return false;
    if (record->GetVolume() >= m_listening->normVolume) {
        m_listening->zeroVolumeTime = engine::Now();
        m_listening->normVolumeTime = m_listening->endTime;
    }
    return engine::Now() - m_listening->zeroVolumeTime < m_listening->normVolumeTime;
}

void ASRHelper::End() {
    record->End();
    Reserve(false);
    ASRResult asrResult = std::move(m_listening->asrResult);
    m_listening.reset();
    // Who has left or types by now isn't talking to it any more.
    if (asrResult.Expired()) return;
    StartTask(Recognise(std::move(asrResult), record->ResultClip(), record->Recorded()));
}

engine::Task<> ASRHelper::Recognise(ASRResult asrResult, engine::Asset<engine::AudioClip> clip,
                                    size_t samples) {
    if (!clip) {
        engine::Tell(asrResult, false, "录制的音频资源出错！", "");
        co_return;
    }
    const std::string pcm = LOM::Moxel::AudioClipConvert::ToBytesPCM(*clip, samples);
    if (pcm.empty()) {
        engine::Tell(asrResult, false, "获取音频数据失败！", "");
        co_return;
    }
    const auto session =
        APPFramework::ServiceManager::Get<AIChat::Protocol::IAIChatService>()->NewAsrStandardSession();
    const engine::Answer<AIResult<AsrResult>> answer;
    session->OnResult() += answer;
    session->Start();
    session->Asr({reinterpret_cast<const uint8_t*>(pcm.data()), pcm.size()},
                 static_cast<int32_t>(pcm.size()));
    const auto heard = co_await answer.Within(Patience);
    session->Stop();
    if (heard && heard->Data) {
        // It may be a phone number or a code.
        engine::LogInfo("语音识别成功：***");
        engine::Tell(asrResult, true, "success.", heard->Data->Result);
    } else {
        engine::LogInfo("语音识别失败");
        engine::Tell(asrResult, false, "failure.", "");
    }
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
