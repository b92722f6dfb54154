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

/// Starts or stops the microphone.
void SpeechInput::SetRecording(bool on) {
    if (m_isListening == on) return;
    m_isListening = on;
    if (on) {
        AudioRecordManager::Instance()->StartRecord(RecordSourceType::RecordTypeAssistantTalk);
    } else if (AudioRecordManager::IsInstanceValid()) {
        // Without this check, Instance() would create another manager when the application ends.
        AudioRecordManager::Instance()->StopRecord(RecordSourceType::RecordTypeAssistantTalk);
    }
}

void SpeechInput::Begin() {
    Cancel();  // an earlier recognition may still be running
    m_text.clear();
    m_hasFailed = false;
    m_session = Telvo::APPFramework::ServiceManager::Get<IAIChatService>()->NewAsrRealtimeSession();
    m_session->OnResult() += {this, &SpeechInput::OnResult};
    m_session->Start();
    SetRecording(true);
}

/// Called with all text that has been recognised so far, or with an error.
void SpeechInput::OnResult(const Session::Result& result) {
    // Only remember an error here. The last result still follows, and ends the recognition.
    if (!result.Data) {
        m_hasFailed = true;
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
    SetRecording(false);
    m_session->FinishAudio();
    m_timeoutTask = StartTask(FinishOnTimeout());
}

/// Ends the recognition if its last result doesn't arrive in time after End().
engine::Task<> SpeechInput::FinishOnTimeout() {
    constexpr double TimeoutSeconds = 10;
    co_await engine::Seconds(TimeoutSeconds);
    m_hasFailed = true;
    RaiseResult();
}

/// Ends the recognition, and raises OnDone or OnFailed.
void SpeechInput::RaiseResult() {
    // Pass a copy to the handlers, because Begin() clears `m_text` if they call it.
    const std::string text = m_text;
    // Stop recording and end the session.
    Cancel();
    // Text that was recognised before an error is still used.
    if (m_hasFailed && text.empty())
        OnFailed.Raise();
    else
        OnDone.Raise(text);
}

void SpeechInput::Cancel() {
    SetRecording(false);
    m_timeoutTask.Stop();
    if (const auto session = std::exchange(m_session, nullptr)) session->Stop();
}

}  // namespace Hotfix
