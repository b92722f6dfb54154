#include "client/voice/record/AudioRecordManager.h"

#include <algorithm>

#include "client/framework/LoggerUtils.h"

namespace Telvo::Zuzi::QEL::Rtc {

using APPFramework::Utility::LoggerUtils;

namespace {

constexpr int32_t Bits(auto... sources) { return (static_cast<int32_t>(sources) | ...); }

/// A rule that decides whether the listeners of type `type` get sound or silence. They get sound if `source`
/// has requested the microphone, but none of the `silencers` has. Voice rooms are an exception: during a
/// call, they always get sound. `source` and `silencers` consist of the bits in RecordSourceType.
struct PriorityRule {
    RecordDataType type;
    int32_t source, silencers;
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

AudioRecordManager::AudioRecordManager() : _stream(std::make_unique<RingBuf>(SAMPLE_RATE_48K * 4)) {}
AudioRecordManager::~AudioRecordManager() = default;

void AudioRecordManager::OnCreated() {
    _record = Owner().AddComponent<AudioRecord>();
    _record->AudioData += {this, &AudioRecordManager::OnAudioData};
}

void AudioRecordManager::OnFrame() {
    const bool wanted = _recordFlags != 0;
    if (wanted == _startRecord) return;
    _startRecord = wanted;
    if (wanted)
        _record->StartRecord();
    else
        _record->StopRecord();
}

void AudioRecordManager::StartRecord(RecordSourceType type) {
    _recordFlags |= Bits(type);
    LoggerUtils::Log(engine::Format("AudioRecordManager StartRecord type={0} flags={1}",
                                    engine::EnumName(type), _recordFlags));
}

void AudioRecordManager::StopRecord(RecordSourceType type) {
    _recordFlags &= ~Bits(type);
    LoggerUtils::Log(engine::Format("AudioRecordManager StopRecord type={0} flags={1}",
                                    engine::EnumName(type), _recordFlags));
}

void AudioRecordManager::Subscribe(RecordDataType type, Listener listener) {
    if (listener) GroupOf(type).push_back({std::move(listener)});
}

void AudioRecordManager::Unsubscribe(RecordDataType type, const Listener& listener) {
    Group& group = GroupOf(type);
    const auto last =
        std::ranges::find(group.rbegin(), group.rend(), listener, [](const Entry& e) { return e.listener; });
    // Don't erase the entry here: the caller may be a listener that CallListeners() is running at the moment.
    // CallListeners() erases the entry with the next frame.
    if (last != group.rend()) last->listener = nullptr;
}

// ---- Frames of 10 ms

void AudioRecordManager::OnAudioData(std::span<const uint8_t> data) {
    _stream->Write(data);
    while (_stream->DataLen() >= static_cast<int32_t>(_data48k.size())) {
        _stream->Read(_data48k);
        // Convert from 48 kHz to 16 kHz: keep every third sample.
        for (size_t i = 0; i < _data16k.size(); i += 2) std::copy_n(&_data48k[i * 3], 2, &_data16k[i]);
        DeliverFrame();
    }
}

void AudioRecordManager::DeliverFrame() {
    const int32_t flags = _recordFlags;
    for (const PriorityRule& rule : PriorityRules) {
        const bool rooms = rule.type == RecordDataType::RecordTypeRtc;
        const bool live = (flags & (rule.source | rule.silencers)) == rule.source ||
                          (rooms && (flags & Bits(RecordTypeRtcCall)) != 0);
        if (rooms)
            CallListeners(GroupOf(rule.type), live ? _data48k : _dataMute48k);
        else
            CallListeners(GroupOf(rule.type), live ? _data16k : _dataMute16k);
    }
}

void AudioRecordManager::CallListeners(Group& group, std::span<const uint8_t> frame) {
    std::erase_if(group, [](const Entry& entry) { return !entry.listener || entry.listener.Expired(); });
    // Listeners that are added during these calls start with the next frame.
    const size_t count = group.size();
    for (size_t i = 0; i < count; ++i) {
        try {
            Listener(group[i].listener)(frame);
        } catch (const std::exception& error) {
            if (!std::exchange(group[i].failed, true)) engine::LogException("Microphone listener", error);
        }
    }
}

// ---- Ring buffer

AudioRecordManager::RingBuf::RingBuf(int32_t capacity)
    : _buf(static_cast<size_t>(capacity > 0 ? capacity : DEFAULT_CAPACITY)) {}

void AudioRecordManager::RingBuf::Write(std::span<const uint8_t> data) {
    if (data.size() > _buf.size()) data = data.last(_buf.size());
    const size_t place = (_readPos + _dataLen) % _buf.size();
    const size_t before = std::min(data.size(), _buf.size() - place);
    std::copy_n(data.begin(), before, _buf.begin() + static_cast<ptrdiff_t>(place));
    std::copy(data.begin() + static_cast<ptrdiff_t>(before), data.end(), _buf.begin());
    _dataLen += data.size();
    if (_dataLen <= _buf.size()) return;
    _readPos = (_readPos + _dataLen) % _buf.size();
    _dataLen = _buf.size();
}

int32_t AudioRecordManager::RingBuf::Read(std::span<uint8_t> data) {
    const size_t count = std::min(data.size(), _dataLen);
    const size_t before = std::min(count, _buf.size() - _readPos);
    std::copy_n(_buf.begin() + static_cast<ptrdiff_t>(_readPos), before, data.begin());
    std::copy_n(_buf.begin(), count - before, data.begin() + static_cast<ptrdiff_t>(before));
    _dataLen -= count;
    _readPos = _dataLen == 0 ? 0 : (_readPos + count) % _buf.size();
    return static_cast<int32_t>(count);
}

}  // namespace Telvo::Zuzi::QEL::Rtc
