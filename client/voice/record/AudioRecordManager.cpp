#include "client/voice/record/AudioRecordManager.h"

#include <algorithm>

#include "client/framework/LoggerUtils.h"

namespace Telvo::Zuzi::QEL::Rtc {

using APPFramework::Utility::LoggerUtils;

namespace {

/// Combines sources that can request the microphone, as in `m_requests`.
constexpr int32_t Bits(auto... sources) { return (static_cast<int32_t>(sources) | ...); }

/// A rule that decides whether a group of listeners gets sound or silence. It gets sound if `requester` has
/// requested the microphone, but none of the `silencers` has. Voice rooms are an exception: during a call,
/// they always get sound. `requester` and `silencers` consist of the bits in RecordSourceType.
struct PriorityRule {
    RecordDataType listeners;
    int32_t requester, silencers;
};

using enum RecordSourceType;
constexpr PriorityRule PriorityRules[] = {
    {RecordDataType::RecordTypeWakeup, Bits(RecordTypeWakeup),
     Bits(RecordTypeRtcCall, RecordTypeOneWord, RecordTypeAudioMsg, RecordTypeAssistantTalk)},
    {RecordDataType::RecordTypeAssistant, Bits(RecordTypeAssistantTalk),
     Bits(RecordTypeRtcCall, RecordTypeAudioMsg)},
    {RecordDataType::RecordTypeRtc, Bits(RecordTypeRtcNearby),
     Bits(RecordTypeAssistantUI, RecordTypeRtcCall, RecordTypeOneWord, RecordTypeAudioMsg,
          RecordTypeAssistantTalk)},
    {RecordDataType::RecordTypeOneWord, Bits(RecordTypeOneWord), Bits(RecordTypeRtcCall, RecordTypeAudioMsg)},
    {RecordDataType::RecordTypeAudioMsg, Bits(RecordTypeAudioMsg), Bits(RecordTypeRtcCall)},
};

}  // namespace

// ---- Requests and listeners

AudioRecordManager::AudioRecordManager() : m_unsent(std::make_unique<RingBuf>(SAMPLE_RATE_48K * 4)) {}
AudioRecordManager::~AudioRecordManager() = default;

void AudioRecordManager::OnCreated() {
    _record = Owner().AddComponent<AudioRecord>();
    _record->AudioData += {this, &AudioRecordManager::OnAudioData};
}

/// Opens the microphone when the first part of the client requests it, and closes it after the last one.
void AudioRecordManager::OnFrame() {
    const bool isRequested = m_requests != 0;
    if (isRequested == m_isRecording) return;
    m_isRecording = isRequested;
    if (isRequested)
        _record->StartRecord();
    else
        _record->StopRecord();
}

void AudioRecordManager::StartRecord(RecordSourceType type) {
    m_requests |= Bits(type);
    LoggerUtils::Log(engine::Format("AudioRecordManager StartRecord type={0} flags={1}",
                                    engine::EnumName(type), m_requests));
}

void AudioRecordManager::StopRecord(RecordSourceType type) {
    m_requests &= ~Bits(type);
    LoggerUtils::Log(engine::Format("AudioRecordManager StopRecord type={0} flags={1}",
                                    engine::EnumName(type), m_requests));
}

void AudioRecordManager::Subscribe(RecordDataType type, Listener listener) {
    if (listener) GroupOf(type).push_back({std::move(listener)});
}

void AudioRecordManager::Unsubscribe(RecordDataType type, const Listener& listener) {
    Group& group = GroupOf(type);
    // If the listener was added several times, remove only the latest entry.
    const auto last =
        std::ranges::find(group.rbegin(), group.rend(), listener, [](const Entry& e) { return e.listener; });
    // Don't erase the entry here: the caller may be a listener that CallListeners() is running at the moment.
    // CallListeners() erases the entry with the next frame.
    if (last != group.rend()) last->listener = nullptr;
}

// ---- Frames of 10 ms

/// Cuts the sound into frames of 10 ms, and passes them to the listeners.
void AudioRecordManager::OnAudioData(std::span<const uint8_t> data) {
    m_unsent->Write(data);
    while (m_unsent->DataLen() >= static_cast<int32_t>(_data48k.size())) {
        m_unsent->Read(_data48k);
        // Convert from 48 kHz to 16 kHz: keep every third sample.
        constexpr size_t SampleSize = 2;
        for (size_t i = 0; i < _data16k.size(); i += SampleSize)
            std::copy_n(&_data48k[i * 3], SampleSize, &_data16k[i]);
        DeliverFrame();
    }
}

/// Passes the current frame to each group of listeners. `PriorityRules` decide whether the group gets the
/// sound or silence: a call, for example, silences the wake word.
void AudioRecordManager::DeliverFrame() {
    // Listeners may change `m_requests`. Use the same requests for all groups.
    const int32_t requests = m_requests;
    const bool isInCall = (requests & Bits(RecordTypeRtcCall)) != 0;
    for (const PriorityRule& rule : PriorityRules) {
        const bool isForVoiceRooms = rule.listeners == RecordDataType::RecordTypeRtc;
        const bool isRequested = (requests & rule.requester) != 0;
        const bool isSilenced = (requests & rule.silencers) != 0;
        // During a call, the voice rooms always get sound, because the call takes place in one of them.
        const bool getsSound = (isRequested && !isSilenced) || (isForVoiceRooms && isInCall);
        if (isForVoiceRooms)
            CallListeners(GroupOf(rule.listeners), getsSound ? _data48k : _dataMute48k);
        else
            CallListeners(GroupOf(rule.listeners), getsSound ? _data16k : _dataMute16k);
    }
}

/// Passes a frame of sound to the listeners in `group`. If one throws, the others still get the sound.
void AudioRecordManager::CallListeners(Group& group, std::span<const uint8_t> frame) {
    // Unsubscribe() leaves entries without a listener.
    std::erase_if(group, [](const Entry& entry) { return !entry.listener || entry.listener.Expired(); });

    // Listeners that are added during these calls start with the next frame.
    const size_t count = group.size();
    for (size_t i = 0; i < count; ++i) {
        try {
            // Call a copy: the listener may change `group`.
            const Listener listener = group[i].listener;
            listener(frame);
        } catch (const std::exception& error) {
            const bool hasFailedBefore = std::exchange(group[i].failed, true);
            if (!hasFailedBefore) engine::LogException("Microphone listener", error);
        }
    }
}

// ---- Ring buffer

AudioRecordManager::RingBuf::RingBuf(int32_t capacity)
    : _buf(static_cast<size_t>(capacity > 0 ? capacity : DEFAULT_CAPACITY)) {}

void AudioRecordManager::RingBuf::Write(std::span<const uint8_t> data) {
    if (data.size() > _buf.size()) data = data.last(_buf.size());

    // What doesn't fit before the end of the buffer continues at its beginning.
    const size_t writePos = (_readPos + _dataLen) % _buf.size();
    const size_t sizeBeforeEnd = std::min(data.size(), _buf.size() - writePos);
    std::copy_n(data.begin(), sizeBeforeEnd, _buf.begin() + static_cast<ptrdiff_t>(writePos));
    std::copy(data.begin() + static_cast<ptrdiff_t>(sizeBeforeEnd), data.end(), _buf.begin());

    _dataLen += data.size();
    const bool hasOverwritten = _dataLen > _buf.size();
    if (!hasOverwritten) return;
    // The buffer is full, so its oldest byte is the one behind the new data.
    _readPos = (_readPos + _dataLen) % _buf.size();
    _dataLen = _buf.size();
}

int32_t AudioRecordManager::RingBuf::Read(std::span<uint8_t> data) {
    const size_t count = std::min(data.size(), _dataLen);
    const size_t sizeBeforeEnd = std::min(count, _buf.size() - _readPos);
    std::copy_n(_buf.begin() + static_cast<ptrdiff_t>(_readPos), sizeBeforeEnd, data.begin());
    std::copy_n(_buf.begin(), count - sizeBeforeEnd, data.begin() + static_cast<ptrdiff_t>(sizeBeforeEnd));

    _dataLen -= count;
    _readPos = _dataLen == 0 ? 0 : (_readPos + count) % _buf.size();
    return static_cast<int32_t>(count);
}

}  // namespace Telvo::Zuzi::QEL::Rtc
