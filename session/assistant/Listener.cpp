#include "session/assistant/Listener.h"

#include "client/framework/ServiceManager.h"
#include "client/voice/record/AudioRecordManager.h"

namespace Hotfix {

using namespace Telvo::Zuzi::QEL;
using namespace AIChat::Protocol;
using Rtc::AudioRecordManager;
using Rtc::RecordDataType;
using Rtc::RecordSourceType;

void Listener::OnCreated() {
    AudioRecordManager::Instance()->Subscribe(RecordDataType::RecordTypeAssistant,
                                              {this, [this](std::span<const uint8_t> frame) {
                                                   if (m_listens && m_session)
                                                       m_session->WriteAudioData(
                                                           frame, static_cast<int32_t>(frame.size()));
                                               }});
}

void Listener::Record(bool on) {
    if (m_listens == on) return;
    m_listens = on;
    if (on)
        AudioRecordManager::Instance()->StartRecord(RecordSourceType::RecordTypeAssistantTalk);
    else if (AudioRecordManager::IsInstanceValid())
        AudioRecordManager::Instance()->StopRecord(RecordSourceType::RecordTypeAssistantTalk);
}

void Listener::Begin() {
    Drop();
    m_text.clear();
    m_failed = false;
    m_session = Telvo::APPFramework::ServiceManager::Get<IAIChatService>()->NewAsrRealtimeSession();
    m_session->OnResult() += {this, [this](const AIResult<AsrResult>& result) {
                                  m_failed |= !result.Data;
                                  if (!result.Data) return;
                                  if (!result.Data->Result.empty()) m_text = result.Data->Result;
                                  if (result.Data->EndOfAsr)
                                      Finish();
                                  else
                                      OnHeard.Raise(m_text);
                              }};
    m_session->Start();
    Record(true);
}

void Listener::End() {
    if (!m_listens) return;
    Record(false);
    m_session->FinishAudio();
    m_waiting = StartTask(GiveUp());
}

engine::Task<> Listener::GiveUp() {
    constexpr double Patience = 10;
    co_await engine::Seconds(Patience);
    m_failed = true;
    Finish();
}

void Listener::Finish() {
    const std::string text = m_text;
    Drop();
    if (m_failed && text.empty())
        OnFailed.Raise();
    else
        OnDone.Raise(text);
}

void Listener::Drop() {
    Record(false);
    m_waiting.Stop();
    if (const auto session = std::exchange(m_session, nullptr)) session->Stop();
}

}  // namespace Hotfix
