#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "client/framework/Singleton.h"
#include "client/voice/record/AudioRecord.h"

namespace Telvo::Zuzi::QEL::Rtc {

/// The parts of the client that can request the microphone. The values are bits, so that they can be
/// combined.
enum class RecordSourceType : int32_t {
    RecordTypeWakeup = 1,
    RecordTypeAssistantUI = 2,
    RecordTypeRtcNearby = 4,
    RecordTypeRtcCall = 8,
    RecordTypeOneWord = 16,
    RecordTypeAudioMsg = 32,
    RecordTypeAssistantTalk = 64,
};
BOOST_DESCRIBE_ENUM(RecordSourceType, RecordTypeWakeup, RecordTypeAssistantUI, RecordTypeRtcNearby,
                    RecordTypeRtcCall, RecordTypeOneWord, RecordTypeAudioMsg, RecordTypeAssistantTalk)

/// The groups of listeners for the microphone's sound. Listeners get the sound in frames of 10 ms, as 16-bit
/// little-endian samples in one channel: 960 bytes at 48 kHz for voice rooms (`RecordTypeRtc`), and 320 bytes
/// at 16 kHz for all other groups.
enum class RecordDataType : int32_t {
    RecordTypeWakeup = 1,
    RecordTypeAssistant = 2,
    RecordTypeRtc = 3,
    RecordTypeOneWord = 4,
    RecordTypeAudioMsg = 5,
};

/// Shares the application's only microphone between all parts of the client that need it.
///
///     manager->Subscribe(RecordDataType::RecordTypeRtc, {this, &Talk::Send});
///     manager->StartRecord(RecordSourceType::RecordTypeRtcCall);
///
/// The microphone is open while at least one part of the client requests it. All listeners then get every
/// frame, but those with a lower priority get silence instead of sound. Calls have the highest priority,
/// followed by voice messages, then by the assistant and speech input. The voice room for nearby players and
/// the wake word come last.
class AudioRecordManager : public VR::SingletonDontDestroy<AudioRecordManager> {
public:
    static constexpr int32_t SAMPLE_RATE_48K = 48000, SAMPLE_COUNT_48K = 480;
    static constexpr int32_t SAMPLE_RATE_16K = 16000, SAMPLE_COUNT_16K = 160;

    /// Callback that gets one frame of sound. All listeners share one buffer, which is only valid during the
    /// call.
    using Listener = engine::Delegate<void(std::span<const uint8_t> frame)>;

    class RingBuf;

    void StartRecord(RecordSourceType type);
    void StopRecord(RecordSourceType type);
    /// Returns whether the microphone was requested but can't be opened. If a microphone is connected later,
    /// it's opened within a second.
    bool IsMissing() const { return _record && _record->IsMissing(); }
    /// Returns whether there is a microphone that can be used. If it was requested but can't be opened, for
    /// example because another program uses it, returns false.
    static bool HasMicrophone() { return !engine::Microphone::Devices().empty() && !Instance()->IsMissing(); }

    /// Adds a listener. Doesn't open the microphone: StartRecord() does. If a listener throws, only its first
    /// exception is logged, and the other listeners still get the sound.
    void Subscribe(RecordDataType type, Listener listener);
    void Unsubscribe(RecordDataType type, const Listener& listener);

    AudioRecordManager();
    ~AudioRecordManager() override;
    void OnCreated() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(AudioRecordManager, (VR::SingletonDontDestroy<AudioRecordManager>), (), (), ())

private:
    struct Entry {
        Listener listener;
        /// Whether the listener has thrown an exception. Only the first one is logged.
        bool failed = false;
    };
    using Group = std::vector<Entry>;

    Group& GroupOf(RecordDataType type) { return _callbacks.at(static_cast<size_t>(type)); }
    void OnAudioData(std::span<const uint8_t> data);
    void DeliverFrame();
    static void CallListeners(Group& group, std::span<const uint8_t> frame);

    /// Sound that isn't enough for a whole frame yet.
    std::unique_ptr<RingBuf> m_unsent;
    engine::Ref<AudioRecord> _record;
    /// Whether `_record` was told to record.
    bool m_isRecording = false;
    /// The parts of the client that request the microphone at the moment, as bits of RecordSourceType.
    int32_t m_requests = 0;
    /// The listeners of each group. The index is a RecordDataType.
    std::array<Group, 6> _callbacks;
    const std::array<uint8_t, SAMPLE_COUNT_48K * 2> _dataMute48k{};
    const std::array<uint8_t, SAMPLE_COUNT_16K * 2> _dataMute16k{};
    std::array<uint8_t, SAMPLE_COUNT_48K * 2> _data48k;
    std::array<uint8_t, SAMPLE_COUNT_16K * 2> _data16k;
};

/// A ring buffer for bytes. When it's full, new bytes replace the oldest ones.
class AudioRecordManager::RingBuf {
public:
    static constexpr int32_t DEFAULT_CAPACITY = 1 << 20;

    explicit RingBuf(int32_t capacity = 0);

    int32_t DataLen() const { return static_cast<int32_t>(_dataLen); }
    void Write(std::span<const uint8_t> data);
    /// Moves up to `data.size()` bytes from the buffer to `data`. Returns how many.
    int32_t Read(std::span<uint8_t> data);

private:
    std::vector<uint8_t> _buf;
    size_t _readPos = 0, _dataLen = 0;
};

}  // namespace Telvo::Zuzi::QEL::Rtc
