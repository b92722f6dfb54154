#include "session/assistant/SpeechInput.h"

#include "client/framework/ServiceManager.h"
#include "client/voice/record/AudioRecordManager.h"

namespace Hotfix {

using namespace Telvo::Zuzi::QEL;
using namespace AIChat::Protocol;
using Rtc::AudioRecordManager;
using Rtc::RecordDataType;
using Rtc::RecordSourceType;

void SpeechInput::OnCreated() {
    AudioRecordManager::Instance()->Subscribe(RecordDataType::RecordTypeAssistant,
                                              {this, [this](std::span<const uint8_t> frame) {
                                                   if (m_listens && m_session)
                                                       m_session->WriteAudioData(
                                                           frame, static_cast<int32_t>(frame.size()));
                                               }});
}

void SpeechInput::Record(bool on) {
    if (m_listens == on) return;
    m_listens = on;
    if (on)
        AudioRecordManager::Instance()->StartRecord(RecordSourceType::RecordTypeAssistantTalk);
    else if (AudioRecordManager::IsInstanceValid())
        AudioRecordManager::Instance()->StopRecord(RecordSourceType::RecordTypeAssistantTalk);
}

void SpeechInput::Begin() {
    Cancel();
    m_text.clear();
    m_failed = false;
    m_session = Telvo::APPFramework::ServiceManager::Get<IAIChatService>()->NewAsrRealtimeSession();
    m_session->OnResult() += {this, [this](const AIResult<AsrResult>& result) {
                                  m_failed |= !result.Data;
                                  if (!result.Data) return;
                                  if (!result.Data->Result.empty()) m_text = result.Data->Result;
                                  if (result.Data->EndOfAsr)
                                      RaiseResult();
                                  else
                                      OnHeard.Raise(m_text);
                              }};
    m_session->Start();
    Record(true);
}

void SpeechInput::End() {
    if (!m_listens) return;
    Record(false);
    m_session->FinishAudio();
    m_waiting = StartTask(FinishOnTimeout());
}

engine::Task<> SpeechInput::FinishOnTimeout() {
    constexpr double Patience = 10;
    co_await engine::Seconds(Patience);
    m_failed = true;
    RaiseResult();
}

void SpeechInput::RaiseResult() {
    const std::string text = m_text;
    Cancel();
    if (m_failed && text.empty())
        OnFailed.Raise();
    else
        OnDone.Raise(text);
}

void SpeechInput::Cancel() {
    Record(false);
    m_waiting.Stop();
    if (const auto session = std::exchange(m_session, nullptr)) session->Stop();
}

}  // namespace Hotfix
