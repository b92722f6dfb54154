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
    const auto onSound = [this](std::span<const uint8_t> frame) {
        if (m_isListening && m_session) m_session->WriteAudioData(frame, static_cast<int32_t>(frame.size()));
    };
    AudioRecordManager::Instance()->Subscribe(RecordDataType::RecordTypeAssistant, {this, onSound});
}

void SpeechInput::Record(bool on) {
    if (m_isListening == on) return;
    m_isListening = on;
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
    m_session->OnResult() += {this, &SpeechInput::OnResult};
    m_session->Start();
    Record(true);
}

void SpeechInput::OnResult(const Session::Result& result) {
    if (!result.Data) {
        m_failed = true;
        return;
    }

    if (!result.Data->Result.empty()) m_text = result.Data->Result;
    const bool isLast = result.Data->EndOfAsr;
    if (isLast)
        RaiseResult();
    else
        OnHeard.Raise(m_text);
}

void SpeechInput::End() {
    if (!m_isListening) return;
    Record(false);
    m_session->FinishAudio();
    m_timeout = StartTask(FinishOnTimeout());
}

engine::Task<> SpeechInput::FinishOnTimeout() {
    constexpr double Patience = 10;
    co_await engine::Seconds(Patience);
    m_failed = true;
    RaiseResult();
}

void SpeechInput::RaiseResult() {
    const std::string text = m_text;
    // Stop recording and end the session.
    Cancel();
    // Text that was recognised before an error is still used.
    if (m_failed && text.empty())
        OnFailed.Raise();
    else
        OnDone.Raise(text);
}

void SpeechInput::Cancel() {
    Record(false);
    m_timeout.Stop();
    if (const auto session = std::exchange(m_session, nullptr)) session->Stop();
}

}  // namespace Hotfix
